import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { applicationApi, attendanceApi, noticeApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { listOfParams, ruleTemplate } from '~/model/rules/attendance/clockRuleSettings'
import { getFormattedDate } from '~/model/rules/dates'
import { reminderKinds } from '~/model/rules/noticeTypes'
import { kind } from '~/server/core/data/records'
import { openTestOffice } from '~/tests/office'
import type { KeptRule } from './storedRules'

const boss = '13800000001'
const staff = '13800000003'
const elsewhere = { lat: 31.3, lon: 121.3, address: '别处' }
const inside = { lat: 31.2345, lon: 121.4823, address: '海澜大剧院' }

let office: Awaited<ReturnType<typeof openTestOffice>>
const at = (text: string) => vi.setSystemTime(new Date(`${text}+08:00`))

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  at('2026-11-02T07:00:00')
  office = await openTestOffice()
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

const ruleOf = (mobile: string, name: string, more: object = {}, params: Record<string, string> = {}) => {
  const { overtimes, ruleCommutingParams, ...template } = ruleTemplate()
  const { id, name: objectName } = office.account(mobile)
  return {
    ...template,
    name,
    ruleMembers: [{ objectType: 4, objectId: id, objectName }],
    ruleCommutingParams: ruleCommutingParams.map(param => ({ ...param, value: params[param.code] ?? param.value })),
    clockPositions: [{ name: '海澜大剧院', address: '', lat: inside.lat, lon: inside.lon, rangeLimit: 300 }],
    clockShifts: [
      {
        week: '1,2,3,4,5',
        isWorkday: 1,
        clockShiftTimeIntervals: [
          {
            clockInTime: '09:00',
            clockOutTime: '18:00',
            clockInLimitStart: '04:00',
            clockInLimitEnd: '17:59',
            clockOutLimitStart: '09:01',
            clockOutLimitEnd: '23:59',
          },
        ],
      },
    ],
    overtimes: overtimes.map(overtime => ({ ...overtime, overtimeParams: listOfParams(overtime.overtimeParams) })),
    ...more,
  }
}

test('a rule binds people, and the server alone decides what their punches are', async () => {
  expect(await office.ask(staff, () => attendanceApi.clockIn(inside))).toMatchObject({
    code: 1000,
    msg: '未到打卡时间',
  })
  expect(await office.ask(staff, () => attendanceApi.addRule(ruleOf(staff, '自定')))).toMatchObject({ code: 403 })
  expect(await office.ask(boss, () => attendanceApi.addRule(ruleOf(staff, '上班')))).toMatchObject({
    code: 0,
    msg: '添加成功',
  })
  expect(await office.ask(boss, () => attendanceApi.addRule(ruleOf(staff, '又一个')))).toMatchObject({
    code: 1000,
    msg: '周子昂等人已有打卡规则',
  })

  at('2026-11-02T08:55:20')
  const lies = { clockDirction: 0, clockDate: '2026-10-01', clockTimeIntervalId: 1, clockType: 1 }
  expect((await office.ask(staff, () => attendanceApi.clockIn({ ...elsewhere, ...lies }))).data).toMatchObject({
    result: 5,
    clockDirection: 1,
    outScopeResult: 1,
  })
  const first = await office.ask(staff, () => attendanceApi.clockIn({ ...inside, ...lies }))
  expect(first.data).toMatchObject({
    result: 1,
    clockDirection: 1,
    outScopeResult: 3,
    clockDate: '2026-11-02',
    createTime: '2026-11-02 08:55:20',
  })
  // Pressing again later doesn't worsen it.
  at('2026-11-02T09:30:00')
  expect((await office.ask(staff, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    id: first.data.id,
    result: 1,
  })
  at('2026-11-02T18:02:00')
  expect((await office.ask(staff, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    result: 1,
    clockDirection: 0,
  })
  const range = { startDate: '2026-11-02 00:00:00', endDate: '2026-11-02 23:59:59' }
  const { data } = await office.ask(staff, () => attendanceApi.getAttendanceRecordMe({ ...range, clockType: 1 }))
  expect(data.records).toMatchObject([
    {
      ruleName: '上班',
      attendanceDetails: [
        { standardClockInTime: '09:00', clockInResult: 1, clockOutResult: 1, clockInTime: '2026-11-02 08:55:20' },
      ],
    },
  ])
})

test('days of those who never came are settled by the clock, once their window has closed', async () => {
  at('2026-11-04T00:01:00')
  await office.office.scheduledJobs.tick()
  const { data } = await office.ask(staff, () =>
    attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-03 00:00:00', endDate: '2026-11-03 23:59:59' }),
  )
  expect(data.records).toMatchObject([{ isNormal: 0, detail: [{ result: 5, duration: 540 }] }])
  const row = office.office.store
    .query('SELECT state, absent, absentMinutes FROM day WHERE userId = ? AND date = ?')
    .get(office.account(staff).id, '2026-11-03')
  expect(row).toEqual({ state: 0, absent: 1, absentMinutes: 540 })
})

test('who has not clocked is reminded once at that time, who has is not; a broken rule keeps it from nobody', async () => {
  const rules = kind<Partial<KeptRule>>(office.office.store, 'clockRule', ['organizationId'])
  const [rule] = rules.find()
  const broken = rules.add({ ...rule, ruleMembers: [], specialDates: undefined })
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const reminders = async () =>
    (await office.ask(staff, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records.filter(
      ({ approvalType, operateType }) => approvalType === 31 && operateType !== reminderKinds.shifts,
    )
  at('2026-11-04T08:59:00')
  await office.office.scheduledJobs.tick()
  const before = await reminders()
  at('2026-11-04T09:00:00')
  await office.office.scheduledJobs.tick()
  expect(await reminders()).toHaveLength(1)
  expect((await reminders())[0].name).toBe('上班打卡提醒')
  expect(before.map(({ name }) => name)).not.toContain('上班打卡提醒')
  await office.ask(staff, () => attendanceApi.clockIn(inside))
  at('2026-11-04T18:00:30')
  await office.ask(staff, () => attendanceApi.clockIn(inside))
  await office.office.scheduledJobs.tick()
  expect((await reminders())[0].name).toBe('上班打卡提醒')
  expect(logged).toHaveBeenCalled()
  logged.mockRestore()
  rules.remove(broken.id)
})

test('who else is bound or spared is for managers to read', async () => {
  const [{ id }] = (await office.ask(staff, () => attendanceApi.getCommuting())).data
  const people = async (who: string) =>
    (
      await Promise.all(
        [
          () => attendanceApi.getClockList(),
          () => attendanceApi.getClockList({ ruleId: id }),
          () => attendanceApi.getCommuting(),
        ].map(async (read: () => Promise<unknown>) => JSON.stringify(await office.ask(who, read))),
      )
    ).map(text => /objectId|leftOut|arrived/.test(text))
  expect([await people(boss), await people(staff)]).toEqual([
    [true, true, false],
    [false, false, false],
  ])
})

test('a change of the rule leaves past days as they were, and keeps what has doors of its own', async () => {
  const [rule] = (await office.ask(boss, () => attendanceApi.getClockList())).data.records.filter(
    it => it.name === '上班',
  )
  const dayOff = (specialDate: string) =>
    office.ask(boss, () =>
      attendanceApi.addSpecialDates(rule.id, {
        isNeedClock: 0,
        isTimeInterval: 0,
        specialDate,
        specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
        reason: '设备检修',
      }),
    )
  expect(await dayOff('2026-11-05')).toMatchObject({ code: 0 })
  expect((await dayOff('2026-11-03')).msg).toBe('已过去的日期不能修改，考勤异常请由员工补卡或请假')
  const [set] = rule.clockShifts
  const moved = { ...set, clockShiftTimeIntervals: [{ ...set.clockShiftTimeIntervals![0], clockInTime: '08:00' }] }
  expect(await office.ask(boss, () => attendanceApi.putTime(set.id, moved))).toMatchObject({ code: 0 })
  expect(
    await office.ask(boss, () =>
      attendanceApi.putClockAll(rule.id, {
        name: '上班',
        ruleMembers: rule.ruleMembers,
        ruleCommutingParams: rule.ruleCommutingParams,
      }),
    ),
  ).toMatchObject({ code: 0 })

  at('2026-11-05T10:00:00')
  expect((await office.ask(staff, () => attendanceApi.clockCheck({ ruleId: rule.id, clockType: 1 }))).data).toBe(false)
  at('2026-11-06T10:00:00')
  const { data } = await office.ask(staff, () =>
    attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-02', endDate: '2026-11-06' }),
  )
  expect(data.records.map(day => [day.attendanceDate, day.attendanceDetails[0].standardClockInTime])).toEqual([
    ['2026-11-02', '09:00'],
    ['2026-11-03', '09:00'],
    ['2026-11-04', '09:00'],
    ['2026-11-06', '08:00'],
  ])
  const calendar = await office.ask(staff, () =>
    attendanceApi.getCalendar({ startDate: '2026-11-01', endDate: '2026-11-30' }),
  )
  expect(calendar.data).toEqual([{ exactDate: '2026-11-05', isHoliday: 1 }])
})

test('shifts are scheduled from tomorrow on; a night ends on the day it began', async () => {
  at('2026-11-09T12:00:00')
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
  const made = await office.ask(boss, () =>
    attendanceApi.addRule(
      ruleOf(worker, '夜里', { clockType: 3, clockShifts: [night] }, { ALLOW_SPULLY_CLOCK_IN: '1' }),
    ),
  )
  const ruleId = made.data.id
  const shifts = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  expect(shifts.map(it => [it.name, it.clockTime])).toEqual([
    ['夜班', '22:00-次日06:00'],
    ['休息', undefined],
  ])
  const userId = office.account(worker).id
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
  const { id: other, name } = office.account(boss)
  const strangers = [...body.userClockShiftSchedules, { userId: other, clockShiftSchedules: days }]
  expect(
    await office.ask(boss, () => attendanceApi.saveShiftSchedule({ ...body, userClockShiftSchedules: strangers })),
  ).toMatchObject({ code: 1000, msg: `${name}不在此规则的打卡人员中，请返回核对并保存规则` })
  expect(await office.ask(boss, () => attendanceApi.saveShiftSchedule(body))).toMatchObject({
    code: 0,
    msg: '保存成功',
  })
  expect(
    (
      await office.ask(boss, () =>
        attendanceApi.getShiftSchedule({ ruleId, startDate: '2026-11-01', endDate: '2026-11-30' }),
      )
    ).data.userClockShiftChedules[0].clockShiftSchedules,
  ).toHaveLength(2)
  // Another manager, who still saw nothing planned, gives a later day only.
  const later = {
    userId,
    days: ['2026-11-12'],
    clockShiftSchedules: [{ shiftDate: '2026-11-12', shiftId: shifts[1].id }],
  }
  await office.ask(boss, () => attendanceApi.saveShiftSchedule({ ...body, userClockShiftSchedules: [later] }))
  expect(
    (
      await office.ask(boss, () =>
        attendanceApi.getShiftSchedule({ ruleId, startDate: '2026-11-01', endDate: '2026-11-30' }),
      )
    ).data.userClockShiftChedules[0].clockShiftSchedules,
  ).toHaveLength(3)
  expect(await office.ask(boss, () => attendanceApi.delTime(shifts[0].id))).toMatchObject({ code: 1000 })
  await office.ask(boss, () =>
    attendanceApi.addshiftCycle({
      ruleId,
      name: '轮班',
      clockShiftCycleDays: shifts.map(({ id: shiftId }) => ({ shiftId })),
    }),
  )
  expect(
    await office.ask(boss, () => attendanceApi.putTime(shifts[0].id, { ...shifts[0], name: '大夜班' })),
  ).toMatchObject({
    code: 0,
  })
  expect((await office.ask(boss, () => attendanceApi.shiftCycleList({ ruleId }))).data.records).toMatchObject([
    { clockShiftCycleDaysName: '大夜班、休息' },
  ])

  at('2026-11-10T21:50:00')
  expect((await office.ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 1,
    clockDate: '2026-11-10',
    result: 1,
  })
  at('2026-11-11T06:03:00')
  expect((await office.ask(worker, () => attendanceApi.clockCheck({ ruleId, clockType: 3 }))).data).toBe(true)
  expect((await office.ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 0,
    clockDate: '2026-11-10',
    result: 1,
  })

  // Two nights; the first clock-out was forgotten, and is filed for the morning on which it was due.
  const nights = ['2026-11-13', '2026-11-14']
  await office.ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ...body,
      userClockShiftSchedules: [
        { userId, days: nights, clockShiftSchedules: nights.map(shiftDate => ({ shiftDate, shiftId: shifts[0].id })) },
      ],
    }),
  )
  for (const time of ['2026-11-13T21:50:00', '2026-11-14T21:50:00', '2026-11-15T06:03:00']) {
    at(time)
    await office.ask(worker, () => attendanceApi.clockIn(inside))
  }
  at('2026-11-15T10:00:00')
  const outs = async () => {
    const { data } = await office.ask(worker, () =>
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
    await office.ask(worker, () =>
      attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-13', endDate: '2026-11-13' }),
    )
  ).data.records
  const params = [
    ['repairType', '0'],
    ['clockAgainDate', String(new Date('2026-11-14T06:00:00+08:00').getTime())],
    ['reason', '忘记打卡'],
  ].map(([code, value]) => ({ code, value, name: '' }))
  expect(
    await office.ask(worker, () =>
      applicationApi.submit({
        applicationType: 51,
        clockTimeIntervalId,
        params,
        auditUser: [{ id: office.account(boss).id }],
      }),
    ),
  ).toMatchObject({ code: 0 })
  expect(await outs()).toEqual([
    [undefined, 1],
    ['2026-11-15 06:03:00', 0],
  ])
  const [{ id: applicationId }] = (await office.ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 1 })))
    .data.records
  await office.ask(boss, () => applicationApi.auditPass({ applicationId }))
  expect(await outs()).toEqual([
    ['2026-11-14 06:00:00', 1],
    ['2026-11-15 06:03:00', 0],
  ])
})

test('who is away may clock elsewhere; a missing punch is mended by an application within the rule', async () => {
  at('2026-11-11T20:00:00')
  const worker = '13800000002'
  await office.ask(boss, () =>
    attendanceApi.addRule(
      ruleOf(
        worker,
        '可补卡',
        {},
        {
          ALLOW_SPULLY_CLOCK_IN: '1',
          ALLOW_SPULLY_CLOCK_IN_FREQUENCY_MONTH_LIMIT: '2',
          OUT_CIRCLE_AREA_CLOCK_RESULT: '3',
        },
      ),
    ),
  )
  at('2026-11-12T09:30:00')
  expect(await office.ask(worker, () => attendanceApi.clockIn(elsewhere))).toMatchObject({ msg: '未到打卡范围' })
  at('2026-11-12T18:05:00')
  await office.ask(worker, () => attendanceApi.clockIn(inside))
  at('2026-11-13T10:00:00')
  const { id } = office.account(boss)
  const moment = String(new Date('2026-11-12T09:35:00+08:00').getTime())
  const mend = (side: string) => ({
    applicationType: 51,
    params: [
      ['repairType', side],
      ['clockAgainDate', moment],
      ['reason', '忘记打卡'],
    ].map(([code, value]) => ({ code, value, name: '' })),
    auditUser: [{ id }],
  })
  expect(await office.ask(worker, () => applicationApi.submit(mend('0')))).toMatchObject({
    msg: '该异常类型不支持补卡',
  })
  expect(await office.ask(worker, () => applicationApi.submit(mend('1')))).toMatchObject({ code: 0 })
  expect(await office.ask(worker, () => applicationApi.submit(mend('1'))), 'the same again').toMatchObject({
    msg: '补卡申请审批中，请勿重复提交',
  })
  const [day] = (
    await office.ask(worker, () =>
      attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-12', endDate: '2026-11-12' }),
    )
  ).data.records
  expect(day, 'still missing, but filed').toMatchObject({
    attendanceDetails: [{ clockInResult: 6, applicationVos: [] }],
    applicationVos: [{ name: '补卡', status: 0 }],
  })
  const [waiting] = (await office.ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 10 }))).data.records
  // Long after the deadline it may still pass.
  at('2027-02-01T10:00:00')
  expect(await office.ask(boss, () => applicationApi.auditPass({ applicationId: waiting.id }))).toMatchObject({
    code: 0,
  })
  const { data } = await office.ask(worker, () =>
    attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-12', endDate: '2026-11-12' }),
  )
  expect(data.records[0].attendanceDetails[0]).toMatchObject({ clockInTime: '2026-11-12 09:35:00', clockInResult: 3 })
})

test('who joins a department of a rule is covered, also after the rule was changed', async () => {
  const [head, joining] = ['13900000008', '13800000005'].map(mobile => office.account(mobile))
  const { memberships, departments, membership } = office.office.staff
  const { organizationId } = membership(head.id, office.office.staff.organizationsOf(head.id)[0].id)!
  const { id: objectId } = departments.first({ organizationId, name: '票务组' })!
  const ruleMembers = [
    { objectType: 3, objectId },
    { objectType: 4, objectId: head.id },
  ]
  const { data: made } = await office.ask(boss, () => attendanceApi.addRule({ ...ruleOf(boss, '票务'), ruleMembers }))
  const rulesOf = async (mobile: string) =>
    (await office.ask(mobile, () => attendanceApi.getCommuting())).data.map(({ name }) => name)
  const colleague = '13900000009'
  expect(await rulesOf(colleague), 'left out of the list').not.toContain('票务')

  memberships.change(membership(joining.id, organizationId)!.id, { departmentId: objectId })
  expect(await rulesOf(joining.mobile)).toContain('票务')
  const listed = async () =>
    (await office.ask(boss, () => attendanceApi.getClockList({ ruleId: made.id }))).data.records[0]
      .ruleMembers!.map(member => member.objectName)
      .sort()
  expect(await listed(), 'the schedule has a row for them').toEqual(['票务组', head.name, joining.name].sort())
  // Two managers had the rule open: each sends the list as they saw it, with their own change.
  const [ann, ben] = ['13900000005', '13900000006'].map(mobile => ({
    objectType: 4,
    objectId: office.account(mobile).id,
  }))
  for (const came of [[ann], [ben]])
    expect(
      await office.ask(boss, () =>
        attendanceApi.putClockAll(made.id, {
          name: '票务考勤',
          ruleMembers: [...ruleMembers, ...came],
          changed: { ruleMembers: { came, went: [] } },
        }),
      ),
    ).toMatchObject({ code: 0 })
  for (const mobile of [joining.mobile, '13900000005', '13900000006'])
    expect(await rulesOf(mobile), mobile).toContain('票务考勤')
  expect(await rulesOf(colleague)).not.toContain('票务考勤')
  await office.ask(boss, () =>
    attendanceApi.putClockAll(made.id, {
      changed: {
        ruleMembers: {
          came: [{ objectType: 4, objectId: office.account(colleague).id }],
          went: [ann, { objectType: 4, objectId: joining.id }],
        },
      },
    }),
  )
  expect(await rulesOf(colleague)).toContain('票务考勤')
  for (const mobile of [joining.mobile, '13900000005']) expect(await rulesOf(mobile)).not.toContain('票务考勤')

  // Whoever goes to another department leaves its rule, though the list once named them.
  memberships.change(membership(head.id, organizationId)!.id, {
    departmentId: departments.first({ organizationId, name: '舞台技术组' })!.id,
  })
  expect(await rulesOf(head.mobile)).not.toContain('票务考勤')
  memberships.remove(membership(office.account(colleague).id, organizationId)!.id)
  const { name } = office.account('13900000006')
  expect(await listed()).toEqual(['票务组', name].sort())
  expect((await office.ask(boss, () => attendanceApi.delRule(made.id))).msg).toBe(`删除成功，${name}现在没有打卡规则`)
})

test("two managers can't give a day two sets of times, nor take the last one away", async () => {
  const [rule] = (await office.ask(boss, () => attendanceApi.getClockList())).data.records.filter(
    it => it.name === '上班',
  )
  const [{ id, ...set }] = rule.clockShifts
  const [times] = set.clockShiftTimeIntervals!
  const add = async (more: object) =>
    (await office.ask(boss, () => attendanceApi.addTime({ ...set, ruleId: rule.id, ...more }))).msg
  expect(await add({ week: '5,6' })).toBe('当前日期已被占用')
  expect(
    await add({
      week: '6',
      clockShiftTimeIntervals: [times, { ...times, clockInTime: '17:00', clockOutTime: '20:00' }],
    }),
  ).toBe('请设置合理的时间段')
  expect(await office.ask(boss, () => attendanceApi.delTime(id))).toMatchObject({ msg: '至少需要一个班次' })
})

test('where the rule asks for a face, only the enrolled one clocks in', async () => {
  at('2027-02-02T08:50:00')
  const worker = '13800000002'
  const [rule] = (await office.ask(worker, () => attendanceApi.getCommuting())).data
  const ruleCommutingParams = rule.ruleCommutingParams.map(param =>
    param.code === 'CLOCK_IN_TAKE_PHOTOS' ? { ...param, value: '1' } : param,
  )
  await office.ask(boss, () => attendanceApi.putClockAll(rule.id, { ruleCommutingParams }))

  const face = (shift: number) => Array.from({ length: 128 }, (_, at) => Math.sin(at + shift) / 8)
  const clock = async (faceMeasure?: number[]) =>
    (await office.ask(worker, () => attendanceApi.clockIn({ ...inside, faceImage: 'A'.repeat(200_000), faceMeasure })))
      .msg
  expect((await office.ask(worker, () => attendanceApi.faceCheck())).data).toBe(false)
  expect(await clock(face(0))).toBe('您还未录入人脸信息')
  expect((await office.ask(worker, () => attendanceApi.addFaceInfo({ images: ['AAAA'] }))).msg).toBe(
    '照片中未检测到人脸，请重新采集',
  )
  expect(
    await office.ask(worker, () => attendanceApi.addFaceInfo({ images: ['A'.repeat(300_000)], faceMeasure: face(0) })),
  ).toEqual({
    code: 0,
    msg: '上传成功',
    data: null,
  })
  // So does who waits to be let in.
  const newcomer = await office.ask('13800000009', () =>
    attendanceApi.addFaceInfo({ images: ['A'.repeat(300_000)], faceMeasure: face(0) }),
  )
  expect(newcomer.msg).toBe('上传成功')
  expect((await office.ask(worker, () => attendanceApi.faceCheck())).data).toBe(true)
  expect(await clock()).toBe('照片中未检测到人脸，请重新拍照')
  expect(await clock(face(1))).toBe('人脸与录入信息不符，请重新拍照')
  expect(await clock(face(0.1))).toBe('打卡成功')
})

test.each([
  ['at a clock place', 31.23054, 121.47122, '海澜大剧院'],
  ['near one', 31.2365, 121.47122, '距海澜大剧院约660米'],
  ['in another city', 22.53, 113.93, '广东省深圳市南山区附近'],
  ['at sea', 10, 150, '北纬10.0000，东经150.0000'],
])('a position has words: %s', async (_, lat, lng, words) => {
  expect((await office.ask(staff, () => attendanceApi.getlocationToAddress({ lat, lng, from: 1 }))).data).toEqual({
    showapi_res_body: { formatted_address: words },
  })
})

test('each kind of reminder stands until the next of its kind; free hours are reminded of re-clocks, too', async () => {
  at('2027-03-01T07:00:00')
  const [ann, ben] = ['13900000014', '13900000016']
  const mending = { ALLOW_SPULLY_CLOCK_IN: '1', SPULLY_CLOCK_IN_REMINDER: '1', SPULLY_CLOCK_IN_REMINDER_DATE: '0,3' }
  const duty = {
    specialDate: '2027-03-06',
    isNeedClock: 1,
    isTimeInterval: 0,
    isRepeat: 0,
    specialDateClockTimes: [{ clockInTime: '10:30', clockOutTime: '16:00' }],
    reason: '值班',
  }
  await office.ask(boss, () => attendanceApi.addRule(ruleOf(ann, '坐班提醒', {}, mending)))
  await office.ask(boss, () =>
    attendanceApi.addRule(
      ruleOf(
        ben,
        '自由提醒',
        {
          clockType: 4,
          clockShifts: [{ week: '1,2,3,4,5', isWorkday: 1, workDuration: 480, startNewDayClockTime: '00:00' }],
          specialDates: [duty],
        },
        mending,
      ),
    ),
  )
  // Nobody comes on Tuesday.
  for (const time of ['02T12:00:00', '03T08:59:00', '03T09:00:00', '03T18:00:00']) {
    at(`2027-03-${time}`)
    await office.office.scheduledJobs.tick()
  }
  const reminders = async (mobile: string) =>
    (await office.ask(mobile, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data.records.flatMap(
      ({ name, operateType }) => (operateType === reminderKinds.shifts ? [] : name),
    )
  expect((await reminders(ann)).sort()).toEqual(
    ['上班打卡提醒', '下班打卡提醒', '您有考勤异常待处理，请及时补卡'].sort(),
  )
  expect(await reminders(ben)).toEqual(['您有考勤异常待处理，请及时补卡'])
  at('2027-03-06T10:30:00')
  await office.office.scheduledJobs.tick()
  expect(await reminders(ben), 'a date with times of its own').toContain('上班打卡提醒')
  const [{ clockShifts }] = (await office.ask(ben, () => attendanceApi.getCommuting())).data
  expect(
    clockShifts.map(({ date }) => date),
    'told apart from the hours of each week',
  ).toEqual(['2027-03-06', undefined])
})

test('work that begins at midnight is clocked the evening before', async () => {
  at('2027-04-05T12:00:00')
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
  } = await office.ask(boss, () =>
    attendanceApi.addRule(ruleOf(worker, '三班', { clockType: 3, clockShifts: [midnight] })),
  )
  const [{ id: shiftId }] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const [, rest] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const schedule = {
    userId: office.account(worker).id,
    days: ['2027-04-05', '2027-04-06'],
    clockShiftSchedules: [
      { shiftDate: '2027-04-05', shiftId: rest.id },
      { shiftDate: '2027-04-06', shiftId },
    ],
  }
  await office.ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      startDate: '2027-04-06 00:00:00',
      endDate: '2027-04-30 23:59:59',
      userClockShiftSchedules: [schedule],
    }),
  )

  at('2027-04-05T22:50:00')
  expect((await office.ask(worker, () => attendanceApi.clockIn(inside))).msg).toBe('未到打卡时间')
  at('2027-04-05T23:50:00')
  expect((await office.ask(worker, () => attendanceApi.clockCheck({ ruleId, clockType: 3 }))).data).toBe(true)
  expect((await office.ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 1,
    clockDate: '2027-04-06',
    result: 1,
  })
  at('2027-04-06T08:05:00')
  expect((await office.ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 0,
    clockDate: '2027-04-06',
    result: 1,
  })
  const { data } = await office.ask(worker, () =>
    attendanceApi.getAttendanceRecordMe({ startDate: '2027-04-05', endDate: '2027-04-06' }),
  )
  expect(data.records).toMatchObject([
    {
      attendanceDate: '2027-04-06',
      attendanceDetails: [{ clockInTime: '2027-04-05 23:50:00', clockInResult: 1, clockOutResult: 1 }],
    },
  ])
})

test('a shift chosen by oneself may be changed until the first punch, a planned one not', async () => {
  at('2027-04-12T09:30:00')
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
  } = await office.ask(boss, () =>
    attendanceApi.addRule(ruleOf(worker, '自选', { clockType: 3, selfChooseShift: 1, clockShifts })),
  )
  const [early, late] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const choose = async ({ id: shiftId }: { id: Id }) =>
    (await office.ask(worker, () => attendanceApi.chooseShiftMe({ ruleId, shiftDate: getFormattedDate(), shiftId })))
      .msg
  const chosen = async () => (await office.ask(worker, () => attendanceApi.getCommuting())).data[0].chosenShiftId
  expect(await choose(early)).toBe('选择成功')
  expect(await chosen()).toBe(early.id)
  expect(await choose(late)).toBe('选择成功')
  expect((await office.ask(worker, () => attendanceApi.clockIn(inside))).data).toMatchObject({
    clockDirection: 1,
    result: 1,
  })
  expect(await chosen()).toBeUndefined()
  expect(await choose(early)).toBe('今日已打卡，不能更换班次')

  const schedule = {
    userId: office.account(worker).id,
    clockShiftSchedules: [{ shiftDate: '2027-04-13', shiftId: early.id }],
  }
  await office.ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      startDate: '2027-04-13 00:00:00',
      endDate: '2027-04-30 23:59:59',
      userClockShiftSchedules: [schedule],
    }),
  )
  at('2027-04-13T07:00:00')
  expect(await choose(late)).toBe('今日已排班，无需选择班次')
})
