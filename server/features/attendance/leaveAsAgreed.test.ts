import { expect, test } from 'vitest'
import { applicationApi, attendanceApi, personnelProfileApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { clockRule, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { openRules } from './storedRules'
import { openDays } from './workedDays'

const { office, boss, at, id, member, apply, sheet } = clockingOffice('2026-12-01T08:00:00')
const [taker, ahead, through, early, late] = ['13800000003', '13800000004', '13900000011', '13900000013', '13900000012']
const year = { startDate: '2026-01-01 00:00:00', endDate: '2026-12-31 23:59:59' }
const leave = (from: string, to: string) => ({ startDate: `${from}:00`, endDate: `${to}:00`, leaveType: '1' })

test('what a leave took stays taken, whatever is planned around it later', async () => {
  const people = [taker, ahead, through, early, late]
  const rule = clockRule('车间', people.map(member), { clockType: 3, clockShifts: [shifts.day] })
  const {
    data: { id: ruleId },
  } = await office().ask(boss, () => attendanceApi.addRule(rule))
  const all = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const [work, rest] = [true, false].map(isWorkday => all.find(it => !!it.isWorkday === isWorkday)!)
  const plan = async (mobile: string, dates: string[], shift: { id: Id } | null = work) => {
    const clockShiftSchedules = dates.flatMap(shiftDate => (shift ? { shiftDate, shiftId: shift.id } : []))
    const userClockShiftSchedules = [{ userId: id(mobile), days: dates, clockShiftSchedules }]
    const body = { ruleId, startDate: dates[0], endDate: dates.at(-1)!, userClockShiftSchedules }
    expect((await office().ask(boss, () => attendanceApi.saveShiftSchedule(body))).msg).toBe('保存成功')
  }
  const december = (...days: number[]) => days.map(day => `2026-12-${day}`)
  for (const who of people) await plan(who, december(21, 22, 24, 25))
  // Wednesday is free: it lies between planned days.
  const week = leave('2026-12-22 08:00', '2026-12-31 18:00')
  for (const who of [taker, ahead, through, early]) expect(await apply(who, 11, week)).toBe('审批通过')

  const hours = async (who: string) => {
    const lines = await sheet(who, '2026-12-21', '2026-12-31')
    const told = lines.flatMap(line =>
      line['请假（小时）'] ? `${line['日期'].slice(-2)}:${line['请假（小时）']}` : [],
    )
    const { data } = await office().ask(who, () => personnelProfileApi.getLeaveMemberMe(year))
    return [told.join(' '), data[0]?.taken]
  }
  for (const who of people) {
    const quota = { userId: id(who), year: 2026, leaveType: 0, isLimit: 1, leaveUnit: 0, duration: 99, seen: '' }
    await office().ask(boss, () => personnelProfileApi.setLeaveMemberList({ members: [quota] }))
  }
  const agreed = ['22:8 24:8 25:8 28:8 29:8 30:8 31:8', 56]
  // Their days are left out, since they are away.
  await plan(ahead, ['2027-01-05'])
  await plan(ahead, december(24), null)
  // Most days are planned: what is blank between them is free.
  await plan(through, ['2026-12-28', '2026-12-29', '2026-12-31', '2027-01-02'])
  for (const day of december(28, 29, 30)) await at(`${day}T00:00:10`)
  // Back from tomorrow on.
  const { records } = (await office().ask(early, () => applicationApi.myApplication({ pageSize: 1 }))).data
  expect((await office().ask(early, () => applicationApi.applicationRevoke(records[0].id, {}))).msg).toBe('撤回成功')
  await at('2026-12-31T00:00:10')
  await at('2027-01-03T09:00:00')
  expect(await apply(late, 11, leave('2026-12-30 08:00', '2026-12-31 18:00'))).toBe('审批通过')
  const lateOne = ['30:8 31:8', 16]
  const told = () => Promise.all(people.map(hours))
  const backEarly = ['22:8 24:8 25:8 28:8 29:8 30:8', 48]
  const before = [agreed, agreed, ['22:8 24:8 25:8 28:8 29:8 31:8', 48], backEarly, lateOne]
  expect(await told()).toEqual(before)

  for (const who of people) await plan(who, ['2027-01-05', '2027-01-06', '2027-01-07'])
  expect(await told()).toEqual(before)
  await plan(taker, ['2026-12-31'], rest)
  expect(await told()).toEqual([['22:8 24:8 25:8 28:8 29:8 30:8', 48], ...before.slice(1)])

  // The last version read each day by the plan around it: an update leaves the sheet of a paid month as it found it.
  const { store, staff } = office().office
  store.sql.exec(`DELETE FROM step WHERE name = 'agreed leave with its days'`)
  openDays({ ...office().office, scheduledJobs: { at() {} } } as never, openRules({ store, staff }))
  expect(await hours(taker)).toEqual(['22:8 24:8 25:8', 24])
})
