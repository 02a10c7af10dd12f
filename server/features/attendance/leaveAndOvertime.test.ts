import { describe, expect, test } from 'vitest'
import { applicationApi, attendanceApi, noticeApi, personnelProfileApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { leave, overtime, reclock } from '~/model/rules/applicationTypes'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, inside, interval, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, organizationId, punch, apply, sheet } = clockingOffice('2026-11-02T07:00:00')
const [filer, clerk, other] = ['13800000003', '13800000004', '13900000011']
const lastOf = async (mobile: string, { ask } = office()) => {
  const { data } = await ask(mobile, () => applicationApi.myApplication({ applicationType: leave, pageSize: 1 }))
  return Number(data.records[0].id)
}
const recall = async (mobile: string, application: number, { ask } = office()) =>
  (await ask(mobile, () => applicationApi.applicationRevoke(application, {}))).code === 0
const detail = async (mobile: string, applicationId: number, { ask } = office()) =>
  (await ask(mobile, () => applicationApi.auditDetail({ applicationId }))).data

test('agreed leave is taken back by whoever has no gain by it', async () => {
  await office().ask(boss, () => attendanceApi.addRule(clockRule('办公', [filer, other].map(member)) as never))
  const { staff } = office().office
  staff.memberships.change(staff.membership(id(clerk), organizationId())!.id, { roles: ['ROLE_PERSONNEL_MANAGER'] })
  const ask = async (who: string, first: string, last = first) => {
    expect(
      await apply(who, leave, { startDate: `${first} 09:00:00`, endDate: `${last} 18:00:00`, leaveType: '1' }),
    ).toBe('审批通过')
    return lastOf(who)
  }
  await at('2026-11-03T08:00:00')
  const [gone, next, own] = [
    await ask(filer, '2026-11-04', '2026-11-06'),
    await ask(filer, '2026-11-09', '2026-11-13'),
    await ask(clerk, '2026-11-04'),
  ]
  const slip = await ask(other, '2026-11-02')
  const may = async (who: string, application: number) => !!(await detail(who, application))?.mayRecall
  // Whoever agreed has until midnight.
  expect([await may(boss, slip), await may(other, slip)]).toEqual([true, false])
  expect(await recall(boss, slip)).toBe(true)
  expect(await detail(other, slip)).toMatchObject({ status: 2, auditProcess: expect.anything() })

  await at('2026-11-11T12:00:00')
  expect(await may(filer, gone), 'days gone by').toBe(false)
  expect([await may(clerk, gone), await may(clerk, own), await may(boss, own)]).toEqual([true, false, true])
  // Back early: the rest ends, what lies before stays.
  expect(await recall(filer, next)).toBe(true)
  expect((await detail(filer, next)).status).toBe(1)
  await at('2026-11-14T09:00:00')
  const lines = await sheet(filer, '2026-11-09', '2026-11-13')
  expect(lines.map(line => line['请假（小时）'] ?? '')).toEqual(['9', '9', '9', '', ''])
  expect(lines.at(-1)!['旷工（分钟）']).toBe('540')
  expect(await recall(clerk, gone)).toBe(true)
  expect((await sheet(filer, '2026-11-04'))[0]['旷工（分钟）']).toBe('540')
})

test('a last day ends with its shift', async () => {
  const [worker, absent, late] = ['13900000016', '13900000017', '13900000013']
  const {
    data: { id: ruleId },
  } = await office().ask(boss, () =>
    attendanceApi.addRule(
      clockRule('夜里', [worker, absent, late].map(member), { clockType: 3, clockShifts: [shifts.night] }),
    ),
  )
  const [{ id: shiftId }] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const userClockShiftSchedules = [worker, absent, late].map(mobile => ({
    userId: id(mobile),
    clockShiftSchedules: ['2026-11-16', '2026-11-17'].map(shiftDate => ({ shiftDate, shiftId })),
  }))
  await office().ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      startDate: '2026-11-14 00:00:00',
      endDate: '2026-12-31 23:59:59',
      userClockShiftSchedules,
    }),
  )
  const leaves = (mobile: string, leaveOfficeDate: string) =>
    apply(mobile, 44, { department: [{ name: '-' }], leaveOfficeDate, leaveOfficeReason: '1' })
  for (const mobile of [worker, absent]) expect(await leaves(mobile, '2026-11-16')).toBe('审批通过')
  await at('2026-11-16T12:00:00')
  expect(await leaves(late, '2026-11-15')).toBe('审批通过')
  await at('2026-11-16T21:50:00')
  await punch(worker)
  await at('2026-11-17T00:00:10')
  const left = () =>
    [worker, absent, late].map(mobile => !office().office.staff.membership(id(mobile), organizationId()))
  expect(left(), 'whose last day had gone by waits for no night').toEqual([false, false, true])
  await at('2026-11-17T06:05:00')
  expect(await punch(worker)).toBe('打卡成功')
  await at('2026-11-17T10:01:00')
  expect(left()).toEqual([true, true, true])
  await at('2026-11-18T12:00:00')
  const rows = office()
    .office.store.query(
      'SELECT userId, date, state, absentMinutes FROM day WHERE date >= ? AND userId IN (?, ?) AND state < 3 ORDER BY userId',
    )
    .all('2026-11-16', id(worker), id(absent))
  expect(rows).toEqual([
    { userId: id(worker), date: '2026-11-16', state: 1, absentMinutes: 0 },
    { userId: id(absent), date: '2026-11-16', state: 0, absentMinutes: 480 },
  ])
})

test('a past day is mended by the rule under which it was', async () => {
  const worker = '13900000018'
  const {
    data: { id: ruleId },
  } = await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('可补卡', [member(worker)], {}, { ALLOW_SPULLY_CLOCK_IN: '1' })),
  )
  await at('2026-11-19T12:00:00')
  await at('2026-11-20T00:00:10')
  await office().ask(boss, () => attendanceApi.delRule(ruleId))
  await office().ask(boss, () => attendanceApi.addRule(clockRule('不可补卡', [member(worker)])))
  await at('2026-11-21T12:00:00')
  const mend = (date: string) => apply(worker, 51, { repairType: '1', clockAgainDate: `${date} 09:00:00` })
  expect([await mend('2026-11-19'), await mend('2026-11-20')]).toEqual(['审批通过', '管理员未设置可补卡功能'])
})

test('the office counts for itself how long a car is away', async () => {
  await office().ask('13800000005', () =>
    applicationApi.submit({
      applicationType: 25,
      auditUser: [{ id: id(boss) }],
      params: paramsOf(fieldsOf(kindOf(25)!), {
        reason: '-',
        startDate: '2026-11-23 09:00:00',
        endDate: '2026-11-23 18:00:00',
        userCarDuration: '0.1',
        userCarDestination: '-',
        carType: '1',
      }),
    }),
  )
  const { records } = (await office().ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 500 }))).data
  const { params } = records.at(-1)!
  expect(params.find(({ code }) => code === 'userCarDuration')!.value).toBe('9')
})

test('whoever works beyond midnight on their last day still clocks out', async () => {
  const people = ['13900000019', '13900000020', '13900000021']
  const [late, forgot, onlyLeft] = people
  await at('2026-11-30T07:00:00')
  await office().ask(boss, () => attendanceApi.addRule(clockRule('晚班', people.map(member)) as never))
  for (const mobile of people)
    expect(
      await apply(mobile, 44, {
        department: [{ name: '-' }],
        leaveOfficeDate: '2026-12-01',
        leaveOfficeReason: '1',
      }),
    ).toBe('审批通过')
  await at('2026-12-01T08:50:00')
  for (const mobile of [late, forgot]) await punch(mobile)
  await at('2026-12-01T18:10:00')
  expect(await punch(onlyLeft)).toBe('打卡成功')
  await at('2026-12-02T00:20:00')
  expect(await punch(late)).toBe('打卡成功')
  await at('2026-12-02T00:25:00')
  const left = () => people.map(mobile => !office().office.staff.membership(id(mobile), organizationId()))
  expect(left()).toEqual([true, false, true])
  await at('2026-12-02T04:01:00')
  expect(left()).toEqual([true, true, true])
})

test('a departure that was a slip changes no day, also where its day had gone by long ago', async () => {
  const { staff } = office().office
  const { id: _, ...place } = staff.membership(id(filer), organizationId())!
  const [slip, twin] = ['15200000001', '15200000002'].map(mobile => {
    const { id: userId } = staff.addAccount({ mobile, name: mobile, isRealName: 1 })
    staff.memberships.add({ ...place, userId })
    return mobile
  })
  await at('2026-12-02T08:00:00')
  await office().ask(boss, () => attendanceApi.addRule(clockRule('照常', [slip, twin].map(member)) as never))
  const each = async (moment: string) => {
    await at(moment)
    for (const mobile of [slip, twin]) expect(await punch(mobile)).toBe('打卡成功')
  }
  await each('2026-12-03T08:50:00')
  await each('2026-12-03T18:10:00')
  await each('2026-12-07T08:50:00')
  await at('2026-12-07T12:00:00')
  const departure = { department: [{ name: '-' }], leaveOfficeDate: '2026-11-20', leaveOfficeReason: '1' }
  expect(await apply(slip, 44, departure)).toBe('审批通过')
  await at('2026-12-07T12:30:00')
  const { records } = (await office().ask(boss, () => applicationApi.audit({ result: '1', pageSize: 1 }))).data
  expect(await recall(boss, Number(records[0].id))).toBe(true)
  await each('2026-12-07T18:10:00')
  await at('2026-12-09T09:00:00')
  const days = async (mobile: string) =>
    (await sheet(mobile, '2026-12-02', '2026-12-08')).map(line => [line['旷工（分钟）'], line['日期'], line['班次']])
  expect(await days(slip)).toEqual(await days(twin))
  expect(await days(twin)).toHaveLength(5)
})

describe('a day as it should have been', () => {
  const { office, boss, at, id, member, punch, apply, sheet } = clockingOffice('2026-10-30T07:00:00')

  /** Two who do the same as others, without their mistakes. */
  const [works, asWorks, stays, asStays, ruleless] = [
    '13800000003',
    '13900000015',
    '13800000004',
    '13900000016',
    '13900000014',
  ]
  const recall = async (who: string, application: number) =>
    (await office().ask(who, () => applicationApi.applicationRevoke(application, {}))).msg
  /** Agreed to; the id of the application. */
  const agree = async (who: string, type: number, values: object) => {
    expect(await apply(who, type, { leaveType: '1', ...values })).toBe('审批通过')
    const { data } = await office().ask(who, () => applicationApi.myApplication({ pageSize: 1 }))
    return Number(data.records[0].id)
  }

  /** Without what names the person. */
  const plain = (lines: Record<string, string>[]) =>
    lines.map(({ 姓名: _, 部门: __, 手机号: ___, 工号: ____, ...line }) => line)
  const between = (first: string, last = first) => ({ startDate: `${first} 09:00:00`, endDate: `${last} 18:00:00` })
  const elsewhere = { lat: 31.3, lon: 121.3, address: '别处' }
  const members = (...mobiles: string[]) => mobiles.map(member)

  test('agreed leave, overtime and re-clocks are taken back: the days read as if they had never been', async () => {
    const rule = clockRule('办公', members(works, asWorks, stays, asStays), {}, { ALLOW_SPULLY_CLOCK_IN: '1' })
    await office().ask(boss, () => attendanceApi.addRule(rule))
    // Nobody misses anything on their first day under a rule.
    await at('2026-11-02T07:00:00')
    const [monday, friday] = ['2026-11-02', '2026-11-06']
    for (const who of [works, stays, ruleless]) {
      const quota = { userId: id(who), year: 2026, leaveType: 0, isLimit: 1, leaveUnit: 1, duration: 5, seen: '' }
      await office().ask(boss, () => personnelProfileApi.setLeaveMemberList({ members: [quota] }))
    }
    const taken = new Map<string, number>()
    for (const who of [works, stays, ruleless]) taken.set(who, await agree(who, leave, between(monday, friday)))
    const saturday = { startDate: '2026-11-07 09:00:00', endDate: '2026-11-07 19:00:00' }
    const extra = await agree(stays, overtime, saturday)
    for (let day = monday; day <= friday; day = dayAfter(day))
      for (const time of ['08:55', '18:05']) {
        await at(`${day}T${time}:00`)
        for (const who of [works, asWorks]) await punch(who)
      }
    await at('2026-11-09T10:00:00')
    // Nobody came at all, and a re-clock says they had.
    const again = { repairType: '1', clockAgainDate: `${friday} 09:00:00` }
    expect(plain(await sheet(works, monday, friday))).not.toEqual(plain(await sheet(asWorks, monday, friday)))
    expect((await sheet(stays, '2026-11-07'))[0]?.['加班（小时）']).toBe('9')
    // Of days gone by HR decides.
    expect(await recall(boss, extra)).toBe('撤回成功')

    for (const [who, as] of [
      [works, asWorks],
      [stays, asStays],
    ]) {
      expect(await recall(boss, taken.get(who)!)).toBe('撤回成功')
      expect(plain(await sheet(who, monday, '2026-11-08'))).toEqual(plain(await sheet(as, monday, '2026-11-08')))
    }
    const mended = await agree(stays, reclock, again)
    expect(plain(await sheet(stays, friday))).not.toEqual(plain(await sheet(asStays, friday)))
    expect(await recall(boss, mended)).toBe('撤回成功')
    expect(plain(await sheet(stays, friday))).toEqual(plain(await sheet(asStays, friday)))

    expect(await recall(ruleless, taken.get(ruleless)!), 'whoever took it').not.toBe('撤回成功')
    const { records } = (await office().ask(works, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data
    expect(records[0].name).toContain('驳回')
  })

  test('who is away may clock elsewhere; a missing punch is mended by an application within the rule', async () => {
    await at('2026-11-11T20:00:00')
    const worker = '13800000002'
    await office().ask(boss, () =>
      attendanceApi.addRule(
        clockRule(
          '可补卡',
          [member(worker)],
          {},
          {
            ALLOW_SPULLY_CLOCK_IN: '1',
            ALLOW_SPULLY_CLOCK_IN_FREQUENCY_MONTH_LIMIT: '2',
            OUT_CIRCLE_AREA_CLOCK_RESULT: '3',
          },
        ),
      ),
    )
    await at('2026-11-12T09:30:00')
    expect(await office().ask(worker, () => attendanceApi.clockIn(elsewhere))).toMatchObject({ msg: '未到打卡范围' })
    await at('2026-11-12T18:05:00')
    await office().ask(worker, () => attendanceApi.clockIn(inside))
    await at('2026-11-13T10:00:00')
    const { id } = office().account(boss)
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
    expect(await office().ask(worker, () => applicationApi.submit(mend('0')))).toMatchObject({
      msg: '该异常类型不支持补卡',
    })
    expect(await office().ask(worker, () => applicationApi.submit(mend('1')))).toMatchObject({ code: 0 })
    expect(await office().ask(worker, () => applicationApi.submit(mend('1'))), 'the same again').toMatchObject({
      msg: '补卡申请审批中，请勿重复提交',
    })
    const [day] = (
      await office().ask(worker, () =>
        attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-12', endDate: '2026-11-12' }),
      )
    ).data.records
    expect(day, 'still missing, but filed').toMatchObject({
      attendanceDetails: [{ clockInResult: 6, applicationVos: [] }],
      applicationVos: [{ name: '补卡', status: 0 }],
    })
    const { records } = (await office().ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 500 }))).data
    const waiting = records.at(-1)!
    // Long after the deadline it may still pass.
    await at('2027-02-01T10:00:00')
    expect(await office().ask(boss, () => applicationApi.auditPass({ applicationId: waiting.id }))).toMatchObject({
      code: 0,
    })
    const { data } = await office().ask(worker, () =>
      attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-12', endDate: '2026-11-12' }),
    )
    expect(data.records[0].attendanceDetails[0]).toMatchObject({ clockInTime: '2026-11-12 09:35:00', clockInResult: 3 })
  })
  test('a forgotten clock-out after midnight is mended by the hour at which they went home', async () => {
    const [worker, date, next] = ['13900000011', '2027-03-02', '2027-03-03']
    await office().ask(boss, () =>
      attendanceApi.addRule(clockRule('加班', members(worker), {}, { ALLOW_SPULLY_CLOCK_IN: '1' })),
    )
    await at(`${date}T08:55:00`)
    await punch(worker)
    expect(await apply(worker, overtime, { startDate: `${date} 18:00:00`, endDate: `${next} 00:30:00` })).toBe(
      '审批通过',
    )
    await at(`${next}T08:55:00`)
    await punch(worker)
    const details = async () =>
      (await office().ask(worker, () => attendanceApi.getAttendanceRecordMe({ startDate: date, endDate: date }))).data
        .records[0].attendanceDetails
    const [{ timeIntervalId: clockTimeIntervalId }] = await details()
    const went = { repairType: '0', clockAgainDate: `${next} 00:30:00` }
    expect(await apply(worker, reclock, went, { clockTimeIntervalId })).toBe('审批通过')
    expect(await details()).toMatchObject([{ clockOutTime: `${next} 00:30:00`, clockOutResult: 1 }])
    const lines = await sheet(worker, date, next)
    expect(lines.map(line => [line['加班（小时）'], line['假勤']].join(' '))).toEqual(['6.5 加班、补卡', ' '])
  })
  test('who stays from a night to the end of an early shift puts both of them right on the next day', async () => {
    const [night, early, after] = ['2027-03-08', '2027-03-09', '2027-03-10']
    const nurses = { '13900000012': undefined, '13900000017': '06:55', '13900000018': '07:05' }
    const people = Object.keys(nurses)
    const clockShifts = [
      {
        name: '夜班',
        clockShiftTimeIntervals: [interval('21:00', '07:00', ['19:00', '23:59'], ['02:00', '23:59'], 1)],
      },
      { name: '早班', clockShiftTimeIntervals: [interval('07:00', '15:00', ['05:00', '14:59'], ['07:01', '23:59'])] },
    ]
    const rule = clockRule(
      '护理',
      members(...people),
      { clockType: byShifts, clockShifts },
      { ALLOW_SPULLY_CLOCK_IN: '1' },
    )
    const { id: ruleId } = (await office().ask(boss, () => attendanceApi.addRule(rule as never))).data
    const all = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
    const clockShiftSchedules = clockShifts.map(({ name }, at) => ({
      shiftDate: [night, early][at],
      shiftId: all.find(it => it.name === name)!.id,
    }))
    const userClockShiftSchedules = people.map(who => ({ userId: id(who), days: [night, early], clockShiftSchedules }))
    const range = { startDate: night, endDate: early }
    await office().ask(boss, () => attendanceApi.saveShiftSchedule({ ruleId, ...range, userClockShiftSchedules }))
    for (const [time, pressing] of [
      [`${night}T20:50`, people],
      ...Object.entries(nurses).flatMap(([who, time]) => (time ? [[`${early}T${time}`, [who]] as const] : [])),
      [`${early}T15:02`, people],
    ] as [string, string[]][]) {
      await at(`${time}:00`)
      for (const who of pressing) await punch(who)
    }
    await at(`${after}T09:00:00`)
    for (const who of people) {
      const details = async () =>
        (await office().ask(who, () => attendanceApi.getAttendanceRecordMe(range))).data.records.flatMap(
          ({ attendanceDetails }) => attendanceDetails,
        )
      const [{ clockOutResult, timeIntervalId: ofNight }, { clockInResult, timeIntervalId: ofEarly }] = await details()
      expect([clockOutResult, clockInResult], who).toContain(6)
      for (const [repairType, clockTimeIntervalId, result] of [
        ['0', ofNight, clockOutResult],
        ['1', ofEarly, clockInResult],
      ] as const)
        if (result !== 1)
          expect(
            await apply(who, reclock, { repairType, clockAgainDate: `${early} 07:00:00` }, { clockTimeIntervalId }),
          ).toBe('审批通过')
      expect(
        (await details()).flatMap(it => [it.clockInResult, it.clockOutResult]),
        who,
      ).toEqual([1, 1, 1, 1])
    }
  })
})

describe('a leave that is under way', () => {
  const { office, boss, at, id, member, organizationId, punch, apply, sheet } = clockingOffice('2026-11-15T07:00:00')
  test('ends with the day, or when they come; what has gone by goes only by a second word', async () => {
    const { staff } = office().office
    staff.memberships.change(staff.membership(id(clerk), organizationId())!.id, { roles: ['ROLE_PERSONNEL_MANAGER'] })
    const [home, back, comes, stays, half] = ['13800000002', '13900000014', '13900000015', '13900000019', '13900000021']
    const people = [home, back, comes, stays, half]
    await at('2026-11-15T08:00:00')
    await office().ask(boss, () => attendanceApi.addRule(clockRule('前台', people.map(member))))
    const papers = new Map<string, number>()
    const file = async (who: string, from: string, to: string) => {
      expect(await apply(who, leave, { startDate: `${from}:00`, endDate: `${to}:00`, leaveType: '1' })).toBe('审批通过')
      papers.set(who, await lastOf(who, office()))
    }
    for (const who of [home, back, comes]) await file(who, '2026-11-16 09:00', '2026-11-20 18:00')
    await file(stays, '2026-11-18 09:00', '2026-11-20 18:00')
    await file(half, '2026-11-18 13:00', '2026-11-18 18:00')
    const takeBack = (by: string, who: string) => recall(by, papers.get(who)!, office())
    const press = async (time: string, ...who: string[]) => {
      await at(`2026-11-${time}:00`)
      for (const one of who) expect(await punch(one)).toBe('打卡成功')
    }

    await press('18T08:50', stays, half)
    await at('2026-11-18T09:30:00')
    expect([await takeBack(comes, comes), await takeBack(stays, stays)]).toEqual([true, true])
    expect(
      (await detail(comes, papers.get(comes)!, office())).mayRecall,
      'they have nothing left to give up',
    ).toBeUndefined()
    await press('18T14:00', back, comes)
    await at('2026-11-18T15:00:00')
    // By HR, for whoever came at two.
    expect([await takeBack(clerk, back), await takeBack(home, home), await takeBack(half, half)]).toEqual(
      Array(3).fill(true),
    )
    await press('18T18:05', back, comes, stays)
    await press('19T08:50', ...people)
    await press('19T18:05', ...people)
    const told = async (who: string) =>
      (await sheet(who, '2026-11-16', '2026-11-19')).map(
        line => `${line['请假（小时）'] ?? ''}/${line['旷工（分钟）'] ?? ''}`,
      )
    await at('2026-11-20T08:00:00')
    expect(Object.fromEntries(await Promise.all(people.map(async who => [who, await told(who)])))).toEqual({
      [home]: ['9/', '9/', '9/', '/'],
      [back]: ['9/', '9/', '5/', '/'],
      [comes]: ['9/', '9/', '5/', '/'],
      // There all the time: only until they took it back.
      [stays]: ['/540', '/540', '0.5/', '/'],
      [half]: ['/540', '/540', '5/', '/'],
    })
    const { records } = (await office().ask(back, () => noticeApi.querynoticelist({ typeCode: 'APPROVAL' }))).data
    expect(records[0].name).toMatch(/的请假已提前结束$/)
    expect(await takeBack(clerk, back)).toBe(true)
    expect(await told(back)).toEqual(['/540', '/540', '/', '/'])
  })

  test('of a day that they take back they lose what they were away, whatever they clock or file afterwards', async () => {
    const day = '2026-11-24'
    const all = ['09:00', '18:00']
    const afternoon = ['13:00', '18:00']
    /** What each does when: clocks, takes it back, or files another paper. */
    const table: [
      about: string,
      leave: string[],
      does: Record<string, 'clocks' | 'takes back' | [number, ...string[]]>,
      hours: string[],
    ][] = [
      ['comes all the same', all, { '08:50': 'clocks', '09:10': 'takes back', '18:05': 'clocks' }, ['0.2']],
      ['the afternoon alone', afternoon, { '08:50': 'clocks', '13:30': 'takes back', '18:05': 'clocks' }, ['0.5']],
      [
        'is called back while they are away',
        afternoon,
        { '08:50': 'clocks', '13:02': 'clocks', '14:00': 'takes back', '15:00': 'clocks', '18:05': 'clocks' },
        ['2'],
      ],
      ['comes later', all, { '10:00': 'takes back', '14:00': 'clocks', '18:05': 'clocks' }, ['5']],
      ['came before', all, { '11:00': 'clocks', '11:30': 'takes back', '18:05': 'clocks' }, ['2']],
      ['stays at home', all, { '10:00': 'takes back' }, ['9']],
      [
        'goes home at noon instead',
        all,
        { '08:50': 'clocks', '09:10': 'takes back', '09:20': [leave, ...afternoon] },
        ['0.2', '5'],
      ],
      [
        'and stays late',
        all,
        { '08:50': 'clocks', '09:10': 'takes back', '09:20': [overtime, '18:00', '20:00'], '20:05': 'clocks' },
        ['0.2'],
      ],
      ['needn’t clock', all, { '09:10': 'takes back' }, ['0.2']],
    ]
    const { staff } = office().office
    const { records } = (await office().ask(boss, () => attendanceApi.getUnruled())).data
    const people = records.slice(-table.length).map(({ userId }) => staff.accounts.get(userId)!.mobile)
    await at('2026-11-22T08:00:00')
    const rule = clockRule('今天', people.map(member), { ruleWhiteList: people.slice(-1).map(member) })
    expect(await office().ask(boss, () => attendanceApi.addRule(rule))).toMatchObject({ code: 0 })
    const file = async (who: string, type: number, [from, to]: string[]) =>
      expect(
        await apply(who, type, { startDate: `${day} ${from}:00`, endDate: `${day} ${to}:00`, leaveType: '1' }),
      ).toBe('审批通过')
    for (const [index, [, period]] of table.entries()) await file(people[index], leave, period)
    const papers = await Promise.all(people.map(who => lastOf(who, office())))
    const deeds = table.flatMap(([, , does], index) =>
      Object.entries(does).map(([time, deed]) => ({ time, deed, index })),
    )
    await at(`${day}T09:05:00`)
    const atOnce = await Promise.all(
      people.map(async (who, index) => !!(await detail(who, papers[index], office())).endsAtOnce),
    )
    expect(atOnce, 'the question says what happens to them').toEqual(table.map(([about]) => about === 'needn’t clock'))
    for (const { time, deed, index } of deeds.toSorted((one, other) => one.time.localeCompare(other.time))) {
      await at(`${day}T${time}:00`)
      const who = people[index]
      if (deed === 'clocks') expect(await punch(who)).toBe('打卡成功')
      else if (deed === 'takes back') expect(await recall(who, papers[index], office())).toBe(true)
      else await file(who, deed[0], deed.slice(1) as string[])
    }
    await at('2026-11-25T08:00:00')
    for (const [index, [about, , , hours]] of table.entries()) {
      const [line] = await sheet(people[index], day)
      const sum = hours.reduce((all, one) => all + Number(one), 0)
      expect(`${line?.['请假（小时）'] ?? ''}`, about).toBe(String(sum))
    }
  })

  test('of leave that was taken back they are blamed for no hour of it, and lose none that they worked', async () => {
    const day = '2026-12-01'
    const [forgets, eats] = ['13800000005', '13900000010']
    await at('2026-11-29T08:00:00')
    const intervals = [
      interval('09:00', '12:00', ['04:00', '11:59'], ['09:01', '12:29']),
      interval('13:00', '18:00', ['12:30', '17:59'], ['13:01', '23:59']),
    ]
    const halves = { clockShifts: [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: intervals }] }
    for (const rule of [clockRule('整天', [member(forgets)]), clockRule('两段', [member(eats)], halves)])
      expect(await office().ask(boss, () => attendanceApi.addRule(rule))).toMatchObject({ code: 0 })
    const papers = new Map<string, number>()
    for (const [who, from, to] of [
      [forgets, '00:00', '23:59'],
      [eats, '13:00', '18:00'],
    ]) {
      const leaveParams = { startDate: `${day} ${from}:00`, endDate: `${day} ${to}:00`, leaveType: '1' }
      expect(await apply(who, leave, leaveParams)).toBe('审批通过')
      papers.set(who, await lastOf(who, office()))
    }
    for (const [time, ...does] of [
      ['08:50', eats],
      ['09:06', 'back', forgets],
      ['12:05', eats],
      ['14:00', 'back', eats],
      ['15:00', eats],
      ['18:05', forgets, eats],
    ]) {
      await at(`${day}T${time}:00`)
      const people = does.filter(it => it !== 'back')
      for (const who of people)
        if (does.length > people.length) expect(await recall(who, papers.get(who)!, office())).toBe(true)
        else expect(await punch(who)).toBe('打卡成功')
    }
    await at('2026-12-02T08:00:00')
    const told = async (who: string) =>
      (await sheet(who, day)).map(line => `${line['请假（小时）'] ?? ''}/${line['迟到（分钟）'] ?? ''}`)
    expect(await told(forgets)).toEqual(['0.1/'])
    expect(await told(eats)).toEqual(['/', '2/'])
  })
})
