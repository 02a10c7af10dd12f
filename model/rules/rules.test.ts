/*
 * Checks rules for day ranges, reading of moments, clock windows, query texts, the department tree
 * and map positions. Each test runs on fake timers, and `at` sets their clock to a local time, so
 * results that depend on now are fixed. Real timers return after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { checkCurrentTimeStatus } from './attendance/currentTimeStatus'
import { wgs84tobd09 } from './coordinates'
import * as days from './dates'
import { queryText } from './queryText'
import { delList, eliminate, eliminateSection, findDataById } from './departmentTree'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
const at = (time: string) => vi.setSystemTime(days.readMoment(time))

test('ranges of days', () => {
  at('2024-03-31 10:00:00')
  // Both ends count: 2 to 31 March are 30 days.
  expect(days.calculateDateRange(2)).toEqual({ startDate: '2024-03-02 00:00:00', endDate: '2024-03-31 23:59:59' })
  expect(days.calculateDateRange1(2)).toMatchObject({ startDate: '2024-03-02 00:00:00' })
  expect(days.calculateTime(1)).toEqual({ startDate: '2024-03-25 00:00:00', endDate: '2024-03-31 23:59:59' })
  at('2024-02-05 00:10:00')
  // Early on Monday 5 February the range is the week before; on Sunday 31 March it was the week
  // ending that day.
  expect(days.calculateTime(1)).toEqual({ startDate: '2024-01-29 00:00:00', endDate: '2024-02-04 23:59:59' })
  expect(days.calculateTime(3)).toEqual({ startDate: '2023-10-01 00:00:00', endDate: '2023-12-31 23:59:59' })
  expect(days.getMonthStartAndEndDates('2024-2').endDate).toBe('2024-02-29 23:59:59')
})

test('a day alone is a local day, and unpadded texts are read', () => {
  expect(days.readMoment('2024-5-01 00:00:00').getTime()).toBe(days.readMoment('2024-05-01').getTime())
  expect(days.dayOf('2024-05-01')).toBe('2024-05-01')
  // West of Greenwich the wheels would else end with the month before.
  expect(days.readMoment('2024-05')).toEqual(days.readMoment('2024-05-01'))
  // Seconds and milliseconds of the same second must give one text.
  expect(days.timestampToDateTimeString(1_700_000_000)).toBe(days.timestampToDateTimeString(1_700_000_000_123))
})

/**
 * A 1 in `next` puts that limit on the day after the shift begins.
 */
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

// Each row holds the time, the shift, and the state without and with the flag. Outside the windows
// the plain state is 3; the flag tells 4 before the first and 5 after the last, while 3 remains
// between them.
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

test('query texts', () => {
  // Keys keep their order, a list is joined by an encoded comma, null is written out and undefined
  // is dropped.
  expect(queryText({ b: 'x y&', a: [1, 2], none: null, absent: undefined })).toBe('b=x%20y%26&a=1%2C2&none=null')
})

test('walks over the organization tree', () => {
  // Id 7 is there twice, as a person of type 4 and a department of type 3: looking up 7 must find
  // the department, though the person comes first.
  const tree = [
    {
      id: 1,
      type: 3,
      name: 'A',
      children: [
        { id: 7, type: 4, name: 'a' },
        {
          id: 2,
          type: 3,
          name: 'B',
          children: [{ id: 3, type: 3, name: 'C', children: [{ id: 8, type: 4, name: 'b' }] }],
        },
      ],
    },
    { id: 7, type: 3, name: 'D' },
  ]
  expect(findDataById(tree, 7)?.name).toBe('D')
  expect(eliminateSection(tree).map(node => node.id)).toEqual([7, 8])
  // Without department 3 its person 8 goes too. The tree itself must stay whole, as the next check
  // still expects C.
  expect(eliminateSection(delList(tree, 3)).map(node => node.id)).toEqual([7])
  expect(eliminate(tree, true)).toEqual([
    {
      id: 1,
      type: 3,
      name: 'A',
      children: [{ id: 2, type: 3, name: 'B', children: [{ id: 3, type: 3, name: 'C', children: [] }] }],
    },
    { id: 7, type: 3, name: 'D' },
    { id: -1, type: 3, name: '无' },
  ])
})

test('positions become those of the clock places', () => {
  const expectAt = (from: [number, number], to: [number, number]) =>
    wgs84tobd09(...from).forEach((degrees, at) => expect(degrees).toBeCloseTo(to[at], 8))
  expectAt([116.391305, 39.907325], [116.4039190755533, 39.91506972340307])
  expectAt([104.06, 30.67], [104.06895376934077, 30.67369221119635])
  // This point lies outside China and moves only about 0.0064 degrees each way; the first one, in
  // Beijing, moves about 0.0126 east.
  expectAt([150, 30], [150.00640999932497, 30.006449999864998])
})
