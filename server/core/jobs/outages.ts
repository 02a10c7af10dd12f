import type { Store } from '../data/database'

interface Outage {
  from: number
  to: number
}

/** The times at which the office was closed, and nobody could reach it. */
export const openOutages = (store: Store) => {
  store.steps([
    {
      name: 'times at which the office was closed',
      run: 'CREATE TABLE closure (until INTEGER PRIMARY KEY, since INTEGER NOT NULL) WITHOUT ROWID',
    },
  ])
  return {
    add: ({ from, to }: Outage) => void store.query('INSERT OR REPLACE INTO closure VALUES (?, ?)').run(to, from),
    /** Those that touch this time. */
    between: (from: number, to: number) =>
      store
        .query<Outage>('SELECT since AS "from", until AS "to" FROM closure WHERE until >= ? AND since <= ?')
        .all(from, to),
    /** The clock that told of them was ahead. */
    endBy(time: number) {
      store.query('UPDATE OR REPLACE closure SET until = ? WHERE until > ? AND since < ?').run(time, time, time)
      store.query('DELETE FROM closure WHERE until > ?').run(time)
    },
  }
}
