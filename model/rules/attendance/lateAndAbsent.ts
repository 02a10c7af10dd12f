import type { Duty, Span } from '~/model/records/attendance'
import type { Id } from '~/model/api/service'
import { absences, away, leave as leaveType, reclock } from '../applicationTypes'
import { wholeDay, minutesOf, momentAt, minuteIn } from '../dayMinutes'
import { common, lengthOf, minus, type Range } from './minuteRanges'
import { dayFaults, dayStates, punched, scopes } from './attendanceCodes'
import { absentOn, takenOfFree, usualDay } from './leaveHours'
import { closesAt } from './requiredWork'

/** What the punches of a person make of their day. The caller brings the clock. */

export interface Punch {
  id: Id
  /** The moment, in ms. */
  time: number
  side: 1 | 0
  spanId: Id
  /** One of `scopes`. */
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
  /** One of `punched`; nothing while it may still come. */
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
  isNormal: 0 | 1 | 2
  /** By `dayFaults`: how often, and for how many minutes. */
  detail: { result: number; time: number; duration: number }[]
}

/** With flexible hours the clock-in moves the last clock-out. */
export const endOf = ({ date, elastic, spans }: Duty, span: Span, clockedIn: number | undefined) =>
  span.out +
  (elastic?.kind === '1' && span === spans.at(-1) && clockedIn !== undefined
    ? Math.max(-elastic.early, Math.min(elastic.late, minuteIn(date, clockedIn) - span.in))
    : 0)

/** People press the clock up to an hour before work begins, and after it has ended: whether some of them couldn't. */
export const wasShutFor = (set: number, isIn: boolean, { window, shut }: { window: Range; shut: Range[] }) => {
  // Going late is clocked also once the window is over.
  const [first, last] = isIn ? [Math.max(set - 60, window[0]), set] : [set, set + 60]
  return shut.some(([from, to]) => from <= last && first < to)
}

/** What leave and trips change of a day, in its minutes. */
const absenceOn = (duty: Duty, { applications, isGiven }: Pick<Clocked, 'applications' | 'isGiven'>) => {
  const { date, rest, spans, workDuration, elsewhere = [] } = duty
  const isFree = workDuration !== undefined
  // Free hours end in the night, but leave that begins after midnight is for the next day.
  const ranges = (types: number[]) =>
    applications
      .filter(({ type, from }) => types.includes(type) && !(isFree && from >= momentAt(date, wholeDay)))
      .map((it): Range => (isFree || isGiven ? [minuteIn(date, it.from), minuteIn(date, it.to)] : absentOn(duty, it)))
  const leave: Range[] = [...ranges(absences), ...elsewhere, ...(duty.since ? [[-wholeDay, duty.since] as Range] : [])]
  const trips = ranges(away)
  const covers = (all: Range[], minute: number, isIn: boolean) =>
    all.some(([from, to]) => (isIn ? from <= minute && minute < to : from < minute && minute <= to))
  const isAwayAt = (minute: number, isIn: boolean) => covers(leave, minute, isIn)
  const countsByHours = ({ type, from }: Excuse) => type === leaveType && from < momentAt(date, wholeDay)
  const takenOf = (length: number) => {
    const others = minus(
      common([[spans[0].in, spans[0].out + 1]], leave),
      applications.filter(countsByHours).map(({ from, to }): Range => [minuteIn(date, from), minuteIn(date, to)]),
    )
    return takenOfFree(date, length, applications.filter(countsByHours), { isGiven }) + lengthOf(others)
  }
  const freeLeave = isFree ? takenOf(Math.max(0, workDuration) || usualDay) : 0
  return {
    leave,
    isAwayAt,
    /** Of free hours. */
    freeLeave,
    workOf: (span: Span) => (duty.isOff || isFree ? [] : minus([[span.in, span.out]], [...rest, ...leave])),
    /** No punch is missing at this set time. Free hours have none that leave could cover; without a limit any leave is enough. */
    isExcused: (span: Span, set: number, isIn: boolean) =>
      isFree
        ? freeLeave > 0 && freeLeave >= workDuration
        : duty.leaveNeedsPunches
          ? covers(elsewhere, set, isIn) || leave.some(([from, to]) => from <= span.in && to >= span.out)
          : isAwayAt(set, isIn),
    /** Outside all places, but on a trip, is field work. */
    scopeOf: ({ scope, time }: Punch, set: number) =>
      scope !== scopes.inside &&
      trips.some(([from, to]) => [minuteIn(date, time), set].some(it => from <= it && it <= to))
        ? scopes.fieldWork
        : scope,
  }
}

/** When they come and go around their leave, and whether a press is missing without which the period begins or ends. */
export const expectedIn = (duty: Duty, span: Span, applications: Excuse[]) => {
  const { in: start, out: end, mustIn, mustOut } = span
  const isFree = duty.workDuration !== undefined
  if (isFree || (!applications.length && !duty.since)) return { isOff: false, in: start, out: end, mustIn, mustOut }
  const { leave, isExcused } = absenceOn(duty, { applications })
  const left = minus([[start, end]], leave)
  return {
    isOff: !left.length,
    in: left[0]?.[0] ?? start,
    out: left.at(-1)?.[1] ?? end,
    mustIn: mustIn && !isExcused(span, start, true),
    mustOut: mustOut && !isExcused(span, end, false),
  }
}

/** A re-clock that has passed stands for the punch. */
const reclocked = (
  { date, workDuration }: Duty,
  span: Span,
  side: 1 | 0,
  applications: Excuse[],
): Punch | undefined => {
  const found = applications.findLast(
    it => it.type === reclock && it.side === side && (it.spanId === undefined || String(it.spanId) === String(span.id)),
  )
  if (!found) return
  // Only its time of day counts, beside the set time; free hours have none.
  const set = workDuration !== undefined ? (span.in + span.out) / 2 : side ? span.in : span.out
  const time = minutesOf(new Date(found.from).toTimeString().slice(0, 5))
  const [near] = [time, time + wholeDay, time - wholeDay].sort(
    (one, other) => Math.abs(one - set) - Math.abs(other - set),
  )
  return { id: -1, time: momentAt(date, near), side, spanId: span.id, scope: scopes.inside }
}

/** The first of those that no other one goes before. */
const best = <T>(list: T[], goesBefore: (one: T, than: T) => boolean): T | undefined =>
  list.reduce<T | undefined>((found, it) => (found === undefined || goesBefore(it, found) ? it : found), undefined)

const judgeSpan = (
  span: Span,
  duty: Duty,
  { leave, isAwayAt, workOf, isExcused, scopeOf }: ReturnType<typeof absenceOn>,
  { punches, applications, outside = [], closures = [], isGiven }: Clocked,
  now: number,
): DayDetail => {
  const { date, elastic } = duty
  const isFree = duty.workDuration !== undefined
  const minute = (moment: number) => minuteIn(date, moment)
  const closed = [...closures.map(({ from, to }): Range => [minute(from), minute(to)]), ...(duty.shut ?? [])]
  /** Nobody could clock when it was due, or ever. Free hours have no such time. */
  const isImpossible = (set: number, [opens, closes]: Range) =>
    closed.some(([from, to]) => (!isFree && from <= set && set <= to) || (from <= opens && closes <= to))
  const own = punches
    .filter(({ spanId }) => String(spanId) === String(span.id))
    .sort((one, other) => one.time - other.time)
  const [ins, outs] = [1, 0].map(wanted => own.filter(({ side }) => side === wanted))
  const work = workOf(span)

  const lateBy = ({ time }: Punch) => {
    const missed = lengthOf(minus(work, closed), [span.in, Math.max(span.in, minute(time))])
    const limit = elastic && !isAwayAt(span.in, true) ? elastic.late : 0
    return elastic?.kind === '2' && missed <= limit ? 0 : elastic?.kind === '1' ? Math.max(0, missed - limit) : missed
  }
  /** In time, field work, late, outside, late outside. */
  const rank = (punch: Punch) => {
    const [scope, late] = [scopeOf(punch, span.in), lateBy(punch) > 0]
    return scope === scopes.abnormal ? (late ? 4 : 3) : late ? 2 : scope === scopes.fieldWork ? 1 : 0
  }
  const first =
    reclocked(duty, span, 1, applications) ?? (isFree ? own[0] : best(ins, (punch, than) => rank(punch) < rank(than)))

  // Who is away when work begins or ends has nothing to move.
  const end = isAwayAt(span.in, true) || isAwayAt(span.out, false) ? span.out : endOf(duty, span, first?.time)
  const earlyBy = ({ time }: Punch) => {
    const missed = lengthOf(end > span.out ? [...work, ...minus([[span.out, end]], leave)] : work, [
      Math.min(end, minute(time)),
      end,
    ])
    return elastic?.kind === '2' && !isAwayAt(span.out, false) && missed <= elastic.early ? 0 : missed
  }
  const isWorse = (one: Punch, than: Punch) =>
    earlyBy(one) > earlyBy(than) || (scopeOf(one, end) === scopes.abnormal && scopeOf(than, end) !== scopes.abnormal)
  /** Clocked in a second time when it was time to go: they meant to clock out. */
  const mistaken = () =>
    now >= momentAt(date, span.outWindow[1] + 1)
      ? ins.findLast(
          punch => punch !== first && minute(punch.time) >= span.outWindow[0] && (!first || punch.time > first.time),
        )
      : undefined
  const last =
    reclocked(duty, span, 0, applications) ??
    (isFree
      ? own.length > 1
        ? own.at(-1)
        : undefined
      : (best(outs, (punch, than) => !isWorse(punch, than)) ?? mistaken()))

  /** On the road they clock where they are: until the middle of a period for its beginning, then for its end. */
  const onTheRoad = (set: number, isIn: boolean) =>
    best(
      outside.filter(
        ({ time }) =>
          isFree || (minute(time) >= span.in - wholeDay / 2 && minute(time) < (span.in + span.out) / 2 === isIn),
      ),
      (one, than) => Math.abs(minute(one.time) - set) < Math.abs(minute(than.time) - set),
    )
  const side = (punch: Punch | undefined, set: number, isIn: boolean): Side => {
    const window = isIn ? span.inWindow : span.outWindow
    const isNeeded = !duty.isOff && (isIn ? span.mustIn : span.mustOut) && !isImpossible(set, window)
    // Nothing is missing of who doesn't press at all on their first day: it goes no worse for who does.
    const isSpared = duty.isFirst && !isGiven
    const minutes = punch && isNeeded && !isFree && !isSpared ? (isIn ? lateBy : earlyBy)(punch) : 0
    const isLacking = isNeeded && !isGiven && (minutes || (!punch && !isExcused(span, set, isIn)))
    const road = isLacking ? onTheRoad(set, isIn) : undefined
    if (road && (!punch || road.time < punch.time === isIn))
      return { id: road.id, time: road.time, scope: scopes.fieldWork, minutes: 0, result: punched.normal }
    if (!punch) {
      if (!isNeeded || isExcused(span, set, isIn)) return { result: punched.notNeeded, minutes: 0 }
      // They may still come: also where the clock was shut for a while they are reminded.
      if (now < momentAt(date, window[1] + 1) && now < closesAt(duty)) return { minutes: 0 }
      const wasShut = !isFree && !isGiven && wasShutFor(set, isIn, { window, shut: closed })
      return { result: duty.isFirst || wasShut ? punched.notNeeded : punched.missing, minutes: 0 }
    }
    const scope = scopeOf(punch, set)
    const isElsewhere = scope === scopes.abnormal && !isFree
    return {
      time: punch.time,
      id: punch.id === -1 ? undefined : punch.id,
      scope,
      minutes,
      result: minutes ? (isIn ? punched.late : punched.early) : isElsewhere ? punched.elsewhere : punched.normal,
    }
  }
  return { span, end, in: side(first, span.in, true), out: side(last, end, false) }
}

/** Until then presses out of office are of this day: a night ends on the next one. */
export const roadEnds = ({ date, spans, workDuration }: Duty) =>
  momentAt(date, Math.max(wholeDay, ...spans.map(({ out }) => (workDuration === undefined ? out + 240 : 0))))

interface Clocked {
  punches: Punch[]
  applications: Excuse[]
  /** Clocked out of office, where they may. */
  outside?: Pick<Punch, 'id' | 'time'>[]
  /** When the office was closed, in ms. */
  closures?: { from: number; to: number }[]
  /** An earlier version has kept the day: it excused nobody on the road, and only whom the office was shut to at the very minute. */
  isGiven?: boolean
}
/** As it was kept, by a version that found nothing wrong: people were paid by that, and none of their presses is blamed later. */
export const unblamed = (day: Day): Day => {
  const faults: unknown[] = [punched.late, punched.early, punched.elsewhere, punched.missing]
  const right = (side: Side): Side => ({
    ...side,
    minutes: 0,
    result: faults.includes(side.result) ? (side.time === undefined ? punched.notNeeded : punched.normal) : side.result,
  })
  const details = day.details.map(it => ({ ...it, in: right(it.in), out: right(it.out) }))
  return { ...day, details, isNormal: dayStates.normal, detail: [] }
}
export const judge = (duty: Duty, clocked: Clocked, now: number): Day => {
  const { spans, workDuration } = duty
  const absence = absenceOn(duty, clocked)
  const details = spans.map(span => judgeSpan(span, duty, absence, clocked, now))
  const isClosed = now >= closesAt(duty)
  const isFree = workDuration !== undefined

  const [ins, outs] = [details.map(it => it.in), details.map(it => it.out)]
  const sides = details.flatMap(it => [it.in, it.out])
  const missing = sides.filter(({ result }) => result === punched.missing)
  const hasCome = sides.some(({ time }) => time !== undefined)
  const isAbsent = isClosed && !hasCome && !clocked.outside?.length && missing.length > 0
  const work = () =>
    isFree
      ? Math.max(0, workDuration - absence.freeLeave)
      : spans.reduce((sum, span) => sum + lengthOf(absence.workOf(span)), 0)
  const count = (result: number, found: Side[]) =>
    found.length ? [{ result, time: found.length, duration: found.reduce((sum, { minutes }) => sum + minutes, 0) }] : []

  const late = ins.filter(({ result }) => result === punched.late)
  const early = isClosed ? outs.filter(({ result }) => result === punched.early) : []
  const outside = isFree ? [] : sides.filter(({ scope, result }) => scope === scopes.abnormal && result !== undefined)
  const detail = [
    ...count(dayFaults.late, late),
    ...count(dayFaults.early, early),
    ...(isAbsent
      ? [{ result: dayFaults.absent, time: 1, duration: work() }]
      : isFree && !hasCome
        ? []
        : count(dayFaults.missing, missing)),
    ...count(
      dayFaults.other,
      outside.map(side => ({ ...side, minutes: 0 })),
    ),
  ]
  return {
    duty,
    details,
    isNormal: detail.length ? dayStates.wrong : isClosed ? dayStates.normal : dayStates.unsettled,
    detail,
  }
}
