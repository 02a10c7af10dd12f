import { wordsIn } from '~/model/rules/nameSearch'
import { linked } from './recordLinks'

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
  /** All of its words. */
  | { like: string }
  | { has: Id | Id[] }
  | { lacks: Id }
export type Where<T> = { [Key in keyof T]?: Wanted } & {
  id?: Wanted
  /** One of these is enough; they name no lists. */
  either?: Where<T>[]
}

const isHas = (wanted: Wanted): wanted is { has: Id | Id[] } =>
  !!wanted && typeof wanted === 'object' && 'has' in wanted
const isLike = (wanted: Wanted) => !!wanted && typeof wanted === 'object' && 'like' in wanted && !!wanted.like
const isOne = (wanted: Wanted) => wanted !== undefined && wanted !== null && typeof wanted !== 'object'

const columns = new Map([['id', 'r.id']])
export const columnOf = (field: string) => {
  const known = columns.get(field)
  if (known) return known
  if (!/^\w+$/.test(field)) throw new Error(`no field name: ${field}`)
  const column = `data ->> '${field}'`
  columns.set(field, column)
  return column
}

type Condition = [text: string, ...values: unknown[]]

/** Of a field that is no list. */
const conditionsOf = (column: string, wanted: Exclude<Wanted, undefined | { has: unknown } | { lacks: unknown }>) => {
  const found: Condition[] = []
  if (wanted === null) found.push([`${column} IS NULL`])
  else if (Array.isArray(wanted)) {
    const orAbsent = wanted.includes(null) ? ` OR ${column} IS NULL` : ''
    found.push([`(${column} IN (SELECT value FROM json_each(?))${orAbsent})`, JSON.stringify(wanted)])
  } else if (typeof wanted !== 'object')
    found.push([`${column} = ?`, typeof wanted === 'boolean' ? Number(wanted) : wanted])
  else if ('like' in wanted) {
    for (const word of wordsIn(wanted.like)) {
      // Most have no capitals, and thousands of texts needn't be made small for them.
      const hasCase = word.toLowerCase() !== word.toUpperCase()
      if (word) found.push([hasCase ? `instr(lower(${column}), lower(?)) > 0` : `instr(${column}, ?) > 0`, word])
    }
  } else {
    const { from, to, but } = wanted
    if (from !== undefined) found.push([`${column} >= ?`, from])
    if (to !== undefined) found.push([`${column} <= ?`, to])
    if (but?.length) found.push([`${column} NOT IN (SELECT value FROM json_each(?))`, JSON.stringify(but)])
  }
  return found
}

/** No index leads to them: the other conditions do. */
const anyOf = (ways: Record<string, Wanted>[]): Condition => {
  const all = ways.map(way =>
    Object.entries(way).flatMap(([field, wanted]) =>
      wanted === undefined
        ? []
        : conditionsOf(
            // An index that holds it is read all the same.
            `+(${columnOf(field)})`,
            wanted as Exclude<Wanted, undefined | { has: unknown } | { lacks: unknown }>,
          ),
    ),
  )
  const texts = all.map(conditions => conditions.map(([text]) => text).join(' AND ') || 'TRUE')
  return [`(${texts.join(' OR ') || 'FALSE'})`, ...all.flat().flatMap(([, ...values]) => values)]
}

interface Asked {
  table: string
  /** The fields of each index. */
  indexes: string[][]
  /** The number of a list's links. */
  numberOf(list: string): number
}

/** What the database is asked for the records of a kind, and with which values. */
export const recordQueries = <T>({ table, indexes, numberOf }: Asked) => {
  /** The tables and conditions; `id` is the column whose order costs nothing. */
  const found = (where: Where<T> = {}) => {
    const { either, ...fields } = where
    const all = Object.entries(fields).filter(([, wanted]) => wanted !== undefined) as [string, Wanted][]
    const lists = all.flatMap(([field, wanted]) =>
      isHas(wanted) ? [{ number: numberOf(field), has: wanted.has }] : [],
    )
    // One list with one value is walked in the order of the ids.
    const walked = lists.find(({ has }) => !Array.isArray(has))
    const conditions = lists.map((list): Condition =>
      list === walked
        ? ['l.list = ? AND l.value = ?', list.number, linked(list.has)]
        : [
            'r.id IN (SELECT id FROM link WHERE list = ? AND value IN (SELECT value FROM json_each(?)))',
            list.number,
            JSON.stringify([list.has].flat().map(linked)),
          ],
    )
    const id = walked ? 'l.id' : 'r.id'
    // Few records are on a list: no index of another field may lead away from them.
    const free = lists.length ? '+' : ''
    for (const [field, wanted] of all) {
      if (isHas(wanted)) continue
      if (wanted && typeof wanted === 'object' && 'lacks' in wanted)
        conditions.push([
          'r.id NOT IN (SELECT id FROM link WHERE list = ? AND value = ?)',
          numberOf(field),
          linked(wanted.lacks),
        ])
      else conditions.push(...conditionsOf(field === 'id' && walked ? id : free + columnOf(field), wanted!))
    }
    if (either) conditions.push(anyOf(either as Record<string, Wanted>[]))
    const from = walked ? `link l CROSS JOIN ${table} r ON r.id = l.id` : `${table} r`
    return {
      text: `FROM ${from}${conditions.length ? ` WHERE ${conditions.map(([text]) => text).join(' AND ')}` : ''}`,
      values: conditions.flatMap(([, ...values]) => values),
      id,
      isListed: !!lists.length,
    }
  }

  /**
   * May the database follow the order of the ids? Where an index names only some of the records' fields it would
   * otherwise walk through the whole kind to spare itself the sorting of a few.
   */
  const isSorted = (where: Where<T> = {}) => {
    const isBound = (key: string) => isOne(where[key as keyof T])
    const isSearched = (key: string) => isLike(where[key as keyof T])
    const { either = [], ...others } = where
    const asked = [others, ...either].flatMap(one =>
      Object.entries(one).flatMap(([key, wanted]) => (wanted === undefined ? [] : key)),
    )
    const holdsWords = (fields: string[]) =>
      fields.some(isSearched) && fields.every(key => isBound(key) || isSearched(key))
    const holdsAll = (fields: string[]) => isBound(fields[0]) && asked.every(key => fields.includes(key))
    // Those that fit may be few and far apart: such an index spares reading each record to find them.
    if (!asked.every(isBound) && indexes.some(fields => holdsWords(fields) || holdsAll(fields))) return false
    const bound = indexes.map(fields => [...fields, ''].findIndex(key => !isBound(key)))
    const most = Math.max(0, ...bound)
    return !most || indexes.some(({ length }, at) => length === most && bound[at] === most)
  }

  /** Of several questions, each answered in the order of the ids: only as much is read of each as is shown. */
  const merged = (ways: Where<T>[], order: string, part: number[]) => {
    const way = { id: 'ASC', '-id': 'DESC' }[order]
    if (!way) throw new Error(`several questions have no order by ${order}`)
    const all = ways.map(where => {
      const { text, id, isListed, values } = found(where)
      return { text: `SELECT ${isListed || isSorted(where) ? '' : '+'}${id} ${text}`, values }
    })
    return {
      text: `SELECT r.id, r.data FROM ${table} r WHERE r.id IN (${all.map(({ text }) => text).join(' UNION ALL ')} ORDER BY 1 ${way} LIMIT ? OFFSET ?) ORDER BY r.id ${way}`,
      values: [...all.flatMap(({ values }) => values), ...part],
    }
  }

  return {
    /** A part of them in an order: a field, with a `-` before it for the highest first. */
    select(
      where: Where<T> | Where<T>[] | undefined,
      order: string,
      { limit, offset }: { limit: number; offset: number },
    ) {
      if (Array.isArray(where)) return merged(where, order, [limit, offset])
      const { text, id, isListed, ...given } = found(where)
      const values = [...given.values, limit, offset]
      const way = order.startsWith('-') ? 'DESC' : 'ASC'
      const field = order.replace('-', '')
      const isById = field === 'id'
      const followsIds = isById && (isListed || isSorted(where))
      const orderBy = (id: string) => (isById ? `${id} ${way}` : `${columnOf(field)} ${way}, ${id} ${way}`)
      const by = `${text} ORDER BY ${isById && !followsIds ? '+' : ''}${orderBy(id)} LIMIT ? OFFSET ?`
      if (limit < 0 || (limit === 1 && followsIds)) return { text: `SELECT r.id, r.data ${by}`, values }
      // Only what is shown is read whole: the others are told apart by an index that holds what is asked of them.
      return {
        text: `SELECT r.id, r.data FROM ${table} r WHERE r.id IN (SELECT r.id ${by}) ORDER BY ${orderBy('r.id')}`,
        values,
      }
    },
    ids(where: Where<T>) {
      const { text, values } = found(where)
      return { text: `SELECT r.id ${text}`, values }
    },
    count(where?: Where<T>) {
      const { text, values } = found(where)
      return { text: `SELECT count(*) n ${text}`, values }
    },
    values(field: string, where?: Where<T>) {
      const { text, values } = found(where)
      return { text: `SELECT DISTINCT ${columnOf(field)} value ${text}`, values }
    },
    sums(by: string[], add: string[], where?: Where<T>) {
      const { text, values } = found(where)
      const fields = [...by, ...add].map(name => `${columnOf(name)} "${name}"`)
      const columns = [...by.map(name => `"${name}"`), 'count(*) count', ...add.map(name => `sum("${name}") "${name}"`)]
      // In two steps the first needs no more than an index that holds the fields.
      return {
        text: `WITH found AS MATERIALIZED (SELECT ${fields.join(', ')} ${text}) SELECT ${columns.join(', ')} FROM found GROUP BY ${by.map((_, at) => at + 1).join(', ')}`,
        values,
      }
    },
  }
}
