import { minuteIn } from '../dayMinutes'
import type { Day, Punch } from './lateAndAbsent'
import { minus, type Range } from './minuteRanges'

/** When somebody was there: the presence of a day is the sum of its stays, each from coming to going. */

export interface Presence {
  date: string
  /** Undefined on days off. */
  day?: Day
  punches: Punch[]
}

/** Pressed again so soon, in minutes, it is the same press. */
const twice = 5
/** Nobody has been home so soon: they ate, or clocked out before all was done. */
const shortest = 60

/** In minutes of the day. */
export const staysOf = ({ date, day, punches }: Presence): Range[] => {
  const details = day?.details ?? []
  const minute = ({ time }: { time?: number }) => time && minuteIn(date, time)
  const inOrder = (all: { time?: number }[]) => all.flatMap(it => minute(it) ?? []).sort((one, other) => one - other)
  const sides = details.flatMap(it => [it.in, it.out])
  const mended = sides.filter(({ id }) => id === undefined)
  // How long they worked where they clocked out of office nobody knows.
  const [first, ...more] = inOrder([...punches, ...mended])
  if (!more.length) return []

  const times = inOrder([...punches, ...mended]).filter((time, at, all) => !at || time - all[at - 1] > twice)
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
    [...breaks, ...(times.length % 2 ? [] : gone.filter(([from, to]) => to - from > shortest))],
  )
}
