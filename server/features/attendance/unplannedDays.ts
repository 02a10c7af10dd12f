import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave } from '~/model/rules/applicationTypes'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { isSpared } from '~/model/rules/attendance/ruleOfPerson'
import { dayAfter } from '~/model/rules/dayMinutes'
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
  return {
    /** Without an entry on this day, and not on leave. */
    unplanned(organizationId: OrganizationId, date: string) {
      let onLeave: Set<UserId> | undefined
      return among(organizationId, date, ruleId => {
        const planned = new Set(rules.schedule.between(ruleId, date, date).map(({ userId }) => userId))
        const lately = new Map<UserId, string[]>()
        if (planned.size)
          for (const it of rules.schedule.between(ruleId, dayAfter(date, -14), dayAfter(date, -1)))
            lately.set(it.userId, [...(lately.get(it.userId) ?? []), it.date].sort())
        /** Where others are planned, who was it lately has this day free; whose last week had no day left out was forgotten. */
        const isFree = (userId: UserId) => {
          const dates = lately.get(userId)
          return !!dates && dates.at(-7) !== dayAfter(dates.at(-1)!, -6)
        }
        onLeave ??= new Set(
          days
            .excusesIn(organizationId, { from: date, to: date })
            .flatMap(({ type, userId }) => (type === leave ? userId : [])),
        )
        return userId =>
          !planned.has(userId) &&
          !isFree(userId) &&
          !onLeave!.has(userId) &&
          !rules.schedule.isBetweenPlanned(userId, ruleId, date)
      })
    },
    /** Whose last planned day this is, and that of their whole rule: else they are free after it. */
    ending: (organizationId: OrganizationId, date: string) =>
      among(organizationId, date, ruleId => {
        const last = new Set(rules.schedule.endingOn(ruleId, date))
        return userId => last.has(userId)
      }),
  }
}
export type Plans = ReturnType<typeof openPlans>
