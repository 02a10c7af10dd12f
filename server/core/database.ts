import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import Database, { type Statement } from 'better-sqlite3'

/** A change of the stored shape, carried out once per data folder, in the order of the list. */
export interface Step {
  name: string
  run: string | ((sql: Database.Database) => void)
}

export interface Store {
  sql: Database.Database
  /** Opened beside the office's own, for a long read. */
  readOnly: boolean
  /** Runs the work as one transaction; what it throws undoes all of it. */
  atomic<T>(work: () => T): T
  /** The statement, prepared once. */
  query<T = Record<string, unknown>>(text: string): Statement<unknown[], T>
  steps(steps: Step[]): void
  close(): void
}

export const openStore = (folder: string, readOnly = false): Store => {
  const inMemory = folder === ':memory:'
  if (!inMemory) mkdirSync(folder, { recursive: true })
  const sql = new Database(inMemory ? folder : join(folder, 'office.db'), { readonly: readOnly })
  if (!readOnly) sql.pragma('journal_mode = WAL')
  // Each commit reaches the disk before it is acknowledged.
  sql.pragma('synchronous = FULL')
  sql.pragma('cache_size = -65536')
  sql.pragma('mmap_size = 268435456')
  if (!readOnly) sql.exec('CREATE TABLE IF NOT EXISTS step (name TEXT PRIMARY KEY, done INTEGER NOT NULL) WITHOUT ROWID')

  const prepared = new Map<string, Statement>()
  const store: Store = {
    sql,
    readOnly,
    atomic: work => (sql.inTransaction ? work() : sql.transaction(work).immediate()),
    query<T>(text: string) {
      let statement = prepared.get(text)
      if (!statement) prepared.set(text, (statement = sql.prepare(text)))
      return statement as Statement<unknown[], T>
    },
    steps(steps) {
      if (readOnly) return
      for (const { name, run } of steps)
        store.atomic(() => {
          if (store.query('SELECT 1 FROM step WHERE name = ?').get(name)) return
          if (typeof run === 'string') sql.exec(run)
          else run(sql)
          store.query('INSERT INTO step VALUES (?, ?)').run(name, Date.now())
        })
    },
    close: () => void sql.close(),
  }
  return store
}
