import { expect, test } from 'vitest'
import type { AbnormalDay } from './openForm'
import { absenceOf, repairOf } from './missedPunch'

const day: AbnormalDay = {
  standardDate: '2026-06-16',
  standardClockInTime: '09:00',
  standardClockOutTime: '18:00',
  clockInTime: '2026-06-16 09:42:31',
  clockOutTime: '2026-06-16 17:10:00',
}
const [late, early, missing, outside] = [2, 3, 4, 6]

test('a re-clock starts from the punch that was wrong, else from the side that was asked for', () => {
  for (const [result, side, more, says, type, time] of [
    [late, '0', {}, '上班补卡(迟到 09:42)', '1', '09:00'],
    [early, '1', {}, '下班补卡(早退 17:10)', '0', '18:00'],
    [missing, '1', {}, '上班补卡(09:00)', '1', '09:00'],
    [missing, '0', {}, '下班补卡(18:00)', '0', '18:00'],
    [missing, undefined, { curClockInTime: '08:55' }, '下班补卡(18:00)', '0', '18:00'],
    [outside, undefined, {}, '上班补卡(09:00)', '1', '09:00'],
  ] as const)
    expect(repairOf({ ...day, ...more, detail: [{ result }] }, side)).toEqual({
      says,
      until: type === '1' ? '2026-06-16 23:59:59' : '2026-06-17 05:59:59',
      values: { repairType: type, clockAgainDate: `2026-06-16 ${time}:00` },
    })
  const night = { ...day, standardClockInTime: '22:00', standardClockOutTime: '06:00', detail: [{ result: missing }] }
  expect([1, 0].map(side => repairOf(night, side).values.clockAgainDate)).toEqual([
    '2026-06-16 22:00:00',
    '2026-06-17 06:00:00',
  ])
  expect(repairOf(night, 0).until).toBe('2026-06-17 17:59:59')
  const free = { ...day, standardClockInTime: '05:00', standardClockOutTime: '04:59', detail: [{ result: missing }] }
  expect(repairOf(free, 1)).toMatchObject({ says: '上班补卡', values: { clockAgainDate: undefined } })
})

test('leave for a wrong day is for the hours that somebody was missing', () => {
  const night = {
    standardClockInTime: '22:00',
    standardClockOutTime: '06:00',
    clockInTime: '2026-06-17 00:30:10',
    clockOutTime: '2026-06-17 04:00:40',
  }
  for (const [result, more, startDate, to] of [
    [late, {}, '2026-06-16 09:00:00', '09:42'],
    [early, {}, '2026-06-16 17:10:00', '18:00'],
    [missing, {}, '2026-06-16 09:00:00', '18:00'],
    [late, night, '2026-06-16 22:00:00', '00:30'],
    [early, night, '2026-06-17 04:00:00', '06:00'],
  ] as const)
    expect(absenceOf({ ...day, ...more, detail: [{ result }] })).toEqual({ startDate, to })
})
