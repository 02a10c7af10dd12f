import { expect, test } from 'vitest'
import type { ClockShift, RuleTerms } from '~/model/records/attendance'
import { momentAt } from '../dayMinutes'
import { byPunches, fixedHours, workday } from './clockTypes'
import { heldSince, termsOn, type Version } from './termsOfDay'

const shift = (clockInTime: string): ClockShift => ({
  id: 1,
  isWorkday: 1,
  week: '1,2,3,4,5',
  clockShiftTimeIntervals: [{ id: 10, clockInTime, clockOutTime: '18:00' }] as ClockShift['clockShiftTimeIntervals'],
})
const first: RuleTerms = {
  ...{ id: 1, organizationId: 1, name: '', clockType: fixedHours, ruleCommutingParams: [], specialDates: [] },
  clockPositions: [],
  clockShifts: [shift('09:00')],
  overtimes: [
    {
      ...{ dateType: workday, calculationType: byPunches, allowOvertime: 1, isDeductRestTime: 0, isAccounting: 0 },
      ...{ deductRestTimeDurations: [], deductRestTimeIntervals: [], overtimeParams: [] },
    },
  ],
}
const place = { id: 5, name: '仓库', address: '', lat: 31, lon: 121, rangeLimit: 300 }
const unpaid = { overtimes: [{ ...first.overtimes[0], allowOvertime: 0 }] }
/** Each says something more than the one before. */
type Change = [date: string, holdsFrom: string, Partial<RuleTerms>]
const said = (...changes: Change[]) =>
  changes.reduce<Version[]>(
    (all, [date, holdsFrom, more]) => [
      ...all,
      { at: momentAt(date, 600) + all.length, holdsFrom, terms: { ...all.at(-1)!.terms, ...more } },
    ],
    [{ at: 0, holdsFrom: '', terms: first }],
  )

test('what is put right for days gone by takes nothing else back with it', () => {
  const all = said(
    ['2026-11-16', '2026-11-16', { clockShifts: [shift('09:30')] }],
    ['2026-12-01', '2026-12-01', unpaid],
    ['2026-12-03', '2026-11-01', { clockPositions: [place] }],
  )
  const on = (date: string) => {
    const { clockShifts, overtimes, clockPositions } = termsOn(all, date)
    const [{ clockInTime }] = clockShifts[0].clockShiftTimeIntervals!
    return [clockInTime, overtimes[0].allowOvertime, clockPositions.length]
  }
  expect(['2026-10-31', '2026-11-10', '2026-11-20', '2026-12-02'].map(on)).toEqual([
    ['09:00', 1, 0],
    ['09:00', 1, 1],
    ['09:30', 1, 1],
    ['09:30', 0, 1],
  ])
})

test('nobody loses the overtime of a day that they have begun, whatever else is said with it', () => {
  const change = { clockShifts: [shift('09:30')], ...unpaid }
  const on = (holdsFrom: string) =>
    ['2026-11-16', '2026-11-17', '2026-11-18'].map(date => {
      const { clockShifts, overtimes } = termsOn(said(['2026-11-17', holdsFrom, change]), date)
      return `${clockShifts[0].clockShiftTimeIntervals![0].clockInTime} ${overtimes[0].allowOvertime}`
    })
  expect(on('2026-11-17')).toEqual(['09:00 1', '09:30 1', '09:30 0'])
  expect(on('2026-11-16'), 'put right since the day before').toEqual(['09:30 0', '09:30 0', '09:30 0'])
  const slip = said(['2026-11-16', '2026-11-16', unpaid], ['2026-11-17', '2026-11-17', { overtimes: first.overtimes }])
  const paidOn = ['2026-11-16', '2026-11-17'].map(date => termsOn(slip, date).overtimes[0].allowOvertime)
  expect(paidOn, 'switched off by mistake until the next morning').toEqual([1, 1])
})

test('a slip is put right since it was made, not before', () => {
  const winter: Change = ['2026-11-16', '2026-11-16', { clockShifts: [shift('19:30')] }]
  const right = { clockShifts: [shift('09:30')] }
  const since = (...changes: Change[]) => {
    const all = said(...changes)
    return heldSince(all, all.at(-1)!)
  }
  expect(since(winter, ['2026-11-17', '2026-11-17', unpaid], ['2026-11-18', '2026-11-18', right])).toBe('2026-11-16')
  expect(since(winter, ['2026-11-16', '2026-11-16', right]), 'on the same day').toBeUndefined()
  expect(since(['2026-11-16', '2026-11-16', unpaid], ['2026-11-18', '2026-11-18', right])).toBeUndefined()
  const dayOff = (specialDate: string) => ({
    specialDates: [{ ...{ id: 7, isNeedClock: 0, isTimeInterval: 0, isRepeat: 0, reason: '' }, specialDate }] as never,
  })
  expect(
    since(['2026-11-16', '2026-11-16', dayOff('2026-11-16')], ['2026-11-18', '2026-11-18', dayOff('2026-11-12')]),
    'a day off is put right for its own day, whenever it was mistyped',
  ).toBeUndefined()
})
