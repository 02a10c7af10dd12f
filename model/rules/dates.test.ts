import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as days from './dates'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
const at = (time: string) => vi.setSystemTime(days.readMoment(time))

test('ranges of days', () => {
  at('2024-03-31 10:00:00')
  expect(days.calculateDateRange(2)).toEqual({ startDate: '2024-03-02 00:00:00', endDate: '2024-03-31 23:59:59' })
  expect(days.calculateDateRange1(2)).toMatchObject({ startDate: '2024-03-02 00:00:00' })
  expect(days.calculateTime(1)).toEqual({ startDate: '2024-03-25 00:00:00', endDate: '2024-03-31 23:59:59' })
  at('2024-02-05 00:10:00')
  expect(days.calculateTime(1)).toEqual({ startDate: '2024-01-29 00:00:00', endDate: '2024-02-04 23:59:59' })
  expect(days.calculateTime(3)).toEqual({ startDate: '2023-10-01 00:00:00', endDate: '2023-12-31 23:59:59' })
  expect(days.getMonthStartAndEndDates('2024-2').endDate).toBe('2024-02-29 23:59:59')
})

test('a day alone is a local day, and unpadded texts are read', () => {
  expect(days.readMoment('2024-5-01 00:00:00').getTime()).toBe(days.readMoment('2024-05-01').getTime())
  expect(days.dayOf('2024-05-01')).toBe('2024-05-01')
  // West of Greenwich the wheels would else end with the month before.
  expect(days.readMoment('2024-05')).toEqual(days.readMoment('2024-05-01'))
  expect(days.timestampToDateTimeString(1_700_000_000)).toBe(days.timestampToDateTimeString(1_700_000_000_123))
})
