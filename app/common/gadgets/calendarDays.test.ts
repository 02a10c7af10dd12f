import { expect, it } from 'vitest'
import { monthFrom, monthOf, weekFrom, weekOf } from './calendarDays'

it.each([
  ['2021-02-17', 0, 28, 4],
  ['2023-10-31', 6, 31, 6],
  ['2024-02-29', 3, 29, 5],
  ['2026-12-23', 1, 31, 5],
])('lays the month of %s under Monday first', (day, before, length, rows) => {
  const days = monthOf(day)
  expect(days.filter(it => !it)).toHaveLength(before)
  expect(days.slice(before)).toEqual(
    Array.from({ length }, (_, at) => `${day.slice(0, 8)}${String(at + 1).padStart(2, '0')}`),
  )
  expect(Math.ceil(days.length / 7)).toBe(rows)
})

it('knows weeks that reach into another month or year', () => {
  expect(weekOf('2024-02-02')).toEqual([
    '2024-01-29',
    '2024-01-30',
    '2024-01-31',
    '2024-02-01',
    '2024-02-02',
    '2024-02-03',
    '2024-02-04',
  ])
  expect(weekOf('2027-01-03')).toEqual(weekOf('2026-12-28'))
  expect(weekFrom('2026-12-30', 1)).toBe('2027-01-06')
  expect(weekFrom('2024-03-05', -1)).toBe('2024-02-27')
})

it('steps from month to month without skipping a short one', () => {
  expect(monthFrom('2024-01-31', 1)).toBe('2024-02-01')
  expect(monthFrom('2024-01-31', -1)).toBe('2023-12-01')
})
