import { formatDate, readMoment } from './dates'

/** Minutes of a day, counted from 00:00 of its date: 1,800 is 06:00 of the next morning. */

export const wholeDay = 1440

export const minutesOf = (time: string) => {
  const [hours, minutes] = time.split(':').map(Number)
  return hours * 60 + (minutes || 0)
}
const wholeDays = new Map<string, number | undefined>()
/** When a day begins; undefined where the clocks are changed on it or the next one. */
const beginningOf = (date: string) => {
  // Phones travel.
  const known = new Date(wholeDays.get(date) ?? NaN)
  if (known.getHours() || known.getMinutes()) wholeDays.clear()
  if (!wholeDays.has(date)) {
    if (wholeDays.size > 2000) wholeDays.clear()
    const at = readMoment(date)
    const [first, ...next] = [0, 1, 2].map(day =>
      new Date(at.getFullYear(), at.getMonth(), at.getDate() + day).getTime(),
    )
    wholeDays.set(date, next.every((day, index) => day === first + (index + 1) * wholeDay * 60_000) ? first : undefined)
  }
  return wholeDays.get(date)
}
/** The moment of a minute of this day, in ms, and back; seconds are cut off. */
export const momentAt = (date: string, minute: number) => {
  // Asked a hundred times for each day of attendance.
  const first = beginningOf(date)
  if (first !== undefined && minute >= 0 && minute <= 2 * wholeDay) return first + minute * 60_000
  const at = readMoment(date)
  return new Date(at.getFullYear(), at.getMonth(), at.getDate(), 0, minute).getTime()
}
/** As a clock on the wall shows it, also in a night in which the clocks change. */
export const minuteIn = (date: string, moment: number) => {
  const at = new Date(moment)
  const midnight = new Date(at.getFullYear(), at.getMonth(), at.getDate())
  return (
    Math.round((midnight.getTime() - momentAt(date, 0)) / 86_400_000) * wholeDay + at.getHours() * 60 + at.getMinutes()
  )
}
export const dayAfter = (date: string, days = 1) => formatDate(new Date(momentAt(date, days * wholeDay)))

export const timeText = (minute: number) =>
  `${String(Math.floor((((minute % wholeDay) + wholeDay) % wholeDay) / 60)).padStart(2, '0')}:${String(((minute % 60) + 60) % 60).padStart(2, '0')}`

/**
 * An absence in the minutes of a date. One of more than half a day that begins or ends at midnight means the shifts that begin
 * in it, each to its end, and nothing of the night before: also where somebody fell ill at two, or took the evening back.
 */
export const absentIn = (date: string, { from, to }: { from: number; to: number }): [number, number] => {
  const [first, last] = [minuteIn(date, from), minuteIn(date, to)]
  // Some write 23:59 for midnight.
  const end = (last + 1) % wholeDay ? last : last + 1
  if (end - first <= wholeDay / 2) return [first, last]
  if (first > 0 && first % wholeDay === 0) return [last, last]
  return [first, end > 0 && end % wholeDay === 0 ? end + wholeDay : last]
}
