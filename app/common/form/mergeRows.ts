import { isSame, type Values } from '~/model/rules/formFields'

export type Row = Values & { id?: unknown }
/** What was typed into a list of records, by how they stood then and stand now: whatever has changed since counts as it is. */
export const mergeRows = (typed: Row[], then: Row[], now: Row[]): Row[] => {
  const of = (rows: Row[], { id }: Row) => rows.find(row => row.id && String(row.id) === String(id))
  if (isSame(then, now) || !now.some(({ id }) => id)) return typed
  const standing = now.flatMap<Row>(row => (isSame(of(then, row), row) ? (of(typed, row) ?? []) : row))
  return [...standing, ...typed.filter(row => !of(then, row))]
}
