import { expect, test } from 'vitest'
import { attendanceApi, noticeApi, userApi } from '~/model/api'
import { reminderKinds } from '~/model/rules/noticeTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { clockRule, interval, shifts } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import { granted } from '~/tests/office'

// A Friday.
const { office, boss, at, member, id, organizationId } = clockingOffice('2026-10-16T14:00:00')
const [other, cook, clerk] = ['13800000002', '13800000003', '13800000004']

const hours = (from: string, to: string, week = '1,2,3,4,5') => ({
  week,
  isWorkday: 1,
  clockShiftTimeIntervals: [interval(from, to, ['04:00', '12:00'], ['12:01', '23:59'])],
})
const add = async (rule: object) =>
  Number((await granted(office().ask(boss, () => attendanceApi.addRule(rule as never)))).id)
const told = async (mobile: string) => {
  const store = office().office.store
  while (store.query('SELECT 1 FROM portion').get()) await new Promise(setImmediate)
  const { records } = (
    await office().ask(mobile, () => noticeApi.querynoticelist({ typeCode: 'NOTICE', pageSize: 50 }))
  ).data
  return records.filter(({ operateType }) => operateType === reminderKinds.shifts)
}
/** What is new since the last look. */
const news = async (mobile: string, seen: Set<unknown>) =>
  (await told(mobile)).flatMap(({ id, name }) => (seen.has(id) ? [] : (seen.add(id), name)))

test('who has to come at other hours reads which, once, whatever has changed them', async () => {
  const seen = new Set<unknown>()
  const heard = () => news(clerk, seen)
  const ruleId = await add(clockRule('前台', [member(clerk)]))
  expect(await heard()).toEqual(['您的打卡时间：10月16日起 09:00-18:00'])

  const special = (specialDate: string, clockInTime: string, isNeedClock = 1) =>
    office().ask(boss, () =>
      attendanceApi.addSpecialDates(ruleId, {
        ...{ isNeedClock, isTimeInterval: 0, isRepeat: 0, reason: '婚宴', specialDate },
        specialDateClockTimes: [{ clockInTime, clockOutTime: '16:00' }],
      }),
    )
  await at('2026-10-16T15:00:00')
  await granted(special('2026-10-17', '07:00'))
  expect(await heard(), 'a Saturday').toEqual(['您的打卡时间有变更：10月17日 周六 07:00-16:00'])
  await at('2026-10-16T16:00:00')
  await granted(special('2026-12-31', '07:00', 0))
  expect(await heard(), 'in months').toEqual(['您的打卡时间有变更：12月31日 周四 无需打卡'])

  await at('2026-10-16T18:10:00')
  const own = async () => (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const [week] = await own()
  await granted(office().ask(boss, () => attendanceApi.putTime(week.id, { ...week, week: '1,2,3,4' } as never)))
  await granted(office().ask(boss, () => attendanceApi.addTime({ ...hours('07:10', '16:00', '5'), ruleId } as never)))
  // Today is over.
  expect(await heard(), 'Fridays').toEqual([
    `您的打卡时间有变更：${['10月23日', '10月30日', '11月6日'].map(day => `${day} 周五 07:10-16:00`).join('，')}`,
  ])

  await at('2026-10-16T18:40:00')
  await granted(office().ask(boss, () => attendanceApi.delRule(ruleId)))
  await at('2026-10-16T19:10:00')
  const same = { clockShifts: [hours('09:00', '18:00', '1,2,3,4'), hours('07:10', '16:00', '5')] }
  const again = await add(clockRule('前台', [member(clerk)], same))
  expect(await heard(), 'the same again, but for its special dates').toEqual([
    '您的打卡时间有变更：10月17日 周六 无需打卡，12月31日 周四 09:00-18:00',
  ])
  await granted(office().ask(boss, () => attendanceApi.delRule(again)))
  await add(clockRule('早班前台', [member(clerk)], { clockShifts: [hours('07:00', '16:00')] }))
  expect(await heard(), 'another rule').toEqual(['您的打卡时间有变更：10月17日 周六 无需打卡，10月19日起 07:00-16:00'])
})

test('shifts of the coming weeks are read as they are planned; what is taken back at once nobody reads', async () => {
  await at('2026-10-16T20:00:00')
  const ruleId = await add(clockRule('客房', [member(cook)], { clockType: 3, clockShifts: [shifts.day, shifts.night] }))
  const [day, night, rest] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records.map(
    it => Number(it.id),
  )
  const plan = (first: string, planned: (number | undefined)[]) => {
    const dates = planned.map((_, at) => dayAfter(first, at))
    const clockShiftSchedules = dates.flatMap((shiftDate, at) =>
      planned[at] ? [{ shiftDate, shiftId: planned[at] }] : [],
    )
    const [startDate, endDate] = [first, dates.at(-1)!]
    const userClockShiftSchedules = [{ userId: id(cook), days: dates, clockShiftSchedules }]
    return granted(
      office().ask(boss, () =>
        attendanceApi.saveShiftSchedule({ ruleId, startDate, endDate, userClockShiftSchedules }),
      ),
    )
  }
  const last = async () => (await told(cook))[0]
  await plan('2026-10-17', [night, night, rest, day, day])
  expect((await last()).name).toBe(
    '10月17日至21日已排班：10月17日至18日 夜班 22:00-06:00，10月19日 周一 休息，10月20日至21日 早班 08:00-16:00',
  )
  await plan('2026-10-19', [day])
  expect(await told(cook), 'the plan was still being made').toMatchObject([
    { name: '10月17日至21日已排班：10月17日至18日 夜班 22:00-06:00，10月19日至21日 早班 08:00-16:00' },
  ])
  await at('2026-10-16T21:00:00')
  await plan('2026-10-22', [day, night, day, night, day, night, day])
  const { name, paramsJSON } = await last()
  expect(name).toMatch(/^10月22日至28日已排班：10月22日 周四 早班 08:00-16:00，.* …$/)
  expect((JSON.parse(paramsJSON) as { days: string[][] }).days).toHaveLength(7)
  await at('2026-10-16T22:00:00')
  await plan('2026-10-18', [day])
  expect((await last()).name).toBe('您的班次有变更：10月18日 周日 早班 08:00-16:00')
  await plan('2026-10-18', [night])
  expect((await last()).name).toBe(name)

  await at('2026-10-16T23:00:00')
  const off = { isNeedClock: 0, isTimeInterval: 0, isRepeat: 0, reason: '停演', specialDate: '2026-10-23' }
  const specialDateClockTimes = [{ clockInTime: '09:00', clockOutTime: '16:00' }]
  await granted(office().ask(boss, () => attendanceApi.addSpecialDates(ruleId, { ...off, specialDateClockTimes })))
  expect((await last()).name, 'called off').toBe('您的班次有变更：10月23日 周五 无需打卡')
})

test('other hours by tomorrow ring, but for whoever has changed the rule alone', async () => {
  /** Whom the last one waits for. */
  const rings = () => {
    const last = `SELECT waits FROM notice n JOIN notice_text t ON t.id = n.text
      WHERE userId = ? AND said ->> 'operateType' = ? ORDER BY n.id DESC`
    const waits = office().office.store.query<number>(last).pluck()
    return [boss, other].map(mobile => !!waits.get(id(mobile), reminderKinds.shifts))
  }
  const { memberships, membership, departments } = office().office.staff
  memberships.change(membership(id(other), organizationId())!.id, { roles: ['ROLE_PERSONNEL_MANAGER'] })
  await at('2026-10-19T10:00:00')
  const ruleId = await add(clockRule('办公室', [member(boss), member(other)]))
  const move = async (who: string, from: string) => {
    const [week] = (await office().ask(who, () => attendanceApi.inquireTime({ ruleId }))).data.records
    await granted(
      office().ask(who, () => attendanceApi.putTime(week.id, { ...week, ...hours(from, '19:00') } as never)),
    )
    return rings()
  }
  expect(rings()).toEqual([false, true])
  await at('2026-10-19T11:00:00')
  expect(await move(other, '09:10')).toEqual([true, false])
  expect(await move(boss, '09:20'), 'what the other had changed is still news').toEqual([true, true])
  await at('2026-10-19T12:00:00')
  expect(await move(boss, '09:30')).toEqual([false, true])

  const { id: departmentId, name: objectName } = departments.find({ organizationId: organizationId() }).at(-1)!
  const kitchen = { objectType: 3, objectId: departmentId, objectName }
  await add(clockRule('后厨', [kitchen], { clockShifts: [hours('06:00', '15:00')] }))
  await granted(office().ask(boss, () => attendanceApi.delRule(ruleId)))
  await at('2026-10-19T13:00:00')
  await granted(office().ask(boss, () => userApi.joindepartment({ departmentId, userIds: [id(other)] })))
  const { records } = (await office().ask(other, () => noticeApi.querynoticelist({ typeCode: 'NOTICE' }))).data
  await granted(office().ask(other, () => userApi.passdepartment(records[0].id)))
  expect(rings()[1], 'who agrees to come to a department doesn’t know its hours').toBe(true)
})

test('who works for several companies is led by a red number to the one that has planned them, until they have read it', async () => {
  const both = '13800000005'
  const [here, there] = office().office.staff.organizationsOf(id(both))
  const me = office().as(both)
  const waits = async () => {
    const { data } = await me('GET', 'organization/own/list')
    return Number(data.find((it: { id: number }) => it.id === here.id).waits ?? 0)
  }
  const before = await waits()
  await at('2026-10-20T10:00:00')
  const ruleId = await add(clockRule('剧务', [member(both)], { clockType: 3, clockShifts: [shifts.day] }))
  const [{ id: shiftId }] = (await office().ask(boss, () => attendanceApi.inquireTime({ ruleId }))).data.records
  const shiftDate = '2026-10-30'
  const userClockShiftSchedules = [
    { userId: id(both), days: [shiftDate], clockShiftSchedules: [{ shiftDate, shiftId }] },
  ]
  const body = { ruleId, startDate: shiftDate, endDate: shiftDate, userClockShiftSchedules }
  await granted(office().ask(boss, () => attendanceApi.saveShiftSchedule(body)))
  // Until all have been told.
  await told(clerk)
  expect(await waits()).toBe(before + 1)
  const list = (place: number) => me('GET', `message/notice/list?typeCode=NOTICE&pageSize=50&organizationId=${place}`)
  await list(there.id)
  expect(await waits()).toBe(before + 1)
  expect((await list(here.id)).data.records[0].name).toBe('您已排班：10月30日 周五 早班 08:00-16:00')
  expect(await waits()).toBe(before)
})
