import type { Id } from '~/model/api/service'
import type { CalendarDay, ClockShift, RuleTerms } from '~/model/records/attendance'
import { readMoment } from '../dates'
import { wholeDay, minutesOf, momentAt, minuteIn } from '../dayMinutes'
import type { Range } from './ranges'
import { settingOf } from './clockRules'
import { type Span, rangeBetween, spansOf, withUsualWindows } from './spans'
import { specialOn, repeatedOn } from './specialDates'

/** What a day asks of a person. Page, server, statistics, exports and leave hours ask here. */

export interface Duty {
  date: string
  ruleId: Id
  clockType: number
  /** 1 workday, 2 rest day, 3 public holiday: for overtime. */
  dateType: 1 | 2 | 3
  spans: Span[]
  rest: Range[]
  elastic?: { kind: string; early: number; late: number }
  /** Free hours: minutes of the day, -1 without a limit. */
  workDuration?: number
  /** By shifts, without one: whoever wants to may clock. */
  isOpen?: boolean
  /** What was asked when somebody punched, but isn't any more. */
  isOff?: boolean
  /** Time before this minute counts like leave. */
  since?: number
  /** They came under the rule on this day: what they didn't clock wasn't needed. */
  isFirst?: boolean
  /** What a punch outside all places comes to: 1 abnormal, 2 field work, 3 refused. */
  outside: number
  /** Leave excuses only intervals that it covers whole. */
  leaveNeedsPunches?: boolean
}

/** The interval of a day off that is clocked all the same. */
export const extraSpan = -10
/** Who works on a day off may go on into the night: until 06:00. */
const extraEnd = 1800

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

/** Undefined where there is nothing to show of the day. */
export const dutyOf = (
  date: string,
  rule: RuleTerms,
  { calendar, schedule, isSpared, since = 0, chosen, isExtra }: Around,
): Duty | undefined => {
  const weekday = String(readMoment(date).getDay())
  const festival = calendar(date)
  if (since >= momentAt(date, wholeDay) || isSpared) return
  const made = (spans: Span[], more: Partial<Duty> = {}): Duty => ({
    date,
    ruleId: rule.id,
    clockType: rule.clockType,
    dateType: festival?.isLegal ? 3 : 1,
    spans,
    rest: [],
    outside: Number(settingOf(rule, 'OUT_CIRCLE_AREA_CLOCK_RESULT', '3')),
    ...(settingOf(rule, 'LEAVE_BACK_NEED_CLOCK_IN', '0') === '1' ? { leaveNeedsPunches: true } : {}),
    ...(since >= momentAt(date, 1) ? { since: minuteIn(date, since), isFirst: true } : {}),
    ...more,
  })
  const ofShift = (shift: ClockShift): Duty => {
    const { ELASTIC_CLOCK_TYPE: kind = '0', ...limits } = shift.mapClockShiftElastic ?? {}
    const limit = (name: string) => Number(limits[`ELASTIC_CLOCK_${name}_LIMIT`] ?? 0)
    const names =
      kind === '1'
        ? ['ERALY_ARRIVAL_DEPARTURE', 'LATE_ARRIVAL_DEPARTURE']
        : ['ALLOW_EARLY_DEPARTURE', 'ALLOW_LATE_ARRIVAL']
    const spans = spansOf(shift.clockShiftTimeIntervals ?? [], shift.id)
    return made(spans, {
      rest:
        shift.enableRestTime && spans.length === 1
          ? [rangeBetween(shift.restLimitStart!, shift.restLimitEnd!)].map(([a, b]): Range =>
              b <= spans[0].in ? [a + wholeDay, b + wholeDay] : [a, b],
            )
          : [],
      ...(shift.enableElastic && kind !== '0'
        ? { elastic: { kind, early: limit(names[0]), late: limit(names[1]) } }
        : {}),
    })
  }

  if (isExtra) {
    const whole: Range = [0, wholeDay - 1]
    return made(
      [
        {
          id: extraSpan,
          shiftId: extraSpan,
          in: 0,
          out: wholeDay - 1,
          inWindow: whole,
          outWindow: [0, extraEnd - 1],
          mustIn: false,
          mustOut: false,
        },
      ],
      { workDuration: 0 },
    )
  }
  const restsOnHolidays = Number(rule.festivalHolidayNoClock ?? 1) === 1
  const isByCalendar = rule.clockType !== 3 && restsOnHolidays && festival?.isHoliday !== undefined
  const special = specialOn(date, rule.specialDates) ?? (isByCalendar ? undefined : repeatedOn(date, rule.specialDates))
  if (rule.clockType === 3) {
    if (special && !special.isNeedClock) return
    if (!schedule) return made([], { isOpen: true })
    return schedule.isWorkday ? ofShift(schedule) : undefined
  }
  if (special)
    return special.isNeedClock
      ? made(spansOf(withUsualWindows(special.specialDateClockTimes), -1), rule.clockType === 4 ? { clockType: 1 } : {})
      : undefined

  const sets = rule.clockShifts.filter(({ isWorkday }) => isWorkday)
  if (restsOnHolidays && festival?.isHoliday === 1) return
  const own = sets.find(({ week = '' }) => week.split(',').includes(weekday))
  const set =
    restsOnHolidays && festival?.isHoliday === 0 ? (sets.find(({ id }) => id === chosen) ?? own ?? sets[0]) : own
  if (!set) return
  if (rule.clockType !== 4) return ofShift(set)
  const start = minutesOf(set.startNewDayClockTime ?? '00:00')
  const whole: Range = [start, start + wholeDay - 1]
  return made(
    [
      {
        id: set.id,
        shiftId: set.id,
        in: start,
        out: start + wholeDay - 1,
        inWindow: whole,
        outWindow: whole,
        mustIn: true,
        mustOut: false,
      },
    ],
    { workDuration: set.workDuration ?? -1 },
  )
}

/** The kind of a day that asks nothing, for its overtime. */
export const freeDayType = (festival: CalendarDay | undefined): 2 | 3 => (festival?.isLegal ? 3 : 2)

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
