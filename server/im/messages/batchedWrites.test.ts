import { expect, test } from 'vitest'
import type { Store } from '../../core/data/database'
import { openBatchedWrites } from './batchedWrites'

test('slow messages of one leave room for those of others', async () => {
  const run = <T>(work: () => T) => work()
  const rounds = openBatchedWrites({ store: { atomic: run } as Store, together: run })
  const done: string[] = []
  const write = () => {
    for (const begun = performance.now(); performance.now() < begun + 10;);
  }
  await Promise.all(
    ['many', 'many', 'many', 'many', 'one'].map(
      person =>
        new Promise<void>(resolve =>
          rounds.soon({ person, write, done: () => resolve(void done.push(person)), failed: resolve }),
        ),
    ),
  )
  // A busy machine may let them in even earlier.
  expect(done.indexOf('one')).toBeLessThan(3)
})
