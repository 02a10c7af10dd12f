import type { Id } from '~/model/api/service'
import type {
  CalendarDay,
  ClockInterval,
  ClockRule,
  ClockShift,
  OvertimeRule,
  RuleMember,
  RuleTerms,
  SpecialDate,
} from '~/model/records/attendance'
import { formatDate, officeClock, readMoment } from './dates'

/**
 * What a day asks of a person, and what their punches make of it. Page, server, statistics, exports and leave hours ask
 * here. Times are minutes from 00:00 of the schedule day: 1,800 is 06:00 of the next morning. The caller brings the clock.
 */

export type Range = [from: number, to: number]
const day = 1440

export const minutesOf = (time: string) => {
  const [hours, minutes] = time.split(':').map(Number)
  return hours * 60 + (minutes || 0)
}
/** The moment of a minute of this day, in ms, and back; seconds are cut off. */
export const momentAt = (date: string, minute: number) => {
  const at = readMoment(date)
  return new Date(at.getFullYear(), at.getMonth(), at.getDate(), 0, minute).getTime()
}
/** As a clock on the wall shows it, also in a night in which the clocks change. */
export const minuteIn = (date: string, moment: number) => {
  const at = new Date(moment)
  const midnight = new Date(at.getFullYear(), at.getMonth(), at.getDate())
  return Math.round((midnight.getTime() - momentAt(date, 0)) / 86_400_000) * day + at.getHours() * 60 + at.getMinutes()
}
export const dayAfter = (date: string, days = 1) => formatDate(new Date(momentAt(date, days * day)))

const overlap = ([a, b]: Range, [c, d]: Range) => Math.max(0, Math.min(b, d) - Math.max(a, c))
/** What is left of these ranges without the others. */
const minus = (ranges: Range[], taken: Range[]) =>
  taken.reduce<Range[]>(
    (left, [from, to]) =>
      left.flatMap(([a, b]): Range[] =>
        to <= a || from >= b
          ? [[a, b]]
          : [...(a < from ? [[a, from] as Range] : []), ...(to < b ? [[to, b] as Range] : [])],
      ),
    ranges,
  )
const lengthOf = (ranges: Range[], within: Range = [-Infinity, Infinity]) =>
  ranges.reduce((sum, range) => sum + overlap(range, within), 0)
/** Where both lie over each other; the others may overlap among themselves, and count once. */
const common = (ranges: Range[], others: Range[]) => minus(ranges, minus(ranges, others))

// ——— What a day asks

export interface Span {
  id: Id
  shiftId: Id
  in: number
  out: number
  inWindow: Range
  outWindow: Range
  mustIn: boolean
  mustOut: boolean
}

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

export const settingOf = (
  { ruleCommutingParams }: Pick<ClockRule, 'ruleCommutingParams'>,
  code: string,
  otherwise: string,
) => ruleCommutingParams.find(param => param.code === code)?.value ?? otherwise

export const flatMembers = (members: RuleMember[] | null | undefined): RuleMember[] =>
  (members ?? []).flatMap(({ children, ...member }) => [member, ...flatMembers(children)])

/** Came with a department that is gone: counts until they have another one with a rule. */
export interface Heir {
  isHeir?: boolean
}
const sets = new WeakMap<object, { people: Set<string>; heirs: Set<string>; departments: Set<string> }>()
/** Lists of thousands are asked for everybody: each is read once. */
const setsOf = (members: RuleMember[]) => {
  const known = sets.get(members)
  if (known) return known
  const all = flatMembers(members)
  const ids = (isMeant: (member: RuleMember) => boolean) =>
    new Set(all.filter(isMeant).map(({ objectId }) => String(objectId)))
  const isHeir = (member: RuleMember) => !!(member as Heir).isHeir
  const found = {
    people: ids(it => it.objectType === 4 && !isHeir(it)),
    heirs: ids(isHeir),
    departments: ids(it => it.objectType !== 4),
  }
  sets.set(members, found)
  return found
}

const left = new WeakMap<Id[], Set<string>>()
const idsOf = (ids: Id[]) => {
  const found = left.get(ids) ?? new Set(ids.map(String))
  left.set(ids, found)
  return found
}

export interface Employed {
  id: Id
  /** The nearest first, up to the organization's top. */
  departments: Id[]
}
type Bound = ClockRule & { /** People of chosen departments whom the list leaves out. */ leftOut?: Id[] }

/** How near a list names this person: 0 themselves, then their departments; undefined when it doesn't. */
const nearness = (members: RuleMember[] | null, { id, departments }: Employed, leftOut?: Id[]) => {
  if (!members) return
  const listed = setsOf(members)
  if (listed.people.has(String(id))) return 0
  if (leftOut && idsOf(leftOut).has(String(id))) return
  const at = departments.findIndex(department => listed.departments.has(String(department)))
  // The organization itself comes last.
  if (listed.heirs.has(String(id)) && (at < 0 || at === departments.length - 1)) return departments.length - 0.5
  return at < 0 ? undefined : at + 1
}

/** Their own entry counts, else that of the nearest department. */
export const ruleFor = <T extends Bound>(person: Employed, rules: T[]): { commute?: T; outside?: T } => {
  const nearest = (wanted: T[]) => {
    const found = wanted.flatMap(rule => {
      const near = nearness(rule.ruleMembers, person, rule.leftOut)
      return near === undefined ? [] : [{ rule, near }]
    })
    return found.sort((one, other) => one.near - other.near)[0]?.rule
  }
  return {
    commute: nearest(rules.filter(rule => rule.clockType !== 2)),
    outside: nearest(rules.filter(rule => rule.clockType === 2)),
  }
}
export const isSpared = (rule: ClockRule, person: Employed) => nearness(rule.ruleWhiteList, person) !== undefined

const window = (start: string, end: string, startNext = 0, endNext = 0): Range => {
  const [from, to] = [minutesOf(start) + day * Number(startNext), minutesOf(end) + day * Number(endNext)]
  return to < from ? [from - day, to] : [from, to]
}
/** Work that begins so early may be clocked from the evening before on. */
export const isAtNight = (clockInTime: string) => clockInTime < '04:00'
/** A window that starts in the evening begins the day before. */
export const beginsBefore = ({
  clockInTime,
  clockInLimitStart: start,
  clockInLimitEnd: end,
}: Pick<ClockInterval, 'clockInTime' | 'clockInLimitStart' | 'clockInLimitEnd'>) =>
  isAtNight(clockInTime) && start >= '12:00' && start > end
/** Set the wrong way round on one day, a window still holds its own time: the end that can't be meant is as the editor sets it, or both have changed places. */
const ownWindow = (time: string, [start, end]: string[], usual: string[], startNext = 0, endNext = 0): Range => {
  if (start <= end || Number(startNext) || Number(endNext)) return window(start, end, startNext, endNext)
  return start <= time ? window(start, usual[1]) : end >= time ? window(usual[0], end) : window(end, start)
}
const isMust = (flag: number | boolean | undefined) => flag === undefined || Number(flag) === 1

export const spansOf = (intervals: ClockInterval[], shiftId: Id): Span[] => {
  const usual = derived(intervals)
  const windowOf = (it: ClockInterval, at: number, side: 'In' | 'Out') => {
    const ends = (of: ClockInterval) => [of[`clock${side}LimitStart`], of[`clock${side}LimitEnd`]]
    return ownWindow(
      it[`clock${side}Time`],
      ends(it),
      ends(usual[at]),
      it[`clock${side}LimitStartNextDay`],
      it[`clock${side}LimitEndNextDay`],
    )
  }
  const spans = intervals.map((it, at): Span => {
    const start = minutesOf(it.clockInTime)
    const end = minutesOf(it.clockOutTime)
    return {
      id: it.id,
      shiftId,
      in: start,
      out: end <= start ? end + day : end,
      inWindow: beginsBefore(it) ? window(it.clockInLimitStart, it.clockInLimitEnd) : windowOf(it, at, 'In'),
      outWindow: windowOf(it, at, 'Out'),
      mustIn: isMust(it.isClockInMust),
      mustOut: isMust(it.isClockOutMust),
    }
  })
  // The editor lets a window end a minute early: it reaches to the next clock-in.
  return spans.map((span, at) =>
    span.outWindow[1] >= span.out
      ? span
      : { ...span, outWindow: [span.outWindow[0], spans[at + 1] ? spans[at + 1].in - 1 : span.out] },
  )
}

/** Who begins at night may come two hours earlier. */
export const firstWindow = (clockInTime: string) =>
  isAtNight(clockInTime) ? timeText(minutesOf(clockInTime) - 120) : '04:00'

/** Windows as the editor derives them. */
const derived = (periods: { clockInTime: string; clockOutTime: string }[]): ClockInterval[] => {
  const half = (time: string, minute: number) => `${time.slice(0, 2)}:${minute}`
  return periods.map((period, at) => ({
    ...period,
    id: -1 - at,
    clockInLimitStart: at ? half(periods[at - 1].clockOutTime, 30) : firstWindow(period.clockInTime),
    clockInLimitEnd: before(period.clockOutTime),
    clockOutLimitStart: after(period.clockInTime),
    clockOutLimitEnd: at < periods.length - 1 ? half(period.clockOutTime, 29) : '23:59',
  }))
}
export const timeText = (minute: number) =>
  `${String(Math.floor((((minute % day) + day) % day) / 60)).padStart(2, '0')}:${String(((minute % 60) + 60) % 60).padStart(2, '0')}`
const before = (time: string) => timeText(minutesOf(time) - 1)
const after = (time: string) => timeText(minutesOf(time) + 1)

const specialDays = ({ specialDate }: Pick<SpecialDate, 'specialDate'>) => {
  const [first, last = first] = specialDate.split(',').map(text => formatDate(readMoment(text)))
  return [first, last]
}
/** Single dates go before ranges, later entries before earlier ones. */
const specialOn = (date: string, specials: SpecialDate[] = []) => {
  const found = specials.filter(it => {
    const [first, last] = specialDays(it)
    return first <= date && date <= last
  })
  return found.findLast(it => !it.isTimeInterval) ?? found.at(-1)
}
/** A single date comes again every two weeks: nobody picked that day itself, so whatever says something of it goes before. */
const repeatedOn = (date: string, specials: SpecialDate[] = []) =>
  specials.findLast(it => {
    const distance = Math.round((momentAt(date, 0) - momentAt(specialDays(it)[0], 0)) / 86_400_000)
    return !it.isTimeInterval && !!it.isRepeat && distance > 0 && distance % 14 === 0
  })
type SpecialDays = Pick<SpecialDate, 'specialDate' | 'isTimeInterval' | 'isRepeat'>
/** Days gone by stay as they were: none is added or changed any more; what still goes on may end. */
export const specialRefusal = (it: SpecialDays, today: string, before?: SpecialDays) => {
  const isOver = (of: SpecialDays) => specialDays(of)[1] < today && (!!of.isTimeInterval || !of.isRepeat)
  const ends = before && !isOver(before) && specialDays(before)[0] <= specialDays(it)[0]
  return isOver(it) && !ends ? '已过去的日期不再变化，请员工补卡或请假' : undefined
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
  if (since >= momentAt(date, day) || isSpared) return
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
          ? [window(shift.restLimitStart!, shift.restLimitEnd!)].map(([a, b]): Range =>
              b <= spans[0].in ? [a + day, b + day] : [a, b],
            )
          : [],
      ...(shift.enableElastic && kind !== '0'
        ? { elastic: { kind, early: limit(names[0]), late: limit(names[1]) } }
        : {}),
    })
  }

  if (isExtra) {
    const whole: Range = [0, day - 1]
    return made(
      [
        {
          id: extraSpan,
          shiftId: extraSpan,
          in: 0,
          out: day - 1,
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
      ? made(spansOf(derived(special.specialDateClockTimes), -1), rule.clockType === 4 ? { clockType: 1 } : {})
      : undefined

  const sets = rule.clockShifts.filter(({ isWorkday }) => isWorkday)
  if (restsOnHolidays && festival?.isHoliday === 1) return
  const own = sets.find(({ week = '' }) => week.split(',').includes(weekday))
  const set =
    restsOnHolidays && festival?.isHoliday === 0 ? (sets.find(({ id }) => id === chosen) ?? own ?? sets[0]) : own
  if (!set) return
  if (rule.clockType !== 4) return ofShift(set)
  const start = minutesOf(set.startNewDayClockTime ?? '00:00')
  const whole: Range = [start, start + day - 1]
  return made(
    [
      {
        id: set.id,
        shiftId: set.id,
        in: start,
        out: start + day - 1,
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

// ——— What the punches make of it

export interface Punch {
  id: Id
  /** The moment, in ms. */
  time: number
  side: 1 | 0
  spanId: Id
  /** 3 inside a place; 1 or 2 outside, as the rule says. */
  scope: number
}
/** An application that has passed, with its period in ms; a re-clock names its side and time of day instead. */
export interface Excuse {
  type: number
  from: number
  to: number
  side?: 1 | 0
  spanId?: Id
}

/** What statistics call the result of a punch, from code 1 on. */
export const attendanceResults = ['正常', '外勤', '迟到', '早退', '地点异常', '未打卡', '无需打卡', '其他异常']

export interface Side {
  time?: number
  id?: Id
  /** 1 normal, 3 late, 4 early, 5 outside, 6 missing, 7 not needed; nothing while it may still come */
  result?: number
  scope?: number
  minutes: number
}
export interface DayDetail {
  span: Span
  in: Side
  out: Side
  /** When they may go, in minutes of the day. */
  end: number
}
export interface Day {
  duty: Duty
  details: DayDetail[]
  /** 1 normal, 0 not, 2 still being settled */
  isNormal: 0 | 1 | 2
  /** 2 late, 3 early, 4 missing, 5 absent, 6 other; how often, and for how many minutes */
  detail: { result: number; time: number; duration: number }[]
}

export const closesAt = ({ date, spans }: Pick<Duty, 'date' | 'spans'>) =>
  momentAt(date, Math.max(day, ...spans.map(span => span.outWindow[1] + 1)))
/** Moments at which something of a day becomes certain: a window ends, the day is over. */
export const turnsOf = (duty: Pick<Duty, 'date' | 'spans'>) =>
  [
    ...duty.spans.flatMap(({ inWindow, outWindow }) =>
      [inWindow, outWindow].map(([, end]) => momentAt(duty.date, end + 1)),
    ),
    momentAt(duty.date, day),
    closesAt(duty),
  ].sort((one, other) => one - other)

const leaveType = 11
const away = [12, 13]
const excuses = [leaveType, ...away]
const overtimeType = 14

/** With flexible hours the clock-in moves the last clock-out. */
export const endOf = ({ date, elastic, spans }: Duty, span: Span, clockedIn: number | undefined) =>
  span.out +
  (elastic?.kind === '1' && span === spans.at(-1) && clockedIn !== undefined
    ? Math.max(-elastic.early, Math.min(elastic.late, minuteIn(date, clockedIn) - span.in))
    : 0)

export const judge = (
  duty: Duty,
  {
    punches,
    applications,
    wasElsewhere,
  }: { punches: Punch[]; applications: Excuse[]; /** Clocked out of office. */ wasElsewhere?: boolean },
  now: number,
): Day => {
  const { date, rest, elastic, spans, workDuration } = duty
  const minute = (moment: number) => minuteIn(date, moment)
  const isClosed = now >= closesAt(duty)
  const isFree = workDuration !== undefined
  // Free hours end in the night, but leave that begins after midnight is for the next day.
  const ranges = (types: number[]) =>
    applications
      .filter(({ type, from }) => types.includes(type) && !(isFree && from >= momentAt(date, day)))
      .map(({ from, to }): Range => [minute(from), minute(to)])
  const leave: Range[] = [...ranges(excuses), ...(duty.since ? [[-day, duty.since] as Range] : [])]
  const trips = ranges(away)
  const isAwayAt = (minute: number, isIn: boolean) =>
    leave.some(([from, to]) => (isIn ? from <= minute && minute < to : from < minute && minute <= to))
  const freeLeave = isFree ? lengthOf(leave, [spans[0].in, spans[0].out + 1]) : 0
  /** Without a limit any leave is enough. */
  const isFreed = isFree && freeLeave > 0 && freeLeave >= workDuration
  const workOf = (span: Span) => (duty.isOff || isFree ? [] : minus([[span.in, span.out]], [...rest, ...leave]))

  const details = spans.map((span): DayDetail => {
    const own = punches
      .filter(({ spanId }) => String(spanId) === String(span.id))
      .sort((one, other) => one.time - other.time)
    const work = workOf(span)
    const reclock = (side: 1 | 0) => {
      const found = applications.findLast(
        it => it.type === 51 && it.side === side && (it.spanId === undefined || String(it.spanId) === String(span.id)),
      )
      if (!found) return
      // Only its time of day counts, beside the set time; free hours have none.
      const set = isFree ? (span.in + span.out) / 2 : side ? span.in : span.out
      const time = minutesOf(new Date(found.from).toTimeString().slice(0, 5))
      const near = [time, time + day, time - day].sort((one, other) => Math.abs(one - set) - Math.abs(other - set))[0]
      return { id: -1, time: momentAt(date, near), side, spanId: span.id, scope: 3 } satisfies Punch
    }
    const scopeOf = ({ scope, time }: Punch, set: number) =>
      scope !== 3 && trips.some(([from, to]) => [minute(time), set].some(it => from <= it && it <= to)) ? 2 : scope
    const lateBy = ({ time }: Punch) => {
      const missed = lengthOf(work, [span.in, Math.max(span.in, minute(time))])
      const limit = elastic && !isAwayAt(span.in, true) ? elastic.late : 0
      return elastic?.kind === '2' && missed <= limit ? 0 : elastic?.kind === '1' ? Math.max(0, missed - limit) : missed
    }
    /** In time, field work, late, outside, late outside. */
    const rank = (punch: Punch) => {
      const [scope, late] = [scopeOf(punch, span.in), lateBy(punch) > 0]
      return scope === 1 ? (late ? 4 : 3) : late ? 2 : scope === 2 ? 1 : 0
    }
    const ins = own.filter(({ side }) => side === 1)

    const first =
      reclock(1) ??
      (isFree
        ? own[0]
        : ins.reduce<Punch | undefined>((best, punch) => (!best || rank(punch) < rank(best) ? punch : best), undefined))
    // Who is away when work begins or ends has nothing to move.
    const end = isAwayAt(span.in, true) || isAwayAt(span.out, false) ? span.out : endOf(duty, span, first?.time)
    const earlyBy = ({ time }: Punch) => {
      const missed = lengthOf(end > span.out ? [...work, ...minus([[span.out, end]], leave)] : work, [
        Math.min(end, minute(time)),
        end,
      ])
      return elastic?.kind === '2' && !isAwayAt(span.out, false) && missed <= elastic.early ? 0 : missed
    }
    const isOver = now >= momentAt(date, span.outWindow[1] + 1)
    const outs = own.filter(({ side }) => side === 0)
    const spare = ins
      .filter(
        punch => punch !== first && minute(punch.time) >= span.outWindow[0] && (!first || punch.time > first.time),
      )
      .at(-1)
    const worse = (one: Punch, than: Punch) =>
      earlyBy(one) > earlyBy(than) || (scopeOf(one, end) === 1 && scopeOf(than, end) !== 1)
    const last =
      reclock(0) ??
      (isFree
        ? own.length > 1
          ? own.at(-1)
          : undefined
        : (outs.reduce<Punch | undefined>(
            (stands, punch) => (!stands || !worse(punch, stands) ? punch : stands),
            undefined,
          ) ?? (isOver ? spare : undefined)))

    // Free hours have no set times that leave could cover.
    const covers = (set: number, isIn: boolean) =>
      isFree
        ? isFreed
        : duty.leaveNeedsPunches
          ? leave.some(([from, to]) => from <= span.in && to >= span.out)
          : isAwayAt(set, isIn)
    const side = (punch: Punch | undefined, set: number, isIn: boolean): Side => {
      const isNeeded = !duty.isOff && (isIn ? span.mustIn : span.mustOut)
      if (!punch) {
        const isGone = now >= momentAt(date, (isIn ? span.inWindow : span.outWindow)[1] + 1)
        if (!isNeeded || covers(set, isIn)) return { result: 7, minutes: 0 }
        return isGone || isClosed ? { result: duty.isFirst ? 7 : 6, minutes: 0 } : { minutes: 0 }
      }
      const scope = scopeOf(punch, set)
      const minutes = isNeeded && !isFree ? (isIn ? lateBy : earlyBy)(punch) : 0
      return {
        time: punch.time,
        id: punch.id === -1 ? undefined : punch.id,
        scope,
        minutes,
        result: minutes ? (isIn ? 3 : 4) : scope === 1 && !isFree ? 5 : 1,
      }
    }
    return { span, end, in: side(first, span.in, true), out: side(last, end, false) }
  })

  const sides = details.flatMap(detail => [detail.in, detail.out])
  const count = (result: number, found: Side[]) =>
    found.length ? [{ result, time: found.length, duration: found.reduce((sum, { minutes }) => sum + minutes, 0) }] : []
  const missing = sides.filter(({ result }) => result === 6)
  const hasCome = sides.some(({ time }) => time !== undefined)
  const work = isFree
    ? Math.max(0, workDuration - freeLeave)
    : spans.reduce((sum, span) => sum + lengthOf(workOf(span)), 0)
  const isAbsent = isClosed && !hasCome && !wasElsewhere && missing.length > 0
  const detail = [
    ...count(
      2,
      details.map(it => it.in).filter(({ result }) => result === 3),
    ),
    ...(isClosed
      ? count(
          3,
          details.map(it => it.out).filter(({ result }) => result === 4),
        )
      : []),
    ...(isAbsent ? [{ result: 5, time: 1, duration: work }] : isFree && !hasCome ? [] : count(4, missing)),
    ...count(
      6,
      sides
        .filter(({ scope, result }) => scope === 1 && result !== undefined && !isFree)
        .map(side => ({ ...side, minutes: 0 })),
    ),
  ]
  return { duty, details, isNormal: detail.length ? 0 : isClosed ? 1 : 2, detail }
}

// ——— Which punch comes next

export interface Place {
  date: string
  span: Span
  side: 1 | 0
  /** When it is due, in ms. */
  due: number
}

/** The first window that is open; `days` are yesterday, today and tomorrow, which may begin this evening. */
export const clockAt = (days: Day[], now: number): Place | undefined => {
  const today = formatDate(new Date(now))
  const found = days.flatMap(({ duty, details }) =>
    duty.isOff
      ? []
      : details.flatMap(detail => {
          const { span } = detail
          const minute = minuteIn(duty.date, now)
          const isIn = (range: Range) => range[0] <= minute && minute <= range[1]
          const place = (side: 1 | 0): Place => ({
            date: duty.date,
            span,
            side,
            due: momentAt(duty.date, side ? span.in : detail.end),
          })
          const isToday = duty.date === today
          const begun = detail.in.time !== undefined
          const done = detail.out.time !== undefined
          // A day off gives way to every set window.
          if (duty.workDuration !== undefined)
            return isIn(begun && !done ? span.outWindow : span.inWindow)
              ? [{ rank: Number(span.id) === extraSpan ? 4 : 0, place: place(begun ? 0 : 1) }]
              : []
          return [
            ...(isIn(span.inWindow) ? [{ rank: isToday ? 1 : duty.date > today ? 1.5 : 3, place: place(1) }] : []),
            ...(isIn(span.outWindow)
              ? [{ rank: !isToday && begun && !done ? 0 : !isToday ? 3 : done ? 2 : 1, place: place(0) }]
              : []),
          ]
        }),
  )
  return found.sort((one, other) => one.rank - other.rank)[0]?.place
}

// ——— Overtime, leave hours, re-clocks

const paramOf = (rule: OvertimeRule, code: string, otherwise: string) =>
  rule.overtimeParams.find(param => param.code === code)?.value ?? otherwise

/**
 * Where a day begins, in its own minutes: between two shifts it is when the second one's window opens, else midnight;
 * never before the last clock-out of the day before.
 */
export const beginningOf = (duty: Duty | undefined, before: Duty | undefined) => {
  const closed = before ? Math.max(...before.spans.map(({ outWindow }) => outWindow[1] + 1 - day)) : 0
  return before && duty ? Math.min(duty.spans[0].in, Math.max(closed, duty.spans[0].inWindow[0])) : Math.max(0, closed)
}

interface Worked {
  /** Undefined on days off. */
  day?: Day
  punches: Punch[]
  applications: Excuse[]
  /** From where this day begins to where the next one does. */
  reach: () => Range
}
/** Minutes of overtime on this date, by how its rule measures them: never of the day's own hours, and each minute once. */
export const overtimeOf = (
  date: string,
  dateType: 1 | 2 | 3,
  overtimes: OvertimeRule[],
  { day: worked, punches, applications, reach }: Worked,
) => {
  const rule = overtimes.find(it => it.dateType === dateType)
  if (!rule?.allowOvertime) return
  const rangesOf = (wanted: number) =>
    applications
      .filter(({ type }) => type === wanted)
      .map(({ from, to }): Range => [minuteIn(date, from), minuteIn(date, to)])
  const [byApproval, byPunches] = [rule.calculationType === 1, rule.calculationType === 2]
  const approved = rangesOf(overtimeType)
  if (!byPunches && !approved.length) return
  const details = worked?.details ?? []
  const isFree = worked?.duty.workDuration !== undefined
  const own = isFree ? [] : details.map(({ span, end }): Range => [span.in + end - span.out, end])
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
  const pause = dateType === 1 ? Number(paramOf(rule, 'CALCULATE_OVERTIME_AFTER_OFF_WORK', '30')) : 0
  const workEnds = isFree ? Infinity : Math.max(-Infinity, ...own.map(([, end]) => end + pause))
  const counted = byPunches
    ? minus(presence, [[-Infinity, workEnds]])
    : minus(common(byApproval ? [reach()] : presence, approved), [...own, ...rangesOf(leaveType)])

  const byPeriods = paramOf(rule, 'DEDUCT_REST_TIME_TYPE', '1') === '1'
  const rests =
    rule.isDeductRestTime && byPeriods
      ? rule.deductRestTimeIntervals.map(({ startTime, endTime }) => window(startTime, endTime))
      : []
  let minutes = lengthOf(
    minus(
      counted,
      [-day, 0, day].flatMap(days => rests.map(([from, to]): Range => [from + days, to + days])),
    ),
  )
  if (rule.isDeductRestTime && !byPeriods) {
    const reached = rule.deductRestTimeDurations.filter(
      ({ overtimeDuration }) => overtimeDuration > 0 && overtimeDuration <= minutes,
    )
    const [longest] = reached.sort((one, other) => other.overtimeDuration - one.overtimeDuration)
    if (longest) minutes -= Math.floor(minutes / longest.overtimeDuration) * longest.deductDuration
  }
  if (byPunches) {
    if (minutes < Number(paramOf(rule, 'MIN_OVERTIME_DURATION', '0'))) return
    // Emptied, it sets no limit.
    minutes = Math.min(minutes, Number(paramOf(rule, 'MAX_OVERTIME_DUTRATION', '') || day))
  }
  if (minutes <= 0) return
  return {
    date,
    dateType,
    minutes,
    checkComputation: rule.isAccounting ? Number(paramOf(rule, 'ACCOUNTING_TYPE', '1')) : 3,
  }
}

/** Between what the office's clock shows; a night in which it is changed has an hour more or less. */
const lasts = (from: number, to: number) => officeClock.momentOf(to) - officeClock.momentOf(from)
/** Trips, outings, overtime and cars count every hour. */
export const plainHours = (from: number, to: number) => Math.round(lasts(from, to) / 36_000) / 100

/** Hours of a leave: what the days ask between its ends, breaks included. */
export const workBetween = (from: number, to: number, duties: Duty[]) => {
  if (duties.some(({ workDuration }) => workDuration !== undefined)) return Math.round(lasts(from, to) / 360_000) / 10
  const minutes = duties.reduce(
    (sum, { date, spans }) =>
      sum +
      spans.reduce((all, span) => all + overlap([span.in, span.out], [minuteIn(date, from), minuteIn(date, to)]), 0),
    0,
  )
  return Math.round(minutes / 6) / 10
}

export const reclockWaits = '补卡申请审批中，请勿重复提交'
/** Why a day can't be mended by a re-clock; `filed` counts those of its month that wait or have passed. */
export const reclockRefusal = (
  rule: Pick<ClockRule, 'ruleCommutingParams'> | undefined,
  date: string,
  filed: number,
  now: number,
): string | undefined => {
  const limit = (name: string) => Number(rule ? settingOf(rule, `ALLOW_SPULLY_CLOCK_IN_${name}`, '-1') : -1)
  if (!rule || settingOf(rule, 'ALLOW_SPULLY_CLOCK_IN', '0') === '0') return '管理员未设置可补卡功能'
  const times = limit('FREQUENCY_MONTH_LIMIT')
  if (times !== -1 && filed >= times) return '补卡次数已上限'
  const days = limit('TIME_LIMIT')
  if (days !== -1 && now >= momentAt(date, (days + 1) * day)) return '已超出可补卡时间限制'
  const last = limit('MONTH_END_DATE')
  if (last === -1) return
  const at = readMoment(date)
  const end = new Date(at.getFullYear(), at.getMonth() + 2, 0).getDate()
  if (now >= new Date(at.getFullYear(), at.getMonth() + 1, Math.min(last, end) + 1).getTime())
    return '已超出每月补卡截至日期'
}
