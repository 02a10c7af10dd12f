import { expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { getFormattedDate } from '~/model/rules/dates'
import { clockRule, inside } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, member } = clockingOffice('2026-11-02T07:00:00')

test('a shift chosen by oneself may be changed until the first punch, a planned one not', async () => {
  await at('2027-04-12T09:30:00')
  const worker = '13900000015'
  const times = (clockInTime: string, clockOutTime: string) => [
    {
      clockInTime,
      clockOutTime,
      clockInLimitStart: '06:00',
      clockInLimitEnd: '15:00',
      clockOutLimitStart: '15:01',
      clockOutLimitEnd: '23:59',
    },
  ]
  const clockShifts = [
    { name: '早班', isWorkday: 1, clockShiftTimeIntervals: times('08:00', '16:00') },
    { name: '中班', isWorkday: 1, clockShiftTimeIntervals: times('14:00', '22:00') },
  ]
  const {
    data: { id: ruleId },
  } = await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('自选', [member(worker)], { clockType: 3, selfChooseShift: 1, clockShifts })),
  )
  const [early, late] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const choose = async ({ id: shiftId }: { id: Id }) =>
    (await office().ask(worker, () => attendanceApi.chooseShiftMe({ ruleId, shiftDate: getFormattedDate(), shiftId })))
      .msg
  const chosen = async () => (await office().ask(worker, () => attendanceApi.getCommuting())).data[0].chosenShiftId
  expect(await choose(early)).toBe('选择成功')
  expect(await chosen()).toBe(early.id)
  expect(await choose(late)).toBe('选择成功')
  expect((await office().ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 1,
    result: 1,
  })
  expect(await chosen()).toBeUndefined()
  expect(await choose(early)).toBe('今日已打卡，不能更换班次')

  const schedule = {
    userId: office().account(worker).id,
    clockShiftSchedules: [{ shiftDate: '2027-04-13', shiftId: early.id }],
  }
  await office().ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      startDate: '2027-04-13 00:00:00',
      endDate: '2027-04-30 23:59:59',
      userClockShiftSchedules: [schedule],
    }),
  )
  await at('2027-04-13T07:00:00')
  expect(await choose(late)).toBe('今日已排班，无需选择班次')
})
