import { expect, test } from 'vitest'
import { personnelProfileApi } from '~/model/api'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { interval } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { lockAccounts } from '../login/accountsLockedBySettings'
import { openRules } from './storedRules'
import { openDays } from './workedDays'

const { office, boss, at, id, inShifts, apply, sheet, organizationId } = clockingOffice('2026-09-27T08:00:00')
const begins = '2026-09-28'
const hours = (name: string, from: string, to: string, nextDay = 0) => ({
  name,
  clockShiftTimeIntervals: [interval(from, to, [from, from], [to, to], nextDay)],
})
const rota = 'DN--'.repeat(14)
const ahead = rota.slice(42) + rota.slice(0, 7)
const inTurn = 'eeeee--lllll--'.repeat(4)

/** Who has lived six weeks of a rota, what is planned from the seventh on before they file their leave and after it, and what that takes. */
const cases: [about: string, usual: string, first: string, leave: string[], then: string[], taken: number][] = [
  [
    'nights by their hours and by their day',
    rota,
    rota.slice(42),
    ['3 20:00', '4 08:00', '7 00:00', '8 00:00'],
    [],
    24,
  ],
  ['the shift goes to somebody else', rota, rota.slice(42), ['2 08:00', '2 20:00'], ['-'.repeat(4)], 12],
  ['filed before it was planned', rota, '', ['2 08:00', '2 20:00'], [rota.slice(42), '-'.repeat(4)], 12],
  ['by night', rota, '', ['15 20:00', '16 08:00'], [ahead, `${ahead.slice(0, 15)}-${ahead.slice(16)}`], 12],
  ['somebody new, on a weekend', '', '-----DD', ['5 08:00', '5 20:00'], ['-'.repeat(7)], 12],
  // After a night.
  ['two weeks', rota, rota.slice(42), ['0 00:00', '13 23:59'], ['-'.repeat(14)], 72],
  ['the rota begins a day earlier', rota, rota.slice(42), ['0 00:00', '13 23:59'], [`${rota.slice(43)}D`], 84],
  ['whole days of who works by day', 'DDDDD--'.repeat(8), '', ['2 00:00', '2 23:59'], [], 12],
  [
    ...['a night, and hours of the day before it', 'eeeee--'.repeat(8), 'eeNee--'],
    ...[['2 08:00', '2 16:00', '2 20:00', '3 08:00'], ['ee-ee--'], 12],
  ] as never,
  ['never planned, early and late weeks in turn', inTurn, '', ['2 08:00', '2 16:00'], ['ee-ee--'], 8],
]

test('what was agreed to for a shift stays when the plan leaves that out, and goes along when the plan moves it', async () => {
  const people = cases.map((_, at) => `139000000${12 + at}`)
  const clockShifts = [
    ...[hours('D', '08:00', '20:00'), hours('N', '20:00', '08:00', 1), hours('零点班', '00:00', '08:00')],
    ...[hours('e', '08:00', '16:00'), hours('l', '14:00', '22:00')],
  ]
  const { plan } = await inShifts('门卫', people, clockShifts)
  const members = people.map(who => ({
    ...{ userId: id(who), year: 2026, leaveType: 0, isLimit: 1, leaveUnit: 0, duration: 9000, seen: '' },
  }))
  await office().ask(boss, () => personnelProfileApi.setLeaveMemberList({ members }))
  const planFrom = async (who: string, first: number, text: string) =>
    text && (await plan(who, dayAfter(begins, first), text))
  for (const [at, [, usual]] of cases.entries()) await planFrom(people[at], 0, usual.slice(0, 42))
  for (let day = 0; day < 42; day++) await at(`${dayAfter(begins, day)}T00:00:10`)

  const year = { startDate: '2026-01-01 00:00:00', endDate: '2026-12-31 23:59:59' }
  const taken = async () => {
    const found: Record<string, unknown> = {}
    for (const [at, [about]] of cases.entries())
      found[about] = (await office().ask(people[at], () => personnelProfileApi.getLeaveMemberMe(year))).data[0].taken
    return found
  }
  for (const [at, [, , first, leave, then]] of cases.entries()) {
    await planFrom(people[at], 42, first)
    const times = leave.map(text => {
      const [day, time] = text.split(' ')
      return `${dayAfter(begins, 42 + Number(day))} ${time}:00`
    })
    for (let part = 0; part < times.length; part += 2)
      expect(await apply(people[at], 11, { startDate: times[part], endDate: times[part + 1], leaveType: '1' })).toBe(
        '审批通过',
      )
    for (const text of then) await planFrom(people[at], 42, text)
  }
  const expected = Object.fromEntries(cases.map(([about, , , , , hours]) => [about, hours]))
  expect(await taken()).toEqual(expected)
  const [from, to] = [45, 46].map(day => momentAt(dayAfter(begins, day), 0))
  expect(office().office.staff.onLeave(organizationId(), { from, to }).has(id(people[0])), 'no report').toBe(true)
  const lock = (mobiles: string[]) => office().office.atomic(() => lockAccounts(office().office, mobiles))
  lock(people)
  for (const who of people) await planFrom(who, 70, '-')
  lock([])
  expect(await taken(), 'locked out while later days were planned').toEqual(expected)
  for (let day = 42; day < 63; day++) await at(`${dayAfter(begins, day)}T00:00:10`)
  expect(await taken(), 'when it is over').toEqual(expected)
  const { store, staff } = office().office
  store.sql.exec(`DELETE FROM step WHERE name = 'agreed leave by usual weeks'`)
  openDays({ ...office().office, scheduledJobs: { at() {} } } as never, openRules({ store, staff }))
  expect(await taken(), 'after an update').toEqual(expected)
  for (const [at, [about, , , , , hours]] of cases.entries()) {
    const lines = await sheet(people[at], dayAfter(begins, 40), dayAfter(begins, 60))
    expect(
      lines.reduce((sum, line) => sum + Number(line['请假（小时）'] ?? 0), 0),
      about,
    ).toBe(hours)
  }
})
