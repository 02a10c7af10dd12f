import { beforeEach, expect, test, vi } from 'vitest'
import { type Query, sendWith } from '~/model/api/service'
import { storage } from '~/app/frame/storage'
import { util } from './util'

beforeEach(() => {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
    removeItem: (key: string) => void kept.delete(key),
  })
  storage.clear()
})

test('a role opens what it is named for', () => {
  expect(util.accessControl(['A'])).toBe(false)
  storage.set('roles', [])
  expect(util.accessControl(['A'])).toBe(false)
  storage.set('roles', ['A', 'B'])
  expect([util.accessControl(['C', 'B']), util.accessControl(['C'])]).toEqual([true, false])
})

test('a new token is asked for the session, or for the organization and the join that are named', async () => {
  const asked: (Query | undefined)[] = []
  sendWith(async (_line, _path, data) => {
    asked.push(data)
    return { code: 0, msg: '', data: null }
  })
  storage.set('OrganizingId', 7)
  await util.refresh()
  storage.set('deviceToken', 'd')
  await util.refresh(9, 3)
  expect(asked.map(query => util.serialize(query!))).toEqual([
    'organizationId=7&deviceToken=&projectId=1',
    'organizationId=9&deviceToken=d&projectId=1&joinMessageId=3',
  ])
})
