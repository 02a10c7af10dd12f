import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { nextId } from '~/server/core/data/records'
import { fileSections } from './fileSections'
import { openTestOffice } from './office'
import { waysBack } from './waysBack'

const [boss, tech, brand] = ['13800000001', '13800000003', '13800000004']

type Row = Record<string, unknown> & { id: number }
type Ask = <T = Row>(who: string, door: string, body?: object) => Promise<T>
interface Slip {
  /** What stands there before. */
  given?(ask: Ask): Promise<unknown>
  /** Changes something, and answers how it is changed back. */
  slips(ask: Ask): Promise<() => Promise<unknown>>
  /** What others do before it is seen. */
  meanwhile?(ask: Ask): Promise<unknown>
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
      const [{ id: userId }] = [(await listOf(ask, boss, 'leave/member/list'))[0].employeeVo as Row]
      const set = (isLimit: number, duration: number) =>
        ask(boss, 'POST leave/member', {
          members: [{ userId, year: new Date().getFullYear(), leaveType: 0, isLimit, leaveUnit: 1, duration }],
        })
      await set(1, 1)
      return () => set(0, 0)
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
}

/** Why there is nothing to compare. */
const others: Record<string, string> = {
  'POST api/v1/device/operate': 'a device does what it was told last',
  'POST api/v1/face/add': 'only the last picture is kept',
  'PUT api/v1/user/avatar': 'only the last picture is kept',
  'PUT api/v1/user/revise/person': 'only the edition for projects has it',
  'POST api/v1/report/submit': 'a report that was corrected stays, and says so',
  ...Object.fromEntries(
    [
      'POST api/v1/rule/clock/shift/schedule',
      'POST api/v1/rule/clock/shift/schedule/choose/me',
      'PUT api/v1/clock/rule/{}',
      'PUT api/v1/rule/clock/egress/{}',
      'PUT api/v1/rule/clock/shift/cycle/{}',
      'PUT api/v1/rule/clock/shift/{}',
      'PUT api/v1/rule/clock/{}/holiday',
      'PUT api/v1/rule/{}/clock/date/special/{}',
      'PUT api/v1/rule/{}/clock/position/{}',
      'PUT api/v1/rule/{}/overtime',
    ].map(door => [door, 'a day keeps the rule by which somebody has clocked']),
  ),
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
  await (await openAt('first day', true)).close()
  for (const name of ['office', 'twin']) cpSync(join(place, 'first day'), join(place, name), { recursive: true })
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
  offices = [await openAt('office'), await openAt('twin')]
  // What is made from now on has an id that nothing else has.
  for (const { office } of offices) nextId(office.store, 1_000_000)
})
afterAll(async () => {
  vi.useRealTimers()
  for (const office of offices) await office.close()
  rmSync(place, { recursive: true })
})

/** Ids, codes and turns of what is made in between are their own; and who was told of the slip has one more notice. */
const told = (value: unknown, key = ''): unknown =>
  Array.isArray(value)
    ? value.map(entry => told(entry))
    : value && typeof value === 'object'
      ? Object.fromEntries(
          Object.entries(value)
            .filter(([name, entry]) => entry !== undefined && !/^(turn|revision|code|updateTime|waits)$/.test(name))
            .map(([name, entry]) => [name, told(entry, name)]),
        )
      : /id$/i.test(key) && Number(value) > 1_000_000
        ? 'new'
        : value

test('every line that is undone by doing it again is tried here, or says why not', () => {
  const again = [...waysBack].flatMap(([door, { way }]) => (way === 'again' ? door : []))
  expect([...Object.keys(slips), ...Object.keys(others)].sort()).toEqual(again.sort())
})

test.each(Object.entries(slips))(
  '%s there and back is as if neither had been',
  async (door, { given, slips, meanwhile, reads }) => {
    const live = async (office: Office, isTwin: boolean) => {
      const doors = new Set<string>()
      const ask: Ask = async (who, asked, body) => {
        const [method, path] = asked.split(' ')
        doors.add(`${method} api/v1/${path.replace(/\?.*/, '').replaceAll(/\d+/g, '{}')}`)
        const { code, msg, data } = await office.as(who)(method, path, body)
        expect(code, `${asked}: ${msg}`).toBe(0)
        return data
      }
      const read = async () => {
        const found: unknown[] = []
        for (const [who, path] of reads)
          found.push(await ask(who, `GET ${typeof path === 'string' ? path : await path(ask)}`))
        return told(found)
      }
      await given?.(ask)
      const before = await read()
      const back = isTwin ? undefined : await slips(ask)
      if (back) {
        expect([...doors]).toContain(door)
        expect(await read(), 'it changes something').not.toEqual(before)
      }
      await meanwhile?.(ask)
      await back?.()
      return read()
    }
    const [now, twin] = [await live(offices[0], false), await live(offices[1], true)]
    expect(now).toEqual(twin)
  },
)
