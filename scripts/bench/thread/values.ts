import type { ZodType } from 'zod'

/**
 * What a request takes, read off the schema that checks it: as its page would fill it in, or as large as it lets
 * through.
 */

interface Def {
  type: string
  shape?: Record<string, Schema>
  element?: Schema
  innerType?: Schema
  in?: Schema
  out?: Schema
  options?: Schema[]
  items?: Schema[]
  valueType?: Schema
  getter?: () => Schema
  values?: unknown[]
}
type Schema = ZodType & {
  def: Def
  _zod: { bag: { maximum?: number; minimum?: number; length?: number }; innerType?: Schema }
}

/** Values that may fit a name, the likeliest first; `at` tells the entries of a list apart. */
export type Known = (name: string, at: number) => unknown[]

const plain = ['文字', 1, '2026-06-01', '09:00', '1', true, [], {}]
const texts = [
  2_000_000, 10_000, 5000, 2000, 1000, 500, 300, 200, 150, 100, 80, 60, 50, 40, 30, 20, 11, 10, 8, 6, 5, 2,
].map(length => '演'.repeat(length))
/** Lists whose entries are read only once they are counted. */
const entryOf = (schema: Schema) => schema.meta()?.entry as Schema | undefined
const isStructured = (schema?: Schema): boolean => {
  if (!schema) return false
  const { type, innerType, out, in: first, getter } = schema.def
  return (
    ['object', 'array', 'tuple', 'record'].includes(type) ||
    (type === 'lazy' && !!getter) ||
    isStructured(innerType) ||
    (type === 'pipe' && (isStructured(out) || isStructured(first)))
  )
}

const first = (schema: Schema, values: unknown[]) =>
  values.findIndex(value => value !== undefined && schema.safeParse(value).success)
/** Which of its values fitted a field: thousands of entries are alike. */
const fitted = new Map<Schema, Map<string, number>>()
const fitting = (schema: Schema, key: string, ask: () => unknown[], isAlike: boolean): unknown => {
  const known = fitted.get(schema) ?? new Map<string, number>()
  fitted.set(schema, known)
  if (!isAlike || !known.has(key)) known.set(key, first(schema, ask()))
  const found = known.get(key)!
  return found < 0 ? undefined : ask()[found]
}

/** So many entries a list gets at most, so many levels a record. */
interface Room {
  entries: number
  levels: number
}

const make = (
  schema: Schema,
  name: string,
  known: Known,
  most: Room | undefined,
  at = 0,
  level = 0,
  longest = Infinity,
): unknown => {
  const { type, shape, innerType, in: before, out, options, items, valueType, getter } = schema.def
  const element = schema.def.element ?? entryOf(schema)
  const inner = (next: Schema, as = name, nth = at) => make(next, as, known, most, nth, level + 1, longest)
  const found = fitting(schema, `${name} ${!!most}`, () => known(name, at), !!most || at > 0)
  if (found !== undefined) return found
  if (!most && schema.safeParse(undefined).success) return undefined
  if (shape)
    return Object.fromEntries(
      Object.entries(shape).flatMap(([key, field]) =>
        [[key, inner(field, key)]].filter(([, value]) => value !== undefined),
      ),
    )
  if (element) {
    const { maximum = longest, minimum, length } = (before ?? schema)._zod.bag
    const count =
      length ??
      (most
        ? Math.max(Math.min(maximum, longest, level > most.levels ? 0 : most.entries), minimum ?? 0)
        : (minimum ?? 1))
    // Lists within lists share the room.
    return Array.from({ length: count }, (_, nth) =>
      make(element, name, known, most && { ...most, entries: Math.ceil(most.entries / count) }, nth, level + 1),
    )
  }
  if (items) return items.map(item => inner(item))
  if (valueType)
    return Object.fromEntries(
      Array.from({ length: most ? Math.min(20, most.entries) : 1 }, (_, nth) => [
        `key${nth}`,
        inner(valueType, name, nth),
      ]),
    )
  // The getter itself makes another schema each time.
  if (getter) return inner(schema._zod.innerType!)
  if (innerType) return inner(innerType)
  if (type === 'pipe' && isStructured(out)) {
    // The length may have been counted before.
    return make(out!, name, known, most, at, level, (before?._zod.bag.maximum as number) ?? longest)
  }
  if (type === 'pipe' && isStructured(before)) return inner(before!)
  if (options && !most) {
    const fitting = options.map(option => inner(option)).find(value => schema.safeParse(value).success)
    if (fitting !== undefined) return fitting
  }
  return fitting(
    schema,
    `${name} ${!!most} else`,
    () => [
      ...(most && type !== 'unknown' ? texts.slice(level > 1 ? 2 : 0) : []),
      ...(schema.def.values ?? []),
      ...plain,
    ],
    !!most || at > 0,
  )
}

export const usual = (schema: ZodType, known: Known) => make(schema as Schema, '', known, undefined)

/** As much as fits into so many letters. */
export const largest = (
  schema: ZodType,
  known: Known,
  letters: number,
  write = JSON.stringify as (value: unknown) => string,
) => {
  for (let entries = 4000; ; entries = Math.floor(entries / 4)) {
    const made = make(schema as Schema, '', known, { entries, levels: 12 })
    // Some bodies may be left out.
    if (!entries || made === undefined || write(made).length < letters) return made
  }
}

export const fieldsOf = (schema: ZodType): string[] => Object.keys((schema as Schema).def.shape ?? {})
