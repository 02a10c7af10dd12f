import { expect, test } from 'vitest'
import { applicationApi, attendanceApi, personnelProfileApi } from '~/model/api'
import { interval, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { openRules } from './storedRules'
import { openDays } from './workedDays'

const { office, boss, at, id, inShifts, punch, apply, sheet } = clockingOffice('2026-12-01T08:00:00')
const [taker, ahead, through, early, late] = ['13800000003', '13800000004', '13900000011', '13900000013', '13900000012']
const year = { startDate: '2026-01-01 00:00:00', endDate: '2026-12-31 23:59:59' }
const leave = (from: string, to: string) => ({ startDate: `${from}:00`, endDate: `${to}:00`, leaveType: '1' })

test('what a leave took stays taken, whatever is planned around it later', async () => {
  const people = [taker, ahead, through, early, late]
  const { plan } = await inShifts('车间', people, [shifts.day])
  const december = (...days: number[]) => days.map(day => `2026-12-${day}`)
  // They never work on Wednesdays.
  for (const who of people) await plan(who, december(14, 15, 17, 18, 21, 22, 24, 25), '早')
  const week = leave('2026-12-22 08:00', '2026-12-31 18:00')
  for (const who of [taker, ahead, through, early]) expect(await apply(who, 11, week)).toBe('审批通过')

  const hours = async (who: string) => {
    const lines = await sheet(who, '2026-12-21', '2026-12-31')
    const told = lines.flatMap(line =>
      line['请假（小时）'] ? `${line['日期'].slice(-2)}:${line['请假（小时）']}` : [],
    )
    const { data } = await office().ask(who, () => personnelProfileApi.getLeaveMemberMe(year))
    return [told.join(' '), data[0]?.taken]
  }
  for (const who of people) {
    const quota = { userId: id(who), year: 2026, leaveType: 0, isLimit: 1, leaveUnit: 0, duration: 99, seen: '' }
    await office().ask(boss, () => personnelProfileApi.setLeaveMemberList({ members: [quota] }))
  }
  const agreed = ['22:8 24:8 25:8 28:8 29:8 31:8', 48]
  // Their days are left out, since they are away.
  await plan(ahead, ['2027-01-05'], '早')
  await plan(ahead, december(24), '-')
  // As many days as ever are planned: Thursday is free.
  await plan(through, december(28, 29, 30), '早')
  for (const day of december(28, 29, 30)) await at(`${day}T00:00:10`)
  // Back from tomorrow on.
  const { records } = (await office().ask(early, () => applicationApi.myApplication({ pageSize: 1 }))).data
  expect((await office().ask(early, () => applicationApi.applicationRevoke(records[0].id, {}))).msg).toBe('撤回成功')
  await at('2026-12-31T00:00:10')
  await at('2027-01-03T09:00:00')
  expect(await apply(late, 11, leave('2026-12-30 08:00', '2026-12-31 18:00'))).toBe('审批通过')
  const lateOne = ['31:8', 8]
  const told = () => Promise.all(people.map(hours))
  const backEarly = ['22:8 24:8 25:8 28:8 29:8', 40]
  const before = [agreed, agreed, ['22:8 24:8 25:8 28:8 29:8 30:8', 48], backEarly, lateOne]
  expect(await told()).toEqual(before)

  for (const who of people) await plan(who, ['2027-01-05', '2027-01-06', '2027-01-07'], '早')
  expect(await told()).toEqual(before)
  for (const who of [taker, ahead]) await plan(who, december(30, 31), '休')
  const mended = [backEarly, backEarly, ...before.slice(2)]
  expect(await told()).toEqual(mended)

  // An earlier version took most of these days for free: what was paid by that stays.
  const update = () => {
    const { store, staff } = office().office
    store.sql.exec(`DELETE FROM step WHERE name LIKE 'agreed leave %'`)
    openDays({ ...office().office, scheduledJobs: { at() {} } } as never, openRules({ store, staff }))
  }
  update()
  expect(await told()).toEqual(mended)
  await at('2027-01-11T09:00:00')
  update()
  expect(await hours(taker)).toEqual(['22:8 24:8 25:8', 24])
})

test('each week of a leave takes what its plan asks, as soon as it has one; the form and the grid of shifts tell of it, too', async () => {
  const student = '13900000014'
  await at('2027-03-01T08:00:00')
  const evening = interval('18:00', '22:00', ['16:00', '19:59'], ['20:00', '23:59'])
  const clockShifts = [{ name: '晚班', clockShiftTimeIntervals: [evening] }]
  const { ruleId, plan } = await inShifts('门店', [student], clockShifts)
  const march = (...days: number[]) => days.map(day => `2027-03-${day}`)
  await plan(student, march(11, 12), '晚')
  const quota = { userId: id(student), year: 2027, leaveType: 0, isLimit: 1, leaveUnit: 0, duration: 99, seen: '' }
  await office().ask(boss, () => personnelProfileApi.setLeaveMemberList({ members: [quota] }))
  expect(await apply(student, 11, leave('2027-03-15 00:00', '2027-03-28 23:00'))).toBe('审批通过')
  const range = { startDate: '2027-01-01 00:00:00', endDate: '2027-12-31 23:59:59' }
  const taken = async () =>
    (await office().ask(student, () => personnelProfileApi.getLeaveMemberMe(range))).data[0].taken
  const [{ params }] = (await office().ask(student, () => applicationApi.myApplication({ pageSize: 1 }))).data.records
  expect([params.find(({ code }) => code === 'duration')!.value, await taken()]).toEqual(['80.0', 80])
  await plan(student, march(18, 19), '晚')
  expect(await taken()).toBe(8 + 40)
  await plan(student, march(25, 26), '晚')
  expect(await taken()).toBe(8 + 8)
  const asked = { ruleId, startDate: '2027-03-14', endDate: '2027-03-16' }
  const { userClockShiftChedules: grid } = (await office().ask(boss, () => attendanceApi.getShiftSchedule(asked))).data
  expect(grid.map(({ leaveDays }) => leaveDays)).toEqual([march(15, 16)])
})

/** A ward whose people all work these nights. */
const planNights = async (name: string, people: string[], days: string[], settings?: Record<string, string>) => {
  const night = {
    name: '夜班',
    clockShiftTimeIntervals: [interval('22:00', '07:30', ['20:00', '23:59'], ['05:30', '10:00'], 1)],
  }
  const { plan } = await inShifts(name, people, [night], settings)
  for (const who of people) await plan(who, days, '夜')
}

test('who goes home ill in the night, and takes off the day that has begun, has the rest of the night off', async () => {
  const people = ['ill', 'home', 'holiday', 'worked', 'last', 'rest', 'early'].map((_, at) => `139000000${15 + at}`)
  const [ill, home, holiday, worked, last, rest, early] = people
  await at('2027-04-11T09:00:00')
  const days = ['2027-04-12', '2027-04-13']
  await planNights('病房', people, days)
  const day = { startDate: '2027-04-13 00:00:00', endDate: '2027-04-13 23:59:00', leaveType: '3' }

  for (const who of [holiday, rest]) await apply(who, 11, day)
  await at('2027-04-12T21:50:00')
  for (const who of people) await punch(who)
  await at('2027-04-13T03:00:00')
  for (const who of [ill, home, holiday, rest, early]) await punch(who)
  await apply(ill, 11, day)
  const restOf = (from: string) => ({ ...day, startDate: `${from}:00`, endDate: '2027-04-13 07:30:00' })
  expect(await apply(rest, 11, restOf('2027-04-13 03:00')), 'the night before a day off').toBe('审批通过')
  expect(await apply(early, 11, restOf('2027-04-12 23:30'))).toBe('审批通过')
  expect(await apply(early, 11, day)).toBe('审批通过')
  await at('2027-04-13T07:35:00')
  await punch(worked)
  for (const who of [home, worked]) await apply(who, 11, day)
  const longer = { startDate: '2027-04-13 07:30:00', endDate: '2027-04-13 09:00:00' }
  expect(await apply(worked, 14, longer), 'a day off from midnight on, and overtime after the night').toBe('审批通过')
  // Nobody plans whoever is away.
  const week = { ...day, startDate: '2027-04-14 00:00:00', endDate: '2027-04-20 23:59:00' }
  expect(await apply(last, 11, week)).toBe('审批通过')
  const stayed = { startDate: '2027-04-14 08:00:00', endDate: '2027-04-14 09:30:00' }
  expect(await apply(last, 14, stayed), 'after the last night before a week off').toBe('审批通过')
  await at('2027-04-15T09:00:00')
  expect((await sheet(last, days[1]))[0]['加班（小时）']).toBe('1.5')
  const told = async (who: string) => {
    const lines = await sheet(who, days[0], days[1])
    return lines.map(line => [line['早退（分钟）'], line['请假（小时）']].map(it => Number(it ?? 0)))
  }
  expect(await told(ill)).toEqual([
    [0, 4.5],
    [0, 9.5],
  ])
  expect(await told(home), 'filed in the morning').toEqual([
    [0, 4.5],
    [0, 9.5],
  ])
  expect(await told(holiday), 'a holiday that was planned begins at midnight').toEqual([
    [270, 0],
    [0, 9.5],
  ])
  expect(await told(rest), 'unless they asked for the rest of the night, too').toEqual([
    [0, 4.5],
    [0, 9.5],
  ])
  expect(await told(early), 'no hour is taken twice').toEqual([
    [0, 8],
    [0, 9.5],
  ])
  expect(await told(worked), 'there to the end').toEqual([
    [0, 0],
    [0, 9.5],
  ])
  const [paper] = (await office().ask(ill, () => applicationApi.myApplication({ pageSize: 1 }))).data.records
  expect(
    (await office().ask(ill, () => applicationApi.auditDetail({ applicationId: paper.id }))).data.countedHours,
  ).toBe(14)
})

test('no hour is taken twice: neither of a night that was worked to its end, nor of a day that nobody has planned yet', async () => {
  const [forgetful, longer] = ['13900000009', '13900000010']
  await at('2027-04-18T09:00:00')
  const [first, next] = ['2027-04-19', '2027-04-20']
  await planNights('急诊', [forgetful, longer], [first], { ALLOW_SPULLY_CLOCK_IN: '1' })

  const day = leave(`${next} 00:00`, `${next} 23:59`)
  expect(await apply(longer, 11, leave(`${first} 00:00`, `${next} 12:00`))).toBe('审批通过')
  expect(await apply(longer, 11, day)).toMatch('重叠')

  for (const time of [`${first}T21:50`, `${next}T03:00`]) {
    await at(`${time}:00`)
    await punch(forgetful)
  }
  await at(`${next}T12:00:00`)
  const asked = { startDate: first, endDate: first }
  const mine = (await office().ask(forgetful, () => attendanceApi.getAttendanceRecordMe(asked))).data.records[0]
  const span = { clockTimeIntervalId: mine.attendanceDetails[0].timeIntervalId }
  const went = { repairType: '0', clockAgainDate: `${next} 07:30:00` }
  expect(await apply(forgetful, 51, went, span)).toBe('审批通过')
  expect(await apply(forgetful, 11, day)).toBe('审批通过')
  expect((await sheet(forgetful, first))[0]).not.toHaveProperty('请假（小时）')
})
