import { expect, test } from 'vitest'
import { useSchedule } from './schedule'

test('a week read again brings what colleagues planned and leaves other weeks and own changes', () => {
  const schedule = useSchedule()
  const days = (...dates: string[]) => [
    { userId: 7, clockShiftSchedules: dates.map(shiftDate => ({ shiftDate, shiftId: 1, shiftName: '早班' })) },
  ]
  schedule.load(days('2026-11-02', '2026-11-03', '2026-11-04'), '2026-11-02', '2026-11-08')
  schedule.load(days('2026-11-09'), '2026-11-09', '2026-11-15')
  schedule.set(7, [
    ['2026-11-03', undefined],
    ['2026-11-05', { shiftId: 2, shiftName: '夜班' }],
  ])
  schedule.load(days('2026-11-03', '2026-11-04', '2026-11-05', '2026-11-06'), '2026-11-02', '2026-11-08')
  const shown = (date: string) => schedule.at(7, date)?.shiftName
  expect(['02', '03', '04', '05', '06', '09'].map(day => shown(`2026-11-${day}`))).toEqual([
    undefined,
    undefined,
    '早班',
    '夜班',
    '早班',
    '早班',
  ])
  expect(schedule.take()).toMatchObject([{ userId: '7', days: ['2026-11-03', '2026-11-05'] }])
})
