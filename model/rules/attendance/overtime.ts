import type { Duty, OvertimeRule } from '~/model/records/attendance'
import { leave, overtime } from '../applicationTypes'
import { wholeDay, minuteIn } from '../dayMinutes'
import { byApproval, byPunches, type DateType, publicHoliday, workday } from './clockTypes'
import { type Range, minus, lengthOf, common } from './minuteRanges'
import { rangeBetween } from './clockWindows'
import { type Punch, type Excuse, type Day } from './lateAndAbsent'

/** Overtime, as its rule measures it. */

const paramOf = (rule: OvertimeRule, code: string, otherwise: string) =>
  rule.overtimeParams.find(param => param.code === code)?.value ?? otherwise

/** A night that may be clocked out until late keeps no more of the next day than this, in minutes. */
const afterNight = 240
/**
 * Where a day begins, in its own minutes: between two shifts it is when the second one's window opens, else midnight;
 * never before the last clock-out of the day before.
 */
export const beginningOf = (duty: Duty | undefined, before: Duty | undefined) => {
  const closed = before
    ? Math.max(
        ...before.spans.map(({ out, outWindow }) => Math.min(outWindow[1] + 1, Math.max(wholeDay, out + afterNight))),
      ) - wholeDay
    : 0
  return before && duty ? Math.min(duty.spans[0].in, Math.max(closed, duty.spans[0].inWindow[0])) : Math.max(0, closed)
}

interface Worked {
  /** Undefined on days off. */
  day?: Day
  punches: Punch[]
  applications: Excuse[]
  /** What another company has agreed to before. */
  others?: Range[]
  /** From where this day begins to where the next one does. */
  reach: () => Range
}
/** Minutes of overtime on this date, by how its rule measures them: never of the day's own hours, and each minute once. */
export const overtimeOf = (
  date: string,
  dateType: DateType,
  overtimes: OvertimeRule[],
  { day: worked, punches, applications, others = [], reach }: Worked,
) => {
  const rule = overtimes.find(it => it.dateType === dateType)
  if (!rule?.allowOvertime) return
  const rangesOf = (wanted: number) =>
    applications
      .filter(({ type }) => type === wanted)
      .map(({ from, to }): Range => [minuteIn(date, from), minuteIn(date, to)])
  const way = rule.calculationType
  const approved = rangesOf(overtime)
  if (way !== byPunches && !approved.length) return
  const details = worked?.details ?? []
  const isFree = worked?.duty.workDuration !== undefined
  // On a public holiday the shift itself is paid as such.
  const own =
    isFree || dateType === publicHoliday ? [] : details.map(({ span, end }): Range => [span.in + end - span.out, end])
  const times = (
    worked ? details.flatMap(detail => [detail.in.time, detail.out.time]) : punches.map(({ time }) => time)
  ).map(time => time && minuteIn(date, time))
  const known = times.filter(time => time !== undefined)
  const breaks = worked
    ? times.flatMap((out, at): Range[] =>
        at % 2 && out !== undefined && times[at + 1] !== undefined ? [[out, times[at + 1]!]] : [],
      )
    : []
  const presence: Range[] = known.length > 1 ? minus([[Math.min(...known), Math.max(...known)]], breaks) : []

  // Only workdays have the setting.
  const pause = dateType === workday ? Number(paramOf(rule, 'CALCULATE_OVERTIME_AFTER_OFF_WORK', '30')) : 0
  const workEnds = isFree ? Infinity : Math.max(-Infinity, ...own.map(([, end]) => end + pause))
  const counted =
    way === byPunches
      ? minus(presence, [[-Infinity, workEnds]])
      : minus(common(way === byApproval ? [reach()] : presence, approved), [...own, ...rangesOf(leave), ...others])

  const byPeriods = paramOf(rule, 'DEDUCT_REST_TIME_TYPE', '1') === '1'
  const rests =
    rule.isDeductRestTime && byPeriods
      ? rule.deductRestTimeIntervals.map(({ startTime, endTime }) => rangeBetween(startTime, endTime))
      : []
  let minutes = lengthOf(
    minus(
      counted,
      [-wholeDay, 0, wholeDay].flatMap(days => rests.map(([from, to]): Range => [from + days, to + days])),
    ),
  )
  if (rule.isDeductRestTime && !byPeriods) {
    const reached = rule.deductRestTimeDurations.filter(
      ({ overtimeDuration }) => overtimeDuration > 0 && overtimeDuration <= minutes,
    )
    const [longest] = reached.sort((one, other) => other.overtimeDuration - one.overtimeDuration)
    if (longest) minutes -= Math.floor(minutes / longest.overtimeDuration) * longest.deductDuration
  }
  if (way === byPunches) {
    if (minutes < Number(paramOf(rule, 'MIN_OVERTIME_DURATION', '0'))) return
    // Emptied, it sets no limit.
    minutes = Math.min(minutes, Number(paramOf(rule, 'MAX_OVERTIME_DUTRATION', '') || wholeDay))
  }
  if (minutes <= 0) return
  return {
    date,
    dateType,
    minutes,
    checkComputation: rule.isAccounting ? Number(paramOf(rule, 'ACCOUNTING_TYPE', '1')) : 3,
  }
}
