import type { OrganizationId, UserId } from '~/model/records/ids'
import { punched } from '~/model/rules/attendance/attendanceCodes'
import type { Day } from '~/model/rules/attendance/lateAndAbsent'
import { isWork } from '~/model/rules/attendance/requiredWork'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import { inTurns } from '../../core/jobs/inTurns'
import type { Days } from './workedDays'
import { dayKey, type Followed } from './storedDays'

/** Free hours have begun when there is no time left to begin them. */
const hasBegun = ({ duty: { date, elastic, workDuration }, details }: Day, now: number) =>
  details.some(
    ({ span, in: { time, result } }) =>
      time === undefined &&
      result !== punched.notNeeded &&
      now >= momentAt(date, workDuration === undefined ? span.in + (elastic?.late ?? 0) : span.out - workDuration),
  )

/** Who should have come by now, and hasn't. */
export const notClockedYet = (
  days: Pick<Days, 'waitingOn' | 'of'>,
  organizationId: OrganizationId,
  userIds: UserId[],
  { from, to, elsewhere }: Followed,
): Promise<{ userId: UserId; day: Day }[]> => {
  const today = getFormattedDate()
  // A night that began yesterday goes on.
  const open = [dayAfter(today, -1), today].filter(date => from <= date && date <= to)
  const unwritten = open.flatMap(date => {
    const waiting = new Set(days.waitingOn(organizationId, date))
    return userIds
      .filter(userId => waiting.has(userId) && !elsewhere.has(dayKey(userId, date)))
      .map(userId => ({ userId, date }))
  })
  return inTurns('who has not come', unwritten, 30, some =>
    some.flatMap(({ userId, date }) => {
      const now = Date.now()
      const day = days.of(userId, organizationId, date, { now })
      return day && isWork(day.duty) && !day.duty.isFirst && hasBegun(day, now) ? { userId, day } : []
    }),
  )
}
