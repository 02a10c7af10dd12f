import { attendanceApi } from '~/model/api'
import type { CalendarDay, Duty, OwnRule } from '~/model/records/attendance'
import { dayAfter, timeText } from '~/model/rules/dayMinutes'
import { byShifts, freeHours, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { isWorkday, leaveBetween, leaveOn, usualHours } from '~/model/rules/attendance/leaveHours'
import { formatDate } from '~/model/rules/dates'
import { officeTime } from '~/app/common/officeTime'
import { showRefusal } from '~/app/common/showReply'
import { readWorkingDays } from '~/app/common/workingDays'

/** The rule by which this person clocks; the one for work outside says nothing of working hours. */
export const commuteRule = async (period?: { startDate: string; endDate: string }) => {
  const reply = await attendanceApi.getCommuting(period)
  if (showRefusal(reply)) return
  const rule = (reply.data as OwnRule[]).findLast(({ clockType }) => clockType !== outOfOffice)
  // A set without a number of its own holds for today alone.
  return { rule: rule && { ...rule, clockShifts: rule.clockShifts.filter(({ id }) => Number(id) > 0) } }
}

export type Hours = [from: string, to: string]
const hoursOf = ({ spans }: Duty): Hours => [timeText(spans[0].in), timeText(spans.at(-1)!.out)]
const dutyOn = (days: Duty[] | undefined, day: string) =>
  days?.find(
    ({ date, spans, workDuration, isOpen }) => date === day && workDuration === undefined && !isOpen && spans.length,
  )
/** From when to when somebody works today, or else on other days; without set hours the usual ones count. */
export const workHours = (rule: OwnRule | null): Hours | undefined => {
  if (!rule || rule.clockType === freeHours) return [timeText(usualHours[0][0]), timeText(usualHours.at(-1)![1])]
  const { days, clockShifts } = rule
  const today = dutyOn(days, officeTime.today())
  if (today) return hoursOf(today)
  const usual = clockShifts.find(({ isWorkday }) => isWorkday)?.clockShiftTimeIntervals ?? []
  return usual.length ? [usual[0].clockInTime, usual.at(-1)!.clockOutTime] : undefined
}
const rangeOf = (first: string, last = first) => ({ startDate: `${first} 00:00:00`, endDate: `${last} 23:59:59` })
/** The same of another day, where the office tells. */
export const workHoursOn = async (date: string): Promise<Hours | undefined> => {
  const duty = dutyOn((await commuteRule(rangeOf(date)))?.rule?.days, date)
  return duty && hoursOf(duty)
}

const datesOf = (first: string, last: string) => {
  const dates = [first]
  while (dates.at(-1)! < last) dates.push(dayAfter(dates.at(-1)!))
  return dates
}
/** Hours that a leave takes: as its form says them, and as pay and limits count them; undefined when the office didn't say what its days ask. */
export const leaveHours = async (
  from: number,
  to: number,
  rule: OwnRule | undefined,
): Promise<{ said: number; taken?: number } | undefined> => {
  const [first, last] = [from, to].map(moment => formatDate(new Date(moment)))
  const sum = (all: { taken: number }[]) => all.reduce((minutes, { taken }) => minutes + taken, 0) / 60
  // The office counts by what it tells here: days gone by asked what they did then, whatever rule somebody has now.
  const known = await commuteRule(rangeOf(first, last))
  if (!known) return
  if (!rule || !known.rule) {
    const calendar = await attendanceApi.getCalendar(rangeOf(first, last))
    if (showRefusal(calendar)) return
    const festivals = new Map((calendar.data as CalendarDay[]).map(day => [day.exactDate, day]))
    const isMeant = (date: string) => isWorkday(date, festivals.get(date))
    return {
      said: sum(datesOf(first, last).map(date => leaveOn(date, undefined, { from, to, isWorkday: isMeant(date) }))),
    }
  }
  const { days } = known.rule
  // The night before may reach into the first morning.
  const duties = days ?? (await readWorkingDays(rule, dayAfter(first, -1), last))
  return (
    duties && {
      said: leaveBetween(from, to, duties, rule.clockType),
      taken: days && sum(days.map(duty => leaveOn(duty.date, duty, { from, to, isWorkday: true }))),
    }
  )
}

/** Somebody has planned one of these days. */
export const isPlanned = async ({ clockType }: OwnRule, first: string, last: string) => {
  if (clockType !== byShifts) return true
  const { code, data } = await attendanceApi.getShiftScheduleMe({ ...rangeOf(first, last), pageSize: -1 })
  return !code && !!(data as { userClockShiftChedules: unknown[] }).userClockShiftChedules.length
}
