/*
 * Holds the state of a rule's shift plan and moves it between page and server. Calling `usePlan`
 * starts three requests at once, for schedule, shifts and cycles, and later changes of `week` may
 * start more. `save` takes the changed people from `schedule`, sends them, and returns them to it
 * when that fails. A second after a save has ended, either way, the schedule is read again.
 */
import { computed, type Ref, shallowRef, watch } from 'vue'
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { ClockShift, ClockShiftCycle } from '~/model/records/attendance'
import { isExplained } from '~/app/common/codes'
import { isOwnOffice } from '~/app/common/request'
import { toast } from '~/app/frame/messages'
import { askedOf, type RuleQuery } from '../draft'
import { useSchedule } from './schedule'
import { nextDay, planned, type Week, type WeekDay } from './weeks'

/**
 * Drops rejections, so a failed background read leaves the last known values in place without a
 * message from here.
 */
const quietly = (work: Promise<unknown>) => void work.catch(() => {})

/** The shifts and cycles of a rule, and who works them: read from the office, and sent there. */
export const usePlan = (rule: RuleQuery, today: string, week: Ref<Week>) => {
  const range = planned(today)
  const schedule = useSchedule()
  const shifts = shallowRef<ClockShift[]>([])
  const cycles = shallowRef<ClockShiftCycle[]>([])

  /** Who joins the team on a day to come, and who may still get a shift for today. */
  const coming = shallowRef<{ userId: Id; name: string }[]>([])
  const open = shallowRef(new Set<string>())

  let isSaving = false
  const load = async ({ from, until } = range) => {
    const { code, data } = await attendanceApi.getShiftSchedule({ ruleId: rule.id, pageSize: -1, endDate: `${until} 23:59:59`, startDate: `${from} 00:00:00` })
    // A reply that comes in during a save is dropped, as it may show the state before it; `save`
    // reads again later.
    if (code || isSaving) return
    schedule.load(data.userClockShiftChedules, from, until)
    coming.value = data.coming ?? []
    open.value = new Set(data.userClockShiftChedules.flatMap(({ userId, isOpenToday }) => (isOpenToday ? [String(userId)] : [])))
  }
  /** Thousands have a shift each day: a week is enough, except for servers that take all days of a person as one. */
  const isByWeek = isOwnOffice()
  const loadWeek = () => load({ from: week.value.days[0].date, until: week.value.days[6].date })
  const reload = () => quietly(isByWeek ? loadWeek() : load())
  // `watch` doesn't run for the week it starts with, so the first read is made here.
  reload()
  watch(week, ({ days }) => (isByWeek || days[6].isLocked) && quietly(loadWeek()))
  quietly(attendanceApi.inquireTime(askedOf(rule)).then(({ code, data }) => code || (shifts.value = data.records)))
  quietly(attendanceApi.shiftCycleList({ ...askedOf(rule), isWorkday: 1 }).then(({ code, data }) => code || (cycles.value = data.records)))

  return {
    range,
    schedule,
    shifts,
    cycles,
    coming,
    // Today stays free for people in `open`: for such a person a locked today gives false, any
    // other locked day true.
    isLocked: (userId: Id, { isLocked, isToday }: WeekDay) => isLocked && !(isToday && open.value.has(String(userId))),
    resting: computed(() => new Set(shifts.value.filter(({ isWorkday }) => !isWorkday).map(({ id }) => id))),

    async save() {
      const sent = schedule.take()
      isSaving = true
      const reply = await attendanceApi
        .saveShiftSchedule({ ruleId: rule.id, endDate: `${range.until} 23:59:59`, startDate: `${nextDay(today)} 00:00:00`, userClockShiftSchedules: sent })
        .catch(error => {
          // Both ways to fail hand the people back: a rejection here, passed on to the caller, and
          // a refusal by `code` below. Otherwise the next save would leave them out, as `take` has
          // cleared its set of changes.
          schedule.giveBack(sent)
          throw error
        })
        .finally(() => {
          isSaving = false
          setTimeout(reload, 1000)
        })
      if (reply.code) {
        schedule.giveBack(sent)
        return isExplained(reply.code) || toast(reply.msg)
      }
      toast('保存成功')
    },
  }
}
export type Plan = ReturnType<typeof usePlan>
