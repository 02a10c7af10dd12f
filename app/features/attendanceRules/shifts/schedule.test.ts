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
  const sent = schedule.unsaved()
  expect(sent).toMatchObject([{ userId: '7', days: ['2026-11-03', '2026-11-05'] }])

  // On its way it changes again.
  schedule.set(7, [['2026-11-05', { shiftId: 3, shiftName: '中班' }]])
  schedule.settle(sent)
  expect(schedule.unsaved()).toMatchObject([{ userId: '7', days: ['2026-11-05'] }])
})

test('a plan that was left unsaved goes on, but not over what others have planned since', () => {
  const [early, late] = [1, 2].map(shiftId => ({ shiftId, shiftName: `${shiftId}` }))
  const [monday, tuesday, wednesday] = ['2026-11-02', '2026-11-03', '2026-11-04']
  const open = (...planned: [date: string, shift: typeof early][]) => {
    const schedule = useSchedule()
    const days = planned.map(([shiftDate, shift]) => ({ shiftDate, ...shift }))
    schedule.load([{ userId: 7, clockShiftSchedules: days }], monday, wednesday)
    return schedule
  }
  const first = open([monday, early], [tuesday, early])
  first.set(7, [
    [monday, late],
    [tuesday, undefined],
    [wednesday, late],
  ])
  const next = open([monday, early], [tuesday, early], [wednesday, early])
  next.restore(JSON.parse(JSON.stringify(first.changes.value)))
  expect([monday, tuesday, wednesday].map(day => next.at(7, day)?.shiftId)).toEqual([2, undefined, 1])
  expect(next.unsaved()).toMatchObject([{ userId: '7', days: [monday, tuesday] }])
})

test('a day is marked as changed while another shift stands there than the office knows', () => {
  const schedule = useSchedule()
  const [monday, early] = ['2026-11-02', { shiftId: 1, shiftName: '早班' }]
  schedule.load([{ userId: 7, clockShiftSchedules: [{ shiftDate: monday, ...early }] }], monday, monday)
  const marked = [{ shiftId: 2, shiftName: '夜班' }, early].map(shift => {
    schedule.set(7, [[monday, shift]])
    return schedule.at(7, monday)?.isNew
  })
  expect(marked).toEqual([true, false])
})
