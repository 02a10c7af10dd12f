import { expect, test } from 'vitest'
import { monthsAhead, planned, restOfMonth, weekFrom, weekOf } from './weeks'

test.each([
  ['2024-05-15', '2024年5月 第3周', '2024-05-13'],
  ['2024-05-19', '2024年5月 第3周', '2024-05-13'],
  ['2024-05-01', '2024年5月 第1周', '2024-04-29'],
  ['2025-12-31', '2026年1月 第1周', '2025-12-29'],
])('the week of %s is called %s', (date, title, monday) => {
  const week = weekOf(date, date)
  expect([week.title, week.days[0].date]).toEqual([title, monday])
})

test.each([
  ['2026-03-31', '2026-03-01', '2026-05-31'],
  ['2026-11-30', '2026-11-01', '2027-01-31'],
  ['2026-12-05', '2026-12-01', '2027-02-28'],
])('on %s three months can be planned', (today, from, until) => expect(planned(today)).toEqual({ from, until }))

test('the last week that shows is the first whose Sunday lies three months ahead', () => {
  const today = '2024-05-10'
  let week = weekOf(today, today)
  while (monthsAhead(week, today) < 3) week = weekFrom(week, 1, today)
  expect(week.days.map(({ date }) => date)).toEqual([
    '2024-07-29',
    '2024-07-30',
    '2024-07-31',
    '2024-08-01',
    '2024-08-02',
    '2024-08-03',
    '2024-08-04',
  ])
  expect(restOfMonth('2024-04-29')).toEqual(['2024-04-29', '2024-04-30'])
})
