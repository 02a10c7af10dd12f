import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ReportRule } from '~/model/records/reports'
import { formatDate, readMoment } from './dates'
import {
  dayOffAt,
  eveningOf,
  isJustBegun,
  ofEarlierVersion,
  type Period,
  periodAt,
  periodsIn,
  type Plan,
  plannedAt,
  replanned,
} from './reportPeriods'
import { reminderAt } from './reportReminderTime'
import { reportKinds } from './reportForms'
import { areRules, getTime, rulesOf } from './reportRules'

const rules = (
  repeatInterval: number,
  reportEndCurrent: number,
  more: Record<string, string | number> = {},
): ReportRule[] =>
  Object.entries({ repeatInterval, reportEndCurrent, reportEndTime: '10:00', ...more }).map(([code, value]) => ({
    code,
    value: String(value),
  }))
const text = (moment: number) => `${formatDate(new Date(moment))} ${new Date(moment).toTimeString().slice(0, 5)}`

beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'], now: readMoment('2027-02-01').getTime() }))
afterAll(() => void vi.useRealTimers())

test.each([
  // rules, written, period, deadline, in words
  [rules(1, 0), '2026-12-23 09:00', '2026-12-23', '2026-12-23 10:00', '今日 00:00 - 今日10:00'],
  [rules(1, 0), '2026-12-23 22:00', '2026-12-23', '2026-12-23 10:00', '今日 00:00 - 今日10:00'],
  [rules(1, 1), '2026-12-23 09:59', '2026-12-22', '2026-12-23 10:00', '今日 10:00 - 明日10:00'],
  [rules(1, 1), '2026-12-23 10:00', '2026-12-23', '2026-12-24 10:00', '今日 10:00 - 明日10:00'],
  [
    rules(1, 1, { reportEndTime: '23:59' }),
    '2026-12-23 17:00',
    '2026-12-23',
    '2026-12-24 23:59',
    '今日 23:59 - 明日23:59',
  ],
  [
    rules(2, 0, { reportEndWeek: 5 }),
    '2027-01-03 20:00',
    '2026-12-28至2027-01-01',
    '2027-01-01 10:00',
    '周一00:00 - 每周五 10:00',
  ],
  [
    rules(2, 0, { reportEndWeek: 0 }),
    '2026-12-21 00:00',
    '2026-12-21至2026-12-27',
    '2026-12-27 10:00',
    '周一00:00 - 每周日 10:00',
  ],
  [
    rules(2, 1, { reportEndWeek: 0 }),
    '2026-12-23 12:00',
    '2026-12-20至2026-12-27',
    '2026-12-27 10:00',
    '周日 10:00 - 下周日 10:00',
  ],
  [
    rules(3, 0, { reportEndDay: 31 }),
    '2026-02-03 12:00',
    '2026-02',
    '2026-02-28 10:00',
    '每月31日 10:00 - 每月31日 10:00',
  ],
  [
    rules(3, 1, { reportEndDay: 31 }),
    '2026-03-01 12:00',
    '2026-02-28至2026-03-31',
    '2026-03-31 10:00',
    '每月31日 10:00 - 下月31日 10:00',
  ],
  [rulesOf(reportKinds[2]), '2026-12-31 23:59', '2026-12', '2027-01-01 00:00', '每月1日 00:00 - 下月1日 00:00'],
])('a report counts for its period (%#)', (given, written, period, deadline, words) => {
  const found = periodAt(given, readMoment(written).getTime())
  expect([found.text, text(found.deadline), getTime(given)]).toEqual([period, deadline, words])
  expect(periodAt(given, found.to - 1).text).toBe(period)
  expect(periodAt(given, found.to).from).toBe(found.to)
  // Pages ask for one period by the first day in its name.
  const day = period.slice(0, 10).padEnd(10, '-01')
  expect(periodsIn([{ rules: given }], () => undefined, { from: day, to: day }).map(it => it.text)).toContain(period)
})

const at = (moment: string) => readMoment(moment).getTime()
// Thursday and Friday are a festival, Saturday is worked for it.
const calendar = (date: string) =>
  date === '2026-12-26'
    ? { exactDate: date, isHoliday: 0 }
    : ['2026-12-24', '2026-12-25'].includes(date)
      ? { exactDate: date, isHoliday: 1 }
      : undefined
test.each([
  { every: 'month', cycle: 3, now: '2026-12-01 09:00', isNew: true },
  { every: 'month', cycle: 3, now: '2026-12-02 09:00', isNew: false },
  // Saturday and Sunday go before.
  { every: 'month', cycle: 3, now: '2026-08-03 18:00', isNew: true },
  { every: 'week', cycle: 2, now: '2026-12-21 09:00', isNew: true },
  { every: 'week', cycle: 2, now: '2026-12-22 09:00', isNew: false },
  { every: 'day', cycle: 1, now: '2026-12-22 09:00', isNew: false },
])('on $now people write of the last $every: $isNew', ({ cycle, now, isNew }) => {
  expect(isJustBegun(periodAt(rules(cycle, 0, { reportEndDay: 1 }), at(now)), at(now), calendar)).toBe(isNew)
})
const skips = { skipWeekend: 1, skipFestivalAndHoliday: 1 }

test.each([
  // rules, written, period, its end, deadline
  [rules(1, 0, skips), '2026-12-25 12:00', '2026-12-23', '2026-12-26 00:00', '2026-12-23 10:00'],
  [rules(1, 0, skips), '2026-12-27 12:00', '2026-12-26', '2026-12-28 00:00', '2026-12-26 10:00'],
  [rules(1, 1, skips), '2026-12-25 12:00', '2026-12-23', '2026-12-26 10:00', '2026-12-26 10:00'],
  [
    rules(1, 1, { ...skips, reportEndTime: '18:00' }),
    '2026-12-25 12:00',
    '2026-12-23',
    '2026-12-26 00:00',
    '2026-12-26 18:00',
  ],
])('days off belong to the working day before them (%#)', (given, written, period, to, deadline) => {
  const found = plannedAt([{ rules: given }], at(written), calendar)
  expect([found.text, text(found.to), text(found.deadline)]).toEqual([period, to, deadline])
})

test.each([
  // rules, within, reminder time, reminded
  [rules(1, 1), '2026-12-22 12:00', '09:00', '2026-12-23 09:00'],
  [rules(1, 1), '2026-12-22 12:00', '10:00', '2026-12-23 09:00'],
  [rules(1, 1), '2026-12-22 12:00', '18:00', '2026-12-22 18:00'],
  [rules(1, 0), '2026-12-23 08:00', '17:00', '2026-12-23 09:00'],
  [rules(2, 0, { reportEndWeek: 5 }), '2026-12-23 08:00', '10:00', '2026-12-25 09:00'],
  [rules(1, 1, skips), '2026-12-23 12:00', '18:00', '2026-12-23 18:00'],
])('a reminder comes before its deadline, on a working day (%#)', (given, within, reminderTime, reminded) => {
  const asked = [...given, ...rules(0, 0, { reminderWrite: 1, reminderTime }).slice(3)]
  expect(text(reminderAt(asked, plannedAt([{ rules: asked }], at(within), calendar), calendar)!)).toBe(reminded)
})

test.each([
  // before, after, changed, periods around it
  [rules(1, 0), rules(1, 1), '2026-12-23 15:00', ['2026-12-21', '2026-12-22', '2026-12-23', '2026-12-24']],
  [rules(1, 0), rules(1, 1), '2026-12-23 09:00', ['2026-12-21', '2026-12-22', '2026-12-23', '2026-12-24']],
  [rules(1, 1), rules(1, 0), '2026-12-23 15:00', ['2026-12-21', '2026-12-22', '2026-12-23', '2026-12-24']],
  [rules(1, 1), rules(1, 0), '2026-12-23 09:00', ['2026-12-21', '2026-12-22', '2026-12-23', '2026-12-24']],
  // Early on Monday: the weekend before it is spared from now on.
  [
    rules(1, 1),
    rules(1, 1, { reportEndTime: '18:00', skipWeekend: 1 }),
    '2026-12-21 08:00',
    ['2026-12-21', '2026-12-22', '2026-12-23', '2026-12-24'],
  ],
  [
    rules(1, 0),
    rules(2, 0, { reportEndWeek: 5 }),
    '2026-12-23 09:00',
    ['2026-12-21', '2026-12-22', '2026-12-21至2026-12-25'],
  ],
  [
    rules(2, 0, { reportEndWeek: 5 }),
    rules(1, 0),
    '2026-12-23 09:00',
    ['2026-12-21至2026-12-25', '2026-12-23', '2026-12-24'],
  ],
])('new rules leave closed periods alone (%#)', (before, after, changed, names) => {
  const plans = replanned([{ rules: before }], after, at(changed), () => undefined)
  const found = periodsIn(plans, () => undefined, { from: '2026-12-21', to: '2026-12-24' }).reverse()
  expect(found.map(it => it.text)).toEqual(names)
  for (const [index, { to }] of found.slice(0, -1).entries()) expect(to).toBe(found[index + 1].from)
})

test('a change taken back on the same day leaves no trace; an earlier deadline spares the day that was due', () => {
  const weekly = rules(2, 0, { reportEndWeek: 5 })
  const daily = replanned([{ rules: weekly }], rules(1, 0), at('2026-12-23 09:00'), () => undefined)
  const back = replanned(daily, weekly, at('2026-12-23 09:05'), () => undefined)
  const names = (plans: typeof back) =>
    periodsIn(plans, () => undefined, { from: '2026-12-14', to: '2026-12-31' }).map(it => [it.text, it.from, it.to])
  expect(names(back)).toEqual(names([{ rules: weekly }]))

  const earlier = replanned(
    [{ rules: rules(1, 1) }],
    rules(1, 1, { reportEndTime: '08:00' }),
    at('2026-12-23 11:00'),
    () => undefined,
  )
  const { deadline, to } = plannedAt(earlier, at('2026-12-23 09:00'), () => undefined)
  expect([deadline, to].map(text)).toEqual(['2026-12-23 10:00', '2026-12-23 10:00'])
})

const times = ['00:00', '9:00', '12:00', '12:01', '18:00', '23:59']
const allRules = times.flatMap(reportEndTime => [
  ...[0, 1].flatMap(isNext => [rules(1, isNext, { reportEndTime }), rules(1, isNext, { reportEndTime, ...skips })]),
  ...[0, 1].flatMap(isNext => [0, 1, 5].map(reportEndWeek => rules(2, isNext, { reportEndTime, reportEndWeek }))),
  ...[0, 1].flatMap(isNext => [1, 15, 31].map(reportEndDay => rules(3, isNext, { reportEndTime, reportEndDay }))),
])
const days = Array.from({ length: 14 }, (_, day) => formatDate(new Date(at('2026-12-19') + day * 86_400_000)))
const said = (given: ReportRule[]) => given.map(({ code, value }) => `${code} ${value}`).join()
const inTurn = (plans: Plan[], from = '2026-12-01') => periodsIn(plans, calendar, { from, to: '2027-01-15' }).reverse()

test('by all rules, what is written at 18:00 is for the same day', () => {
  for (const given of allRules.filter(areRules))
    for (const day of days) {
      const evening = eveningOf(day)
      const { text, from, to } = dayOffAt([{ rules: given }], evening, calendar) ?? periodAt(given, evening)
      expect(from <= evening && evening < to && (text.length !== 10 || text === day), `${said(given)} on ${day}`).toBe(
        true,
      )
    }
})

test('whatever rules follow others, at any hour: no moment belongs to two periods, and what was due by then stays', () => {
  const changes = allRules.filter((_, index) => index % 3 === 0)
  for (const before of changes)
    for (const after of changes)
      for (const hour of [0, 8, 11, 13, 19]) {
        const now = at(`2026-12-23 ${hour}:30`)
        const [stood, found] = [[{ rules: before }], replanned([{ rules: before }], after, now, calendar)].map(plans =>
          inTurn(plans),
        )
        const what = `${said(before)} > ${said(after)} at ${hour}`
        expect(
          found.slice(1).map(({ from }) => from),
          what,
        ).toEqual(found.slice(0, -1).map(({ to }) => to))
        const closed = ({ deadline, to }: Period) => Math.max(deadline, to) <= now
        expect(found.slice(0, stood.filter(closed).length), what).toEqual(stood.filter(closed))
      }
})

test.each(['2026-12-23 09:00', '2026-12-23 20:00', '2026-12-25 12:00'])(
  'what an earlier version had counted stays as it was, and from %s on evenings are for their own day',
  moment => {
    const [late, early] = [rules(1, 1, { reportEndTime: '18:00' }), rules(1, 0)]
    const old = (given: ReportRule[]) => [...given, { code: 'isFormer', value: '1' }]
    // Their rules had been changed twice, each time cutting a day short.
    const first = replanned([{ rules: old(late) }], early, at('2026-12-08 15:00'), calendar)
    const stood = replanned(first, old(late), at('2026-12-16 15:00'), calendar)
    const kept = stood.map(plan => ({ ...plan, rules: plan.rules.filter(({ code }) => code !== 'isFormer') }))
    const now = ofEarlierVersion(kept, at(moment), calendar)
    const over = ({ to }: Period) => to <= at(moment)
    const closed = inTurn(stood).filter(over)
    expect(closed.some(({ isReplaced }) => isReplaced)).toBe(true)
    expect(inTurn(now).slice(0, closed.length)).toEqual(closed)
    const running = plannedAt(stood, at(moment), calendar)
    expect(plannedAt(now, running.from, calendar).text, 'what was written for it stays there').toBe(running.text)
    expect(plannedAt(now, at('2026-12-28 17:00'), calendar).text).toBe('2026-12-28')
    expect(now.at(-1)!.rules).toEqual(late)
  },
)
