import { ref, type Ref, shallowRef } from 'vue'
import type { Id } from '~/model/api/service'
import type { ClockShift, ClockShiftCycle } from '~/model/records/attendance'
import { toast } from '~/app/frame/dialogs'
import type { Plan } from './shiftsAndCycles'
import type { Entry } from './schedule'
import { restOfMonth, type Week, type WeekDay } from './weeks'

/** What is chosen of the grid, a day of somebody or their week, and what is done with it. */
export const useChoice = (
  { range, schedule, hasBegun, isLocked, isKnown }: Plan,
  week: Readonly<Ref<Week>>,
  isShown: (userId: Id) => boolean,
) => {
  const chosen = shallowRef<{ userId: Id; date?: string }>()
  const marked = ref<string>()
  const isOut = ({ date }: WeekDay) => date > range.value.until

  /** `days` of a single one: which further days the change reaches. */
  const change = (entryOf: (at: number) => Entry | undefined, days = (date: string) => [date]) => {
    if (!isKnown.value) return toast('排班尚未加载，请稍候')
    if (!chosen.value) return toast('请先选择一个时间节点')
    const { userId, date } = chosen.value
    if (!isShown(userId)) return
    if (!date && week.value.days.some(day => isLocked(userId, day.date))) return toast('选择日期中存在已发生日期')
    const dates = date ? days(date) : week.value.days.filter(day => !isOut(day)).map(day => day.date)
    // A week or a cycle that reaches into days to come leaves those gone by that had a shift.
    const plansAhead = !dates.every(hasBegun)
    schedule.set(
      userId,
      dates.flatMap((it, at) => (plansAhead && hasBegun(it) && schedule.at(userId, it) ? [] : [[it, entryOf(at)]])),
    )
  }

  return {
    marked,
    isOut,
    isChosen: (userId: Id | undefined, date?: string) => chosen.value?.userId === userId && chosen.value?.date === date,
    choose(userId: Id, day?: WeekDay) {
      if (day && isLocked(userId, day.date)) return toast('暂不支持修改已发生日期')
      if (day && isOut(day)) return toast('最多支持3个月排班')
      marked.value = undefined
      chosen.value = { userId, date: day?.date }
    },
    mark(date: string) {
      marked.value = date
      chosen.value = undefined
    },
    clear: () => change(() => undefined),
    give: ({ id, name: shiftName = '' }: ClockShift) => change(() => ({ shiftId: id, shiftName })),
    lay: ({ clockShiftCycleDays: days }: ClockShiftCycle) =>
      change(at => {
        const { shiftId, shiftName } = days[at % days.length]
        return { shiftId, shiftName }
      }, restOfMonth),
  }
}
