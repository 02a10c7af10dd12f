import { z } from 'zod'
import { formatDate, readMoment, timestampToDateTimeString } from '../rules/dates'
import { ungrouped } from '../rules/moneyText'
import { mostNamed } from '../rules/listLimits'
import { readJson } from './json'

/**
 * How values travel in requests: the app and the phones before it send numbers as texts, days in several shapes and
 * nothing as "" or null. Schemas of requests are made of these. Only the server loads this file: tables and pages
 * import its types.
 */

const given = z.union([z.string(), z.number(), z.null()]).optional()
type Given = z.infer<typeof given>
const isAbsent = (value: Given) => value === undefined || value === null || value === ''

type Context = z.RefinementCtx
const refuse = (context: Context, message?: string) => {
  context.addIssue({ code: 'custom', message: message ?? 'Invalid input' })
  return z.NEVER
}

const idOf = (value: unknown) => {
  const found = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value
  return Number.isSafeInteger(found) && (found as number) >= 0 ? (found as number) : undefined
}

export const id = z.union([z.number(), z.string()]).transform((value, context) => idOf(value) ?? refuse(context))
/** An id that may be missing. */
export const maybeId = given.transform((value, context) =>
  isAbsent(value) ? undefined : (idOf(value) ?? refuse(context)),
)

const figureIn = (value: Given, min: number, max: number, context: Context, text?: string) => {
  if (isAbsent(value)) return undefined
  const found = typeof value === 'string' && !value.trim() ? NaN : Number(value)
  return found >= min && found <= max ? found : refuse(context, text)
}
export const figure = (min = -1e12, max = 1e12, text?: string) =>
  given.transform((value, context) => figureIn(value, min, max, context, text))
/** A whole number, such as a code. */
export const count = (min = 0, max = 1e9) =>
  given.transform((value, context) => {
    const found = figureIn(value, min, max, context)
    return found === undefined || Number.isInteger(found) ? found : refuse(context)
  })

/** Text with two places: floats lose cents. */
export const money = given.transform((value, context) => {
  if (isAbsent(value)) return undefined
  const [, sign, whole, part = ''] = /^(-?)(\d{1,12})(?:\.(?:(\d{1,2})0*)?)?$/.exec(ungrouped(value)) ?? []
  return whole === undefined
    ? refuse(context, '请输入正确的金额')
    : `${sign}${whole.replace(/^0+(?=\d)/, '')}.${part.padEnd(2, '0')}`
})

/** Records keep flags as numbers, so any may be handed over; others than 0 and 1 are refused. */
export const flag: z.ZodType<0 | 1, boolean | number | string> = z
  .union([z.boolean(), z.literal([0, 1, '0', '1', 'true', 'false'])])
  .transform(value => (value === true || value === 'true' || Number(value) === 1 ? 1 : 0))

/** Texts that name no day, such as February 30, are refused. */
const momentIn = (value: string) => {
  const date = readMoment(value)
  const [, year, month, day] = /^(\d{4})-(\d{1,2})-(\d{1,2})/.exec(value.trim()) ?? []
  return day &&
    date.getFullYear() === Number(year) &&
    date.getMonth() === Number(month) - 1 &&
    date.getDate() === Number(day)
    ? date
    : undefined
}
const isMs = (value: Given) => typeof value === 'number' || /^\d{9,}$/.test(String(value))
/** Days are compared as texts: years have four digits. */
const isNear = (value: Given, since = 0) => Number(value) >= since && Number(value) < 2.5e14

const whole = 86_400_000
/** A schedule names the same thirty days for thousands of people. */
const days = new Map<string | number, string>()
const dayOf = (value: string | number) => {
  const key = isMs(value) ? Math.floor(Number(value) / whole) : String(value)
  const known = days.get(key)
  if (known) return known
  const date = typeof key === 'string' ? momentIn(key) : undefined
  const found = typeof key === 'number' ? new Date(key * whole).toISOString().slice(0, 10) : date && formatDate(date)
  if (days.size > 400) days.clear()
  if (found && String(key).length < 30) days.set(key, found)
  return found
}
/** yyyy-MM-dd; milliseconds stand for their day in UTC. */
export const day = given.transform((value, context) => {
  if (value === undefined || value === null || value === '') return undefined
  return (isMs(value) && !isNear(value, -6e13) ? undefined : dayOf(value)) ?? refuse(context)
})
/** yyyy-MM-dd HH:mm:ss; milliseconds stand for that instant. */
export const moment = given.transform((value, context) => {
  if (isAbsent(value)) return undefined
  if (isMs(value)) return isNear(value) ? timestampToDateTimeString(value!) : refuse(context)
  const found = momentIn(String(value))
  return found && !isNaN(found.getTime()) ? timestampToDateTimeString(found.getTime()) : refuse(context)
})

const listOf = <T>(read: (entry: unknown) => T | undefined, most = mostNamed) =>
  z
    .union([z.string(), z.number(), z.array(z.unknown()).max(most), z.null()])
    .optional()
    .transform((value, context) => {
      const entries = Array.isArray(value) ? value : isAbsent(value) ? [] : String(value).split(',', most + 1)
      if (entries.length > most) return refuse(context)
      const found = new Set<T>()
      for (const entry of entries) {
        const known = read(entry)
        if (known === undefined) return refuse(context)
        found.add(known)
      }
      return [...found]
    })

/** A list, texts joined by commas, or one key several times; nothing means nobody. */
export const ids = listOf(entry => idOf(typeof entry === 'string' ? entry.trim() : entry))
/** Whole records of people: the ids, each once; what the records say else is known here. */
export const people = listOf(entry => {
  const { memberId, userId, objectId, id } = (entry ?? {}) as Record<string, unknown>
  return idOf(typeof entry === 'object' ? (memberId ?? userId ?? objectId ?? id) : entry)
})
/** Those whose names come along wherever the record is listed. */
export const peopleUpTo = (most: number) => people.refine(list => list.length <= most, `最多选择${most}人`)

/** What these two mostly get. A shift plan has tens of thousands of them, for which the schema takes five times as long. */
const plain = new Map<unknown, (value: unknown) => unknown>([
  [id, value => (typeof value === 'number' ? idOf(value) : undefined)],
  [day, value => days.get(typeof value === 'number' ? Math.floor(value / whole) : (value as string))],
])
/** Answers undefined for all that the schema has to look at. */
const plainReader = (entry: z.ZodType) => {
  if (!(entry instanceof z.ZodObject) || entry.def.checks?.length || entry.def.catchall) return plain.get(entry)
  const fields = Object.entries(entry.shape).map(([key, field]) => [key, plain.get(field)] as const)
  return (value: unknown) => {
    const found: Record<string, unknown> = {}
    for (const [key, read] of fields)
      if ((found[key] = read?.((value as typeof found | null)?.[key])) === undefined) return undefined
    return found
  }
}

/** Counted before any entry is looked at, and read only up to the first wrong one: each would be noted, and thousands of notes cost seconds. */
export const many = <Entry extends z.ZodType>(
  entry: Entry,
  most: number,
  { least = 0, need, tooMany }: { least?: number; need?: string; tooMany?: string } = {},
) => {
  const readPlain = plainReader(entry)
  const list = z
    .array(z.unknown())
    .min(least, need)
    .max(most, tooMany)
    .transform((entries, context) => {
      const found: z.output<Entry>[] = []
      for (const [at, value] of entries.entries()) {
        const known = readPlain?.(value) as z.output<Entry> | undefined
        const answer = known === undefined ? entry.safeParse(value) : { success: true as const, data: known }
        if (!answer.success) {
          const { message, path } = answer.error.issues[0]
          context.addIssue({ code: 'custom', message, path: [at, ...path] })
          return z.NEVER
        }
        found.push(answer.data)
      }
      return found
    })
  // For those who read the schema.
  return list.meta({ entry }) as unknown as z.ZodType<z.output<Entry>[], z.input<Entry>[]>
}

/** The same for the fields of a record that may have any names. */
export const named = <Value extends z.ZodType>(value: Value, most = 200) =>
  z
    .looseObject({})
    .refine(record => Object.keys(record).length <= most)
    .pipe(z.record(z.string().max(80), value)) as unknown as z.ZodType<
    Record<string, z.output<Value>>,
    Record<string, z.input<Value>>
  >

const upload = z.object({
  annexId: maybeId,
  id: maybeId,
  annexName: z.string().max(200).nullish(),
  fileName: z.string().max(200).nullish(),
  name: z.string().max(200).nullish(),
})
/** Uploads that a record names: by `annexId`, or as the upload gave them. Address and size are those of the stored file. */
export const filesUpTo = (most: number) =>
  many(upload, most, { tooMany: `最多上传${most}个文件` })
    .nullish()
    .transform((value, context) => {
      const found = new Map<number, { id: number; name?: string }>()
      for (const { annexId, id, annexName, fileName, name } of value ?? []) {
        const attachment = annexId ?? id
        if (attachment === undefined) return refuse(context)
        found.set(attachment, { id: attachment, name: annexName || fileName || name || undefined })
      }
      return [...found.values()]
    })
/** Pages offer nine. Whoever lists a record gets all that hangs on it. */
export const files = filesUpTo(30)

/** The value itself, or its JSON text. */
export const json = <Schema extends z.ZodType>(schema: Schema) =>
  z.preprocess((value, context) => {
    const read = typeof value === 'string' ? readJson(value) : value
    return read === undefined && typeof value === 'string' ? refuse(context) : read
  }, schema)

/** Trimmed; nothing is "". With `need` an empty one is refused with that text. */
export const text = (max: number, need?: string) =>
  given.transform((value, context) => {
    const found = isAbsent(value) ? '' : String(value).trim()
    if (found.length > max) return refuse(context, `最多输入${max}个字`)
    return need && !found ? refuse(context, need) : found
  })
/** Whom a form has kept from the last one, as `id` or `id@organizationId`, with commas. */
export const keptPeople = text(5000).transform(people =>
  people.split(',').flatMap(person => {
    const [id, organizationId] = person.split('@').map(Number)
    return id ? { id, organizationId: organizationId || undefined } : []
  }),
)
/** What a camera has read: codes of other people, such as long web addresses, match nothing, and are no typing error. */
export const scanned = text(5000)

/** Here the path says it all; other offices may want to hear the company, too. */
export const nothing = z.unknown().transform(() => undefined) as unknown as z.ZodType<undefined, undefined>

/** Other offices read these fields as well; here they are dropped. */
export const withOthers = <Schema extends z.ZodType, Name extends string>(schema: Schema, ..._names: Name[]) =>
  schema as unknown as z.ZodType<z.output<Schema>, z.input<Schema> & Partial<Record<Name, unknown>>>
