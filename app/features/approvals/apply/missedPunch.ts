import { dayAfter, minutesOf, timeText, wholeDay } from '~/model/rules/dayMinutes'
import type { Values } from '~/model/rules/formFields'
import { dayFaults } from '~/model/rules/attendance/attendanceCodes'
import { longestOvertime } from '~/model/rules/attendance/missedPunches'
import type { AbnormalDay } from './openForm'

/** Its day stands beside it anyway. */
const timeOf = (punch = '') => punch.match(/\d\d:\d\d/)?.[0]

/** Free hours, a whole day: nobody knows when they came or went but themselves. */
const isFree = ({ standardClockInTime: from = '', standardClockOutTime: to = '' }: AbnormalDay) =>
  (minutesOf(to) + 1 - minutesOf(from)) % 1440 === 0

/** When somebody wasn't at work on a day that went wrong: since which moment, and until which hour. */
export const absenceOf = (day: AbnormalDay): { startDate: string; to: string } | undefined => {
  const { result } = day.detail?.[0] ?? {}
  if (isFree(day)) return
  const left = result === dayFaults.early && day.clockOutTime?.slice(0, 16)
  return {
    // Who leaves a night early mostly leaves on the next day.
    startDate: `${left || `${day.standardDate} ${day.standardClockInTime}`}:00`,
    to: (result === dayFaults.late && timeOf(day.clockInTime)) || day.standardClockOutTime,
  }
}

/** What a re-clock starts from: which punch is meant, and when it was due. */
export const repairOf = (day: AbnormalDay, side?: number | string): { values: Values; says: string; until: string } => {
  const { result } = day.detail?.[0] ?? {}
  const [isLate, isEarly] = [result === dayFaults.late, result === dayFaults.early]
  const isIn = isLate || (!isEarly && (side === undefined || side === '' ? !day.curClockInTime : Number(side) === 1))
  const due = isFree(day) ? undefined : isIn ? day.standardClockInTime : day.standardClockOutTime
  const why = isLate ? `迟到 ${timeOf(day.clockInTime)}` : isEarly ? `早退 ${timeOf(day.clockOutTime)}` : due
  const date =
    !isIn && day.standardClockOutTime <= day.standardClockInTime ? dayAfter(day.standardDate) : day.standardDate
  const latest = due && !isIn ? minutesOf(due) + longestOvertime : wholeDay
  return {
    until: `${dayAfter(date, Math.floor((latest - 1) / wholeDay))} ${timeText(latest - 1)}:59`,
    values: { repairType: isIn ? '1' : '0', clockAgainDate: due && `${date} ${due.slice(0, 5)}:00` },
    says: `${isIn ? '上班' : '下班'}补卡${why ? `(${why})` : ''}`,
  }
}
