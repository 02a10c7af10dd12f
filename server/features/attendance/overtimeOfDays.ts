import type { RuleTerms } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Day, Punch } from '~/model/rules/attendance/lateAndAbsent'
import { beginningOf, overtimeOf } from '~/model/rules/attendance/overtime'
import { isWork } from '~/model/rules/attendance/requiredWork'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import type { DayBook, ExcuseRow } from './storedDays'
import type { Duties, Own } from './whatDaysAsk'

/** Counts the overtime of a day that has just been judged, and keeps it. */
export const overtimeCounter =
  (book: DayBook, { stateOf }: Duties) =>
  (
    userId: UserId,
    organizationId: OrganizationId,
    date: string,
    {
      now,
      day,
      type,
      punches,
      applications,
      terms,
      own,
    }: {
      now: number
      day: Day | undefined
      type: 1 | 2 | 3
      punches: Punch[]
      applications: ExcuseRow[]
      terms: RuleTerms | undefined
      own: Own
    },
  ) => {
    const reach = (): [number, number] => {
      const [before, current, next] = [-1, 0, 1]
        .map(days => stateOf(userId, organizationId, dayAfter(date, days), { now, own, isDue: true }).duty)
        .map(duty => (isWork(duty) ? duty : undefined))
      return [beginningOf(current, before), 1440 + beginningOf(next, current)]
    }
    const worked = {
      day: day && isWork(day.duty) ? day : undefined,
      // Whether it was overtime will be known once somebody has planned the day.
      punches: day?.duty.isOpen ? [] : punches,
      applications,
      reach,
    }
    if (terms) return book.keepOvertime(userId, organizationId, date, overtimeOf(date, type, terms.overtimes, worked))
    // Days that earlier versions didn't keep know no rule of their own: more may be approved for them, nothing is lost.
    const found =
      own.commute && (own.since ?? 0) < momentAt(date, 1440)
        ? overtimeOf(date, type, own.commute.overtimes, worked)
        : undefined
    if (found && found.minutes > (book.overtimes(userId, organizationId, date).get(date)?.minutes ?? 0))
      book.keepOvertime(userId, organizationId, date, found)
  }
