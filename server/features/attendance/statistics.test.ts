import { unzipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import { openTestOffice } from '~/tests/office'
import { linesOf } from '~/tests/sheet'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

const [boss, head, clerk] = ['13800000001', '13800000002', '13800000004']
const yesterday = dayAfter(getFormattedDate(), -1)
const range = `startDate=${dayAfter(yesterday, -40)}%2000:00:00&endDate=${yesterday}%2023:59:59`
const id = (mobile: string) => office.account(mobile).id
type Row = { isNormal: number; detail: { result: number; time: number }[]; clockUserId: number }

test('totals, lists and sheets count the same', async () => {
  const get = async (mobile: string, path: string) =>
    (await office.as(mobile)('GET', `statistics/${path}?${range}`)).data
  const total = await get(clerk, 'commuting/total/me')
  const rows: Row[] = await get(clerk, 'commuting/detail/me')
  const timesOf = (list: Row[], result: number) =>
    list
      .flatMap(({ detail }) => detail)
      .filter(entry => entry.result === result)
      .reduce((sum, { time }) => sum + time, 0)
  expect(rows.length).toBeGreaterThan(20)
  expect(total).toMatchObject({
    normal: rows.filter(row => row.isNormal !== 0).length,
    abnormal: rows.filter(row => row.isNormal === 0).length,
    lateCLock: timesOf(rows, 2),
    lackClock: timesOf(rows, 4),
    absenteeism: timesOf(rows, 5),
  })

  const team = await get(boss, 'commuting/total')
  const people: Row[] = await get(boss, 'commuting/detail')
  expect(team.normal + team.abnormal).toBe(people.length)
  expect(team.lateCLock).toBe(people.filter(({ detail }) => detail.some(({ result }) => result === 2)).length)
  expect(
    people
      .find(({ clockUserId }) => clockUserId === office.account(clerk).id)
      ?.detail.reduce((sum, { time }) => sum + time, 0),
  ).toBe([2, 3, 4, 5, 6].reduce((sum, result) => sum + timesOf(rows, result), 0))

  const sheet = await office.app.inject({
    url: `/api/v1/attendance/export/me?result=3&${range}`,
    headers: { authorization: `Bearer ${office.token(clerk)}` },
  })
  expect(sheet.headers['content-disposition']).toContain('.xlsx')
  expect(linesOf(sheet.rawPayload)).toHaveLength(total.abnormal)
})

test('a sheet names leave on its own days alone', async () => {
  const sheet = await office.app.inject({
    url: `/api/v1/attendance/export/me?${range}`,
    headers: { authorization: `Bearer ${office.token(clerk)}` },
  })
  const leave = new Set(
    (await office.as(clerk)('GET', `statistics/attendance/detail/me?attendanceType=11&${range}`)).data.map(
      (it: { attandanceDate: string }) => it.attandanceDate,
    ),
  )
  expect(leave.size).toBeGreaterThan(0)
  for (const { 日期: date, 假勤: said = '' } of linesOf(sheet.rawPayload))
    expect(/^年假 \d+小时$/.test(said), date).toBe(leave.has(date))
})

test('a head who chooses all of the company gets the sheets of their own people', async () => {
  const { staff } = office.office
  const all = staff.people(staff.organizationsOf(id(head))[0].id).map(({ userId }) => userId)
  const own = ['林晓雯', '唐一鸣', '叶思琪']
  const download = (path: string) =>
    office.app.inject({ url: `/api/v1/${path}&${range}`, headers: { authorization: `Bearer ${office.token(head)}` } })

  const sheet = await download(`attendance/export?userIds=${all.join()}`)
  expect(new Set(linesOf(sheet.rawPayload).map(line => line.姓名))).toEqual(new Set(own))
  for (const path of ['attendance/export?userIds', 'report/export?reportUserIds'])
    expect((await download(`${path}=${id(clerk)}`)).json()).toMatchObject({
      code: 403,
      msg: '所选成员不在您管理的部门',
    })

  const archive = await download(`report/export?reportType=1&reportUserIds=${all.join()}`)
  const authors = Object.keys(unzipSync(new Uint8Array(archive.rawPayload))).map(name => name.split('-')[0])
  expect(authors.length).toBeGreaterThan(0)
  expect(own).toEqual(expect.arrayContaining(authors))
})

test('figures of others are for those who run their department', async () => {
  const theirs = (mobile: string) => `statistics/commuting/total/me?${range}&userId=${office.account(mobile).id}`
  expect((await office.as(clerk)('GET', theirs(head))).code).toBe(403)
  expect((await office.as(clerk)('GET', `statistics/commuting/total?${range}`)).code).toBe(403)
  expect((await office.as(head)('GET', theirs(clerk))).code).toBe(403)
  expect((await office.as(boss)('GET', theirs(clerk))).code).toBe(0)
  const { staff } = office.office
  const overseer = staff.membership(id('13800000003'), staff.organizationsOf(id(clerk))[0].id)!
  const days = () =>
    Promise.all(
      ['attendance/list', 'clock/record/list'].map(
        async path => (await office.as('13800000003')('GET', `${path}?${range}&userIds=${id(clerk)}`)).code,
      ),
    )
  expect(await days()).toEqual([403, 403])
  staff.memberships.change(overseer.id, { roles: ['ROLE_GENERAL_MANAGER'] })
  expect(await days(), 'whose list names somebody, opens their days').toEqual([0, 0])
  const own = async () =>
    (await office.as(head)('GET', `statistics/commuting/detail?${range}`)).data.map(
      ({ clockUserName }: { clockUserName: string }) => clockUserName,
    )
  expect(await own()).toEqual(['林晓雯', '唐一鸣', '叶思琪'])

  const leaver = id('13900000005')
  staff.memberships.remove(staff.membership(leaver, staff.organizationsOf(leaver)[0].id)!.id)
  expect(await own(), 'who has left').toEqual(['林晓雯', '唐一鸣', '叶思琪'])
})

test('a month that is over counts whoever was there, also when they have left since', async () => {
  const { staff } = office.office
  const told = (range: string) =>
    Promise.all(
      [
        ...['commuting/total', 'commuting/detail', 'egress/total/group', 'egress/detail/group'],
        ...['attendance', 'overtime'].flatMap(kind => [`${kind}/total/group`, `${kind}/detail/group`]),
        ...['commuting/total/me', 'commuting/detail/me', 'attendance/total/me', 'overtime/total/me'],
      ].map(async path => {
        const own = path.endsWith('me') ? `&userId=${id(clerk)}` : ''
        const { code, data } = await office.as(boss)('GET', `statistics/${path}?${range}${own}`)
        return { path, code, data }
      }),
    )
  const before = await told(range)
  staff.memberships.remove(staff.membership(id(clerk), staff.organizationsOf(id(clerk))[0].id)!.id)
  expect(await told(range)).toEqual(before)
  const open = async (range: string) =>
    (await office.as(boss)('GET', `attendance/list?${range}&userIds=${id(clerk)}`)).code
  const tomorrow = dayAfter(yesterday, 2)
  expect([await open(range), await open(`startDate=${tomorrow}&endDate=${tomorrow}`)]).toEqual([0, 403])
})

test('in all lists of a team people of one name can be told apart', async () => {
  const { staff } = office.office
  for (const { userId } of staff.people(staff.organizationsOf(id(boss))[0].id))
    staff.accounts.change(userId, { name: '王芳' })
  for (const path of ['commuting/detail', 'attendance/detail/group', 'overtime/detail/group', 'egress/detail/group']) {
    const all: (Partial<Row> & { applicationUserId?: number; departmentName: string })[] = (
      await office.as(boss)('GET', `statistics/${path}?${range}`)
    ).data
    const rows = all.filter(it => staff.accounts.get(it.clockUserId ?? it.applicationUserId)?.name === '王芳')
    const people = new Set(rows.map(({ clockUserId, applicationUserId }) => clockUserId ?? applicationUserId))
    expect(people.size, path).toBeGreaterThan(1)
    expect(new Set(rows.map(({ departmentName }) => departmentName)).size, path).toBe(people.size)
  }
})
