/*
 * Checks which clock-in and clock-out windows a day's duty gets when a rule's limits are set in
 * the wrong order. Each row puts one interval into an office rule, asks dutyOf for Monday, and
 * compares the four window ends as one text.
 */
import { expect, test } from 'vitest'
import { calendar, interval, late, monday, office, shift, week, wide } from '~/tests/judgedDays'
import { timeText } from '../dayMinutes'
import { dutyOf } from './requiredWork'

test('a window that was set the wrong way round keeps nobody out, and is never tomorrow’s', () => {
  const { rule } = office({ shift: 'A' })
  // Rows that give no clock-out window use late, which shows up as 09:01 23:59.
  const windows = (times: [string, string], inWindow: [string, string], outWindow = late, next = {}) => {
    const [
      {
        inWindow: [from, to],
        outWindow: [first, last],
      },
    ] = dutyOf(
      monday,
      { ...rule, clockShifts: [shift(1, [interval(1, times, inWindow, outWindow, next)], { week })] },
      { calendar },
    )!.spans
    // A minus marks the day before and a plus the day after: minute -90 reads -22:30, and 1500
    // reads +01:00.
    return [from, to, first, last]
      .map(minute => `${minute < 0 ? '-' : minute >= 1440 ? '+' : ''}${timeText(minute)}`)
      .join(' ')
  }
  const day: [string, string] = ['08:00', '17:00']
  // In the first row 10:00 lies after the 08:00 clock-in but 09:30 doesn't precede it, so only the
  // start gives way to the usual 04:00. The last row carries next-day flags, so its order is kept.
  for (const [about, found, expected] of [
    ['both ends after the clock-in', windows(day, ['10:00', '09:30']), '04:00 09:30 09:01 23:59'],
    ['both before it', windows(day, ['07:00', '06:30']), '07:00 16:59 09:01 23:59'],
    ['changed places', windows(day, ['10:00', '07:00'], ['19:00', '16:30']), '07:00 10:00 16:30 19:00'],
    ['a clock-out that was to end later', windows(day, wide, ['16:30', '16:00']), '04:00 17:59 16:30 23:59'],
    ['at night from the evening on', windows(['00:30', '08:00'], ['01:30', '01:00']), '-22:30 01:00 09:01 23:59'],
    [
      'over midnight, as set',
      windows(['22:00', '06:00'], ['21:00', '01:00'], ['05:00', '08:00'], {
        clockInLimitEndNextDay: 1,
        clockOutLimitStartNextDay: 1,
        clockOutLimitEndNextDay: 1,
      }),
      '21:00 +01:00 +05:00 +08:00',
    ],
  ])
    expect(found, about).toBe(expected)
})
