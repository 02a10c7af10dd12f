import { createHash } from 'node:crypto'
import { formPress } from '~/model/api/presses'
import type { Store } from '../data/database'

const day = 86_400_000

interface Press {
  answer: string
  body: string | null
  changes: string | null
}

const digest = (body: unknown) =>
  createHash('sha1')
    .update(JSON.stringify(body ?? null))
    .digest('base64url')

/**
 * What the office has answered to each press, written with what the press did: a phone that got no answer asks again
 * under the same name, after a crash of the office too. Those of forms wait with what was typed, for weeks if need be.
 */
export const openRepeatedRequests = (store: Store) => {
  store.steps([
    {
      name: 'presses',
      run: 'CREATE TABLE press (name TEXT PRIMARY KEY, answer TEXT NOT NULL, time INTEGER NOT NULL) WITHOUT ROWID; CREATE INDEX press_time ON press(time)',
    },
    {
      name: 'presses of forms',
      run: `ALTER TABLE press ADD COLUMN body TEXT; ALTER TABLE press RENAME COLUMN time TO until; UPDATE press SET until = until + ${day}`,
    },
    { name: 'changes by presses', run: 'ALTER TABLE press ADD COLUMN changes TEXT' },
  ])
  return {
    /** `isSame`: the press brought then what it brings now. `changes`: what it has made of a record already. */
    answerTo(name: string, body: unknown) {
      const known = store.query<Press>('SELECT answer, body, changes FROM press WHERE name = ?').get(name)
      return (
        known && {
          answer: known.answer,
          isSame: !known.body || known.body === digest(body),
          changes: JSON.parse(known.changes ?? '{}') as object,
        }
      )
    },
    keep: (name: string, body: unknown, answer: string, changes: object) =>
      void store
        .query('INSERT OR REPLACE INTO press (name, answer, until, body, changes) VALUES (?, ?, ?, ?, ?)')
        .run(
          name,
          answer,
          Date.now() + day * (name.includes(` ${formPress}`) ? 30 : 1),
          digest(body),
          Object.keys(changes).length ? JSON.stringify(changes, (_, value: unknown) => value ?? null) : null,
        ),
    dropOld: () => void store.query('DELETE FROM press WHERE until < ?').run(Date.now()),
  }
}
