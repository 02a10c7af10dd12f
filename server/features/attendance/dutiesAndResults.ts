import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { away } from '~/model/rules/applicationTypes'
import { dayStates } from '~/model/rules/attendance/attendanceCodes'
import { outOfOffice, publicHoliday, restDay, workday } from '~/model/rules/attendance/clockTypes'
import type { Day, Punch } from '~/model/rules/attendance/lateAndAbsent'
import { clockAt, type Place } from '~/model/rules/attendance/nextPunch'
import { closesAt, firstDay, freeDayType, isWork } from '~/model/rules/attendance/requiredWork'
import { formatDate } from '~/model/rules/dates'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import { judgingAnew } from './daysJudgedAnew'
import { openLeaveHours } from './hoursOfLeave'
import { overtimeCounter } from './overtimeOfDays'
import { openDayBook, type PunchRow, untoldDays } from './storedDays'
import type { KeptRule, Rules } from './storedRules'
import { concerns, type DayState, isExtra, openDuties, type Own } from './whatDaysAsk'

/** Settings that decide how somebody clocks; all others hold at once. */
const clocking = ['OUT_CIRCLE_AREA_CLOCK_RESULT', 'CLOCK_IN_TAKE_PHOTOS']

/** What each day asked of everybody, and what they made of it. */
export const openDays = (office: Pick<Office, 'store' | 'calendar' | 'scheduledJobs'>, rules: Rules) => {
  const { store, calendar } = office
  const book = openDayBook(store)
  store.steps([untoldDays])
  const { punchesOf, excusesOf } = book

  const duties = openDuties(office, rules, book)
  const { asked, stateOf } = duties
  const countOvertime = overtimeCounter(book, duties)

  /** As the day was kept, whatever the calendar says since. */
  const kindOf = (date: string, duty: Duty | undefined, isFree = !isWork(duty)) =>
    !duty ? freeDayType(calendar(date)) : duty.dateType === publicHoliday ? publicHoliday : isFree ? restDay : workday

  /** As a day is kept that asked nothing. */
  const freeDay = (date: string, { duty, terms }: DayState, own: Own): Duty => {
    /** What else than the calendar it was. */
    const reason = (): Partial<Duty> => {
      if (!duty)
        return concerns(own, date) ? { isOff: false, ...firstDay(date, own.since) } : { isOff: true, isUntold: true }
      const { isOff = false, isOpen, isUntold = !!isOpen && !isOff, since } = duty
      return { isOff, ...firstDay(date, since && momentAt(date, since)), ...(isUntold ? { isUntold } : {}) }
    }
    return {
      date,
      ruleId: duty?.ruleId ?? terms!.id,
      clockType: duty?.clockType ?? terms!.clockType,
      dateType: kindOf(date, duty, true),
      spans: [],
      rest: [],
      outside: 3,
      ...reason(),
    }
  }

  /** What somebody does for one company frees them in the others, also where the day is over. */
  const refreshOthers = (userId: UserId, organizationId: OrganizationId, date: string, { now }: { now: number }) => {
    for (const other of book.keptAtOthers(userId, organizationId, date)) it.refresh(userId, other, date, { now })
  }

  const it = {
    ...book,
    add(punch: Omit<PunchRow, 'id'>) {
      const made = book.add(punch)
      refreshOthers(punch.userId, punch.organizationId, punch.date, { now: Date.now() })
      return made
    },
    asked,
    /** A rule, also when it is gone. */
    ruleThen: (id: GivenId) => rules.rules.get(id) ?? book.lastTerms(id),

    /** A day as it stands; undefined where nothing was asked. */
    of(
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      { now = Date.now(), own = rules.forPerson(userId, organizationId) }: { now?: number; own?: Own } = {},
    ): Day | undefined {
      const { is, duty } = stateOf(userId, organizationId, date, { now, own })
      if (!duty || (is !== 'following' && !duty.spans.length)) return
      return book.judged(duty, punchesOf(userId, organizationId, date), excusesOf(userId, organizationId, date), {
        userId,
        organizationId,
        now,
      })
    },

    /** Judges a day anew and keeps what is certain; `isDue` when its time has just come. */
    refresh(
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      {
        now = Date.now(),
        own = rules.forPerson(userId, organizationId),
        isDue = false,
        state = stateOf(userId, organizationId, date, { now, own, isDue }),
      }: { now?: number; own?: Own; isDue?: boolean; state?: DayState } = {},
    ): Day | undefined {
      const { duty, terms } = state
      const isKept = state.is !== 'following'
      const all = punchesOf(userId, organizationId, date)
      const punches = all.filter(({ clockType }) => clockType !== outOfOffice) as Punch[]
      const applications = excusesOf(userId, organizationId, date)
      const day = duty?.spans.length ? book.judged(duty, all, applications, { userId, organizationId, now }) : undefined
      const spans = duty && (punches.length || !isExtra(duty)) ? duty.spans : []
      const isOver = now >= closesAt({ date, spans })
      const isFree = !day || (!punches.length && (isExtra(day.duty) || !!day.duty.isOff))
      const then = { terms, departmentId: isKept ? state.departmentId : (own.departmentId ?? 0), now }
      if (day && !(isFree && isOver)) {
        if (isKept || punches.length || day.isNormal !== dayStates.unsettled)
          book.keepDay(userId, organizationId, day.duty, { ...then, day: day.isAtAnother ? undefined : day })
      } else if (isOver && (isKept || terms)) book.keepDay(userId, organizationId, freeDay(date, state, own), then)
      countOvertime(userId, organizationId, date, {
        now,
        day,
        type: kindOf(date, duty),
        punches,
        applications,
        terms,
        own,
      })
      return day
    },

    /** It couldn't be judged when its time had come: it stays open as it was asked, and is due until it can. */
    keepDue(userId: UserId, organizationId: OrganizationId, date: string, { now }: { now: number }) {
      const own = rules.forPerson(userId, organizationId)
      const { is, duty, terms } = stateOf(userId, organizationId, date, { now, own, isDue: true })
      const day = { isNormal: dayStates.unsettled, detail: [] }
      if (is === 'following' && duty?.spans.length)
        book.keepDay(userId, organizationId, duty, { terms, departmentId: own.departmentId ?? 0, day, now: 0 })
    },

    /** The days that may be clocked today: a night ends on the next one, and work at midnight is clocked the evening before. */
    around(userId: UserId, organizationId: OrganizationId, now = Date.now()): Day[] {
      const today = formatDate(new Date(now))
      const own = rules.forPerson(userId, organizationId)
      const [yesterday, current, tomorrow] = [-1, 0, 1].map(days =>
        it.of(userId, organizationId, dayAfter(today, days), { now, own }),
      )
      return [
        yesterday,
        current,
        tomorrow?.duty.spans.some(({ inWindow }) => inWindow[0] < 0) ? tomorrow : undefined,
      ].filter(day => day !== undefined)
    },
    /** Yesterday's shift isn't over yet. */
    isOnNightShift(userId: UserId, organizationId: OrganizationId, now = Date.now()) {
      const duty = it.of(userId, organizationId, dayAfter(formatDate(new Date(now)), -1), { now })?.duty
      return isWork(duty) && now < closesAt(duty)
    },
    /** Where a punch of this moment belongs. */
    place: (userId: UserId, organizationId: OrganizationId, now: number): Place | undefined =>
      clockAt(it.around(userId, organizationId, now), now),

    /** The rule by which somebody clocks on a day: their own of now, until the day is kept. */
    termsOn: (
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      { now = Date.now() }: { now?: number } = {},
    ): RuleTerms | undefined =>
      stateOf(userId, organizationId, date, { now, own: rules.forPerson(userId, organizationId) }).terms,

    /** Their rule as the phone shows it: a day that has begun goes on with its own places and ways of clocking. */
    clockingRule(
      userId: UserId,
      organizationId: OrganizationId,
      current: KeptRule | undefined,
      { now = Date.now() }: { now?: number } = {},
    ): RuleTerms | undefined {
      const today = formatDate(new Date(now))
      const date = it.place(userId, organizationId, now)?.date
      const open = [date ?? today, today, dayAfter(today, -1)]
        .map(date => book.day(userId, organizationId, date))
        .find(kept => kept?.terms && kept.is !== 'closed')?.terms
      if (!current || !open) return current ?? open
      const own = open.ruleCommutingParams.filter(({ code }) => clocking.includes(code))
      return {
        ...current,
        clockPositions: open.clockPositions,
        ruleCommutingParams: [...own, ...current.ruleCommutingParams.filter(({ code }) => !clocking.includes(code))],
      }
    },

    isAway: (userId: UserId, organizationId: OrganizationId, now: number) =>
      excusesOf(userId, organizationId, formatDate(new Date(now))).some(
        ({ type, from, to }) => away.includes(type) && from <= now && now <= to,
      ),
  }
  return {
    ...it,
    ...openLeaveHours(office, rules, { duties, excusesOf }),
    ...judgingAnew(office, rules, { book, duties, refresh: it.refresh, refreshOthers }),
  }
}
export type Days = ReturnType<typeof openDays>
