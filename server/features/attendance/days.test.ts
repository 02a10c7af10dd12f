import { unzipSync } from 'fflate'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { listOfParams, ruleTemplate } from '~/model/rules/clockRules'
import { openTestOffice } from '~/tests/office'

const boss = '13800000001'
const inside = { lat: 31.2345, lon: 121.4823, address: '海澜大剧院' }
const times = { clockInTime: '09:00', clockOutTime: '18:00', clockInLimitStart: '04:00', clockInLimitEnd: '17:59', clockOutLimitStart: '09:01', clockOutLimitEnd: '23:59' }
/* eslint-disable @typescript-eslint/no-explicit-any */

let office: Awaited<ReturnType<typeof openTestOffice>>
let call: (method: string, path: string, body?: object) => Promise<{ code: number; msg: string; data: any }>
let organizationId: number
const at = (text: string) => vi.setSystemTime(new Date(`${text}+08:00`))
const midnight = async (date: string) => {
  at(`${date}T00:00:05`)
  await office.office.clock.tick()
}
const get = async (path: string) => (await call('GET', path)).data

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
    overtimes: overtimes.map(it => ({ ...it, overtimeParams: listOfParams(it.overtimeParams), allowOvertime: 1, calculationType: it.dateType === 1 ? 2 : 1 })),
    ...more,
  }
}
const make = async (rule: object): Promise<number> => {
  const reply = await call('POST', 'clock/rule/', rule)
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

const dayOff = (specialDate: string) => ({ isNeedClock: 0, isTimeInterval: 0, specialDate, specialDateClockTimes: [{ clockInTime: '09:00', clockOutTime: '17:00' }], reason: '检修' })
const change = ({ ruleId }: Person, body: object) => call('PUT', `clock/rule/${ruleId}`, body)

/** On Thursday at ten everybody has clocked in at 08:50, when this happens; at 18:03 they clock out. */
const events: { about: string; before?: (person: Person) => Promise<unknown>; event?: (person: Person) => Promise<unknown>; thursday?: string; friday?: string; past?: string; clocksOut?: boolean }[] = [
  { about: 'nothing' },
  { about: 'the rule is deleted', event: ({ ruleId }) => call('DELETE', `clock/rule/${ruleId}`), friday: '' },
  { about: 'somebody else takes their place in the rule', event: person => change(person, { ruleMembers: [person.other] }), friday: '' },
  {
    about: 'the week gets a Saturday and a Sunday, and begins earlier',
    async event({ ruleId }) {
      const [{ id, ...set }] = (await get(`rule/clock/shift/list?ruleId=${ruleId}`)).records
      await call('PUT', `rule/clock/shift/${id}`, { ...set, week: '0,1,2,3,4,5,6', clockShiftTimeIntervals: [{ ...set.clockShiftTimeIntervals[0], clockInTime: '08:00' }] })
    },
  },
  { about: 'holidays aren\'t free any more', event: ({ ruleId }) => call('PUT', `rule/clock/${ruleId}/holiday?isHolidayNoClock=0`) },
  {
    about: 'an old day off is tidied away',
    before: ({ ruleId }) => call('POST', `rule/${ruleId}/clock/date/special`, dayOff('2026-10-13')),
    async event({ ruleId }) {
      const [{ id }] = (await get(`rule/clock/date/special/list?ruleId=${ruleId}`)).records
      await call('DELETE', `rule/${ruleId}/clock/date/special/${id}`)
    },
    past: '28 29 08 09 10 12 14',
  },
  { about: 'the day is given off', event: ({ ruleId }) => call('POST', `rule/${ruleId}/clock/date/special`, dayOff('2026-10-15')), clocksOut: false },
  { about: 'overtime counts by approval', event: async ({ ruleId }) => call('PUT', `rule/${ruleId}/overtime`, (await get(`rule/overtime/${ruleId}`)).map((it: object) => ({ ...it, calculationType: 1 }))) },
  { about: 'they are put on the white list', event: person => change(person, { ruleWhiteList: [person] }), friday: '', clocksOut: false },
  { about: 'they come off the white list', before: person => change(person, { ruleWhiteList: [person] }), event: person => change(person, { ruleWhiteList: [] }), past: '' },
  { about: 'they change to a department without a rule', event: async ({ id }) => void moveTo(id, '市场营销部'), friday: '' },
  { about: 'they get their first rule', before: ({ id, ruleId }) => (moveTo(id, '市场营销部'), call('DELETE', `clock/rule/${ruleId}`)), event: async person => void (person.ruleId = await make(ruleOf('新规则', [person]))), past: '' },
]
const moveTo = (id: number, name: string) => {
  const { staff } = office.office
  staff.memberships.change(staff.membership(id, organizationId)!.id, { departmentId: staff.departments.first({ organizationId, name })!.id })
}

const people: Person[] = []
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  at('2026-09-27T12:00:00')
  office = await openTestOffice()
  call = office.as(boss)
  const { staff } = office.office
  organizationId = staff.organizationsOf(office.account(boss).id)[0].id
  const [other, ...all] = staff.people(organizationId).filter(({ account }) => account.mobile !== boss)
  const group = staff.departments.first({ organizationId, name: '舞台技术组' })!
  for (const [turn, { about, before }] of events.entries()) {
    const { userId: id, account } = all[turn] ?? expect.unreachable('too few people')
    const person: Person = { id, mobile: account.mobile, objectType: 4, objectId: id, ruleId: 0, other: { objectType: 4, objectId: other.userId } }
    const isByGroup = about.includes('department')
    for (const { userId } of isByGroup ? staff.people(organizationId).filter(it => it.departmentId === group.id) : []) moveTo(userId, '市场营销部')
    if (isByGroup) moveTo(id, group.name)
    person.ruleId = await make(ruleOf(`规则${turn}`, [isByGroup ? { objectType: 3, objectId: group.id } : person]))
    await before?.(person)
    people.push(person)
  }
})
afterAll(async () => {
  await office.close()
  vi.useRealTimers()
})

const range = 'startDate=2026-09-28%2000:00:00&endDate=2026-10-16%2023:59:59'
const cells = (sheet: string) => [...sheet.matchAll(/<row .*?<\/row>/g)].map(([row]) => [...row.matchAll(/<c [^>]*?(?:\/>|>.*?<\/c>)/g)].map(([cell]) => cell.replace(/<[^>]*>/g, '')))

/** Days with faults, as each side tells them. */
const readBy = async ({ id }: Person) => {
  const faults = (rows: { date: string; detail: { result: number }[] }[]) => rows.filter(({ detail }) => detail.length).map(({ date, detail }) => `${date.slice(-2)}${detail.map(({ result }) => (result === 5 ? '' : `:${result}`)).join('')}`).join(' ')
  const view = (await get(`attendance/list?${range}&userIds=${id}`)).records.map(({ attendanceDate: date, detail }: any) => ({ date, detail }))
  const list = (await get(`statistics/commuting/detail/me?${range}&userId=${id}`)).map(({ clockDate: date, detail }: any) => ({ date, detail }))
  const total = await get(`statistics/commuting/total/me?${range}&userId=${id}`)
  const sheet = await office.app.inject({ url: `/api/v1/attendance/export?result=3&userIds=${id}&${range}`, headers: { authorization: `Bearer ${office.token(boss)}`, id: String(organizationId) } })
  const files = unzipSync(new Uint8Array(sheet.rawPayload))
  const texts = new TextDecoder().decode(files['xl/sharedStrings.xml'] ?? new Uint8Array()).match(/<si>.*?<\/si>/g)?.map(text => text.replace(/<[^>]*>/g, '')) ?? []
  const lines = cells(new TextDecoder().decode(files['xl/worksheets/sheet1.xml'])).slice(1)
  const dates = lines.map(line => (texts[Number(line[2])] ?? line[2]).slice(-2)).join(' ')
  const overtime = (await get(`statistics/overtime/detail/me?${range}&userIds=${id}`)).map((it: any) => `${it.attandanceDate.slice(-2)}:${it.duration}`).join(' ')
  return { view: faults(view), list: faults(list), abnormal: total.abnormal, absent: total.absenteeism, lack: total.lackClock, sheet: dates, overtime }
}

test('a day keeps what it asked, whatever happens in the middle, and all sides tell the same', async () => {
  const punch = (mobile: string) => office.as(mobile)('POST', 'clock/in', inside)
  for (const date of ['28', '29', '30'].map(day => `2026-09-${day}`)) await midnight(date)
  for (const time of ['08:50', '20:45']) {
    at(`2026-09-30T${time}:00`)
    for (const { mobile } of people) await punch(mobile)
  }
  for (let day = 1; day <= 15; day++) await midnight(`2026-10-${String(day).padStart(2, '0')}`)
  at('2026-10-15T08:50:00')
  for (const { mobile } of people) await punch(mobile)
  at('2026-10-15T10:00:00')
  for (const [turn, { event }] of events.entries()) await event?.(people[turn])
  at('2026-10-15T18:03:00')
  for (const [turn, { about, clocksOut = true }] of events.entries()) expect((await punch(people[turn].mobile)).msg, about).toBe(clocksOut ? '打卡成功' : '未到打卡时间')
  await midnight('2026-10-16')
  await midnight('2026-10-17')
  at('2026-10-17T10:00:00')

  const checkAll = async (when: string) => {
    for (const [turn, { about, past = '28 29 08 09 10 12 13 14', thursday = '', friday = '16' }] of events.entries()) {
      const days = [past, thursday, friday].filter(Boolean).join(' ')
      const amount = days ? days.split(' ').length : 0
      const overtime = past ? '30:2.25' : ''
      expect(await readBy(people[turn]), `${about}, ${when}`).toEqual({ view: days, list: days, abnormal: amount, absent: amount, lack: 0, sheet: days, overtime })
    }
  }
  await checkAll('as the days closed')
  // An application that passes has all of them judged anew.
  const moment = (text: string) => new Date(`${text}+08:00`).getTime()
  for (const { id, mobile } of people) {
    const params = [['reason', '值班'], ['startDate', moment('2026-09-28T22:00')], ['endDate', moment('2026-10-16T23:00')], ['duration', 1]].map(([code, value]) => ({ code, value: String(value), name: '' }))
    await office.as(mobile)('POST', 'application/submit', { applicationType: 14, params, auditUser: [{ id: office.account(boss).id }] })
    const [{ id: applicationId }] = (await get(`application/audit/list/me?result=0,3&pageSize=1&applicationUserIds=${id}`)).records
    expect(await call('PUT', 'audit/pass', { applicationId })).toMatchObject({ code: 0 })
  }
  for (const [turn, { about, past = '28 29 08 09 10 12 13 14', friday = '16' }] of events.entries()) {
    const { overtime, ...sides } = await readBy(people[turn])
    const days = [past, friday].filter(Boolean).join(' ')
    expect(sides, `${about}, judged anew`).toMatchObject({ view: days, list: days, sheet: days })
    if (past) expect(overtime, about).toContain('30:2.25')
  }
})
