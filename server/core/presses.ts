import type { Store } from './database'

const day = 86_400_000

/**
 * What the office has answered to each press, written with what the press did: a phone that got no answer asks again
 * under the same name, after a crash of the office too.
 */
export const openPresses = (store: Store) => {
  store.steps([
    {
      name: 'presses',
      run: 'CREATE TABLE press (name TEXT PRIMARY KEY, answer TEXT NOT NULL, time INTEGER NOT NULL) WITHOUT ROWID; CREATE INDEX press_time ON press(time)',
    },
  ])
  return {
    answerTo: (name: string) => store.query<{ answer: string }>('SELECT answer FROM press WHERE name = ?').get(name)?.answer,
    keep: (name: string, answer: string) => void store.query('INSERT INTO press VALUES (?, ?, ?)').run(name, answer, Date.now()),
    dropOld: () => void store.query('DELETE FROM press WHERE time < ?').run(Date.now() - day),
  }
}
