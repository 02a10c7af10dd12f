/*
 * Checks the store on two promises: that committed rows move into the main file without being
 * asked for, and that `after` callbacks run for just the writes that last. The first uses a real
 * folder, because a checkpoint shows only in the file's size. The second runs random nestings of
 * transactions in memory and compares what was told with the table.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import * as fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { openStore } from './database'

test('what was written reaches the file of the data soon after, though nobody waits for it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'store-'))
  const store = openStore(folder)
  const size = () => statSync(join(folder, 'office.db')).size
  store.sql.exec('CREATE TABLE note (text TEXT)')
  for (let at = 0; at < 30; at++)
    store.atomic(() => store.query('INSERT INTO note VALUES (?)').run('字'.repeat(50_000)))
  // The rows still stand in the write-ahead log here. Thirty times 50,000 three-byte characters
  // make 4.5 MB, so 4 MB of growth needs the checkpoint.
  const before = size()
  await vi.waitFor(() => expect(size()).toBeGreaterThan(before + 4_000_000))
  store.close()
  rmSync(folder, { recursive: true })
})

type Work = 'write' | 'throw' | { way: 'atomic' | 'attempt'; parts: Work[] }
const works = fc.letrec<{ work: Work; group: Work }>(tie => ({
  work: fc.oneof(
    { maxDepth: 5 },
    { weight: 5, arbitrary: fc.constant('write' as const) },
    { weight: 1, arbitrary: fc.constant('throw' as const) },
    { weight: 4, arbitrary: tie('group') },
  ),
  group: fc.record({ way: fc.constantFrom('atomic', 'attempt'), parts: fc.array(tie('work'), { maxLength: 6 }) }),
}))

test('told is what stands in the database, in its order, whatever is undone', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = openStore(':memory:')
  store.sql.exec('CREATE TABLE note (at INTEGER)')
  fc.assert(
    fc.property(fc.array(works.group, { minLength: 1, maxLength: 4 }), all => {
      store.sql.exec('DELETE FROM note')
      const told: number[] = []
      let at = 0
      const carry = (work: Work): void => {
        if (work === 'throw') throw new Error('refused')
        if (work === 'write') {
          // Never taken back on undo, so a number stands for one write only.
          const now = at++
          store.query('INSERT INTO note VALUES (?)').run(now)
          return store.after(() => {
            // `tellAll` catches what this throws: a failure shows as a number missing from `told`
            // below.
            expect(store.sql.inTransaction, 'it is on disk by now').toBe(false)
            told.push(now)
          })
        }
        // A throw skips the remaining parts up to the nearest `attempt`: atomic[write,
        // attempt[write, throw], write] leaves 0 and 2.
        const parts = () => work.parts.forEach(carry)
        if (work.way === 'atomic') store.atomic(parts)
        else store.attempt('a part', parts)
      }
      for (const work of all)
        try {
          carry(work)
        } catch {
          // All of it is undone.
        }
      expect(told).toEqual(store.query('SELECT at FROM note ORDER BY rowid').pluck().all())
    }),
    { numRuns: 300 },
  )
})
