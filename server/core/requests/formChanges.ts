import { ZodObject, type ZodType } from 'zod'
import { isSame } from '~/model/rules/formFields'
import { mergeChanges } from '~/model/rules/mergeChanges'
import { codes, Refusal } from '../refusal'

type Fields = Record<string, unknown>

/**
 * What the form said when it was opened, read as what it says now. A field that was left out, or would be refused today,
 * is as good as unsaid, unless it was empty: a colleague may have filled it in since.
 */
const openedAs = (schema: ZodType, sent: Fields, opened: Fields) => {
  if (!(schema instanceof ZodObject)) return schema.safeParse({ ...sent, ...opened }).data as Fields | undefined
  const read: Fields = {}
  for (const [key, field] of Object.entries(schema.shape as Record<string, ZodType>)) {
    if (key in sent && !(key in opened)) continue
    const { success, data } = field.safeParse(opened[key])
    if (success) read[key] = data
    else if ([null, []].some(empty => isSame(opened[key], empty))) read[key] = opened[key]
  }
  return read
}

interface Form {
  schema: ZodType | undefined
  /** As it arrived, and as its schema has read it. */
  sent: object
  body: object
  /** What it said when it was opened; phones may not say so. */
  opened: object | undefined
  /** What the same press has changed before, when its answer was lost: that is no colleague's work. */
  made: object
}

/** What a form changes of a record as it stands now; `shown` is what it reads of that, where that is more than it sends. */
export const changesBy =
  ({ schema, sent, body, opened, made }: Form) =>
  (stands: object, shown?: () => object) => {
    const before = opened && schema ? openedAs(schema, sent as Fields, opened as Fields) : opened
    if (!before) return body
    // Phones of before leave out what is empty: what the same press has filled in then is emptied by now.
    const emptied = Object.fromEntries(Object.keys(made).map(key => [key, undefined]))
    const { changes, clashes } = mergeChanges(stands, { ...emptied, ...body }, { ...before, ...made })
    const fieldsOf = (record: object, names: object) =>
      Object.fromEntries(Object.keys(names).map(key => [key, (record as Fields)[key]]))
    if (clashes.length)
      throw new Refusal('内容已被他人修改，请核对后提交', codes.changed, {
        clashes,
        now: shown?.() ?? fieldsOf(stands, body),
      })
    Object.assign(made, fieldsOf(body, changes))
    return changes
  }
