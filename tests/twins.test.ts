import { afterAll, beforeAll, expect, test } from 'vitest'
import * as apis from '~/model/api'
import type { Line } from '~/model/api/service'
import { kind } from '~/server/core/data/records'
import { openTestOffice } from './office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice({ scenes: true })))
afterAll(() => office.close())

/** Who works where, and what belongs to no list. */
const apart = ['membership', 'account', 'organization']
/** Lists by people, and those whose rows tell their moment. */
const told = [
  'user/im/organization',
  'rule/clock/member',
  'cloud/disk/file/share/list/me',
  'cloud/disk/file/share/list/member/me',
]

/** A value with each id that it names put through `idOf`; undefined leaves it out. */
const withIds = (value: unknown, idOf: (id: unknown) => unknown, key = ''): unknown =>
  Array.isArray(value)
    ? value.map(entry => withIds(entry, idOf, key))
    : value && typeof value === 'object'
      ? Object.fromEntries(Object.entries(value).map(([name, entry]) => [name, withIds(entry, idOf, name)]))
      : /^id$|Ids?$/.test(key)
        ? idOf(value)
        : value

test('where two companies have the same rooms, projects and names, no list shows who works for both two equal rows', async () => {
  const { staff, store } = office.office
  const boss = '13800000001'
  const { id: userId } = office.account(boss)
  const [{ id: home }] = staff.organizationsOf(userId)
  const twin = staff.organizations.add({ name: '孪生剧院', parentId: null })
  const { id: _, ...place } = staff.membership(userId, home)!
  staff.memberships.add({ ...place, organizationId: twin.id, departmentId: null, heads: [] })

  const twins = new Map<unknown, number>([[home, twin.id]])
  const copies: [ReturnType<typeof kind>, number][] = []
  for (const { name } of store
    .query<{ name: string }>(`SELECT name FROM sqlite_master WHERE name LIKE '% records'`)
    .all()) {
    const records = kind<{ organizationId?: number }>(store, name.replace(' records', ''))
    if (apart.includes(name.replace(' records', ''))) continue
    for (const { id, ...record } of records.find({ organizationId: home }, undefined, 300)) {
      twins.set(id, records.add(record).id)
      copies.push([records as never, twins.get(id)!])
    }
  }
  for (const [records, id] of copies)
    records.change(id, withIds(records.get(id), value => twins.get(value) ?? value) as object)
  expect(copies.length).toBeGreaterThan(300)

  const equal = new Set<string>()
  const asked = `pageNumber=1&pageSize=300&organizationId=${home}`
  const lines = (Object.values(apis) as Record<string, { line?: Line }>[])
    .flatMap(requests => Object.values(requests))
    .flatMap(({ line }) => (line?.method === 'GET' && !line.ids.length ? [line] : []))
  for (const { path, fixed } of lines)
    for (const more of ['', '&partyBuildingType=1&diskType=1&typeCode=NOTICE&result=0,1,2,3&type=1', '&diskType=2']) {
      const address = path.replace('api/v1/', '')
      const reply = await office
        .as(boss)('GET', `${address}${fixed ? `${fixed}&` : '?'}${asked}${more}`)
        .catch(() => ({}))
      const rows: unknown[] = [reply.data, reply.data?.records].find(Array.isArray) ?? []
      const texts = rows.map(row => JSON.stringify(withIds(row, () => undefined)))
      if (new Set(texts).size < texts.length) equal.add(address)
    }
  expect([...equal].filter(address => !told.includes(address))).toEqual([])
})
