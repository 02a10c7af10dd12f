import { afterAll, beforeAll, expect, test } from 'vitest'
import type { NoticeRecord } from '~/model/records/notices'
import { timestampToDateTimeString } from '~/model/rules/dates'
import { openTestOffice } from '~/tests/office'
import { openStore } from '../data/database'
import { openResumableWork } from '../jobs/resumableWork'
import { openNotices } from './notices'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [manager, staff, both] = ['13800000001', '13800000003', '13800000005']
const listed = async (mobile: string, more = ''): Promise<(NoticeRecord & { params: Record<string, unknown> })[]> => {
  const { data } = await office.as(mobile)('GET', `message/notice/list?typeCode=NOTICE${more}`)
  return data.records.map((notice: NoticeRecord) => ({ ...notice, params: JSON.parse(notice.paramsJSON) }))
}

test('a reminder to thousands reaches each of them once, whatever happens in between, and goes with its subject', async () => {
  const store = openStore(':memory:')
  const told: number[] = []
  const open = () =>
    openNotices(store, { resumableWork: openResumableWork(store), told: userIds => told.push(...userIds) })
  const people = Array.from({ length: 1000 }, (_, at) => at + 1)
  const about = (linkId: number) => ({ typeCode: 'NOTICE', name: `请填写${linkId}`, asks: false, linkId }) as const
  const held = () => people.map(userId => open().unread(userId, null).n)

  const notices = open()
  notices.send(people, about(7), true)
  notices.send(people, about(8), true)
  expect(told.length, 'nobody waits for all of them').toBeLessThan(people.length)
  // As after a crash: another one goes on with what was written down.
  const after = open()
  await expect.poll(() => told.length).toBe(2000)
  expect(new Set(held())).toEqual(new Set([2]))

  after.send(people, about(7), true)
  after.send(people.slice(0, 3), { ...about(7), ifUrging: 1 }, true)
  after.withdraw(8)
  // Nobody waits until all have lost it, and what they are told since stays.
  after.send(people.slice(-3), about(8))
  await expect.poll(() => held().filter(n => n === 2).length).toBe(6)
  after.withdraw(7)
  after.withdraw(8)
  await expect.poll(() => new Set(held())).toEqual(new Set([0]))
  expect(store.query('SELECT count(*) n FROM notice_text').get()).toEqual({ n: 0 })
})

test('a notice that an earlier version hadn’t handed to everybody goes on after the update', () => {
  const store = openStore(':memory:')
  const said = { typeCode: 'NOTICE', name: '请填写', asks: false, linkId: 7 } as const
  openNotices(store, { resumableWork: openResumableWork(store) }).send([1], said, true)
  const { text } = store.query<{ text: number }>('SELECT text FROM notice').get()!
  store.sql.exec(
    `DELETE FROM step WHERE name LIKE 'notices to many%'; CREATE TABLE notice_due (text INTEGER PRIMARY KEY, delivery TEXT NOT NULL)`,
  )
  store
    .query('INSERT INTO notice_due VALUES (?, ?)')
    .run(text, JSON.stringify({ text, said, replaces: true, userIds: [2, 3] }))
  store.query(`INSERT INTO step VALUES ('notices to many', 0)`).run()
  expect(openNotices(store, { resumableWork: openResumableWork(store) }).holders(7)).toEqual([1, 2, 3])
})

test('what was sent before an update is counted after it', () => {
  const store = openStore(':memory:')
  const open = () => openNotices(store, { resumableWork: openResumableWork(store) })
  const said = { typeCode: 'APPROVAL', name: '等待您的审批', asks: true, organizationId: 5, linkId: 7 } as const
  const long = timestampToDateTimeString(Date.now() - 31 * 86_400_000)
  const { send, settle } = open()
  send([1, 2], said)
  send([1], { ...said, createTime: long })
  send([1], { ...said, linkId: 8, until: Date.now() - 1 })
  send([1], { ...said, typeCode: 'BULLETIN', asks: false, linkId: 9 })
  send([1], { ...said, typeCode: 'NOTICE', asks: false, linkId: 10 })
  settle(7, [2])
  const counted = () => [1, 2].map(userId => open().counted(userId).get(5))
  expect(counted()).toEqual([2, undefined])
  store.sql
    .exec(`DROP INDEX notice_counted; ALTER TABLE notice DROP COLUMN counts; CREATE INDEX notice_waiting ON notice(waits);
                  DELETE FROM step WHERE name LIKE 'notices that count%'`)
  expect(counted()).toEqual([2, undefined])
})

test('what was listed counts as read, what belongs to another organization waits and stays', async () => {
  const me = office.as(both)
  const { id } = office.account(both)
  const [here, there] = office.office.staff.organizationsOf(id).map(it => it.id)
  const send = (organizationId: number | null, name: string) =>
    office.office.notices.send([id], { typeCode: 'NOTICE', name, asks: false, organizationId })
  const unread = async (organizationId: number) =>
    (await me('GET', `message/notice/unread/count?organizationId=${organizationId}`)).data
  await listed(both)
  send(here, '这里')
  send(there, '那里')
  send(null, '给您')
  expect([await unread(here), await unread(there)]).toEqual([
    { unreadCount: 2, open: 2, message: '给您' },
    { unreadCount: 2, open: 2, message: '给您' },
  ])

  expect((await listed(both, `&organizationId=${here}`)).map(({ name }) => name).slice(0, 2)).toEqual(['给您', '这里'])
  expect([await unread(here), await unread(there)]).toEqual([
    { unreadCount: 0, open: 0, message: '' },
    { unreadCount: 1, open: 1, message: '那里' },
  ])

  // The edition for projects asks by a type of its own, and has the same portal.
  office.office.notices.send([id], { typeCode: 'BULLETIN', name: '放假安排', asks: false, organizationId: here })
  const ofProjects = (await me('GET', `message/notice/unread/count?type=1&organizationId=${here}`)).data
  expect([ofProjects, await unread(here)]).toEqual([
    { unreadCount: 1, open: 1, message: '放假安排', here: 1 },
    { unreadCount: 1, open: 1, message: '放假安排', here: 1 },
  ])

  const category = async (organizationId: number) =>
    (await me('GET', `message/type/list?type=0,1&pageSize=-1&organizationId=${organizationId}`)).data.records.find(
      (it: { code: string }) => it.code === 'NOTICE',
    )
  const row = await category(here)
  const path = `message/notice/batch/message/${row.id}`
  expect((await office.as(staff)('DELETE', path)).code).not.toBe(0)
  // Another window has gone on to the second company; this one still shows the first.
  const elsewhere = office.office.sessions.open({
    userId: id,
    organizationId: there,
    deviceToken: null,
    clientId: null,
  })
  const headers = { authorization: `Bearer ${elsewhere}` }
  expect((await office.app.inject({ method: 'DELETE', url: `/api/v1/${path}`, headers })).json().code).toBe(0)
  expect(await category(here)).toBeUndefined()
  expect(await category(there)).toMatchObject({ messageName: '那里', messageNumber: 1 })
})

test('a decision is counted everywhere until it is done; an appointment, an answer or a bulletin until it was listed', async () => {
  const me = office.as(both)
  const { id } = office.account(both)
  const { notices, staff } = office.office
  const [here, there] = staff.organizationsOf(id).map(it => it.id)
  const send = (linkId: number, more = {}) =>
    notices.send([id], {
      typeCode: 'NOTICE',
      name: `第${linkId}件`,
      asks: true,
      organizationId: there,
      linkId,
      ...more,
    })
  for (let at = 1; at <= 14; at++) send(at, at > 7 && { until: Date.now() + 60_000 })
  send(15, { asks: false })
  send(16, { until: Date.now() - 1 })
  send(17, { asks: false, isAnswer: true, typeCode: 'APPROVAL' })
  send(18, { asks: false, typeCode: 'BULLETIN' })
  const look = (pageNumber = 1) =>
    me('GET', `message/notice/list?typeCode=NOTICE&organizationId=${there}&pageNumber=${pageNumber}&pageSize=10`)
  const counts = async () => {
    const unread = async (place: number) =>
      (await me('GET', `message/notice/unread/count?organizationId=${place}`)).data as Record<string, number>
    const own = (await me('GET', 'organization/own/list')).data.find((it: { id: number }) => it.id === there)
    const [now, later] = [await unread(there), await unread(here)]
    const tiles = (await me('GET', `message/type/list?type=0,1&pageSize=-1&organizationId=${there}`)).data.records
    const sum = tiles.reduce((sum: number, { messageNumber }: { messageNumber: number }) => sum + messageNumber, 0)
    expect(now.open, 'the entrance and the tiles behind it say the same').toBe(sum)
    return [now.unreadCount, now.here, later.elsewhere, own.waits]
  }
  expect(await counts()).toEqual([19, 16, 16, 16])
  await look()
  expect(await counts(), 'ten were listed').toEqual([8, 9, 9, 9])
  notices.settle(1)
  notices.settle(2, [id + 1])
  expect(await counts()).toEqual([7, 8, 8, 8])
  await look(2)
  expect(await counts()).toEqual([2, 8, 8, 8])
  const category = async () =>
    (await me('GET', `message/type/list?type=0,1&pageSize=-1&organizationId=${there}`)).data.records.find(
      ({ code }: { code: string }) => code === 'NOTICE',
    ).messageNumber
  expect(await category(), 'where they find them').toBe(6)
  // A reminder is a second notice of the same paper.
  for (const ifUrging of [0, 1]) send(20, { ifUrging })
  expect(await counts()).toEqual([4, 9, 9, 9])
  await look()
  expect([await category(), ...(await counts())]).toEqual([7, 2, 9, 9, 9])
  for (const at of [2, 3, 4, 5, 6, 7, 20]) notices.settle(at)
  expect(await category()).toBe(0)
  expect(await counts()).toEqual([2, 2, 2, 2])
})

test('a reminder takes the place of the last one of the same company', async () => {
  const { id } = office.account(manager)
  const remind = (name: string, approvalType = 31, organizationId = 1) =>
    office.office.notices.send([id], { typeCode: 'CLOCKED', name, asks: true, approvalType, organizationId }, true)
  remind('上班打卡')
  remind('写日报', 38)
  remind('别的公司上班打卡', 31, 2)
  remind('下班打卡')
  const { data } = await office.as(manager)('GET', 'message/notice/list?typeCode=CLOCKED')
  expect(data.records.map(({ name }: NoticeRecord) => name)).toEqual([
    // They don't work there.
    '海澜文化集团：下班打卡',
    '别的公司上班打卡',
    '海澜文化集团：写日报',
  ])
  expect(
    office.office.store.query('SELECT count(*) n FROM notice_text WHERE id NOT IN (SELECT text FROM notice)').get(),
  ).toEqual({ n: 0 })
})
