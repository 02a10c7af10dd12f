import type { GivenId } from '~/model/records/ids'
import { mostOfPage } from '~/model/rules/listLimits'
import type { Step, Store } from './database'
import { recordCache, shortOf } from './recordCache'
import { recordLinks } from './recordLinks'
import { columnOf, recordQueries, type Where } from './recordQueries'
import { filesIn, heldFilesStep, shownFiles } from './whatShowsFiles'

export type { Where }

/** Every office record has an id out of one sequence: ids of different kinds meet in selections and caches. */
export type Stored<T> = T & { id: number }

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
  /** One that was removed is there again under its `former` id. */
  add(record: T, former?: number): Stored<T>
  get(id: Key): Stored<T> | undefined
  /** Thousands at once, as far as they are there; each stays at hand until it changes itself. */
  some(ids: readonly number[]): Stored<T>[]
  /** Changes the named fields and answers the whole record. */
  change(id: Key, fields: Partial<T>): Stored<T>
  /** Sets plain fields in all of them at once, however many they are; undefined takes one away. */
  changeAll(where: Where<T>, fields: Partial<T>): void
  remove(id: Key): void
  /** In the order of their ids, or as `order` says: a field, with a `-` before it for the highest first. */
  find(where?: Where<T>, order?: string, most?: number): Stored<T>[]
  ids(where: Where<T>): number[]
  first(where: Where<T>, order?: string): Stored<T> | undefined
  count(where?: Where<T>): number
  /** Of several questions: what any of them finds. No record may answer two. */
  page(asked: Asked, where?: Where<T> | Where<T>[], order?: string): { records: Stored<T>[]; total: number }
  /** Each value that occurs in them once: an index that holds the field tells it without reading them. */
  values<Field extends keyof T & string>(field: Field, where?: Where<T>): T[Field][]
  /** One row for each combination of the `by` fields that occurs: how many records, and the sums of the `add` fields. */
  sums<By extends keyof T & string, Add extends keyof T & string = never>(
    by: By[],
    add?: Add[],
    where?: Where<T>,
  ): (Pick<T, By> & Record<Add, number> & { count: number })[]
  /**
   * Leads from what `say` says of a record to its id, for a question that no field answers. Once it says something else
   * it needs another name.
   */
  linkedBy(name: string, say: (record: T) => string[]): (said: string) => number[]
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

const fail = (text: string): never => {
  throw new Error(text)
}

const each = <T>(where: Where<T> | Where<T>[] | undefined) => (Array.isArray(where) ? where : [where])

type Row = { id: number; data: string }

interface Own {
  cache: ReturnType<typeof recordCache>
  links: ReturnType<typeof recordLinks>
  /** All indexes and lists, by their names in the database. */
  named: Set<string>
}
const owns = new WeakMap<Store, Map<string, Own>>()
/** One for each kind, from wherever it is opened. */
const ownOf = (store: Store, name: string) => {
  const all = owns.get(store) ?? new Map<string, Own>()
  const own = all.get(name) ?? {
    cache: recordCache(store),
    links: recordLinks(store, name, tableOf(name)),
    named: new Set<string>(),
  }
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
  const { cache, links, named } = ownOf(store, name)
  const { query } = store
  const isList = (fields: string) => fields.includes('[]')
  const indexes = indexed.filter(fields => !isList(fields)).map(fields => fields.split(' '))
  const queries = recordQueries<T>({ table, indexes, numberOf: links.numberOf })

  if (!store.readOnly) {
    store.steps(steps)
    store.sql.exec(`CREATE TABLE IF NOT EXISTS ${table} (id INTEGER PRIMARY KEY, data TEXT NOT NULL)`)
    for (const fields of indexes) {
      const index = `${name} by ${fields.join(' ')}`
      named.add(index)
      store.sql.exec(`CREATE INDEX IF NOT EXISTS "${index}" ON ${table}(${fields.map(columnOf).join(', ')})`)
    }
  }
  for (const list of indexed.filter(isList)) {
    named.add(`${name}.${list}`)
    links.add(list)
  }

  const read = (row: Row) => Object.assign(JSON.parse(row.data), { id: row.id }) as Stored<T>

  /** Thousands come faster in one text than row by row. */
  const idsOf = (text: string, values: unknown[]) =>
    JSON.parse(query<{ ids: string }>(`SELECT json_group_array(id) ids FROM (${text})`).get(...values)!.ids) as number[]

  const select = (
    where: Where<T> | Where<T>[] | undefined,
    order = 'id',
    { limit = -1, offset = 0 }: { limit?: number; offset?: number } = {},
  ) => [
    ...cache.read(
      `${order} ${limit} ${offset} ${each(where).map(shortOf).join(' or ')}`,
      () => queries.select(where, order, { limit, offset }),
      read,
    ),
  ]

  const it: Kind<T> = {
    table,
    add: (record, former) =>
      store.atomic(() => {
        const { id: _, ...fields } = record as { id?: number }
        const id = former ?? nextId(store)
        const text = JSON.stringify(fields)
        links.update(id, undefined, fields, { text })
        query(`INSERT INTO ${table} VALUES (?, ?)`).run(id, text)
        store.changed()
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
        links.update(before.id, before, fields, { text })
        query(`UPDATE ${table} SET data = ? WHERE id = ?`).run(text, before.id)
        store.changed()
        cache.forget(before.id)
        return record
      }),
    remove(id) {
      const before = it.get(id)
      if (!before) return
      store.atomic(() => {
        links.update(before.id, before, undefined)
        query(`DELETE FROM ${table} WHERE id = ?`).run(before.id)
        store.changed()
      })
      cache.forget(before.id)
    },
    changeAll(where, fields) {
      const list = Object.keys(fields).find(links.has)
      if (list) fail(`${list} of ${name} is a list, which only \`change\` keeps up`)
      const { text, values } = queries.ids(where)
      query(`UPDATE ${table} SET data = json_patch(data, ?) WHERE id IN (${text})`).run(
        JSON.stringify(fields, (_, value: unknown) => value ?? null),
        ...values,
      )
      store.changed()
      cache.forget()
    },
    version: cache.version,
    find: (where, order, most) => select(where, order, { limit: most }),
    ids(where) {
      const { text, values } = queries.ids(where)
      return idsOf(text, values)
    },
    first: (where, order) => select(where, order, { limit: 1 })[0],
    count: where =>
      cache.read(
        `count ${shortOf(where)}`,
        () => queries.count(where),
        (row: { n: number }) => row,
      )[0].n,
    page(asked, where, order) {
      const { size, from } = partOf(asked, mostOfPage)
      const total = each(where).reduce((sum, one) => sum + it.count(one), 0)
      return { records: total > from ? select(where, order, { limit: size, offset: from }) : [], total }
    },
    values: (field, where) =>
      cache
        .read(
          `values ${field} ${shortOf(where)}`,
          () => queries.values(field, where),
          (row: { value: never }) => row,
        )
        .map(({ value }) => value),
    linkedBy(field, say) {
      named.add(`${name}.${field}`)
      links.add(field, say as (record: object) => string[])
      const number = links.numberOf(field)
      return said => idsOf('SELECT id FROM link WHERE list = ? AND value = ?', [number, said])
    },
    sums: (by, add = [], where) =>
      [
        ...cache.read(
          `sums ${by} ${add} ${shortOf(where)}`,
          () => queries.sums(by, add, where),
          (row: ReturnType<typeof it.sums>[number]) => row,
        ),
      ] as never,
  }
  return it as Kind<T, Key>
}
