import { expect, test } from 'vitest'
import { moment, monday, type Name, office } from '~/tests/judgedDays'
import { dayAfter } from '../dayMinutes'
import { workBetween } from './leaveHours'

test('hours of leave are those that the days ask', () => {
  const hours = (name: Name, from: string, to: string) => {
    const { duty } = office({ shift: name })
    const days = Array.from({ length: 10 }, (_, at) => duty(dayAfter(monday, at - 1))).filter(it => it !== undefined)
    return workBetween(moment(monday, from), moment(monday, to), days)
  }
  expect(hours('A', '09:00', '18:00')).toBe(9)
  expect(hours('A', '14:00', '2026-11-04 10:00')).toBe(14)
  expect(hours('B', '11:00', '14:00')).toBe(2)
  expect(hours('A', '06:00', '07:00')).toBe(0)
  expect(hours('N', '2026-11-03 02:00', '2026-11-03 06:00')).toBe(4)
  expect(hours('F', '08:00', '20:30')).toBe(12.5)
})
