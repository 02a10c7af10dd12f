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

/** `type` of a field; the office's own templates use these. */
export const fieldTypes = {
  text: 1,
  lines: 2,
  figure: 3,
  money: 4,
  day: 5,
  moment: 6,
  hours: 7,
  choice: 8,
  several: 9,
  place: 12,
  pictures: 13,
  note: 14,
  phone: 15,
  choiceFromZero: 16,
  files: 17,
  room: 18,
  roomTime: 19,
} as const

const kinds: Record<number, FieldKind> = {
  [fieldTypes.text]: 'text',
  [fieldTypes.lines]: 'lines',
  [fieldTypes.figure]: 'digits',
  [fieldTypes.money]: 'money',
  [fieldTypes.day]: 'day',
  [fieldTypes.moment]: 'moment',
  [fieldTypes.hours]: 'computed',
  [fieldTypes.choice]: 'choice',
  [fieldTypes.several]: 'several',
  [fieldTypes.place]: 'place',
  [fieldTypes.pictures]: 'pictures',
  [fieldTypes.note]: 'note',
  [fieldTypes.phone]: 'phone',
  [fieldTypes.choiceFromZero]: 'choice',
  [fieldTypes.files]: 'files',
  [fieldTypes.room]: 'part',
  [fieldTypes.roomTime]: 'part',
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
const hints: Record<number, string> = {
  [fieldTypes.text]: '请填写',
  [fieldTypes.lines]: '请填写',
  [fieldTypes.figure]: '请填写',
  [fieldTypes.money]: '请填写',
  [fieldTypes.phone]: '请输入手机号',
}
const optional = new Set<number>([
  fieldTypes.hours,
  10,
  11,
  fieldTypes.pictures,
  fieldTypes.note,
  fieldTypes.choiceFromZero,
  fieldTypes.files,
  fieldTypes.room,
])

/** Positions count from 1, those of `choiceFromZero` from 0; `codes` names other ones. */
const optionsOf = ({ type, options }: TemplateField, codes?: string[]): Option[] | undefined =>
  options?.map((name, at) => ({ code: codes?.[at] ?? String(at + (type === fieldTypes.choiceFromZero ? 0 : 1)), name }))

export const fieldOf = (field: TemplateField, more: Partial<Field> & { codes?: string[] } = {}): Field => {
  const { codes, ...own } = more
  const { code, name, type } = field
  const pick = type === fieldTypes.choiceFromZero || type === fieldTypes.choice ? picksOf[code] : undefined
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
      : type === fieldTypes.day
        ? { sent: 'utc' }
        : type === fieldTypes.moment
          ? { sent: 'ms' }
          : type === fieldTypes.several
            ? { sent: 'joined' }
            : {}),
    ...(type === fieldTypes.money && !name.includes('元')
      ? { unit: '元' }
      : type === fieldTypes.hours
        ? { unit: '小时' }
        : type === fieldTypes.phone
          ? { max: 11 }
          : {}),
    ...(type === fieldTypes.pictures || type === fieldTypes.files ? { sent: 'annex', bizCode: 2 } : {}),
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
  ...(type === fieldTypes.pictures
    ? { bizCode: 10301 }
    : type === fieldTypes.files
      ? { bizCode: 2, format: ['doc', 'xls', 'ppt', 'pdf', 'docx', 'xlsx', 'pptx'] }
      : {}),
})

/** The questions with their answers: whole options, by their `uid`. */
export const answered = (questions: FormQuestion[], values: Values): FormQuestion[] =>
  questions.map((question, at) => {
    const value = values[at]
    const option = (uid: unknown) => question.popupList?.find(it => it.uid === uid)
    if (isMissing({ kind: 'lines' }, value))
      return { ...question, value: question.type === fieldTypes.several ? [] : '' }
    if (question.type === fieldTypes.choice) return { ...question, value: option(value) ?? '' }
    if (question.type === fieldTypes.several)
      return { ...question, value: (value as string[]).flatMap(uid => option(uid) ?? []) }
    if (question.type === fieldTypes.pictures)
      return { ...question, value: (value as AttachmentRecord[]).map(({ url, id, uuid }) => ({ url, id, uuid })) }
    return { ...question, value }
  })

export const answersOf = (questions: FormQuestion[]): Values =>
  Object.fromEntries(
    questions.map(({ type, value }, at) => {
      const uid = (option: unknown) => (option as { uid?: string } | undefined)?.uid
      return [
        at,
        type === fieldTypes.choice
          ? (uid(value) ?? '')
          : type === fieldTypes.several
            ? ((value as unknown[]) || []).map(uid)
            : type === fieldTypes.pictures || type === fieldTypes.files
              ? value || []
              : value,
      ]
    }),
  )
