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

/** Writes them down as a scheduled task, which learns from when to when nobody has heard of it. */
export const noteOutages = (store: Store) => {
  const outages = openOutages(store)
  /** Since when the office is open again, until the task has heard of it. */
  let reopened: number | undefined = Date.now()
  return {
    between: outages.between,
    opens: () => void (reopened = Date.now()),
    /** The time made a leap, as after a sleep of the machine. */
    wakes: (time: number) => void (reopened = time),
    task: {
      // Whoever clocks in as soon as they can isn't late: this waits for nothing.
      isFirst: true,
      sinceClosing: true,
      run({ from, to }: Outage) {
        const until = Math.min(reopened ?? from, to)
        // On a full disk all of this is undone, and nobody can clock in until it succeeds.
        reopened = to
        store.after(() => (reopened = undefined))
        // A start takes some seconds of two minutes.
        if (until - from > 2 * 60_000) outages.add({ from, to: until })
      },
      back: outages.endBy,
    },
  }
}
