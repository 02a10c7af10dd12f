import { type Ref, ref, shallowReactive, shallowRef, watch } from 'vue'
import type { OwnRule } from '~/model/records/attendance'
import { leave, trip } from '~/model/rules/applicationTypes'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { plainHours } from '~/model/rules/attendance/leaveHours'
import { readMoment } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import type { Field, Refused } from '~/model/rules/formFields'
import type { FormOf } from '~/app/common/form/useForm'
import { ask } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { countedAs } from '../applicationStates'
import { commuteRule, type Hours, isPlanned, leaveHours, workHours, workHoursOn } from './ownWorkHours'

/** Keeps the hours of a form's period, and proposes those of the day for which it is. */
export const useHours = ({ values, refused, set }: FormOf, type: number, duration: Ref<Field | undefined>) => {
  /** null without one: the usual hours count. */
  const rule = shallowRef<OwnRule | null>()
  const findRule = async () => {
    if (rule.value === undefined) {
      const found = await commuteRule()
      if (found) rule.value = found.rule ?? null
    }
    return rule.value
  }

  const period = () =>
    [values.startDate, values.endDate].map(moment => (moment ? readMoment(moment as string).getTime() : NaN))
  const inOrder = (): Refused | undefined => {
    const [from, to] = period()
    return (duration.value ? from >= to : from > to)
      ? { key: 'endDate', with: 'startDate', text: '开始时间必须小于结束时间' }
      : undefined
  }

  /** What pay and limits count, where that differs from what the form says. */
  const counted = ref('')
  let latestCount = 0
  const count = async () => {
    const thisCount = ++latestCount
    const field = duration.value
    if (!field) return
    values[field.key] = counted.value = ''
    const [from, to] = period()
    if (!(from <= to)) return
    if (type !== leave) return set(field, plainHours(from, to))
    const found = await findRule()
    const hours = found === undefined ? undefined : await leaveHours(from, to, found ?? undefined)
    // A later change has overtaken this one.
    if (thisCount !== latestCount || !hours) return
    const said = hours.said.toFixed(1)
    set(field, said)
    counted.value = countedAs(said, hours.taken && Math.round(hours.taken * 10) / 10)
  }
  // The request wrapper tells of a lost network.
  const tryTo = (work: () => Promise<unknown>) => work().then(() => {}, reportFault)

  /** Whoever moves the beginning to another day moves the whole time. */
  watch(
    () => String(values.startDate ?? ''),
    (start, before) => {
      if (!before || !inOrder()) return
      const end = String(values.endDate)
      const [from, to] = [before, start].map(moment => Date.parse(moment.slice(0, 10)))
      if (from < to) set({ key: 'endDate' }, dayAfter(end.slice(0, 10), (to - from) / 86_400_000) + end.slice(10))
    },
  )

  const byOwnHours = [leave, trip].includes(type)
  if (byOwnHours) void tryTo(findRule)
  watch(
    () => [values.startDate, values.endDate, duration.value?.key],
    () => {
      refused.value = inOrder() ?? refused.value
      void tryTo(count)
    },
    { immediate: true },
  )

  const isByShifts = () => Number(rule.value?.clockType) === byShifts
  /** Of the days of work that were chosen last. */
  const own = shallowReactive<{ startDate?: Hours; endDate?: Hours }>({})
  /** Days of shifts differ, and many are planned later: leave is for whole ones, unless they have set when it begins. */
  const work = (): Hours | undefined =>
    type === leave && isByShifts() && String(values.startDate || ' 00:00:00').endsWith(' 00:00:00')
      ? ['00:00', '23:59']
      : (own.startDate ?? (rule.value === undefined ? undefined : workHours(rule.value)))
  const follow = (key: 'startDate' | 'endDate', side: 0 | 1) =>
    watch(
      () => String(values[key] ?? '').slice(0, 10),
      date =>
        byOwnHours &&
        date &&
        tryTo(async () => {
          const proposed = (own[key] ?? work())?.[side]
          const hours = await workHoursOn(date)
          if (!String(values[key]).startsWith(date)) return
          if (hours) own[key] = hours
          // A trip of nights ends on the morning after its last one.
          if (!hours || (isByShifts() && (type === leave || side))) return
          // Whoever has set a time of their own means it.
          if (values[key] === `${date} ${proposed}:00` && hours[side] !== proposed)
            set({ key }, `${date} ${hours[side]}:00`)
        }),
      { immediate: true },
    )
  follow('startDate', 0)
  follow('endDate', 1)

  /** A night that begins later on that day is easily missed. */
  const isMeant = async () => {
    const [first, last] = [values.startDate, values.endDate].map(moment => String(moment).slice(0, 10))
    const isNothing = type === leave && !!duration.value && values[duration.value.key] === '0.0'
    if (!isNothing || !rule.value || !(await isPlanned(rule.value, first, last))) return true
    return ask({ content: '所选时间内没有您的工作时间，请假时长为0.0小时，仍要提交？', confirm: '仍要提交' })
  }
  return { inOrder, count: () => tryTo(count), work, counted, isMeant }
}
