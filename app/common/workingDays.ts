import { attendanceApi } from '~/model/api'
import type { CalendarDay, ClockRule, ClockShift, Duty } from '~/model/records/attendance'
import { dayAfter } from '~/model/rules/dayMinutes'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { showRefusal } from './showReply'

interface Schedule {
  userClockShiftChedules: {
    clockShiftSchedules: (Pick<ClockShift, 'id' | 'clockShiftTimeIntervals'> & { shiftDate: string })[]
  }[]
}

/** What the user's days ask by this rule; undefined when the office doesn't say. */
export const readWorkingDays = async (rule: ClockRule, first: string, last: string): Promise<Duty[] | undefined> => {
  const range = { startDate: `${first} 00:00:00`, endDate: `${last} 23:59:59` }
  const [calendar, schedule] = await Promise.all([
    attendanceApi.getCalendar(range),
    rule.clockType === byShifts ? attendanceApi.getShiftScheduleMe({ ...range, pageSize: -1 }) : undefined,
  ])
  if (showRefusal(calendar) || (schedule && showRefusal(schedule))) return
  const festivals = new Map((calendar.data as CalendarDay[]).map(day => [day.exactDate, day]))
  const shifts = new Map(
    (schedule?.data as Schedule | undefined)?.userClockShiftChedules[0]?.clockShiftSchedules.map(shift => [
      shift.shiftDate,
      { ...shift, isWorkday: shift.clockShiftTimeIntervals?.length ? 1 : 0 },
    ]),
  )
  const dates = [first]
  while (dates.at(-1)! < last) dates.push(dayAfter(dates.at(-1)!))
  return dates.flatMap(
    date => dutyOf(date, rule, { calendar: day => festivals.get(day), schedule: shifts.get(date) }) ?? [],
  )
}
