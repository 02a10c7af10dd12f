import { attendanceApi } from '~/model/api'
import { attendanceBodies } from '~/model/bodies/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { byShifts, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import type { KeptRule } from './storedRules'
import type { Days } from './workedDays'
import type { Rules } from './storedRules'
import { datesOf } from './attendanceRecords'

/** People whose shifts nobody has planned choose their own. */
export const serveShiftChoice = ({ office: { calendar }, serve }: FeatureContext, rules: Rules, days: Days) => {
  const hasClocked = (userId: UserId, organizationId: OrganizationId, date: string) =>
    days.punchesOf(userId, organizationId, date).some(({ clockType }) => clockType !== outOfOffice)

  /** Some shift of tomorrow may be clocked already. */
  const opensTonight = (rule: KeptRule, shifts = rule.clockShifts) => {
    const tomorrow = dayAfter(getFormattedDate())
    return (
      rule.clockType === byShifts &&
      shifts.some(schedule =>
        dutyOf(tomorrow, rule, { calendar, schedule })?.spans.some(
          ({ inWindow }) => momentAt(tomorrow, inWindow[0]) <= Date.now(),
        ),
      )
    )
  }
  const mayChoose = ({ id }: { id: number }, userId: UserId, date: string) =>
    rules.schedule.shiftOn(userId, id, date) === undefined || rules.schedule.chosenOn(userId, id, date) !== undefined

  serve(attendanceApi, attendanceBodies, {
    getShiftScheduleMe({ query, user, here }) {
      const organizationId = here()
      const { commute } = rules.forPerson(user.id, organizationId)
      if (commute?.clockType !== byShifts) return { userClockShiftChedules: [] }
      const dates = datesOf(query)
      const scheduled = dates.length
        ? rules.schedule.between(commute.id, dates[0], dates.at(-1)!, { userId: user.id })
        : []
      const clockShiftSchedules = scheduled.flatMap(({ date, shiftId }) => {
        const shift = commute.clockShifts.find(({ id }) => Number(id) === shiftId)
        return shift
          ? [
              {
                userId: user.id,
                shiftDate: date,
                shiftId,
                shiftName: shift.name ?? '',
                isWorkday: shift.isWorkday,
                clockShiftTimeIntervals: shift.clockShiftTimeIntervals ?? [],
              },
            ]
          : []
      })
      return { userClockShiftChedules: clockShiftSchedules.length ? [{ userId: user.id, clockShiftSchedules }] : [] }
    },
    chooseShiftMe({ body, user, here }) {
      const { commute } = rules.forPerson(user.id, here())
      const today = getFormattedDate()
      const tomorrow = dayAfter(today)
      if (commute?.clockType !== byShifts || commute.id !== body.ruleId || !commute.selfChooseShift)
        return refuse('暂不支持自选班次')
      const shift = commute.clockShifts.find(({ id }) => Number(id) === body.shiftId) ?? refuse('班次不存在')
      // Who takes the shift of midnight in the evening means the one that begins now.
      const date =
        opensTonight(commute, [shift]) || (body.shiftDate === tomorrow && opensTonight(commute)) ? tomorrow : today
      if (body.shiftDate && ![today, date].includes(body.shiftDate)) refuse('只能选择今日的班次')
      if (!mayChoose(commute, user.id, date))
        refuse(date === today ? '今日已排班，无需选择班次' : '明日已排班，无需选择班次')
      // Who clocked before may still say by which one.
      if (rules.schedule.chosenOn(user.id, commute.id, date) !== undefined && hasClocked(user.id, here(), date))
        refuse('今日已打卡，不能更换班次')
      rules.schedule.plan(user.id, commute.id, date, { shiftId: body.shiftId, isOwn: true })
      days.planned(user.id, [date])
      return done('选择成功')
    },
  })
  return { hasClocked, opensTonight, mayChoose }
}
export type ShiftChoice = ReturnType<typeof serveShiftChoice>
