import { formatDate, readMoment } from './dates'

/** Minutes of a day, counted from 00:00 of its date: 1,800 is 06:00 of the next morning. */

export const wholeDay = 1440

export const minutesOf = (time: string) => {
  const [hours, minutes] = time.split(':').map(Number)
  return hours * 60 + (minutes || 0)
}
/** The moment of a minute of this day, in ms, and back; seconds are cut off. */
export const momentAt = (date: string, minute: number) => {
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
