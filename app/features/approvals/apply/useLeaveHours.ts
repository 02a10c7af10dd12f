import { type Ref, shallowRef, watch } from 'vue'
import type { OwnRule } from '~/model/records/attendance'
import { leave } from '~/model/rules/applicationTypes'
import { plainHours } from '~/model/rules/attendance/leaveHours'
import { readMoment } from '~/model/rules/dates'
import type { Field, Refused } from '~/model/rules/formFields'
import type { FormOf } from '~/app/common/form/useForm'
import { useSubmit } from '~/app/common/useSubmit'
import { toast } from '~/app/frame/dialogs'
import { commuteRule, leaveHours, workHours } from './ownWorkHours'
import { reportFault } from '~/app/frame/appFaults'

/** Keeps the hours of a form's period; without a rule for their work nobody can ask for leave. */
export const useHours = ({ values, refused, set }: FormOf, type: number, duration: Ref<Field | undefined>) => {
  const { leave: leavePage } = useSubmit()
  const rule = shallowRef<OwnRule>()
  const findRule = async () => {
    rule.value ??= await commuteRule()
    if (rule.value) return rule.value
    toast('请联系管理员设置打卡规则!')
    void leavePage(1000)
  }

  const period = () =>
    [values.startDate, values.endDate].map(moment => (moment ? readMoment(moment as string).getTime() : NaN))
  const inOrder = (): Refused | undefined => {
    const [from, to] = period()
    return (duration.value ? from >= to : from > to)
      ? { key: 'endDate', with: 'startDate', text: '开始时间必须小于结束时间' }
      : undefined
  }

  let latestCount = 0
  const count = async () => {
    const thisCount = ++latestCount
    const field = duration.value
    if (!field) return
    values[field.key] = ''
    const [from, to] = period()
    if (!(from <= to)) return
    if (type !== leave) return set(field, plainHours(from, to))
    const found = await findRule()
    const hours = found && (await leaveHours(from, to, found))
    // A later change has overtaken this one.
    if (thisCount === latestCount && hours !== undefined) set(field, hours.toFixed(1))
  }
  // The request wrapper tells of a lost network.
  const tryTo = (work: () => Promise<unknown>) => work().then(() => {}, reportFault)

  if (type === leave) void tryTo(findRule)
  watch(
    () => [values.startDate, values.endDate, duration.value?.key],
    () => {
      refused.value = inOrder() ?? refused.value
      void tryTo(count)
    },
    { immediate: true },
  )
  return { inOrder, count: () => tryTo(count), work: () => rule.value && workHours(rule.value) }
}
