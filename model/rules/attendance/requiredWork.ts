import type { Id } from '~/model/api/service'
import type { CalendarDay, ClockShift, RuleTerms, SpecialDate, Duty, Span } from '~/model/records/attendance'
import { byShifts, fixedHours, freeHours, publicHoliday, restDay, workday } from './clockTypes'
import { readMoment } from '../dates'
import { wholeDay, minutesOf, momentAt, minuteIn } from '../dayMinutes'
import type { Range } from './minuteRanges'
import { settingOf } from './clockRuleSettings'
import { rangeBetween, spansOf, withUsualWindows } from './clockWindows'
import { dateRangeOn, repeatedDateOn, singleDateOn } from './specialDates'

/** What a day asks of a person. Page, server, statistics, exports and leave hours ask here. */

/** The interval of a day off, or one that nobody planned, that is clocked all the same. */
export const extraSpan = -10
/** At no time of it is anybody due. */
export const isExtraSpan = (id?: Id) => Number(id) === extraSpan
/** Who works on a day off may go on into the night: until 06:00. */
const extraEnd = 1800
/** A night that nobody planned, or on which they stood in for somebody, may last until noon. */
const openEnd = 2160
/** One that may be clocked out until late keeps no more of the next day than this, in minutes. */
export const afterNight = 240

/** Asked something that has to be done, not just allowed. */
export const isWork = (duty: Duty | undefined): duty is Duty =>
  !!duty?.spans.length && duty.spans[0].id !== extraSpan && !duty.isOff

interface Around {
  calendar: (date: string) => CalendarDay | undefined
  /** By shifts: the one of this day; a rest entry asks nothing. */
  schedule?: ClockShift
  /** On their white list, or not under the rule before this moment. */
  isSpared?: boolean
  since?: number
  /** On a working weekend the other sets' windows are open, too: the one that somebody clocked in by. */
  chosen?: Id
  /** Overtime that punches measure: a day off may be clocked. */
  isExtra?: boolean
}
interface AskedDay extends Pick<Around, 'schedule' | 'chosen'> {
  date: string
  rule: RuleTerms
  festival: CalendarDay | undefined
}

/** What is asked of one day only. */
type Hours = Pick<Duty, 'spans'> & Partial<Duty>
const dayOff = 'day off'
/** Undefined where nothing is said of the day. */
type Answer = Hours | typeof dayOff | undefined

/** A whole day, from this minute on. */
const wholeSpan = (id: Id, from = 0): Span => {
  const whole: Range = [from, from + wholeDay - 1]
  return {
    id,
    shiftId: id,
    in: whole[0],
    out: whole[1],
    inWindow: whole,
    outWindow: whole,
    mustIn: true,
    mustOut: false,
  }
}
const extraHours = (until: number): Hours => ({
  spans: [{ ...wholeSpan(extraSpan), outWindow: [0, until - 1], mustIn: false }],
  workDuration: 0,
})

const elasticOf = ({ enableElastic, mapClockShiftElastic }: ClockShift): Duty['elastic'] => {
  const { ELASTIC_CLOCK_TYPE: kind = '0', ...limits } = mapClockShiftElastic ?? {}
  if (!enableElastic || kind === '0') return
  const limit = (name: string) => Number(limits[`ELASTIC_CLOCK_${name}_LIMIT`] ?? 0)
  return kind === '1'
    ? { kind, early: limit('ERALY_ARRIVAL_DEPARTURE'), late: limit('LATE_ARRIVAL_DEPARTURE') }
    : { kind, early: limit('ALLOW_EARLY_DEPARTURE'), late: limit('ALLOW_LATE_ARRIVAL') }
}
const restOf = ({ enableRestTime, restLimitStart, restLimitEnd }: ClockShift, spans: Span[]): Range[] => {
  if (!enableRestTime || spans.length !== 1) return []
  const [from, to] = rangeBetween(restLimitStart!, restLimitEnd!)
  return [to <= spans[0].in ? [from + wholeDay, to + wholeDay] : [from, to]]
}
const byShift = (shift: ClockShift): Hours => {
  const spans = spansOf(shift.clockShiftTimeIntervals ?? [], shift.id)
  const elastic = elasticOf(shift)
  return { spans, rest: restOf(shift, spans), ...(elastic ? { elastic } : {}) }
}

const bySchedule = ({ schedule }: AskedDay): Answer => {
  // Who comes all the same isn't turned away: the day may be planned afterwards.
  if (!schedule) return { ...extraHours(openEnd), isOpen: true }
  return schedule.isWorkday ? byShift(schedule) : dayOff
}

/** The sets of times of the workdays, and the one of this day of the week. */
const setsOf = ({ date, rule }: AskedDay) => {
  const weekday = String(readMoment(date).getDay())
  const sets = rule.clockShifts.filter(({ isWorkday }) => isWorkday)
  return { sets, own: sets.find(({ week = '' }) => week.split(',').includes(weekday)) }
}
const bySet = (set: ClockShift | undefined, { rule }: AskedDay): Answer => {
  if (!set) return dayOff
  if (rule.clockType !== freeHours) return byShift(set)
  return {
    spans: [wholeSpan(set.id, minutesOf(set.startNewDayClockTime ?? '00:00'))],
    workDuration: set.workDuration ?? -1,
  }
}

const bySpecialDate = (special: SpecialDate | undefined, day: AskedDay): Answer => {
  if (!special) return
  if (!special.isNeedClock) return dayOff
  const { clockType } = day.rule
  if (clockType === byShifts) return bySchedule(day)
  const spans = spansOf(withUsualWindows(special.specialDateClockTimes), -1)
  return { spans, ...(clockType === freeHours ? { clockType: fixedHours } : {}) }
}

/** Public holidays, and the weekends that are worked for them. */
const byCalendar = (day: AskedDay): Answer => {
  const { rule, festival, chosen } = day
  if (!festival || rule.clockType === byShifts || Number(rule.festivalHolidayNoClock ?? 1) !== 1) return
  if (festival.isHoliday) return dayOff
  const { sets, own } = setsOf(day)
  return bySet(sets.find(({ id }) => id === chosen) ?? own ?? sets[0], day)
}

/** Who may say something of a day: the first one that does goes before all below. */
const order: ((day: AskedDay) => Answer)[] = [
  day => bySpecialDate(singleDateOn(day.date, day.rule.specialDates), day),
  day => bySpecialDate(dateRangeOn(day.date, day.rule.specialDates), day),
  byCalendar,
  day => bySpecialDate(repeatedDateOn(day.date, day.rule.specialDates), day),
  day => (day.rule.clockType === byShifts ? bySchedule(day) : bySet(setsOf(day).own, day)),
]
const hoursOf = (day: AskedDay) => {
  for (const answer of order) {
    const hours = answer(day)
    if (hours) return hours
  }
}

/** They came under the rule on this day. */
export const firstDay = (date: string, since = 0) =>
  since >= momentAt(date, 1) ? { since: minuteIn(date, since), isFirst: true } : {}

/** Undefined where there is nothing to show of the day. */
export const dutyOf = (
  date: string,
  rule: RuleTerms,
  { calendar, schedule, isSpared, since = 0, chosen, isExtra }: Around,
): Duty | undefined => {
  if (since >= momentAt(date, wholeDay) || isSpared) return
  const festival = calendar(date)
  const hours = isExtra
    ? extraHours(rule.clockType === byShifts ? openEnd : extraEnd)
    : hoursOf({ date, rule, festival, schedule, chosen })
  if (!hours || hours === dayOff) return
  const { spans, ...more } = hours
  // Kept days share what they ask by its text: the order of its parts stays.
  return {
    date,
    ruleId: rule.id,
    clockType: rule.clockType,
    dateType: festival?.isLegal ? publicHoliday : workday,
    spans,
    rest: [],
    outside: Number(settingOf(rule, 'OUT_CIRCLE_AREA_CLOCK_RESULT')),
    ...(settingOf(rule, 'LEAVE_BACK_NEED_CLOCK_IN') === '1' ? { leaveNeedsPunches: true } : {}),
    ...firstDay(date, since),
    ...more,
  }
}

/** The kind of a day that asks nothing, for its overtime. */
export const freeDayType = (festival: CalendarDay | undefined) => (festival?.isLegal ? publicHoliday : restDay)

export const closesAt = ({ date, spans }: Pick<Duty, 'date' | 'spans'>) =>
  momentAt(date, Math.max(wholeDay, ...spans.map(span => span.outWindow[1] + 1)))
/** Moments at which something of a day becomes certain: a window ends, the day is over. */
export const settlingMoments = (duty: Pick<Duty, 'date' | 'spans'>) =>
  [
    ...duty.spans.flatMap(({ inWindow, outWindow }) =>
      [inWindow, outWindow].map(([, end]) => momentAt(duty.date, end + 1)),
    ),
    momentAt(duty.date, wholeDay),
    closesAt(duty),
  ].sort((one, other) => one - other)
