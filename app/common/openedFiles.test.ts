import 'fake-indexeddb/auto'
import { beforeEach, expect, test, vi } from 'vitest'

const kept = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => kept.get(key) ?? null,
  setItem: (key: string, text: string) => kept.set(key, text),
  removeItem: (key: string) => kept.delete(key),
})
vi.stubGlobal('navigator', {
  storage: { estimate: () => Promise.resolve({ quota: 5000 }), persist: () => Promise.resolve(true) },
})

const { openedFiles } = await import('./openedFiles')
const { fileAtHand } = await import('~/app/frame/files')
const { storage } = await import('~/app/frame/storage')

const fileOf = (id: number) => ({ id, url: `/files/${id}`, name: `${id}.pdf` })
const keep = (id: number, size: number, cache: 'micFileList' | 'partyBuildingFile' = 'micFileList') =>
  openedFiles.keep(fileOf(id), cache, { data: new Blob(['x'.repeat(size)]), name: `${id}.pdf` })
const here = (path: string) => !!fileAtHand(path)

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-01T08:00:00') })
  storage.set('userId', 1)
})
const later = () => vi.setSystemTime(Date.now() + 60_000)

test('copies share a fifth of the phone’s room: the longest unopened give way, their entries stay', async () => {
  const first = await keep(1, 400)
  later()
  const second = await keep(2, 400, 'partyBuildingFile')
  later()
  openedFiles.note({ ...fileOf(1), name: '定稿.pdf' }, 'micFileList')
  later()
  const third = await keep(3, 400)
  expect([first, second, third].map(here)).toEqual([true, false, true])
  expect(openedFiles.list().map(({ data, date }) => [data.id, data.name, date])).toEqual([
    [1, '定稿.pdf', '2026-12-01 08:02:00'],
    [3, '3.pdf', '2026-12-01 08:03:00'],
  ])
  expect(openedFiles.find(2, 'partyBuildingFile')).toBeDefined()

  // The next user's list is their own; a copy that no list names any more goes first.
  storage.set('userId', 2)
  expect(openedFiles.list()).toEqual([])
  storage.remove('micFileList')
  const last = await keep(4, 10)
  expect([first, third, last].map(here)).toEqual([false, false, true])
  openedFiles.forget(4, 'micFileList')
  expect([here(last), openedFiles.list()]).toEqual([false, []])
})
