import type { Store } from './database'
import { filesIn, heldFiles, heldIn, shownFiles } from './whatShowsFiles'

/** Ids come as texts too, out of paths and stored choices: both find the same. */
export const linked = (value: unknown) =>
  typeof value === 'string' && /^\d{1,15}$/.test(value) ? Number(value) : value

type ValuesOf = (record: Record<string, unknown>) => unknown[]
const valuesIn =
  (field: string, inner: string[]): ValuesOf =>
  ({ [field]: list }) =>
    inner.reduce<unknown[]>(
      (found, key) => found.flatMap(entry => (entry as Record<string, unknown> | null)?.[key]),
      Array.isArray(list) ? list : [],
    )
const linkedOf = (valuesOf: ValuesOf, record: object | undefined) =>
  new Set(
    record &&
      valuesOf(record as Record<string, unknown>)
        .map(linked)
        .filter(value => typeof value === 'number' || typeof value === 'string'),
  )

interface Row {
  id: number
  data: string
}

/** They lead from what a kind's records have in their lists, and from the files that they show, to the records. */
export const recordLinks = (store: Store, name: string, table: string) => {
  const { query } = store
  /** By the field that holds the list, or its own name: the number of its links, and what is linked of a record. */
  const lists = new Map<string, { number: number; valuesOf: ValuesOf }>()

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

  return {
    /** Follows another list, such as `patrolman[].userId`, or what `say` says of each record: in those of before it, too. */
    add(list: string, say?: ValuesOf) {
      const [field, ...inner] = list.split(/\[\]\.?/).filter(Boolean)
      const valuesOf = say ?? valuesIn(field, inner)
      const known = () =>
        query<{ number: number }>('SELECT number FROM list WHERE name = ?').get(`${name}.${list}`)?.number
      if (!store.readOnly && !known())
        store.atomic(() => {
          query('INSERT INTO list (name) VALUES (?)').run(`${name}.${list}`)
          for (const { id, data } of query<Row>(`SELECT id, data FROM ${table}`).all())
            link(known()!, [...linkedOf(valuesOf, JSON.parse(data) as object)], id)
        })
      lists.set(field, { number: known()!, valuesOf })
    },
    has: (field: string) => lists.has(field),
    numberOf(field: string): number {
      const list = lists.get(field)
      if (!list) throw new Error(`${name} has no list ${field}`)
      return list.number
    },

    /** In step with what the record held before and holds now, which is also written as `text`. */
    update(id: number, before: object | undefined, after: object | undefined, { text = '' }: { text?: string } = {}) {
      for (const { number, valuesOf } of lists.values()) {
        const [was, is] = [before, after].map(record => linkedOf(valuesOf, record))
        const [gone, come] = [[...was].filter(value => !is.has(value)), [...is].filter(value => !was.has(value))]
        unlink(number, gone, id)
        link(number, come, id)
      }
      const old = before && query<Row>(`SELECT id, data FROM ${table} WHERE id = ? AND instr(data, '/files/')`).get(id)
      if (old) for (const list of [shownFiles, heldFiles]) unlink(list, [...filesIn(old.data)], id)
      const shown = filesIn(text)
      link(shownFiles, [...shown], id)
      if (shown.size) link(heldFiles, [...heldIn(after)], id)
    },
  }
}
