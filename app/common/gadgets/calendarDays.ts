import { formatDate, readMoment } from '~/model/rules/dates'

/** Days are texts such as 2026-12-23; weeks begin on Monday. */
const moved = (day: string, { months = 0, days = 0, date }: { months?: number; days?: number; date?: number }) => {
  const from = readMoment(day)
  return new Date(from.getFullYear(), from.getMonth() + months, (date ?? from.getDate()) + days)
}
const weekday = (date: Date) => (date.getDay() + 6) % 7

export const weekOf = (day: string) => {
  const monday = -weekday(readMoment(day))
  return Array.from({ length: 7 }, (_, at) => formatDate(moved(day, { days: monday + at })))
}

/** With empty places before the first day, so that each stands under its weekday. */
export const monthOf = (day: string) => {
  const before = weekday(moved(day, { date: 1 }))
  const length = moved(day, { months: 1, date: 0 }).getDate()
  return Array.from({ length: before + length }, (_, at) =>
    at < before ? '' : formatDate(moved(day, { days: at - before, date: 1 })),
  )
}

/** The same weekday of another week. */
export const weekFrom = (day: string, by: number) => formatDate(moved(day, { days: 7 * by }))
/** The first day of another month. */
export const monthFrom = (day: string, by: number) => formatDate(moved(day, { months: by, date: 1 }))
