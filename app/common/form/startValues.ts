import { type Field, fromWire, isSame, type Values } from '~/model/rules/formFields'
import { mergeChanges } from '~/model/rules/mergeChanges'
import { lineOf, type PickName } from '~/app/common/people/pickerPages'
import { mergeRows, type Row } from './mergeRows'

/** What somebody has typed, and what had stood there: the same in the tab and on the phone. */
export interface Typed {
  typed: Values
  then: Values
  /** By hand: what a page has proposed alone waits for nobody. */
  isTouched?: boolean
  /** The name of a press that got no answer: the office may have done it, and must not do it again. */
  once?: string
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

export const changesOf = (values: Values, opened: Values): Values =>
  Object.fromEntries(Object.entries(values).filter(([key, value]) => !isSame(value, opened[key])))

/** Earlier versions had all values in the tab, and beside what was typed all that had stood there. */
export const asTyped = ({ values, then = {}, ...left }: Partial<Typed> & { values?: Values }): Typed => {
  const typed = values ? changesOf(values, then) : (left.typed ?? {})
  return { ...left, typed, then: Object.fromEntries(Object.entries(then).filter(([key]) => key in typed)) }
}

interface Left extends Pick<Typed, 'typed' | 'then'> {
  /** Of it, what was typed on a page that is closed, beside what the office had; nothing once it has stood beside what it has by now. */
  earlier?: Values
}

/** What was typed beside what others have changed since. Nobody has written the row that an empty list has to fill in. */
export const mergeTyped = (fields: Field[], now: Values, typed: Values, then: Values) => {
  const written = (values: Values) => {
    const lists = fields.filter(({ key, kind }) => kind === 'rows' && Array.isArray(values[key]))
    const rows = lists.map(({ key, columns = [] }) => {
      const blank = startOf(columns)
      return [key, (values[key] as Row[]).filter(row => !isSame(row, blank))]
    })
    return { ...values, ...Object.fromEntries(rows) }
  }
  return mergeChanges(written(now), typed, written(then))
}

/** What was typed and still counts: on this page all of it, on an earlier one what nobody else has changed since; what was added to a list of files or people joins theirs. */
const stillTyped = (fields: Field[], { typed, then, earlier = {} }: Left, now: Values): Values => {
  const isList = (key: string) =>
    fields.some(field => field.key === key && (field.kind === 'rows' || field.kind === 'part')) &&
    Array.isArray(now[key])
  const { changes, clashes } = mergeTyped(fields, now, typed, then)
  const givesWay = (key: string) => key in earlier && isSame(typed[key], earlier[key])
  for (const key of Object.keys(typed).filter(givesWay))
    if (isList(key)) changes[key] = mergeRows(typed[key] as Row[], (then[key] ?? []) as Row[], now[key] as Row[])
    else if (clashes.includes(key)) delete changes[key]
  return changes
}

/** What was typed, over what stands there as it has come by now: from `opened` its changes count. */
export const merge = (fields: Field[], { typed, then, earlier }: Left, stands: () => Values) => {
  const opened: Values = { ...then, ...stands() }
  // Made anew: lists that are typed into must not be those of `opened`.
  const come = stands()
  const known = Object.fromEntries(Object.entries(typed).filter(([key]) => key in come))
  return { opened, shown: { ...typed, ...come, ...stillTyped(fields, { typed: known, then, earlier }, opened) } }
}
