import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave as leaveType } from '~/model/rules/applicationTypes'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { isWorkday, leaveBetween, leaveOn, leaveThen, type OfDay, usualDay } from '~/model/rules/attendance/leaveHours'
import { dutyOf, isWork } from '~/model/rules/attendance/requiredWork'
import type { Worked } from '~/model/rules/attendance/workOut'
import { formatDate, getFormattedDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import type { Store } from '../../core/data/database'
import type { Office } from '../../core/office'
import { type DayBook, type ExcuseRow, firstUnpaid, type Taken } from './storedDays'
import type { Rules } from './storedRules'

type Told = Pick<Worked, 'duty' | 'terms' | 'spared'> & { isGiven?: boolean }
type Range = { from: string; to: string }
/** Of an agreed one its days are written down. */
type Leave = Pick<ExcuseRow, 'userId' | 'organizationId' | 'from' | 'to'> & { applicationId?: number }

/** Whatever else a later version says of a day. */
const hoursAsked = ({ duty }: Told) => {
  const { spans = [], rest, workDuration, isOff, isUntold, isOpen } = duty ?? {}
  const asked = [spans.map(it => [it.in, it.out]), rest, workDuration, !!isOff, !!isUntold, !!isOpen]
  return duty && JSON.stringify(asked)
}
const nothing: OfDay = { taken: 0, length: usualDay }

/** That somebody had left by then may be agreed to later; days on which they still came have asked them all the same. */
export const wasHere = (
  rules: Rules,
  days: Pick<DayBook, 'day'>,
  { userId, organizationId }: Pick<Leave, 'userId' | 'organizationId'>,
) => {
  const works = rules.worksOn(userId, organizationId)
  return (date: string) => works(date) || isWork(days.day(userId, organizationId, date)?.duty)
}

/** What leave takes of the days that it touches. */
export const openLeaveHours = (
  { calendar }: Pick<Office, 'calendar'>,
  rules: Rules,
  days: Pick<DayBook, 'day' | 'excusesOf' | 'papersOf' | 'takenOf' | 'take'> & {
    settle(userId: UserId): void
    asked(userId: UserId, organizationId: OrganizationId, range: Range): (date: string) => Told
  },
) => {
  const { schedule } = rules
  /** No plan names this day. */
  const isBlank = (userId: UserId, date: string, { duty, terms }: Told) =>
    terms?.clockType === byShifts &&
    (!duty?.spans.length || !!duty.isOpen) &&
    schedule.shiftOn(userId, Number(terms.id), date) === undefined &&
    !!dutyOf(date, terms, { calendar })?.isOpen

  /** By what is known now. */
  const count = (leave: Leave, date: string, { duty, terms, spared, isGiven }: Told): OfDay => {
    const { userId, organizationId, from, to } = leave
    // Earlier versions called days off that didn't concern somebody, and didn't look for the plan around them.
    const isFreeByPlan = ({ ruleId, isUntold }: Duty) => {
      const { isOutside, shiftId } = schedule.planOf(userId, Number(ruleId), { from: date, to: date })(date)
      return !isOutside && !(isUntold && shiftId)
    }
    const isUntold =
      isGiven && duty && !duty.spans.length
        ? (duty.isUntold || duty.isOff) && (duty.clockType !== byShifts || !isFreeByPlan(duty))
        : duty?.isUntold
    const isFree = !duty && !!terms && !spared
    const isMeant =
      !isFree &&
      rules.worksOn(userId, organizationId)(date) &&
      isWorkday(date, calendar(date)) &&
      !rules.isDayOff(organizationId, date)
    const excuses = duty?.workDuration === undefined ? [] : days.excusesOf(userId, organizationId, date)
    const before = excuses.filter(it => it.type === leaveType && it.to <= from)
    return leaveOn(date, duty && { ...duty, isUntold }, { from, to, before, isWorkday: isMeant, isGiven })
  }
  /** Who is on leave is often left out of the plan: a day that it doesn't name stays as it was when the leave was agreed, by the calendar or free. */
  const countAgreed = (leave: Leave, date: string, told: Told, { [date]: agreed = { ...nothing, date } }: Taken) =>
    isBlank(leave.userId, date, told) ? (agreed.isOpen ? count(leave, date, {}) : agreed) : count(leave, date, told)
  /** With the night before, which may reach into the first morning. */
  const datesOf = ({ from, to }: Leave, range: Range = { from: '', to: '9999' }) => {
    const dates: string[] = []
    const last = [range.to, formatDate(new Date(to))].sort()[0]
    for (
      let date = [range.from, dayAfter(formatDate(new Date(from)), -1)].sort()[1];
      date <= last;
      date = dayAfter(date)
    )
      dates.push(date)
    return dates
  }

  /** Of all its days, but those of which is known what it takes. */
  const countAll = (leave: Leave, known: (date: string) => OfDay | undefined) => {
    const { userId, organizationId } = leave
    const all = datesOf(leave).map(date => ({ date, before: known(date) }))
    const open = all.filter(({ before }) => !before)
    const asked = open.length
      ? days.asked(userId, organizationId, { from: open[0].date, to: open.at(-1)!.date })
      : (): Told => ({})
    return all.map(({ date, before }): Taken[string] => {
      if (before) return { ...before, date }
      const told = asked(date)
      const found = { date, ...count(leave, date, told) }
      const isOutside = () => schedule.planOf(userId, Number(told.terms!.id), { from: date, to: date })(date).isOutside
      return isBlank(userId, date, told) && (found.taken || isOutside()) ? { ...found, isOpen: true } : found
    })
  }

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

    /** Writes down what a leave takes that has just been agreed to; ended early, it keeps the days that are over. */
    agree(leave: ExcuseRow) {
      const [before, today] = [days.takenOf(leave.applicationId), getFormattedDate()]
      const found = countAll(leave, date => (before && date < today ? (before[date] ?? nothing) : undefined))
      days.take(leave.applicationId, found)
    },
    /** Whoever plans most days of a leave that was agreed before has planned it whole: days left out are free. */
    planned(userId: UserId) {
      const today = getFormattedDate()
      for (const { type, applicationId, ...leave } of days.papersOf(userId, { from: today, to: '9999-12-30' })) {
        const taken = (type === leaveType && days.takenOf(applicationId)) || {}
        const open = Object.values(taken).filter(it => it.isOpen && it.taken)
        if (!open.length) continue
        const asked = days.asked(userId, leave.organizationId, { from: open[0].date, to: open.at(-1)!.date })
        const blank = open.filter(({ date }) => isBlank(userId, date, asked(date)))
        if (2 * blank.length >= open.length) continue
        for (const day of blank)
          if (day.date > today) Object.assign(day, count(leave, day.date, asked(day.date)), { isOpen: false })
        days.take(applicationId, Object.values(taken))
      }
    },
    /** The same of a day that has just been worked out; as long as it asks what it asked `before`, its leave stays. */
    takeOn(userId: UserId, organizationId: OrganizationId, { date, before }: { date: string; before?: Told }) {
      const told: Told = days.day(userId, organizationId, date) ?? {}
      const isFree = told.duty?.workDuration !== undefined
      if (before && !isFree && hoursAsked(before) === hoursAsked(told)) return
      for (const leave of days.excusesOf(userId, organizationId, date)) {
        const taken = leave.type === leaveType && days.takenOf(leave.applicationId)
        if (!taken) continue
        const found = { ...taken[date], ...countAgreed(leave, date, told, taken), date }
        days.take(leave.applicationId, Object.values({ ...taken, [date]: found }))
      }
    },
    /** Once, after an update: days of earlier versions keep the hours by which people were paid. */
    takeAll(sql: Store['sql']) {
      const first = sql.prepare(`SELECT done FROM step WHERE name = 'days by what happened'`).pluck().get() as number
      const [since, unpaid] = [formatDate(new Date(first)), firstUnpaid()]
      const all = sql.prepare('SELECT *, since "from", until "to" FROM excuse WHERE type = ?').all(leaveType)
      for (const leave of all as ExcuseRow[]) {
        const { userId, organizationId } = leave
        const works = rules.worksOn(userId, organizationId)
        const asThen = (date: string) => {
          const leaves = days.excusesOf(userId, organizationId, date).filter(({ type }) => type === leaveType)
          const isMeant = works(date) && isWorkday(date, calendar(date))
          return leaveThen(date, days.day(userId, organizationId, date)?.duty, { ...leave, leaves, isWorkday: isMeant })
        }
        const asLast = (date: string) =>
          count(leave, date, { ...days.day(userId, organizationId, date), isGiven: true })
        const found = countAll(leave, date => (date < since ? asThen(date) : date < unpaid ? asLast(date) : undefined))
        days.take(leave.applicationId, found)
      }
    },

    /** What a leave takes of each of its days. */
    leaveDays(leave: Leave, range?: Range): (OfDay & { date: string })[] {
      const { userId, organizationId, applicationId } = leave
      const [dates, today] = [datesOf(leave, range), getFormattedDate()]
      const isOwn = wasHere(rules, days, leave)
      days.settle(userId)
      const taken = applicationId ? days.takenOf(applicationId) : undefined
      const open = dates.filter(date => !taken || date >= today)
      const asked = open.length
        ? days.asked(userId, organizationId, { from: open[0], to: open.at(-1)! })
        : (): Told => ({})
      return dates.map(date => {
        if (!taken) return { date, ...count(leave, date, asked(date)) }
        const over = (isOwn(date) && taken[date]) || nothing
        return { ...(date < today ? over : countAgreed(leave, date, asked(date), taken)), date }
      })
    },
    leaveHours: (leave: Leave, range?: Range, counts: (date: string) => boolean = () => true): number =>
      Math.round(
        hours.leaveDays(leave, range).reduce((sum, { date, taken }) => sum + (counts(date) ? taken : 0), 0) / 6,
      ) / 10,
  }
  return hours
}
