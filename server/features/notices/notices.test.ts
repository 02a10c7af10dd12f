import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { NoticeRecord } from '~/model/records/notices'
import { openLine } from '~/tests/line'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [manager, head, staff, both] = ['13800000001', '13800000002', '13800000003', '13800000005']
const department = (name: string) => office.office.staff.departments.first({ name })!.id
const listed = async (mobile: string, more = ''): Promise<(NoticeRecord & { params: Record<string, unknown> })[]> => {
  const { data } = await office.as(mobile)('GET', `message/notice/list?typeCode=NOTICE${more}`)
  return data.records.map((notice: NoticeRecord) => ({ ...notice, params: JSON.parse(notice.paramsJSON) }))
}

test('an invitation is answered by its receiver, once, and moves them', async () => {
  const [asks, invited, other] = [office.as(head), office.as(staff), office.as(both)]
  const place = department('人力资源部')
  expect(
    (await asks('POST', 'department/invite/join', { departmentId: place, userIds: [office.account(staff).id] })).code,
  ).toBe(0)

  const [notice] = await listed(staff)
  expect(notice.params).toMatchObject({ applicationNoticeType: 2, joinType: 1, status: 0, nowName: '人力资源部' })
  const answer = (how: string, by = invited) => by('PUT', `department/invite/join/${notice.id}/audit:${how}`)
  expect((await answer('pass', other)).code, 'for somebody else').not.toBe(0)
  expect((await other('DELETE', `message/notice/${notice.id}`)).code, 'deleted by somebody else').not.toBe(0)
  expect(
    (await invited('PUT', `department/apply/join/${notice.id}/audit:pass`)).code,
    'as another kind of request',
  ).not.toBe(0)

  expect(
    await Promise.all([answer('pass'), answer('refuse')]).then(replies => replies.map(({ code }) => code === 0)),
  ).toEqual([true, false])
  expect((await listed(staff))[0].params.status).toBe(1)
  const { id } = office.account(staff)
  expect(office.office.staff.memberships.first({ userId: id })).toMatchObject({ departmentId: place })
})

test('who else was asked sees on the card that it is decided', async () => {
  const place = department('市场营销部')
  const { memberships } = office.office.staff
  for (const mobile of [manager, head]) {
    const { id, heads = [] } = memberships.first({ userId: office.account(mobile).id })!
    memberships.change(id, { heads: [...heads, place] })
  }
  expect((await office.as(both)('POST', `department/apply/join/${place}`)).code).toBe(0)
  const [[first], [second]] = [await listed(manager), await listed(head)]
  expect([first.params.status, second.params.status]).toEqual([0, 0])

  expect((await office.as(manager)('PUT', `department/apply/join/${first.id}/audit:refuse`)).code).toBe(0)
  expect((await listed(head))[0].params.status).toBe(2)
  expect((await office.as(head)('PUT', `department/apply/join/${second.id}/audit:pass`)).msg).toBe('该申请已处理')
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
    { unreadCount: 2, message: '给您' },
    { unreadCount: 2, message: '给您' },
  ])

  expect((await listed(both, `&organizationId=${here}`)).map(({ name }) => name).slice(0, 2)).toEqual(['给您', '这里'])
  expect([await unread(here), await unread(there)]).toEqual([
    { unreadCount: 0, message: '' },
    { unreadCount: 1, message: '那里' },
  ])

  // The edition for projects asks by a type of its own, and has the same portal.
  office.office.notices.send([id], { typeCode: 'BULLETIN', name: '放假安排', asks: false, organizationId: here })
  const ofProjects = (await me('GET', `message/notice/unread/count?type=1&organizationId=${here}`)).data
  expect([ofProjects, await unread(here)]).toEqual([
    { unreadCount: 1, message: '放假安排', here: 1 },
    { unreadCount: 1, message: '放假安排', here: 1 },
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

test('what asks for something, answers a paper or is a bulletin is counted everywhere until it was listed or done', async () => {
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
  for (let at = 1; at <= 14; at++) send(at)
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
    return [now.unreadCount, now.here, later.elsewhere, own.waits]
  }
  expect(await counts()).toEqual([19, 16, 16, 16])
  await look()
  expect(await counts(), 'ten were listed').toEqual([8, 8, 8, 8])
  notices.settle(1)
  notices.settle(2, [id + 1])
  expect(await counts()).toEqual([7, 7, 7, 7])
  await look(2)
  expect(await counts()).toEqual([2, 2, 2, 2])
})

test('a phone hears at once that it has a notice, and when the subject of one has changed', async () => {
  const { id } = office.account(staff)
  const heard: string[][] = []
  const line = await openLine(office.address, said => said.say === 'changed' && heard.push(said.what))
  await line.ask('hello', {
    token: office.office.im.tokens.issue(id, 'phone', 1),
    clientId: 'phone',
    platform: 1,
    position: 0,
    records: 0,
  })
  const { notices, atomic } = office.office
  expect(() =>
    atomic(
      () => (
        notices.send([id], { typeCode: 'NOTICE', name: '没有发生', asks: false }),
        office.office.staff.accounts.change(-1, {})
      ),
    ),
  ).toThrow()
  atomic(() => notices.send([id, id], { typeCode: 'NOTICE', name: '请开会', asks: true, linkId: 77 }))
  notices.send([id], { typeCode: 'NOTICE', name: '请交报告', asks: true })
  await vi.waitFor(() => expect(heard).toEqual([expect.arrayContaining(['notices'])]))
  notices.touch(77)
  await vi.waitFor(() => expect(heard).toHaveLength(2))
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

test('a request outlives its notice: asked again, it is told anew', async () => {
  const place = department('市场营销部')
  const asks = () =>
    office.as(manager)('POST', 'department/invite/join', { departmentId: place, userIds: [office.account(staff).id] })
  await asks()
  const [lost] = await listed(staff)
  // Earlier versions let them delete it.
  office.office.notices.remove(office.account(staff).id, lost.id)
  expect((await asks()).code).toBe(0)
  await asks()
  const again = (await listed(staff)).filter(({ linkId }) => linkId === lost.linkId)
  expect(again, 'once').toHaveLength(1)
  expect((await office.as(staff)('PUT', `department/invite/join/${again[0].id}/audit:pass`)).code).toBe(0)
})

test('what nobody in a company looks after reaches whoever leads it from above, wherever they are at work', async () => {
  const { staff } = office.office
  const [leader, above] = [office.account(manager), office.account('13900000001')]
  const place = staff.organizationsOf(leader.id)[0].id
  expect(staff.membership(above.id, place)).toBeUndefined()
  const told = async () =>
    (await listed('13900000001', `&organizationId=${staff.organizationsOf(above.id)[0].id}`)).map(
      ({ name, organizationId }) => [name, organizationId],
    )
  staff.memberships.remove(staff.membership(leader.id, place)!.id)
  staff.changed(leader.id)
  expect(staff.inCharge(place, 'ROLE_PERSONNEL_MANAGER')).toContain(above.id)
  expect(await told()).toContainEqual([expect.stringMatching(`：${leader.name}已离职，.+暂无人员`), null])
})
