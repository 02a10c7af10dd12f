import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { byShifts, fixedHours, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { nextId } from '~/server/core/data/records'
import { inside, interval } from './clocking'
import { fileSections } from './fileSections'
import { openTestOffice } from './office'
import { waysBack } from './waysBack'

const [boss, tech, brand, lights] = ['13800000001', '13800000003', '13800000004', '13900000011']

type Row = Record<string, unknown> & { id: number }
type Ask = <T = Row>(who: string, door: string, body?: object) => Promise<T>
interface Slip {
  /** What stands there before. */
  given?(ask: Ask): Promise<unknown>
  /** Changes something, and answers how it is changed back. */
  slips(ask: Ask): Promise<() => Promise<unknown>>
  /** What others do before it is seen. */
  meanwhile?(ask: Ask): Promise<unknown>
  /** Who comes that day, and stays late: it is seen the next morning. */
  works?: string
  /** That day is a public holiday, and nobody comes. */
  isHoliday?: boolean
  /** All that could tell of it. */
  reads: [who: string, path: string | ((ask: Ask) => Promise<string>)][]
}

const listOf = async (ask: Ask, who: string, path: string): Promise<Row[]> => {
  const data = await ask<Row[] | { records: Row[] }>(who, `GET ${path}`)
  return Array.isArray(data) ? data : data.records
}
/** As a form does it: it sends all that it shows. */
const edits =
  (who: string, list: string, change: object, { named = '', shown = (row: Row): object => row } = {}): Slip['slips'] =>
  async ask => {
    const rows = await listOf(ask, who, list)
    const row = shown(rows.find(({ name, title }) => !named || name === named || title === named)!) as Row
    const path = list.replace(/\?.*/, '').replace(/\/(list|own)$/, '')
    const put = (values: object) => ask(who, `PUT ${path}/${row.id}`, values)
    await put({ ...row, ...change, opened: row })
    return () => put({ ...row, opened: { ...row, ...change } })
  }
/** A card, a school and the like of one's own file. */
const ownFile = fileSections.map(({ path, entry }): [string, Slip] => [
  `PUT api/v1/${path}/{}`,
  {
    given: ask => ask(tech, `POST ${path}`, entry),
    slips: edits(tech, `${path}/own`, { [Object.keys(entry)[0]]: '误' }),
    reads: [[tech, `${path}/own`]],
  },
])
/** One field of one's own, and what it said before. */
const field = (door: string, key: string, before: string, said: string): Slip => ({
  given: ask => ask(tech, door, { [key]: before }),
  async slips(ask) {
    await ask(tech, door, { [key]: said })
    return () => ask(tech, door, { [key]: before })
  },
  reads: [[tech, 'employee/own']],
})

const booking = '经营分析会'
const bookingOf = async (ask: Ask) =>
  (await listOf(ask, boss, 'meeting/room/schedule/list')).find(({ title }) => title === booking)!.id
const guests = async (ask: Ask) =>
  (await listOf(ask, boss, `meeting/room/schedule/partake/user/${await bookingOf(ask)}`)).map(({ userId }) => userId)
const spaceOf = async (ask: Ask) =>
  (await listOf(ask, boss, 'cloud/disk/list/member/me?diskType=1&spaceType=2&partyBuildingType=-1'))[0]
const fileOf = async (ask: Ask) =>
  (await listOf(ask, boss, `cloud/disk/file/list/member/me?cloudDiskId=${(await spaceOf(ask)).id}&parentId=-1`)).find(
    ({ isDir }) => !isDir,
  )!
/** Somebody hands on what lies in it. */
const forward = async (ask: Ask) => {
  const [cloudDiskFileId, people] = [(await fileOf(ask)).id, await listOf(ask, boss, 'person/wages/manager/user')]
  const [reader] = people.filter(({ name }) => name === '曹雪晴')
  await ask(tech, 'POST cloud/disk/file/share', { cloudDiskFileId, members: [{ memberId: reader.userId }] })
}
const membersOf = (row: Row) => (row.members as Row[]).map(({ memberId }) => ({ memberId }))

const fridge = async (ask: Ask) =>
  (await ask<Record<string, Row[]>>(boss, 'GET device/screen/list?deviceTypes=4'))[4][0].deviceId
const limit = async (ask: Ask, temperatureUpperValue: number) =>
  ask(boss, 'POST device/rule', {
    name: '冷藏',
    deviceId: await fridge(ask),
    content: JSON.stringify({ temperatureUpperValue }),
  })
const questionnaire = async (ask: Ask) =>
  (await listOf(ask, boss, 'form/template/list/me?partyBuildingType=1')).find(({ isSetMember }) => isSetMember)!

const idOf = (mobile: string) => offices[0].account(mobile).id
/** The day on which somebody works. */
let today = '2026-03-02'
const thatDay = () => `startDate=${today} 00:00:00&endDate=${today} 23:59:59`
const ruleOf = async (ask: Ask, clockType: number) =>
  (await listOf(ask, boss, 'clock/rule/list')).find(rule => rule.clockType === clockType)!
/** What is wrong with a clock rule while somebody works by it. */
const ofRule = (
  clockType: number,
  slips: (ask: Ask, rule: Row) => Promise<() => Promise<unknown>>,
  more: Partial<Slip> = {},
): Slip => {
  const works = clockType === byShifts ? lights : brand
  return {
    works,
    async slips(ask) {
      const rule = await ruleOf(ask, clockType)
      const back = await slips(ask, rule)
      return async () => {
        await back()
        // As the page offers it, where days have gone by.
        const past = `clock/rule/${rule.id}/gone`
        if ((await ask<{ days: number }>(boss, `GET ${past}`)).days) await ask(boss, `PUT ${past}`)
      }
    },
    reads: [
      [boss, 'clock/rule/list'],
      ...['attendance/area/me', 'clock/record/list/me', 'statistics/overtime/total/me'].map(
        (path): Slip['reads'][0] => [works, () => Promise.resolve(`${path}?${thatDay()}`)],
      ),
    ],
    ...more,
  }
}
/** Wrong is one of the several places, shifts and the like that it has. */
const partOfRule = (
  clockType: number,
  list: string,
  { door, change, ...more }: Partial<Slip> & { door: string; change: (part: Row) => object },
) =>
  ofRule(
    clockType,
    async (ask, rule) => {
      const read = async () => ({ ...(await listOf(ask, boss, `${list}?ruleId=${rule.id}`))[0], ruleId: rule.id })
      const right = await read()
      const put = async (values: object) => {
        const path = door.replace('{rule}', String(rule.id)).replace('{}', String(right.id))
        await ask(boss, `PUT ${path}`, { ...values, opened: await read() })
      }
      await put({ ...right, ...change(right) })
      return () => put(right)
    },
    more,
  )
/** HR plans a day of somebody; without a shift, nothing. */
const plans = async (ask: Ask, date: string, shift?: '日场' | '夜场') => {
  const { id: ruleId, clockShifts } = await ruleOf(ask, byShifts)
  const shiftId = (clockShifts as Row[]).find(({ name }) => name === shift)?.id
  await ask(boss, 'POST rule/clock/shift/schedule', {
    ruleId,
    startDate: `${date} 00:00:00`,
    endDate: `${date} 23:59:59`,
    userClockShiftSchedules: [
      { userId: idOf(lights), days: [date], clockShiftSchedules: shiftId ? [{ shiftDate: date, shiftId }] : [] },
    ],
  })
}
const chooses = async (ask: Ask, shift: string) => {
  const { id: ruleId, clockShifts } = await ruleOf(ask, byShifts)
  const { id: shiftId } = (clockShifts as Row[]).find(({ name }) => name === shift)!
  await ask(lights, 'POST rule/clock/shift/schedule/choose/me', { ruleId, shiftId, shiftDate: today })
}

const slips: Record<string, Slip> = {
  'PUT api/v1/material/{}': {
    slips: edits(boss, 'material/list?type=2', { price: '9.99', unit: '件' }, { named: '矿泉水' }),
    async meanwhile(ask) {
      const [{ id: materialId }] = await listOf(ask, boss, 'material/list?type=2&name=矿泉水')
      const [{ userId }] = await listOf(ask, boss, 'person/wages/manager/user')
      await ask(boss, 'POST material/distribute', {
        employees: [{ userId }],
        distributeDetails: [{ materialId, quantity: 1 }],
      })
    },
    reads: [
      [boss, 'material/list?type=2'],
      [boss, 'material/distribute/list'],
    ],
  },
  'PUT api/v1/custom/own/{}': {
    slips: edits(boss, 'custom/own/list?origin=0', { name: '误', phone: '1' }),
    reads: [
      [boss, 'custom/own/list?origin=0'],
      [boss, 'custom/own/list?origin=0&isOffice=1&today=1'],
    ],
  },
  'PUT api/v1/meeting/room/{}': {
    slips: edits(boss, 'meeting/room', { name: '误', containNumber: 1 }),
    reads: [
      [boss, 'meeting/room'],
      [tech, 'meeting/room/schedule/list'],
    ],
  },
  'PUT api/v1/meeting/room/schedule/{}': {
    async slips(ask) {
      const id = await bookingOf(ask)
      const { meetingStartTime, meetingEndTime, title } = await ask(boss, `GET meeting/room/schedule/detail/${id}`)
      const partakeUserIds = await guests(ask)
      const move = (year: string) =>
        ask(boss, `PUT meeting/room/schedule/${id}`, {
          title,
          partakeUserIds,
          meetingStartTime: String(meetingStartTime).replace(/^\d+/, year),
          meetingEndTime: String(meetingEndTime).replace(/^\d+/, year),
        })
      await move('2099')
      return () => move(String(meetingStartTime).slice(0, 4))
    },
    reads: [
      [boss, 'meeting/room/schedule/list'],
      [tech, 'meeting/room/schedule/list'],
    ],
  },
  'PUT api/v1/meeting/room/schedule/partake/user/{}': {
    async slips(ask) {
      const [id, all] = [await bookingOf(ask), await guests(ask)]
      await ask(boss, `PUT meeting/room/schedule/partake/user/${id}`, [])
      return () => ask(boss, `PUT meeting/room/schedule/partake/user/${id}`, all)
    },
    reads: [[tech, 'meeting/room/schedule/list']],
  },
  'PUT api/v1/cloud/disk/{}': {
    async slips(ask) {
      const { id, name } = await spaceOf(ask)
      await ask(boss, `PUT cloud/disk/${id}`, { name: '误' })
      return () => ask(boss, `PUT cloud/disk/${id}`, { name })
    },
    reads: [[tech, 'cloud/disk/list/member/me?diskType=1&spaceType=2&partyBuildingType=-1']],
  },
  'PUT api/v1/cloud/disk/{}/member': {
    given: forward,
    async slips(ask) {
      const { id } = await spaceOf(ask)
      const members = membersOf(await ask(boss, `GET cloud/disk/detail/${id}`))
      const [{ userId }] = await listOf(ask, boss, 'person/wages/manager/user')
      await ask(boss, `PUT cloud/disk/${id}/member`, [{ memberId: userId }])
      return () => ask(boss, `PUT cloud/disk/${id}/member`, members)
    },
    reads: [
      [tech, 'cloud/disk/list/member/me?diskType=1&spaceType=2&partyBuildingType=-1'],
      [tech, 'cloud/disk/file/share/list/me?isCancel=0'],
    ],
  },
  'PUT api/v1/cloud/disk/file/{}': {
    given: forward,
    async slips(ask) {
      const { id, name } = await fileOf(ask)
      await ask(boss, `PUT cloud/disk/file/${id}`, { name: '误' })
      return () => ask(boss, `PUT cloud/disk/file/${id}`, { name })
    },
    reads: [[tech, 'cloud/disk/file/share/list/me?isCancel=0']],
  },
  'PUT api/v1/cloud/disk/file/{}/member': {
    given: forward,
    async slips(ask) {
      const { id } = await fileOf(ask)
      const members = membersOf(await ask(boss, `GET cloud/disk/file/detail/${id}`))
      await ask(boss, `PUT cloud/disk/file/${id}/member`, members.slice(0, 1))
      return () => ask(boss, `PUT cloud/disk/file/${id}/member`, members)
    },
    reads: [[tech, 'cloud/disk/file/share/list/me?isCancel=0']],
  },
  'PUT api/v1/person/wages/{}': {
    async slips(ask) {
      const [{ userId, personWages }] = await listOf(ask, boss, 'person/wages/manager/user')
      const { id, turn: _, ...amounts } = personWages as Row
      await ask(boss, `PUT person/wages/${id}`, { userId, ...amounts, leftAmount: '1' })
      return () => ask(boss, `PUT person/wages/${id}`, { userId, ...amounts })
    },
    reads: [[boss, 'person/wages/manager/user']],
  },
  'POST api/v1/leave/member': {
    async slips(ask) {
      const [{ employeeVo, leaveMembers }] = await listOf(ask, boss, 'leave/member/list')
      const { id: userId } = employeeVo as Row
      const [before] = leaveMembers as { isLimit: number; duration: number }[]
      const set = (isLimit: number, duration: number) =>
        ask(boss, 'POST leave/member', {
          members: [{ userId, year: new Date().getFullYear(), leaveType: 0, isLimit, leaveUnit: 1, duration }],
        })
      await set(1, 1)
      return () => set(before.isLimit, before.duration)
    },
    reads: [
      [boss, 'leave/member/list'],
      [boss, 'leave/member/list/me'],
    ],
  },
  'PUT api/v1/device/{}': {
    async slips(ask) {
      const deviceId = await fridge(ask)
      const device = await ask(boss, `GET device/detail/${deviceId}`)
      await ask(boss, `PUT device/${deviceId}`, { ...device, name: '误', mountAddress: '误' })
      return () => ask(boss, `PUT device/${deviceId}`, device)
    },
    reads: [
      [boss, async ask => `device/detail/${await fridge(ask)}`],
      [boss, 'device/group/list'],
    ],
  },
  'POST api/v1/device/rule': {
    given: async ask => limit(ask, 30),
    async slips(ask) {
      await limit(ask, 8)
      return () => limit(ask, 30)
    },
    reads: [[boss, async ask => `device/rule/${await fridge(ask)}`]],
  },
  'PUT api/v1/form/template/{}': {
    async slips(ask) {
      const { id, name } = await questionnaire(ask)
      await ask(boss, `PUT form/template/${id}`, { name: '误' })
      return () => ask(boss, `PUT form/template/${id}`, { name })
    },
    reads: [
      [boss, 'form/template/list/me?partyBuildingType=1'],
      [tech, 'form/template/list/member/me?partyBuildingType=1'],
    ],
  },
  'PUT api/v1/form/template/{}/member': {
    async slips(ask) {
      const { id } = await questionnaire(ask)
      const members = (await listOf(ask, boss, `form/template/${id}/member`)).map(({ userId }) => userId)
      await ask(boss, `PUT form/template/${id}/member`, { members: members.slice(0, 1) })
      return () => ask(boss, `PUT form/template/${id}/member`, { members })
    },
    reads: [
      [boss, 'form/template/list/me?partyBuildingType=1'],
      [tech, 'form/template/list/member/me?partyBuildingType=1'],
    ],
  },
  'PUT api/v1/py/points/admin/{}': {
    slips: edits(boss, 'py/points/admin', { name: '误', checkItems: '误' }),
    reads: [
      [boss, 'py/points/admin'],
      [boss, 'py/routes/admin'],
    ],
  },
  'PUT api/v1/py/routes/admin/{}': {
    slips: edits(boss, 'py/routes/admin', { name: '误', duration: 1 }),
    reads: [
      [boss, 'py/routes/admin'],
      [boss, 'py/inspect-tasks/admin'],
      [tech, 'py/inspect-tasks/user/my-tasks'],
    ],
  },
  'PUT api/v1/py/inspect-tasks/admin/{}': {
    slips: edits(boss, 'py/inspect-tasks/admin', { name: '误', frequency: 1, timeInterval: 0 }),
    reads: [
      [boss, 'py/inspect-tasks/admin'],
      [tech, 'py/inspect-tasks/user/my-tasks'],
    ],
  },
  'PUT api/v1/py/resources/admin/{}': {
    slips: edits(boss, 'py/resources/admin', { name: '误', description: '误' }),
    reads: [[boss, 'py/resources/admin']],
  },
  'PUT api/v1/py/trainings/admin/{}': {
    async slips(ask) {
      const [{ id }] = await listOf(ask, boss, 'py/trainings/admin')
      const { name, startTime, endTime, users, courses } = await ask(boss, `GET py/trainings/admin/${id}`)
      const form = { name, startTime, endTime, users, courses }
      await ask(boss, `PUT py/trainings/admin/${id}`, { ...form, name: '误', users: (users as Row[]).slice(0, 1) })
      return () => ask(boss, `PUT py/trainings/admin/${id}`, form)
    },
    reads: [
      [boss, 'py/trainings/admin'],
      [tech, 'py/trainings/user'],
      [brand, 'py/trainings/user'],
    ],
  },
  'PUT api/v1/report/template/{}/rule': {
    async slips(ask) {
      const [{ id }] = await listOf(ask, boss, 'report/template/list')
      const { templateRules, members } = await ask(boss, `GET report/template/${id}`)
      const all = (members as Row[]).map(({ objectId }) => objectId)
      const set = (now: Row[], known: unknown[]) =>
        ask(boss, `PUT report/template/${id}/rule`, { reportTemplateRules: templateRules, members: now, known })
      const some = (members as Row[]).slice(0, 2)
      await set(some, all)
      return () =>
        set(
          members as Row[],
          some.map(({ objectId }) => objectId),
        )
    },
    reads: [
      [boss, 'report/template/list'],
      [boss, 'statistics/report/type/total'],
      [tech, 'report/template/me'],
    ],
  },
  'POST api/v1/authorize/organize': {
    async slips(ask) {
      const code = 'ROLE_LOGISTICS_SUPEWRVISOR_MANAGER'
      const people = await listOf(ask, boss, 'person/wages/manager/user')
      const [holder, other] = [people[0].userId, people[3].userId]
      await ask(boss, 'POST authorize/organize', { code, userIds: [holder, other], seen: [holder] })
      return () => ask(boss, 'POST authorize/organize', { code, userIds: [holder], seen: [holder, other] })
    },
    reads: [[boss, 'user/role?code=ROLE_LOGISTICS_SUPEWRVISOR_MANAGER']],
  },
  'PUT api/v1/organization/{}': {
    async slips(ask) {
      const [{ id, name }] = await listOf(ask, boss, 'organization/own/list')
      await ask(boss, `PUT organization/${id}`, { name: '误' })
      return () => ask(boss, `PUT organization/${id}`, { name })
    },
    reads: [[tech, 'organization/own/list']],
  },
  'POST api/v1/employee/change': field('POST employee/change', 'seatCode', 'B-12', '误'),
  'POST api/v1/employee/person/change': field('POST employee/person/change', 'email', 'a@example.com', 'b@example.com'),
  ...Object.fromEntries(ownFile),
  'PUT api/v1/clock/rule/{}': ofRule(fixedHours, async (ask, { id }) => {
    const spare = (ruleWhiteList: object[]) => ask(boss, `PUT clock/rule/${id}`, { ruleWhiteList })
    await spare([{ objectId: idOf(boss), objectType: 4, objectName: '-' }])
    return () => spare([])
  }),
  'PUT api/v1/rule/clock/egress/{}': ofRule(
    outOfOffice,
    async (ask, { id, clockType, ruleCommutingParams }) => {
      const param = (ruleCommutingParams as Row[]).find(({ code }) => code === 'CLOCK_MUST_PHOTO_GRAPH')
      const put = (value: string) =>
        ask(boss, `PUT rule/clock/egress/${id}`, { clockType, ruleCommutingParams: [{ ...param, value }] })
      await put('1')
      return () => put('0')
    },
    { meanwhile: ask => ask(brand, 'POST clock/in', { ...inside, clockType: outOfOffice }) },
  ),
  'PUT api/v1/rule/{}/clock/position/{}': partOfRule(fixedHours, 'rule/clock/position/list', {
    door: 'rule/{rule}/clock/position/{}',
    change: ({ lat }) => ({ lat: Number(lat) + 1 }),
  }),
  'PUT api/v1/rule/clock/shift/{}': partOfRule(fixedHours, 'rule/clock/shift/list', {
    door: 'rule/clock/shift/{}',
    change: ({ clockShiftTimeIntervals }) => {
      const times = interval('12:00', '23:00', ['04:00', '22:59'], ['12:01', '23:59'])
      return { clockShiftTimeIntervals: (clockShiftTimeIntervals as Row[]).map(it => ({ ...it, ...times })) }
    },
  }),
  'PUT api/v1/rule/{}/clock/date/special/{}': partOfRule(fixedHours, 'rule/clock/date/special/list', {
    door: 'rule/{rule}/clock/date/special/{}',
    change: () => ({
      specialDate: today,
      isNeedClock: 1,
      specialDateClockTimes: [{ clockInTime: '07:30', clockOutTime: '22:00' }],
    }),
  }),
  'PUT api/v1/rule/{}/overtime': ofRule(fixedHours, async (ask, { id }) => {
    const overtimes = await ask<Row[]>(boss, `GET rule/overtime/${id}`)
    const put = (more: object) =>
      ask(boss, `PUT rule/${id}/overtime`, { overtimes: overtimes.map(it => ({ ...it, ...more })) })
    await put({ allowOvertime: 0 })
    return () => put({})
  }),
  'PUT api/v1/rule/clock/shift/cycle/{}': partOfRule(byShifts, 'rule/clock/shift/cycle/list', {
    given: ask => plans(ask, today, '日场'),
    door: 'rule/clock/shift/cycle/{}',
    change: ({ clockShiftCycleDays }) => ({ clockShiftCycleDays: (clockShiftCycleDays as Row[]).toReversed() }),
  }),
  'POST api/v1/rule/clock/shift/schedule': {
    async given(ask) {
      for (const date of [today, dayAfter(today, 2)]) await plans(ask, date, '日场')
    },
    async slips(ask) {
      const date = dayAfter(today, 2)
      await plans(ask, date, '夜场')
      return () => plans(ask, date, '日场')
    },
    works: lights,
    reads: ['rule/clock/shift/schedule/me', 'attendance/area/me'].map(path => [
      lights,
      () => Promise.resolve(`${path}?startDate=${today} 00:00:00&endDate=${dayAfter(today, 3)} 23:59:59`),
    ]),
  },
  'POST api/v1/rule/clock/shift/schedule/choose/me': {
    given: ask => plans(ask, today),
    async slips(ask) {
      await chooses(ask, '夜场')
      return () => Promise.resolve()
    },
    // It can only be put right before they clock.
    meanwhile: ask => chooses(ask, '日场'),
    works: lights,
    reads: ['rule/clock/shift/schedule/me', 'attendance/area/me'].map(path => [
      lights,
      () => Promise.resolve(`${path}?${thatDay()}`),
    ]),
  },
  'PUT api/v1/rule/clock/{}/holiday': ofRule(
    fixedHours,
    async (ask, { id }) => {
      const put = (isHolidayNoClock: number) =>
        ask(boss, `PUT rule/clock/${id}/holiday?isHolidayNoClock=${isHolidayNoClock}`)
      await put(0)
      return () => put(1)
    },
    { isHoliday: true },
  ),
}

/** Why there is nothing to compare. */
const others: Record<string, string> = {
  'POST api/v1/device/operate': 'a device does what it was told last',
  'POST api/v1/face/add': 'only the last picture is kept',
  'PUT api/v1/user/avatar': 'only the last picture is kept',
  'PUT api/v1/user/revise/person': 'only the edition for projects has it',
  'POST api/v1/report/submit': 'a report that was corrected stays, and says so',
}

type Office = Awaited<ReturnType<typeof openTestOffice>>
/** The same office twice: in one of them nobody slips. */
let offices: Office[] = []
const place = mkdtempSync(join(tmpdir(), 'there-and-back-'))
const openAt = (name: string, scenes = false) =>
  openTestOffice({
    scenes,
    settings: {
      port: 0,
      data: join(place, name),
      timeZone: 'Asia/Shanghai',
      demo: true,
      demoPassword: 'halvo-demo',
      secret: 'test',
    },
  })
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${today}T07:00:00+08:00`) })
  await (await openAt('first day', true)).close()
  for (const name of ['office', 'twin']) cpSync(join(place, 'first day'), join(place, name), { recursive: true })
  offices = [await openAt('office'), await openAt('twin')]
  // What is made from now on has an id that nothing else has.
  for (const { office } of offices) nextId(office.store, 1_000_000)
})
afterAll(async () => {
  vi.useRealTimers()
  for (const office of offices) await office.close()
  rmSync(place, { recursive: true })
})

/** Ids, codes and turns of what is made in between are their own, what is empty may as well be missing, and who was told of the slip has one more notice. */
const told = (value: unknown, key = ''): unknown =>
  Array.isArray(value)
    ? value.map(entry => told(entry))
    : value && typeof value === 'object'
      ? Object.fromEntries(
          Object.entries(value)
            .filter(
              ([name, entry]) =>
                entry !== undefined && entry !== '' && !/^(turn|revision|code|updateTime|waits)$/.test(name),
            )
            .map(([name, entry]) => [name, told(entry, name)]),
        )
      : /id$/i.test(key) && Number(value) > 1_000_000
        ? 'new'
        : value

test('every line that is undone by doing it again is tried here, or says why not', () => {
  const again = [...waysBack].flatMap(([door, { way }]) => (way === 'again' ? door : []))
  expect([...Object.keys(slips), ...Object.keys(others)].sort()).toEqual(again.sort())
})

const at = async (date: string, time: string) => {
  vi.setSystemTime(new Date(`${date}T${time}:00+08:00`))
  for (const { office } of offices) await office.scheduledJobs.tick()
}
const isWeekend = (date: string) => [0, 6].includes(new Date(date).getUTCDay())

test.each(Object.entries(slips))(
  '%s there and back is as if neither had been',
  async (door, { given, slips, meanwhile, works, isHoliday, reads }) => {
    const doors = new Set<string>()
    const [ask, twin] = offices.map((office): Ask => async (who, asked, body) => {
      const [method, path] = asked.split(/ (.*)/)
      doors.add(`${method} api/v1/${path.replace(/\?.*/, '').replaceAll(/\d+/g, '{}')}`)
      const { code, msg, data } = await office.as(who)(method, path, body)
      expect(code, `${asked}: ${msg}`).toBe(0)
      return data
    })
    const both = async (does: Slip['given']) => {
      for (const one of [ask, twin]) await does?.(one)
    }
    const read = async (ask: Ask) => {
      const found: unknown[] = []
      for (const [who, path] of reads)
        found.push(await ask(who, `GET ${typeof path === 'string' ? path : await path(ask)}`))
      return told(found)
    }
    if (works)
      do today = isHoliday ? '2026-05-01' : dayAfter(today, 2)
      while (isWeekend(today))
    await both(given)
    if (works) await at(today, '07:00')
    const before = await read(ask)
    const back = await slips(ask)
    expect([...doors]).toContain(door)
    expect(await read(ask), 'it changes something').not.toEqual(before)
    await both(meanwhile)
    for (const time of works && !isHoliday ? ['08:50', '20:40'] : []) {
      await at(today, time)
      await both(ask => ask(works!, 'POST clock/in', inside))
    }
    if (works) await at(dayAfter(today), '07:00')
    await back()
    expect(await read(ask)).toEqual(await read(twin))
  },
)
