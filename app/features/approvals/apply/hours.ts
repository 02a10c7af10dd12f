import { attendanceApi } from '~/model/api'
import type { CalendarDay, ClockRule, ClockShift } from '~/model/records/attendance'
import { dayAfter, dutyOf, workBetween } from '~/model/rules/attendance'
import { formatDate } from '~/model/rules/days'
import { isExplained } from '~/app/common/codes'
import { toast } from '~/app/frame/messages'

interface Schedule {
  userClockShiftChedules: { clockShiftSchedules: (Pick<ClockShift, 'id' | 'clockShiftTimeIntervals'> & { shiftDate: string })[] }[]
}

const freeHours = 4

/** Trips, outings, overtime and cars count every hour. */
export const plainHours = (from: number, to: number) => Math.round((to - from) / 36_000) / 100

/** The rule by which this person clocks; the one for work outside says nothing of working hours. */
export const commuteRule = async () => {
  const { code, data } = await attendanceApi.getCommuting()
  const rule = code === 0 ? (data as ClockRule[]).findLast(({ clockType }) => clockType !== 2) : undefined
  // A set without a number of its own holds for today alone.
  return rule && { ...rule, clockShifts: rule.clockShifts.filter(({ id }) => Number(id) > 0) }
}

/** Hours that a leave takes from work; undefined when the office didn't say what its days ask. */
export const leaveHours = async (from: number, to: number, rule: ClockRule) => {
  if (rule.clockType === freeHours) return plainHours(from, to)
  const last = formatDate(new Date(to))
  // The night before may reach into the first morning.
  const first = dayAfter(formatDate(new Date(from)), -1)
  const range = { startDate: `${first} 00:00:00`, endDate: `${last} 23:59:59` }
  const [calendar, schedule] = await Promise.all([
    attendanceApi.getCalendar(range),
    rule.clockType === 3 ? attendanceApi.getShiftScheduleMe({ ...range, pageSize: -1 }) : undefined,
  ])
  const refused = [calendar, schedule].find(reply => reply?.code)
  if (refused) return void (isExplained(refused.code) || toast(refused.msg))
  const festivals = new Map((calendar.data as CalendarDay[]).map(day => [day.exactDate, day]))
  const shifts = new Map((schedule?.data as Schedule | undefined)?.userClockShiftChedules[0]?.clockShiftSchedules.map(shift => [shift.shiftDate, { ...shift, isWorkday: shift.clockShiftTimeIntervals?.length ? 1 : 0 }]))
  const dates = [first]
  while (dates.at(-1)! < last) dates.push(dayAfter(dates.at(-1)!))
  return workBetween(from, to, dates.flatMap(date => dutyOf(date, rule, { calendar: day => festivals.get(day), schedule: shifts.get(date) }) ?? []))
}
