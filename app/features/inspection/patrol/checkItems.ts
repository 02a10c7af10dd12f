import { inspectionApi } from '~/model/api'
import type { CheckItem, TaskPoint } from '~/model/records/inspection'
import type { Field, Values } from '~/model/rules/formFields'
import type { Id } from '~/model/api/service'
import type { FormOf } from '~/app/common/form/useForm'
import { toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { keptPoint } from './offlineTasks'

const key = 'checkCategory'
const itemsOf = (values: Values) => (values[key] || []) as CheckItem[]
const need = '检查项不能为空'
export const itemsField: Field = { key, label: '检查项', kind: 'part', need, when: values => !!itemsOf(values).length }
const isOpen = ({ value }: CheckItem) => value === undefined || value === ''

/** Each item needs its answer. */
export const answered = (values: Values) => (itemsOf(values).some(isOpen) ? { key, text: need } : undefined)

/** What is to be looked at there: as the phone knows it, until the office says it. */
export const useItems = (form: FormOf, { code = '', checkItems }: TaskPoint, taskId: Id) => {
  const take = (items: CheckItem[]) => {
    form.stood({ [key]: items.map(item => ({ ...item, value: '' })) })
    const before = itemsOf(form.values)
    // Two may have one name.
    const answerOf = ({ name }: CheckItem, at: number) =>
      (before[at]?.name === name ? before[at] : before.find(item => item.name === name))?.value ?? ''
    form.values[key] = items.map((item, at) => ({ ...item, value: answerOf(item, at) }))
  }
  const known = checkItems ?? keptPoint(taskId, code)?.checkItems
  let isKnown = !!known
  if (known) take(known)
  const load = async () => {
    const reply = await inspectionApi.getPointsCheckItems({ pointCode: code }).catch(reportFault)
    if (reply?.code === 0) {
      take(reply.data)
      isKnown = true
    }
    if (!isKnown) toast('检查项获取失败')
    return isKnown
  }
  void load()
  return {
    /** Without them nothing can be sent: they are asked for again. */
    ready: () => isKnown || load(),
  }
}
