import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { DepartmentId, OrganizationId, UserId } from '~/model/records/ids'
import { overtime } from '~/model/rules/applicationTypes'
import { byApprovedPunches, byPunches, byShifts, fixedHours } from '~/model/rules/attendance/clockTypes'
import { judge } from '~/model/rules/attendance/lateAndAbsent'
import { clockAt } from '~/model/rules/attendance/nextPunch'
import { closesAt, dutyOf, extraSpan, freeDayType } from '~/model/rules/attendance/requiredWork'
import { readMoment } from '~/model/rules/dates'
import { momentAt } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import type { DayBook, KeptDay } from './storedDays'
import type { Rules } from './storedRules'

/** The task that judges days once they are over: `settledDays.ts`. */
export const settling = 'attendance days'

/** How a rule holds for somebody. */
export interface Own {
  commute?: RuleTerms
  since?: number
  isSpared?: boolean
  departmentId?: DepartmentId | null
  /** Whoever leaves after a night is still there the next morning. */
  lastDay?: string
}

/** Until it matters, that is until somebody clocks, misses a punch, or it is over, a day follows the rule of now. */
interface FollowingDay {
  is: 'following'
  duty?: Duty
  terms?: RuleTerms
}
/** From then on it is kept with its own terms. */
export type DayState = FollowingDay | KeptDay

/** The rule asks something of them on its workdays. */
export const concerns = ({ isSpared, since = 0, lastDay = '9' }: Own, date: string) =>
  !isSpared && since < momentAt(date, 1440) && date <= lastDay
export const isExtra = ({ spans }: Duty) => spans[0]?.id === extraSpan
/** Nothing, overtime for who wants it, work. */
const weightOf = (duty: Duty | undefined) => (duty?.spans.length ? (isExtra(duty) ? 1 : 2) : 0)

/** What a day asks of somebody: as it was kept, else as their rule says now. */
export const openDuties = (
  { calendar, scheduledJobs }: Pick<Office, 'calendar' | 'scheduledJobs'>,
  rules: Rules,
  book: Pick<DayBook, 'day' | 'excusesOf'>,
) => {
  /** What a rule asks; with several sets of times, those that somebody could clock at this moment. */
  const asked = (own: Own, userId: UserId, date: string, { now }: { now: number }): Duty | undefined => {
    const { commute, since, isSpared, lastDay = date } = own
    if (!commute || date > lastDay) return
    const shiftId =
      commute.clockType === byShifts ? rules.schedule.shiftOn(userId, Number(commute.id), date) : undefined
    const schedule = commute.clockShifts.find(({ id }) => Number(id) === shiftId)
    const around = { calendar, schedule, since, isSpared }
    const duty = dutyOf(date, commute, around)
    if (!duty) return extra(commute, userId, date, around)
    const isWorkingWeekend = commute.clockType === fixedHours && calendar(date)?.isHoliday === 0
    const isOpen = (it: Duty) => !!clockAt([judge(it, { punches: [], applications: [] }, now)], now)
    if (!isWorkingWeekend || isOpen(duty)) return duty
    const others = commute.clockShifts.flatMap(({ id }) => dutyOf(date, commute, { ...around, chosen: id }) ?? [])
    return others.find(isOpen) ?? duty
  }
  /** Until somebody has named the year's days, any weekend may be one that is worked for a holiday. */
  const mayBeWorked = (commute: RuleTerms, date: string, around: Parameters<typeof dutyOf>[2]) =>
    !calendar.knows(date) &&
    !calendar(date) &&
    [0, 6].includes(readMoment(date).getDay()) &&
    !!dutyOf(date, commute, { ...around, calendar: () => ({ exactDate: date, isHoliday: 0 }) })
  /** A day off is open for overtime that punches measure, for what was approved, and as long as it may be a workday. */
  const extra = (commute: RuleTerms, userId: UserId, date: string, around: Parameters<typeof dutyOf>[2]) => {
    const rule = commute.overtimes.find(({ dateType }) => dateType === freeDayType(calendar(date)))
    const isApproved = () =>
      book
        .excusesOf(userId, Number(commute.organizationId), date)
        .some(({ type, from, to }) => type === overtime && from < momentAt(date, 1440) && to > momentAt(date, 0))
    const counts =
      !!rule?.allowOvertime &&
      (rule.calculationType === byPunches || (rule.calculationType === byApprovedPunches && isApproved()))
    return !around.isSpared && (counts || mayBeWorked(commute, date, around))
      ? dutyOf(date, commute, { ...around, isExtra: true })
      : undefined
  }

  /**
   * They have left, or their rule gives the day off after all. Without it, or under another one, the day goes on as it
   * began; so it does where the calendar alone has changed, which judges it anew.
   */
  const isCalledOff = (
    { duty, terms }: KeptDay,
    userId: UserId,
    organizationId: OrganizationId,
    { own, current, now }: { own: Own; current: Duty | undefined; now: number },
  ) => {
    const asksMore = (than: Duty | undefined) => weightOf(than) > weightOf(current)
    return (
      !rules.employed(userId, organizationId) ||
      (Number(own.commute?.id) === Number(duty.ruleId) &&
        asksMore(duty) &&
        (!terms || terms.clockType === byShifts || asksMore(asked({ commute: terms }, userId, duty.date, { now }))))
    )
  }

  /** The day's state: as it was kept, else as the rule says now. */
  const stateOf = (
    userId: UserId,
    organizationId: OrganizationId,
    date: string,
    { now, own, isDue = false }: { now: number; own: Own; isDue?: boolean },
  ): DayState => {
    const kept = book.day(userId, organizationId, date)
    if (kept?.is === 'closed') return kept
    // Whose leaving was agreed late has worked all the same.
    const current = asked(kept ? { ...own, lastDay: undefined } : own, userId, date, { now })
    if (kept) {
      const isOff = isCalledOff(kept, userId, organizationId, { own, current, now }) || undefined
      return { ...kept, duty: { ...kept.duty, isOff } }
    }
    // A day that went by without being kept asked nothing.
    const isPast =
      !isDue && closesAt(current ?? { date, spans: [] }) <= Math.min(now, scheduledJobs.doneUntil(settling))
    return isPast ? { is: 'following' } : { is: 'following', duty: current, terms: own.commute }
  }

  return { asked, stateOf }
}
export type Duties = ReturnType<typeof openDuties>
