import type { Duty } from '~/model/records/attendance'
import { freeHours } from './clockTypes'
import { officeClock } from '../dates'
import { minuteIn } from '../dayMinutes'
import { overlap } from './minuteRanges'

/** How long applications last. */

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
/** The same by somebody's rule: free hours count on days off, too. */
export const leaveBetween = (from: number, to: number, duties: Duty[], clockType: number | undefined) =>
  !duties.length && Number(clockType) === freeHours ? plainHours(from, to) : workBetween(from, to, duties)
