import { minuteIn } from '../dayMinutes'
import type { Day, Punch, Side } from './lateAndAbsent'
import { minus, type Range } from './minuteRanges'

/** When somebody was there: the presence of a day is the sum of its stays, each from coming to going. */

export interface Presence {
  date: string
  /** Undefined on days off. */
  day?: Day
  punches: Punch[]
  /** What lies before is no overtime: the day was called off only then. */
  workedUntil?: number
}

/** Pressed again so soon, in minutes, it is the same press: many do so once more at the gate. */
export const twice = 15
/** Times in minutes, each press once. */
const pressedOnce = (times: number[]) => times.filter((time, at) => !at || time - times[at - 1] > twice)
/** The same of moments: how many there were. */
export const countOnce = (pressed: number[]) => pressedOnce(pressed.map(time => time / 60_000)).length
/** Whether they have come and not gone. */
export const isStillIn = (pressed: number[]) => countOnce(pressed) % 2 > 0
/** Whoever is back sooner hasn't been home: they ate, or clocked out before all was done. */
export const shortest = 120
/** Whether they were at work until then the day itself has judged, whatever they pressed when they came, or at noon. */
const mayGoHome = (day: Day | undefined) =>
  day && day.duty.workDuration === undefined ? day.details.at(-1)!.end - 60 : -Infinity

const isMended = ({ time, id }: Side) => time !== undefined && id === undefined

/** In minutes of the day. */
export const staysOf = ({ date, day, punches }: Presence): Range[] => {
  const details = day?.details ?? []
  const minute = ({ time }: { time?: number }) => time && minuteIn(date, time)
  const inOrder = (all: { time?: number }[]) => all.flatMap(it => minute(it) ?? []).sort((one, other) => one - other)
  const sides = details.flatMap(it => [it.in, it.out])
  const mended = sides.filter(({ id }) => id === undefined)
  /** A re-clock stands for the press that was late or early. */
  const replaced = details.flatMap(({ span, ...it }) => {
    const own = (side: Punch['side']) => punches.filter(punch => punch.side === side && punch.spanId === span.id)
    return [isMended(it.in) && own(1)[0], isMended(it.out) && own(0).at(-1)]
  })
  // How long they worked where they clocked out of office nobody knows.
  const all = inOrder([...punches.filter(punch => !replaced.includes(punch)), ...mended])
  const [first, ...more] = all
  if (!more.length) return []

  const home = mayGoHome(day)
  const evening = pressedOnce(all).filter(time => time >= home)
  const times = first < home ? [first, ...evening] : evening
  const gone = times.flatMap((time, at): Range[] => (at % 2 && at + 1 < times.length ? [[time, times[at + 1]]] : []))
  const breaks = details.slice(1).flatMap(({ span, in: next }, at): Range[] => {
    const [out, back] = [minute(details[at].out), minute(next)]
    const pause: Range = [out ?? details[at].span.out, back ?? span.in]
    // Who pressed neither has worked through it.
    return (out ?? back) !== undefined && pause[0] < pause[1] ? [pause] : []
  })
  return minus(
    [[first, more.at(-1)!]],
    // With a press too many or too few nobody knows when they weren't.
    [...breaks, ...(times.length % 2 ? [] : gone.filter(([from, to]) => to - from >= shortest))],
  )
}
