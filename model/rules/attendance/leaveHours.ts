import type { CalendarDay, Duty } from '~/model/records/attendance'
import { freeHours } from './clockTypes'
import { officeClock, readMoment } from '../dates'
import { minuteIn, wholeDay } from '../dayMinutes'
import { lengthOf, minus, overlap, type Range } from './minuteRanges'
import { isWork } from './requiredWork'

/** How long applications last. */

/** Between what the office's clock shows; a night in which it is changed has an hour more or less. */
const lasts = (from: number, to: number) => officeClock.momentOf(to) - officeClock.momentOf(from)
/** Trips, outings, overtime and cars count every hour. */
export const plainHours = (from: number, to: number) => Math.round(lasts(from, to) / 36_000) / 100

/** From nine to six with an hour of rest, where no set hours say when a day is worked. */
export const usualHours: Range[] = [
  [540, 720],
  [780, 1080],
]
const usualDay = lengthOf(usualHours)
/** By the calendar alone. */
export const isWorkday = (date: string, festival: CalendarDay | undefined) =>
  festival ? !festival.isHoliday : ![0, 6].includes(readMoment(date).getDay())

interface Time {
  from: number
  to: number
}
/**
 * What a leave takes of a day, in minutes, and how many that day has: statistics, payroll, limits and the form of who has
 * no rule count it by this. Where nobody has told whether the day is worked, the calendar does. Of free hours each leave
 * takes what those `before` it have left.
 */
export const leaveOn = (
  date: string,
  duty: Duty | undefined,
  { isWorkday, before = [], ...leave }: Time & { isWorkday: boolean; before?: Time[] },
) => {
  const told = duty?.isUntold ? undefined : duty
  if (told ? !isWork(told) : !isWorkday) return { taken: 0, length: usualDay }
  const minutesOf = (set: Range[], { from, to }: Time) => lengthOf(set, [minuteIn(date, from), minuteIn(date, to)])
  if (told?.workDuration === undefined) {
    const spans = told?.spans.map((span): Range => [span.in, span.out])
    const set = spans ? minus(spans, told!.rest) : usualHours
    return { taken: minutesOf(set, leave), length: lengthOf(set) }
  }
  const length = Math.max(0, told.workDuration) || usualDay
  // An evening off is one for whoever works then, but not where a leave of days merely begins with it.
  const isWithin = ({ from, to }: Time) => minuteIn(date, from) >= 0 && minuteIn(date, to) <= wholeDay
  const takenBy = (all: Time[]) => {
    const away = all.reduce(
      (sum, it) => sum + (minutesOf(usualHours, it) || (isWithin(it) ? minutesOf([[0, wholeDay]], it) : 0)),
      0,
    )
    return away < usualDay ? Math.min(length, away) : length
  }
  return { taken: takenBy([...before, leave]) - takenBy(before), length }
}

/** Hours of a leave on its form: what the days ask between its ends, breaks included. */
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
