import { expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { clockRule, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, punch, day, said } = clockingOffice('2026-11-23T08:00:00')

test('who comes on a day that nobody has planned may clock, and is judged once somebody has', async () => {
  const [early, late, absent] = ['13900000011', '13900000012', '13900000013']
  await at('2026-11-23T10:00:00')
  const {
    data: { id: ruleId },
  } = await office().ask(boss, () =>
    attendanceApi.addRule(
      clockRule('车间', [early, late, absent].map(member), { clockType: 3, clockShifts: [shifts.day, shifts.night] }),
    ),
  )
  const [morning, night, rest] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const plan = (entries: [mobile: string, date: string, shift: { id: Id }][]) =>
    office().ask(boss, () =>
      attendanceApi.saveShiftSchedule({
        ruleId,
        startDate: '2026-11-24 00:00:00',
        endDate: '2027-01-31 23:59:59',
        userClockShiftSchedules: entries.map(([mobile, shiftDate, { id: shiftId }]) => ({
          userId: id(mobile),
          days: [shiftDate],
          clockShiftSchedules: [{ shiftDate, shiftId }],
        })),
      }),
    )
  await plan([early, late, absent].map(mobile => [mobile, '2026-11-30', morning]))
  const names = [early, late, absent].map(mobile => office().account(mobile).name).join('、')
  await at('2026-11-26T09:00:30')
  expect((await said()).join()).not.toContain('排班到')
  await at('2026-11-27T09:00:30')
  expect((await said()).join()).toContain(`${names}的排班到11月30日 周一为止，请继续排班`)
  await at('2026-12-01T08:20:00')
  expect(await punch(early)).toBe('打卡成功')
  await at('2026-12-01T09:00:30')
  expect((await said()).join()).toContain(`${names}今日未排班，请为其排班`)
  const { unplanned } = (await office().ask(boss, () => attendanceApi.getUnruled())).data
  expect(unplanned!.records.map(({ name }) => name).join('、')).toBe(names)
  await at('2026-12-01T16:05:00')
  await punch(early)
  await at('2026-12-01T21:50:00')
  await punch(late)
  await at('2026-12-02T06:10:00')
  await punch(late)
  await at('2026-12-03T07:00:00')
  const first = '2026-12-01'
  const all = async () => [await day(early, first), await day(late, first), await day(absent, first)]
  expect(await all()).toEqual(['1/1', '1/1', undefined])

  const open = async () =>
    (
      await office().ask(boss, () =>
        attendanceApi.getShiftSchedule({ ruleId, startDate: '2026-11-30', endDate: first }),
      )
    ).data.userClockShiftChedules.map(({ openDays }) => openDays)
  expect(await open()).toEqual([[first], [first], [first]])
  await plan([
    [early, first, morning],
    [late, first, night],
    [absent, first, morning],
    // This one had begun with its shift.
    [absent, '2026-11-30', rest],
  ])
  expect(await all()).toEqual(['3/1', '1/1', '6/6'])
  expect([await day(late, '2026-12-02'), await day(absent, '2026-11-30')]).toEqual([undefined, '6/6'])
  // A slip can still be mended.
  await plan([[absent, first, rest]])
  expect([await day(absent, first), await open()]).toEqual([undefined, [[first], [first], [first]]])
  // HR has to know which of two it is.
  const { name } = office().account(early)
  office().office.staff.accounts.change(id(late), { name })
  await at('2026-12-03T09:00:30')
  expect((await said()).join()).toMatch(new RegExp(`${name}（[^）]+）、${name}（[^）]+）、.*今日未排班，请为其排班`))
})
