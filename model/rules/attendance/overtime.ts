import type { Duty, OvertimeRule } from '~/model/records/attendance'
import { overtime } from '../applicationTypes'
import { dayAfter, wholeDay, minuteIn, momentAt } from '../dayMinutes'
import { byApproval, byPunches, type DateType, publicHoliday, workday } from './clockTypes'
import { inMinutes } from './facts'
import { type Range, minus, lengthOf, common } from './minuteRanges'
import { rangeBetween } from './clockWindows'
import type { Excuse } from './lateAndAbsent'
import { type Presence, staysOf } from './presence'
import { afterNight } from './requiredWork'

/** Overtime, as its rule measures it. */

const paramOf = (rule: OvertimeRule, code: string, otherwise: string) =>
  rule.overtimeParams.find(param => param.code === code)?.value ?? otherwise

/**
 * Where a day begins, in its own minutes: between two shifts it is when the second one's window opens, else midnight;
 * never before the last clock-out of the day before.
 */
const beginningOf = (duty: Duty | undefined, before: Duty | undefined) => {
  const closed = before
    ? Math.max(
        ...before.spans.map(({ out, outWindow }) => Math.min(outWindow[1] + 1, Math.max(wholeDay, out + afterNight))),
      ) - wholeDay
    : 0
  return before && duty ? Math.min(duty.spans[0].in, Math.max(closed, duty.spans[0].inWindow[0])) : Math.max(0, closed)
}

/** What a day asks, if anything, and whether it is a public holiday. */
export interface Neighbour {
  duty?: Duty
  isPublic: boolean
}
/** A public holiday lasts from midnight to midnight, whatever the nights around it belong to. */
const endsAtMidnight = (day: Neighbour, next: Neighbour) => day.isPublic || next.isPublic
const borderOf = (day: Neighbour, next: Neighbour) => (endsAtMidnight(day, next) ? 0 : beginningOf(next.duty, day.duty))
/** From where a day's overtime begins to where that of the next one does. */
export const reachOf = ([before, current, next]: Neighbour[]): Range => [
  borderOf(before, current),
  wholeDay + borderOf(current, next),
]

interface Known {
  presenceOn: (date: string) => Presence
  /** The day before, this one and the next. */
  around: Neighbour[]
  applications: Excuse[]
  /** What another company has agreed to before. */
  others?: Range[]
}
/** Their stays of a date, with the set hours that these belong to; `after` them, and a pause, all of it is overtime. */
const workedOn = (
  date: string,
  { presenceOn, around }: Known,
  { isPublic, pause }: { isPublic: boolean; pause: number },
) => {
  const [isCut, isCutAgain] = [0, 1].map(at => endsAtMidnight(around[at], around[at + 1]))
  const within: Range = [isCut ? 0 : -Infinity, isCutAgain ? wholeDay : Infinity]
  // What the evening before has left of its night.
  const dates = isCut ? [dayAfter(date, -1), date] : [date]
  const parts = dates.map(presenceOn).map(it => {
    const begins = minuteIn(date, momentAt(it.date, 0))
    const moved = (ranges: Range[]) => ranges.map(([from, to]): Range => [from + begins, to + begins])
    // On a public holiday the work itself is paid as such, also that of free hours.
    const isFree = !isPublic && it.day?.duty.workDuration !== undefined
    const set = isFree ? [] : moved((it.day?.details ?? []).map(({ span, end }) => [span.in + end - span.out, end]))
    const { workedUntil = -Infinity } = isPublic ? {} : it
    const presence = common(moved(minus(staysOf(it), [[-Infinity, workedUntil]])), [within])
    const ends = isFree ? Infinity : Math.max(-Infinity, ...(isPublic ? [] : set.map(([, end]) => end + pause)))
    // The shift's own pause is as little worked on a public holiday as on any other day.
    const rests = isPublic ? moved(it.day?.duty.rest ?? []) : []
    const hasPause = rests.length > 0 || set.length > 1
    return { set, rests, paused: hasPause ? set : [], presence, after: minus(presence, [[-Infinity, ends]]) }
  })
  return {
    set: parts.flatMap(({ set }) => set),
    rests: parts.flatMap(({ rests }) => rests),
    paused: parts.flatMap(({ paused }) => paused),
    presence: parts.flatMap(({ presence }) => presence),
    after: parts.flatMap(({ after }) => after),
  }
}
/** What is left without the periods in which people rest. */
const withoutRests = (ranges: Range[], { deductRestTimeIntervals: intervals }: OvertimeRule) => {
  const rests = intervals.map(({ startTime, endTime }) => rangeBetween(startTime, endTime))
  return minus(
    ranges,
    [-wholeDay, 0, wholeDay].flatMap(days => rests.map(([from, to]): Range => [from + days, to + days])),
  )
}
/** Or by the length of their work: by the longest one that they have reached, as often as it fits. */
const restIn = (minutes: number, { deductRestTimeDurations: durations }: OvertimeRule) => {
  const reached = durations.filter(({ overtimeDuration: length }) => length > 0 && length <= minutes)
  const [longest] = reached.sort((one, other) => other.overtimeDuration - one.overtimeDuration)
  return longest ? Math.floor(minutes / longest.overtimeDuration) * longest.deductDuration : 0
}

/** Minutes of overtime on this date, by how its rule measures them: never of the day's own hours, and each minute once. */
export const overtimeOf = (date: string, dateType: DateType, overtimes: OvertimeRule[], known: Known) => {
  const { around, applications, others = [] } = known
  const rule = overtimes.find(it => it.dateType === dateType)
  if (!rule?.allowOvertime) return
  const way = rule.calculationType
  // Leave takes nothing of them: two papers for the same hours can’t both pass.
  const approved = applications.filter(({ type }) => type === overtime).map(inMinutes(date))
  if (way !== byPunches && !approved.length) return
  const isPublic = dateType === publicHoliday
  // Only workdays have the setting.
  const pause = dateType === workday ? Number(paramOf(rule, 'CALCULATE_OVERTIME_AFTER_OFF_WORK', '30')) : 0
  const { set, rests, paused, presence, after } = workedOn(date, known, { isPublic, pause })
  const agreed = () => common(way === byApproval ? [reachOf(around)] : presence, approved)
  const all = way === byPunches ? after : minus(agreed(), [...(isPublic ? [] : set), ...others])
  const counted = minus(all, rests)

  // Where a shift has a pause of its own, or between its periods, those of the rule are meant for what goes beyond it.
  const within = isPublic ? common(counted, paused) : []
  const beyond = minus(counted, within)
  const byPeriods = paramOf(rule, 'DEDUCT_REST_TIME_TYPE', '1') === '1'
  const paid = [...within, ...(rule.isDeductRestTime && byPeriods ? withoutRests(beyond, rule) : beyond)]
  let minutes = lengthOf(paid)
  if (rule.isDeductRestTime && !byPeriods) minutes -= restIn(lengthOf(beyond), rule)
  if (way === byPunches) {
    if (minutes < Number(paramOf(rule, 'MIN_OVERTIME_DURATION', '0'))) return
    // Emptied, it sets no limit; nor does it for what was planned.
    const owed = isPublic ? lengthOf(common(paid, set)) : 0
    minutes = Math.min(minutes, owed + Number(paramOf(rule, 'MAX_OVERTIME_DUTRATION', '') || wholeDay))
  }
  if (minutes <= 0) return
  return {
    date,
    dateType,
    minutes,
    checkComputation: rule.isAccounting ? Number(paramOf(rule, 'ACCOUNTING_TYPE', '1')) : 3,
  }
}
