import { expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { byPunches } from '~/model/rules/attendance/clockTypes'
import { clockRule, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, member, organizationId, punch, apply, day, said, sheet } =
  clockingOffice('2026-11-08T10:00:00')
const department = (name: string) =>
  office().office.staff.departments.first({ organizationId: organizationId(), name })!.id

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
  // One has filed it once more: they come once.
  for (const mobile of [first, second, second])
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
  const days = ['2026-11-30', first]
  expect(await open()).toEqual([days, days, days])
  await plan([
    [early, first, morning],
    [late, first, night],
    [absent, first, morning],
    // The plan of last month was wrong.
    [absent, '2026-11-30', rest],
  ])
  expect(await all()).toEqual(['3/1', '1/1', '6/6'])
  const monday = [late, absent].map(mobile => day(mobile, '2026-11-30'))
  expect([await day(late, '2026-12-02'), ...(await Promise.all(monday))]).toEqual([undefined, '6/6', undefined])
  // A slip can still be mended.
  await plan([[absent, first, rest]])
  expect([await day(absent, first), await open()]).toEqual([undefined, [days, days, days]])
  // HR has to know which of two it is.
  const { name } = office().account(early)
  office().office.staff.accounts.change(id(late), { name })
  await at('2026-12-03T09:00:30')
  expect((await said()).join()).toMatch(new RegExp(`${name}（[^）]+）、${name}（[^）]+）、.*今日未排班，请为其排班`))
  // Told in the morning to come at night, they stayed away.
  await plan([[absent, '2026-12-03', night]])
  await at('2026-12-04T12:00:00')
  expect(await day(absent, '2026-12-03')).toBe('6/6')
  await at('2027-01-04T07:00:00')
  expect(await open(), 'what was paid a month ago').toEqual([[first], [first], [first]])
})

test('who stands in for a colleague on a day of rest may clock, and it is planned afterwards', async () => {
  const [standIn, resting] = ['13900000016', '13900000017']
  await at('2027-03-01T10:00:00')
  const rule = clockRule('门卫', [standIn, resting].map(member), {
    clockType: 3,
    clockShifts: [shifts.day, shifts.night],
  })
  const { id: ruleId } = (await office().ask(boss, () => attendanceApi.addRule(rule))).data
  const [, night, rest] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const sunday = '2027-03-07'
  const plan = (mobile: string, { id: shiftId }: { id: Id }, date = sunday) =>
    office().ask(boss, () =>
      attendanceApi.saveShiftSchedule({
        ruleId,
        startDate: '2027-03-02 00:00:00',
        endDate: '2027-03-31 23:59:59',
        userClockShiftSchedules: [
          { userId: id(mobile), days: [date], clockShiftSchedules: [{ shiftDate: date, shiftId }] },
        ],
      }),
    )
  for (const mobile of [standIn, resting]) await plan(mobile, rest)
  await plan(standIn, night, '2027-03-08')
  const mustClock = async () =>
    (await office().ask(standIn, () => attendanceApi.clockCheck({ ruleId, clockType: 3 }))).data
  await at(`${sunday}T21:50:00`)
  expect([await mustClock(), await punch(standIn), await mustClock()]).toEqual([false, '打卡成功', true])
  await at('2027-03-08T11:50:00')
  expect(await punch(standIn)).toBe('打卡成功')
  await at('2027-03-08T12:30:00')
  await plan(standIn, night)
  expect([await day(standIn, sunday), await day(resting, sunday)]).toEqual(['1/1', undefined])
  expect(await sheet(standIn, sunday)).toMatchObject([{ 上班时间: '22:00', 上班结果: '正常', 下班结果: '正常' }])
})

test('who is called in on their day of rest isn’t late when that is planned in the evening', async () => {
  const [calledIn, sunday] = ['13900000009', '2027-03-28']
  await at('2027-03-22T10:00:00')
  const rule = clockRule('前台', [member(calledIn)], { clockType: 3, clockShifts: [shifts.day] })
  const overtimes = rule.overtimes.map(it => ({ ...it, calculationType: byPunches }))
  const { id: ruleId } = (await office().ask(boss, () => attendanceApi.addRule({ ...rule, overtimes }))).data
  const [morning, rest] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const plan = ({ id: shiftId }: { id: Id }) =>
    office().ask(boss, () =>
      attendanceApi.saveShiftSchedule({
        ruleId,
        startDate: sunday,
        endDate: sunday,
        userClockShiftSchedules: [
          { userId: id(calledIn), days: [sunday], clockShiftSchedules: [{ shiftDate: sunday, shiftId }] },
        ],
      }),
    )
  await plan(rest)
  for (const time of ['09:40', '16:05']) {
    await at(`${sunday}T${time}:00`)
    expect(await punch(calledIn)).toBe('打卡成功')
  }
  await at(`${sunday}T18:00:00`)
  await plan(morning)
  await at('2027-03-29T09:00:00')
  expect(await day(calledIn, sunday)).toBe('1/1')
})

test('who isn’t planned where colleagues are has the day free, and nobody asks for more of their shifts', async () => {
  const [fullTime, student] = ['13900000018', '13900000019']
  await at('2027-04-01T10:00:00')
  const rule = clockRule('门店', [fullTime, student].map(member), { clockType: 3, clockShifts: [shifts.day] })
  const { id: ruleId } = (await office().ask(boss, () => attendanceApi.addRule(rule))).data
  const [{ id: shiftId }] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const april = (...days: number[]) => days.map(day => ({ shiftDate: `2027-04-${day}`, shiftId }))
  const userClockShiftSchedules = [
    { userId: id(fullTime), clockShiftSchedules: april(12, 13, 14, 15, 16) },
    { userId: id(student), clockShiftSchedules: april(13) },
  ]
  const plan = { ruleId, startDate: '2027-04-02', endDate: '2027-04-30', userClockShiftSchedules }
  await office().ask(boss, () => attendanceApi.saveShiftSchedule(plan))
  for (const day of [9, 12, 13, 14]) await at(`2027-04-${String(day).padStart(2, '0')}T09:00:30`)
  const { name } = office().account(student)
  const { unplanned } = (await office().ask(boss, () => attendanceApi.getUnruled())).data
  expect(unplanned!.records.map(person => person.name)).not.toContain(name)
  expect((await said()).filter(text => text.includes(name) && text.includes('4月13日'))).toEqual([])
  await at('2027-04-19T09:00:30')
  const later = (await office().ask(boss, () => attendanceApi.getUnruled())).data.unplanned!
  expect(later.records.map(person => person.name)).toContain(name)
})

test('who was forgotten when the next month was planned is missed each morning, whether their free days are planned or left out', async () => {
  const [guard, forgotten, clerk] = ['13900000020', '13900000021', '13900000010']
  await at('2027-05-09T10:00:00')
  const rule = clockRule('门卫', [guard, forgotten, clerk].map(member), { clockType: 3, clockShifts: [shifts.day] })
  const { id: ruleId } = (await office().ask(boss, () => attendanceApi.addRule(rule))).data
  const { records } = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data
  const rest = records.find(({ name }) => name === '休息')!
  const [work] = records
  const may = (last: number) =>
    Array.from({ length: last - 9 }, (_, index) => ({
      shiftDate: `2027-05-${index + 10}`,
      shiftId: index % 4 < 2 ? work.id : rest.id,
    }))
  const userClockShiftSchedules = [
    { userId: id(guard), clockShiftSchedules: may(31) },
    { userId: id(forgotten), clockShiftSchedules: may(24) },
    {
      userId: id(clerk),
      clockShiftSchedules: [10, 11, 12, 13, 14, 17, 18, 19, 20, 21].map(day => ({
        shiftDate: `2027-05-${day}`,
        shiftId: work.id,
      })),
    },
  ]
  const plan = { ruleId, startDate: '2027-05-10', endDate: '2027-05-31', userClockShiftSchedules }
  expect(await office().ask(boss, () => attendanceApi.saveShiftSchedule(plan))).toMatchObject({ code: 0 })
  const missed = async (day: number) => {
    await at(`2027-05-${day}T09:00:30`)
    const { unplanned } = (await office().ask(boss, () => attendanceApi.getUnruled())).data
    return unplanned!.records.map(({ userId }) => userId)
  }
  await at('2027-05-21T09:00:30')
  const { name } = office().account(forgotten)
  expect((await said()).join(), 'in time to go on with it').toContain(`${name}的排班到5月24日 周一为止，请继续排班`)
  expect(await missed(22)).not.toContain(id(clerk))
  for (const day of [25, 26, 31]) expect(await missed(day)).toEqual(expect.arrayContaining([forgotten, clerk].map(id)))
})
