/*
 * Adds, changes, copies and removes questions and their options, leaving the list it is given as
 * it was. A question is addressed by its place, so a place must be taken from the same list that
 * is passed in. `marked` and `designChecks` both look for empty titles: one flags the questions,
 * the other refuses the form.
 */
import type { Check } from './formFields'
import { fieldTypes, type FormQuestion } from './templateFields'

/** Designing a form: functions over the list of its questions, each giving a new list. */

interface Kind {
  /**
   * One of `fieldTypes`; `added` writes it into the question as `type` and as `code`.
   */
  type: number
  label: string
  /** Among the app's pictures. */
  picture: string
}
export const kinds: Kind[] = [
  { type: fieldTypes.text, label: '文本', picture: 'text' },
  { type: fieldTypes.choice, label: '单选', picture: 'dan' },
  { type: fieldTypes.several, label: '多选', picture: 'duo' },
  { type: fieldTypes.pictures, label: '图片', picture: 'image' },
  { type: fieldTypes.files, label: '文件', picture: 'file' },
]
/**
 * Decides which new questions start with two options.
 */
export const isChoice = (type: number) => type === fieldTypes.choice || type === fieldTypes.several

/** 01 to 09, then 10. */
export const numberOf = (at: number) => String(at + 1).padStart(2, '0')

/** A random UUID; `crypto.randomUUID` is there on https pages only. */
const newUid = () => {
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  // Puts the version, 4, into the upper half of the byte and keeps the lower: 0xab becomes 0x4b.
  bytes[6] = (bytes[6] & 15) | 64
  // Sets the two top bits to 10, the variant: 0xff becomes 0xbf.
  bytes[8] = (bytes[8] & 63) | 128
  const text = Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('')
  // Four groups are matched; the last 12 digits stay as they are behind the final hyphen.
  return text.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}
const newOption = (number: number) => ({ uid: newUid(), value: `选项${number}` })

export const added = (questions: FormQuestion[], type: number): FormQuestion[] => [
  ...questions,
  {
    type,
    code: type,
    title: '',
    value: type === fieldTypes.several ? [] : '',
    isRequired: false,
    checkTitle: false,
    ...(isChoice(type) ? { popupList: [newOption(1), newOption(2)] } : {}),
  },
]
/**
 * `with` throws a RangeError for a place outside the list.
 */
export const changed = (questions: FormQuestion[], at: number, changes: Partial<FormQuestion>) =>
  questions.with(at, { ...questions[at], ...changes })
/** The copy stands before its source. */
export const copied = (questions: FormQuestion[], at: number) => questions.toSpliced(at, 0, { ...questions[at] })
export const removed = (questions: FormQuestion[], at: number) => questions.toSpliced(at, 1)

export const optionAdded = ({ popupList = [] }: FormQuestion) => [...popupList, newOption(popupList.length + 1)]
/**
 * The last option stays: the same list comes back then, not a copy.
 */
export const optionRemoved = ({ popupList = [] }: FormQuestion, at: number) =>
  popupList.length > 1 ? popupList.toSpliced(at, 1) : popupList

/** Whoever tries to save sees each question that lacks its title. */
export const marked = (questions: FormQuestion[]) =>
  questions.map(question => (question.title ? question : { ...question, checkTitle: true }))

/**
 * The list needs a check of its own for being empty, because `every` is true of no questions at
 * all.
 */
export const designChecks: Check[] = [
  'name',
  ({ questions }) => ((questions as FormQuestion[]).length ? undefined : { key: 'questions', text: '请选择表单问题' }),
  ({ questions }) =>
    (questions as FormQuestion[]).every(({ title }) => title) ? undefined : { key: 'questions', text: '表单格式错误' },
]
