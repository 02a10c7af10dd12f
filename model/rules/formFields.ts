import type { AttachmentRecord } from '~/model/records/files'
import { readShown, readMoment, officeClock, dayOf } from './dates'
import { isAmount, moneyText, ungrouped } from './moneyText'

/** One description of a record's fields, read by its form, its detail, its cards and the server's check. */

export type FieldKind =
  | 'text'
  | 'lines'
  | 'digits'
  | 'money'
  | 'phone'
  | 'day'
  | 'moment'
  | 'time'
  | 'days'
  | 'choice'
  | 'several'
  | 'switch'
  | 'answers'
  | 'stepper'
  | 'slider'
  | 'region'
  | 'place'
  | 'people'
  | 'pictures'
  | 'files'
  /** Worked out from the others; a text; a row that opens something of its own; a list of small records. */
  | 'computed'
  | 'note'
  | 'part'
  | 'rows'

export type Code = number | string
export interface Option {
  code: Code
  name: string
}
export type Values = Record<string, unknown>

export interface Field {
  key: string
  label: string
  kind: FieldKind
  /** The refusal of an empty one. */
  need?: string
  hint?: string
  max?: number
  unit?: string
  /** Of figures: they may lie below nought. */
  isSigned?: boolean
  /** Typed unseen. */
  masked?: boolean
  /** A number of letters and digits: blanks that are pasted with it take no room. */
  isOneWord?: boolean
  options?: Option[]
  /**
   * How it travels, where not as the form holds it: days as `utc` ms or `midnight` texts; moments as `ms`; figures
   * as `number`; choices by their `position` from 1 (`position0`: from 0) or as their `name`; several of them and
   * both days `joined` by commas; files as `annex`; people as `ids`, their `id` or `name`, or as `receivers`.
   */
  sent?:
    | 'utc'
    | 'midnight'
    | 'ms'
    | 'number'
    | 'position'
    | 'position0'
    | 'name'
    | 'joined'
    | 'annex'
    | 'ids'
    | 'id'
    | 'receivers'
  /** Of days: the two keys of the record. */
  keys?: [string, string]
  /** Left out of what is sent when empty. */
  spare?: boolean
  /** Shown only then; a hidden field keeps its value and is sent. */
  when?: (values: Values) => boolean
  /** Can't be changed here. */
  still?: boolean
  /** Keys that a change of this one empties. */
  clears?: string[]
  from?: string | ((values: Values) => string | undefined)
  until?: string | ((values: Values) => string | undefined)
  /** The field of the same form that begins what this one ends: there the wheels of an empty one begin. */
  near?: string
  /** Where else they do. */
  begins?: (values: Values) => string | undefined
  /** The moment of the same form that this one can't lie before. */
  after?: string
  /** Whose choice of people it is. */
  pick?: string
  /** Of rows: their fields, what each is called and how many there may be. */
  columns?: Field[]
  heading?: string
  most?: number
  /** What a further one begins with, or why there is none; and what the button says that adds it. */
  next?: (rows: Values[]) => Values | string
  adds?: string
  /** Of files: business code, allowed endings, and whether they may get another name. */
  bizCode?: number
  format?: string[]
  renames?: boolean
  /** Megabytes from which on one is refused. */
  heaviest?: number
  /** Of pictures: films in their place. */
  films?: boolean
  /** Of files: removing one deletes it at the office, too. */
  deletes?: boolean
  /** Rows go from the end, and finished ones stay as they are. */
  fromEnd?: boolean | 'unlocked'
  locks?: (row: Values) => boolean
  /** Begins a card of its own. */
  apart?: boolean
  /** What a `part` or `computed` field shows. */
  says?: (values: Values) => string
  /** What one should know who chooses: it stands below. */
  below?: (values: Values) => string
  /** It can't be as it stands: its value is red before anything is sent. */
  wrong?: (values: Values) => boolean
}

const counts = new Set<FieldKind>(['text', 'computed'])
/** Blanks, a typed "0", code 0 and a "no" are answers; the number 0 where a text or a duration belongs is none. */
export const isMissing = ({ kind }: Pick<Field, 'kind'>, value: unknown) =>
  value === undefined ||
  value === null ||
  value === '' ||
  (Array.isArray(value) && !value.length) ||
  (value === 0 && counts.has(kind))

/** Who fills it in is told so before they press the button. */
export const isNeeded = ({ kind, need, still }: Field) => !!need && !still && kind !== 'computed'

export const isShown = ({ when }: Field, values: Values) => !when || when(values)

export interface Refused {
  key: string
  /** Another field that is wrong with it. */
  with?: string
  text: string
}
/** Checks say in their order what is wrong; by default each needed field in the order of the screen. */
export type Check = string | ((values: Values) => Refused | undefined)

export const refusalOf = (
  fields: Field[],
  values: Values,
  checks: Check[] = fields.map(({ key }) => key),
): Refused | undefined => {
  for (const check of checks) {
    if (typeof check === 'function') {
      const refused = check(values)
      if (refused) return refused
      continue
    }
    const field = fields.find(({ key }) => key === check)
    if (!field || !isShown(field, values)) continue
    const value = values[field.key]
    if (isMissing(field, value)) {
      if (field.need) return { key: field.key, text: field.need }
      continue
    }
    if (field.kind === 'money' && !isAmount(value)) return { key: field.key, text: '请输入正确的金额' }
    const start = field.after && values[field.after]
    if (start && String(value) < String(start))
      return {
        key: field.key,
        with: field.after,
        text: `${field.label}不能早于${fields.find(({ key }) => key === field.after)!.label}`,
      }
    if (field.kind !== 'rows') continue
    for (const [at, row] of (value as Values[]).entries()) {
      const refused = refusalOf(field.columns!, row)
      if (!refused) continue
      const isEmpty = field.columns!.some(({ key, need }) => key === refused.key && need === refused.text)
      return { key: `${field.key}.${at}.${refused.key}`, text: (isEmpty && field.need) || refused.text }
    }
  }
}

export const isFigure = (kind: FieldKind) => kind === 'digits' || kind === 'money'

const optionOf = (options: Option[] | undefined, code: unknown) =>
  options?.find(option => String(option.code) === String(code))
const positionOf = (options: Option[] | undefined, code: unknown, first: number) =>
  (options ?? []).findIndex(option => option.code === code) + first

const utcDay = (day: string) => Date.parse(`${day}T00:00:00Z`)
const dayIn = (value: unknown) =>
  typeof value === 'number' || /^\d{9,}$/.test(String(value))
    ? new Date(Number(value)).toISOString().slice(0, 10)
    : dayOf(value as string)
const momentText = (value: unknown) => {
  const at = readShown(value as string)
  return isNaN(at.getTime()) ? '' : `${dayOf(at)} ${at.toTimeString().slice(0, 8)}`
}

type Person = Record<string, unknown>
const personId = (it: Person) => it.memberId ?? it.userId ?? it.objectId ?? it.id

/** What the form holds, as it travels. */
const wireOf = (field: Field, value: unknown): unknown => {
  const { kind, sent, options } = field
  if (kind === 'pictures' || kind === 'files') {
    const files = ((value as AttachmentRecord[] | undefined) ?? []).filter(file => file.id ?? file.attachmentId)
    return sent === 'annex'
      ? files.map(file => ({ annexId: file.id ?? file.attachmentId, annexName: file.name }))
      : files
  }
  if (kind === 'people') {
    const people = (value as Person[] | undefined) ?? []
    if (sent === 'ids') return people.map(personId)
    if (sent === 'id') return people[0] && personId(people[0])
    if (sent === 'name') return people[0]?.name
    return sent === 'receivers' ? people.map(it => ({ id: personId(it), organizationId: it.organizationId })) : people
  }
  if (kind === 'rows') return ((value as Values[] | undefined) ?? []).map(row => toWire(field.columns!, row))
  if (kind === 'switch') return value ? 1 : 0
  if (isMissing({ kind: 'lines' }, value)) return value
  if (kind === 'day')
    return sent === 'utc' ? utcDay(value as string) : sent === 'midnight' ? `${value} 00:00:00` : value
  if (kind === 'moment') return sent === 'ms' ? officeClock.momentOf(readMoment(value as string).getTime()) : value
  if (kind === 'days') return (value as string[]).join()
  if (sent === 'number') return Number(value)
  const one = (code: unknown) =>
    sent === 'position'
      ? positionOf(options, code, 1)
      : sent === 'position0'
        ? positionOf(options, code, 0)
        : sent === 'name'
          ? optionOf(options, code)?.name
          : code
  if (kind === 'choice') return one(value)
  if (kind === 'several') return sent === 'joined' ? (value as Code[]).join() : (value as Code[]).map(one)
  return value
}

/** What travelled, as the form holds it. */
const heldOf = (field: Field, value: unknown): unknown => {
  const { kind, sent, options } = field
  if (kind === 'pictures' || kind === 'files' || kind === 'people')
    return Array.isArray(value) ? value : value ? [value] : []
  if (kind === 'rows') return ((value as Values[] | undefined) ?? []).map(row => fromWire(field.columns!, row))
  if (kind === 'part') return value ?? ''
  if (kind === 'switch') return value === true || Number(value) === 1
  if (value === undefined || value === null || value === '') return kind === 'several' || kind === 'days' ? [] : ''
  if (kind === 'day') return dayIn(value)
  if (kind === 'moment') return momentText(value)
  if (kind === 'days') return Array.isArray(value) ? value : String(value).split(',').map(dayIn)
  const one = (given: unknown) =>
    sent === 'position' || sent === 'position0'
      ? (options?.[Number(given) - (sent === 'position' ? 1 : 0)]?.code ?? '')
      : ((sent === 'name' ? options?.find(({ name }) => name === given) : optionOf(options, given))?.code ?? given)
  if (kind === 'choice') return one(value)
  if (kind === 'several') return (Array.isArray(value) ? value : String(value).split(',')).map(one)
  return kind === 'stepper' || kind === 'slider'
    ? Number(value)
    : kind === 'answers' || typeof value === 'string'
      ? value
      : String(value)
}

export const fromWire = (fields: Field[], record: Values = {}): Values => {
  const values: Values = {}
  for (const field of fields) {
    const [first, last] = field.keys ?? []
    if (first && last) values[field.key] = record[first] ? [record[first], record[last]].map(dayIn) : []
    else values[field.key] = heldOf(field, record[field.key])
  }
  return values
}

/** The body of a request. Of a loaded record all that the form doesn't know goes back as it came. */
export function toWire(fields: Field[], values: Values, record: Values = {}): Values {
  const body = { ...record }
  for (const field of fields) {
    const { key, keys, kind, spare } = field
    if (kind === 'note' || kind === 'part') continue
    const value = values[key]
    if (keys) {
      const [first = '', last = ''] = (value as string[] | undefined) ?? []
      Object.assign(body, { [keys[0]]: first, [keys[1]]: last })
    } else if (spare && isMissing({ kind: 'lines' }, value)) delete body[key]
    else body[key] = wireOf(field, value)
  }
  return body
}

/** The value as a text for details and cards; "" when there is none. */
export const textOf = (field: Field, value: unknown, values: Values = {}): string => {
  const { kind, options, says, unit = '' } = field
  if (says) return says(values)
  if (value === undefined || value === null || value === '') return ''
  if (kind === 'choice') return optionOf(options, value)?.name ?? (options ? '' : String(value))
  if (kind === 'several') return (value as Code[]).map(code => optionOf(options, code)?.name ?? code).join('、')
  if (kind === 'days') return (value as string[]).join(' 至 ')
  if (kind === 'moment') return String(value).slice(0, 16)
  if (kind === 'people') return (value as Person[]).map(it => it.name ?? it.memberName ?? '').join('、')
  if (kind === 'switch') return value ? '是' : '否'
  if (Array.isArray(value)) return value.length ? String(value.length) : ''
  return kind === 'money' ? moneyText(value, unit) : `${String(value)}${unit}`
}
/** What rows come to that hold money, as it is typed; "" for nothing, and as long as one of them is no amount. */
export const sumOf = (columns: Field[], rows: Values[]) => {
  const column = columns.find(({ kind }) => kind === 'money')
  const amounts = column ? rows.map(row => row[column.key]) : []
  const centsOf = (amount: unknown) => (isAmount(amount) ? Math.round(Number(ungrouped(amount)) * 100) : NaN)
  const cents = amounts.reduce<number>((sum, amount) => sum + (amount ? centsOf(amount) : 0), 0)
  return cents ? (cents / 100).toFixed(2) : ''
}
/** The same where there are several to be added up. */
export const totalOf = (columns: Field[], rows: Values[]) => {
  const sum = rows.length > 1 && sumOf(columns, rows)
  return sum
    ? textOf(
        columns.find(({ kind }) => kind === 'money')!,
        sum,
      )
    : ''
}

const plain = (value: unknown): unknown => {
  if (value === null || value === undefined) return ''
  if (typeof value === 'number') return String(value)
  if (Array.isArray(value)) return value.map(plain)
  if (typeof value !== 'object') return value
  const { id, name, ...more } = value as Record<string, unknown>
  return 'url' in more || 'uuid' in more
    ? `${id} ${name}`
    : Object.fromEntries(
        Object.entries(value)
          .sort()
          .map(([key, part]) => [key, plain(part)]),
      )
}
/** Whether somebody would call them the same: 100 is "100", a file is its id and name. */
export const isSame = (one: unknown, other: unknown) => JSON.stringify(plain(one)) === JSON.stringify(plain(other))
