import type { Id } from '~/model/api/service'
import type { Duty, Span } from '~/model/records/attendance'
import { dayAfter, minuteIn, momentAt, wholeDay } from '../dayMinutes'
import { type Excuse, expectedIn, type Punch } from './lateAndAbsent'
import { twice } from './presence'
import { isExtraSpan } from './requiredWork'

/**
 * Whose work each press of the clock began or ended: nobody knows it in the moment of the press. In their order the presses
 * are split over the periods of work, a run of them for each. Of all ways to do so that one holds against which the least
 * speaks: `costs` says what does.
 */

/** Nothing but what happened. */
export interface Press {
  id: Id
  time: number
  /** One of `scopes`. */
  scope: number
}

/** A period of work; a day without set times is one, too: free hours, days of rest, and those that nobody planned. */
interface Period {
  date: string
  span?: Span
  isSet: boolean
  in: number
  out: number
  /** No clock-in before, no clock-out after. */
  opens: number
  latest: number
  /** Whoever presses the clock from then on has come for these free hours. */
  begins?: number
  /** Whether a press is missed where it begins and ends: not of who is on leave then. */
  mustIn: boolean
  mustOut: boolean
  /** They are on leave from its beginning to its end. */
  isOff: boolean
  /** The day has begun with another one. */
  isLater: boolean
}

const minute = 60_000
const hour = 60 * minute
export const longest = 18 * hour
/** Until then, in minutes, people stay on; a shift that begins earlier is one of that night. */
export const nightEnds = 240
/** Whoever is still there goes home by the day that they began, until four in the morning or after a second shift. */
export const latestOut = (date: string, span: Pick<Span, 'in' | 'out'>) =>
  Math.max(
    momentAt(date, span.in) + (span.out - span.in < wholeDay / 2 ? longest : 26 * hour),
    momentAt(date, span.in < nightEnds ? 0 : wholeDay + nightEnds),
    momentAt(date, span.out) + 4 * hour,
  )
/** Free hours that began on the day before end until then, in minutes: nobody begins so early, unless their rule says when. */
export const freeNight = ({ in: start }: Pick<Span, 'in'>) => start || 300

const kindOf = (duty: Duty, span: Span) =>
  isExtraSpan(span.id) || duty.isOff ? 'loose' : duty.workDuration === undefined ? 'set' : 'free'
/** Where the work of such a day ended doesn't hang on the days before it. */
export const hasSetTimes = (duty: Duty | undefined) =>
  !!duty?.spans.length && duty.spans.every(span => kindOf(duty, span) === 'set')

/** Who came on it may go home in the night, also in one that they worked through: until noon, unless their hours are free. */
const looseDay = (date: string, span?: Span, [start, until] = [0, wholeDay / 2]): Period => ({
  ...{ date, span, isSet: false, mustIn: true, mustOut: false, isOff: false, isLater: false },
  in: momentAt(date, start),
  out: momentAt(date, start + wholeDay - 1),
  opens: momentAt(date, start),
  latest: momentAt(date, wholeDay + until) - minute,
})
const periodsOn = (date: string, duty: Duty | undefined, papers: Excuse[]): Period[] => {
  const [first] = duty?.spans ?? []
  if (!duty || !first) return [looseDay(date)]
  const kind = kindOf(duty, first)
  // Called off, a day is a single period, whatever it had asked.
  if (kind === 'loose') return [looseDay(date, first)]
  const night = freeNight(first)
  if (kind === 'free') return [{ ...looseDay(date, first, [first.in, night]), begins: momentAt(date, night) }]
  return duty.spans.map((span, at) => {
    const expected = expectedIn(duty, span, papers)
    return {
      ...{ ...expected, date, span, isSet: true, isLater: at > 0 },
      in: momentAt(date, expected.in),
      out: momentAt(date, expected.out),
      opens: momentAt(date, span.inWindow[0]),
      latest: latestOut(date, span) - minute,
    }
  })
}

/** In minutes: it speaks as much against a way as if they had come so much too late, or gone so much too early. */
const costs = {
  /** People press the clock when they come, and when they go. */
  missing: wholeDay,
  /** Where nobody asks them to, they leave it out more often. */
  unasked: wholeDay / 2,
  /** The same of who is away then, and comes by; one press alone is none too few. */
  offDuty: 40,
  /** Who has pressed nothing at all has hardly forgotten it twice: they weren't there. */
  absent: 2100,
  /** The same of a later period: who had come that day may have stayed. */
  notBack: 2600,
  /** For each minute beyond a `longDay`: few stay longer, least of all where no times are set. */
  overlong: { set: 1, loose: 3 },
  /** For each minute that lacks of a `rest`: who has been home isn't back sooner. */
  tired: 3,
}
const longDay = 10 * hour
const rest = 5 * hour

/** How many of them lie before a moment: whoever presses the clock a thousand times holds up nobody. */
const countBefore = (times: number[], moment: number) => {
  let [from, to] = [0, times.length]
  while (from < to) {
    const middle = (from + to) >> 1
    if (times[middle] < moment) from = middle + 1
    else to = middle
  }
  return from
}
interface Pressed {
  times: number[]
  elsewhere: number[]
}
/** How badly the presses from one index to another fit a period. */
const costsOf = (period: Period, { times, elsewhere }: Pressed) => {
  const { date, isSet, isOff, out, opens, latest } = period
  const [start, end] = [opens, latest + 1].map(moment => countBefore(times, moment))
  // Nobody comes once work has ended, nor at night unless it begins then.
  const comes = isSet ? -Infinity : momentAt(date, nightEnds)
  const absent = period.isLater ? costs.notBack : costs.absent
  // Who pressed the clock of another company then has forgotten nothing.
  const missed = (isMust: boolean, since: number, until: number) =>
    countBefore(elsewhere, since + 1) < countBefore(elsewhere, until) ? 0 : isMust ? costs.missing : costs.unasked
  return (from: number, to: number) => {
    const own = [Math.max(from, start), Math.min(to, end)]
    const isEmpty = own[0] >= own[1]
    const [first, last] = isEmpty ? [latest, opens] : [times[own[0]], times[own[1] - 1]]
    const [before = -Infinity, after = Infinity] = [times[from - 1], times[to]]
    const noIn = isOff ? (before < opens ? 0 : costs.offDuty) : missed(period.mustIn, Math.max(before, opens), first)
    const noOut = isOff ? (after > latest ? 0 : costs.offDuty) : missed(period.mustOut, last, Math.min(after, latest))
    if (isEmpty) return isSet && !isOff ? Math.min(absent, noIn + noOut) : 0

    const [late, early] = isSet ? [Math.abs(first - period.in) / minute, Math.abs(last - out) / minute] : [0, 0]
    // A single press is the one that was due about then.
    const isOne = last - first <= twice * minute
    const began = comes <= first && first < out && (!isOne || late <= early)
    const ended = !isOne || late > early
    // Who only pressed it as they went had come by then all the same.
    const since = isSet && isOne && !began ? period.in : first
    const beyond = Math.max(0, last - since - longDay) / minute
    // At noon they may be back at once.
    const lacking = period.isLater ? 0 : Math.max(0, before + rest - first) / minute
    const pressed = (began ? late : noIn) + (ended ? early : noOut)
    return pressed + beyond * costs.overlong[isSet ? 'set' : 'loose'] + lacking * costs.tired
  }
}

/** Where the run of each period ends. */
const split = (periods: Period[], all: Pressed) => {
  const indexOf = (moment: number) => countBefore(all.times, moment)
  /** The best way to each index at which a run may end. */
  let ways = new Map([[indexOf(periods[0].opens), { cost: 0, ends: [] as number[] }]])
  for (const [at, period] of periods.entries()) {
    // What the next period can't take yet is left to this one, but nothing after its latest clock-out.
    const least = indexOf(periods[at + 1]?.opens ?? Infinity)
    const most = Math.max(least, indexOf(period.latest + 1))
    const costOf = costsOf(period, all)
    const next = new Map<number, { cost: number; from: number }>()
    for (const [from, { cost }] of ways)
      for (let to = Math.max(from, least); to <= Math.max(from, most); to++) {
        const sum = cost + costOf(from, to)
        // What may as well have ended one day as begun the next one has ended it.
        if (sum <= (next.get(to)?.cost ?? Infinity)) next.set(to, { cost: sum, from })
      }
    const before = ways
    ways = new Map([...next].map(([to, { cost, from }]) => [to, { cost, ends: [...before.get(from)!.ends, to] }]))
  }
  return [...ways.values()].reduce((one, other) => (other.cost < one.cost ? other : one)).ends
}

/** By day, for all days from one before the first to one after the last; `presses` in the order of their times. */
export const readPresses = (
  dates: string[],
  dutyOn: (date: string) => Duty | undefined,
  presses: Press[],
  {
    papers = [],
    elsewhere = [],
  }: {
    papers?: Excuse[]
    /** When they pressed the clock of another company: whoever is there misses none here. */
    elsewhere?: number[]
  } = {},
): Map<string, Punch[]> => {
  const periods = [...dates, dayAfter(dates.at(-1)!)].flatMap(date => periodsOn(date, dutyOn(date), papers))
  for (const [at, period] of periods.entries()) {
    const before = periods[at - 1]
    // Back from a morning of leave they may come while the clock is still open for its end.
    if (before?.isOff && before.date === period.date) period.opens = before.opens
    if (before && !before.isSet && period.begins) before.latest = Math.min(before.latest, period.begins - minute)
  }
  const times = presses.map(({ time }) => Math.floor(time / minute) * minute)
  const ends = split(periods, { times, elsewhere })
  const found = new Map<string, Punch[]>(dates.map(date => [date, []]))
  for (const [at, { date, span, opens, latest, in: start, out }] of periods.entries())
    for (const { id, time, scope } of presses.slice(ends[at - 1] ?? 0, ends[at])) {
      if (time < opens || time >= latest + minute) continue
      // When their leave begins they go, and when it ends they come, whatever the window says.
      const isIn = !span || time < start + minute || (time < out && minuteIn(date, time) <= span.inWindow[1])
      found.get(date)?.push({ id, time, scope, spanId: span?.id ?? 0, side: isIn ? 1 : 0 })
    }
  return found
}

/** Presses of a day as they were stored; its times may have become known after them. */
export const placed = <T extends Press & Pick<Punch, 'side' | 'spanId'>>(duty: Duty, punches: T[]): Punch[] => {
  const known = new Set(duty.spans.map(({ id }) => Number(id)))
  return punches.every(({ spanId }) => known.has(Number(spanId)))
    ? punches
    : readPresses([duty.date], () => duty, punches).get(duty.date)!
}
