/*
 * Checks the minute arithmetic of room bookings: texts become spans, spans become stored times and
 * back, and slots are compared, joined and greyed out. Midnight is the recurring edge, being
 * minute 1440 of one day and 0 of the next.
 */
import { expect, test } from 'vitest'
import {
  bookedOn,
  bookingTime,
  cells,
  cellsOver,
  joined,
  overlaps,
  readSpan,
  slots,
  spanOn,
  textOfSpan,
} from './meetingTimes'

const day = '2026-12-23'
const span = (text: string) => readSpan(text)!

test('a booking reaches its own half hours and no other, also up to midnight', () => {
  // Gives slot indexes: 09:30 is minute 570, so 19. Slot 22 begins at 660, where the booking ends,
  // and is not touched.
  const covered = (text: string) =>
    slots.filter(slot => overlaps(spanOn(day, bookedOn(day, span(text))), slot)).map(({ from }) => from / 30)
  expect(covered('09:30-11:00')).toEqual([19, 20, 21])
  expect(covered('23:30-24:00')).toEqual([47])
  const late = bookedOn(day, span('23:00-24:00'))
  expect(late).toEqual({ meetingStartTime: '2026-12-23 23:00:00', meetingEndTime: '2026-12-24 00:00:00' })
  expect(bookingTime(late)).toBe('12月23日 周三 23:00-24:00')
  // Seen from the 24th the booking runs from -60 to 0, and the first slot begins at 0.
  expect(overlaps(spanOn('2026-12-24', late), slots[0]), 'nothing is left of it on the next day').toBe(false)
})

test('times that no slot page offers are no times', () => {
  for (const text of ['', '09:00', '10:00-09:00', '09:00-09:00', '09:15-10:00', '23:00-24:30', '9:00-10:00'])
    expect(readSpan(text), text).toBeUndefined()
})

test('chosen half hours are one time only without a gap, in whatever order they were tapped', () => {
  expect(joined([slots[20], slots[18]])).toBeUndefined()
  expect(textOfSpan(joined([slots[20], slots[18], slots[19]])!)).toBe('09:00-10:30')
  expect(joined([])).toBeUndefined()
})

test('the bar of today turns grey with the clock', () => {
  // 08:40 is minute 520, 70 after the bar's start, so two cells are over. From 22:00 on all 30
  // count.
  const at = (time: string) => cellsOver(Number(time.slice(0, 2)) * 60 + Number(time.slice(3)))
  const expected = {
    '07:20': 0,
    '07:40': 1,
    '08:10': 1,
    '08:40': 2,
    '09:10': 3,
    '21:45': 28,
    '22:00': cells.length,
    '23:50': cells.length,
  }
  expect(Object.fromEntries(Object.keys(expected).map(time => [time, at(time)]))).toEqual(expected)
})
