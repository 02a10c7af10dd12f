import { isSame, type Values } from '~/model/rules/formFields'
import { mergeChanges } from '~/model/rules/mergeChanges'

export type Row = Values & { id?: unknown }
/** What was typed into a record, where nobody else has changed the same field since. */
const mergeRow = (typed: Row, then: Row, now: Row): Row => {
  const { changes, clashes } = mergeChanges(now, typed, then)
  return { ...now, ...Object.fromEntries(Object.entries(changes).filter(([key]) => !clashes.includes(key))) }
}
/** What was typed into a list of records, by how they stood then and stand now: whatever has changed since counts as it is. */
export const mergeRows = (typed: Row[], then: Row[], now: Row[]): Row[] => {
  const of = (rows: Row[], { id }: Row) => rows.find(row => row.id && String(row.id) === String(id))
  if (isSame(then, now) || !now.some(({ id }) => id)) return typed
  const standing = now.flatMap<Row>(row => {
    const [mine, before] = [of(typed, row), of(then, row)]
    if (mine && before) return mergeRow(mine, before, row)
    return isSame(before, row) ? [] : row
  })
  return [...standing, ...typed.filter(row => !of(then, row))]
}
