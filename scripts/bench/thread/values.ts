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
type Schema = ZodType & { def: Def; _zod: { bag: { maximum?: number; minimum?: number; length?: number } } }

/** Values that may fit a name, the likeliest first; `at` tells the entries of a list apart. */
export type Known = (name: string, at: number) => unknown[]

const plain = ['文字', 1, '2026-06-01', '09:00', '1', true, [], {}]
const texts = [2_000_000, 10_000, 5000, 2000, 1000, 500, 300, 200, 150, 100, 80, 60, 50, 40, 30, 20, 11, 10, 8, 6, 5, 2].map(length => '演'.repeat(length))
/** Lists whose entries are read only once they are counted. */
const entryOf = (schema: Schema) => schema.meta()?.entry as Schema | undefined
const isStructured = (schema?: Schema): boolean => {
  if (!schema) return false
  const { type, innerType, out, in: first, getter } = schema.def
  return ['object', 'array', 'tuple', 'record'].includes(type) || (type === 'lazy' && !!getter) || isStructured(innerType) || (type === 'pipe' && (isStructured(out) || isStructured(first)))
}

const first = (schema: Schema, values: unknown[]) => values.find(value => value !== undefined && schema.safeParse(value).success)

/** So many entries a list gets at most, so many levels a record. */
interface Room {
  entries: number
  levels: number
}

const make = (schema: Schema, name: string, known: Known, most: Room | undefined, at = 0, level = 0, longest = Infinity): unknown => {
  const { type, shape, innerType, in: before, out, options, items, valueType, getter } = schema.def
  const element = schema.def.element ?? entryOf(schema)
  const inner = (next: Schema, as = name, nth = at) => make(next, as, known, most, nth, level + 1, longest)
  const found = first(schema, known(name, at))
  if (found !== undefined) return found
  if (!most && schema.safeParse(undefined).success) return undefined
  if (shape) return Object.fromEntries(Object.entries(shape).flatMap(([key, field]) => [[key, inner(field, key)]].filter(([, value]) => value !== undefined)))
  if (element) {
    const { maximum = longest, minimum = 1, length } = (before ?? schema)._zod.bag
    const count = length ?? (most ? Math.min(maximum, longest, level > most.levels ? 0 : most.entries) : minimum)
    return Array.from({ length: Math.max(count, minimum && 1) }, (_, nth) => make(element, name, known, most && { ...most, entries: Math.ceil(most.entries / 10) }, nth, level + 1))
  }
  if (items) return items.map(item => inner(item))
  if (valueType) return Object.fromEntries(Array.from({ length: most ? Math.min(100, most.entries) : 1 }, (_, nth) => [`key${nth}`, inner(valueType, name, nth)]))
  if (getter) return inner(getter())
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
  return first(schema, [...(most ? texts : []), ...(schema.def.values ?? []), ...plain])
}

export const usual = (schema: ZodType, known: Known) => make(schema as Schema, '', known, undefined)

/** As much as fits into so many letters. */
export const largest = (schema: ZodType, known: Known, letters: number, write = JSON.stringify as (value: unknown) => string) => {
  for (let entries = 10_000; ; entries = Math.floor(entries / 2)) {
    const made = make(schema as Schema, '', known, { entries, levels: 12 })
    if (write(made).length < letters || !entries) return made
  }
}

export const fieldsOf = (schema: ZodType): string[] => Object.keys((schema as Schema).def.shape ?? {})
