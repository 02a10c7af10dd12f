import { expect, test } from 'vitest'
import { addressBookApi, applicationApi, attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { paramsOf } from '~/model/rules/templateFields'
import { clockRule, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, organizationId, punch, apply, day, said, sheet } =
  clockingOffice('2026-11-02T08:00:00')
const department = (name: string) =>
  office().office.staff.departments.first({ organizationId: organizationId(), name })!.id
const rulesOf = async (mobile: string) =>
  (await office().ask(mobile, () => attendanceApi.getCommuting())).data.map(({ name }) => name)

test('a deleted department leaves its rule to its people, until another one has one for them; who has none is named', async () => {
  const [worker, other] = ['13800000003', '13800000004']
  const { staff } = office().office
  const { data: made } = await office().ask(boss, () =>
    addressBookApi.addepartment({ name: '道具组', organizationId: organizationId() }),
  )
  for (const mobile of [worker, other])
    staff.memberships.change(staff.membership(id(mobile), organizationId())!.id, { departmentId: made })
  await office().ask(boss, () => attendanceApi.addRule(clockRule('道具考勤', [{ objectType: 3, objectId: made }])))
  await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('市场考勤', [{ objectType: 3, objectId: department('市场营销部') }])),
  )
  await at('2026-11-02T09:00:30')
  await at('2026-11-03T08:50:00')
  await punch(worker)
  expect((await office().ask(boss, () => addressBookApi.deldepartment({ id: made }))).msg).toBe('删除成功')
  await at('2026-11-03T18:01:00')
  expect(await punch(worker)).toBe('打卡成功')
  await at('2026-11-05T00:00:10')
  expect([await day(worker, '2026-11-03'), await day(worker, '2026-11-04')]).toEqual(['1/1', '6/6'])
  expect(await rulesOf(other)).toEqual(['道具考勤'])
  staff.memberships.change(staff.membership(id(other), organizationId())!.id, {
    departmentId: department('市场营销部'),
  })
  expect(await rulesOf(other)).toEqual(['市场考勤'])

  const [rule] = (await office().ask(boss, () => attendanceApi.getClockList())).data.records.filter(
    ({ name }) => name === '道具考勤',
  )
  const name = office().account(worker).name
  const before = (await office().ask(boss, () => attendanceApi.getUnruled())).data.total
  await office().ask(boss, () => attendanceApi.addRule(clockRule('别人', [member('13800000005')])))
  expect((await office().ask(boss, () => attendanceApi.delRule(rule.id))).msg).toBe(`删除成功，${name}现在没有打卡规则`)
  const none = (await office().ask(boss, () => attendanceApi.getUnruled())).data
  expect(none.total).toBe(before)
  expect(none.records.map(it => it.name)).toContain(name)
  expect(await said()).not.toContain(`${name}没有打卡规则，请为其设置`)
  await at('2026-11-05T17:00:30')
  expect(await said()).toContain(`${name}没有打卡规则，请为其设置`)

  // Three days later they have one again, and mend a day that nobody asked for.
  await at('2026-11-08T10:00:00')
  await office().ask(boss, () =>
    attendanceApi.addRule(clockRule('道具考勤', [member(worker)], {}, { ALLOW_SPULLY_CLOCK_IN: '1' })),
  )
  expect(await day(worker, '2026-11-06')).toBe('6/6')
  expect(await apply(worker, 51, { repairType: '1', clockAgainDate: '2026-11-06 09:00:00' })).toBe('审批通过')
  expect(await day(worker, '2026-11-06')).toBe('1/6')
})

test('newcomers of a shift team are planned before they come, or on the day itself', async () => {
  const [first, second] = ['13900000014', '13900000015']
  const team = department('舞台技术组')
  const { staff } = office().office
  for (const mobile of [first, second])
    staff.memberships.change(staff.membership(id(mobile), organizationId())!.id, { departmentId: department('票务组') })
  const {
    data: { id: ruleId },
  } = await office().ask(boss, () =>
    attendanceApi.addRule(
      clockRule('三班', [{ objectType: 3, objectId: team }], {
        clockType: 3,
        selfChooseShift: 1,
        clockShifts: Object.values(shifts),
      }),
    ),
  )
  const [morning, , midnight] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  await at('2026-11-09T10:00:00')
  const newDepartment = [{ name: '舞台技术组', id: team }]
  for (const mobile of [first, second])
    expect(
      await apply(mobile, 43, { newDepartment, newDirectSuperior: [], TransferType: '1', transferDate: '2026-11-11' }),
    ).toBe('审批通过')
  const grid = async () =>
    (
      await office().ask(boss, () =>
        attendanceApi.getShiftSchedule({ ruleId, startDate: '2026-11-01', endDate: '2026-11-30' }),
      )
    ).data
  expect((await grid()).coming!.map(({ userId }) => userId)).toEqual([first, second].map(id))
  const plan = (mobile: string, shiftDate: string, shiftId: Id) =>
    office().ask(boss, () =>
      attendanceApi.saveShiftSchedule({
        ruleId,
        startDate: '2026-11-12 00:00:00',
        endDate: '2026-12-31 23:59:59',
        userClockShiftSchedules: [
          { userId: id(mobile), days: [shiftDate], clockShiftSchedules: [{ shiftDate, shiftId }] },
        ],
      }),
    )
  await office().ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      startDate: '2026-11-10 00:00:00',
      endDate: '2026-12-31 23:59:59',
      userClockShiftSchedules: [
        {
          userId: id(first),
          days: ['2026-11-11'],
          clockShiftSchedules: [{ shiftDate: '2026-11-11', shiftId: morning.id }],
        },
      ],
    }),
  )

  await at('2026-11-11T07:50:00')
  expect(await punch(first)).toBe('打卡成功')
  expect(await punch(second), 'who comes all the same').toBe('打卡成功')
  const isOpen = async (mobile: string) =>
    (await grid()).userClockShiftChedules.find(({ userId }) => userId === id(mobile))!.isOpenToday
  expect([await isOpen(first), await isOpen(second)]).toEqual([true, true])
  await plan(second, '2026-11-11', morning.id)
  expect(await punch(second)).toBe('打卡成功')
  await at('2026-11-11T16:05:00')
  for (const mobile of [first, second]) await punch(mobile)

  // Whoever chooses for themselves does it in the evening, when the shift of midnight opens.
  await at('2026-11-11T22:50:00')
  const choose = async (shiftDate: string, { id: shiftId }: { id: Id }) =>
    (await office().ask(second, () => attendanceApi.chooseShiftMe({ ruleId, shiftDate, shiftId }))).msg
  expect(await choose('2026-11-12', midnight)).toBe('只能选择今日的班次')
  await at('2026-11-11T23:45:00')
  expect((await office().ask(second, () => attendanceApi.getCommuting())).data[0].nextShift).toEqual({
    date: '2026-11-12',
  })
  expect(await choose('2026-11-11', midnight)).toBe('选择成功')
  expect(await punch(second)).toBe('打卡成功')
  await at('2026-11-13T00:00:10')
  expect([await day(first, '2026-11-11'), await day(second, '2026-11-11'), await day(second, '2026-11-12')]).toEqual([
    '1/1',
    '1/1',
    '1/6',
  ])
})

test('a last day ends with its shift', async () => {
  const [worker, absent] = ['13900000016', '13900000017']
  const {
    data: { id: ruleId },
  } = await office().ask(boss, () =>
    attendanceApi.addRule(
      clockRule('夜里', [worker, absent].map(member), { clockType: 3, clockShifts: [shifts.night] }),
    ),
  )
  const [{ id: shiftId }] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const userClockShiftSchedules = [worker, absent].map(mobile => ({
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
  for (const mobile of [worker, absent])
    expect(
      await apply(mobile, 44, { department: [{ name: '-' }], leaveOfficeDate: '2026-11-16', leaveOfficeReason: '1' }),
    ).toBe('审批通过')
  await at('2026-11-16T21:50:00')
  await punch(worker)
  await at('2026-11-17T00:00:10')
  await at('2026-11-17T06:05:00')
  expect(await punch(worker)).toBe('打卡成功')
  await at('2026-11-17T10:01:00')
  const left = () => [worker, absent].map(mobile => !office().office.staff.membership(id(mobile), organizationId()))
  expect(left()).toEqual([true, true])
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
  const [{ params }] = (await office().ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 1 }))).data
    .records
  expect(params.find(({ code }) => code === 'userCarDuration')!.value).toBe('9')
})

test('leave of free hours takes a day’s work of workdays, on the day on which it begins', async () => {
  const worker = '13800000004'
  const rule = clockRule('自由', [member(worker)], {
    clockType: 4,
    clockShifts: [{ week: '1,2,3,4,5', isWorkday: 1, workDuration: 480, startNewDayClockTime: '05:00' }],
  })
  const overtimes = rule.overtimes.map(it => ({ ...it, calculationType: 2 }))
  expect(await office().ask(boss, () => attendanceApi.addRule({ ...rule, overtimes }))).toMatchObject({ code: 0 })
  expect(
    await apply(worker, 11, {
      startDate: '2026-12-02 00:00:00',
      endDate: '2026-12-03 00:00:00',
      leaveType: '3',
      duration: '24',
    }),
  ).toBe('审批通过')
  expect(
    await apply(worker, 11, {
      startDate: '2026-12-06 09:00:00',
      endDate: '2026-12-06 17:00:00',
      leaveType: '3',
      duration: '8',
    }),
  ).toBe('审批通过')
  expect(
    (
      await office().ask(boss, () =>
        attendanceApi.getAttendance({ userIds: id(worker), startDate: '2026-12-06', endDate: '2026-12-06' }),
      )
    ).data,
  ).toMatchObject([{ duration: 0 }])
  expect(
    await apply(worker, 13, {
      startDate: '2026-12-05 09:00:00',
      endDate: '2026-12-05 15:00:00',
      duration: '6',
      location: '海澜大剧院',
      description: '装台',
    }),
  ).toBe('审批通过')
  await at('2026-12-06T18:00:00')
  expect(await punch(worker)).toBe('打卡成功')
  await at('2026-12-08T12:00:00')
  const columns = ['日期', '旷工（分钟）', '假勤', '请假（小时）']
  expect((await sheet(worker, '2026-12-01', '2026-12-06')).map(line => columns.map(name => line[name] ?? ''))).toEqual([
    ['2026-12-01', '480', '', ''],
    ['2026-12-02', '', '病假 8小时', '8'],
    ['2026-12-03', '480', '', ''],
    ['2026-12-04', '480', '', ''],
    // Days off.
    ['2026-12-05', '', '外出', ''],
    ['2026-12-06', '', '', ''],
  ])
})
