/*
 * Feeds replies to `officeTime.hear` and checks the day, hour and moments that the office's clock
 * then gives, also through the date rules that go by it. The module keeps its difference, zone and
 * shown day from one test to the next, so each expectation follows a reply of its own test. The
 * last test needs a process running at +08:00.
 */
import { computed } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { plainHours } from '~/model/rules/attendance/leaveHours'
import { calculateDateRange, readMoment } from '~/model/rules/dates'
import { fromWire, toWire } from '~/model/rules/formFields'
import { officeTime } from './officeTime'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test.each([
  ['a day fast', '2026-12-03T18:05:00+08:00'],
  ['two days slow', '2026-11-30T18:05:00+08:00'],
  ['right', '2026-12-02T18:05:00+08:00'],
])("a phone whose clock is %s shows the office's time", (_, phone) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(phone) })
  const office = new Date('2026-12-02T18:05:00+08:00').getTime()
  // Tokyo's office, told to a phone anywhere.
  officeTime.hear(`${office} 540`, Date.now() - 200, Date.now() + 200)
  // The difference is clamped between `moment - received` and `moment - sent`: coming from a day
  // fast it ends 200 ms too high, then for two days slow 200 ms too low.
  expect(Math.abs(officeTime.moment() - office)).toBeLessThanOrEqual(200)
  // At 200 ms too low the clock still reads 19:04:59.8, so they are added before the minute is
  // compared.
  const shown = new Date(officeTime.now() + 200)
  expect([officeTime.today(), shown.getHours(), shown.getMinutes()]).toEqual(['2026-12-02', 19, 5])
  expect(calculateDateRange(1)).toEqual({ startDate: '2026-11-26 00:00:00', endDate: '2026-12-02 23:59:59' })
})

test('what shows the day follows it with the first reply after midnight', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const shown = computed(officeTime.today)
  const hear = (text: string) => {
    vi.setSystemTime(new Date(text))
    // Others ask for the day before a reply comes.
    officeTime.today()
    // Its own time and offset, so the difference left by the test before shrinks to zero.
    officeTime.hear(`${Date.now()} ${-new Date().getTimezoneOffset()}`, Date.now())
    return shown.value
  }
  const times = ['2026-12-30T08:00', '2026-12-31T23:59', '2027-01-01T08:00', '2027-01-01T23:59', '2027-01-02T00:00']
  expect(times.map(hear)).toEqual(times.map(text => text.slice(0, 10)))
})

test("what is picked and what is shown go by the office's clock, also after it has been changed for the winter", () => {
  // In summer, on a phone in Shanghai; the office is in New York.
  officeTime.hear(`${Date.now()} -240 America/New_York`, Date.now())
  const field = { key: 'at', label: '', kind: 'moment', sent: 'ms' } as const
  for (const [picked, moment] of [
    ['2026-07-01 22:00:00', '2026-07-01T22:00:00-04:00'],
    ['2026-12-24 22:00:00', '2026-12-24T22:00:00-05:00'],
  ]) {
    expect(toWire([field], { at: picked })).toEqual({ at: Date.parse(moment) })
    expect(fromWire([field], { at: Date.parse(moment) })).toEqual({ at: picked })
  }
  // Clocks go back that night: 22:00 at -04:00 is 02:00 UTC and 06:00 at -05:00 is 11:00 UTC, nine
  // hours where the clock shows eight.
  const night = ['2026-10-31 22:00', '2026-11-01 06:00'].map(text => readMoment(text).getTime())
  expect(plainHours(night[0], night[1])).toBe(9)
})

test('a phone that leaves the office’s time zone while the app is open goes on showing its time', () => {
  const moment = Date.parse('2026-12-02T18:05:00+08:00')
  officeTime.hear(`${Date.now()} 480 Asia/Shanghai`, Date.now())
  expect(officeTime.shown(moment)).toBe(moment)
  // New minutes make `office` look the zone up again; without the new name below, that lookup
  // would still take the phone's own offset for Shanghai's.
  vi.spyOn(Date.prototype, 'getTimezoneOffset').mockReturnValue(-540)
  const here = new Intl.DateTimeFormat().resolvedOptions()
  vi.spyOn(Intl.DateTimeFormat.prototype, 'resolvedOptions').mockReturnValue({ ...here, timeZone: 'Asia/Tokyo' })
  expect(officeTime.shown(moment)).toBe(moment - 3_600_000)
})
