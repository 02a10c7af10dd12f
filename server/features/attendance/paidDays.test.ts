import { expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { overtime, reclock } from '~/model/rules/applicationTypes'
import { byPunches } from '~/model/rules/attendance/clockTypes'
import { clockRule, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { granted } from '~/tests/office'

const { office, boss, at, member, punch, apply, sheet, id, organizationId } = clockingOffice('2026-11-02T08:00:00')
const [one, two, three, four, five] = ['13800000003', '13800000004', '13800000005', '13800000002', '13900000011']
const [six, seven, eight, nine, ten] = ['13900000012', '13900000013', '13900000014', '13900000015', '13900000016']
const ask = <T>(request: () => T) => office().ask(boss, request)
const make = async (name: string, people: string[]) =>
  (await granted(ask(() => attendanceApi.addRule(clockRule(name, people.map(member)) as never)))).id as Id
const work = async (who: string[], date: string, from: string, to: string) => {
  for (const time of [from, to]) {
    await at(`${date}T${time}:00`)
    for (const mobile of who) await punch(mobile)
  }
}
const setHours = async (ruleId: Id, clockInTime: string, clockOutTime = '18:00') => {
  const [{ id: set, ...times }] = (await ask(() => attendanceApi.inquireTime({ ruleId } as never))).data.records
  const clockShiftTimeIntervals = [{ ...times.clockShiftTimeIntervals![0], clockInTime, clockOutTime }]
  await ask(() => attendanceApi.putTime(set, { ...times, clockShiftTimeIntervals } as never))
}
/** Minutes late and hours of overtime: what people are paid by. */
const paid = async (who: string, date: string) => {
  const [line] = await sheet(who, date)
  return [line['迟到（分钟）'], line['加班（小时）']].map(text => Number(text || 0))
}

test('hours and overtime rules that HR sets in the evening leave that day as it was', async () => {
  const [rule, other] = [await make('冬令时', [four]), await make('不加班', [five])]
  const allow = async (allowOvertime: number) => {
    const { data } = await ask(() => attendanceApi.getOvertimeRule(other))
    const overtimes = data.map(it => ({ ...it, allowOvertime, calculationType: byPunches }))
    await ask(() => attendanceApi.putOverTime(other, overtimes as never))
  }
  await allow(1)
  await at('2026-11-03T08:55:00')
  for (const who of [five, four]) await punch(who)
  await apply(four, overtime, { startDate: '2026-11-03 18:00:00', endDate: '2026-11-03 20:00:00', description: '-' })
  await at('2026-11-03T20:05:00')
  for (const who of [five, four]) await punch(who)
  await setHours(rule, '09:30', '18:30')
  await allow(0)
  await at('2026-11-04T09:00:00')
  expect(await paid(four, '2026-11-03')).toEqual([0, 2])
  expect(await sheet(four, '2026-11-03')).toMatchObject([{ 上班时间: '09:00', 下班时间: '18:00' }])
  expect(await paid(five, '2026-11-03')).toEqual([0, 1.58])
})

test('重新计算 mends what was wrong, for all whom it concerned, and nothing else', async () => {
  const [rule, other] = [await make('坐班', [one, two, three]), await make('别处', [boss])]
  await work([one, two, three], '2026-11-05', '09:20', '18:05')
  await at('2026-11-06T08:55:00')
  await punch(one)
  await apply(one, overtime, { startDate: '2026-11-06 18:00:00', endDate: '2026-11-06 20:00:00', description: '-' })
  await at('2026-11-06T20:05:00')
  await punch(one)
  await at('2026-11-12T12:00:00')
  const { staff, store } = office().office
  store.atomic(() => staff.memberships.remove(staff.membership(id(two), organizationId())!.id))
  await ask(() => attendanceApi.putClockAll(other, { ruleMembers: [member(boss), member(three)] } as never))
  await ask(() => attendanceApi.putClockAll(rule, { ruleMembers: [member(one)] } as never))

  // From the 16th on nobody is paid for overtime on workdays; HR has said that it holds for the days to come.
  await at('2026-11-16T08:00:00')
  const { data } = await ask(() => attendanceApi.getOvertimeRule(rule))
  const overtimes = data.map(it => (it.dateType === 1 ? { ...it, allowOvertime: 0 } : it))
  await ask(() => attendanceApi.putOverTime(rule, overtimes as never))
  await at('2026-11-18T10:00:00')
  await setHours(rule, '09:30')
  // They think it over for a night.
  await at('2026-11-19T11:00:00')
  expect.soft((await ask(() => attendanceApi.getMendable(rule))).data.days, 'the next morning').toBeGreaterThan(0)
  await ask(() => attendanceApi.putClockAll(rule, { name: '坐班一' } as never))
  const { data: asked } = await ask(() => attendanceApi.getMendable(rule))
  expect.soft(asked, 'a new name asks nothing').toMatchObject({ since: '2026-11-04', isNew: false })
  await ask(() => attendanceApi.mendDays(rule))
  await at('2026-11-19T11:10:00')
  expect.soft(await paid(one, '2026-11-05'), 'by the right hours').toEqual([0, 0])
  expect.soft(await paid(two, '2026-11-05'), 'who has left').toEqual([0, 0])
  expect.soft(await paid(three, '2026-11-05'), 'who has moved').toEqual([0, 0])
  expect.soft(await paid(one, '2026-11-06'), 'agreed overtime').toEqual([0, 2])
})

test('of one save each part is put right as far back as it can be, and what was said beside it stays', async () => {
  const on = (week: string) => ({
    clockShifts: [{ isWorkday: 1, week, workDuration: 480, startNewDayClockTime: '00:00' }],
  })
  const members = (...people: string[]) => ({ ruleMembers: people.map(member) })
  const save = (ruleId: Id, more: object) => ask(() => attendanceApi.putClockAll(ruleId, more as never))
  const mendable = async (ruleId: Id) => (await ask(() => attendanceApi.getMendable(ruleId))).data
  const absent = async (date: string) => (await sheet(six, date)).some(line => line.上班结果 === '未打卡')
  await at('2026-11-20T08:00:00')
  const free = clockRule('弹性', [member(six)], { clockType: 4, ...on('1,2,3,4,5,6') })
  const rule = (await granted(ask(() => attendanceApi.addRule(free as never)))).id as Id
  const shop = await make('门市', [seven, eight, nine])
  await work([seven, eight], '2026-11-25', '09:30', '18:05')
  // From now on Saturdays are free: that was mistyped.
  await at('2026-11-30T08:00:00')
  await save(rule, on('2,3,4,5,6'))
  await at('2026-12-07T10:00:00')
  expect([await absent('2026-11-28'), await absent('2026-12-05')]).toEqual([true, true])

  await save(shop, members(eight, nine))
  await save(rule, { ...on('1,2,3,4,5'), ...members(six, seven) })
  expect(await mendable(rule)).toMatchObject({ since: '2026-11-20', isNew: true })
  await ask(() => attendanceApi.mendDays(rule))
  expect([await absent('2026-11-28'), await absent('2026-12-05')], 'Saturdays').toEqual([true, false])
  expect(await paid(seven, '2026-11-25'), 'who was missing in it').toEqual([0, 0])
  expect((await mendable(rule)).days, 'once').toBe(0)

  await at('2026-12-07T11:00:00')
  await save(shop, members(nine))
  await save(rule, members(six, seven, eight))
  await at('2026-12-07T11:10:00')
  await ask(() => attendanceApi.addLocation(rule, { name: '仓库', address: '', lat: 31, lon: 121, rangeLimit: 300 }))
  await ask(() => attendanceApi.mendDays(rule))
  expect(await paid(eight, '2026-11-25'), 'who has moved for the days to come').toEqual([30, 0])
})

test('a new name works out nobody’s days, and stands on the one under way', async () => {
  const who = '13900000018'
  await at('2026-12-07T12:00:00')
  const rule = await make('前台', [who])
  await at('2026-12-08T10:00:00')
  const { query } = office().office.store
  query('UPDATE day SET lateMinutes = 7 WHERE userId = ?').run(id(who))
  await ask(() => attendanceApi.putClockAll(rule, { name: '接待' } as never))
  await at('2026-12-08T10:01:00')
  const kept = query(
    `SELECT date, lateMinutes, text ->> 'name' name FROM day JOIN terms ON id = termsId WHERE userId = ?`,
  )
  expect(kept.all(id(who))).toEqual([
    { date: '2026-12-07', lateMinutes: 7, name: '前台' },
    { date: '2026-12-08', lateMinutes: 7, name: '接待' },
  ])
})

test('a day off is entered a day late', async () => {
  const rule = await make('仓库', [ten])
  await at('2026-12-10T10:00:00')
  const missing = async () => (await sheet(ten, '2026-12-08', '2026-12-09')).map(line => line.日期)
  expect(await missing()).toEqual(['2026-12-08', '2026-12-09'])
  const specialDateClockTimes = [{ clockInTime: '09:00', clockOutTime: '17:00' }]
  const special = { isNeedClock: 0, isTimeInterval: 0, isRepeat: 0, reason: '盘点', specialDateClockTimes }
  const said = await ask(() => attendanceApi.addSpecialDates(rule, { ...special, specialDate: '2026-12-09' }))
  expect(said.msg).toBe('添加成功')
  expect((await ask(() => attendanceApi.getMendable(rule))).data).toMatchObject({ days: 1, isNew: true })
  await ask(() => attendanceApi.mendDays(rule))
  expect(await missing()).toEqual(['2026-12-08'])
})

test('the end of a night is mended, and paid on the public holiday into which it went', async () => {
  const guard = '13900000017'
  await at('2026-12-28T10:00:00')
  const by = { clockType: 3, clockShifts: [shifts.night] }
  const { overtimes, ...rule } = clockRule('门卫', [member(guard)], by, { ALLOW_SPULLY_CLOCK_IN: '1' })
  const paidByPunches = overtimes.map(it => ({ ...it, allowOvertime: 1, calculationType: byPunches }))
  const ruleId = (await granted(ask(() => attendanceApi.addRule({ ...rule, overtimes: paidByPunches } as never)))).id
  const [{ id: shiftId }] = (await ask(() => attendanceApi.inquireTime({ ruleId }))).data.records
  const [shiftDate, startDate, endDate] = ['2026-12-31', '2026-12-29 00:00:00', '2026-12-31 23:59:59']
  const plan = { userId: id(guard), days: [shiftDate], clockShiftSchedules: [{ shiftDate, shiftId }] }
  await ask(() => attendanceApi.saveShiftSchedule({ ruleId, startDate, endDate, userClockShiftSchedules: [plan] }))
  await at('2026-12-31T21:50:00')
  await punch(guard)
  await at('2027-01-02T10:00:00')
  const range = { startDate: `${shiftDate} 00:00:00`, endDate }
  const [{ clockTimeIntervalId }] = (await office().ask(guard, () => attendanceApi.getStatisticStaff(range))).data
  const values = { repairType: '0', clockAgainDate: '2027-01-01 06:00:00' }
  expect(await apply(guard, reclock, values, { clockTimeIntervalId })).toBe('审批通过')
  await at('2027-01-02T10:05:00')
  expect(await sheet(guard, '2027-01-01')).toMatchObject([{ '加班（小时）': '6', 加班日期类型: '节假日' }])
})

test('what becomes known of a day of a paid month leaves the days beside it alone, unless a night joins them', async () => {
  const [clerk, guard] = ['13900000019', '13900000020']
  await at('2027-03-01T08:00:00')
  await make('档案', [clerk])
  const by = { clockType: 3, clockShifts: [shifts.night] }
  const ruleId = (await granted(ask(() => attendanceApi.addRule(clockRule('夜班', [member(guard)], by) as never)))).id
  const [{ id: shiftId }] = (await ask(() => attendanceApi.inquireTime({ ruleId }))).data.records
  const [shiftDate, endDate] = ['2027-03-09', '2027-03-11']
  const plan = { userId: id(guard), days: [shiftDate], clockShiftSchedules: [{ shiftDate, shiftId }] }
  await ask(() =>
    attendanceApi.saveShiftSchedule({ ruleId, startDate: shiftDate, endDate, userClockShiftSchedules: [plan] }),
  )
  for (const day of ['09', '10', '11', '12']) await at(`2027-03-${day}T23:00:00`)
  await at('2027-04-02T10:00:00')
  const { query } = office().office.store
  query('UPDATE day SET lateMinutes = 7').run()
  for (const who of [clerk, guard])
    await apply(who, 11, { startDate: '2027-03-10 02:00:00', endDate: '2027-03-10 18:00:00', leaveType: '1' })
  await at('2027-04-02T10:05:00')
  const anew = (who: string) =>
    query('SELECT date FROM day WHERE userId = ? AND lateMinutes <> 7 AND date < ?').pluck().all(id(who), '2027-04-01')
  expect([clerk, guard].map(anew)).toEqual([['2027-03-10'], ['2027-03-09', '2027-03-10']])
})

test('leave of a day on which somebody still came stays, though they had left by then, as is agreed later', async () => {
  const who = '13900000021'
  await at('2027-05-03T08:00:00')
  await make('后勤', [who])
  const leave = { startDate: '2027-05-06 13:00:00', endDate: '2027-05-07 18:00:00', leaveType: '1' }
  expect(await apply(who, 11, leave)).toBe('审批通过')
  await work([who], '2027-05-06', '08:55', '12:05')
  await at('2027-05-10T10:00:00')
  const hours = async () => (await sheet(who, '2027-05-06', '2027-05-07')).map(line => line['请假（小时）'])
  expect(await hours()).toEqual(['5', '9'])
  const gone = { department: [{ name: '-' }], leaveOfficeDate: '2027-05-04', leaveOfficeReason: '1' }
  expect(await apply(who, 44, gone)).toBe('审批通过')
  await at('2027-05-11T00:01:00')
  await at('2027-05-11T10:00:00')
  expect(await hours()).toEqual(['5'])
})
