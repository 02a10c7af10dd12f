import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave } from '~/model/rules/applicationTypes'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { isSpared } from '~/model/rules/attendance/ruleOfPerson'
import { dayAfter, minuteIn, momentAt, wholeDay } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import type { Employee } from '../../core/people/staff'
import type { Days } from './workedDays'
import type { Rules } from './storedRules'

/** Whom nobody tells when they work. A planned day of rest is told, too; who chooses their own shift waits for nobody. */
export const openPlans = ({ calendar }: Pick<Office, 'calendar'>, rules: Rules, days: Days) => {
  const among = (organizationId: OrganizationId, date: string, isMeant: (ruleId: number) => (id: UserId) => boolean) =>
    rules
      .of(organizationId)
      .filter(({ clockType, selfChooseShift }) => clockType === byShifts && !selfChooseShift)
      .flatMap((rule): Employee[] => {
        if (!dutyOf(date, rule, { calendar })?.isOpen) return []
        const is = isMeant(rule.id)
        return rules
          .covered(rule)
          .filter(
            ({ userId, departmentId, lastDay = date }) =>
              is(userId) &&
              date <= lastDay &&
              !isSpared(rule, { id: userId, departments: rules.departmentsOf(organizationId, departmentId) }),
          )
      })
  const lately = (userId: UserId, ruleId: number, date: string) =>
    rules.schedule
      .between(ruleId, dayAfter(date, -28), date, { userId })
      .map(it => it.date)
      .sort()
  /** Who has worked only now and then is free on all other days. */
  const isRegular = (dates: string[]) => dates.length >= 7
  return {
    /** Without an entry on this day, and not on leave. */
    unplanned(organizationId: OrganizationId, date: string) {
      let onLeave: Set<UserId> | undefined
      return among(organizationId, date, ruleId => {
        const planned = new Set(rules.schedule.between(ruleId, date, date).map(({ userId }) => userId))
        /** Where others are planned, who isn't has the day free; who is planned regularly and never had so many in a row was forgotten. */
        const isFree = (userId: UserId) => {
          if (!planned.size) return false
          const dates = lately(userId, ruleId, date)
          if (!dates.length) return false
          const pauses = [...dates, dayAfter(date)].map((it, at, all) => minuteIn(all[at - 1] ?? it, momentAt(it, 0)))
          const last = pauses.pop()!
          return last <= (isRegular(dates) ? Math.max(...pauses) : 14 * wholeDay)
        }
        onLeave ??= new Set(
          days
            .excusesIn(organizationId, { from: date, to: date })
            .flatMap(({ type, userId }) => (type === leave ? userId : [])),
        )
        return userId =>
          !planned.has(userId) &&
          !onLeave!.has(userId) &&
          !rules.schedule.isBetweenPlanned(userId, ruleId, date) &&
          !isFree(userId)
      })
    },
    /** Whose last planned day this is; of those who work now and then, only where it is the last one of their rule. */
    ending: (organizationId: OrganizationId, date: string) =>
      among(organizationId, date, ruleId => {
        const last = new Map(rules.schedule.endingOn(ruleId, date).map(({ userId, isLast }) => [userId, !!isLast]))
        return userId => last.has(userId) && (last.get(userId)! || isRegular(lately(userId, ruleId, date)))
      }),
  }
}
export type Plans = ReturnType<typeof openPlans>
