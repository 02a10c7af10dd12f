import { expect, test } from 'vitest'
import { applicationApi, attendanceApi, personnelProfileApi } from '~/model/api'
import type { Duty } from '~/model/records/attendance'
import { leaveOn } from '~/model/rules/attendance/leaveHours'
import { dayAfter } from '~/model/rules/dayMinutes'
import { paramOf } from '~/server/core/decisions/applicationEffects'
import { interval, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { openRules } from './storedRules'
import { openDays } from './workedDays'

const { office, boss, at, id, days, inShifts, apply, sheet } = clockingOffice('2026-06-27T08:00:00')
const hours = (name: string, from: string, to: string, nextDay = 0) => ({
  name,
  clockShiftTimeIntervals: [interval(from, to, [from, from], [to, to], nextDay)],
})
const [full, student, weekends, rota, newcomer] = [
  '13800000003',
  '13800000004',
  '13900000011',
  '13900000012',
  '13900000013',
]
/** From Monday on: a day, an evening, twelve hours by day or night, and a rest. */
const usual = {
  [full]: ['ddddd--'],
  [student]: ['-e-e---'],
  [weekends]: ['-----dd'],
  [rota]: ['--DN--D', 'N--DN--', 'DN--DN-', '-DN--DN'],
  [newcomer]: [],
}

test('leave takes of a week what the plan doesn’t name of the usual one, whatever came first', async () => {
  const more = [hours('e', '18:00', '22:00'), hours('D', '08:00', '20:00'), hours('N', '20:00', '08:00', 1)]
  const people = Object.keys(usual)
  const { plan } = await inShifts('门店', people, [{ ...shifts.day, name: 'd' }, ...more])
  const members = people.map(who => ({
    ...{ userId: id(who), year: 2026, leaveType: 0, isLimit: 1, leaveUnit: 0, duration: 9000, seen: '' },
  }))
  await office().ask(boss, () => personnelProfileApi.setLeaveMemberList({ members }))
  for (const who of people)
    for (let week = 0; week < 4 && usual[who].length; week++)
      await plan(who, dayAfter('2026-06-29', 7 * week), usual[who][week % usual[who].length])
  for (let week = 1; week <= 4; week++) await at(`${dayAfter('2026-06-29', 7 * week)}T08:00:00`)

  const year = { startDate: '2026-01-01 00:00:00', endDate: '2026-12-31 23:59:59' }
  const taken = async (who: string) =>
    (await office().ask(who, () => personnelProfileApi.getLeaveMemberMe(year))).data[0].taken!
  const lastPaper = async (who: string) =>
    (await office().ask(who, () => applicationApi.myApplication({ pageSize: 1 }))).data.records[0]

  /** An earlier version didn't write down which days it had only guessed. */
  const update = () => {
    const { store, staff } = office().office
    store.sql.exec(`UPDATE excuse SET taken = replace(taken, ',1]', ']');
      DELETE FROM step WHERE name = 'leave of days that nobody had planned'`)
    openDays({ ...office().office, scheduledJobs: { at() {} } } as never, openRules({ store, staff }))
  }

  /** What the plan says of the week, the leave in days and hours from Monday on, and what it takes. */
  const cases: [who: string, week: string, from: number, to: number, taken: number][] = [
    [full, 'dd-----', 48, 120, 24],
    [full, '-------', 0, 336, 80],
    [full, 'ddddd--', 0, 168, 40],
    [full, 'dddd---', 96 + 12, 120, 4],
    [full, 'dddd休--', 96, 120, 0],
    [full, '--dddd-', 0, 48, 8],
    [student, '-------', 0, 168, 8],
    [student, '---ee--', 0, 72, 0],
    [student, '-------', 0, 72, 4],
    [weekends, '-------', 120, 168, 16],
    [rota, '-------', 0, 168, 36],
    [rota, '--DN--D', 0, 168, 36],
    [newcomer, '-------', 0, 168, 40],
  ]
  const found = []
  const weeks = new Map<string, string>()
  for (const [who, week, first, last] of cases) {
    const monday = dayAfter(weeks.get(who) ?? '2026-07-27', 7)
    weeks.set(who, dayAfter(monday, last > 168 ? 7 : 0))
    const [startDate, endDate] = [first * 60, last * 60 - 1].map(minute =>
      new Date(Date.parse(monday) + minute * 60_000).toISOString().slice(0, 19).replace('T', ' '),
    )
    const leave = { startDate, endDate, leaveType: '1' }
    const before = await taken(who)
    const planned = []
    for (const meanwhile of [() => {}, update]) {
      await plan(who, monday, '-------')
      expect(await apply(who, 11, leave)).toBe('审批通过')
      meanwhile()
      await plan(who, monday, week)
      planned.push((await taken(who)) - before)
      const { id: applicationId } = await lastPaper(who)
      expect((await office().ask(who, () => applicationApi.applicationRevoke(applicationId, {}))).msg).toBe('撤回成功')
    }

    const range = days(startDate.slice(0, 10), endDate.slice(0, 10))
    const [own] = (await office().ask(who, () => attendanceApi.getCommuting(range))).data
    const [from, to] = [startDate, endDate].map(time => new Date(`${time.replace(' ', 'T')}+08:00`).getTime())
    const form = own.days!.map((duty: Duty) => leaveOn(duty.date, duty, { from, to, isWorkday: true }).taken / 60)
    expect(await apply(who, 11, leave)).toBe('审批通过')
    const { id: paper } = await lastPaper(who)
    const { params } = (await office().ask(who, () => applicationApi.auditDetail({ applicationId: paper }))).data
    const said = [form.reduce((sum, part) => sum + part, 0), Number(paramOf({ params }, 'duration'))]
    found.push([...planned, ...said, (await taken(who)) - before].map(Math.round))
  }
  expect(found).toEqual(cases.map(([, , , , hours]) => Array(5).fill(hours)))

  // On the day itself it is planned that they come on two others.
  const leave = { startDate: '2026-08-25 00:00:00', endDate: '2026-08-25 23:59:00', leaveType: '1' }
  const before = await taken(student)
  expect(await apply(student, 11, leave)).toBe('审批通过')
  for (const day of ['08-03', '08-10', '08-17', '08-24', '08-25']) await at(`2026-${day}T09:00:00`)
  expect((await taken(student)) - before).toBe(4)
  await plan(student, '2026-08-24', '--ee---')

  // All stays so when these days are over.
  for (const day of ['08-31', '09-07', '09-14', '09-21']) await at(`2026-${day}T09:00:00`)
  for (const who of people) {
    const lines = await sheet(who, '2026-07-27', '2026-09-20')
    const paid = lines.reduce((sum, line) => sum + Number(line['请假（小时）'] ?? 0), 0)
    const all = cases.reduce((sum, [whose, , , , hours]) => (whose === who ? sum + hours : sum), 0)
    expect([paid, await taken(who)]).toEqual([all, all])
  }
})

test('four days on and two off, a week that is planned whole takes its own shifts, though most have one more', async () => {
  const guard = '13900000014'
  await at('2026-09-27T08:00:00')
  const { plan } = await inShifts('门卫', [guard], [shifts.day])
  await plan(guard, '2026-09-28', '早早早早--'.repeat(14))
  for (let week = 1; week < 10; week++) await at(`${dayAfter('2026-09-28', 7 * week)}T08:00:00`)
  const leave = { startDate: '2026-12-07 00:00:00', endDate: '2026-12-13 23:59:00', leaveType: '1' }
  expect(await apply(guard, 11, leave)).toBe('审批通过')
  const { records } = (await office().ask(guard, () => applicationApi.myApplication({ pageSize: 1 }))).data
  expect(paramOf(records[0], 'duration')).toBe('32.0')
  await at('2026-12-15T08:00:00')
  const lines = await sheet(guard, '2026-12-07', '2026-12-13')
  expect(lines.map(line => line['请假（小时）'])).toEqual(Array(4).fill('8'))
})

test('a day off that nobody has planned yet takes the hours that they usually work, once, and leaves them the evening', async () => {
  const cook = '13900000015'
  await at('2027-03-07T08:00:00')
  const { plan } = await inShifts('厨房', [cook], [hours('早班', '07:00', '15:00')])
  await plan(cook, '2027-03-08', '早早早早早--')
  await at('2027-03-15T08:00:00')

  const period = (date: string, from: string, to: string) => ({
    ...{ startDate: `${date} ${from}:00`, endDate: `${date} ${to}:00`, leaveType: '1' },
  })
  expect(await apply(cook, 11, period('2027-03-23', '07:00', '09:00'))).toBe('审批通过')
  expect(await apply(cook, 11, period('2027-03-23', '00:00', '23:59'))).toContain('时间重叠')
  expect(await apply(cook, 11, period('2027-03-24', '00:00', '23:59'))).toBe('审批通过')
  expect(await apply(cook, 14, period('2027-03-24', '18:00', '22:00'))).toBe('审批通过')
  await at('2027-03-26T08:00:00')
  const [line] = await sheet(cook, '2027-03-24')
  expect([line['加班（小时）'], line['请假（小时）']], 'nobody planned them, as they were away').toEqual(['4', '8'])
})
