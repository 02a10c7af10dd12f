import type { CalendarDay, Duty } from '~/model/records/attendance'
import { freeHours } from './clockTypes'
import { dayOf, officeClock, readMoment } from '../dates'
import { absentIn, dayAfter, minuteIn, momentAt, wholeDay } from '../dayMinutes'
import { lengthOf, minus, overlap, type Range } from './minuteRanges'
import { afterNight, isWork } from './requiredWork'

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
export const usualDay = lengthOf(usualHours)
const [morning, noon] = [360, 720]
/** By the calendar alone. */
export const isWorkday = (date: string, festival: CalendarDay | undefined) =>
  festival ? !festival.isHoliday : ![0, 6].includes(readMoment(date).getDay())

export interface Time {
  from: number
  to: number
  /** When the leave began of which this is a part: reports ask for one. */
  since?: number
}
/** When a leave holds. One of whole days is their work: what lies before and after it is theirs. */
export const timeOff = ({ from, to }: Time, duties: Duty[]): Time => {
  if (to - from <= 12 * 3_600_000) return { from, to }
  const hoursOn = (date: string): Range | undefined => {
    const duty = duties.find(it => it.date === date)
    if (!duty) return
    // Who needn't clock has the usual ones off, whatever their rule asks of the others.
    if (duty.isUntold) return [usualHours[0][0], usualHours[1][1]]
    // Free hours may lie anywhere between six and midnight.
    return duty.workDuration === undefined ? [duty.spans[0].in, duty.spans.at(-1)!.out] : [morning, wholeDay]
  }
  const [first, last] = [dayOf(from), dayOf(to - 1)]
  const begins = hoursOn(first)?.[0] ?? usualHours[0][0]
  const rests = (hoursOn(dayAfter(first, -1))?.[1] ?? 0) + afterNight - wholeDay
  return {
    from: minuteIn(first, from) ? from : momentAt(first, Math.max(begins, rests)),
    to: Math.min(to, momentAt(last, hoursOn(last)?.[1] ?? wholeDay)),
  }
}
/** Minutes that a leave takes of a day, and those that it has. */
export interface OfDay {
  taken: number
  length: number
}
/** An absence in the minutes of a day, up to where its work begins or ends by now. */
export const absentOn = ({ date, moved = [] }: Pick<Duty, 'date' | 'moved'>, absence: Time): Range => {
  const [from, to] = absentIn(date, absence)
  const { since = absence.from } = absence
  const taken = moved.filter(([start, end, of = since]) => of === since && start <= to && from <= end)
  return [Math.min(from, ...taken.map(([start]) => start)), Math.max(to, ...taken.map(([, end]) => end))]
}
const takenOfOwnHours = (date: string, { from, to }: Time, isGiven: boolean) => {
  const [first, last] = [minuteIn(date, from), minuteIn(date, to)]
  const usual = lengthOf(usualHours, [first, last])
  const isWithin = first >= 0 && last <= wholeDay
  // Who begins earlier or later than others takes these hours off: eight of them are a day, with a rest or without.
  const isWhole = isWithin ? morning <= first && first < noon && last - first >= usualDay : usual + 60 >= usualDay
  if (isWhole && !isGiven) return usualDay
  // An evening off is one for whoever works then, but not where a leave of days merely begins with it.
  return usual || (isWithin ? last - first : 0)
}
/** What all leave together takes of free hours; for an earlier version only the usual ones were a day. */
export const takenOfFree = (date: string, length: number, all: Time[], { isGiven = false } = {}) => {
  const away = all.reduce((sum, it) => sum + takenOfOwnHours(date, it, isGiven), 0)
  return away < usualDay ? Math.min(length, away) : length
}
/**
 * What a leave takes of a day, in minutes, and how many that day has: statistics, payroll, limits and the form of who has
 * no rule count it by this. Where nobody has told whether the day is worked, the calendar does. Of free hours each leave
 * takes what those `before` it have left.
 */
export const leaveOn = (
  date: string,
  duty: Duty | undefined,
  { isWorkday, before = [], isGiven, ...leave }: Time & { isWorkday: boolean; before?: Time[]; isGiven?: boolean },
): OfDay => {
  const told = duty?.isUntold ? undefined : duty
  if (told ? !isWork(told) : !isWorkday) return { taken: 0, length: usualDay }
  if (told?.workDuration === undefined) {
    const spans = told?.spans.map((span): Range => [span.in, span.out])
    const set = spans ? minus(spans, told!.rest) : usualHours
    return { taken: lengthOf(set, absentOn(told ?? { date }, leave)), length: lengthOf(set) }
  }
  const length = Math.max(0, told.workDuration) || usualDay
  const takenBy = (all: Time[]) => takenOfFree(date, length, all, { isGiven })
  return { taken: takenBy([...before, leave]) - takenBy(before), length }
}

/** As earlier versions counted it, with the breaks: people were paid by that. */
export const leaveThen = (
  date: string,
  duty: Duty | undefined,
  { isWorkday, leaves, ...own }: Time & { isWorkday: boolean; leaves: Time[] },
): OfDay => {
  const told = duty?.isOpen || duty?.isUntold ? undefined : duty
  if (told ? !isWork(told) : !isWorkday) return { taken: 0, length: 480 }
  const set = told?.workDuration === undefined ? told?.spans.map((span): Range => [span.in, span.out]) : undefined
  const length = set ? lengthOf(set) : Math.max(0, told?.workDuration ?? 0) || 480
  const takenBy = ({ from, to }: Time) => lengthOf(set ?? [[0, wholeDay]], [minuteIn(date, from), minuteIn(date, to)])
  const before = leaves.reduce((sum, leave) => (leave.from < own.from ? sum + takenBy(leave) : sum), 0)
  return { taken: Math.min(Math.max(0, length - before), takenBy(own)), length }
}

/** Hours of a leave on its form: what the days ask between its ends, breaks included. */
export const workBetween = (from: number, to: number, duties: Duty[]) => {
  if (duties.some(({ workDuration }) => workDuration !== undefined)) return Math.round(lasts(from, to) / 360_000) / 10
  const minutes = duties.reduce(
    (sum, { date, spans }) =>
      sum + spans.reduce((all, span) => all + overlap([span.in, span.out], absentIn(date, { from, to })), 0),
    0,
  )
  return Math.round(minutes / 6) / 10
}
/** The same by somebody's rule: free hours count on days off, too. */
export const leaveBetween = (from: number, to: number, duties: Duty[], clockType: number | undefined) =>
  !duties.length && Number(clockType) === freeHours ? plainHours(from, to) : workBetween(from, to, duties)
