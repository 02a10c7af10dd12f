import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as days from '../dates'
import { checkCurrentTimeStatus } from './currentTimeStatus'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
const at = (time: string) => vi.setSystemTime(days.readMoment(time))

const shift = (inStart: string, inEnd: string, outStart: string, outEnd: string, next = [0, 0, 0, 0]) => ({
  clockInLimitStart: inStart,
  clockInLimitEnd: inEnd,
  clockOutLimitStart: outStart,
  clockOutLimitEnd: outEnd,
  clockInLimitStartNextDay: next[0],
  clockInLimitEndNextDay: next[1],
  clockOutLimitStartNextDay: next[2],
  clockOutLimitEndNextDay: next[3],
})
const day = shift('8:00', '09:00', '17:00', '18:00')
const night = shift('21:00', '01:00', '05:00', '07:00', [0, 1, 1, 1])

test.each([
  ['07:30', day, 3, 4],
  ['08:30', day, 1, 1],
  ['12:00', day, 3, 3],
  ['17:30', day, 2, 2],
  ['19:00', day, 3, 5],
  ['23:30', night, 1, 1],
  ['00:30', night, 1, 1],
  ['06:00', night, 2, 2],
])('at %s the clock window is right', (time, interval, plain, flagged) => {
  at(`2024-03-01 ${time}:00`)
  expect([checkCurrentTimeStatus(interval), checkCurrentTimeStatus(interval, true)]).toEqual([plain, flagged])
})
