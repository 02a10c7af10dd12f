/** What `util` tells of days beyond what the app itself asks. */
import { formatDate, type Moment, officeClock, present, readMoment } from '~/model/rules/dates'

export const formatHours = (time: string) => time.replace(/^\d(?=:)/, '0$&')

export const getPreviousDay = () => {
  const today = present()
  return `${formatDate(new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1))} 23:59:59`
}
export const isTodayFirstDayOfMonth = () => present().getDate() === 1

/** More than so many days ago; -1 sets no limit. */
export const compareDates = (date: Moment, days: number) =>
  Number(days) !== -1 && officeClock.now() - readMoment(date).getTime() > Number(days) * 86_400_000

export const calculateAdjacentMonths = (date: Moment) => {
  const day = readMoment(date)
  return {
    startDate: formatDate(new Date(day.getFullYear(), day.getMonth() - 1, 1)),
    endDate: formatDate(new Date(day.getFullYear(), day.getMonth() + 1, 1)),
  }
}

/** A day that the next month lacks rolls over into the month after it. */
export const getNextMonthDay = (day: number | string) => {
  const next = present()
  next.setMonth(next.getMonth() + 1)
  next.setDate(Number(day))
  return next
}

/**
 * Mode 1: now lies between the given date and the month after next. Mode 2: the deadline for a record
 * has passed, that is the given day of the month after the record's.
 */
export const isBetweenDates = (text: string, limit: Moment, mode = 1) => {
  const now = present()
  if (mode === 1) return now >= readMoment(limit) && now < new Date(now.getFullYear(), now.getMonth() + 2, 1)
  const record = readMoment(text)
  const last = new Date(record.getFullYear(), record.getMonth() + 2, 0).getDate()
  return now >= new Date(record.getFullYear(), record.getMonth() + 1, Math.min(Number(limit), last) + 1)
}
