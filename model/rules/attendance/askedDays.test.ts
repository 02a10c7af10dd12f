import { expect, test } from 'vitest'
import type { ClockShift, OvertimeRule, RuleTerms } from '~/model/records/attendance'
import { formatDate } from '../dates'
import { dayAfter, minutesOf, momentAt } from '../dayMinutes'
import { withUsualWindows } from './clockWindows'
import { byPunches, byShifts, fixedHours, restDay, workday } from './clockTypes'
import { clockAt } from './nextPunch'
import type { ClockPress, Company, Facts } from './facts'
import type { Version } from './termsOfDay'
import { workOut } from './workOut'

const shifts = {
  early: ['06:30-14:30'],
  late: ['14:30-22:30'],
  night: ['22:30-06:30'],
  midnight: ['00:00-08:00'],
  kitchen: ['10:00-14:00', '17:00-22:00'],
  office: ['09:00-18:00'],
  longer: ['09:00-19:30'],
  evening: ['19:00-23:00'],
  rest: [],
} satisfies Record<string, string[]>
type Shift = keyof typeof shifts
const names = Object.keys(shifts) as Shift[]
const idOf = (shift: Shift) => names.indexOf(shift) + 1
const nightWindows = {
  ...{ clockInLimitStart: '20:30', clockInLimitEnd: '23:59', clockOutLimitStart: '02:00' },
  ...{ clockOutLimitStartNextDay: 1, clockOutLimitEndNextDay: 1 },
}
/** With the windows that their editor makes. */
const intervalsOf = (shift: Shift) =>
  withUsualWindows(
    shifts[shift].map(text => {
      const [clockInTime, clockOutTime] = text.split('-')
      return { clockInTime, clockOutTime }
    }),
  ).map((it, at) => ({ ...it, ...(shift === 'night' ? nightWindows : {}), id: 10 * idOf(shift) + at }))
const termsOf = (paid: number[], more: Partial<RuleTerms> = {}): RuleTerms => ({
  ...{ id: 1, organizationId: 1, name: '', clockType: byShifts },
  ...{ ruleCommutingParams: [], clockPositions: [], specialDates: [] },
  clockShifts: names.map((name): ClockShift => ({
    id: idOf(name),
    name,
    isWorkday: Number(name !== 'rest'),
    clockShiftTimeIntervals: intervalsOf(name),
  })),
  overtimes: paid.map((dateType): OvertimeRule => ({
    ...{ dateType, calculationType: byPunches, allowOvertime: 1, isDeductRestTime: 0, isAccounting: 0 },
    ...{ deductRestTimeDurations: [], deductRestTimeIntervals: [], overtimeParams: [] },
  })),
  ...more,
})

const today = '2026-11-17'
const at = (time: string, date = today) => momentAt(date, minutesOf(time))
const pressed = (...times: number[]) =>
  times.map((time, id): ClockPress => ({
    ...{ id, time, scope: 3, organizationId: 1, clockType: byShifts },
    ...{ lat: null, lon: null, date: formatDate(new Date(time)), side: null, spanId: null },
  }))
const dates = [-1, 0, 1].map(days => dayAfter(today, days))
/** These days, as they are known at a moment. */
const known = (
  company: Pick<Company, 'versionsOf' | 'planOf'> & Partial<Company>,
  presses: ClockPress[],
  now: number,
  closures: Facts['closures'] = [],
) => {
  const companies: Company[] = [
    {
      id: 1,
      bound: [{ at: 0, holdsFrom: '', ruleId: 1, isSpared: false, departmentId: null }],
      isGone: () => false,
      given() {},
      ...company,
    },
  ]
  const calendar = Object.assign(() => undefined, { knows: () => true })
  const facts = { presses, papers: [], closures, calendar, companies }
  const found = workOut(facts, { from: dates[0], to: dayAfter(dates[2]) }, now)
  return (date: string) => found(date).get(1)!
}
/** What the phone's button does in this moment. */
const offered = (on: ReturnType<typeof known>, now: number) =>
  clockAt(
    [-1, 0].flatMap(step => on(dayAfter(formatDate(new Date(now)), step)).day ?? []),
    now,
  )

/**
 * They work these shifts, and press the clock when they come and when they go. From today on HR had planned others until it
 * was told.
 */
const live = (
  works: Shift[],
  { planned, goes = 0, isPaid = false }: { planned: { was: Shift; told: number }[]; goes?: number; isPaid?: boolean },
) => {
  const plannedOn = (date: string) => planned[dates.indexOf(date) - 1]
  // Whoever comes on a day of rest may be paid for it, and finds the clock open.
  const versions = [{ at: 0, holdsFrom: '', terms: termsOf(isPaid ? [restDay] : []) }]
  const on = (now: number) =>
    known(
      {
        versionsOf: () => versions,
        planOf(_, date) {
          const other = plannedOn(date)
          const isTold = !other || other.told <= now
          return {
            shiftId: idOf(isTold ? (works[dates.indexOf(date)] ?? 'rest') : other.was),
            was: other && isTold ? [{ shiftId: idOf(other.was), until: other.told }] : [],
            isOutside: false,
          }
        },
      },
      pressed(...times),
      now,
    )
  const times: number[] = []
  const refused = works.flatMap((shift, day) =>
    shifts[shift].flatMap((text, half, all) => {
      const [from, to] = text.split('-').map(minutesOf)
      const end = to + (to < from ? 1440 : 0) + (half === all.length - 1 ? goes : 0)
      return [from, end].flatMap(minute => {
        const now = momentAt(dates[day], minute)
        if (offered(on(now), now)) times.push(now)
        else if (now >= (plannedOn(dates[day])?.told ?? Infinity)) return `refused at ${minute}`
        return []
      })
    }),
  )
  const days = on(momentAt(today, 9 * 1440))
  return [
    ...refused,
    ...dates.flatMap(date => {
      const { day, overtime } = days(date)
      return [...(day?.detail ?? []), ...(overtime ? [overtime] : [])]
    }),
  ]
}

const sleeps = (one: Shift, next: Shift) => one !== 'night' || !/early|kitchen/.test(next)
const swapped = ['early', 'late', 'night', 'kitchen', 'rest'] as const
test('who works another shift than planned finds the clock open once HR has heard of it, and has neither faults nor overtime', () => {
  const wrong: object = {}
  for (const [hour, goes, isPaid] of [
    [7, 0, false],
    [12, 0, false],
    [23, 0, true],
    [34, 0, true],
    [34, 110, false],
  ] as const)
    for (const before of ['night', 'rest'] as const)
      for (const after of ['early', 'night', 'rest'] as const)
        for (const was of swapped)
          for (const shift of swapped) {
            if (was === shift || !sleeps(before, shift) || !sleeps(shift, after)) continue
            const found = live([before, shift, after], {
              planned: [{ was, told: momentAt(today, 60 * hour) }],
              goes,
              isPaid,
            })
            if (found.length) Object.assign(wrong, { [`${before}, ${was}: ${shift}, ${after} ${hour} ${goes}`]: found })
          }
  expect(wrong).toEqual({})
})

test('the same two days on end, each told the next morning', () => {
  const pairs = swapped.flatMap(was => swapped.flatMap(shift => (was === shift ? [] : [{ was, shift }])))
  const wrong = pairs.flatMap(one =>
    pairs.flatMap(other => {
      if (!sleeps(one.shift, other.shift)) return []
      const planned = [one, other].map(({ was }, day) => ({ was, told: momentAt(today, (34 + 24 * day) * 60) }))
      const found = live(['early', one.shift, other.shift], { planned })
      return found.length ? { one, other, found } : []
    }),
  )
  expect(wrong).toEqual([])
})

test('who has stayed until the end of a day keeps its overtime and department, whatever rule or shift it gets in the evening', () => {
  const presses = pressed(at('08:50'), at('19:35'))
  const said = (company: Parameters<typeof known>[0]) => {
    const { overtime, departmentId } = known(company, presses, at('12:00', dates[2]))(today)
    return [overtime?.minutes, departmentId]
  }
  const versions = [1, 2].map(id => [{ at: 0, holdsFrom: '', terms: termsOf([workday], { id }) }])
  const versionsOf = (id: number) => versions[id - 1]
  const plan = (shift: Shift, was?: Shift) => ({
    shiftId: idOf(shift),
    was: was ? [{ shiftId: idOf(was), until: at('20:00') }] : [],
    isOutside: false,
  })
  const bound = { at: 0, holdsFrom: '', ruleId: 1, isSpared: false, departmentId: 5 }
  const moved = { ...bound, at: at('20:00'), holdsFrom: today, ruleId: 2, departmentId: 6 }
  expect(said({ versionsOf, bound: [bound], planOf: () => plan('longer', 'office') })).toEqual([65, 5])
  expect(
    said({ versionsOf, bound: [bound, moved], planOf: ruleId => plan(ruleId === 1 ? 'office' : 'longer') }),
  ).toEqual([65, 5])
})

test('who forgot to clock out of a night begins the next one with their next press', () => {
  const company = {
    versionsOf: () => [{ at: 0, holdsFrom: '', terms: termsOf([]) }],
    planOf: () => ({ shiftId: idOf('midnight'), was: [], isOutside: false }),
  }
  const now = at('00:20')
  expect(offered(known(company, pressed(at('00:05', dates[0])), now), now)).toMatchObject({ date: today, side: 1 })
})

test('who is moved keeps the days that they have worked when their next rule is to hold for those, too', () => {
  const plan = (shift: Shift) => ({ shiftId: idOf(shift), was: [], isOutside: false })
  const nights = [dates[0], today].flatMap(date => [at('22:25', date), at('06:35', dayAfter(date))])
  const days = [dates[0], today].flatMap(date => [at('08:55', date), at('18:05', date)])
  const early = [at('06:11', dates[2]), at('14:38', dates[2])]
  for (const [about, own, moved, presses] of [
    ['nights', 'night', '2026-11-23', nights],
    ['the office, and early on the day of the move', 'office', dates[2], [...days, ...early]],
  ] as const) {
    const bound = { at: 0, holdsFrom: '', ruleId: 1, isSpared: false, departmentId: null }
    const company = {
      versionsOf: (id: number) => [{ at: 0, holdsFrom: '', terms: termsOf([], { id }) }],
      bound: [bound, { ...bound, at: at('10:00', moved), holdsFrom: '2026-11-01', ruleId: 2 }],
      planOf: (ruleId: number, date: string) => plan(ruleId === 1 ? own : date === moved ? 'early' : 'late'),
    }
    const on = known(company, pressed(...presses), at('12:00', '2026-11-23'))
    expect(
      [dates[0], today].map(date => on(date).day?.detail),
      about,
    ).toEqual([[], []])
  }
})

test('hours that were mistyped for a week leave no trace, also where nobody could clock out on one of its days', () => {
  const hours = (shift: Shift) => {
    const interval = { ...intervalsOf(shift)[0], id: 1 }
    const clockShifts = [{ id: 1, isWorkday: 1, week: '1,2,3,4,5', clockShiftTimeIntervals: [interval] }]
    return termsOf([], { clockType: fixedHours, clockShifts })
  }
  const [typed, mended] = [at('09:00', '2026-11-13'), at('12:00', '2026-11-23')]
  const right = { at: 0, holdsFrom: '', terms: hours('office') }
  const slip = { at: typed, holdsFrom: '2026-11-13', terms: hours('evening') }
  const week = [...dates, '2026-11-19', '2026-11-20']
  const presses = week.flatMap(date => [at('08:00', date), ...(date === today ? [] : [at('17:00', date)])])
  const closed = { from: at('10:30'), to: at('18:30') }
  const faults = (versions: Version[]) => {
    const company = { versionsOf: () => versions, planOf: () => ({ was: [], isOutside: false }) }
    const on = known(company, pressed(...presses), mended, [closed])
    return dates.map(date => on(date).day?.detail)
  }
  expect(faults([right, slip, { ...right, at: mended, holdsFrom: slip.holdsFrom }])).toEqual(faults([right]))
})
