import { expect, test } from 'vitest'
import { isCalledOff, specialRefusal } from './specialDates'

test('on days gone by nobody has to have come; a day off may be entered late', () => {
  const date = (specialDate: string, isRepeat = 0, isNeedClock = 1) => ({
    specialDate,
    isRepeat,
    isNeedClock,
    isTimeInterval: Number(specialDate.includes(',')),
  })
  const [past, today, coming] = ['2026-11-04', '2026-11-05', '2026-11-09']
  const running = date('2026-11-02,2026-11-20')
  for (const [about, it, before, isRefused] of [
    ['yesterday', date(past), undefined, true],
    ['today', date(today), undefined, false],
    ['a range up to yesterday', date('2026-11-02,2026-11-04'), undefined, true],
    ['a range that goes on', running, undefined, false],
    ['yesterday and every two weeks', date(past, 1), undefined, false],
    ['that repeats no more', date(past), date(past, 1), false],
    ['a range that ends early', date('2026-11-02,2026-11-04'), running, false],
    ['one moved into the past', date(past), date(coming), true],
    ['another reason for yesterday', date(past), date(past), true],
    ['one of the past for a day to come', date(coming), date(past), false],
    ['yesterday, which was free', date(past, 0, 0), undefined, false],
    ['another free day of last month', date('2026-10-01', 0, 0), date('2026-10-02', 0, 0), false],
    ['free days of which some are paid', date('2026-09-30,2026-10-02', 0, 0), undefined, true],
  ] as const)
    expect(!!specialRefusal(it, today, before), about).toBe(isRefused)
})

test('a day is called off by whatever says it most closely', () => {
  const special = (specialDate: string, isNeedClock: number, isRepeat = 0) => ({
    ...{ id: 1, ruleId: 1, reason: '', specialDateClockTimes: [], isNeedClock, isRepeat, specialDate },
    isTimeInterval: Number(specialDate.includes(',')),
  })
  const all = [special('2026-11-02,2026-11-08', 0), special('2026-11-04', 1), special('2026-11-12', 0, 1)]
  const off = ['2026-11-03', '2026-11-04', '2026-11-12', '2026-11-19', '2026-11-26'].filter(it => isCalledOff(it, all))
  expect(off).toEqual(['2026-11-03', '2026-11-12', '2026-11-26'])
})
