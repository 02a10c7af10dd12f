import { absences } from '../applicationTypes'
import { minuteIn, wholeDay } from '../dayMinutes'
import { type Company, type Facts, inMinutes } from './facts'
import type { Punch } from './lateAndAbsent'
import { common, type Range } from './minuteRanges'

/** Nobody is in two places: what the others make of a day at one company. */

export const everything: Range = [-wholeDay, 3 * wholeDay]
/** Nobody misses lunch between two companies. */
const lunch: Range = [720, 780]
/** When they were there for others: until they came here, and after they went on there. */
const presenceElsewhere = (date: string, own: Punch[], others: { time: number }[]): Range[] => {
  const all = [
    ...own.map(it => ({ time: it.time, isOwn: true })),
    ...others.map(it => ({ time: it.time, isOwn: false })),
  ]
  all.sort((one, other) => one.time - other.time)
  const between = all.flatMap((it, at): Range[] => {
    const next = all[at + 1]
    if (!next || (it.isOwn && next.isOwn)) return []
    // Whoever had clocked out there was on their own.
    const hadGone = !it.isOwn && next.isOwn && all.slice(0, at + 1).filter(({ isOwn }) => !isOwn).length % 2 === 0
    const way: Range[] = [[minuteIn(date, it.time), minuteIn(date, next.time)]]
    return hadGone ? common(way, [lunch]) : way
  })
  const last = own.at(-1)
  return last && !all.at(-1)!.isOwn ? [...between, [minuteIn(date, last.time), everything[1]]] : between
}

/** The same with what the others had excused. */
export const awayElsewhere = (
  { presses, papers }: Facts,
  { id }: Company,
  date: string,
  {
    own,
    clocked = presses.filter(it => it.organizationId !== id && it.date === date),
  }: { own: Punch[]; clocked?: { time: number }[] },
): Range[] => [
  ...presenceElsewhere(date, own, clocked),
  ...papers.filter(it => it.organizationId !== id && absences.includes(it.type)).map(inMinutes(date)),
]
