import { expect, test } from 'vitest'
import type { Duty } from '~/model/records/attendance'
import { spansOf } from '~/model/rules/attendance/clockWindows'
import { shifts } from '~/tests/clocking'
import { nextDuty, nextSpan, opensAt } from './clockedDay'

const dutyOn = (date: string, { clockShiftTimeIntervals }: typeof shifts.night) =>
  ({ date, spans: spansOf(clockShiftTimeIntervals as never, 1) }) as Duty
const nights = ['2026-12-31', '2027-01-01'].map(date => dutyOn(date, shifts.night))

test.each([
  ['2026-12-31T23:40', nights, '2026-12-31 次日05:00起可打卡'],
  ['2027-01-01T00:10', nights, '2026-12-31 05:00起可打卡'],
  ['2027-01-01T00:10', nights.slice(0, 1), '2026-12-31 05:00起可打卡'],
  ['2027-01-01T12:00', nights, '2027-01-01 21:00起可打卡'],
  [
    '2027-01-01T05:00',
    [dutyOn('2026-12-31', shifts.day), dutyOn('2027-01-01', shifts.day)],
    '2027-01-01 06:00起可打卡',
  ],
])('at %s the clock tells when the next punch is due', (moment, days, text) => {
  const now = new Date(moment).getTime()
  const duty = nextDuty(days, moment.slice(0, 10), now)!
  expect(`${duty.date} ${opensAt(duty, nextSpan(duty, now)!, now)}`).toBe(text)
})
