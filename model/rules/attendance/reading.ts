import type { Id } from '~/model/api/service'
import type { Duty, Span } from '~/model/records/attendance'
import { dayAfter, minuteIn, momentAt, wholeDay } from '../dayMinutes'
import { type Excuse, expectedIn, type Punch } from './lateAndAbsent'
import { countOnce, isStillIn, shortest, twice } from './presence'
import { isExtraSpan } from './requiredWork'

/** Whose work each press of the clock began or ended: nobody knows it in the moment of the press. */

/** Nothing but what happened. */
export interface Press {
  id: Id
  time: number
  /** One of `scopes`. */
  scope: number
}

/** A period of work; a day without set times is one, too: free hours, days of rest, and those that nobody planned. */
interface Slot {
  date: string
  span?: Span
  kind: 'set' | 'free' | 'loose'
  in: number
  out: number
  /** No clock-in before, no clock-out after. */
  opens: number
  latest: number
  /** Whether a press is missed where it begins and ends: not of who is on leave then. */
  mustIn: boolean
  mustOut: boolean
  /** They are on leave from its beginning to its end. */
  isOff: boolean
}

const minute = 60_000
const hour = 60 * minute
/** As bad as a missing punch, in minutes: nobody works so long at a stretch. */
const missing = wholeDay
/** The same where nobody asks for it. */
const spared = 240
export const longest = 18 * hour
/** Whether a press may still end what began without set times: who has pressed more than once may have gone home, and rested by then. */
export const mayEnd = (time: number, pressed: number[]) =>
  time - pressed.at(-1)! <= (countOnce(pressed) === 1 ? longest : 10 * hour)
/** A press without its other one, or a second clock-out hours after the first. */
const single = 1000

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

const kindOf = (duty: Duty, span: Span): Slot['kind'] =>
  isExtraSpan(span.id) || duty.isOff ? 'loose' : duty.workDuration === undefined ? 'set' : 'free'
/** Where the work of such a day ended doesn't hang on the days before it. */
export const hasSetTimes = (duty: Duty | undefined) =>
  !!duty?.spans.length && duty.spans.every(span => kindOf(duty, span) === 'set')

const slotsOn = (date: string, duty: Duty | undefined, papers: Excuse[]): Slot[] =>
  duty?.spans.length
    ? // Called off, a day is a single period, whatever it had asked.
      duty.spans.slice(0, duty.isOff ? 1 : undefined).map(span => {
        const kind = kindOf(duty, span)
        const isLoose = kind === 'loose'
        const expected = expectedIn(duty, span, papers)
        const [first, last] = isLoose ? [0, wholeDay - 1] : [expected.in, expected.out]
        return {
          ...expected,
          date,
          span,
          kind,
          in: momentAt(date, first),
          out: momentAt(date, last),
          opens: momentAt(date, kind === 'set' ? span.inWindow[0] : first),
          latest: kind === 'set' ? latestOut(date, span) : Infinity,
        }
      })
    : [
        {
          date,
          kind: 'loose',
          in: momentAt(date, 0),
          out: momentAt(date, wholeDay - 1),
          opens: momentAt(date, 0),
          latest: Infinity,
          mustIn: true,
          mustOut: true,
          isOff: false,
        },
      ]

/** Some press as work ends, and stay, and many once more at the gate: nobody has been home so soon, least of all at night. */
const hasStayed = (last: number, first: number, { date }: Slot) =>
  first - last < (minuteIn(date, first) < nightEnds ? 8 * hour : shortest * minute)
/** Whoever was there two hours before their last press has gone with it, also if they pressed as work ended. */
const isUnpaired = (pressed: number[]) =>
  isStillIn(pressed) && !isStillIn(pressed.filter(time => pressed.at(-1)! - time >= shortest * minute))
/** Between days without set times: who came and hasn't gone may go home after midnight. */
const looseBorder = (since: number, one: Slot, next: Slot, times: number[]) => {
  const end = Math.max(one.out + minute, next.opens)
  const own = times.filter(time => since <= time && time < end)
  const free = [next, one].find(({ kind }) => kind === 'free')
  const until = momentAt(next.date, free ? freeNight(free.span!) : wholeDay / 2)
  const night = times.filter(time => end <= time && time < until)
  const isThere = countOnce(own) === 1 || hasStayed(own.at(-1)!, night[0], next)
  const out = free ? night.at(-1) : isThere ? night.findLast(time => countOnce([night[0], time]) < 2) : undefined
  return out !== undefined && mayEnd(out, own) ? out + minute : end
}

interface Times {
  times: number[]
  elsewhere: number[]
}
/** From when on presses belong to the next period: the least fault of both wins, then what is nearest to the set times. */
const setBorder = (since: number, one: Slot, next: Slot, after: Slot | undefined, { times, elsewhere }: Times) => {
  const middleOf = (slot: Slot) => (slot.in + slot.out) / 2
  const isSameDay = one.date === next.date
  // On leave for all of a period, they may still stay into it, or be back from it, at any time.
  const half = Math.max(since - minute, isSameDay && one.isOff ? one.opens - minute : middleOf(one))
  const end = isSameDay && next.isOff ? next.latest : middleOf(next)
  const until = next.kind === 'set' ? end : Math.min(next.out + minute, after?.opens ?? Infinity)
  const near = times.filter(time => half < time && time < until && (time <= one.latest || time >= next.opens))
  // What was pressed before belongs to a night, also where the next day asks for nothing.
  if (!near.length) return Math.max(half + minute, next.kind === 'set' ? Math.min(next.opens, end) : next.opens)
  const missingIn = (from: number, to: number, { isOff }: Slot, isMust: boolean) =>
    isOff || elsewhere.some(time => from < time && time < to) ? 0 : isMust ? missing : spared
  const seen = times.filter(time => Math.max(since, one.opens) <= time && time <= half)
  const hasCome = seen.length > 0
  const isForNext = (first: number) => next.kind === 'set' && Math.abs(first - next.in) < 4 * hour
  /** A night without any press is one fault: who comes for the day after it never was there. */
  const isAbsent = (first: number) => !hasCome && !isSameDay && isForNext(first)
  /** Very late: their first press began the period, and hardly ended it. */
  const isLate = !hasCome && isSameDay && one.mustIn && minuteIn(one.date, near[0]) <= one.span!.inWindow[1]
  const costOf = (at: number) => {
    const [last, first] = [near[at - 1], near[at]]
    const own = [...seen, ...near.slice(0, at)]
    // Only who has the next day off stays for a whole one: else they have come again.
    const isBack = next.kind === 'set' && last >= next.opens && last > Math.max(one.in + longest, one.out + 4 * hour)
    // Who has pressed only as they came may still be there after a whole day; all others at night, or if no other day takes the next press.
    const hasRested = own.some(
      (time, index) =>
        time - own[0] >= shortest * minute &&
        own[index + 1] - time > 12 * hour &&
        minuteIn(next.date, own[index + 1]) >= nightEnds,
    )
    const isAnew = own.some((time, index) => time >= one.out && own[index + 1] - time > 4 * hour)
    const isStill =
      last === undefined ? hasCome && minuteIn(next.date, first) < nightEnds : hasStayed(last, first, next)
    // Pressed once more at the gate, nobody has come for a shift that begins hours later, unless the one before can't take it any more.
    const isGate = next.kind === 'set' && first - last <= twice * minute && !isForNext(first)
    if (last > one.latest || isBack || (next.kind !== 'set' && isStill) || first < next.opens) return Infinity
    const ends =
      last !== undefined
        ? Math.abs(last - one.out) / minute + (Number(hasRested) + Number(isGate)) * 9 * missing + (isAnew ? single : 0)
        : isAbsent(first)
          ? 0
          : // The first press after a night ends it, unless it is much nearer to what comes next.
            missingIn(half, first, one, one.mustOut) + (!isSameDay && next.kind === 'set' ? 240 : 0)
    const begins =
      next.kind !== 'set'
        ? Number(isUnpaired(near.slice(at))) * single
        : first === undefined
          ? // Who is on leave in the morning presses the clock when they come.
            missingIn(last, end, next, next.mustIn || !isSameDay)
          : Math.abs(first - next.in) / minute
    return ends + begins + (isLate && at === 1 ? 60 : 0)
  }
  const costs = [...near.keys(), near.length].map(costOf)
  return near[costs.indexOf(Math.min(...costs))] ?? near.at(-1)! + minute
}

const borderAfter = (since: number, one: Slot, next: Slot, after: Slot | undefined, all: Times) =>
  one.kind === 'set'
    ? setBorder(since, one, next, after, all)
    : next.kind === 'set'
      ? next.opens
      : looseBorder(since, one, next, all.times)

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
  const slots = [...dates, dayAfter(dates.at(-1)!)].flatMap(date => slotsOn(date, dutyOn(date), papers))
  // Back from a morning of leave they may come while the clock is still open for its end.
  for (const [at, slot] of slots.entries()) {
    const before = slots[at - 1]
    if (before?.isOff && before.date === slot.date) slot.opens = before.opens
  }
  const times = presses.map(({ time }) => Math.floor(time / minute) * minute)
  const found = new Map<string, Punch[]>(dates.map(date => [date, []]))
  let since = -Infinity
  for (const [at, slot] of slots.entries()) {
    const next = slots[at + 1]
    const until = next ? borderAfter(since, slot, next, slots[at + 2], { times, elsewhere }) : Infinity
    for (const [index, press] of presses.entries()) {
      const time = times[index]
      if (time >= until) break
      if (time < since || time < slot.opens || time > slot.latest) continue
      const { span } = slot
      found.get(slot.date)?.push({
        id: press.id,
        time: press.time,
        scope: press.scope,
        spanId: span?.id ?? 0,
        // When their leave begins they go, and when it ends they come, whatever the window says.
        side:
          !span || time <= slot.in || (time < slot.out && minuteIn(slot.date, press.time) <= span.inWindow[1]) ? 1 : 0,
      })
    }
    since = until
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
