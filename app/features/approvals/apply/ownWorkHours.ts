import { attendanceApi } from '~/model/api'
import type { OwnRule } from '~/model/records/attendance'
import { dayAfter, timeText } from '~/model/rules/dayMinutes'
import { freeHours, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { leaveBetween } from '~/model/rules/attendance/leaveHours'
import { formatDate } from '~/model/rules/dates'
import { officeTime } from '~/app/common/officeTime'
import { showRefusal } from '~/app/common/showReply'
import { readWorkingDays } from '~/app/common/workingDays'

/** The rule by which this person clocks; the one for work outside says nothing of working hours. */
export const commuteRule = async (period?: { startDate: string; endDate: string }) => {
  const reply = await attendanceApi.getCommuting(period)
  const rule = showRefusal(reply)
    ? undefined
    : (reply.data as OwnRule[]).findLast(({ clockType }) => clockType !== outOfOffice)
  // A set without a number of its own holds for today alone.
  return rule && { ...rule, clockShifts: rule.clockShifts.filter(({ id }) => Number(id) > 0) }
}

export type Hours = [from: string, to: string]
/** From when to when somebody works today, or else on other days. */
export const workHours = ({ days, clockShifts, clockType }: OwnRule): Hours | undefined => {
  const today = days?.find(({ date, workDuration }) => date === officeTime.today() && workDuration === undefined)
  if (today?.spans.length) return [timeText(today.spans[0].in), timeText(today.spans.at(-1)!.out)]
  const usual = clockShifts.find(({ isWorkday }) => isWorkday)?.clockShiftTimeIntervals ?? []
  return clockType === freeHours || !usual.length ? undefined : [usual[0].clockInTime, usual.at(-1)!.clockOutTime]
}

/** Hours that a leave takes from work; undefined when the office didn't say what its days ask. */
export const leaveHours = async (from: number, to: number, rule: OwnRule) => {
  const [first, last] = [from, to].map(moment => formatDate(new Date(moment)))
  // The office counts by what it tells here: days gone by asked what they did then, whatever rule somebody has now.
  const known = await commuteRule({ startDate: `${first} 00:00:00`, endDate: `${last} 23:59:59` })
  if (!known) return
  // The night before may reach into the first morning.
  const duties = known.days ?? (await readWorkingDays(rule, dayAfter(first, -1), last))
  return duties && leaveBetween(from, to, duties, rule.clockType)
}
