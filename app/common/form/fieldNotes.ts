import { computed, nextTick, type Ref, ref, shallowRef } from 'vue'
import {
  type Check,
  type Field,
  isMissing,
  isSame,
  type Refused,
  refusalOf,
  textOf,
  type Values,
} from '~/model/rules/formFields'
import { toast } from '~/app/frame/dialogs'
import type { Page } from '~/app/frame/pages'

const saidOf = (field: Field, values: Values) => {
  const text = textOf(field, values[field.key], values)
  return text && field.kind !== 'rows' && field.kind !== 'files' && field.kind !== 'pictures'
    ? `为“${text.length > 30 ? `${text.slice(0, 30)}…` : text}”`
    : ''
}
const unsent = (field: Field, opened: Values) => {
  const stands = isMissing({ kind: 'lines' }, opened[field.key]) ? '为空' : saidOf(field, opened)
  return `尚未提交${stands && `，已保存的内容${stands}`}`
}

interface Form {
  page: Page
  fields: Ref<Field[]>
  values: Values
  opened(): Values
  /** Once refused, every empty field says so, not the first alone. */
  hints: boolean
}

/** What is said beside the fields of a form: what is wrong with them, and what stands at the office in place of what they show. */
export const createFieldNotes = ({ page, fields, values, opened, hints }: Form) => {
  const refused = ref<Refused>()
  const isHinting = ref(false)
  /** By the name of the field. */
  const standing = ref<Record<string, string>>({})
  /** A change begun earlier and never sent is no fact: what stands is said beside it, until it is dropped or sent. */
  const begun = shallowRef<Values>()

  const showRefused = () =>
    void nextTick(() =>
      document
        .querySelector(`[data-page="${page.id}"] .refused`)
        ?.scrollIntoView({ block: 'center', behavior: 'smooth' }),
    )
  /** Says what is wrong, at the field too. */
  const refuse = (refusal: Refused) => {
    refused.value = refusal
    toast(refusal.text)
    showRefused()
  }

  return {
    refused,
    isTakenUp: computed(() => !!begun.value),

    takeUp(changes: Values) {
      const marked = fields.value.filter(({ key }) => key in changes)
      standing.value = Object.fromEntries(marked.map(field => [field.key, unsent(field, opened())]))
      begun.value = marked.length ? changes : undefined
    },
    /** Nothing of it is left. */
    drop() {
      standing.value = {}
      begun.value = undefined
    },
    /** Others have changed these. */
    changed(those: Field[]) {
      standing.value = Object.fromEntries(those.map(field => [field.key, `已被他人修改${saidOf(field, opened())}`]))
      refused.value = undefined
      showRefused()
    },
    /** Somebody enters something. */
    entered(key: string, value: unknown, clears: string[]) {
      // Controls also tell what they begin with.
      if (standing.value[key] && !isSame(value, values[key])) delete standing.value[key]
      const { key: wrong = '', with: other } = refused.value ?? {}
      if ([key, ...clears].some(name => wrong.split('.')[0] === name || other === name)) refused.value = undefined
    },

    refuse,
    check(checks?: Check[]): boolean {
      const refusal = refusalOf(fields.value, values, checks)
      isHinting.value = hints && !!refusal
      if (refusal) refuse(refusal)
      return !refusal
    },
    /** It has become a form of another kind: nothing is wrong yet. */
    forgive() {
      refused.value = undefined
      isHinting.value = false
    },

    /** What is said at a field. */
    at(name: string) {
      const { key, with: other, text } = refused.value ?? {}
      if (name === key || name === other) return text
      if (standing.value[name]) return standing.value[name]
      const field = isHinting.value && fields.value.find(({ key }) => key === name)
      return field && isMissing(field, values[name]) ? field.need : undefined
    },
    /** The same within a list of small records: they are known by their ids. */
    inRow(list: string, at: number, row: Values, column: Field) {
      const { key } = column
      if (refused.value?.key === `${list}.${at}.${key}`) return refused.value.text
      const [now, then] = [begun.value, opened()].map(values =>
        (values?.[list] as Values[] | undefined)?.find(({ id }) => id && isSame(id, row.id)),
      )
      return now && then && isSame(row[key], now[key]) && !isSame(now[key], then[key])
        ? unsent(column, then)
        : undefined
    },
  }
}
