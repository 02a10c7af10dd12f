import type { RuleTerms } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { dutyOf, isWork } from '~/model/rules/attendance/requiredWork'
import { changesDays } from '~/model/rules/attendance/termsOfDay'
import { formatDate, getFormattedDate, readMoment } from '~/model/rules/dates'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { nextId } from '../../core/data/records'
import type { Office } from '../../core/office'
import type { Rules } from './storedRules'
import type { Days } from './workedDays'

interface Period {
  from: number
  to: number
}
interface Change {
  organizationId: OrganizationId
  /** What its rule had said; nothing where people have come to another one. */
  before?: number
  /** The first day for which it holds. */
  first: string
}

/**
 * Who is away until work is over is so also when HR puts its hours right: nobody who is on leave misses the hour that came to
 * them. The paper goes along with the hours of its first and last day.
 */
export const followHours = (
  { store, calendar, resumableWork }: Pick<Office, 'store' | 'calendar' | 'resumableWork'>,
  rules: Rules,
  days: Pick<Days, 'whose' | 'termsOf' | 'onMend'>,
  move: (
    whose: { userId: UserId; organizationId: OrganizationId },
    since: number,
    periodNow: (period: Period) => Period,
  ) => void,
) => {
  const { whose, termsOf } = days
  /** From when to when somebody works, by such words of their rule. */
  const workOn = (userId: UserId, date: string, terms: RuleTerms): Period | undefined => {
    const shiftId = terms.clockType === byShifts ? rules.schedule.shiftOn(userId, Number(terms.id), date) : undefined
    const schedule = terms.clockShifts.find(({ id }) => Number(id) === shiftId)
    const duty = dutyOf(date, terms, { calendar, schedule })
    if (!isWork(duty) || duty.isOpen || duty.workDuration !== undefined) return
    return { from: momentAt(date, duty.spans[0].in), to: momentAt(date, duty.spans.at(-1)!.out) }
  }

  /** By which they came until now, also where it was deleted to be made anew. */
  const formerOf = (userId: UserId, organizationId: OrganizationId, { id }: { id: number }) => {
    const former = whose.boundOf(userId, organizationId).findLast(({ ruleId }) => ruleId && ruleId !== id)
    return former?.ruleId ? whose.termsIdOf(former.ruleId) : undefined
  }

  const follow = resumableWork(
    'absences at new hours',
    20,
    (userIds: UserId[], { organizationId, before, first }: Change) => {
      for (const userId of userIds) {
        const { commute } = rules.forPerson(userId, organizationId)
        const was = before ?? (commute && formerOf(userId, organizationId, commute))
        if (!commute || !was) continue
        const terms = [termsOf(was), commute]
        move({ userId, organizationId }, readMoment(first).getTime(), period => {
          const now = { ...period }
          const [begins, ends] = [period.from, period.to - 1].map(moment => formatDate(new Date(moment)))
          // A night ends on the next day.
          for (const date of new Set([begins, dayAfter(ends, -1), ends])) {
            const [was, is] = terms.map(it => workOn(userId, date, it))
            if (!was || !is) continue
            const { from, to } = period
            if (from === was.from || (is.from < from && from < was.from)) now.from = is.from
            if (to === was.to || (was.to < to && to < is.to)) now.to = is.to
          }
          return now.from < now.to ? now : period
        })
      }
    },
  )
  whose.onChange(({ organizationId, userIds, version }) => {
    if (version && !changesDays(termsOf(version.termsId), termsOf(whose.termsIdOf(version.ruleId)))) return
    follow(nextId(store), userIds, { organizationId, before: version?.termsId, first: getFormattedDate() })
  })
  days.onMend((rule, { first, before }) => {
    const userIds = rules.covered(rules.rule(rule.organizationId, rule.id)).map(({ userId }) => userId)
    follow(nextId(store), userIds, { organizationId: rule.organizationId, before, first })
  })
}
