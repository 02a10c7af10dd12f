import { computed, shallowRef } from 'vue'
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { ClockShift, ClockShiftCycle } from '~/model/records/attendance'
import { isExplained } from '~/app/common/codes'
import { toast } from '~/app/frame/messages'
import { askedOf, type RuleQuery } from '../draft'
import { useSchedule } from './schedule'
import { nextDay, planned, type WeekDay } from './weeks'

const quietly = (work: Promise<unknown>) => void work.catch(() => {})

/** The shifts and cycles of a rule, and who works them: read from the office, and sent there. */
export const usePlan = (rule: RuleQuery, today: string) => {
  const range = planned(today)
  const schedule = useSchedule()
  const shifts = shallowRef<ClockShift[]>([])
  const cycles = shallowRef<ClockShiftCycle[]>([])

  /** Who joins the team on a day to come, and who may still get a shift for today. */
  const coming = shallowRef<{ userId: Id; name: string }[]>([])
  const open = shallowRef(new Set<string>())

  const load = async (from = range.from, until = range.until, fills = false) => {
    const { code, data } = await attendanceApi.getShiftSchedule({ ruleId: rule.id, pageSize: -1, endDate: `${until} 23:59:59`, startDate: `${from} 00:00:00` })
    if (code) return
    schedule.load(data.userClockShiftChedules, fills)
    coming.value = data.coming ?? []
    open.value = new Set(data.userClockShiftChedules.flatMap(({ userId, isOpenToday }) => (isOpenToday ? [String(userId)] : [])))
  }
  quietly(load())
  quietly(attendanceApi.inquireTime(askedOf(rule)).then(({ code, data }) => code || (shifts.value = data.records)))
  quietly(attendanceApi.shiftCycleList({ ...askedOf(rule), isWorkday: 1 }).then(({ code, data }) => code || (cycles.value = data.records)))

  return {
    range,
    schedule,
    shifts,
    cycles,
    coming,
    isLocked: (userId: Id, { isLocked, isToday }: WeekDay) => isLocked && !(isToday && open.value.has(String(userId))),
    resting: computed(() => new Set(shifts.value.filter(({ isWorkday }) => !isWorkday).map(({ id }) => id))),
    loadPast: (from: string, until: string) => quietly(load(from, until, true)),

    async save() {
      const sent = schedule.take()
      const reply = await attendanceApi
        .saveShiftSchedule({ ruleId: rule.id, endDate: `${range.until} 23:59:59`, startDate: `${nextDay(today)} 00:00:00`, userClockShiftSchedules: sent })
        .catch(error => {
          schedule.giveBack(sent)
          throw error
        })
      if (reply.code) {
        schedule.giveBack(sent)
        return isExplained(reply.code) || toast(reply.msg)
      }
      toast('保存成功')
      setTimeout(() => quietly(load()), 1000)
    },
  }
}
export type Plan = ReturnType<typeof usePlan>
