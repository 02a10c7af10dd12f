import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import type { Values } from '~/model/rules/formFields'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, inside, shifts } from './clocking'
import { granted, openTestOffice } from './office'

const [boss, leaver] = ['13800000001', '13800000003']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => {
  vi.stubEnv('TZ', 'America/New_York')
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 2, 12, 12) })
  office = await openTestOffice()
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
  vi.unstubAllEnvs()
})
const need = (who: string, method: string, path: string, body?: object) => granted(office.as(who)(method, path, body))
const agreed = async (who: string, type: number, values: Values) => {
  const params = paramsOf(fieldsOf(kindOf(type)!), values)
  await need(who, 'POST', 'application/submit', {
    applicationType: type,
    params,
    auditUser: [{ id: office.account(boss).id }],
  })
  const [{ id }] = (await need(who, 'GET', 'application/list/me?pageSize=1')).records
  await need(boss, 'PUT', 'audit/pass', { applicationId: id })
}

test('west of Greenwich people come and go on their day, and a night in which the clocks change is worked to its end', async () => {
  const { staff, scheduledJobs } = office.office
  const newcomer = '15500000009'
  const isThere = (mobile: string) => !!staff.memberships.first({ userId: office.account(mobile)?.id ?? 0 })
  const userId = office.account(leaver).id
  const { id: ruleId } = await need(
    boss,
    'POST',
    'clock/rule/',
    clockRule('夜班', [{ objectType: 4, objectId: userId }], { clockType: 3, clockShifts: [shifts.night] }),
  )
  const [{ id: shiftId }] = (await need(boss, 'GET', `clock/rule/list?ruleId=${ruleId}`)).records[0].clockShifts
  const clockShiftSchedules = [{ shiftDate: '2027-03-13', shiftId }]
  await need(boss, 'POST', 'rule/clock/shift/schedule', {
    ruleId,
    startDate: '2027-03-13 00:00:00',
    endDate: '2027-03-13 23:59:59',
    userClockShiftSchedules: [{ userId, clockShiftSchedules }],
  })
  await agreed(leaver, 44, { department: [], leaveOfficeDate: '2027-03-13', leaveOfficeReason: '1', handover: '-' })
  await agreed(boss, 41, {
    employeeName: '新来的',
    gender: '1',
    mobile: newcomer,
    employeeType: '1',
    department: [{ id: -1, name: '无' }],
    directSuperior: [],
    position: '-',
    joinDate: '2027-03-14',
  })

  const seen: [string, boolean, boolean][] = []
  const at = async (day: number, hour: number, minute: number) => {
    vi.setSystemTime(new Date(2027, 2, day, hour, minute))
    await scheduledJobs.tick()
    seen.push([`${day} ${hour}:${minute}`, isThere(leaver), isThere(newcomer)])
  }
  await at(13, 21, 50)
  expect(await need(leaver, 'POST', 'clock/in', inside)).toMatchObject({ result: 1, clockDate: '2027-03-13' })
  await at(13, 23, 59)
  await at(14, 0, 1)
  await at(14, 6, 5)
  expect(await need(leaver, 'POST', 'clock/in', inside)).toMatchObject({
    result: 1,
    clockDate: '2027-03-13',
    createTime: '2027-03-14 06:05:00',
  })
  await at(14, 10, 2)
  expect(seen).toEqual([
    ['13 21:50', true, false],
    ['13 23:59', true, false],
    ['14 0:1', true, true],
    ['14 6:5', true, true],
    ['14 10:2', false, true],
  ])
  const day = office.office.store
    .query('SELECT state, absent FROM day WHERE userId = ? AND date = ?')
    .get(userId, '2027-03-13')
  expect(day).toEqual({ state: 1, absent: 0 })
})
