import { describe, expect, test } from 'vitest'
import { applicationApi, attendanceApi, personnelProfileApi } from '~/model/api'
import { momentAt } from '~/model/rules/dayMinutes'
import { paramOf } from '~/server/core/decisions/applicationEffects'
import { clockRule, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, id, days, member, apply, sheet } = clockingOffice('2026-11-02T08:00:00')
const leave = (startDate: string, endDate: string) => ({ startDate, endDate, leaveType: '1' })

test('a leave takes the same hours in statistics, payroll and limits, before and after, whatever clock asks whom', async () => {
  const [clocks, spared, unplanned, sparedToo, free, ruleless] = [
    '13800000003',
    '13800000004',
    '13900000011',
    '13900000014',
    '13900000012',
    '13900000013',
  ]
  const add = (rule: object) => office().ask(boss, () => attendanceApi.addRule(rule as never))
  const { data: rule } = await add(clockRule('办公', [clocks, spared].map(member), { ruleWhiteList: [member(spared)] }))
  const byName = { clockType: 3, clockShifts: Object.values(shifts), ruleWhiteList: [member(sparedToo)] }
  const { data: workshop } = await add(clockRule('车间', [unplanned, sparedToo].map(member), byName))
  const shift = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId: workshop.id }))).data.records[0]
  const date = '2026-11-05'
  const planned = [{ userId: id(sparedToo), clockShiftSchedules: [{ shiftDate: date, shiftId: Number(shift.id) }] }]
  const plan = { ruleId: workshop.id, startDate: date, endDate: date, userClockShiftSchedules: planned }
  await office().ask(boss, () => attendanceApi.saveShiftSchedule(plan))
  const freeWeek = { week: '1,2,3,4,5', isWorkday: 1, workDuration: 420, startNewDayClockTime: '05:00' }
  await add(clockRule('工地', [member(free)], { clockType: 4, clockShifts: [freeWeek] }))

  // Wednesday to Monday: four workdays, a weekend, and half a day.
  const taken = { [clocks]: 39, [spared]: 35, [unplanned]: 35, [sparedToo]: 35, [free]: 31, [ruleless]: 35 }
  for (const [who, hours] of Object.entries(taken)) {
    const quota = { userId: id(who), year: 2026, leaveType: 0, isLimit: 1, leaveUnit: 0, duration: hours, seen: '' }
    await office().ask(boss, () => personnelProfileApi.setLeaveMemberList({ members: [quota] }))
    expect(await apply(who, 11, leave('2026-11-04 00:00:00', '2026-11-10 00:00:00'))).toBe('审批通过')
    expect(await apply(who, 11, leave('2026-11-10 09:00:00', '2026-11-10 12:00:00'))).toBe('审批通过')
  }
  const [first, last] = ['2026-11-01', '2026-11-30']
  const told = async (who: string) => {
    const own = await office().ask(who, () => attendanceApi.getAttendance({ ...days(first, last), attendanceType: 11 }))
    const team = await office().ask(boss, () =>
      attendanceApi.getAttendanceAll({ ...days(first, last), attendanceType: 11 }),
    )
    const granted = (await office().ask(who, () => personnelProfileApi.getLeaveMemberMe())).data
    const all = (await office().ask(boss, () => personnelProfileApi.getLeaveMemberList())).data
    return {
      granted: granted[0].taken,
      hr: all.find(({ employeeVo }) => employeeVo.id === id(who))?.leaveMembers[0].taken,
      own: own.data.reduce((sum, { duration }) => sum + duration!, 0),
      team: team.data.find(({ applicationUserId }) => applicationUserId === id(who))?.totalDuration,
      limit: await apply(who, 11, leave('2026-12-22 09:00:00', '2026-12-22 10:00:00')),
    }
  }
  const payroll = async (who: string) =>
    (await sheet(who, first, last)).reduce((sum, line) => sum + Number(line['请假（小时）'] ?? 0), 0)
  const same = async () => {
    for (const [who, hours] of Object.entries(taken)) {
      const limit = `超出2026年年假限额：共${hours}小时，连同本次已申请${hours + 1}小时`
      expect(await told(who), office().account(who).name).toEqual({
        granted: hours,
        hr: hours,
        own: hours,
        team: hours,
        limit,
      })
    }
  }
  // The paper goes on saying what its form has counted.
  const papers = () =>
    Promise.all(
      Object.keys(taken).map(async who => {
        const filed = (await office().ask(who, () => applicationApi.myApplication({ applicationType: 11 }))).data
        const applicationId = filed.records.at(-1)!.id
        const { params } = (await office().ask(who, () => applicationApi.auditDetail({ applicationId }))).data
        return paramOf({ params }, 'duration')
      }),
    )
  const written = ['36.0', '36.0', '32.0', '32.0', '144.0', '32.0']
  await same()
  for (const [who, hours] of Object.entries(taken)) {
    const { records } = (await office().ask(who, () => applicationApi.myApplication({ applicationType: 11 }))).data
    const read = records.map(({ id }) => office().ask(who, () => applicationApi.auditDetail({ applicationId: id })))
    const counted = (await Promise.all(read)).reduce((sum, { data }) => sum + data.countedHours!, 0)
    expect(counted, `${office().account(who).name} and who decides read both`).toBe(hours)
  }
  expect(await papers()).toEqual(written)
  for (const date of ['2026-11-05', '2026-11-09', '2026-11-11', '2026-12-01']) await at(`${date}T12:00:00`)
  await same()
  for (const [who, hours] of Object.entries(taken)) expect(await payroll(who), office().account(who).name).toBe(hours)

  // What holds from December on says nothing of November.
  await office().ask(boss, () => attendanceApi.putClockAll(rule.id, { ruleWhiteList: [member(clocks)] }))
  await add(clockRule('新来', [member(ruleless)]))
  await at('2026-12-03T12:00:00')
  await same()
  for (const [who, hours] of Object.entries(taken)) expect(await payroll(who), office().account(who).name).toBe(hours)
  expect(await papers()).toEqual(written)
  // Nor does it where a leave is agreed to only then.
  await apply(spared, 11, { ...leave('2026-11-13 09:00:00', '2026-11-13 15:00:00'), leaveType: '2' })
  expect(await payroll(spared)).toBe(taken[spared] + 5)

  // As an earlier version has kept these days, on one of which the shift worker had a planned rest.
  const { sql } = office().office.store
  const bare = `json_set(json_remove(text, '$.isUntold'), '$.isOff', json('true'))`
  sql.exec(`INSERT OR IGNORE INTO duty (text) SELECT ${bare} FROM duty WHERE text ->> 'isUntold';
            UPDATE day SET isGiven = 1, dutyId = coalesce((SELECT id FROM duty WHERE text = (SELECT ${bare} FROM duty WHERE id = day.dutyId)), dutyId);
            INSERT INTO shift_day (ruleId, userId, date, shiftId)
              SELECT ruleId, userId, date, 0 FROM day WHERE userId = ${id(unplanned)} AND date = '2026-11-05'`)
  // Some is agreed to only now.
  for (const who of [spared, unplanned])
    await apply(who, 11, { ...leave('2026-11-12 09:00:00', '2026-11-12 15:00:00'), leaveType: '2' })
  // Without set hours leave takes the usual ones, two halves of a day no more than the day has.
  for (const [from, to] of [
    ['13:00', '18:00'],
    ['08:00', '12:00'],
  ])
    await apply(free, 11, { ...leave(`2026-11-12 ${from}:00`, `2026-11-12 ${to}:00`), leaveType: '2' })
  expect(await told(free)).toMatchObject({ own: taken[free] + 7, team: taken[free] + 7 })
  const mended = {
    ...taken,
    [free]: taken[free] + 7,
    [spared]: taken[spared] + 5 + 5,
    [unplanned]: taken[unplanned] + 5,
  }
  for (const [who, hours] of Object.entries(mended)) expect(await payroll(who), office().account(who).name).toBe(hours)
})

describe('without set hours', () => {
  const { office, boss, at, id, member, punch, apply, sheet, organizationId } = clockingOffice('2026-11-23T12:00:00')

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
    const evening = leave('2026-12-03 21:00:00', '2026-12-04 18:00:00')
    const morning = leave('2026-12-01 09:00:00', '2026-12-01 13:00:00')
    for (const it of [evening, morning]) expect(await apply(worker, 11, { ...it, leaveType: '3' })).toBe('审批通过')
    await at('2026-12-06T18:00:00')
    expect(await punch(worker)).toBe('打卡成功')
    await at('2026-12-08T12:00:00')
    const columns = ['日期', '旷工（分钟）', '假勤', '请假（小时）']
    expect(
      (await sheet(worker, '2026-12-01', '2026-12-06')).map(line => columns.map(name => line[name] ?? '')),
    ).toEqual([
      ['2026-12-01', '300', '病假 3小时', '3'],
      ['2026-12-02', '', '病假 8小时', '8'],
      ['2026-12-03', '480', '', ''],
      ['2026-12-04', '', '病假 8小时', '8'],
      // Days off.
      ['2026-12-05', '', '外出', ''],
      ['2026-12-06', '', '', ''],
    ])
    await apply(worker, 11, leave('2026-12-14 09:00:00', '2026-12-16 18:00:00'))
    const [from, to] = [660, 1440].map(minute => momentAt('2026-12-15', minute))
    const isAway = office().office.staff.onLeave(organizationId(), { from, to }).has(id(worker))
    expect(isAway, 'no report that is due at eleven the next day').toBe(true)
  })
})
