import { expect, test } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { freeHours } from '~/model/rules/attendance/clockTypes'
import { withUsualWindows } from '~/model/rules/attendance/clockWindows'
import { momentAt } from '~/model/rules/dayMinutes'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, organizationId, punch, apply, sheet } = clockingOffice('2026-04-27T08:00:00')
const [whole, half, trip, waits, late, desk, early] = Array.from({ length: 7 }, (_, at) => `139000000${11 + at}`)
const leave = (from: string, to: string) => ({ startDate: `${from}:00`, endDate: `${to}:00`, leaveType: '1' })
const hours = (...periods: string[]) =>
  withUsualWindows(periods.map(it => ({ clockInTime: it.slice(0, 5), clockOutTime: it.slice(6) }))).map(
    ({ id: _, ...it }) => it,
  )
const addRule = async (people: string[], ...periods: string[]) => {
  const clockShifts = [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: hours(...periods) }]
  const rule = clockRule(periods[0], people.map(member), { clockShifts })
  return (await office().ask(boss, () => attendanceApi.addRule(rule))).data.id
}
const put = async (ruleId: number, ...periods: string[]) => {
  const [set] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  await office().ask(boss, () =>
    attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals: hours(...periods) } as never),
  )
}
const file = (who: string, values: object) => {
  const params = paramsOf(fieldsOf(kindOf(11)!), { ...values, reason: '-' })
  return office().ask(who, () => applicationApi.submit({ applicationType: 11, params, auditUser: [{ id: id(boss) }] }))
}
const agree = async () => {
  const { records } = (await office().ask(boss, () => applicationApi.audit({ result: '0,3' }))).data
  for (const { id: applicationId } of records)
    await office().ask(boss, () => applicationApi.auditPass({ applicationId }))
}
/** What pay is made of: minutes missed, presses that are missing, hours of leave. */
const told = async (who: string, date: string) => {
  const lines = await sheet(who, date)
  const sum = (...names: string[]) =>
    lines.flatMap(line => names.map(name => Number(line[name]) || 0)).reduce((one, other) => one + other, 0)
  const missing = lines.flatMap(line => [line.上班结果, line.下班结果]).filter(it => it === '未打卡').length
  return [sum('旷工（分钟）', '迟到（分钟）', '早退（分钟）'), missing, sum('请假（小时）')]
}

test('a day of leave stays a whole one, and half a day a half, when work is at other hours by then', async () => {
  const office1 = await addRule([whole, half, trip, waits, late], '08:30-12:00', '14:00-17:30')
  const desk1 = await addRule([desk], '09:00-18:00')
  const early1 = await addRule([early], '08:30-12:00', '14:00-17:30')
  const day = leave('2026-05-06 08:30', '2026-05-06 17:30')
  await apply(whole, 11, day)
  await apply(trip, 12, { ...day, location: '-', description: '-' })
  await apply(half, 11, leave('2026-05-06 14:00', '2026-05-06 17:30'))
  await apply(desk, 11, leave('2026-05-06 09:00', '2026-05-06 13:00'))
  await apply(early, 11, leave('2026-05-06 08:30', '2026-05-06 12:00'))
  await file(waits, day)

  await at('2026-04-30T18:30:00')
  await put(office1, '08:30-12:00', '14:30-18:00')
  await put(desk1, '08:30-18:00')
  await put(early1, '08:00-12:00', '14:00-17:30')
  await at('2026-05-06T08:20:00')
  // Agrees to both that wait.
  await apply(late, 11, day)
  await agree()
  await punch(half)
  for (const [time, who] of [
    ['12:01', half],
    ['12:55', desk],
    ['13:55', early],
    ['17:31', early],
    ['18:01', desk],
  ]) {
    await at(`2026-05-06T${time}:00`)
    await punch(who)
  }
  await at('2026-05-07T10:00:00')
  expect(await Promise.all([whole, trip, waits, half, desk].map(who => told(who, '2026-05-06')))).toEqual([
    [0, 0, 7],
    [0, 0, 0],
    [0, 0, 7],
    [0, 0, 3.5],
    [0, 0, 4.5],
  ])
  expect((await sheet(early, '2026-05-06')).map(line => line.假勤)).toEqual(['年假 4小时', undefined])
  expect(await told(late, '2026-05-06'), 'who knew the new hours comes back for the rest').toEqual([30, 1, 6.5])

  // In autumn the rule is made anew.
  await at('2026-09-28T10:00:00')
  const afternoon = leave('2026-10-08 14:30', '2026-10-08 18:00')
  await apply(half, 11, afternoon)
  await file(waits, afternoon)
  await at('2026-09-30T18:30:00')
  await office().ask(boss, () => attendanceApi.delRule(office1, {}))
  await addRule([half, waits], '08:30-12:00', '14:00-17:30')
  for (const time of ['08:20', '12:01']) {
    await at(`2026-10-08T${time}:00`)
    for (const who of [half, waits]) await punch(who)
  }
  await at('2026-10-09T10:00:00')
  expect(await told(half, '2026-10-08')).toEqual([0, 0, 3.5])
  expect(await told(waits, '2026-10-08'), 'nobody has agreed yet').toEqual([0, 2, 0])
  await agree()
  expect(await told(waits, '2026-10-08')).toEqual([0, 0, 3.5])
})

test('hours that HR sets by a slip and takes back the next day cost nobody on leave more of it', async () => {
  const rule = await addRule([whole, late], '08:30-12:00', '14:00-17:30')
  await apply(whole, 11, leave('2026-10-13 08:30', '2026-10-13 17:30'))
  await apply(late, 11, leave('2026-10-13 08:30', '2026-10-13 12:00'))
  await at('2026-10-12T18:30:00')
  await put(rule, '07:30-12:00', '14:00-17:30')
  for (const time of ['13:50', '17:10']) {
    await at(`2026-10-13T${time}:00`)
    await punch(late)
  }
  await put(rule, '08:30-12:00', '14:00-17:30')
  await at('2026-10-14T10:00:00')
  await office().ask(boss, () => attendanceApi.mendDays(rule))
  expect(await Promise.all([whole, late].map(who => told(who, '2026-10-13')))).toEqual([
    [0, 0, 7],
    [20, 0, 3.5],
  ])
})

test('a day off grows with the day, but takes nothing that they came for, or have off by another paper', async () => {
  await at('2026-11-02T10:00:00')
  const people = ['13900000018', '13900000019', '13900000020', '13800000004', '13900000010', '13900000008']
  const [twice, evening, , forgot, last, unseen] = people
  const rule = await addRule(people, '08:00-17:00')
  for (const who of people) await apply(who, 11, leave('2026-11-10 08:00', '2026-11-10 17:00'))
  await at('2026-11-03T10:00:00')
  await put(rule, '14:30-22:30')
  await apply(twice, 11, leave('2026-11-10 17:00', '2026-11-10 22:30'))
  await apply(last, 11, leave('2026-11-10 18:00', '2026-11-10 22:30'))
  await at('2026-11-10T16:55:00')
  for (const who of [evening, forgot]) await punch(who)
  await at('2026-11-10T22:31:00')
  for (const who of [evening, unseen]) await punch(who)
  await at('2026-11-11T10:00:00')
  expect(await Promise.all(people.map(who => told(who, '2026-11-10')))).toEqual([
    [0, 0, 8],
    [0, 0, 2.5],
    [0, 0, 8],
    [0, 1, 2.5],
    [0, 0, 8],
    [0, 0, 2.5],
  ])
})

test('nobody has the same morning off twice, or works overtime in its hours', async () => {
  await at('2026-11-16T10:00:00')
  const [free, clerk, author] = ['13900000021', '13800000003', '13800000005']
  const day = leave('2026-11-18 00:00', '2026-11-18 23:59')
  await apply(free, 11, leave('2026-11-17 14:00', '2026-11-18 12:00'))
  expect(await apply(free, 11, day), 'who needn’t clock').toContain('时间重叠')
  await addRule([clerk], '09:00-17:30')
  await apply(clerk, 11, day)
  expect(await apply(clerk, 14, leave('2026-11-18 07:00', '2026-11-18 09:00')), 'before their work').toBe('审批通过')
  expect(await apply(clerk, 14, leave('2026-11-18 09:00', '2026-11-18 10:00'))).toContain('时间重叠')

  const [keeper, keepers] = ['13900000006', [member('13900000006')]]
  const evenings = [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: hours('13:00-21:30') }]
  const shop = clockRule('门店', keepers, { clockShifts: evenings, ruleWhiteList: keepers })
  await office().ask(boss, () => attendanceApi.addRule(shop))
  await apply(keeper, 11, day)
  for (const type of [11, 14])
    expect(
      await apply(keeper, type, leave('2026-11-18 10:00', '2026-11-18 12:00')),
      'who needn’t clock where others come at one',
    ).toContain('时间重叠')

  const clockShifts = [{ week: '1,2,3,4,5', isWorkday: 1, startNewDayClockTime: '04:00', workDuration: 480 }]
  const rule = clockRule('自由', [member(author)], { clockType: freeHours, clockShifts })
  await office().ask(boss, () => attendanceApi.addRule(rule))
  await apply(author, 11, day)
  expect(await apply(author, 14, leave('2026-11-17 20:00', '2026-11-18 06:00')), 'the night before').toBe('审批通过')
  expect(await apply(author, 14, leave('2026-11-18 07:00', '2026-11-18 09:00')), 'the day itself').toContain('时间重叠')

  // Until they come it ends with the day.
  await at('2026-11-18T07:30:00')
  const { records } = (await office().ask(clerk, () => applicationApi.myApplication({ pageSize: 5 }))).data
  const { id: taken } = records.find(({ applicationType }) => applicationType === 11)!
  expect((await office().ask(clerk, () => applicationApi.applicationRevoke(taken, {}))).msg).toBe('撤回成功')
  expect(await apply(clerk, 11, day), 'taken back, and filed anew').toContain('时间重叠')
})

test('who needn’t clock out, as they are away until work ends, needn’t when it ends half an hour later by then either', async () => {
  await at('2026-11-23T10:00:00')
  const people = ['13900000009', '13800000002']
  const [[off, out], days] = [people, '13900000007']
  const rule = await addRule([...people, days], '09:00-18:00')
  const afternoon = leave('2026-11-25 13:00', '2026-11-25 18:00')
  await apply(off, 11, afternoon)
  await apply(out, 13, { ...afternoon, location: '-', description: '-' })
  await apply(days, 11, leave('2026-11-24 09:00', '2026-11-25 18:00'))
  await at('2026-11-24T18:30:00')
  await put(rule, '09:00-18:30')
  await at('2026-11-25T08:50:00')
  for (const who of people) await punch(who)
  await at('2026-11-26T10:00:00')
  expect(await Promise.all(people.map(who => told(who, '2026-11-25')))).toEqual([
    [0, 0, 5.5],
    [0, 0, 0],
  ])
  // Due at midnight, or at ten the next morning.
  const away = [0, 600].map(begins => {
    const [from, to] = [begins, 1440].map(minute => momentAt('2026-11-25', minute))
    return office().office.staff.onLeave(organizationId(), { from, to }).has(id(days))
  })
  expect(away, 'nor a report').toEqual([true, true])
})
