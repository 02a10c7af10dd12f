import { expect, test } from 'vitest'
import { specialRefusal } from './specialDates'

test('special dates that are over neither come nor change', () => {
  const date = (specialDate: string, isRepeat = 0) => ({
    specialDate,
    isRepeat,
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
  ] as const)
    expect(!!specialRefusal(it, today, before), about).toBe(isRefused)
})
