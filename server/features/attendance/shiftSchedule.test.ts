import { expect, test } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { clockRule, inside } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, member } = clockingOffice('2026-11-02T07:00:00')

test('shifts are scheduled from tomorrow on; a night ends on the day it began', async () => {
  await at('2026-11-09T12:00:00')
  const worker = '13800000004'
  const night = {
    name: '夜班',
    isWorkday: 1,
    clockShiftTimeIntervals: [
      {
        clockInTime: '22:00',
        clockOutTime: '06:00',
        clockInLimitStart: '21:00',
        clockInLimitEnd: '23:00',
        clockOutLimitStart: '05:00',
        clockOutLimitEnd: '08:00',
        clockOutLimitStartNextDay: 1,
        clockOutLimitEndNextDay: 1,
      },
    ],
  }
  const made = await office().ask(boss, () =>
    attendanceApi.addRule(
      clockRule('夜里', [member(worker)], { clockType: 3, clockShifts: [night] }, { ALLOW_SPULLY_CLOCK_IN: '1' }),
    ),
  )
  const ruleId = made.data.id
  const shifts = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  expect(shifts.map(it => [it.name, it.clockTime])).toEqual([
    ['夜班', '22:00-次日06:00'],
    ['休息', undefined],
  ])
  const userId = office().account(worker).id
  const days = ['2026-11-09', '2026-11-10', '2026-11-11'].map((shiftDate, at) => ({
    shiftDate,
    shiftId: shifts[at === 2 ? 1 : 0].id,
  }))
  const body = {
    ruleId,
    startDate: '2026-11-10 00:00:00',
    endDate: '2027-01-31 23:59:59',
    userClockShiftSchedules: [{ userId, clockShiftSchedules: days }],
  }
  const { id: other, name } = office().account(boss)
  const strangers = [...body.userClockShiftSchedules, { userId: other, clockShiftSchedules: days }]
  expect(
    await office().ask(boss, () => attendanceApi.saveShiftSchedule({ ...body, userClockShiftSchedules: strangers })),
  ).toMatchObject({ code: 1000, msg: `${name}不在此规则的打卡人员中，请返回核对并保存规则` })
  expect(await office().ask(boss, () => attendanceApi.saveShiftSchedule(body))).toMatchObject({
    code: 0,
    msg: '保存成功',
  })
  // What was left unsaved may lie on the first and the last day that can be planned.
  expect(
    (
      await office().ask(boss, () =>
        attendanceApi.getShiftSchedule({ ruleId, startDate: '2026-10-01', endDate: '2027-02-07' }),
      )
    ).data.userClockShiftChedules[0].clockShiftSchedules,
  ).toHaveLength(2)
  // Another manager, who still saw nothing planned, gives a later day only.
  const later = {
    userId,
    days: ['2026-11-12'],
    clockShiftSchedules: [{ shiftDate: '2026-11-12', shiftId: shifts[1].id }],
  }
  await office().ask(boss, () => attendanceApi.saveShiftSchedule({ ...body, userClockShiftSchedules: [later] }))
  expect(
    (
      await office().ask(boss, () =>
        attendanceApi.getShiftSchedule({ ruleId, startDate: '2026-11-01', endDate: '2026-11-30' }),
      )
    ).data.userClockShiftChedules[0].clockShiftSchedules,
  ).toHaveLength(3)
  expect(await office().ask(boss, () => attendanceApi.delTime(shifts[0].id))).toMatchObject({ code: 1000 })
  await office().ask(boss, () =>
    attendanceApi.addshiftCycle({
      ruleId,
      name: '轮班',
      clockShiftCycleDays: shifts.map(({ id: shiftId }) => ({ shiftId })),
    }),
  )
  expect(
    await office().ask(boss, () => attendanceApi.putTime(shifts[0].id, { ...shifts[0], name: '大夜班' })),
  ).toMatchObject({
    code: 0,
  })
  expect((await office().ask(boss, () => attendanceApi.shiftCycleList({ ruleId }))).data.records).toMatchObject([
    { clockShiftCycleDaysName: '大夜班、休息' },
  ])

  await at('2026-11-10T21:50:00')
  expect((await office().ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 1,
    clockDate: '2026-11-10',
    result: 1,
  })
  await at('2026-11-11T06:03:00')
  expect((await office().ask(worker, () => attendanceApi.clockCheck({ ruleId, clockType: 3 }))).data).toBe(true)
  expect((await office().ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 0,
    clockDate: '2026-11-10',
    result: 1,
  })

  // Two nights; the first clock-out was forgotten, and is filed for the morning on which it was due.
  const nights = ['2026-11-13', '2026-11-14']
  await office().ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ...body,
      userClockShiftSchedules: [
        { userId, days: nights, clockShiftSchedules: nights.map(shiftDate => ({ shiftDate, shiftId: shifts[0].id })) },
      ],
    }),
  )
  for (const time of ['2026-11-13T21:50:00', '2026-11-14T21:50:00', '2026-11-15T06:03:00']) {
    await at(time)
    await office().ask(worker, () => attendanceApi.clockIn(inside))
  }
  await at('2026-11-15T10:00:00')
  const outs = async () => {
    const { data } = await office().ask(worker, () =>
      attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-13', endDate: '2026-11-14' }),
    )
    return data.records.map(
      ({
        attendanceDetails: [detail],
        applicationVos,
      }: {
        attendanceDetails: { clockOutTime?: string }[]
        applicationVos: object[]
      }) => [detail.clockOutTime, applicationVos.length],
    )
  }
  expect(await outs()).toEqual([
    [undefined, 0],
    ['2026-11-15 06:03:00', 0],
  ])
  const [
    {
      attendanceDetails: [{ timeIntervalId: clockTimeIntervalId }],
    },
  ] = (
    await office().ask(worker, () =>
      attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-13', endDate: '2026-11-13' }),
    )
  ).data.records
  const params = [
    ['repairType', '0'],
    ['clockAgainDate', String(new Date('2026-11-14T06:00:00+08:00').getTime())],
    ['reason', '忘记打卡'],
  ].map(([code, value]) => ({ code, value, name: '' }))
  expect(
    await office().ask(worker, () =>
      applicationApi.submit({
        applicationType: 51,
        clockTimeIntervalId,
        params,
        auditUser: [{ id: office().account(boss).id }],
      }),
    ),
  ).toMatchObject({ code: 0 })
  expect(await outs()).toEqual([
    [undefined, 1],
    ['2026-11-15 06:03:00', 0],
  ])
  const { records } = (await office().ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 500 }))).data
  const { id: applicationId } = records.at(-1)!
  await office().ask(boss, () => applicationApi.auditPass({ applicationId }))
  expect(await outs()).toEqual([
    ['2026-11-14 06:00:00', 1],
    ['2026-11-15 06:03:00', 0],
  ])
})
