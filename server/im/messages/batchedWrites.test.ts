import { expect, test } from 'vitest'
import { openStore } from '../../core/data/database'
import { openBatchedWrites } from './batchedWrites'

test('slow messages of one leave room for those of others', async () => {
  const rounds = openBatchedWrites({ store: openStore(':memory:'), together: work => work() })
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

test('a message that can’t be written fails alone', async () => {
  const store = openStore(':memory:')
  store.sql.exec('CREATE TABLE said (text TEXT)')
  const rounds = openBatchedWrites({ store, together: work => work() })
  const say = (person: string, text: string) =>
    new Promise<boolean>(resolve =>
      rounds.soon({
        person,
        write() {
          store.query('INSERT INTO said VALUES (?)').run(text)
          if (text === 'broken') throw new Error('as a broken one does')
        },
        done: () => resolve(true),
        failed: () => resolve(false),
      }),
    )
  expect(await Promise.all([say('one', 'before'), say('two', 'broken'), say('one', 'after')])).toEqual([
    true,
    false,
    true,
  ])
  expect(store.query('SELECT text FROM said').pluck().all()).toEqual(['before', 'after'])
})
