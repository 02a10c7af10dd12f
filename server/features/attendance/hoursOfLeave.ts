import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave as leaveType } from '~/model/rules/applicationTypes'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { isWorkday, leaveBetween, leaveOn } from '~/model/rules/attendance/leaveHours'
import { dutyOf, isWork } from '~/model/rules/attendance/requiredWork'
import type { Worked } from '~/model/rules/attendance/workOut'
import { formatDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import type { DayBook, ExcuseRow } from './storedDays'
import type { Rules } from './storedRules'

type Told = Pick<Worked, 'duty' | 'terms' | 'spared'>
type Leave = Pick<ExcuseRow, 'userId' | 'organizationId' | 'from' | 'to'>

/** Whether a day without set hours is worked by somebody: where no clock tells, the company's days off and the calendar do. */
export const leaveCounter = (
  rules: Rules,
  days: Pick<DayBook, 'excusesOf'>,
  { userId, organizationId }: Pick<Leave, 'userId' | 'organizationId'>,
  isWorked: (date: string) => boolean,
) => {
  const works = rules.worksOn(userId, organizationId)
  /** Between planned days one without a shift is free; who needn't clock may have one all the same. */
  const isFreeByPlan = (date: string, { ruleId, isUntold }: Duty) => {
    const { isOutside, shiftId } = rules.schedule.planOf(userId, Number(ruleId), { from: date, to: date })(date)
    return !isOutside && !(isUntold && shiftId)
  }
  return (date: string, { duty, terms, spared }: Told, leave: { from: number; to: number }) => {
    // Earlier versions called days off that didn't concern somebody, and didn't look for the plan around them.
    const isUntold = duty?.spans.length
      ? duty.isUntold
      : (duty?.isUntold || duty?.isOff) && (duty.clockType !== byShifts || !isFreeByPlan(date, duty))
    const isFree = !duty && !!terms && !spared
    const isMeant = !isFree && works(date) && isWorked(date) && !rules.isDayOff(organizationId, date)
    const excuses = duty?.workDuration === undefined ? [] : days.excusesOf(userId, organizationId, date)
    const before = excuses.filter(({ type, to }) => type === leaveType && to <= leave.from)
    return leaveOn(date, duty && { ...duty, isUntold }, { ...leave, before, isWorkday: isMeant })
  }
}

/** What leave takes of the days that it touches. */
export const openLeaveHours = (
  { calendar }: Pick<Office, 'calendar'>,
  rules: Rules,
  days: Pick<DayBook, 'excusesOf'> & {
    asked(userId: UserId, organizationId: OrganizationId, range: { from: string; to: string }): (date: string) => Told
  },
) => {
  const hours = {
    /** What the days between two moments asked or will ask, with the night before, which may reach into the first morning; undefined without a rule. */
    dutiesBetween(
      userId: UserId,
      organizationId: OrganizationId,
      { from, to }: { from: number; to: number },
    ): Duty[] | undefined {
      const [first, last] = [dayAfter(formatDate(new Date(from)), -1), formatDate(new Date(to))]
      const asked = days.asked(userId, organizationId, { from: first, to: last })
      const duties: Duty[] = []
      const shiftOn = (date: string, { id: ruleId, clockShifts }: RuleTerms) => {
        const { shiftId } = rules.schedule.planOf(userId, Number(ruleId), { from: date, to: date })(date)
        return clockShifts.find(({ id }) => Number(id) === shiftId)
      }
      let isKnown = false
      for (let date = first; date <= last; date = dayAfter(date)) {
        const { duty, terms, spared } = asked(date)
        isKnown ||= !!(duty ?? terms)
        // The form tells who needn't clock what their rule asks of the others.
        const isSpared = duty?.isUntold && !duty.spans.length && terms
        const usual =
          spared ?? (isSpared ? dutyOf(date, terms, { calendar, schedule: shiftOn(date, terms) }) : undefined)
        const shown = usual ? { ...usual, isUntold: true } : duty
        if (isWork(shown)) duties.push(shown)
      }
      return isKnown ? duties : undefined
    },
    /** What the form of a leave counts. */
    formHours(userId: UserId, organizationId: OrganizationId, period: { from: number; to: number }): number {
      const duties = hours.dutiesBetween(userId, organizationId, period)
      const { commute } = rules.forPerson(userId, organizationId)
      return duties
        ? leaveBetween(period.from, period.to, duties, commute?.clockType)
        : hours.leaveHours({ userId, organizationId, ...period })
    },

    /** What a leave takes of each of its days, the night before included, which may reach into the first morning. */
    leaveDays(
      { userId, organizationId, from, to }: Leave,
      { from: first, to: last }: { from: string; to: string } = { from: '', to: '9999' },
    ): (ReturnType<typeof leaveOn> & { date: string })[] {
      const count = leaveCounter(rules, days, { userId, organizationId }, date => isWorkday(date, calendar(date)))
      const found = []
      const begin = [first, dayAfter(formatDate(new Date(from)), -1)].sort()[1]
      const end = [last, formatDate(new Date(to))].sort()[0]
      if (begin > end) return []
      const asked = days.asked(userId, organizationId, { from: begin, to: end })
      for (let date = begin; date <= end; date = dayAfter(date))
        found.push({ date, ...count(date, asked(date), { from, to }) })
      return found
    },
    leaveHours: (
      leave: Leave,
      range?: { from: string; to: string },
      counts: (date: string) => boolean = () => true,
    ): number =>
      Math.round(
        hours.leaveDays(leave, range).reduce((sum, { date, taken }) => sum + (counts(date) ? taken : 0), 0) / 6,
      ) / 10,
  }
  return hours
}
