import type { Duty } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave } from '~/model/rules/applicationTypes'
import { isWorkday, leaveBetween, leaveOn } from '~/model/rules/attendance/leaveHours'
import { isWork } from '~/model/rules/attendance/requiredWork'
import { formatDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import type { DayBook, ExcuseRow } from './storedDays'
import type { Rules } from './storedRules'
import { concerns, type Duties } from './whatDaysAsk'

/** What leave takes of the days that it touches. */
export const openLeaveHours = (
  { calendar }: Pick<Office, 'calendar'>,
  rules: Rules,
  { duties: { asked, stateOf }, excusesOf }: { duties: Duties } & Pick<DayBook, 'excusesOf'>,
) => {
  const hours = {
    /** What the days between two moments asked or will ask, with the night before, which may reach into the first morning; undefined without a rule. */
    dutiesBetween(
      userId: UserId,
      organizationId: OrganizationId,
      { from, to, now = Date.now(), isDue = true }: { from: number; to: number; now?: number; isDue?: boolean },
    ): Duty[] | undefined {
      const { commute } = rules.forPerson(userId, organizationId)
      const duties: Duty[] = []
      let isKnown = false
      for (
        let date = dayAfter(formatDate(new Date(from)), -1);
        date <= formatDate(new Date(to));
        date = dayAfter(date)
      ) {
        const { duty, terms } = stateOf(userId, organizationId, date, { now, own: { commute }, isDue })
        isKnown ||= !!(duty ?? terms)
        // The form tells who needn't clock what their rule asks of the others.
        const shown = duty?.isUntold && duty.isOff ? asked({ commute: terms }, userId, date, { now }) : duty
        if (isWork(shown)) duties.push(shown)
      }
      return isKnown ? duties : undefined
    },
    /** What the form of a leave counts; undefined without a rule. */
    formHours(
      userId: UserId,
      organizationId: OrganizationId,
      period: { from: number; to: number; isDue: boolean },
    ): number | undefined {
      const duties = hours.dutiesBetween(userId, organizationId, period)
      const { commute } = rules.forPerson(userId, organizationId)
      return duties && leaveBetween(period.from, period.to, duties, commute?.clockType)
    },

    /** What a leave takes of each of its days, the night before included, which may reach into the first morning. */
    leaveDays(
      { userId, organizationId, from, to }: Pick<ExcuseRow, 'userId' | 'organizationId' | 'from' | 'to'>,
      { from: first, to: last }: { from: string; to: string } = { from: '', to: '9999' },
    ): (ReturnType<typeof leaveOn> & { date: string })[] {
      const now = Date.now()
      const own = rules.forPerson(userId, organizationId)
      const works = rules.worksOn(userId, organizationId)
      const found = []
      const firstDay = formatDate(new Date(from))
      const leaves = excusesOf(userId, organizationId, firstDay).filter(({ type }) => type === leave)
      const end = [last, formatDate(new Date(to))].sort()[0]
      for (let date = [first, dayAfter(firstDay, -1)].sort()[1]; date <= end; date = dayAfter(date)) {
        const { duty, terms } = stateOf(userId, organizationId, date, { now, own })
        const isFree = !duty && !!terms && concerns(own, date)
        const isMeant = !isFree && works(date) && isWorkday(date, calendar(date))
        found.push({ date, ...leaveOn(date, duty, { from, to, isWorkday: isMeant, leaves }) })
      }
      return found
    },
    leaveHours: (
      leave: Pick<ExcuseRow, 'userId' | 'organizationId' | 'from' | 'to'>,
      range?: { from: string; to: string },
      counts: (date: string) => boolean = () => true,
    ): number =>
      Math.round(
        hours.leaveDays(leave, range).reduce((sum, { date, taken }) => sum + (counts(date) ? taken : 0), 0) / 6,
      ) / 10,
  }
  return hours
}
