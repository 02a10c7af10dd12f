import type { GivenId } from '~/model/records/ids'
import { mostOfPage } from '~/model/rules/listLimits'
import type { Step, Store } from './database'
import { filesIn, heldFiles, heldFilesStep, heldIn, shownFiles } from './whatShowsFiles'
import { recordCache, shortOf } from './recordCache'

/** Every office record has an id out of one sequence: ids of different kinds meet in selections and caches. */
export type Stored<T> = T & { id: number }

type Id = string | number
/**
 * A value for equality, a list for "one of" (null among them: or absent), a range, or what a list in the record
 * has or lacks. Absent values don't filter.
 */
type Wanted =
  | Id
  | boolean
  | null
  | undefined
  | (Id | null)[]
  | { from?: Id; to?: Id; but?: Id[] }
  | { like: string }
  | { has: Id | Id[] }
  | { lacks: Id }
export type Where<T> = { [Key in keyof T]?: Wanted } & { id?: Wanted }

export interface Asked {
  pageNumber?: unknown
  /** Some lists say so instead. */
  page?: unknown
  pageSize?: unknown
}

const whole = (given: unknown, least: number, otherwise: number) => {
  const value = Math.trunc(Number(given ?? otherwise))
  return value >= least ? Math.min(value, 1e6) : otherwise
}
/** What part of a list a request asks for: -1 rows a page are all, or as many as there may be. */
export const partOf = ({ page, pageNumber = page, pageSize }: Asked, most = Infinity) => {
  if (Number(pageSize) === -1) return { size: most, from: 0 }
  const size = Math.min(whole(pageSize, 1, 10), most)
  return { size, from: (whole(pageNumber, 1, 1) - 1) * size }
}

/** A page of what was gathered in memory. */
export const pageOf = <T>(found: T[], asked: Asked, most?: number) => {
  const { size, from } = partOf(asked, most)
  return { records: found.slice(from, from + size), total: found.length }
}

export interface Kind<T, Key = GivenId> {
  add(record: T): Stored<T>
  get(id: Key): Stored<T> | undefined
  /** Thousands at once, as far as they are there; each stays at hand until it changes itself. */
  some(ids: readonly number[]): Stored<T>[]
  /** Changes the named fields and answers the whole record. */
  change(id: Key, fields: Partial<T>): Stored<T>
  /** Sets plain fields in all of them at once, however many they are: none that a list is asked by. */
  changeAll(where: Where<T>, fields: Partial<T>): void
  remove(id: Key): void
  /** In the order of their ids, or as `order` says: a field, with a `-` before it for the highest first. */
  find(where?: Where<T>, order?: string, most?: number): Stored<T>[]
  ids(where: Where<T>): number[]
  first(where: Where<T>, order?: string): Stored<T> | undefined
  count(where?: Where<T>): number
  page(asked: Asked, where?: Where<T>, order?: string): { records: Stored<T>[]; total: number }
  /** One row for each combination of the `by` fields that occurs: how many records, and the sums of the `add` fields. */
  sums<By extends keyof T & string, Add extends keyof T & string = never>(
    by: By[],
    add?: Add[],
    where?: Where<T>,
  ): (Pick<T, By> & Record<Add, number> & { count: number })[]
  /** The table, for SQL that joins it: columns `id` and `data`. */
  table: string
  /**
   * Another number after each change: what was worked out from these records holds as long as it stays. None while
   * a change may yet be undone: then nobody keeps what they work out.
   */
  version(): number | undefined
}

const tableOf = (name: string) => `"${name} records"`

const steps: Step[] = [
  {
    name: 'records by kind',
    run: sql => {
      sql.exec(`CREATE TABLE last_id (id INTEGER NOT NULL);
                CREATE TABLE list (number INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE);
                CREATE TABLE link (list INTEGER NOT NULL, value, id INTEGER NOT NULL, PRIMARY KEY (list, value, id)) WITHOUT ROWID;`)
      const isOld = sql.prepare(`SELECT 1 FROM sqlite_master WHERE name = 'record'`).get()
      sql.exec(
        `INSERT INTO last_id ${isOld ? `SELECT coalesce(max(seq), 0) FROM sqlite_sequence WHERE name = 'record'` : 'VALUES (0)'}`,
      )
      if (!isOld) return
      for (const name of sql.prepare('SELECT DISTINCT kind FROM record').pluck().all() as string[]) {
        sql.exec(`CREATE TABLE ${tableOf(name)} (id INTEGER PRIMARY KEY, data TEXT NOT NULL)`)
        sql.prepare(`INSERT INTO ${tableOf(name)} SELECT id, data FROM record WHERE kind = ? ORDER BY id`).run(name)
      }
      const showing = sql.prepare(`SELECT id, data FROM record WHERE instr(data, '/files/')`).all() as Row[]
      const link = sql.prepare('INSERT OR IGNORE INTO link VALUES (?, ?, ?)')
      for (const { id, data } of showing) for (const key of filesIn(data)) link.run(shownFiles, key, id)
      sql.exec('DROP TABLE record')
    },
  },
  heldFilesStep,
]

/** One sequence for all records, those in tables of their own too: ids of different kinds meet in selections and caches. The last of `count` new ones. */
export const nextId = (store: Store, count = 1) =>
  store.query<{ id: number }>('UPDATE last_id SET id = id + ? RETURNING id').get(count)!.id

/** Ids come as texts too, out of paths and stored choices: both find the same. */
const linked = (value: unknown) => (typeof value === 'string' && /^\d{1,15}$/.test(value) ? Number(value) : value)

const valuesIn = (list: unknown, inner: string[] = []): Set<unknown> => {
  const entries = inner.reduce<unknown[]>(
    (found, key) => found.flatMap(entry => (entry as Record<string, unknown> | null)?.[key]),
    Array.isArray(list) ? list : [],
  )
  return new Set(entries.map(linked).filter(value => typeof value === 'number' || typeof value === 'string'))
}

const fail = (text: string): never => {
  throw new Error(text)
}

const columns = new Map([['id', 'r.id']])
const field = (name: string) => {
  const known = columns.get(name)
  if (known) return known
  if (!/^\w+$/.test(name)) throw new Error(`no field name: ${name}`)
  const column = `data ->> '${name}'`
  columns.set(name, column)
  return column
}

const plain = (value: unknown) => (typeof value === 'boolean' ? Number(value) : value)
const isHas = (wanted: Wanted): wanted is { has: Id | Id[] } =>
  !!wanted && typeof wanted === 'object' && 'has' in wanted
const isLike = (wanted: Wanted) => !!wanted && typeof wanted === 'object' && 'like' in wanted && !!wanted.like
const isOne = (wanted: Wanted) => wanted !== undefined && wanted !== null && typeof wanted !== 'object'

type Row = { id: number; data: string }

interface Own {
  cache: ReturnType<typeof recordCache>
  /** By the field that holds the list: the number of its links, and the way to what is linked of its entries. */
  lists: Map<string, { number: number; inner: string[] }>
  /** All indexes and lists, by their names in the database. */
  named: Set<string>
}
const owns = new WeakMap<Store, Map<string, Own>>()
/** One for each kind, from wherever it is opened. */
const ownOf = (store: Store, name: string) => {
  const all = owns.get(store) ?? new Map<string, Own>()
  const own = all.get(name) ?? { cache: recordCache(store), lists: new Map(), named: new Set() }
  owns.set(store, all.set(name, own))
  return own
}

/**
 * For the end of the start, when all kinds have been opened: what no list asks by any more only holds up writing. Links
 * that nobody keeps in step would be wrong by the time that somebody asks for them again.
 */
export const dropFormerIndexes = (store: Store) => {
  const { query, sql } = store
  const indexes = query<{ found: string }>(
    `SELECT name found FROM sqlite_master WHERE type = 'index' AND tbl_name = ? AND sql IS NOT NULL`,
  )
  const lists = query<{ found: string; number: number }>('SELECT name found, number FROM list WHERE instr(name, ?) = 1')
  for (const [name, { named }] of owns.get(store) ?? []) {
    for (const { found } of indexes.all(`${name} records`)) if (!named.has(found)) sql.exec(`DROP INDEX "${found}"`)
    for (const { found, number } of lists.all(`${name}.`))
      if (!named.has(found))
        store.atomic(() => {
          query('DELETE FROM link WHERE list = ?').run(number)
          query('DELETE FROM list WHERE number = ?').run(number)
        })
  }
}

/**
 * A kind of record, stored as the JSON that travels. `indexed` names the fields that lists ask for; two fields joined
 * by a blank make one index for both. `copyUsers[]`, `patrolman[].userId` and `groups[].members[].userId` are lists that
 * may be asked what they have.
 */
export const kind = <T extends object, Key = GivenId>(
  store: Store,
  name: string,
  indexed: (keyof T & string)[] | string[] = [],
): Kind<T, Key> => {
  const table = tableOf(name)
  const own = ownOf(store, name)
  const { cache } = own
  const { query } = store
  const isList = (fields: string) => fields.includes('[]')
  const indexes = indexed.filter(fields => !isList(fields)).map(fields => fields.split(' '))

  // A bulletin names thousands.
  const link = (number: number, values: unknown[], id: number) => {
    if (values.length)
      query('INSERT OR IGNORE INTO link SELECT ?, value, ? FROM json_each(?)').run(number, id, JSON.stringify(values))
  }
  const unlink = (number: number, values: unknown[], id: number) => {
    if (values.length)
      query('DELETE FROM link WHERE list = ? AND value IN (SELECT value FROM json_each(?)) AND id = ?').run(
        number,
        JSON.stringify(values),
        id,
      )
  }
  const numberOf = (list: string) =>
    query<{ number: number }>('SELECT number FROM list WHERE name = ?').get(`${name}.${list}`)?.number

  if (!store.readOnly) {
    store.steps(steps)
    store.sql.exec(`CREATE TABLE IF NOT EXISTS ${table} (id INTEGER PRIMARY KEY, data TEXT NOT NULL)`)
    for (const fields of indexes) {
      const index = `${name} by ${fields.join(' ')}`
      own.named.add(index)
      store.sql.exec(`CREATE INDEX IF NOT EXISTS "${index}" ON ${table}(${fields.map(field).join(', ')})`)
    }
  }
  for (const list of indexed.filter(isList)) {
    const [field, ...inner] = list.split(/\[\]\.?/).filter(Boolean)
    own.named.add(`${name}.${list}`)
    if (!store.readOnly && !numberOf(list))
      store.atomic(() => {
        query('INSERT INTO list (name) VALUES (?)').run(`${name}.${list}`)
        for (const { id, data } of query<Row>(`SELECT id, data FROM ${table}`).all())
          link(numberOf(list)!, [...valuesIn(JSON.parse(data)[field], inner)], id)
      })
    own.lists.set(field, { number: numberOf(list)!, inner })
  }

  const read = (row: Row) => Object.assign(JSON.parse(row.data), { id: row.id }) as Stored<T>

  const listOf = (key: string) => own.lists.get(key) ?? fail(`${name} has no list ${key}`)
  const conditions = (where: Where<T> = {}) => {
    const wanted = Object.entries(where).filter(([, value]) => value !== undefined) as [string, Wanted][]
    const lists = wanted.flatMap(([key, value]) =>
      isHas(value) ? [{ number: listOf(key).number, has: value.has }] : [],
    )
    // One list with one value is walked in the order of the ids.
    const first = lists.findIndex(({ has }) => !Array.isArray(has))
    const texts: string[] = []
    const values: unknown[] = []
    const add = (text: string, ...given: unknown[]) => {
      texts.push(text)
      values.push(...given.map(plain))
    }
    for (const [at, { number, has }] of lists.entries()) {
      if (at === first) add('l.list = ? AND l.value = ?', number, linked(has))
      else
        add(
          'r.id IN (SELECT id FROM link WHERE list = ? AND value IN (SELECT value FROM json_each(?)))',
          number,
          JSON.stringify([has].flat().map(linked)),
        )
    }
    for (const [key, value] of wanted) {
      if (isHas(value)) continue
      // Few records are on a list: no index of another field may lead away from them.
      const column = key === 'id' && first >= 0 ? 'l.id' : `${lists.length ? '+' : ''}${field(key)}`
      if (value === null) add(`${column} IS NULL`)
      else if (Array.isArray(value))
        add(
          `(${column} IN (SELECT value FROM json_each(?))${value.includes(null) ? ` OR ${column} IS NULL` : ''})`,
          JSON.stringify(value),
        )
      else if (typeof value !== 'object') add(`${column} = ?`, value)
      else if ('lacks' in value)
        add('r.id NOT IN (SELECT id FROM link WHERE list = ? AND value = ?)', listOf(key).number, linked(value.lacks))
      else if ('like' in value) {
        // Most words have no capitals, and thousands of texts needn't be made small for them.
        const hasCase = value.like.toLowerCase() !== value.like.toUpperCase()
        if (value.like) add(hasCase ? `instr(lower(${column}), lower(?)) > 0` : `instr(${column}, ?) > 0`, value.like)
      } else {
        if (value.from !== undefined) add(`${column} >= ?`, value.from)
        if (value.to !== undefined) add(`${column} <= ?`, value.to)
        if (value.but?.length) add(`${column} NOT IN (SELECT value FROM json_each(?))`, JSON.stringify(value.but))
      }
    }
    const from = first < 0 ? `${table} r` : `link l CROSS JOIN ${table} r ON r.id = l.id`
    return {
      text: `FROM ${from}${texts.length ? ` WHERE ${texts.join(' AND ')}` : ''}`,
      values,
      id: first < 0 ? 'r.id' : 'l.id',
      isListed: !!lists.length,
    }
  }

  /**
   * May the database follow the order of the ids? Where an index names only some of the records' fields it would
   * otherwise walk through the whole kind to spare itself the sorting of a few.
   */
  const sorted = (where: Where<T> = {}) => {
    const isBound = (key: string) => isOne(where[key as keyof T])
    const isSearched = (key: string) => isLike(where[key as keyof T])
    // An index that holds the words spares reading each record for them.
    if (indexes.some(fields => fields.some(isSearched) && fields.every(key => isBound(key) || isSearched(key))))
      return false
    const bound = indexes.map(fields => [...fields, ''].findIndex(key => !isBound(key)))
    const most = Math.max(0, ...bound)
    return !most || indexes.some(({ length }, at) => length === most && bound[at] === most)
  }

  const select = (
    where: Where<T> | undefined,
    order = 'id',
    { limit = -1, offset = 0 }: { limit?: number; offset?: number } = {},
  ) => {
    const ask = () => {
      const { text, values, id, isListed } = conditions(where)
      const way = order.startsWith('-') ? 'DESC' : 'ASC'
      const name = order.replace('-', '')
      const by =
        name === 'id' ? `${isListed || sorted(where) ? '' : '+'}${id} ${way}` : `${field(name)} ${way}, ${id} ${way}`
      // Only what is shown is read whole: the others are told apart by an index that holds what is asked of them.
      const chosen = `SELECT r.id ${text} ORDER BY ${by} LIMIT ? OFFSET ?`
      const last = name === 'id' ? `r.id ${way}` : `${field(name)} ${way}, r.id ${way}`
      const isOneStep = limit < 0 || (limit === 1 && name === 'id' && (isListed || sorted(where)))
      return {
        text: isOneStep
          ? `SELECT r.id, r.data ${text} ORDER BY ${by} LIMIT ? OFFSET ?`
          : `SELECT r.id, r.data FROM ${table} r WHERE r.id IN (${chosen}) ORDER BY ${last}`,
        values: [...values, limit, offset],
      }
    }
    return [...cache.read(`${order} ${limit} ${offset} ${shortOf(where)}`, ask, read)]
  }

  /** Keeps the links in step with what the record held before and holds now. */
  const relink = (
    id: number,
    before: object | undefined,
    after: object | undefined,
    { text = '' }: { text?: string } = {},
  ) => {
    for (const [field, { number, inner }] of own.lists) {
      const [was, is] = [before, after].map(record =>
        valuesIn((record as Record<string, unknown> | undefined)?.[field], inner),
      )
      unlink(
        number,
        [...was].filter(value => !is.has(value)),
        id,
      )
      link(
        number,
        [...is].filter(value => !was.has(value)),
        id,
      )
    }
    const old = before && query<Row>(`SELECT id, data FROM ${table} WHERE id = ? AND instr(data, '/files/')`).get(id)
    if (old) for (const list of [shownFiles, heldFiles]) unlink(list, [...filesIn(old.data)], id)
    const shown = filesIn(text)
    link(shownFiles, [...shown], id)
    if (shown.size) link(heldFiles, [...heldIn(after)], id)
  }

  const it: Kind<T> = {
    table,
    add: record =>
      store.atomic(() => {
        const { id: _, ...fields } = record as { id?: number }
        const id = nextId(store)
        const text = JSON.stringify(fields)
        relink(id, undefined, fields, { text })
        query(`INSERT INTO ${table} VALUES (?, ?)`).run(id, text)
        cache.forget(id)
        return { ...record, id }
      }),
    get(id) {
      const ask = () => ({ text: `SELECT id, data FROM ${table} WHERE id = ?`, values: [Number(id)] })
      return (cache.single(Number(id)) as Stored<T> | undefined) ?? cache.read(`${Number(id)}`, ask, read)[0]
    },
    some(ids) {
      const others = ids.filter(id => !cache.single(id))
      const ask = () => query<Row>(`SELECT id, data FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`)
      const found = others.length ? cache.keepSingles(ask().all(JSON.stringify(others)).map(read)) : []
      const rest = new Map(found.map(record => [record.id, record]))
      return ids.flatMap(id => (cache.single(id) as Stored<T> | undefined) ?? rest.get(id) ?? [])
    },
    change: (id, changes) =>
      store.atomic(() => {
        const before = it.get(id) ?? fail(`no ${name} ${id}`)
        const record = { ...before, ...changes, id: before.id }
        const { id: _, ...fields } = record
        const text = JSON.stringify(fields)
        relink(before.id, before, fields, { text })
        query(`UPDATE ${table} SET data = ? WHERE id = ?`).run(text, before.id)
        cache.forget(before.id)
        return record
      }),
    remove(id) {
      const before = it.get(id)
      if (!before) return
      store.atomic(() => {
        relink(before.id, before, undefined)
        query(`DELETE FROM ${table} WHERE id = ?`).run(before.id)
      })
      cache.forget(before.id)
    },
    changeAll(where, fields) {
      const { text, values } = conditions(where)
      query(`UPDATE ${table} SET data = json_patch(data, ?) WHERE id IN (SELECT r.id ${text})`).run(
        JSON.stringify(fields),
        ...values,
      )
      cache.forget()
    },
    version: cache.version,
    find: (where, order, most) => select(where, order, { limit: most }),
    ids(where) {
      const { text, values } = conditions(where)
      return query<{ id: number }>(`SELECT r.id ${text}`)
        .all(...values)
        .map(({ id }) => id)
    },
    first: (where, order) => select(where, order, { limit: 1 })[0],
    count(where) {
      const ask = () => {
        const { text, values } = conditions(where)
        return { text: `SELECT count(*) n ${text}`, values }
      }
      return cache.read(`count ${shortOf(where)}`, ask, (row: { n: number }) => row)[0].n
    },
    page(asked, where, order) {
      const { size, from } = partOf(asked, mostOfPage)
      return { records: select(where, order, { limit: size, offset: from }), total: it.count(where) }
    },
    sums(by, add = [], where) {
      const ask = () => {
        const { text, values } = conditions(where)
        const found = [...by, ...add].map(name => `${field(name)} "${name}"`)
        const columns = [
          ...by.map(name => `"${name}"`),
          'count(*) count',
          ...add.map(name => `sum("${name}") "${name}"`),
        ]
        // In two steps the first needs no more than an index that holds the fields.
        return {
          text: `WITH found AS MATERIALIZED (SELECT ${found.join(', ')} ${text}) SELECT ${columns.join(', ')} FROM found GROUP BY ${by.map((_, at) => at + 1).join(', ')}`,
          values,
        }
      }
      return [
        ...cache.read(`sums ${by} ${add} ${shortOf(where)}`, ask, (row: ReturnType<typeof it.sums>[number]) => row),
      ] as never
    },
  }
  return it as Kind<T, Key>
}
