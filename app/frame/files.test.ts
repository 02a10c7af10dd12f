/*
 * Fills the store under a mocked clock, then loads the module anew as a reload would: memory
 * starts empty, while the fake database and the stubbed storage stay.
 */
import 'fake-indexeddb/auto'
import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'

const megabyte = new Blob([new Uint8Array(1024 * 1024)])
const start = async () => {
  vi.resetModules()
  const files = await import('./files')
  await files.loadFiles()
  return files
}

const storage = phoneStorage()
vi.stubGlobal('localStorage', storage)

test('a start keeps the files of the last weeks, newest first, as far as there is room', async () => {
  const now = vi.spyOn(Date, 'now')
  const day = 86_400_000
  const { keepFile } = await start()
  const keep = (age: number, megabytes: number, lasting?: 'owed') => {
    now.mockReturnValue(100 * day - age * day)
    return keepFile(new Blob(Array(megabytes).fill(megabyte)), `${age}`, lasting)
  }
  now.mockReturnValue(0)
  const copy = keepFile(new Blob(Array(201).fill(megabyte)), 'copy', 'spare')
  // From the newest: 50, 100 and 10 MB make 160, so the 60 of day 5 would pass 200 and goes. Day 6
  // is owed and weighs nothing, day 31 is too old, and 201 MB were never written.
  const paths = [keep(31, 0), keep(6, 60, 'owed'), keep(5, 60), keep(4, 10), keep(3, 100), keep(2, 201), keep(1, 50)]
  storage.setItem('draft', JSON.stringify([{ localUrl: paths[1] }]))
  // Neither is named in the draft, but only the first is older than a day.
  const [forgotten, fresh] = [keep(2, 0, 'owed'), keep(0.5, 0, 'owed')]
  now.mockReturnValue(100 * day)
  // `keepFile` returns before its write is done, so the writes get real time to end.
  await new Promise(resolve => setTimeout(resolve, 100))
  const { fileAtHand } = await start()
  expect(paths.filter(fileAtHand).map(path => path.split('/').at(-1))).toEqual(['6', '4', '3', '1'])
  // What still has to go out is named somewhere; other tabs' drafts can't be seen.
  expect([forgotten, fresh].map(path => !!fileAtHand(path))).toEqual([false, true])
  // What can be fetched again has limits of its own.
  expect(fileAtHand(copy)?.size).toBe(201 * 1024 * 1024)
  now.mockRestore()
})
