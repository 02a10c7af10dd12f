import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ReportRule } from '~/model/records/reports'
import { formatDate, readMoment } from './days'
import { getTime, isSkipped, periodAt, periodsIn, reminderAt, reportKinds, rulesOf } from './reports'

const rules = (repeatInterval: number, reportEndCurrent: number, more: Record<string, string | number> = {}): ReportRule[] =>
  Object.entries({ repeatInterval, reportEndCurrent, reportEndTime: '10:00', ...more }).map(([code, value]) => ({ code, value: String(value) }))
const text = (moment: number) => `${formatDate(new Date(moment))} ${new Date(moment).toTimeString().slice(0, 5)}`

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'], now: readMoment('2027-02-01').getTime() }))
afterAll(() => void vi.useRealTimers())

test.each([
  // rules, written, period, deadline, in words
  [rules(1, 0), '2026-12-23 09:00', '2026-12-23', '2026-12-23 10:00', '今日 00:00 - 今日10:00'],
  [rules(1, 0), '2026-12-23 22:00', '2026-12-23', '2026-12-23 10:00', '今日 00:00 - 今日10:00'],
  [rules(1, 1), '2026-12-23 09:59', '2026-12-22', '2026-12-23 10:00', '今日 10:00 - 明日10:00'],
  [rules(1, 1), '2026-12-23 10:00', '2026-12-23', '2026-12-24 10:00', '今日 10:00 - 明日10:00'],
  [rules(2, 0, { reportEndWeek: 5 }), '2027-01-03 20:00', '2026-12-28至2027-01-01', '2027-01-01 10:00', '周一00:00 - 每周五 10:00'],
  [rules(2, 0, { reportEndWeek: 0 }), '2026-12-21 00:00', '2026-12-21至2026-12-27', '2026-12-27 10:00', '周一00:00 - 每周日 10:00'],
  [rules(2, 1, { reportEndWeek: 0 }), '2026-12-23 12:00', '2026-12-20至2026-12-27', '2026-12-27 10:00', '周日 10:00 - 下周日 10:00'],
  [rules(3, 0, { reportEndDay: 31 }), '2026-02-03 12:00', '2026-02', '2026-02-28 10:00', '每月31日 10:00 - 每月31日 10:00'],
  [rules(3, 1, { reportEndDay: 31 }), '2026-03-01 12:00', '2026-02-28至2026-03-31', '2026-03-31 10:00', '每月31日 10:00 - 下月31日 10:00'],
  [rulesOf(reportKinds[2]), '2026-12-31 23:59', '2026-12', '2027-01-01 00:00', '每月1日 00:00 - 下月1日 00:00'],
])('a report counts for its period (%#)', (given, written, period, deadline, words) => {
  const found = periodAt(given, readMoment(written).getTime())
  expect([found.text, text(found.deadline), getTime(given)]).toEqual([period, deadline, words])
  expect(periodAt(given, found.to - 1).text).toBe(period)
  expect(periodAt(given, found.to).from).toBe(found.to)
  // Pages ask for one period by the first day in its name.
  const day = period.slice(0, 10).padEnd(10, '-01')
  expect(periodsIn(given.filter(({ code }) => !code.startsWith('skip')), day, day, () => undefined).map(it => it.text)).toContain(period)
})

test('days off owe nothing; reminders come before the deadline', () => {
  const daily = rulesOf(reportKinds[0])
  const calendar = (date: string) => (date === '2026-10-10' ? { exactDate: date, isHoliday: 0 } : date === '2026-10-05' ? { exactDate: date, isHoliday: 1 } : undefined)
  const skipped = ['2026-10-05', '2026-10-09', '2026-10-10', '2026-10-11'].map(date => isSkipped(daily, periodAt(daily, readMoment(date).getTime()), calendar))
  expect(skipped).toEqual([true, false, false, true])
  const at = (reminderTime: string) => text(reminderAt(rules(1, 1, { reminderWrite: 1, reminderTime }), periodAt(rules(1, 1), readMoment('2026-12-23 12:00').getTime()))!)
  expect([at('09:00'), at('10:00'), at('18:00')]).toEqual(['2026-12-24 09:00', '2026-12-23 10:00', '2026-12-23 18:00'])
  const today = periodAt(rules(1, 0), readMoment('2026-12-23').getTime())
  expect(text(reminderAt(rules(1, 0, { reminderWrite: 1, reminderTime: '17:00' }), today)!)).toBe('2026-12-23 17:00')
  expect(getTime(rules(4, 0))).toBe('')
})
