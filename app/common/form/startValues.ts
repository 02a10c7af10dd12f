import { type Field, fromWire, isSame, type Values } from '~/model/rules/formFields'
import { mergeChanges } from '~/model/rules/mergeChanges'
import { lineOf, type PickName } from '~/app/common/people/pickerPages'
import { mergeRows, type Row } from './mergeRows'

/** All that stood in a form that a reload has broken off. */
export interface Open {
  values: Values
  /** What they were when it was opened. */
  then?: Values
  isTouched: boolean
  /** Of the record that is changed. */
  revision?: number
}
/** What was changed in a form, and never sent, when its page was closed. */
export interface Left {
  typed: Values
  then: Values
  /** `then` has come after the form had opened. */
  isLate?: boolean
  once?: string
  /** The office has refused it: nothing of it was given up. */
  isRefused?: boolean
}

/** What a record says in a form: a list of small records has one to fill in, and a number to step from counts untouched, unless it may stay open. */
export const startOf = (fields: Field[], record: Values = {}) => {
  const values = fromWire(fields, record)
  for (const { key, kind, columns = [], still, spare } of fields) {
    if (kind === 'stepper' && !spare) values[key] = Number(values[key]) || 1
    if (kind === 'rows' && !still && !(values[key] as unknown[]).length) values[key] = [startOf(columns)]
  }
  return values
}

/** People whom a form leaves for the next one lie elsewhere. */
export const isShared = (fields: Field[], key: string) =>
  fields.some(field => field.key === key && field.kind === 'people' && lineOf(field.pick as PickName).stays)

export const changesOf = (values: Values, opened: Values, isLeft: (key: string) => boolean): Values =>
  Object.fromEntries(Object.entries(values).filter(([key, value]) => !isSame(value, opened[key]) && !isLeft(key)))

/** What was typed earlier and still counts: where somebody else has changed a field since, it stands as it is now; what was added to a list of files or people joins theirs. */
export const stillTyped = (fields: Field[], left: Left | undefined, now: Values): Values => {
  if (left?.isRefused) return mergeChanges(now, left.typed, left.then).changes
  const isList = (key: string) =>
    fields.some(field => field.key === key && (field.kind === 'rows' || field.kind === 'part')) &&
    Array.isArray(now[key])
  return Object.fromEntries(
    Object.entries(left?.typed ?? {}).flatMap(([key, value]) => {
      if (isList(key)) return [[key, mergeRows(value as Row[], (left?.then[key] ?? []) as Row[], now[key] as Row[])]]
      if (isSame(left?.then[key], now[key])) return [[key, value]]
      const { changes, clashes } = mergeChanges({ [key]: now[key] }, { [key]: value }, { [key]: left?.then[key] })
      return clashes.length ? [] : Object.entries(changes)
    }),
  )
}

interface Beginning {
  fields: Field[]
  record: Values
  /** From before a reload of this page (`here`), or from a page like it that was closed (`before`). */
  draft?: { here?: Open; before?: Left }
  /** What has been saved since the record was read. */
  saved?: () => Values | undefined
}

/** What a form shows, and what was opened: the values from which its changes count. */
export const begin = ({ fields, record, draft: { here, before } = {}, saved }: Beginning) => {
  const start = () => ({ ...startOf(fields, record), ...saved?.() })
  /** Written over a record that has been changed during the reload: it goes on as if its page had been closed. */
  const old =
    here?.then && here.revision !== record.revision
      ? { typed: changesOf(here.values, here.then, key => isShared(fields, key)), then: here.then }
      : undefined
  const restored = old ? undefined : here
  const left: Left | undefined = old ?? (restored ? undefined : before)
  // What others change during a reload isn't what somebody typed here.
  const opened: Values = { ...start(), ...restored?.then }
  // Made anew: lists that are typed into must not be those of `opened`.
  const shown: Values = { ...start(), ...stillTyped(fields, left, opened), ...restored?.values }
  return { shown, opened, restored, left }
}
