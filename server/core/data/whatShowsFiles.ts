import type { UserId } from '~/model/records/ids'
import type { Step, Store } from './database'

/** Links of this list lead from a file's key to the records that show it, if only by a text: that keeps it. */
export const shownFiles = 0
/** And of this one to those that hold it as their own attachment: only these open it to anybody. */
export const heldFiles = -1

/** No record shows more, but a text may name any number. */
const mostShown = 10_000
export const filesIn = (text: string) => {
  const keys = new Set<string>()
  if (text.includes('/files/'))
    for (const [, key] of text.matchAll(/\/files\/([\w-]+)\//g)) if (keys.add(key).size === mostShown) break
  return keys
}

/** As the office writes an attachment into a record. No form takes an address: what people write are texts. */
export const heldIn = (value: unknown, found = new Set<string>()) => {
  if (!(value instanceof Object)) return found
  const { id, url } = value as { id?: unknown; url?: unknown }
  const [, key] = (typeof id === 'number' && typeof url === 'string' && /^\/files\/([\w-]+)\//.exec(url)) || []
  if (key) found.add(key)
  for (const inner of Object.values(value)) heldIn(inner, found)
  return found
}

const recordTables = `SELECT name FROM sqlite_master WHERE type = 'table' AND name LIKE '% records'`

export const heldFilesStep: Step = {
  name: 'files that records hold',
  run(sql) {
    const held: [key: string, id: number][] = []
    for (const table of sql.prepare<[], string>(recordTables).pluck().all())
      for (const { id, data } of sql
        .prepare<[number], { id: number; data: string }>(
          `SELECT id, data FROM "${table}" WHERE id IN (SELECT id FROM link WHERE list = ?)`,
        )
        .iterate(shownFiles))
        for (const key of heldIn(JSON.parse(data))) held.push([key, id])
    const link = sql.prepare('INSERT OR IGNORE INTO link VALUES (?, ?, ?)')
    for (const [key, id] of held) link.run(heldFiles, key, id)
  },
}

/** Does any record show this file? What shows files in tables of its own tells with `showsFiles`. */
export const isFileShown = (store: Store, key: string) =>
  !!store.query('SELECT 1 FROM link WHERE list = ? AND value = ? LIMIT 1').get(shownFiles, key)

export const showsFiles = (store: Store, id: number, text: string) => {
  for (const key of filesIn(text)) store.query('INSERT OR IGNORE INTO link VALUES (?, ?, ?)').run(shownFiles, key, id)
}

/** The bytes of somebody's files that nothing shows, each at least so large. */
export const unshownBy = (store: Store, table: string, { userId, smallest }: { userId: UserId; smallest: number }) =>
  store
    .query<{ bytes: number }>(
      `SELECT coalesce(sum(max(data ->> 'size', ?)), 0) bytes FROM ${table} WHERE data ->> 'userId' = ? AND NOT EXISTS (SELECT 1 FROM link WHERE list = ? AND value = data ->> 'key')`,
    )
    .get(smallest, userId, shownFiles)!.bytes
/** Is it what this field of any record says? */
export const isFileIn = (store: Store, key: string, { table, field }: { table: string; field: string }) =>
  !!store
    .query(
      `SELECT 1 FROM link l JOIN ${table} r ON r.id = l.id WHERE l.list = ? AND l.value = ? AND instr(r.data ->> ?, ?) = 1 LIMIT 1`,
    )
    .get(shownFiles, key, field, `/files/${key}/`)
/** The records that hold it. */
export const holding = (store: Store, key: string) =>
  store
    .query<{ id: number }>('SELECT id FROM link WHERE list = ? AND value = ?')
    .all(heldFiles, key)
    .map(({ id }) => id)
