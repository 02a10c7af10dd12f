import type { CalendarDay, Duty } from '~/model/records/attendance'
import { freeHours } from './clockTypes'
import { officeClock, readMoment } from '../dates'
import { minuteIn, wholeDay } from '../dayMinutes'
import { lengthOf, overlap, type Range } from './minuteRanges'
import { isWork } from './requiredWork'

/** How long applications last. */

/** Between what the office's clock shows; a night in which it is changed has an hour more or less. */
const lasts = (from: number, to: number) => officeClock.momentOf(to) - officeClock.momentOf(from)
/** Trips, outings, overtime and cars count every hour. */
export const plainHours = (from: number, to: number) => Math.round(lasts(from, to) / 36_000) / 100

/** Where no set hours say how long a day is. */
const usualDay = 480
/** By the calendar alone. */
export const isWorkday = (date: string, festival: CalendarDay | undefined) =>
  festival ? !festival.isHoliday : ![0, 6].includes(readMoment(date).getDay())

interface Time {
  from: number
  to: number
}
/**
 * What a leave takes of a day, in minutes, and how many that day has. This is how payroll, statistics and limits count
 * it: without set hours at most a day's work, together with those that begin earlier on it; and where nobody has told
 * whether the day is worked, the calendar does.
 */
export const leaveOn = (
  date: string,
  duty: Duty | undefined,
  { isWorkday, leaves, ...own }: Time & { isWorkday: boolean; leaves: Time[] },
) => {
  const told = duty?.isOpen || duty?.isUntold ? undefined : duty
  if (told ? !isWork(told) : !isWorkday) return { taken: 0, length: usualDay }
  const set = told?.workDuration === undefined ? told?.spans.map((span): Range => [span.in, span.out]) : undefined
  const length = set ? lengthOf(set) : Math.max(0, told?.workDuration ?? 0) || usualDay
  const takenBy = ({ from, to }: Time) => lengthOf(set ?? [[0, wholeDay]], [minuteIn(date, from), minuteIn(date, to)])
  const before = leaves.reduce((sum, leave) => (leave.from < own.from ? sum + takenBy(leave) : sum), 0)
  return { taken: Math.min(Math.max(0, length - before), takenBy(own)), length }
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
