import { afterAll, beforeAll, expect, test } from 'vitest'
import * as apis from '~/model/api'
import type { Line } from '~/model/api/service'
import { nowText } from '~/model/rules/dates'
import { openTestOffice } from '~/tests/office'

const [boss, sister] = ['13800000001', '13900000022']
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

type Row = Record<string, unknown>
const rowsOf = async (address: string, who = boss): Promise<Row[]> => {
  const { data } = await office.as(who)('GET', address)
  return [data, data?.records].find(Array.isArray) ?? []
}

test('what the demo tells of has happened one after the other: few things share a second, and no answer comes before its question', () => {
  const { store } = office.office
  const crowded: string[] = []
  const early: string[] = []
  const tables = store.query<{ name: string }>(`SELECT name FROM sqlite_master WHERE name LIKE '% records'`).all()
  for (const { name } of tables) {
    const seconds = new Map<string, number>()
    for (const { data } of store.query<{ data: string }>(`SELECT data FROM "${name}"`).all()) {
      const { createTime, ...record } = JSON.parse(data) as Row & { createTime?: string }
      if (typeof createTime !== 'string') continue
      seconds.set(createTime, (seconds.get(createTime) ?? 0) + 1)
      // Steps of a decision, readers, repairs: whatever bears a moment of its own.
      const { steps = [], readTimes = {}, handleTime, reportTime, updateTime } = record as Record<string, never>
      const answers = [
        ...(steps as { time?: string }[]).map(({ time }) => time),
        ...Object.values(readTimes),
        handleTime,
        name.startsWith('patrol') ? reportTime : undefined,
        updateTime,
      ].filter(time => typeof time === 'string' && time)
      if (answers.some(time => time! < createTime) || [createTime, ...answers].some(time => time! > nowText()))
        early.push(`${name}: ${createTime}, ${answers.join()}`)
    }
    if (Math.max(0, ...seconds.values()) > 3) crowded.push(name)
  }
  expect({ crowded, early }).toEqual({ crowded: [], early: [] })
})

test('each list of the boss is in the order of the times that it shows', async () => {
  const lines = (Object.values(apis) as Record<string, { line?: Line }>[])
    .flatMap(requests => Object.values(requests))
    .flatMap(({ line }) => (line?.method === 'GET' && !line.ids.length ? [line] : []))
  const mixed: string[] = []
  let seen = 0
  for (const { path, fixed } of lines) {
    const address = `${path.replace('api/v1/', '')}${fixed ? `${fixed}&` : '?'}pageNumber=1&pageSize=100`
    const times = (await rowsOf(address).catch(() => [])).flatMap(({ createTime }) =>
      typeof createTime === 'string' ? createTime : [],
    )
    if (times.length > 1) seen++
    const sorted = times.toSorted()
    if (![sorted, sorted.toReversed()].some(order => order.join() === times.join())) mixed.push(address)
  }
  expect(seen).toBeGreaterThan(10)
  expect(mixed).toEqual([])
})

test.each([
  'application/audit/list/me?status=0&result=0,3',
  'application/copy/list/me',
  'cloud/disk/file/share/list/me',
  'cloud/disk/file/share/list/member/me',
  'custom/own/list',
  'person/wages/own/list',
  'py/inspect-faults',
  'py/inspect-tasks/user/my-tasks',
  'release/bulletin/list',
])('the boss finds something at %s', async address => expect(await rowsOf(address)).not.toEqual([]))

test.each([
  'application/audit/list/me?status=0&result=0,3',
  'custom/own/list',
  'meeting/room/schedule/list',
  'person/wages/own/list',
  'py/inspect-faults',
  'release/bulletin/list',
  'report/list/me',
])('so does the manager of the second company at %s', async address =>
  expect(await rowsOf(address, sister)).not.toEqual([]),
)

test('everybody who tries the demo has chats, some of them still to be read', () => {
  const { staff, store } = office.office
  for (const mobile of [boss, '13800000002', '13800000003', '13800000004', '13800000005', '13900000001']) {
    const { imId } = staff.accounts.first({ mobile })!
    const chats = store
      .query<{ isUnread: number }>(
        `SELECT p.readTime < max(m.time) isUnread FROM im_place p JOIN im_message m ON m.talk = p.talk WHERE p.person = ? GROUP BY p.talk`,
      )
      .all(imId)
    expect(chats.length, mobile).toBeGreaterThan(1)
    expect(new Set(chats.map(({ isUnread }) => isUnread)), mobile).toEqual(new Set([0, 1]))
  }
})
