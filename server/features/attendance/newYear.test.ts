import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, inside, shifts } from '~/tests/clocking'
import { openTestOffice } from '~/tests/office'
import { linesOf } from '~/tests/sheet'

const [boss, worker] = ['13800000001', '13800000004']
let office: Awaited<ReturnType<typeof openTestOffice>>
const at = async (text: string) => {
  vi.setSystemTime(new Date(`${text}+08:00`))
  await office?.office.scheduledJobs.tick()
}
const id = (mobile: string) => office.account(mobile).id
const pass = async (
  type: number,
  startDate: string,
  endDate: string,
  { who = worker, ...values }: { who?: string; [field: string]: unknown } = {},
) => {
  const params = paramsOf(fieldsOf(kindOf(type)!), { startDate, endDate, duration: '1', reason: '-', ...values })
  const auditUser = [{ id: id(boss) }]
  const filed = await office.ask(who, () => applicationApi.submit({ applicationType: type, params, auditUser }))
  expect(filed.msg).toBe('提交成功')
  const { data } = await office.ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 500 }))
  const { id: applicationId } = data.records.at(-1)!
  expect((await office.ask(boss, () => applicationApi.auditPass({ applicationId }))).msg).toBe('审批通过')
}
const sheetOf = async (who: string, first: string, last = first) => {
  const { rawPayload } = await office.app.inject({
    url: `/api/v1/attendance/export/me?startDate=${first}%2000:00:00&endDate=${last}%2023:59:59`,
    headers: { authorization: `Bearer ${office.token(who)}` },
  })
  return linesOf(rawPayload)
}
const days = (first: string, last = first) => ({ startDate: `${first} 00:00:00`, endDate: `${last} 23:59:59` })

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  await at('2026-12-29T08:00:00')
  office = await openTestOffice()
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

test('December reads in January as it was, and what ended with it is no part of the new year', async () => {
  const [home, guard] = ['13900000015', '13900000016']
  const members = [worker, home].map(mobile => ({ objectType: 4, objectId: id(mobile) }))
  const { data: rule } = await office.ask(boss, () => attendanceApi.addRule(clockRule('2026年考勤', members)))
  await pass(12, '2026-12-30 00:00:00', '2027-01-01 00:00:00', { location: '南京' })
  await pass(14, '2027-01-01 09:00:00', '2027-01-01 11:00:00')
  await pass(11, '2026-12-31 09:00:00', '2027-01-03 18:00:00', { who: home, leaveType: '1' })
  const byPlan = clockRule('门卫', [{ objectType: 4, objectId: id(guard) }], {
    clockType: 3,
    clockShifts: [shifts.day],
  })
  const { id: ruleId } = (await office.ask(boss, () => attendanceApi.addRule(byPlan))).data
  const [{ id: shiftId }] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const userClockShiftSchedules = [{ userId: id(guard), clockShiftSchedules: [{ shiftDate: '2027-01-01', shiftId }] }]
  const plan = { ruleId, startDate: '2027-01-01', endDate: '2027-01-01', userClockShiftSchedules }
  await office.ask(boss, () => attendanceApi.saveShiftSchedule(plan))
  await at('2027-01-01T00:00:30')
  await office.ask(boss, () => attendanceApi.putClockAll(rule.id, { name: '2027年考勤' }))
  for (const time of ['07:50', '16:05']) {
    await at(`2027-01-01T${time}:00`)
    expect((await office.ask(guard, () => attendanceApi.clockIn(inside))).msg).toBe('打卡成功')
  }
  await at('2027-01-05T10:00:00')

  const [december, january] = [days('2026-12-01', '2026-12-31'), days('2027-01-01', '2027-01-31')]
  const namesIn = async (range: ReturnType<typeof days>) => {
    const own = await office.ask(worker, () => attendanceApi.getStatisticStaff(range))
    const all = await office.ask(boss, () => attendanceApi.getStatisticStaffAll(range))
    const team = all.data.filter(({ clockUserId }) => clockUserId === id(worker))
    return [...new Set([...own.data, ...team].map(({ ruleCommutingVo }) => ruleCommutingVo?.name))]
  }
  expect([await namesIn(december), await namesIn(january)]).toEqual([['2026年考勤'], ['2027年考勤']])
  const dayOf = async (date: string) => {
    const { records } = (await office.ask(worker, () => attendanceApi.getAttendanceRecordMe(days(date)))).data
    return records.map(({ ruleName, applicationVos }) => [ruleName, ...applicationVos.map(({ name }) => name)])
  }
  expect([await dayOf('2026-12-31'), await dayOf('2027-01-01')]).toEqual([
    [['2026年考勤', '出差']],
    [['2027年考勤', '加班']],
  ])

  const timesIn = async (range: ReturnType<typeof days>, who: string, type: number) =>
    (await office.ask(who, () => attendanceApi.getAttendanceList(range))).data.find(
      ({ attandanceType }) => attandanceType === type,
    )?.time
  expect([await timesIn(december, worker, 12), await timesIn(january, worker, 12)]).toEqual([1, 0])
  expect([await timesIn(december, home, 11), await timesIn(january, home, 11)], 'only free days followed').toEqual([
    1, 0,
  ])

  expect(await sheetOf(worker, '2027-01-01')).toMatchObject([
    { '加班（小时）': '2', 加班日期类型: '节假日', 加班核算方式: '调休' },
  ])
  expect(await sheetOf(guard, '2027-01-01'), 'a shift like others').toMatchObject([
    { 上班结果: '正常', 加班日期类型: '节假日' },
  ])
})

test('leave of somebody without a clock rule stands in the sheet with its workdays, each month with its own', async () => {
  const manager = '13900000014'
  await pass(11, '2026-12-31 00:00:00', '2027-01-05 00:00:00', { who: manager, leaveType: '1', duration: '16' })
  for (const [first, last] of [
    ['2026-12-01', '2026-12-31'],
    ['2027-01-01', '2027-01-31'],
  ])
    expect(
      (await sheetOf(manager, first, last)).map(line => line.假勤),
      first,
    ).toEqual(['年假 8小时'])
})

test('whose leaving is agreed after the holidays has missed nothing since their last day', async () => {
  const values = { department: [{ name: '-' }], leaveOfficeDate: '2027-01-05', leaveOfficeReason: '1', handover: '-' }
  await at('2027-01-08T10:00:00')
  const absences = async () => {
    const { data } = await office.ask(boss, () => attendanceApi.getStatisticStaffAll(days('2027-01-04', '2027-01-31')))
    return data.find(({ clockUserId }) => clockUserId === id(worker))?.detail.find(({ result }) => result === 5)?.time
  }
  expect(await absences()).toBe(4)
  await pass(44, '', '', values)
  await at('2027-01-09T00:01:00')
  expect(office.office.staff.organizationsOf(id(worker))).toEqual([])
  expect(await absences()).toBe(2)
})
