import { afterAll, beforeAll, expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import type { Envelope, Id } from '~/model/api/service'
import { clockRule, shifts } from '~/tests/clocking'
import { openTestOffice } from '~/tests/office'
/* eslint-disable @typescript-eslint/no-explicit-any */

const boss = '13800000001'
let office: Awaited<ReturnType<typeof openTestOffice>>
let rule: { id: Id }
const read = async () => (await office.ask(boss, () => attendanceApi.getClockList({ ruleId: rule.id }))).data.records[0]

beforeAll(async () => {
  office = await openTestOffice()
  const { id } = office.account('13800000003')
  const { data } = await office.ask(boss, () =>
    attendanceApi.addRule(
      clockRule('三班倒', [{ objectType: 4, objectId: id }], { clockType: 3, clockShifts: [shifts.day, shifts.night] }),
    ),
  )
  rule = { id: data.id }
  await office.ask(boss, () =>
    attendanceApi.addSpecialDates(rule.id, {
      isNeedClock: 0,
      isTimeInterval: 0,
      specialDate: '2030-05-01',
      specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }],
      reason: '检修',
    }),
  )
  const [{ id: shiftId }] = (await read()).clockShifts
  await office.ask(boss, () =>
    attendanceApi.addshiftCycle({ ruleId: rule.id, name: '一周', clockShiftCycleDays: [{ shiftId }] }),
  )
})
afterAll(() => office.close())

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
      office.ask(boss, () => save(before, opened, { ruleId: rule.id, ...opened, ...change(opened, before), ...from }))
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
    await office.ask(boss, () =>
      attendanceApi.putOverTime(
        rule.id,
        overtimes.map((it: object) => ({ ...it, allowOvertime: 0 })),
      ),
    ),
  ).toMatchObject({ code: 0 })
  expect(
    await office.ask(boss, () => attendanceApi.putLocation(rule.id, place.id!, { ...place, name: '西门' })),
  ).toMatchObject({
    code: 0,
  })
  const now = await read()
  expect([now.overtimes.map((it: any) => it.allowOvertime), now.clockPositions[0].name]).toEqual([[0, 0, 0], '西门'])
})
