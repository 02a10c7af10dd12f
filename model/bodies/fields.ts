/*
 * Builds the zod schema of a form from the same field descriptions that draw it. `schemaOf`
 * collects one schema for each key from `valueOf`, which in turn calls `schemaOf` for the columns
 * of a table, so rows follow the same rules as forms. Shapes and options are checked field by
 * field; whether a mandatory field was filled in is checked afterwards, on the parsed values.
 */
import { z } from 'zod'
import * as wire from '../records/wire'
import { type Field, isMissing, type Values } from '../rules/formFields'

/**
 * The values that a form may send for its options, as strings. For a second option with code 7 and
 * name A, `position` gives '2', `position0` '1', `name` 'A', and otherwise '7'.
 */
const codesOf = ({ options = [], sent }: Field) =>
  options.map(({ code, name }, at) =>
    String(sent === 'position' ? at + 1 : sent === 'position0' ? at : sent === 'name' ? name : code),
  )

const among = (field: Field) => {
  const codes = new Set(codesOf(field))
  // Compared as strings, so 2 and '2' are the same code. A field without options takes whatever
  // comes.
  const isKnown = (value: unknown) => !field.options || codes.has(String(value))
  // Digits become a number, '12' to 12, except where names are sent: an option named '2024' must
  // stay text.
  const toCode = (value: unknown) =>
    (/^\d+$/.test(String(value)) && field.sent !== 'name' ? Number(value) : value) as string | number
  return { isKnown, toCode }
}

const valueOf = (field: Field): z.ZodType => {
  const { kind, max, columns = [], most = 100 } = field
  switch (kind) {
    case 'money':
      return wire.money
    case 'digits':
      return field.sent === 'number' ? wire.figure() : wire.text(max ?? 20)
    case 'stepper':
    case 'slider':
      return wire.figure(0)
    case 'phone':
      return wire.text(20)
    case 'day':
      return wire.day
    case 'moment':
      return wire.moment
    case 'switch':
      return wire.flag.optional()
    case 'choice': {
      const { isKnown, toCode } = among(field)
      // A missing value passes and becomes undefined, so that `schemaOf` can answer with the
      // field's own message instead of an unknown option.
      return z
        .union([z.string(), z.number(), z.null()])
        .optional()
        .refine(value => isMissing({ kind }, value) || isKnown(value))
        .transform(value => (isMissing({ kind }, value) ? undefined : toCode(value)))
    }
    case 'several': {
      const { isKnown, toCode } = among(field)
      // Takes a list, a single code or codes joined by commas. Duplicates go last, after `toCode`,
      // since '2' and 2 are equal only then: '1,2,2' becomes [1, 2].
      return z
        .union([z.string(), z.number(), wire.many(z.union([z.string(), z.number()]), 200), z.null()])
        .optional()
        .transform(value => (Array.isArray(value) ? value : isMissing({ kind }, value) ? [] : String(value).split(',')))
        .refine(codes => codes.every(isKnown))
        .transform(codes => [...new Set(codes.map(toCode))])
    }
    case 'people':
      return field.sent === 'id' ? wire.maybeId : field.sent === 'name' ? wire.text(100) : wire.people
    case 'pictures':
    case 'files':
      return wire.files
    case 'rows':
      return wire.json(
        wire
          .many(schemaOf(columns), most)
          .nullish()
          .transform(rows => rows ?? []),
      )
    case 'answers':
      return wire.json(wire.many(z.unknown(), 200).nullish())
    default:
      return wire.text(max ?? 5000)
  }
}

/** The check of what a form sends, by the description that draws it. Hidden fields aren't demanded, but travel. */
export const schemaOf = (fields: Field[]): z.ZodType<Values, Values> => {
  const shape: Record<string, z.ZodType> = {}
  for (const field of fields) {
    // These kinds get no key in the shape, so zod drops what is sent for them and the check below
    // skips them.
    if (['note', 'part', 'computed'].includes(field.kind)) continue
    if (field.keys) for (const key of field.keys) shape[key] = wire.day
    else shape[field.key] = valueOf(field)
  }
  return z.object(shape).superRefine((values, context) => {
    for (const field of fields) {
      const { key, keys, need, kind, when } = field
      if (!need || (when && !when(values)) || !(keys ?? [key]).some(name => name in shape)) continue
      // One missing key of several is enough, and gives a single issue under the field's own
      // `key`.
      if ((keys ?? [key]).some(name => isMissing({ kind }, values[name])))
        context.addIssue({ code: 'custom', message: need, path: [key] })
    }
  })
}
