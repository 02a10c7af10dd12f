import { expect, test } from 'vitest'
import { interval } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { openRules } from './storedRules'
import { openDays } from './workedDays'

const { office, at, id, inShifts, apply, sheet } = clockingOffice('2026-09-21T08:00:00')
const shift = (name: string, from: string, to: string, nextDay = 0) => ({
  name,
  clockShiftTimeIntervals: [interval(from, to, [from, from], [to, to], nextDay)],
})
const people = ['13900000012', '13900000013', '13900000014', '13900000015', '13900000016']
const [paid, before, swapped, guessed, untold] = people

test('leave that an earlier version lost with its shift comes back, unless it was paid or only guessed', async () => {
  const clockShifts = [
    ...[shift('长白班', '08:00', '20:00'), shift('早班', '08:00', '16:00')],
    shift('长夜班', '20:00', '08:00', 1),
  ]
  const { plan } = await inShifts('门卫', people, clockShifts)
  const leaveOn = async (who: string, date: string) =>
    expect(await apply(who, 11, { startDate: `${date} 08:00:00`, endDate: `${date} 20:00:00`, leaveType: '1' })).toBe(
      '审批通过',
    )
  const { store, staff } = office().office

  await plan(paid, ['2026-09-24', '2026-09-25'], '长')
  await leaveOn(paid, '2026-09-24')
  await plan(paid, ['2026-09-24'], '-')
  await plan(before, ['2026-10-14', '2026-10-15'], '长')
  await leaveOn(before, '2026-10-14')
  await plan(before, ['2026-10-14', '2026-10-15'], '-')
  await plan(untold, ['2026-10-13'], '长')
  await leaveOn(untold, '2026-10-14')
  // The version that lost it.
  await at('2026-10-09T08:00:00')
  store.sql.prepare(`UPDATE step SET done = ? WHERE name = 'agreed leave by usual weeks'`).run(Date.now())
  await plan(swapped, ['2026-10-14', '2026-10-15'], '长')
  await at('2026-10-09T09:00:00')
  await leaveOn(swapped, '2026-10-14')
  await plan(swapped, ['2026-10-14'], '-')
  await leaveOn(guessed, '2026-10-14')
  await plan(guessed, ['2026-10-15'], '长')
  for (const day of ['10-14', '10-15', '10-16', '11-03']) await at(`2026-${day}T08:00:00`)
  store.sql.exec(`UPDATE excuse SET taken = '{}'; DELETE FROM step WHERE name = 'agreed leave whose shift had gone'`)

  const taken = async () => {
    const all = await Promise.all(people.map(who => sheet(who, '2026-09-21', '2026-10-31')))
    return all.map(lines => lines.reduce((sum, line) => sum + Number(line['请假（小时）'] ?? 0), 0))
  }
  expect(await taken()).toEqual([0, 0, 0, 0, 0])
  // A still earlier one wrote no hours on papers of days that nobody had planned, but counted them.
  store.sql
    .prepare(`UPDATE excuse SET hours = 0, taken = ? WHERE userId = ?`)
    .run('{"2026-10-14":[480,480,1]}', id(untold))
  openDays({ ...office().office, scheduledJobs: { at() {} } } as never, openRules({ store, staff }))
  expect(await taken()).toEqual([0, 12, 12, 0, 8])
  const papers = store.sql.prepare('SELECT hours FROM excuse ORDER BY userId')
  expect(papers.pluck().all()).toEqual([12, 12, 12, 8, 0])
})
