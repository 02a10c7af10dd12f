import type { Id } from '~/model/api/service'
import { wholeDay, minutesOf, momentAt, minuteIn } from '../dayMinutes'
import { type Range, minus, lengthOf } from './ranges'
import type { Span } from './spans'
import { type Duty, closesAt } from './duty'

/** What the punches of a person make of their day. The caller brings the clock. */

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

export const leaveType = 11
const away = [12, 13]
const excuses = [leaveType, ...away]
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
      .filter(({ type, from }) => types.includes(type) && !(isFree && from >= momentAt(date, wholeDay)))
      .map(({ from, to }): Range => [minute(from), minute(to)])
  const leave: Range[] = [...ranges(excuses), ...(duty.since ? [[-wholeDay, duty.since] as Range] : [])]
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
      const near = [time, time + wholeDay, time - wholeDay].sort(
        (one, other) => Math.abs(one - set) - Math.abs(other - set),
      )[0]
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
