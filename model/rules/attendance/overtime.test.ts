import { expect, test } from 'vitest'
import type { Duty, OvertimeRule } from '~/model/records/attendance'
import { calendar, type Case, monday, office, overtime } from '~/tests/judgedDays'
import { dayAfter, momentAt } from '../dayMinutes'
import { overtimeOf } from './overtime'

test('overtime belongs to the day of its shift, without its own hours, each minute once', () => {
  const saturday = '2026-11-07'
  const minutes = (kind: 1 | 2 | 3, it: Case, date: string, change: Partial<OvertimeRule>) => {
    const { duty, dayOf, applications, made } = office(it)
    const isWork = (found: Duty | undefined) => (found?.spans.length ? found : undefined)
    const around = [-1, 0, 1].map(step => {
      const near = dayAfter(date, step)
      return { duty: isWork(duty(near)), isPublic: !!calendar(near)?.isLegal }
    })
    const day = around[1].duty && dayOf(date, momentAt(date, 5000))
    const rules = [1, 2, 3].map(dateType => ({ ...overtime(dateType, kind), ...change }))
    return (
      overtimeOf(date, calendar(date)?.isLegal ? 3 : day ? 1 : 2, rules, {
        presenceOn: day => ({
          date: day,
          day: isWork(duty(day)) && dayOf(day, momentAt(day, 5000)),
          punches: made.filter(punch => punch.date === day),
        }),
        around,
        applications,
      })?.minutes ?? 0
    )
  }
  const filed = (...periods: [string, string][]) =>
    periods.map(([from, to]): [number, string, string] => [14, from, to])
  const byLength: Partial<OvertimeRule> = { overtimeParams: [{ code: 'DEDUCT_REST_TIME_TYPE', value: '2' }] }
  // Minutes by the approval, by the punches, by both.
  const table: [
    about: string,
    it: Case,
    minutes: [number, number, number],
    date?: string,
    change?: Partial<OvertimeRule>,
  ][] = [
    ['an evening', { shift: 'A', punches: ['08:55', '20:45'], leave: filed(['18:00', '20:00']) }, [120, 135, 120]],
    [
      'gone before it began',
      { shift: 'A', punches: ['08:55', '18:05'], leave: filed(['18:00', '20:00']) },
      [120, 0, 5],
    ],
    [
      'filed twice, and over the day',
      {
        shift: 'A',
        punches: ['08:55', '20:00'],
        leave: filed(['09:00', '18:00'], ['18:00', '20:00'], ['18:30', '19:30']),
      },
      [120, 90, 120],
    ],
    [
      'flexible hours, come late',
      { shift: 'E', punches: ['09:30', '20:30'], leave: filed(['18:00', '20:30']) },
      [120, 90, 120],
    ],
    [
      'flexible hours, come early',
      { shift: 'E', punches: ['08:30', '18:30'], leave: filed(['17:30', '18:30']) },
      [60, 30, 60],
    ],
    [
      'after the night',
      { shift: 'N', next: 'N', punches: ['21:50', '+07:40'], leave: filed(['+06:00', '+08:00']) },
      [120, 70, 100],
    ],
    [
      'after the night, and the next day is off',
      {
        shift: 'N',
        next: 'N',
        punches: ['21:50', '+07:40'],
        leave: [...filed(['+06:00', '+08:00']), [11, '+00:00', '+23:59']],
      },
      [120, 70, 100],
    ],
    [
      'not before the next one',
      { shift: 'N', next: 'N', punches: ['21:50', '+07:40'], leave: filed(['+06:00', '+08:00']) },
      [0, 0, 0],
      dayAfter(monday),
    ],
    ['over midnight', { shift: 'A', leave: filed(['22:00', '+02:00']) }, [240, 0, 0]],
    [
      'into a day off',
      { shift: 'A', date: '2026-11-06', leave: filed(['22:00', '+02:00']) },
      [120, 0, 0],
      '2026-11-06',
    ],
    ['on a day off', { shift: 'A', date: saturday, leave: filed(['09:00', '18:00']) }, [480, 0, 0], saturday],
    [
      'on a public holiday',
      { shift: 'A', date: '2026-10-02', leave: filed(['09:00', '18:00']) },
      [480, 0, 0],
      '2026-10-02',
    ],
    [
      'less for every full five hours',
      { shift: 'A', date: saturday, leave: filed(['09:00', '19:00']) },
      [480, 0, 0],
      saturday,
      byLength,
    ],
    [
      'before work, on a day off that was taken back at half past eight',
      { shift: 'A', leave: [...filed(['07:00', '09:00']), [11, '00:00', '08:30']] },
      [120, 0, 0],
    ],
  ]
  for (const [about, it, expected, date = monday, change = {}] of table)
    expect(
      ([1, 2, 3] as const).map(kind => minutes(kind, it, date, change)),
      about,
    ).toEqual(expected)
})
