import { computed, ref, type Ref, shallowRef, watch } from 'vue'
import { attendanceApi } from '~/model/api'
import type { Envelope, Id, Page } from '~/model/api/service'
import type { ClockShift, ClockShiftCycle } from '~/model/records/attendance'
import { showReply } from '~/app/common/showReply'
import { isOwnOffice } from '~/app/common/request'
import { answerOf, whyOf } from '~/app/common/useRetry'
import { onPageShow } from '~/app/frame/pageEvents'
import { askedOf, type RuleQuery } from '../ruleDraft'
import { useSchedule } from './schedule'
import { nextDay, planned, type Week, type WeekDay } from './weeks'

/** The shifts and cycles of a rule, and who works them: read from the office, and sent there. */
export const usePlan = (rule: RuleQuery, today: Ref<string>, week: Readonly<Ref<Week>>) => {
  const range = computed(() => planned(today.value))
  const schedule = useSchedule()
  const shifts = shallowRef<ClockShift[]>([])
  const cycles = shallowRef<ClockShiftCycle[]>([])

  /** Who joins the team on a day to come, and who may still get a shift for today. */
  const coming = shallowRef<{ userId: Id; name: string }[]>([])
  const open = shallowRef(new Set<string>())

  let isSaving = false
  const load = async ({ from, until } = range.value) => {
    const data = answerOf(
      await attendanceApi.getShiftSchedule({
        ruleId: rule.id!,
        pageSize: -1,
        endDate: `${until} 23:59:59`,
        startDate: `${from} 00:00:00`,
      }),
    )
    // It knows nothing of what is being saved: the plan is read again right after.
    if (isSaving) return false
    schedule.load(data.userClockShiftChedules, from, until)
    coming.value = data.coming ?? []
    open.value = new Set(
      data.userClockShiftChedules.flatMap(({ userId, isOpenToday }) => (isOpenToday ? [String(userId)] : [])),
    )
    return true
  }
  const take = async <T>(into: Ref<T[]>, asked: Promise<Envelope<Page<T>>>) => {
    into.value = answerOf(await asked).records
  }
  /** Thousands have a shift each day: a week is enough, except for servers that take all days of a person as one. */
  const isByWeek = isOwnOffice()
  const partOf = ({ days }: Week) => (isByWeek || days[6].isLocked ? days[0].date : 'all')
  /** What the office has told: over anything else nobody plans. */
  const known = shallowRef(new Set<string>())
  const isKnown = computed(() => known.value.has(partOf(week.value)))
  const failed = ref<boolean | string>(false)
  const read = async () => {
    const part = partOf(week.value)
    const { days } = week.value
    const lists = () =>
      Promise.all([
        take(shifts, attendanceApi.inquireTime(askedOf(rule))),
        take(cycles, attendanceApi.shiftCycleList({ ...askedOf(rule), isWorkday: 1 })),
      ])
    let why: boolean | string = false
    const isTaken = await Promise.all([
      part === 'all' ? load() : load({ from: days[0].date, until: days[6].date }),
      shifts.value.length || lists(),
    ]).then(
      ([isTaken]) => isTaken,
      error => void (why = whyOf(error)),
    )
    if (isTaken) known.value = new Set([...known.value, part])
    if (part === partOf(week.value)) failed.value = why
  }
  onPageShow(read)
  watch(week, () => {
    failed.value = false
    void read()
  })

  return {
    range,
    schedule,
    shifts,
    cycles,
    coming,
    isKnown,
    failed,
    read,
    isLocked: (userId: Id, { isLocked, isToday }: WeekDay) => isLocked && !(isToday && open.value.has(String(userId))),
    resting: computed(() => new Set(shifts.value.filter(({ isWorkday }) => !isWorkday).map(({ id }) => id))),

    async save() {
      const sent = schedule.take()
      isSaving = true
      const reply = await attendanceApi
        .saveShiftSchedule({
          ruleId: rule.id!,
          endDate: `${range.value.until} 23:59:59`,
          startDate: `${nextDay(today.value)} 00:00:00`,
          userClockShiftSchedules: sent,
        })
        .catch(error => {
          schedule.giveBack(sent)
          throw error
        })
        .finally(() => {
          isSaving = false
          setTimeout(read, 1000)
        })
      if (!showReply(reply, '保存成功')) schedule.giveBack(sent)
    },
  }
}
export type Plan = ReturnType<typeof usePlan>
