import { beforeAll, describe, expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import type { Envelope, Id } from '~/model/api/service'
import { clockRule, inside, interval, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'

const { office, boss, at, member } = clockingOffice('2026-11-01T07:00:00')
const staff = '13800000003'
let rule: { id: Id }
const read = async () =>
  (await office().ask(boss, () => attendanceApi.getClockList({ ruleId: rule.id }))).data.records[0]

beforeAll(async () => {
  await office().ask(boss, () => attendanceApi.addRule(clockRule('上班', [member(staff)])))
  await at('2026-11-04T18:00:30')
  const { data } = await office().ask(boss, () =>
    attendanceApi.addRule(
      clockRule('三班倒', [member('13800000004')], { clockType: 3, clockShifts: [shifts.day, shifts.night] }),
    ),
  )
  rule = { id: data.id }
  await office().ask(boss, () =>
    attendanceApi.addSpecialDates(rule.id, {
      isNeedClock: 0,
      isTimeInterval: 0,
      specialDate: '2030-05-01',
      specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
      reason: '检修',
    }),
  )
  const [{ id: shiftId }] = (await read()).clockShifts
  await office().ask(boss, () =>
    attendanceApi.addshiftCycle({ ruleId: rule.id, name: '一周', clockShiftCycleDays: [{ shiftId }] }),
  )
})

test('who else is bound or spared is for managers to read', async () => {
  const [{ id }] = (await office().ask(staff, () => attendanceApi.getCommuting())).data
  const people = async (who: string) =>
    (
      await Promise.all(
        [
          () => attendanceApi.getClockList(),
          () => attendanceApi.getClockList({ ruleId: id }),
          () => attendanceApi.getCommuting(),
        ].map(async (read: () => Promise<unknown>) => JSON.stringify(await office().ask(who, read))),
      )
    ).map(text => /objectId|leftOut|arrived/.test(text))
  expect([await people(boss), await people(staff)]).toEqual([
    [true, true, false],
    [false, false, false],
  ])
})

test('a change of the rule leaves past days as they were, and keeps what has doors of its own', async () => {
  const [rule] = (await office().ask(boss, () => attendanceApi.getClockList())).data.records.filter(
    it => it.name === '上班',
  )
  const special = (specialDate: string, isNeedClock = 0) =>
    office().ask(boss, () =>
      attendanceApi.addSpecialDates(rule.id, {
        isNeedClock,
        isTimeInterval: 0,
        specialDate,
        specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
        reason: '设备检修',
      }),
    )
  expect(await special('2026-11-05')).toMatchObject({ code: 0 })
  expect((await special('2026-11-03', 1)).msg).toBe('已过去的日期不能修改，考勤异常请由员工补卡或请假')
  const [set] = rule.clockShifts
  const moved = { ...set, clockShiftTimeIntervals: [{ ...set.clockShiftTimeIntervals![0], clockInTime: '08:00' }] }
  expect(await office().ask(boss, () => attendanceApi.putTime(set.id, moved))).toMatchObject({ code: 0 })
  expect(
    await office().ask(boss, () =>
      attendanceApi.putClockAll(rule.id, {
        name: '上班',
        ruleMembers: rule.ruleMembers,
        ruleCommutingParams: rule.ruleCommutingParams,
      }),
    ),
  ).toMatchObject({ code: 0 })

  await at('2026-11-05T10:00:00')
  expect((await office().ask(staff, () => attendanceApi.clockCheck({ ruleId: rule.id, clockType: 1 }))).data).toBe(
    false,
  )
  await at('2026-11-06T10:00:00')
  const { data } = await office().ask(staff, () =>
    attendanceApi.getAttendanceRecordMe({ startDate: '2026-11-02', endDate: '2026-11-06' }),
  )
  expect(data.records.map(day => [day.attendanceDate, day.attendanceDetails[0].standardClockInTime])).toEqual([
    ['2026-11-02', '09:00'],
    ['2026-11-03', '09:00'],
    ['2026-11-04', '09:00'],
    ['2026-11-06', '08:00'],
  ])
  const calendar = await office().ask(staff, () =>
    attendanceApi.getCalendar({ startDate: '2026-11-01', endDate: '2026-11-30' }),
  )
  expect(calendar.data).toEqual([{ exactDate: '2026-11-05', isHoliday: 1 }])
})

/* eslint-disable @typescript-eslint/no-explicit-any */
const first = (part: string) => (it: any) => it[part][0]
const overtimeOf = (it: any) => ({ overtimes: it.overtimes })
const overtime =
  (dateType: number, change: object) =>
  ({ overtimes }: any) => ({
    overtimes: overtimes.map((it: any) => (it.dateType === dateType ? { ...it, ...change } : it)),
  })
const setting =
  (code: string, value: string) =>
  ({ ruleCommutingParams }: any) => ({
    ruleCommutingParams: ruleCommutingParams.map((it: any) => (it.code === code ? { ...it, value } : it)),
  })
const settingsOf = ({ name, ruleCommutingParams }: any) => ({ name, ruleCommutingParams })
const days =
  (...places: number[]) =>
  (_: any, { clockShifts }: any) => ({ clockShiftCycleDays: places.map(at => ({ shiftId: clockShifts[at].id })) })

type Change = (entry: any, rule: any) => object
type Save = (rule: any, entry: any, body: any) => Promise<Envelope>
test.each<[string, Save, (rule: any) => any, Change, Change, Change]>([
  [
    'a place',
    (it, { id }, body) => attendanceApi.putLocation(it.id, id, body),
    first('clockPositions'),
    () => ({ rangeLimit: 500 }),
    () => ({ address: '东门' }),
    () => ({ rangeLimit: 800 }),
  ],
  [
    'a shift',
    (_, { id }, body) => attendanceApi.putTime(id, body),
    first('clockShifts'),
    () => ({ name: '白班' }),
    () => ({ enableRestTime: 1 }),
    () => ({ name: '日班' }),
  ],
  [
    'a cycle',
    (_, { id }, body) => attendanceApi.putshiftCycle(id, body),
    first('clockShiftCycles'),
    () => ({ name: '两天' }),
    days(0, 1),
    () => ({ name: '几天' }),
  ],
  [
    'a special date',
    (it, { id }, body) => attendanceApi.putSpecialDates(it.id, id, body),
    first('specialDates'),
    () => ({ reason: '大修' }),
    () => ({ specialDate: '2030-05-02' }),
    () => ({ reason: '小修' }),
  ],
  [
    'overtime',
    (it, _, body) => attendanceApi.putOverTime(it.id, body),
    overtimeOf,
    overtime(1, { calculationType: 3 }),
    overtime(2, { calculationType: 2 }),
    overtime(1, { calculationType: 2 }),
  ],
  [
    'settings',
    (it, _, body) => attendanceApi.putClockAll(it.id, body),
    settingsOf,
    setting('CLOCK_IN_TAKE_PHOTOS', '1'),
    setting('OUT_CIRCLE_AREA_CLOCK_RESULT', '2'),
    setting('CLOCK_IN_TAKE_PHOTOS', '2'),
  ],
])(
  'two managers change %s: both changes stand, the same one is asked about',
  async (_name, save, part, one, other, same) => {
    const before = await read()
    const opened = part(before)
    const send = (change: Change, from: object = { opened }) =>
      office().ask(boss, () => save(before, opened, { ruleId: rule.id, ...opened, ...change(opened, before), ...from }))
    expect(await send(one)).toMatchObject({ code: 0 })
    const { clockShiftCycleDaysName: _said, ...alone } = part(await read())
    expect(await send(other)).toMatchObject({ code: 0 })
    const both = part(await read())
    expect(both).toMatchObject({ ...alone, ...other(alone, before) })
    const [[key]] = Object.entries(same(opened, before))
    expect(await send(same)).toMatchObject({ code: 1009, data: { clashes: [key], now: { [key]: both[key] } } })
    expect(part(await read())).toEqual(both)
  },
)

test('phones of the last version change all that they send', async () => {
  const {
    overtimes,
    clockPositions: [place],
  } = await read()
  expect(
    await office().ask(boss, () =>
      attendanceApi.putOverTime(
        rule.id,
        overtimes.map((it: object) => ({ ...it, allowOvertime: 0 })),
      ),
    ),
  ).toMatchObject({ code: 0 })
  expect(
    await office().ask(boss, () => attendanceApi.putLocation(rule.id, place.id!, { ...place, name: '西门' })),
  ).toMatchObject({
    code: 0,
  })
  const now = await read()
  expect([now.overtimes.map((it: any) => it.allowOvertime), now.clockPositions[0].name]).toEqual([[0, 0, 0], '西门'])
})

describe('a mended rule', () => {
  const { office, boss, at, id, member, organizationId, punch, sheet } = clockingOffice('2026-11-02T08:00:00')

  test('who has moved to a rule rightly keeps the days before, with their overtime and department, when it is mended', async () => {
    const [mover, stays, other] = ['13800000003', '13800000004', '13900000011']
    const overtimes = clockRule('', []).overtimes.map(it => ({ ...it, allowOvertime: 1, calculationType: 2 }))
    const add = async (name: string, people: string[], from: string, to: string) => {
      const periods = [interval(from, to, ['04:00', '16:59'], ['17:00', '23:59'])]
      const clockShifts = [{ week: '1,2,3,4,5', isWorkday: 1, clockShiftTimeIntervals: periods }]
      const rule = clockRule(name, people.map(member), { overtimes, clockShifts })
      return (await office().ask(boss, () => attendanceApi.addRule(rule))).data.id
    }
    const early = await add('早到', [mover, stays], '09:00', '18:00')
    const late = await add('晚到', [other], '10:30', '20:00')
    for (const time of ['08:50', '21:00']) {
      await at(`2026-11-03T${time}:00`)
      await punch(mover)
    }
    await at('2026-11-04T08:00:00')
    const before = await sheet(mover, '2026-11-03')
    expect(before).toMatchObject([{ 打卡规则: '早到', '加班（小时）': '2.5' }])
    const bind = (rule: Id, people: string[]) =>
      office().ask(boss, () => attendanceApi.putClockAll(rule, { ruleMembers: people.map(member) }))
    await bind(early, [stays])
    await bind(late, [other, mover])

    await at('2026-11-09T08:00:00')
    const { staff } = office().office
    const place = staff.membership(id(mover), organizationId())!
    const elsewhere = staff.departments.find().find(it => it.id !== place.departmentId)!
    staff.memberships.change(place.id, { departmentId: elsewhere.id })
    const [set] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId: late }))).data.records
    const clockShiftTimeIntervals = [{ ...set.clockShiftTimeIntervals![0], clockInTime: '10:00' }]
    await office().ask(boss, () => attendanceApi.putTime(set.id, { ...set, clockShiftTimeIntervals }))
    await office().ask(boss, () => attendanceApi.mendDays(late))
    expect(await sheet(mover, '2026-11-03')).toEqual(before)
    const [outside] = (await office().ask(boss, () => attendanceApi.getClockList({ clockType: 2 }))).data.records
    expect(await office().ask(boss, () => attendanceApi.mendDays(outside.id))).toMatchObject({ code: 0 })
  })

  test('HR is asked about no days that a new place or shift leaves as they were, and those stay as people were paid', async () => {
    const [usual, helps, byPlan] = ['13900000012', '13900000013', '13900000014']
    const overtimes = clockRule('', []).overtimes.map(it => ({ ...it, allowOvertime: 1, calculationType: 2 }))
    const add = async (...rule: Parameters<typeof clockRule>) =>
      (await office().ask(boss, () => attendanceApi.addRule(clockRule(...rule)))).data.id
    await at('2026-11-15T08:00:00')
    const shop = await add('门店', [usual, helps].map(member), { overtimes })
    const shiftly = await add('排班', [member(byPlan)], { clockType: 3, clockShifts: [shifts.day] })
    const warehouse = { lat: inside.lat + 0.1, lon: inside.lon, address: '仓库' }
    for (const date of ['2026-11-16', '2026-11-17', '2026-11-18'])
      for (const time of ['08:50', '20:30']) {
        await at(`${date}T${time}:00`)
        await punch(usual)
        const isThere = date === '2026-11-17' && time === '20:30'
        await office().ask(helps, () => attendanceApi.clockIn(isThere ? warehouse : inside))
      }
    await at('2026-12-02T08:00:00')
    // An earlier version had paid an hour for each evening.
    office().office.store.sql.exec('UPDATE overtime SET minutes = 60')
    const paid = async () =>
      Promise.all(
        [usual, helps].map(async who =>
          (await sheet(who, '2026-11-16', '2026-11-18')).map(line => `${line['加班（小时）']} ${line.下班结果}`),
        ),
      )
    const right = '1 正常'
    expect(await paid()).toEqual([Array(3).fill(right), [right, '1 地点异常', right]])

    const asked = async (rule: Id) => (await office().ask(boss, () => attendanceApi.getMendable(rule))).data.days
    const place = { name: '新店', address: '', lat: inside.lat - 0.1, lon: inside.lon, rangeLimit: 300 }
    await office().ask(boss, () => attendanceApi.addLocation(shop, place as never))
    await office().ask(boss, () => attendanceApi.addTime({ ...shifts.night, ruleId: shiftly, isWorkday: 1 } as never))
    expect([await asked(shop), await asked(shiftly)]).toEqual([0, 0])
    await at('2026-12-02T09:00:00')
    await office().ask(boss, () => attendanceApi.addLocation(shop, { ...place, ...warehouse } as never))
    expect(await asked(shop)).toBe(1)
    await office().ask(boss, () => attendanceApi.mendDays(shop))
    expect(await paid()).toEqual([Array(3).fill(right), [right, '2 正常', right]])
  })

  test('a wrong place stays with nobody’s first day once it is mended, and of the others HR is asked', async () => {
    const worker = '13900000018'
    const name = '工地'
    const place = { name, address: '', lat: inside.lat + 0.01, lon: inside.lon, rangeLimit: 300 }
    const results = async () =>
      (await sheet(worker, '2026-12-04', '2026-12-07')).map(line => `${line.上班结果} ${line.下班结果}`)
    await at('2026-12-04T08:00:00')
    const rule = clockRule(name, [member(worker)], { clockPositions: [place] })
    const ruleId = Number((await office().ask(boss, () => attendanceApi.addRule(rule))).data.id)
    for (const date of ['2026-12-04', '2026-12-07'])
      for (const time of ['08:50', '18:05']) {
        await at(`${date}T${time}:00`)
        await punch(worker)
      }
    const [known] = (await office().ask(boss, () => attendanceApi.inquireLocation({ ruleId } as never))).data.records
    const wrong = '地点异常 地点异常'
    expect(await results()).toEqual([wrong, wrong])
    for (const [day, lat, expected, since] of [
      ['08', inside.lat, ['正常 正常', wrong], '2026-12-07'],
      // The shop moves.
      ['09', inside.lat - 0.02, ['正常 正常', wrong], undefined],
    ] as const) {
      await at(`2026-12-${day}T08:00:00`)
      await office().ask(boss, () => attendanceApi.putLocation(ruleId, known.id!, { ...known, lat }))
      expect((await office().ask(boss, () => attendanceApi.getMendable(ruleId))).data.since, day).toBe(since)
      expect(await results(), day).toEqual(expected)
    }
  })
})
