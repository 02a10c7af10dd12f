import { isDeepStrictEqual } from 'node:util'

export interface Difference {
  /** As `records[].name`; a row that only one of them has is `records[]`. */
  field: string
  then?: unknown
  now?: unknown
  /** The row that it is about. */
  row?: Row
}
export type Row = Record<string, unknown>

const isRow = (value: unknown): value is Row => value instanceof Object && !Array.isArray(value)

/** Two rows that differ here are of two things, two people or two days. */
const names = /^id$|userId$|date$|^姓名$|日期$/i
/** How many fields say the same in both. */
const likeness = (one: Row, other: unknown) => {
  if (!isRow(other)) return 0
  const same = Object.keys(one).filter(key => isDeepStrictEqual(one[key], other[key]))
  return Object.keys(one).some(key => names.test(key) && !same.includes(key)) ? 0 : same.length
}

/** The fields by which they are sorted, up or down. */
const orders = (rows: unknown[]) =>
  Object.keys(rows[0] ?? {}).flatMap(key => {
    const values = rows.map(row => (row as Row)[key] as string)
    const goes = (isRight: (one: string, next: string) => boolean) =>
      values.every((value, at) => !at || value === values[at - 1] || isRight(values[at - 1], value))
    return [goes((one, next) => one < next) ? key : [], goes((one, next) => one > next) ? `-${key}` : []].flat()
  })

const betweenRows = (then: unknown[], now: unknown[], field: string): Difference[] => {
  const come = new Map<string, unknown[]>()
  for (const row of now) {
    const text = JSON.stringify(row)
    come.set(text, [...(come.get(text) ?? []), row])
  }
  const gone = then.filter(row => !come.get(JSON.stringify(row))?.pop())
  const left = [...come.values()].flat()
  if (!gone.length && !left.length) {
    // Those of equal rank may stand in any order.
    const before = orders(then)
    return orders(now).some(order => before.includes(order))
      ? []
      : [{ field: `${field}[] in another order`, then, now }]
  }
  const changed = gone.flatMap((row): Difference[] => {
    const likes = isRow(row) ? left.map(other => likeness(row, other)) : []
    const most = Math.max(0, ...likes)
    if (!isRow(row) || most <= Object.keys(row).length / 3) return [{ field: `${field}[]`, then: row }]
    const [other] = left.splice(likes.indexOf(most), 1)
    return differences(row, other, `${field}[]`).map(it => ({ row, ...it }))
  })
  return [...changed, ...left.map(row => ({ field: `${field}[]`, now: row }))]
}

/** What two answers to one question say otherwise. */
export const differences = (then: unknown, now: unknown, field = ''): Difference[] => {
  if (isDeepStrictEqual(then, now)) return []
  const [before = [], after = []] = [then, now]
  if (Array.isArray(before) && Array.isArray(after)) return betweenRows(before, after, field)
  if (!isRow(then) || !isRow(now)) return [{ field, then, now }]
  return [...new Set([...Object.keys(then), ...Object.keys(now)])].flatMap(key =>
    differences(then[key], now[key], field ? `${field}.${key}` : key),
  )
}
