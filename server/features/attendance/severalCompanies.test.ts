import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { sendWith } from '~/model/api/service'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { leave } from '~/model/rules/applicationTypes'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, inside } from '~/tests/clocking'
import { injectLine, openTestOffice } from '~/tests/office'
import { linesOf } from '~/tests/sheet'

const both = '13800000005'
const managers = ['13800000001', '13900000022']
let office: Awaited<ReturnType<typeof openTestOffice>>

const loginOf = (mobile: string, place: number) => {
  const { id: userId } = office.account(mobile)
  const company = office.office.staff.organizationsOf(office.account(both).id)[place].id
  const session = { userId, organizationId: company, deviceToken: null, clientId: null }
  return { token: office.office.sessions.open(session), company }
}
/** Asks in the first or second of their companies. */
const ask = <T>(mobile: string, place: number, request: () => T): T => {
  const login = loginOf(mobile, place)
  sendWith(async (...asked) => (await injectLine(office.app, login, ...asked)).json())
  return request()
}
const at = async (text: string) => {
  vi.setSystemTime(new Date(`${text}+08:00`))
  await office.office.scheduledJobs.tick()
}

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-03-03T08:00:00+08:00') })
  office = await openTestOffice()
  const rule = clockRule('坐班', [{ objectType: 4, objectId: office.account(both).id }])
  for (const [place, manager] of managers.entries())
    expect(await ask(manager, place, () => attendanceApi.addRule(rule))).toMatchObject({ code: 0 })
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

/** What both companies make of a day: the results of its punches, absences, lines of the sheet. */
const told = (date: string) =>
  Promise.all(
    managers.map(async (_, place) => {
      const range = { startDate: date, endDate: date }
      const { records } = (await ask(both, place, () => attendanceApi.getAttendanceRecordMe(range))).data
      const { absenteeism } = (await ask(both, place, () => attendanceApi.getAbnormal(range))).data
      const { token, company } = loginOf(both, place)
      const { rawPayload } = await office.app.inject({
        url: `/api/v1/attendance/export/me?startDate=${date}&endDate=${date}`,
        headers: { authorization: `Bearer ${token}`, id: String(company) },
      })
      const results = records[0].attendanceDetails.map(it => [it.clockInResult, it.clockOutResult]).join()
      return `${results} ${absenteeism} ${linesOf(rawPayload).length}`
    }),
  )
const reminders = async () => {
  const { records } = (await office.as(both)('GET', 'message/notice/list?typeCode=NOTICE&pageNumber=1&pageSize=50'))
    .data
  return records.filter(({ name }: { name: string }) => name.endsWith('班打卡提醒')).length
}

test('whoever clocks in one company is neither reminded nor missed in the other', async () => {
  await at('2031-03-04T08:50:00')
  await ask(both, 0, () => attendanceApi.clockIn(inside))
  await at('2031-03-04T09:01:00')
  expect(await reminders()).toBe(0)
  await at('2031-03-04T18:10:00')
  await ask(both, 0, () => attendanceApi.clockIn(inside))
  await at('2031-03-05T00:10:00')
  expect(await told('2031-03-04')).toEqual(['1,1 0 1', '7,7 0 1'])
  const [from, to] = ['2031-03-04', '2031-03-05'].map(date => Date.parse(`${date}T00:00:00+08:00`))
  const owesNoReport = managers.map((_, place) =>
    office.office.staff.onLeave(loginOf(both, place).company, { from, to }).has(office.account(both).id),
  )
  expect(owesNoReport).toEqual([false, true])
})

test('a leave that one company grants holds in the other, also for days gone by', async () => {
  await at('2031-03-05T09:01:00')
  expect(await reminders()).toBe(1)
  await at('2031-03-06T00:10:00')
  // Nobody is in two places: they are missed where they clocked last.
  expect(await told('2031-03-05')).toEqual(['6,6 1 1', '7,7 0 1'])

  const period = { startDate: '2031-03-05 09:00:00', endDate: '2031-03-05 18:00:00' }
  const params = paramsOf(fieldsOf(kindOf(leave)!), { ...period, duration: '8', leaveType: '1', reason: '感冒' })
  const auditUser = [{ id: office.account(managers[0]).id }]
  const filed = await ask(both, 0, () => applicationApi.submit({ applicationType: leave, params, auditUser }))
  expect(filed).toMatchObject({ code: 0 })
  const query = { result: '0,3', pageSize: 1, applicationUserIds: office.account(both).id }
  const [{ id: applicationId }] = (await ask(managers[0], 0, () => applicationApi.audit(query))).data.records
  expect(await ask(managers[0], 0, () => applicationApi.auditPass({ applicationId }))).toMatchObject({ code: 0 })
  expect(await told('2031-03-05')).toEqual(['7,7 0 1', '7,7 0 1'])

  const [from, to] = ['2031-03-05', '2031-03-06'].map(date => Date.parse(`${date}T00:00:00+08:00`))
  const { onLeave } = office.office.staff
  const owesNoReport = managers.map((_, place) => onLeave(loginOf(both, place).company, { from, to }))
  const asked = [both, managers[0]].map(mobile => office.account(mobile).id)
  expect(owesNoReport.map(people => asked.map(people.has))).toEqual([
    [true, false],
    [true, false],
  ])
})

test('who has never clocked anywhere is missed by the company that asked them first', async () => {
  const { staff } = office.office
  const [first, second] = [1, 0].map(place => loginOf(both, place).company)
  const { userId, account } = staff.people(first).findLast(it => staff.organizationsOf(it.userId).length === 1)!
  const { id: _, ...place } = staff.membership(userId, first)!
  staff.memberships.add({ ...place, organizationId: second, departmentId: null, heads: [], roles: [] })
  for (const [place, time] of [
    [1, '07:00'],
    [0, '08:00'],
  ] as const) {
    await at(`2031-03-07T${time}:00`)
    const rule = clockRule('两边跑', [{ objectType: 4, objectId: userId }])
    expect(await ask(managers[place], place, () => attendanceApi.addRule(rule))).toMatchObject({ code: 0 })
  }
  await at('2031-03-11T00:10:00')
  const range = { startDate: '2031-03-10', endDate: '2031-03-10' }
  const missed = managers.map(async (manager, place) => {
    const { data } = await ask(manager, place, () => attendanceApi.getStatisticStaff({ ...range, userId }))
    return data.flatMap(({ detail }) => detail.map(({ result }) => result))
  })
  expect(await Promise.all(missed), account.name).toEqual([[], [5]])
})

test('whoever joins a sister company for its rooms lacks no clock rule there', async () => {
  const { staff } = office.office
  const company = loginOf(both, 1).company
  const [guest, newcomer] = ['13800000003', '13800000009'].map(mobile => office.account(mobile))
  const { id: _, ...place } = staff.membership(office.account(both).id, company)!
  for (const { id: userId } of [guest, newcomer])
    staff.memberships.add({ ...place, userId, departmentId: null, heads: [], roles: [] })
  const lacking = async () =>
    (await ask(managers[1], 1, () => attendanceApi.getUnruled())).data.records.map(({ userId }) => userId)
  expect(await lacking()).toEqual(expect.arrayContaining([guest.id, newcomer.id]))
  const rule = clockRule('技术', [{ objectType: 4, objectId: guest.id }])
  await ask(managers[0], 0, () => attendanceApi.addRule(rule))
  expect(await lacking()).toContain(newcomer.id)
  expect(await lacking()).not.toContain(guest.id)

  // A phone that still stands there says where they clock.
  const elsewhere = (mobile: string, place: number) =>
    office
      .ask(mobile, () => attendanceApi.getRulesElsewhere(), loginOf(both, place).company)
      .then(({ data }) => data.map(({ name }) => name))
  expect([await elsewhere(guest.mobile, 1), await elsewhere(newcomer.mobile, 1)]).toEqual([['海澜演艺有限公司'], []])
  expect(await elsewhere(guest.mobile, 0)).toEqual([])
})
