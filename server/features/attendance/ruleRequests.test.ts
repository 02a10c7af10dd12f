import { expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { clockRule, interval } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, organizationId, punch, sheet } = clockingOffice('2026-11-02T08:00:00')

test('who has moved to a rule rightly keeps the days before, with their overtime and department, when it is mended', async () => {
  const [mover, stays, other] = ['13800000003', '13800000004', '13900000011']
  const overtimes = clockRule('', []).overtimes.map(it => ({ ...it, allowOvertime: 1, calculationType: 2 }))
  const add = async (name: string, people: string[], from: string, to: string) => {
    const periods = [interval(from, to, ['04:00', '16:59'], ['17:00', '23:59'])]
    const clockShifts = [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: periods }]
    const rule = clockRule(name, people.map(member), { overtimes, clockShifts })
    return (await office().ask(boss, () => attendanceApi.addRule(rule))).data.id
  }
  const early = await add('早到', [mover, stays], '09:00', '18:00')
  const late = await add('晚到', [other], '10:30', '20:00')
  for (const time of ['08:50', '21:00']) {
    await at(`2026-11-03T${time}:00`)
    await punch(mover)
  }
  await at('2026-11-04T08:00:00')
  const before = await sheet(mover, '2026-11-03')
  expect(before).toMatchObject([{ 打卡规则: '早到', '加班（小时）': '2.5' }])
  const bind = (rule: Id, people: string[]) =>
    office().ask(boss, () => attendanceApi.putClockAll(rule, { ruleMembers: people.map(member) }))
  await bind(early, [stays])
  await bind(late, [other, mover])

  await at('2026-11-09T08:00:00')
  const { staff } = office().office
  const place = staff.membership(id(mover), organizationId())!
  const elsewhere = staff.departments.find().find(it => it.id !== place.departmentId)!
  staff.memberships.change(place.id, { departmentId: elsewhere.id })
  const [set] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId: late }))).data.records
  const clockShiftTimeIntervals = [{ ...set.clockShiftTimeIntervals![0], clockInTime: '10:00' }]
  await office().ask(boss, () => attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals }))
  await office().ask(boss, () => attendanceApi.mendDays(late))
  expect(await sheet(mover, '2026-11-03')).toEqual(before)
})
