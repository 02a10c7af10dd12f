import { afterEach, expect, test, vi } from 'vitest'
import { officeTime } from './officeTime'

afterEach(() => void vi.useRealTimers())

test.each([
  ['a day fast', '2026-12-03T18:05:00+08:00'],
  ['two days slow', '2026-11-30T18:05:00+08:00'],
  ['right', '2026-12-02T18:05:00+08:00'],
])('a phone whose clock is %s shows the office\'s time', (_, phone) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(phone) })
  const office = new Date('2026-12-02T18:05:00+08:00').getTime()
  // Tokyo's office, told to a phone anywhere.
  officeTime.hear(`${office} 540`, Date.now() - 200, Date.now() + 200)
  expect(Math.abs(officeTime.moment() - office)).toBeLessThanOrEqual(200)
  const shown = new Date(officeTime.now() + 200)
  expect([officeTime.today(), shown.getHours(), shown.getMinutes()]).toEqual(['2026-12-02', 19, 5])
})
