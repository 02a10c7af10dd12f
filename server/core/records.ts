import type { Store } from './database'

/** Every office record has an id out of one sequence: ids of different kinds meet in selections and caches. */
export type Stored<T> = T & { id: number }

/** A value for equality, a list for "one of" (null among them: or absent), or a range. Absent values don't filter. */
type Wanted = string | number | boolean | null | undefined | (string | number | null)[] | { from?: number | string; to?: number | string } | { like: string }
export type Where<T> = { [Key in keyof T]?: Wanted } & { id?: Wanted }

export interface Asked {
  pageNumber?: unknown
  pageSize?: unknown
}

/** A page of what was gathered in memory. */
export const pageOf = <T>(found: T[], { pageNumber, pageSize }: Asked) => {
  const size = Number(pageSize ?? 10)
  const from = (Number(pageNumber ?? 1) - 1) * size
  return { records: size < 0 ? found : found.slice(from, from + size), total: found.length }
}

export interface Kind<T> {
  add(record: T): Stored<T>
  get(id: unknown): Stored<T> | undefined
  /** Changes the named fields and answers the whole record. */
  change(id: unknown, fields: Partial<T>): Stored<T>
  remove(id: unknown): void
  /** In the order of their ids, or as `order` says: a field, with a `-` before it for the highest first. */
  find(where?: Where<T>, order?: string): Stored<T>[]
  first(where: Where<T>, order?: string): Stored<T> | undefined
  count(where?: Where<T>): number
  page(asked: Asked, where?: Where<T>, order?: string): { records: Stored<T>[]; total: number }
  /** Another number after each change: what was worked out from these records holds as long as it stays. */
  turn(): number
}

const step = {
  name: 'records',
  run: `CREATE TABLE record (id INTEGER PRIMARY KEY AUTOINCREMENT, kind TEXT NOT NULL, data TEXT NOT NULL);
        CREATE INDEX record_kind ON record(kind, id);`,
}

const columns = new Map([['id', 'id']])
const field = (name: string) => {
  const known = columns.get(name)
  if (known) return known
  if (!/^\w+$/.test(name)) throw new Error(`no field name: ${name}`)
  const column = `data ->> '${name}'`
  columns.set(name, column)
  return column
}

const plain = (value: unknown) => (typeof value === 'boolean' ? Number(value) : value)
const isOne = (wanted: Wanted) => wanted !== undefined && wanted !== null && typeof wanted !== 'object'

/** Tells all wanted values apart, NaN and null too. */
const short = (wanted: unknown): string =>
  typeof wanted === 'string' || (wanted && typeof wanted === 'object' && !Array.isArray(wanted))
    ? JSON.stringify(wanted)
    : Array.isArray(wanted)
      ? `[${wanted.map(short).join()}]`
      : String(wanted)
const shortOf = (where: object = {}) => {
  let text = ''
  for (const [key, wanted] of Object.entries(where)) if (wanted !== undefined) text += `${key}=${short(wanted)}&`
  return text
}

type Row = { id: number; data: string }

const freeze = <T extends object>(record: T): T => {
  for (const value of Object.values(record)) if (value && typeof value === 'object') freeze(value)
  return Object.freeze(record)
}

/**
 * Answers of the database, good until a record of their kind changes: each request asks who it is from and what
 * they may do, and most lists are read far more often than they change.
 */
const memory = () => {
  const known = new Map<string, unknown[]>()
  let size = 0
  const it = {
    turn: 0,
    forget() {
      known.clear()
      size = 0
      it.turn++
    },
    /** `question` is the short form of what the query asks: most answers need no more than that. */
    read<R extends object, T extends object>(store: Store, question: string, query: () => { text: string; values: unknown[] }, convert: (row: R) => T): readonly T[] {
      const before = known.get(question) as T[] | undefined
      if (before) return before
      const { text, values } = query()
      const rows = store.query<R>(text).all(...values)
      const found = rows.map(convert)
      // What a transaction reads may yet be undone.
      if (store.sql.inTransaction) return found
      if (size > 4e6) it.forget()
      size += question.length + rows.reduce((sum, row) => sum + ((row as Partial<Row>).data?.length ?? 10), 0)
      // Many will be handed the same record: nobody may change it.
      known.set(question, found.map(freeze))
      return found
    },
  }
  return it
}
const memories = new WeakMap<Store, Map<string, ReturnType<typeof memory>>>()
/** One for each kind, from wherever it is opened. */
const memoryOf = (store: Store, name: string) => {
  const all = memories.get(store) ?? new Map<string, ReturnType<typeof memory>>()
  const own = all.get(name) ?? memory()
  memories.set(store, all.set(name, own))
  return own
}

/**
 * A kind of record, stored as the JSON that travels. `indexed` names the fields that lists ask for;
 * two fields joined by a blank make one index for both.
 */
export const kind = <T extends object>(store: Store, name: string, indexed: (keyof T & string)[] | string[] = []): Kind<T> => {
  store.steps([step])
  for (const fields of indexed)
    store.sql.exec(
      `CREATE INDEX IF NOT EXISTS "record_${name}_${fields.replaceAll(' ', '_')}"
       ON record(${fields.split(' ').map(field).join(', ')}) WHERE kind = '${name}'`,
    )

  const known = memoryOf(store, name)
  const read = (row: Row) => Object.assign(JSON.parse(row.data), { id: row.id }) as Stored<T>

  const conditions = (where: Where<T> = {}) => {
    const texts = [`kind = '${name}'`]
    const values: unknown[] = []
    const add = (text: string, ...given: unknown[]) => {
      texts.push(text)
      values.push(...given.map(plain))
    }
    for (const [key, wanted] of Object.entries(where) as [string, Wanted][]) {
      if (wanted === undefined) continue
      const column = field(key)
      if (wanted === null) add(`${column} IS NULL`)
      else if (Array.isArray(wanted))
        add(`(${column} IN (SELECT value FROM json_each(?))${wanted.includes(null) ? ` OR ${column} IS NULL` : ''})`, JSON.stringify(wanted))
      else if (typeof wanted !== 'object') add(`${column} = ?`, wanted)
      else if ('like' in wanted) {
        if (wanted.like) add(`instr(lower(${column}), lower(?)) > 0`, wanted.like)
      } else {
        if (wanted.from !== undefined) add(`${column} >= ?`, wanted.from)
        if (wanted.to !== undefined) add(`${column} <= ?`, wanted.to)
      }
    }
    return { text: texts.join(' AND '), values }
  }

  /**
   * May the database follow the order of the ids? Where an index names only some of the records' fields it would
   * otherwise walk through the whole kind to spare itself the sorting of a few.
   */
  const indexes = indexed.map(fields => fields.split(' '))
  const sorted = (where: Where<T> = {}) => {
    const isBound = (key: string) => isOne(where[key as keyof T])
    return indexes.some(fields => fields.every(isBound)) || !indexes.some(([first]) => isBound(first))
  }

  const select = (where: Where<T> | undefined, order = 'id', limit = -1, offset = 0) => {
    const query = () => {
      const { text, values } = conditions(where)
      const way = order.startsWith('-') ? 'DESC' : 'ASC'
      const name = order.replace('-', '')
      const by = name === 'id' ? `${sorted(where) ? '' : '+'}id ${way}` : `${field(name)} ${way}, id ${way}`
      return { text: `SELECT id, data FROM record WHERE ${text} ORDER BY ${by} LIMIT ? OFFSET ?`, values: [...values, limit, offset] }
    }
    return [...known.read(store, `${order} ${limit} ${offset} ${shortOf(where)}`, query, read)]
  }

  const write = (id: number, record: object) => {
    const { id: _, ...fields } = record as { id?: number }
    store.query('UPDATE record SET data = ? WHERE id = ?').run(JSON.stringify(fields), id)
    known.forget()
  }

  const it: Kind<T> = {
    add(record) {
      const { id: _, ...fields } = record as { id?: number }
      const { lastInsertRowid } = store.query('INSERT INTO record (kind, data) VALUES (?, ?)').run(name, JSON.stringify(fields))
      known.forget()
      return { ...record, id: Number(lastInsertRowid) }
    },
    get(id) {
      const text = `SELECT id, data FROM record WHERE id = ? AND kind = '${name}'`
      return known.read(store, `${Number(id)}`, () => ({ text, values: [Number(id)] }), read)[0]
    },
    change(id, fields) {
      const known = it.get(id)
      if (!known) throw new Error(`no ${name} ${id}`)
      const record = { ...known, ...fields }
      write(record.id, record)
      return record
    },
    remove(id) {
      store.query(`DELETE FROM record WHERE id = ? AND kind = '${name}'`).run(Number(id))
      known.forget()
    },
    turn: () => known.turn,
    find: (where, order) => select(where, order),
    first: (where, order) => select(where, order, 1)[0],
    count(where) {
      const query = () => {
        const { text, values } = conditions(where)
        return { text: `SELECT count(*) n FROM record WHERE ${text}`, values }
      }
      return known.read(store, `count ${shortOf(where)}`, query, (row: { n: number }) => row)[0].n
    },
    page(asked, where, order) {
      const size = Number(asked.pageSize ?? 10) || 10
      const from = Math.max(0, (Number(asked.pageNumber ?? 1) || 1) - 1)
      return { records: select(where, order, size, size < 0 ? 0 : from * size), total: it.count(where) }
    },
  }
  return it
}
