import { attendanceApi } from '~/model/api'
import type { ClockRule } from '~/model/records/attendance'
import { dayAfter } from '~/model/rules/dayMinutes'
import { plainHours, workBetween } from '~/model/rules/attendance/leaveHours'
import { formatDate } from '~/model/rules/dates'
import { readWorkingDays } from '~/app/common/workingDays'

const freeHours = 4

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
  const duties = await readWorkingDays(rule, first, last)
  return duties && workBetween(from, to, duties)
}
