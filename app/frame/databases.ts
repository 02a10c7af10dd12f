type Key = string | number
/** Without a value the key goes. */
export type Change = [shelf: string, key: Key, value?: unknown]

/**
 * The databases of this browser. Behind a locked app WebKit ends the process that keeps them, and the page's own
 * `indexedDB` never finds the next one: that of a fresh document does.
 */
let factory = globalThis.indexedDB as IDBFactory | undefined
let frame: HTMLIFrameElement | undefined
const renew = (lost: IDBFactory) => {
  // Two databases lose it together.
  if (factory !== lost || !globalThis.document) return
  const old = frame
  // What another database still has under way would never end with it.
  setTimeout(() => old?.remove(), 60_000)
  frame = Object.assign(document.createElement('iframe'), { hidden: true })
  document.body.append(frame)
  factory = frame.contentWindow!.indexedDB
}

/**
 * WebKit keeps a page whole that leads to another address: what it was reading then would hold up the databases of every
 * page that comes after it, for as long as it sleeps.
 */
const reading = new Set<IDBTransaction>()
let asleep: Promise<unknown> | undefined
globalThis.addEventListener?.('pagehide', ({ persisted }) => {
  if (!persisted) return
  asleep = new Promise(awake => addEventListener('pageshow', awake, { once: true })).then(() => (asleep = undefined))
  for (const change of reading)
    try {
      change.abort()
    } catch {
      // It has ended, and nobody has heard of it yet.
    }
})
const mayEnd = (change: IDBTransaction) => {
  reading.add(change)
  for (const end of ['complete', 'abort']) change.addEventListener(end, () => reading.delete(change))
}

const answerOf = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

/** Some browsers have none, and so do tests. */
export const hasDatabases = () => !!factory

/** `lost`: the blobs that were read or made so far are empty now; those that were written can be read again. */
export const openDatabase = (name: string, shelves: readonly string[], lost?: () => unknown) => {
  interface Line {
    source: IDBFactory
    database: IDBDatabase
  }
  let line: Line | undefined
  let opening: Promise<Line> | undefined
  let isClosed = false

  const open = async () => {
    await asleep
    const source = factory!
    const request = source.open(name, 1)
    request.onupgradeneeded = () => {
      mayEnd(request.transaction!)
      shelves.forEach(shelf => request.result.createObjectStore(shelf))
    }
    try {
      const database = await answerOf(request)
      database.onclose = () => {
        lose(source)
        lost?.()
      }
      if (isClosed) database.close()
      return (line = { source, database })
    } catch (error) {
      if (asleep) opening = undefined
      else lose(source)
      throw error
    }
  }
  const lose = (source: IDBFactory) => {
    if (!line || line.source === source) line = opening = undefined
    renew(source)
  }

  /** At once where it is open: a page that goes away waits for nothing. */
  const run = async <T>(
    of: readonly string[],
    mode: IDBTransactionMode,
    work: (shelf: (name: string) => IDBObjectStore) => Promise<T> | void,
    { isAgain = false }: { isAgain?: boolean } = {},
  ): Promise<T> => {
    const source = line?.source ?? factory!
    try {
      const { database } = line ?? (await (opening ??= open()))
      if (mode === 'readonly') await asleep
      const change = database.transaction(of, mode)
      if (mode === 'readonly') mayEnd(change)
      const end = new Promise<void>((resolve, reject) => {
        const fail = () => reject(change.error ?? new DOMException('given up', 'AbortError'))
        // Nothing else is heard of what was under way then.
        database.addEventListener('close', fail)
        const over = (then: () => void) => () => {
          database.removeEventListener('close', fail)
          then()
        }
        change.oncomplete = over(resolve)
        change.onabort = over(fail)
      })
      const result = work(shelf => change.objectStore(shelf))
      if (mode === 'readwrite') change.commit()
      return (await Promise.all([result, end]))[0] as T
    } catch (error) {
      if (asleep) {
        await asleep
        return run(of, mode, work)
      }
      const isLost = /^(InvalidState|Unknown|Abort)Error$/.test((error as Error)?.name)
      if (isAgain || isClosed || !isLost) throw error
      lose(source)
      return run(of, mode, work, { isAgain: true })
    }
  }

  return {
    /** What lies on these shelves; `made` of each as soon as it is there. */
    read: <T>(of: readonly string[], made: (values: unknown[], shelf: string) => T) =>
      run(of, 'readonly', shelf => Promise.all(of.map(async name => made(await answerOf(shelf(name).getAll()), name)))),
    entries: (shelf: string) =>
      run([shelf], 'readonly', of =>
        Promise.all([answerOf(of(shelf).getAllKeys()), answerOf(of(shelf).getAll())]).then(([keys, values]) =>
          keys.map((key, at): [Key, unknown] => [key as Key, values[at]]),
        ),
      ),
    get: (shelf: string, key: Key) => run<unknown>([shelf], 'readonly', of => answerOf(of(shelf).get(key))),
    /** All of it or nothing, `emptied` shelves first. */
    write: (changes: Change[], emptied: readonly string[] = []) =>
      run<void>([...new Set([...emptied, ...changes.map(([shelf]) => shelf)])], 'readwrite', of => {
        for (const shelf of emptied) of(shelf).clear()
        for (const [shelf, key, value] of changes)
          if (value === undefined) of(shelf).delete(key)
          else of(shelf).put(value, key)
      }),
    close() {
      isClosed = true
      line?.database.close()
    },
  }
}
export type Database = ReturnType<typeof openDatabase>
