import { formatDate, readMoment } from '~/model/rules/dates'

/** Days are texts such as 2026-12-23; weeks begin on Monday. */
const moved = (day: string, months: number, days: number, date?: number) => {
  const from = readMoment(day)
  return new Date(from.getFullYear(), from.getMonth() + months, (date ?? from.getDate()) + days)
}
const weekday = (date: Date) => (date.getDay() + 6) % 7

export const weekOf = (day: string) => {
  const monday = -weekday(readMoment(day))
  return Array.from({ length: 7 }, (_, at) => formatDate(moved(day, 0, monday + at)))
}

/** With empty places before the first day, so that each stands under its weekday. */
export const monthOf = (day: string) => {
  const before = weekday(moved(day, 0, 0, 1))
  const length = moved(day, 1, 0, 0).getDate()
  return Array.from({ length: before + length }, (_, at) =>
    at < before ? '' : formatDate(moved(day, 0, at - before, 1)),
  )
}

/** The same weekday of another week. */
export const weekFrom = (day: string, by: number) => formatDate(moved(day, 0, 7 * by))
/** The first day of another month. */
export const monthFrom = (day: string, by: number) => formatDate(moved(day, by, 0, 1))
