import { refuse } from '../refusal'
import type { Store } from './database'

/** Tells all wanted values apart, NaN and null too. */
const short = (wanted: unknown): string =>
  typeof wanted === 'string' || (wanted && typeof wanted === 'object' && !Array.isArray(wanted))
    ? JSON.stringify(wanted)
    : Array.isArray(wanted)
      ? wanted.every(Number.isFinite)
        ? JSON.stringify(wanted)
        : `[${wanted.map(short).join()}]`
      : String(wanted)
/** What a query asks for, short enough to be made each time. */
export const shortOf = (where: object = {}) => {
  let text = ''
  for (const [key, wanted] of Object.entries(where)) if (wanted !== undefined) text += `${key}=${short(wanted)}&`
  return text
}

/** In letters. What somebody has blown up is read again each time: nobody else's memory holds it. */
const largest = 8e6

const freeze = <T extends object>(record: T): T => {
  for (const key in record) {
    const value = record[key]
    if (value && typeof value === 'object') freeze(value)
  }
  return Object.freeze(record)
}

/**
 * Answers of the database about one kind of records, good until one of them changes: each request asks who it is from
 * and what they may do, and most lists are read far more often than they change.
 */
export const recordCache = (store: Store) => {
  const answers = new Map<string, readonly object[]>()
  let size = 0
  /** Single records outlast the changes of others. */
  const singles = new Map<number, { id: number }>()
  let version = 0
  let changedIn: number | undefined
  const clear = () => {
    answers.clear()
    size = 0
  }
  /** The transaction under way has changed such records, which may yet be undone; and a store that only reads hears of no change. */
  const isUnsure = () => {
    // Each request asks several times: the database needn't be asked as well.
    if (changedIn !== undefined && changedIn !== store.current()) changedIn = undefined
    return store.readOnly || changedIn !== undefined
  }

  return {
    version: () => (isUnsure() ? undefined : version),
    /** One record has changed, or any of them. */
    forget(id?: number) {
      clear()
      if (id) singles.delete(id)
      else singles.clear()
      version++
      changedIn = store.current()
    },
    single: (id: number) => singles.get(id),
    /** Many will be handed the same record: nobody may change it. */
    keepSingles<T extends { id: number }>(records: T[]): readonly T[] {
      records.forEach(freeze)
      if (!isUnsure()) for (const record of records) singles.set(record.id, record)
      return records
    },
    /** `question` is the short form of what the query asks: most answers need no more than that. */
    read<R extends object, T extends object>(
      question: string,
      query: () => { text: string; values: unknown[] },
      convert: (row: R) => T,
    ): readonly T[] {
      const before = answers.get(question) as readonly T[] | undefined
      if (before) return before
      const { text, values } = query()
      const rows: R[] = []
      let letters = 0
      for (const row of store.query<R>(text).iterate(...values)) {
        letters += (row as { data?: string }).data?.length ?? 10
        rows.push(row)
        if (letters > store.mostRead(rows.length)) break
      }
      const most = store.mostRead(rows.length)
      if (3 * letters > most) store.readMuch(rows.map(row => (row as { data?: string }).data ?? '{}'))
      if (letters > most) refuse('查询范围过大，请减少人员或天数')
      const found = rows.map(convert)
      if (isUnsure() || letters > largest) return found
      if (size > 4e6) clear()
      size += question.length + letters
      answers.set(question, found.map(freeze))
      return found
    },
  }
}
