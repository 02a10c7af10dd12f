import { accessSync, chmodSync, constants, existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database, { type Statement } from 'better-sqlite3'
import { nowWorkingFor } from '../jobs/blockedThread'
import { dataIsDamaged, explainingErrors, holder, StartError } from '../startErrors'

/** A change of the stored shape, carried out once per data folder, in the order of the list. */
export interface Step {
  name: string
  run: string | ((sql: Database.Database) => void)
}

export interface Store {
  sql: Database.Database
  /** Opened beside the office's own, for a long read. */
  readOnly: boolean
  /** Runs the work as one transaction, or as a part of the one under way; what it throws undoes all of it. */
  atomic<T>(work: () => T): T
  /**
   * Once the transaction under way is on disk, and never if it is undone: for what may be lost with the process, such as
   * frames, pushes and bytes. What must happen is written in the transaction.
   */
  after(tell: () => void): void
  /** Once at the end of the transaction under way, still a part of it: what follows from all that it has changed. */
  lastly(name: string, work: () => void): void
  /** Like `atomic`, for work that waits for something, such as a file: for the start, while nobody else writes. */
  whole(work: () => unknown): Promise<void>
  /** One of many in a transaction: what fails is undone alone, with what it left for `after`, and told to the operator as `what`. */
  attempt(what: string, work: () => unknown): boolean
  /** The number of the transaction under way. */
  current(): number | undefined
  /** How often records were added, changed and removed so far. */
  changes(): number
  /** One more. */
  changed(): void
  /** Runs what somebody asks for. It reads only so much at once: one account may have written any number of records. */
  asked<T>(work: () => T): T
  /** In letters, by the number of records. */
  mostRead(rows: number): number
  /** Hears of the records of such a question when they are a third of that, or too many. */
  readMuch(records: string[]): void
  /** The statement, prepared once. */
  query<T = Record<string, unknown>>(text: string): Statement<unknown[], T>
  steps(steps: Step[]): void
  /** For the end of the start, when all steps have been told: an older version would spoil what it doesn't understand. */
  refuseNewer(): void
  close(): void
}

/** Carried out by earlier versions, and told by no feature any more. */
const former = [
  'records',
  'uploads by their size',
  'customers of a company by their words',
  'handed-out goods by their words',
  'handed-out goods by code and company',
  'reports by template, period and author',
  'records of projects by company alone',
  'leave that no clock tells of',
  'days at another company',
  'days that no clock tells of',
  'days after the last one',
  'who has left is in no chat group',
  'trials that nobody ended',
  'customers by plain names',
]

/** Thousands of usual records, or a page of those that name thousands of people: no list that a page shows is longer. */
const mostAsked = (rows: number) => Math.min(30_000_000 + 6000 * rows, 60_000_000)
const endless = () => Infinity

export const isSound = ({ sql }: Pick<Store, 'sql'>) => sql.pragma('quick_check(1)', { simple: true }) === 'ok'

/** So large that a look at all of it would hold up the start for too long. */
export const isLarge = (folder: string) =>
  (statSync(join(folder, 'office.db'), { throwIfNoEntry: false })?.size ?? 0) > 300e6

/** A backup that root has put back is still root's. */
const checkOwner = (folder: string) => {
  const files = join(folder, 'files')
  const places = ['office.db', 'office.db-wal', 'office.db-shm', 'office.lock'].map(name => join(folder, name))
  if (existsSync(files)) places.push(files, ...readdirSync(files).map(name => join(files, name)))
  for (const place of places) if (existsSync(place)) accessSync(place, constants.R_OK | constants.W_OK)
}

/** Damage, a full disk and a second server show now, not when somebody needs a page. */
const openForWriting = (folder: string) => {
  mkdirSync(folder, { recursive: true })
  // Earlier versions let every user of the machine in.
  chmodSync(folder, 0o700)
  checkOwner(folder)
  // Beside the data, since a running office is copied; held until the process ends, however it does.
  const lock = new Database(join(folder, 'office.lock'), { timeout: 2000 })
  try {
    lock.pragma('journal_mode = OFF')
    lock.exec('BEGIN EXCLUSIVE')
    writeFileSync(join(folder, holder), `${process.pid}`)
    const sql = new Database(join(folder, 'office.db'))
    sql.pragma('journal_mode = WAL')
    if (!isLarge(folder) && !isSound({ sql })) throw new StartError(dataIsDamaged(folder))
    sql.pragma(`user_version = ${sql.pragma('user_version', { simple: true })}`)
    return { sql, lock }
  } catch (error) {
    lock.close()
    throw error
  }
}

export const openStore = (folder: string, readOnly = false): Store => {
  const isOwn = folder !== ':memory:' && !readOnly
  const { sql, lock } = isOwn
    ? explainingErrors(folder, () => openForWriting(folder))
    : { sql: new Database(readOnly ? join(folder, 'office.db') : folder, { readonly: readOnly }), lock: undefined }
  // Each commit reaches the disk before it is acknowledged.
  sql.pragma('synchronous = FULL')
  sql.pragma('cache_size = -65536')
  sql.pragma('mmap_size = 268435456')
  // Else whoever writes the last of a thousand pages waits until all of them have reached their place.
  sql.pragma('wal_autocheckpoint = 5000')
  if (!readOnly)
    sql.exec('CREATE TABLE IF NOT EXISTS step (name TEXT PRIMARY KEY, done INTEGER NOT NULL) WITHOUT ROWID')

  /** In a turn of its own: after a thousand rows, or once nobody writes for a second. */
  const rows = sql.prepare<[], number>('SELECT total_changes()').pluck()
  let settled = 0
  let isDue = false
  let timer: NodeJS.Timeout | undefined
  const settleSoon = () => {
    if (isDue) return
    isDue = rows.get()! - settled > 1000
    clearTimeout(timer)
    timer = setTimeout(settle, isDue ? 0 : 1000).unref()
  }
  const settle = () => {
    isDue = false
    if (!sql.open || sql.inTransaction) return
    settled = rows.get()!
    nowWorkingFor('what was written reaches its place')
    try {
      sql.pragma('wal_checkpoint(PASSIVE)')
    } catch {
      // It is safe where it is; a full disk shows to who writes next.
    }
  }

  const names = (text: string) => sql.prepare<[], string>(text).pluck().all()
  const indexes = () => names(`SELECT name FROM sqlite_master WHERE type = 'index' AND sql IS NOT NULL`)
  const before = readOnly ? [] : indexes()
  const told = new Set(former)

  const prepared = new Map<string, Statement>()
  let transactions = 0
  let changes = 0
  /** What the transaction under way has for `after`. */
  let untold: (() => void)[] | undefined
  const endings = new Map<string, () => void>()
  const begin = () => {
    transactions++
    endings.clear()
    return (untold = [])
  }
  const end = () => {
    for (const [name, work] of endings) {
      endings.delete(name)
      work()
    }
  }
  const tellAll = (all: (() => void)[]) => {
    if (isOwn) settleSoon()
    // It is done: what can't be told to one doesn't keep it from the others.
    for (const tell of all)
      try {
        // The office has ended meanwhile.
        if (!store.sql.open) return
        tell()
      } catch (error) {
        console.error('saved, but not everybody could be told:', error)
      }
  }
  /** One slip may concern hundreds, minute after minute: the operator reads it once an hour. */
  const slips = new Map<string, number>()
  const tellSlip = (what: string, error: unknown) => {
    // What it says and where it is: who called differs from turn to turn.
    const text = String((error as Error).stack)
      .split('\n    at ', 2)
      .join()
    if (Date.now() < (slips.get(text) ?? 0)) return
    if (slips.size > 100) slips.clear()
    slips.set(text, Date.now() + 3_600_000)
    console.error(`could not change ${what}; it stays as it was:`, error)
  }
  /** Made once: each message is one. */
  const within = sql.transaction((work: () => unknown) => work())
  const store: Store = {
    sql,
    readOnly,
    atomic(work) {
      if (sql.inTransaction) return work()
      const told = begin()
      let result
      try {
        result = within.immediate(() => {
          const done = work()
          end()
          return done
        }) as ReturnType<typeof work>
      } finally {
        untold = undefined
      }
      tellAll(told)
      return result
    },
    after: tell => void (untold ? untold.push(tell) : tell()),
    lastly(name, work) {
      if (sql.inTransaction) endings.set(name, work)
      else store.atomic(work)
    },
    async whole(work) {
      const told = begin()
      try {
        sql.exec('BEGIN IMMEDIATE')
        await work()
        end()
        sql.exec('COMMIT')
      } catch (error) {
        // A full disk has undone it already.
        if (sql.inTransaction) sql.exec('ROLLBACK')
        throw error
      } finally {
        untold = undefined
      }
      tellAll(told)
    },
    attempt: (what, work) =>
      store.atomic(() => {
        const before = untold?.length ?? 0
        try {
          within(work)
          return true
        } catch (error) {
          untold?.splice(before)
          // A full disk undoes everything.
          if (!sql.inTransaction) throw error
          tellSlip(what, error)
          return false
        }
      }),
    current: () => (sql.inTransaction ? transactions : undefined),
    changes: () => changes,
    changed: () => void changes++,
    mostRead: endless,
    readMuch() {},
    asked(work) {
      store.mostRead = mostAsked
      try {
        return work()
      } finally {
        store.mostRead = endless
      }
    },
    query<T>(text: string) {
      let statement = prepared.get(text)
      if (!statement) prepared.set(text, (statement = sql.prepare(text)))
      return statement as Statement<unknown[], T>
    },
    steps(steps) {
      if (readOnly) return
      for (const { name, run } of steps) {
        told.add(name)
        store.atomic(() => {
          if (store.query('SELECT 1 FROM step WHERE name = ?').get(name)) return
          if (typeof run === 'string') sql.exec(run)
          else run(sql)
          store.query('INSERT INTO step VALUES (?, ?)').run(name, Date.now())
        })
      }
    },
    refuseNewer() {
      if (names('SELECT name FROM step').every(name => told.has(name))) return
      // The newer version has done away with some of these, and goes on here.
      for (const name of indexes()) if (!before.includes(name)) sql.exec(`DROP INDEX "${name}"`)
      throw new StartError(
        `${folder} was written by a newer version of the office: take that one again, or the backup from before the update (see "Updates" in docs/running.md).`,
      )
    },
    close() {
      sql.close()
      lock?.close()
    },
  }
  return store
}
