import { expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import { clockRule, inside } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, member, day } = clockingOffice('2026-11-02T07:00:00')
const staff = '13800000003'
const elsewhere = { lat: 31.3, lon: 121.3, address: '别处' }

test('a rule binds people, and the server alone decides what their punches are', async () => {
  expect(await office().ask(staff, () => attendanceApi.clockIn(inside))).toMatchObject({
    code: 1000,
    msg: '未到打卡时间',
  })
  expect(await office().ask(staff, () => attendanceApi.addRule(clockRule('自定', [member(staff)])))).toMatchObject({
    code: 403,
  })
  expect(await office().ask(boss, () => attendanceApi.addRule(clockRule('上班', [member(staff)])))).toMatchObject({
    code: 0,
    msg: '添加成功',
  })
  expect(await office().ask(boss, () => attendanceApi.addRule(clockRule('又一个', [member(staff)])))).toMatchObject({
    code: 1000,
    msg: '周子昂等人已有打卡规则',
  })

  await at('2026-11-02T08:55:20')
  const lies = { clockDirction: 0, clockDate: '2026-10-01', clockTimeIntervalId: 1, clockType: 1 }
  expect((await office().ask(staff, () => attendanceApi.clockIn({ ...elsewhere, ...lies }))).data).toMatchObject({
    result: 5,
    clockDirection: 1,
    outScopeResult: 1,
  })
  const first = await office().ask(staff, () => attendanceApi.clockIn({ ...inside, ...lies }))
  expect(first.data).toMatchObject({
    result: 1,
    clockDirection: 1,
    outScopeResult: 3,
    clockDate: '2026-11-02',
    createTime: '2026-11-02 08:55:20',
  })
  // Pressing again later doesn't worsen it.
  await at('2026-11-02T09:30:00')
  expect((await office().ask(staff, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    id: first.data.id,
    result: 1,
  })
  await at('2026-11-02T18:02:00')
  expect((await office().ask(staff, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    result: 1,
    clockDirection: 0,
  })
  const range = { startDate: '2026-11-02 00:00:00', endDate: '2026-11-02 23:59:59' }
  const { data } = await office().ask(staff, () => attendanceApi.getAttendanceRecordMe({ ...range, clockType: 1 }))
  expect(data.records).toMatchObject([
    {
      ruleName: '上班',
      attendanceDetails: [
        { standardClockInTime: '09:00', clockInResult: 1, clockOutResult: 1, clockInTime: '2026-11-02 08:55:20' },
      ],
    },
  ])
})

test('work that begins at midnight is clocked the evening before', async () => {
  await at('2027-04-05T12:00:00')
  const worker = '13900000017'
  const midnight = {
    name: '零点班',
    isWorkday: 1,
    clockShiftTimeIntervals: [
      {
        clockInTime: '00:00',
        clockOutTime: '08:00',
        clockInLimitStart: '23:00',
        clockInLimitEnd: '01:00',
        clockOutLimitStart: '07:00',
        clockOutLimitEnd: '10:00',
      },
    ],
  }
  const {
    data: { id: ruleId },
  } = await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('三班', [member(worker)], { clockType: 3, clockShifts: [midnight] })),
  )
  const [{ id: shiftId }] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const [, rest] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const schedule = {
    userId: office().account(worker).id,
    days: ['2027-04-05', '2027-04-06'],
    clockShiftSchedules: [
      { shiftDate: '2027-04-05', shiftId: rest.id },
      { shiftDate: '2027-04-06', shiftId },
    ],
  }
  await office().ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      startDate: '2027-04-06 00:00:00',
      endDate: '2027-04-30 23:59:59',
      userClockShiftSchedules: [schedule],
    }),
  )

  await at('2027-04-05T22:50:00')
  expect((await office().ask(worker, () => attendanceApi.clockIn(inside))).msg).toBe('未到打卡时间')
  await at('2027-04-05T23:50:00')
  expect((await office().ask(worker, () => attendanceApi.clockCheck({ ruleId, clockType: 3 }))).data).toBe(true)
  expect((await office().ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 1,
    clockDate: '2027-04-06',
    result: 1,
  })
  await at('2027-04-06T08:05:00')
  expect((await office().ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 0,
    clockDate: '2027-04-06',
    result: 1,
  })
  const { data } = await office().ask(worker, () =>
    attendanceApi.getAttendanceRecordMe({ startDate: '2027-04-05', endDate: '2027-04-06' }),
  )
  expect(data.records).toMatchObject([
    {
      attendanceDate: '2027-04-06',
      attendanceDetails: [{ clockInTime: '2027-04-05 23:50:00', clockInResult: 1, clockOutResult: 1 }],
    },
  ])
})

test('free hours end after midnight, also before a day off', async () => {
  const worker = '13900000018'
  await at('2027-04-14T12:00:00')
  const workdays = { isWorkday: 1, week: '1,2,3,4,5', workDuration: 480, startNewDayClockTime: '00:00' }
  await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('自由', [member(worker)], { clockType: 4, clockShifts: [workdays] })),
  )
  const pressed = []
  for (const time of ['15T10:10', '16T01:30', '16T10:20', '16T18:30', '16T20:00', '17T00:50']) {
    await at(`2027-04-${time}:00`)
    const { data } = await office().ask(worker, () => attendanceApi.clockIn(inside))
    pressed.push(data && [data.clockDate, data.clockDirection])
  }
  expect(pressed).toEqual([
    ['2027-04-15', 1],
    ['2027-04-15', 0],
    ['2027-04-16', 1],
    ['2027-04-16', 0],
    ['2027-04-16', 0],
    ['2027-04-16', 0],
  ])
  await at('2027-04-18T12:00:00')
  expect([await day(worker, '2027-04-15'), await day(worker, '2027-04-16')]).toEqual(['1/1', '1/1'])
  expect(await day(worker, '2027-04-17')).toBeUndefined()
})
