import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { applicationApi, attendanceApi } from '~/model/api'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { listOfParams, ruleTemplate } from '~/model/rules/attendance/clockRuleSettings'
import { momentAt } from '~/model/rules/dayMinutes'
import { queryText } from '~/model/rules/queryText'
import { paramsOf } from '~/model/rules/templateFields'
import { openStore } from '~/server/core/data/database'
import { kind } from '~/server/core/data/records'
import { paramOf } from '~/server/core/decisions/applicationEffects'
import { openOutages } from '~/server/core/jobs/outages'
import { clockRule } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { openTestOffice } from '~/tests/office'
import { linesOf } from '~/tests/sheet'
import { sumsOf } from './daySums'
import { openDayBook, steps } from './storedDays'

const boss = '13800000001'
const inside = { lat: 31.2345, lon: 121.4823, address: '海澜大剧院' }
const times = {
  clockInTime: '09:00',
  clockOutTime: '18:00',
  clockInLimitStart: '04:00',
  clockInLimitEnd: '17:59',
  clockOutLimitStart: '09:01',
  clockOutLimitEnd: '23:59',
}

let office: Awaited<ReturnType<typeof openTestOffice>>
let organizationId: number
const at = (text: string) => vi.setSystemTime(new Date(`${text}+08:00`))
const midnight = async (date: string) => {
  at(`${date}T00:00:05`)
  await office.office.scheduledJobs.tick()
}

const ruleOf = (name: string, ruleMembers: object[], more: object = {}) => {
  const { overtimes, ruleCommutingParams, ...template } = ruleTemplate()
  return {
    ...template,
    name,
    ruleMembers,
    ruleCommutingParams,
    clockPositions: [{ name: '海澜大剧院', address: '', lat: inside.lat, lon: inside.lon, rangeLimit: 300 }],
    clockShifts: [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: [times] }],
    // Measured by the punches on workdays.
    overtimes: overtimes.map(it => ({
      ...it,
      overtimeParams: listOfParams(it.overtimeParams),
      allowOvertime: 1,
      calculationType: it.dateType === 1 ? 2 : 1,
    })),
    ...more,
  }
}
const make = async (rule: ReturnType<typeof ruleOf>): Promise<number> => {
  const reply = await office.ask(boss, () => attendanceApi.addRule(rule))
  expect(reply).toMatchObject({ code: 0 })
  return reply.data.id
}

interface Person {
  id: number
  mobile: string
  objectType: 4
  objectId: number
  ruleId: number
  other: { objectType: number; objectId: number }
}

const dayOff = (specialDate: string) => ({
  isNeedClock: 0,
  isTimeInterval: 0,
  specialDate,
  specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
  reason: '检修',
})
const change = ({ ruleId }: Person, body: object) => office.ask(boss, () => attendanceApi.putClockAll(ruleId, body))

/** On Thursday at ten everybody has clocked in at 08:50, when this happens; at 18:03 they clock out. */
const events: {
  about: string
  before?: (person: Person) => Promise<unknown>
  event?: (person: Person) => Promise<unknown>
  thursday?: string
  friday?: string
  past?: string
  clocksOut?: boolean
}[] = [
  { about: 'nothing' },
  {
    about: 'the rule is deleted',
    event: ({ ruleId }) => office.ask(boss, () => attendanceApi.delRule(ruleId)),
    friday: '',
  },
  {
    about: 'somebody else takes their place in the rule',
    event: person => change(person, { ruleMembers: [person.other] }),
    friday: '',
  },
  {
    about: 'the week gets a Saturday and a Sunday, and begins earlier',
    async event({ ruleId }) {
      const [{ id, ...set }] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
      await office.ask(boss, () =>
        attendanceApi.putTime(id, {
          ...set,
          week: '0,1,2,3,4,5,6',
          clockShiftTimeIntervals: [{ ...set.clockShiftTimeIntervals![0], clockInTime: '08:00' }],
        }),
      )
    },
  },
  {
    about: "holidays aren't free any more",
    event: ({ ruleId }) => office.ask(boss, () => attendanceApi.putHolidays(ruleId, { isHolidayNoClock: 0 })),
  },
  {
    about: 'an old day off is tidied away',
    before: ({ ruleId }) => office.ask(boss, () => attendanceApi.addSpecialDates(ruleId, dayOff('2026-10-13'))),
    async event({ ruleId }) {
      const [{ id }] = (await office.ask(boss, () => attendanceApi.inquireSpecialDates({ ruleId }))).data.records
      await office.ask(boss, () => attendanceApi.delSpecialDates(ruleId, id!))
    },
    past: '28 29 08 09 10 12 14',
  },
  {
    about: 'the day is given off',
    event: ({ ruleId }) => office.ask(boss, () => attendanceApi.addSpecialDates(ruleId, dayOff('2026-10-15'))),
    clocksOut: false,
  },
  {
    about: 'overtime counts by approval',
    async event({ ruleId }) {
      const { data } = await office.ask(boss, () => attendanceApi.getOvertimeRule(ruleId))
      const overtimes = data.map(it => ({ ...it, calculationType: 1 }))
      await office.ask(boss, () => attendanceApi.putOverTime(ruleId, overtimes))
    },
  },
  {
    about: 'they are put on the white list',
    event: person => change(person, { ruleWhiteList: [person] }),
    friday: '',
    clocksOut: false,
  },
  {
    about: 'they come off the white list',
    before: person => change(person, { ruleWhiteList: [person] }),
    event: person => change(person, { ruleWhiteList: [] }),
    past: '',
  },
  {
    about: 'they change to a department without a rule',
    event: async ({ id }) => void moveTo(id, '市场营销部'),
    friday: '',
  },
  {
    about: 'they join those who have had a rule for long',
    before: ({ id, ruleId }) => (moveTo(id, '市场营销部'), office.ask(boss, () => attendanceApi.delRule(ruleId))),
    event: async ({ id }) => void moveTo(id, '舞台技术组'),
    past: '',
  },
  {
    about: 'they get their first rule',
    before: ({ id, ruleId }) => (moveTo(id, '市场营销部'), office.ask(boss, () => attendanceApi.delRule(ruleId))),
    event: async person => void (person.ruleId = await make(ruleOf('新规则', [person]))),
    past: '',
  },
]
const moveTo = (id: number, name: string) => {
  const { staff } = office.office
  staff.memberships.change(staff.membership(id, organizationId)!.id, {
    departmentId: staff.departments.first({ organizationId, name })!.id,
  })
}

const people: Person[] = []
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  at('2026-09-27T12:00:00')
  office = await openTestOffice()
  const { staff } = office.office
  organizationId = staff.organizationsOf(office.account(boss).id)[0].id
  const [other, ...all] = staff.people(organizationId).filter(({ account }) => account.mobile !== boss)
  const group = staff.departments.first({ organizationId, name: '舞台技术组' })!
  for (const [index, { about, before }] of events.entries()) {
    const { userId: id, account } = all[index] ?? expect.unreachable('too few people')
    const person: Person = {
      id,
      mobile: account.mobile,
      objectType: 4,
      objectId: id,
      ruleId: 0,
      other: { objectType: 4, objectId: other.userId },
    }
    const isByGroup = about.includes('department')
    for (const { userId } of isByGroup ? staff.people(organizationId).filter(it => it.departmentId === group.id) : [])
      moveTo(userId, '市场营销部')
    if (isByGroup) moveTo(id, group.name)
    person.ruleId = await make(ruleOf(`规则${index}`, [isByGroup ? { objectType: 3, objectId: group.id } : person]))
    await before?.(person)
    people.push(person)
  }
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

const span = (from: string, to: string) => ({ startDate: `${from} 00:00:00`, endDate: `${to} 23:59:59` })
type Span = ReturnType<typeof span>

/** A column of the sheet, of days with faults unless all are asked for. */
const columnOf = async (header: string, id: number, range: Span, result = 3) => {
  const sheet = await office.app.inject({
    url: `/api/v1/attendance/export?${queryText({ result, userIds: id, ...range })}`,
    headers: { authorization: `Bearer ${office.token(boss)}`, id: String(organizationId) },
  })
  return linesOf(sheet.rawPayload).flatMap(line => line[header] ?? [])
}
const sheetOf = async (id: number, range: Span) => (await columnOf('日期', id, range)).map(date => date.slice(-2))

/** Days with faults, as each side tells them. */
const readBy = async ({ id }: Pick<Person, 'id'>, range = span('2026-09-28', '2026-10-16')) => {
  const faults = (rows: { date: string; detail: { result: number }[] }[]) =>
    rows
      .filter(({ detail }) => detail.length)
      .map(
        ({ date, detail }) =>
          `${date.slice(-2)}${detail.map(({ result }) => (result === 5 ? '' : `:${result}`)).join('')}`,
      )
      .join(' ')
  const view = (
    await office.ask(boss, () => attendanceApi.getAttendanceRecord({ ...range, userIds: id }))
  ).data.records.map(({ attendanceDate: date = '', detail = [] }) => ({ date, detail }))
  const list = (await office.ask(boss, () => attendanceApi.getStatisticStaff({ ...range, userId: id }))).data.map(
    ({ clockDate: date = '', detail }) => ({ date, detail }),
  )
  const total = (await office.ask(boss, () => attendanceApi.getAbnormal({ ...range, userId: id }))).data
  const overtime = (await office.ask(boss, () => attendanceApi.getOvertimeDetail({ ...range, userIds: id }))).data
    .map(it => `${it.attandanceDate.slice(-2)}:${it.duration}`)
    .join(' ')
  return {
    view: faults(view),
    list: faults(list),
    abnormal: total.abnormal,
    absent: total.absenteeism,
    lack: total.lackClock,
    sheet: (await sheetOf(id, range)).join(' '),
    overtime,
  }
}

/** Filed by the person, then passed by the boss; says what the office said. */
const apply = async (
  { id, mobile }: Pick<Person, 'id' | 'mobile'>,
  type: number,
  from: string,
  to: string,
  values: object,
) => {
  const params = paramsOf(fieldsOf(kindOf(type)!), {
    startDate: `${from}:00`,
    endDate: `${to}:00`,
    duration: '0.1',
    ...values,
  })
  const filed = await office.ask(mobile, () =>
    applicationApi.submit({
      applicationType: type,
      params,
      auditUser: [{ id: office.account(boss).id }],
    }),
  )
  if (filed.code) return filed.msg
  const [{ id: applicationId }] = (
    await office.ask(boss, () => applicationApi.audit({ result: '0,3', pageSize: 1, applicationUserIds: id }))
  ).data.records
  return (await office.ask(boss, () => applicationApi.auditPass({ applicationId }))).msg
}

test('a day keeps what it asked, whatever happens in the middle, and all sides tell the same', async () => {
  const punch = (mobile: string) => office.ask(mobile, () => attendanceApi.clockIn(inside))
  for (const date of ['28', '29', '30'].map(day => `2026-09-${day}`)) await midnight(date)
  for (const time of ['08:50', '20:45']) {
    at(`2026-09-30T${time}:00`)
    for (const { mobile } of people) await punch(mobile)
  }
  for (let day = 1; day <= 15; day++) await midnight(`2026-10-${String(day).padStart(2, '0')}`)
  at('2026-10-15T08:50:00')
  for (const { mobile } of people) await punch(mobile)
  at('2026-10-15T10:00:00')
  for (const [index, { event }] of events.entries()) await event?.(people[index])
  at('2026-10-15T18:03:00')
  for (const [index, { about, clocksOut = true }] of events.entries())
    expect((await punch(people[index].mobile)).msg, about).toBe(clocksOut ? '打卡成功' : '未到打卡时间')
  await midnight('2026-10-16')
  await midnight('2026-10-17')
  at('2026-10-17T10:00:00')

  const checkAll = async (when: string) => {
    for (const [index, { about, past = '28 29 08 09 10 12 13 14', thursday = '', friday = '16' }] of events.entries()) {
      const days = [past, thursday, friday].filter(Boolean).join(' ')
      const amount = days ? days.split(' ').length : 0
      const overtime = past ? '30:2.25' : ''
      expect(await readBy(people[index]), `${about}, ${when}`).toEqual({
        view: days,
        list: days,
        abnormal: amount,
        absent: amount,
        lack: 0,
        sheet: days,
        overtime,
      })
    }
  }
  await checkAll('as the days closed')
  // An application that passes has all of them judged anew.
  for (const person of people)
    expect(await apply(person, 14, '2026-09-28 22:00', '2026-10-16 23:00', { reason: '值班' })).toBe('审批通过')
  for (const [index, { about, past = '28 29 08 09 10 12 13 14', friday = '16' }] of events.entries()) {
    const { overtime, ...sides } = await readBy(people[index])
    const days = [past, friday].filter(Boolean).join(' ')
    expect(sides, `${about}, judged anew`).toMatchObject({ view: days, list: days, sheet: days })
    if (past) expect(overtime, about).toContain('30:2.25')
  }
})

test('nobody misses what their new rule asked before it was theirs', async () => {
  at('2026-10-20T10:00:00')
  const [late, joining] = people.slice(-2)
  moveTo(late.id, '市场营销部')
  for (const { id } of [late, joining]) moveTo(id, '舞台技术组')
  await office.ask(boss, () => attendanceApi.delRule(joining.ruleId))
  for (const date of ['21', '22']) await midnight(`2026-10-${date}`)
  // Who was out of the rule for a moment has been under it all day.
  for (const [{ id }, days] of [
    [late, '20 21'],
    [joining, '21'],
  ] as const)
    expect(await readBy({ id }, span('2026-10-20', '2026-10-21'))).toMatchObject({
      view: days,
      list: days,
      absent: days.split(' ').length,
      sheet: days,
    })
})

test('leave takes the hours that the days ask, in each month its own, and nobody is away twice', async () => {
  const [worker] = people
  expect(await apply(worker, 11, '2026-10-30 13:00', '2026-11-02 18:00', { leaveType: '1', reason: '回家' })).toBe(
    '审批通过',
  )
  const hours = async (from: string, to: string) =>
    (
      await office.ask(boss, () =>
        attendanceApi.getAttendance({ ...span(from, to), userIds: worker.id, attendanceType: 11 }),
      )
    ).data.map(({ duration }) => duration)
  expect([
    await hours('2026-10-01', '2026-10-31'),
    await hours('2026-11-01', '2026-11-30'),
    await hours('2026-10-01', '2026-11-30'),
  ]).toEqual([[5], [9], [14]])
  expect(await apply(worker, 12, '2026-11-02 17:00', '2026-11-03 18:00', { location: '南京', reason: '巡演' })).toBe(
    '与10-30 13:00至11-02 18:00的请假时间重叠，请先撤回该请假',
  )
  expect(await apply(worker, 12, '2026-11-02 18:00', '2026-11-03 18:00', { location: '南京', reason: '巡演' })).toBe(
    '审批通过',
  )
})

test('the form of a leave learns what days gone by asked then, not what the rule asks now', async () => {
  const { mobile } = people[events.findIndex(({ about }) => about.includes('begins earlier'))]
  const [{ days }] = (
    await office.ask(mobile, () => attendanceApi.getCommuting({ ...span('2026-10-11', '2026-10-19') }))
  ).data
  expect(days!.map(({ date, spans }) => `${date.slice(-2)}:${spans[0].in / 60}`).join(' ')).toBe(
    '10:9 12:9 13:9 14:9 15:9 16:8 17:8 18:8 19:8',
  )
})

test('the last night of a month may be clocked out of in the next, and all sides know its leave', async () => {
  at('2026-10-30T12:00:00')
  const guard = people[2]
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
  const ruleId = await make(ruleOf('夜里', [guard], { clockType: 3, clockShifts: [night] }))
  const [{ id: nightId }, { id: rest }] = (await office.ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data
    .records
  const clockShiftSchedules = [
    { shiftDate: '2026-10-31', shiftId: nightId },
    { shiftDate: '2026-11-01', shiftId: rest },
  ]
  await office.ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId,
      startDate: '2026-10-31 00:00:00',
      endDate: '2026-11-30 23:59:59',
      userClockShiftSchedules: [{ userId: guard.id, clockShiftSchedules }],
    }),
  )
  const mustClock = async () =>
    (await office.ask(guard.mobile, () => attendanceApi.clockCheck({ ruleId, clockType: 3 }))).data
  at('2026-10-31T21:50:00')
  expect((await office.ask(guard.mobile, () => attendanceApi.clockIn(inside))).msg).toBe('打卡成功')
  at('2026-11-01T00:30:00')
  expect(await mustClock(), 'before the window opens').toBe(true)
  expect(await apply(guard, 11, '2026-11-01 03:00', '2026-11-01 07:00', { leaveType: '3', reason: '不适' })).toBe(
    '审批通过',
  )
  at('2026-11-01T08:01:00')
  await office.office.scheduledJobs.tick()
  expect(await mustClock()).toBe(false)
  expect(await readBy(guard, span('2026-10-31', '2026-10-31'))).toMatchObject({
    view: '',
    list: '',
    abnormal: 0,
    sheet: '',
  })
  const leaveIn = async (range: ReturnType<typeof span>) => {
    const { data } = await office.ask(guard.mobile, () => attendanceApi.getAttendance({ ...range, attendanceType: 11 }))
    const total = (await office.ask(guard.mobile, () => attendanceApi.getAttendanceList(range))).data[0].time
    return [total, ...data.map(({ attandanceDate, duration }) => `${attandanceDate}: ${duration}`)]
  }
  expect(await leaveIn(span('2026-10-25', '2026-10-31'))).toEqual([1, '2026-10-31: 3'])
  expect(await leaveIn(span('2026-11-01', '2026-11-30'))).toEqual([0])
})

test('leave that was taken before its shifts were planned counts what they ask, in each year its own', async () => {
  const guard = people[2]
  expect(await apply(guard, 11, '2026-12-31 20:00', '2027-01-03 08:00', { leaveType: '3', reason: '回家' })).toBe(
    '审批通过',
  )
  const rule = (await office.ask(boss, () => attendanceApi.getClockList())).data.records.find(
    ({ name }) => name === '夜里',
  )!
  const clockShiftSchedules = ['2026-12-31', '2027-01-01'].map(shiftDate => ({
    shiftDate,
    shiftId: rule.clockShifts[0].id,
  }))
  await office.ask(boss, () =>
    attendanceApi.saveShiftSchedule({
      ruleId: rule.id,
      startDate: '2026-12-15 00:00:00',
      endDate: '2027-01-14 23:59:59',
      userClockShiftSchedules: [{ userId: guard.id, clockShiftSchedules }],
    }),
  )
  const leave = async (from: string, to: string) =>
    (
      await office.ask(boss, () =>
        attendanceApi.getAttendance({ ...span(from, to), userIds: guard.id, attendanceType: 11 }),
      )
    ).data
  const [filed] = (await office.ask(guard.mobile, () => applicationApi.myApplication({ pageSize: 1, pageNumber: 1 })))
    .data.records
  const { params } = (await office.ask(boss, () => applicationApi.auditDetail({ applicationId: filed.id }))).data
  expect(paramOf({ params }, 'duration'), 'as everybody reads it').toBe('16.0')
  expect(await leave('2026-12-01', '2026-12-31')).toMatchObject([{ attandanceDate: '2026-12-31', duration: 8 }])
  expect(await leave('2027-01-01', '2027-01-31')).toMatchObject([{ attandanceDate: '2027-01-01', duration: 8 }])
})

test('whoever has left is paid for the days that they had', async () => {
  const { id, mobile } = people[3]
  const { staff } = office.office
  const before = await readBy({ id })
  at('2026-11-02T07:50:00')
  expect((await office.ask(mobile, () => attendanceApi.clockIn(inside))).msg).toBe('打卡成功')
  at('2026-11-02T10:00:00')
  staff.memberships.remove(staff.membership(id, organizationId)!.id)
  await midnight('2026-11-03')
  expect(await sheetOf(id, span('2026-11-02', '2026-11-03')), 'nobody clocks out after they have left').toEqual([])
  const range = span('2026-09-28', '2026-10-16')
  expect((await sheetOf(id, range)).join(' ')).toBe(before.sheet)
  expect(
    (await office.ask(boss, () => attendanceApi.getLeavers({ ...range }))).data.map(({ userId }) => userId),
  ).toEqual([id])
})

test("a clock that ran ahead leaves no faults on days that haven't been", async () => {
  const [worker] = people
  at('2026-11-04T08:55:00')
  await office.office.scheduledJobs.tick()
  await office.ask(worker.mobile, () => attendanceApi.clockIn(inside))
  const year = span('2026-10-20', '2026-12-31')
  const before = await readBy(worker, year)
  at('2026-11-14T10:00:00')
  await office.office.scheduledJobs.tick()
  expect((await readBy(worker, year)).absent).toBeGreaterThan(before.absent)
  for (let minute = 10; minute < 21; minute++) {
    at(`2026-11-04T10:${minute}:00`)
    await office.office.scheduledJobs.tick()
  }
  expect(await readBy(worker, year)).toEqual(before)
  at('2026-11-04T18:02:00')
  expect((await office.ask(worker.mobile, () => attendanceApi.clockIn(inside))).msg).toBe('打卡成功')
  await midnight('2026-11-05')
  expect(await readBy(worker, year)).toEqual(before)
})

test('a day that can’t be judged leaves nobody else’s open', async () => {
  const { store } = office.office
  const isOpen = () =>
    store
      .query<{ userId: number }>(`SELECT userId FROM day WHERE date = '2026-11-05' AND next IS NOT NULL`)
      .all()
      .map(({ userId }) => userId)
  at('2026-11-05T08:55:00')
  await office.office.scheduledJobs.tick()
  for (const { mobile } of people) await office.ask(mobile, () => attendanceApi.clockIn(inside))
  const [first, ...others] = isOpen()
  expect(others.length).toBeGreaterThan(0)
  store.sql.exec(
    `CREATE TEMP TRIGGER slip BEFORE UPDATE ON day WHEN NEW.userId = ${first} BEGIN SELECT RAISE(ABORT, 'on purpose'); END`,
  )
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Until then somebody may still work whose day nobody had planned.
  at('2026-11-06T12:00:05')
  await office.office.scheduledJobs.tick()
  expect([isOpen(), logged.mock.calls.length > 0]).toEqual([[first], true])
  // Hundreds by the same slip, and due before that one.
  store.sql.exec(
    `DROP TRIGGER slip; CREATE TEMP TABLE slip AS SELECT * FROM day WHERE date = '2026-11-05' AND userId = ${first}`,
  )
  for (let userId = -1; userId >= -120; userId--)
    store.sql.exec(`UPDATE slip SET userId = ${userId}, next = 0; INSERT INTO day SELECT * FROM slip`)
  at('2026-11-06T12:01:05')
  await office.office.scheduledJobs.tick()
  logged.mockRestore()
  expect(isOpen()).toHaveLength(120)
  expect(isOpen()).not.toContain(first)
  store.sql.exec('DELETE FROM day WHERE userId < 0')
})

test('a machine that starts in the past takes nothing back', async () => {
  const all = () =>
    office.office.store.query('SELECT (SELECT count(*) FROM punch) punches, (SELECT count(*) FROM day) days').get()
  const [before, { error }] = [all(), console]
  const said: unknown[] = []
  console.error = (text: unknown) => said.push(text)
  for (let minute = 10; minute < 40; minute++) {
    at(`2020-01-01T00:${minute}:00`)
    await office.office.scheduledJobs.tick()
  }
  console.error = error
  expect([all(), said]).toEqual([before, [expect.stringContaining('behind')]])
})

test('an absent day of two intervals counts its minutes once', async () => {
  at('2026-11-05T12:00:00')
  const person = people[1]
  const halves = [
    ['08:30', '11:30', '04:00', '11:29', '08:31', '12:00'],
    ['13:30', '17:30', '12:01', '17:29', '13:31', '23:59'],
  ].map(([clockInTime, clockOutTime, clockInLimitStart, clockInLimitEnd, clockOutLimitStart, clockOutLimitEnd]) => ({
    clockInTime,
    clockOutTime,
    clockInLimitStart,
    clockInLimitEnd,
    clockOutLimitStart,
    clockOutLimitEnd,
  }))
  await make(
    ruleOf('两段', [person], { clockShifts: [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: halves }] }),
  )
  await midnight('2026-11-06')
  await midnight('2026-11-07')
  const range = span('2026-11-05', '2026-11-06')
  expect(await columnOf('日期', person.id, range)).toEqual(['2026-11-06', '2026-11-06'])
  expect(await columnOf('旷工（分钟）', person.id, range)).toEqual(['420'])
})

test('overtime of a day off stands in the sheet; a day off that had to be worked can be mended', async () => {
  const person = people[1]
  const rule = (await office.ask(boss, () => attendanceApi.getClockList())).data.records.find(
    ({ name }) => name === '两段',
  )!
  await office.ask(boss, () =>
    attendanceApi.addSpecialDates(rule.id, {
      isNeedClock: 1,
      isTimeInterval: 0,
      specialDate: '2026-11-08',
      specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
      reason: '盘点',
    }),
  )
  await office.ask(boss, () =>
    attendanceApi.putClockAll(rule.id, {
      ruleCommutingParams: [{ code: 'ALLOW_SPULLY_CLOCK_IN', name: '', value: '1' }],
    }),
  )
  await midnight('2026-11-08')
  await midnight('2026-11-09')
  at('2026-11-09T10:00:00')
  expect(await apply(person, 14, '2026-11-07 09:00', '2026-11-07 12:00', { reason: '装台' })).toBe('审批通过')
  const range = span('2026-11-07', '2026-11-08')
  expect(await readBy(person, range)).toMatchObject({ overtime: '07:3', absent: 1 })
  expect([await columnOf('日期', person.id, range, 1), await columnOf('加班（小时）', person.id, range, 1)]).toEqual([
    ['2026-11-07', '2026-11-08'],
    ['3'],
  ])

  const [{ clockTimeIntervalId }] = (
    await office.ask(boss, () => attendanceApi.getStatisticStaff({ ...range, userId: person.id }))
  ).data
  const params = paramsOf(fieldsOf(kindOf(51)!), {
    repairType: '1',
    clockAgainDate: '2026-11-08 09:00:00',
    reason: '忘记打卡',
  })
  expect(
    await office.ask(person.mobile, () =>
      applicationApi.submit({
        applicationType: 51,
        params,
        clockTimeIntervalId,
        auditUser: [{ id: office.account(boss).id }],
      }),
    ),
  ).toMatchObject({ msg: '提交成功' })
})

test('whoever never came is absent also where that could only be judged later', async () => {
  const { store } = office.office
  const states = () =>
    store.query<{ userId: number; state: number }>(`SELECT userId, state FROM day WHERE date = '2026-11-09'`).all()
  const [first] = people
  store.sql.exec(
    `CREATE TEMP TRIGGER slip BEFORE UPDATE ON day WHEN NEW.userId = ${first.id} AND NEW.state = 0 BEGIN SELECT RAISE(ABORT, 'on purpose'); END`,
  )
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  await midnight('2026-11-10')
  const others = states().filter(({ userId }) => userId !== first.id)
  expect(states()).toContainEqual({ userId: first.id, state: 4 })
  expect(others.map(({ state }) => state)).toContain(0)
  store.sql.exec('DROP TRIGGER slip')
  at('2026-11-10T00:01:05')
  await office.office.scheduledJobs.tick()
  logged.mockRestore()
  expect(states()).toContainEqual({ userId: first.id, state: 0 })
})

test('days of earlier versions stay as they were, with what their rule says at the change', () => {
  at('2026-11-05T10:00:00')
  const store = openStore(':memory:')
  const rules = kind<{ name: string; ruleMembers: object[]; overtimes: object[] }>(store, 'clockRule')
  const rule = rules.add({ name: '上班', ruleMembers: [{}], overtimes: [{ dateType: 1 }] })
  store.steps(steps.slice(0, 2))
  const duty = {
    ruleId: rule.id,
    clockType: 1,
    dateType: 1,
    rest: [],
    outside: 1,
    spans: [
      {
        id: 1,
        shiftId: 1,
        in: 540,
        out: 1080,
        inWindow: [240, 1079],
        outWindow: [541, 1439],
        mustIn: true,
        mustOut: true,
      },
    ],
  }
  store.sql.prepare('INSERT INTO duty VALUES (1, ?)').run(JSON.stringify(duty))
  for (const [date, ruleId, state] of [
    ['2026-11-02', rule.id, 0],
    ['2026-11-03', 1e6, 0],
    ['2026-11-05', rule.id, 2],
  ])
    store.sql.prepare('INSERT INTO day VALUES (9, ?, 7, ?, ?, 0, 0, 0, 1, 0, 0, 0, 540, 1)').run(date, ruleId, state)
  // Of another person: nothing was wrong on the first day, whatever is found today; the clock was shut before the second.
  for (const [date, state, lack] of [
    ['2026-11-02', 1, 0],
    ['2026-11-03', 0, 1],
    ['2026-11-04', 0, 2],
  ])
    store.sql
      .prepare('INSERT INTO day VALUES (9, ?, 8, ?, ?, 0, 0, ?, 0, 0, 0, 0, 0, 1)')
      .run(date, rule.id, state, lack)
  const book = openDayBook(store)
  const time = momentAt('2026-11-03', 1085)
  const press = { clockType: 1, scope: 3, ruleId: 1, lat: null, lon: null, address: '', side: 0 as const, spanId: 1 }
  book.add({ ...press, organizationId: 9, userId: 8, date: '2026-11-03', time })
  openOutages(store).add({ from: momentAt('2026-11-03', 490), to: momentAt('2026-11-03', 510) })
  // On the third day they were on the road, and two presses were missing then.
  const road = { ...press, organizationId: 9, userId: 8, date: '2026-11-04', clockType: 2, side: null, spanId: null }
  for (const minute of [510, 1090]) book.add({ ...road, time: momentAt(road.date, minute) })
  const faults = () =>
    [...book.kept(8, 9, { from: '2026-11-01', to: '2026-11-04' })].map(({ day }) =>
      day.detail.map(({ result, time }) => [result, time]),
    )
  expect(faults()).toEqual([[], [[4, 1]], [[4, 2]]])
  store.sql.exec('UPDATE day SET isGiven = 0 WHERE userId = 8')
  expect(faults(), 'also by a version that has worked them out').toEqual([[], [[4, 1]], [[4, 2]]])
  store.sql.exec('UPDATE day SET isGiven = 1 WHERE userId = 8')
  // By the last version a day of leave took the end of the night before it: who had come late went home at midnight.
  const night = { ...duty.spans[0], in: 1320, out: 1800, inWindow: [1200, 1439], outWindow: [1440, 1980] }
  store.sql.prepare('INSERT INTO duty VALUES (2, ?)').run(JSON.stringify({ ...duty, spans: [night] }))
  store.sql
    .exec(`INSERT INTO day (organizationId, date, userId, ruleId, state, late, early, lack, absent, other, lateMinutes, earlyMinutes, absentMinutes, dutyId, isGiven)
                  VALUES (9, '2026-11-04', 10, 1, 0, 1, 0, 0, 0, 0, 10, 0, 0, 2, 0)`)
  for (const [side, minute] of [
    [1, 1330],
    [0, 1441],
  ] as const)
    book.add({ ...press, organizationId: 9, userId: 10, date: road.date, side, time: momentAt(road.date, minute) })
  const [from, to] = [1440, 2879].map(minute => momentAt(road.date, minute))
  book.keepExcuse({ applicationId: 1, userId: 10, organizationId: 9, type: 11, from, to, hours: 0 })
  const [{ day: kept }] = book.kept(10, 9, { from: road.date, to: road.date })
  expect(kept.details.map(it => [it.in.minutes, it.out.minutes])).toEqual([[10, 0]])
  expect(['2026-11-02', '2026-11-03', '2026-11-05'].map(date => book.day(7, 9, date))).toMatchObject([
    {
      duty: { date: '2026-11-02', ...duty },
      terms: { id: rule.id, name: '上班', overtimes: [{ dateType: 1 }] },
    },
    { terms: undefined },
    {},
  ])
  // That version had left out what was leave on the first day.
  store.sql.exec(`UPDATE day SET absentMinutes = 360 WHERE userId = 7 AND date = '2026-11-02'`)
  expect([...book.kept(7, 9, { from: '2026-11-01', to: '2026-11-03' })].map(({ day }) => day.detail)).toEqual([
    [{ result: 5, time: 1, duration: 360 }],
    [{ result: 5, time: 1, duration: 540 }],
  ])
  expect(sumsOf(store, { organizationId: 9, from: '2026-11-01', to: '2026-11-03' }), 'as the lists').toMatchObject([
    { abnormal: 2, absent: 2 },
    { normal: 1, abnormal: 1, lack: 1 },
  ])
})

test('an absence that no company has counted comes back with an update, but in no month that was paid; one that was counted stays where it is', () => {
  at('2026-11-10T10:00:00')
  const store = openStore(':memory:')
  kind(store, 'clockRule')
  store.steps(
    steps.slice(
      0,
      steps.findIndex(({ name }) => name === 'days by what happened'),
    ),
  )
  store.steps([{ name: 'days at another company', run: '' }])
  store.sql.exec(`INSERT INTO duty VALUES (1, '{"spans":[{"id":1}]}')`)
  for (const [date, organizationId, state, absent] of [
    ['2026-10-30', 8, 3, 0],
    ['2026-11-02', 8, 3, 0],
    ['2026-11-02', 9, 0, 1],
    ['2026-11-04', 8, 3, 0],
    ['2026-11-04', 9, 3, 0],
  ])
    store.sql
      .prepare('INSERT INTO day (userId, date, organizationId, state, absent, dutyId) VALUES (7, ?, ?, ?, ?, 1)')
      .run(date, organizationId, state, absent)
  const logged = vi.spyOn(console, 'log').mockImplementation(() => {})
  expect(openDayBook(store).touchedOf(7)).toMatchObject([{ from: '2026-11-04', to: '2026-11-04' }])
  expect(logged.mock.lastCall?.[0]).toContain('1 days of 1 people')
  logged.mockRestore()
})

describe('who never came', () => {
  const { office, boss, at, member } = clockingOffice('2026-11-02T07:00:00')
  const staff = '13800000003'

  beforeAll(async () => {
    await office().ask(boss, () => attendanceApi.addRule(clockRule('上班', [member(staff)])))
  })

  test('days of those who never came are settled by the clock, once their window has closed', async () => {
    await at('2026-11-04T00:01:00')
    await office().office.scheduledJobs.tick()
    const { data } = await office().ask(staff, () =>
      attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-03 00:00:00', endDate: '2026-11-03 23:59:59' }),
    )
    expect(data.records).toMatchObject([{ isNormal: 0, detail: [{ result: 5, duration: 540 }] }])
    const row = office()
      .office.store.query('SELECT state, absent, absentMinutes FROM day WHERE userId = ? AND date = ?')
      .get(office().account(staff).id, '2026-11-03')
    expect(row).toEqual({ state: 0, absent: 1, absentMinutes: 540 })
  })
})
