import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { formatDate } from '~/model/rules/dates'
import { spans } from '~/model/rules/devices'
import type { Store } from '../../core/data/database'

type Points = Record<string, number>
interface Row {
  at: number
  count: number
  points: string
}
const hour = 3_600_000
const steps = { hour: 1, day: 2 }
/** Days are kept for ever. */
const hoursStay = 40 * 24 * hour
/** Nobody reads more at once. */
const longest = 10 * 366 * 24 * hour

const merged = (
  one: { count: number; points: Points } | undefined,
  other: { count: number; points: Points },
): { count: number; points: Points } => {
  if (!one) return other
  const count = one.count + other.count
  const points = { ...one.points }
  for (const [key, value] of Object.entries(other.points))
    points[key] = key in one.points ? (one.points[key] * one.count + value * other.count) / count : value
  return { count, points }
}
const rounded = (points: Points) =>
  Object.fromEntries(Object.entries(points).map(([key, value]) => [key, Math.round(value * 1000) / 1000]))

/** What devices have measured, by the hour and by the day: a year's chart reads twelve months out of days. */
export const openAverages = (store: Store) => {
  store.steps([
    {
      name: 'averages of devices',
      run: 'CREATE TABLE average (deviceId INTEGER NOT NULL, step INTEGER NOT NULL, at INTEGER NOT NULL, count INTEGER NOT NULL, points TEXT NOT NULL, PRIMARY KEY (deviceId, step, at)) WITHOUT ROWID',
    },
  ])
  const read = (row: Row | undefined) => row && { count: row.count, points: JSON.parse(row.points) as Points }
  const add = (deviceId: number, step: number, at: number, more: { count: number; points: Points }) => {
    const before = read(
      store
        .query<Row>('SELECT at, count, points FROM average WHERE deviceId = ? AND step = ? AND at = ?')
        .get(deviceId, step, at),
    )
    const { count, points } = merged(before, more)
    store
      .query('INSERT OR REPLACE INTO average VALUES (?, ?, ?, ?, ?)')
      .run(deviceId, step, at, count, JSON.stringify(rounded(points)))
  }

  return {
    /** Some more readings of one hour. */
    add(deviceId: number, at: number, more: { count: number; points: Points }) {
      add(deviceId, steps.hour, Math.floor(at / hour) * hour, more)
      add(deviceId, steps.day, momentAt(formatDate(new Date(at)), 0), more)
    },
    /** By device: all hours of all devices are too many to look through. */
    tidy(deviceId: number) {
      store
        .query('DELETE FROM average WHERE deviceId = ? AND step = ? AND at < ?')
        .run(deviceId, steps.hour, Date.now() - hoursStay)
    },

    /** A day by the hour, a year by the month, else by the day: a slot without readings has no figures. */
    between(deviceId: number, start: number, to: number, { type }: { type: number }) {
      const step = type === spans.day ? steps.hour : steps.day
      const last = Math.min(to, Date.now())
      const from = Math.max(start, last - (type === spans.day ? hoursStay : longest))
      const rows = store
        .query<Row>(
          'SELECT at, count, points FROM average WHERE deviceId = ? AND step = ? AND at BETWEEN ? AND ? ORDER BY at',
        )
        .all(deviceId, step, from, to)
      const nameOf = (at: number) => {
        const date = new Date(at)
        if (type === spans.day) return `${String(date.getHours()).padStart(2, '0')}:00`
        return type === spans.year ? formatDate(date).slice(0, 7) : formatDate(date).slice(5)
      }
      const slots = new Map<string, { count: number; points: Points } | undefined>()
      if (type === spans.day) for (let at = from; at <= last; at += hour) slots.set(nameOf(at), undefined)
      else
        for (let day = formatDate(new Date(from)); momentAt(day, 0) <= last; day = dayAfter(day))
          slots.set(nameOf(momentAt(day, 0)), undefined)
      for (const row of rows) slots.set(nameOf(row.at), merged(slots.get(nameOf(row.at)), read(row)!))
      return [...slots].map(([currentDate, found]) => ({
        currentDate,
        dataJSON: Object.fromEntries(
          Object.entries(rounded(found?.points ?? {})).map(([key, value]) => [
            `${key.replace(/Value$/, '')}AverageValue`,
            value,
          ]),
        ),
      }))
    },
  }
}
export type Averages = ReturnType<typeof openAverages>
