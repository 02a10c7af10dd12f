import type { AttachmentRecord } from '~/model/records/files'
import { type Field, type FieldKind, fromWire, isMissing, type Option, toWire, type Values } from './formFields'

/** Forms that the office describes: numbered kinds of fields, as applications, work reports and forms of the party have them. */

/** A field of an application's or a report's template. */
export interface TemplateField {
  code: string
  name: string
  type: number
  description?: string
  /** Texts in order; a choice travels by its position. */
  options?: string[]
}
export interface Param {
  code: string
  value: string
  name: string
  /** Of the person or department that was chosen: names may be there twice. */
  id?: number
}

const kinds: Record<number, FieldKind> = {
  1: 'text',
  2: 'lines',
  3: 'digits',
  4: 'money',
  5: 'day',
  6: 'moment',
  7: 'computed',
  8: 'choice',
  9: 'several',
  12: 'place',
  13: 'pictures',
  14: 'note',
  15: 'phone',
  16: 'choice',
  17: 'files',
  18: 'part',
  19: 'part',
}
/** People and departments that a choice means instead of a list, with the pick that answers it; fields of one pick share it. */
const picksOf: Record<string, string> = {
  directSuperior: 'selectPeople',
  oldDirectSuperior: 'selectPeople',
  applicant: 'selectPeople',
  department: 'selectSection',
  oldDepartment: 'selectSection',
  recruitmentDepartment: 'selectSection',
  newDirectSuperior: 'nowSelectPeople',
  newDepartment: 'nowSelectSection',
}
const hints: Record<number, string> = { 1: '请填写', 2: '请填写', 3: '请填写', 4: '请填写', 15: '请输入手机号' }
const optional = new Set([7, 10, 11, 13, 14, 16, 17, 18])

/** Positions count from 1, those of type 16 from 0; `codes` names other ones. */
const optionsOf = ({ type, options }: TemplateField, codes?: string[]): Option[] | undefined =>
  options?.map((name, at) => ({ code: codes?.[at] ?? String(at + (type === 16 ? 0 : 1)), name }))

export const fieldOf = (field: TemplateField, more: Partial<Field> & { codes?: string[] } = {}): Field => {
  const { codes, ...own } = more
  const { code, name, type } = field
  const pick = type === 16 || type === 8 ? picksOf[code] : undefined
  return {
    key: code,
    label: name,
    kind: pick ? 'people' : (kinds[type] ?? 'note'),
    hint: hints[type] ?? '请选择',
    need: optional.has(type) ? undefined : `${name}不能为空`,
    options: pick ? undefined : optionsOf(field, codes),
    ...(code === 'endDate' ? { near: 'startDate' } : {}),
    ...(pick
      ? { pick, sent: 'name' }
      : type === 5
        ? { sent: 'utc' }
        : type === 6
          ? { sent: 'ms' }
          : type === 9
            ? { sent: 'joined' }
            : {}),
    ...(type === 4 && !name.includes('元')
      ? { unit: '元' }
      : type === 7
        ? { unit: '小时' }
        : type === 15
          ? { max: 11 }
          : {}),
    ...(type === 13 || type === 17 ? { sent: 'annex', bizCode: 2 } : {}),
    ...own,
  }
}

const isParam = ({ kind }: Field) => kind !== 'pictures' && kind !== 'files' && kind !== 'note' && kind !== 'rows'

/** One entry for each field that has a value of its own, in order, every value as text. */
export const paramsOf = (fields: Field[], values: Values): Param[] => {
  const body = toWire(fields, values)
  return fields.filter(isParam).map(({ key, label, kind }) => {
    const id = kind === 'people' && Number((values[key] as { id?: unknown }[] | undefined)?.[0]?.id)
    return {
      code: key,
      value: String((key in body ? body[key] : values[key]) ?? ''),
      name: label,
      ...(id ? { id } : {}),
    }
  })
}

/** What the params of a stored record say, by the fields of the same codes. */
export const valuesOf = (fields: Field[], params: Param[]): Values => {
  const sent = new Map(params.map(({ code, value }) => [code, value]))
  const chosen = new Map(params.map(({ code, id }) => [code, id]))
  return fromWire(
    fields.filter(isParam),
    Object.fromEntries(
      fields.map(field => [
        field.key,
        field.kind === 'people' && sent.get(field.key)
          ? [{ name: sent.get(field.key), id: chosen.get(field.key) }]
          : sent.get(field.key),
      ]),
    ),
  )
}

/** Uploads of all fields in their order; pictures go without a name. */
export const annexesOf = (fields: Field[], values: Values) =>
  fields.flatMap(field => {
    if (field.kind !== 'pictures' && field.kind !== 'files') return []
    const files = toWire([field], values)[field.key] as { annexId: number; annexName: string }[]
    return field.kind === 'pictures' ? files.map(file => ({ ...file, annexName: '' })) : files
  })

/** A question of a form that somebody designed; the answer travels inside. */
export interface FormQuestion {
  type: number
  code: number
  title: string
  value: unknown
  isRequired: boolean
  checkTitle?: boolean
  popupList?: { uid: string; value: string }[]
}

export const unfinished = '请检查数据是否填写完成'

export const questionField = ({ type, title, isRequired, popupList }: FormQuestion, at: number): Field => ({
  key: String(at),
  label: title,
  kind: kinds[type] ?? 'text',
  need: isRequired ? unfinished : undefined,
  hint: '待填写人完成',
  options: popupList?.map(({ uid, value }) => ({ code: uid, name: value })),
  ...(type === 13
    ? { bizCode: 10301 }
    : type === 17
      ? { bizCode: 2, format: ['doc', 'xls', 'ppt', 'pdf', 'docx', 'xlsx', 'pptx'] }
      : {}),
})

/** The questions with their answers: whole options, by their `uid`. */
export const answered = (questions: FormQuestion[], values: Values): FormQuestion[] =>
  questions.map((question, at) => {
    const value = values[at]
    const option = (uid: unknown) => question.popupList?.find(it => it.uid === uid)
    if (isMissing({ kind: 'lines' }, value)) return { ...question, value: question.type === 9 ? [] : '' }
    if (question.type === 8) return { ...question, value: option(value) ?? '' }
    if (question.type === 9) return { ...question, value: (value as string[]).flatMap(uid => option(uid) ?? []) }
    if (question.type === 13)
      return { ...question, value: (value as AttachmentRecord[]).map(({ url, id, uuid }) => ({ url, id, uuid })) }
    return { ...question, value }
  })

export const answersOf = (questions: FormQuestion[]): Values =>
  Object.fromEntries(
    questions.map(({ type, value }, at) => {
      const uid = (option: unknown) => (option as { uid?: string } | undefined)?.uid
      return [
        at,
        type === 8
          ? (uid(value) ?? '')
          : type === 9
            ? ((value as unknown[]) || []).map(uid)
            : type === 13 || type === 17
              ? value || []
              : value,
      ]
    }),
  )
