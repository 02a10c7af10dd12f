import type { RuleTerms } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { overtime, reclock } from '~/model/rules/applicationTypes'
import { dayFaults, scopes } from '~/model/rules/attendance/attendanceCodes'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import type { Day } from '~/model/rules/attendance/lateAndAbsent'
import { clockAt } from '~/model/rules/attendance/nextPunch'
import { isInArea } from '~/model/rules/attendance/outsideTheArea'
import { closesAt, dutyOf, extraSpan, freeDayType, isWork } from '~/model/rules/attendance/requiredWork'
import { formatDate } from '~/model/rules/dates'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import type { Office } from '../../core/office'
import type { Membership } from '../../core/people/membership'
import type { DayBook, ExcuseRow } from './storedDays'
import type { KeptRule, Rules } from './storedRules'
import { concerns, type DayState, type Duties, type Own } from './whatDaysAsk'

/** In minutes; a punch that is missing weighs more than any that came late. */
const faultsOf = ({ detail }: Day) =>
  detail.reduce(
    (sum, { result, time, duration }) =>
      sum + ([dayFaults.late, dayFaults.early].some(it => it === result) ? duration : time * 1440),
    0,
  )

interface Parts {
  book: DayBook
  duties: Duties
  refresh(
    userId: UserId,
    organizationId: OrganizationId,
    date: string,
    how: { now: number; own?: Own; isDue?: boolean; state?: DayState },
  ): unknown
  /** In the other companies for which somebody works. */
  refreshOthers(userId: UserId, organizationId: OrganizationId, date: string, how: { now: number }): void
}

/** What becomes known of days that have begun or are over: another calendar, mended hours, a plan, an application that passes. */
export const judgingAnew = (
  { calendar }: Pick<Office, 'calendar'>,
  rules: Rules,
  { book, duties: { asked, stateOf }, refresh, refreshOthers }: Parts,
) => {
  const { punchesOf, excusesOf } = book

  /** What the hours and places of now make of a day, where that is less fault. */
  const mended = (
    userId: UserId,
    organizationId: OrganizationId,
    date: string,
    { rule: { id, clockShifts, clockPositions }, now }: { rule: KeptRule; now: number },
  ) => {
    const kept = book.day(userId, organizationId, date)
    if (!kept?.terms || kept.duty.isOff || Number(kept.terms.id) !== id) return
    const terms = { ...kept.terms, clockShifts, clockPositions }
    const punches = punchesOf(userId, organizationId, date)
    const excuses = excusesOf(userId, organizationId, date)
    const first = punches.find(({ clockType }) => clockType !== outOfOffice)
    const since = kept.duty.since && momentAt(date, kept.duty.since)
    const duty = asked({ commute: terms, since }, userId, date, { now: first?.time ?? now })
    if (!duty && kept.is !== 'closed') return
    const moved = punches.flatMap(punch =>
      punch.scope === scopes.abnormal && punch.lon !== null && isInArea(terms, [punch.lon, punch.lat!])
        ? { ...punch, scope: scopes.inside }
        : [],
    )
    const there = punches.map(punch => moved.find(({ id }) => id === punch.id) ?? punch)
    // As if it were over: who has gone home by the old hours may have left too early by the new ones.
    const end = Math.max(duty ? closesAt(duty) : 0, closesAt(kept.duty))
    const who = { userId, organizationId }
    const then = faultsOf(book.judged(kept.duty, punches, excuses, { ...who, now: end }))
    const less = duty ? faultsOf(book.judged(duty, there, excuses, { ...who, now: end })) : 0
    return less < then ? { kept, terms, duty, moved } : undefined
  }

  /** Their rule as if it had always been theirs. */
  const anew = (userId: UserId, organizationId: OrganizationId): Own => ({
    ...rules.forPerson(userId, organizationId),
    since: undefined,
  })

  const judgeTouched = ({ userId, organizationId, from, to }: Omit<ExcuseRow, 'hours'>, now: number) => {
    const last = formatDate(new Date(Math.min(to, now)))
    for (let date = dayAfter(formatDate(new Date(from)), -1); date <= last; date = dayAfter(date)) {
      refresh(userId, organizationId, date, { now })
      refreshOthers(userId, organizationId, date, { now })
    }
  }

  const days = {
    /** The calendar says something else of the day: as if it always had, by the rule of then. What people have called off stays. */
    learn(
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      { now = Date.now(), by }: { now?: number; by?: RuleTerms } = {},
    ) {
      const kept = book.day(userId, organizationId, date)
      if (!kept?.terms || (kept.is === 'closed' && kept.duty.isOff)) return
      const [terms, before] = [by ?? kept.terms, kept.duty]
      const own = rules.forPerson(userId, organizationId)
      // Earlier versions didn't write down who was spared.
      if (!before.spans.length && before.isOff === undefined && own.commute && !concerns(own, date)) return
      const first = punchesOf(userId, organizationId, date).find(({ clockType }) => clockType !== outOfOffice)
      if (!first && date >= formatDate(new Date(now))) {
        // It follows the rule of now again.
        book.forget(userId, organizationId, date)
        return void refresh(userId, organizationId, date, { now })
      }
      const since = before.since && momentAt(date, before.since)
      const duty = asked({ commute: terms, since }, userId, date, { now: first?.time ?? now }) ??
        // Whoever was there on a day that is free after all has punches to show.
        (first && dutyOf(date, terms, { calendar, since, isExtra: true })) ?? {
          ...before,
          dateType: freeDayType(calendar(date)),
          spans: [],
          isUntold: undefined,
        }
      const isOff = kept.is !== 'closed' && stateOf(userId, organizationId, date, { now, own }).duty?.isOff
      const state = { ...kept, terms, duty: isOff ? { ...duty, isOff } : duty }
      refresh(userId, organizationId, date, { now, own, isDue: true, state })
      // Approved hours of a night belong to one of two days.
      for (const near of [-1, 1].map(days => dayAfter(date, days)))
        if (
          book.day(userId, organizationId, near) &&
          excusesOf(userId, organizationId, near).some(({ type }) => type === overtime)
        )
          refresh(userId, organizationId, near, { now })
    },

    /**
     * The hours or places of their rule are mended: a day under way takes the new ones where these find less fault, and so
     * do those gone by that are named; against harsher ones each stays as it began.
     */
    correct(
      userId: UserId,
      organizationId: OrganizationId,
      rule: KeptRule,
      { now = Date.now(), gone }: { now?: number; gone?: string[] } = {},
    ) {
      const today = formatDate(new Date(now))
      for (const date of gone ?? [-1, 0, 1].map(days => dayAfter(today, days))) {
        const found = mended(userId, organizationId, date, { rule, now })
        if (!found || (found.kept.is === 'closed' && !gone)) continue
        const { kept, terms, duty, moved } = found
        for (const { id, scope } of moved) book.placePunch(id, scope)
        if (kept.is === 'closed' || !duty) days.learn(userId, organizationId, date, { now, by: terms })
        else refresh(userId, organizationId, date, { now, state: { ...kept, terms, duty } })
      }
    },
    /** Whether that would find less fault. */
    isMended: (userId: UserId, organizationId: OrganizationId, date: string, rule: KeptRule) =>
      !!mended(userId, organizationId, date, { rule, now: Date.now() }),

    /** Somebody has planned days that had begun without a shift: they are judged by it, with the punches of then. */
    planned(userId: UserId, organizationId: OrganizationId, dates: string[], now = Date.now()) {
      const own = rules.forPerson(userId, organizationId)
      const judgeAnew = () => {
        for (const date of dates) days.learn(userId, organizationId, date, { now, by: own.commute })
      }
      judgeAnew()
      // Who ended a night while nothing was known of it has begun the next day with that.
      const near = [...new Set(dates.flatMap(date => [date, dayAfter(date)]))]
      const punches = near
        .flatMap(date => punchesOf(userId, organizationId, date))
        .filter(({ spanId }) => spanId === extraSpan)
        .sort((one, other) => one.time - other.time)
      const moved = punches.filter(({ id, date, time }) => {
        const around = [-1, 0, 1].flatMap(step => {
          const day = dayAfter(formatDate(new Date(time)), step)
          const { duty } = stateOf(userId, organizationId, day, { now, own, isDue: true })
          const before = punchesOf(userId, organizationId, day).filter(punch => punch.time < time)
          return duty?.spans.length ? [book.judged(duty, before, [], { userId, organizationId, now: time })] : []
        })
        const place = clockAt(around, time)
        if (!place || place.date === date) return false
        book.movePunch(id, place.date)
        return true
      })
      if (!moved.length) return
      judgeAnew()
      for (const date of near) if (!dates.includes(date)) refresh(userId, organizationId, date, { now, isDue: true })
    },

    /** Their leaving was agreed late: what they didn't come for after their last day was no absence. */
    leave({
      userId,
      organizationId,
      lastDay,
      time = Date.now(),
    }: Pick<Membership, 'userId' | 'organizationId' | 'lastDay'> & { time?: number }) {
      const now = Date.now()
      // Free days, too: another list of public holidays may make workdays of them.
      for (const date of lastDay ? book.keptAfter(userId, organizationId, lastDay) : []) {
        // Whoever came back has days of their own again.
        if (date > formatDate(new Date(time))) continue
        const kept = book.day(userId, organizationId, date)
        if (kept?.is !== 'closed' || punchesOf(userId, organizationId, date).length) continue
        const state = { ...kept, duty: { ...kept.duty, isOff: true } }
        refresh(userId, organizationId, date, { now, own: {}, state })
      }
    },

    /** Somebody had no rule on a day gone by: what the one asks that they have now. */
    lost(
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      { now = Date.now() }: { now?: number } = {},
    ): Day | undefined {
      const joined = rules.employed(userId, organizationId)?.joined ?? Infinity
      if (momentAt(date, 1440) > now || momentAt(date, 1440) <= joined || book.day(userId, organizationId, date)) return
      const duty = asked(anew(userId, organizationId), userId, date, { now })
      return isWork(duty) && closesAt(duty) <= now
        ? book.judged(duty, [], [], { userId, organizationId, now })
        : undefined
    },

    /** An application has passed: the days it touches are judged anew, with the night before. */
    excuse(excuse: ExcuseRow, now = Date.now()) {
      book.keepExcuse(excuse)
      const { userId, organizationId, from } = excuse
      const date = formatDate(new Date(from))
      if (excuse.type === reclock && days.lost(userId, organizationId, date, { now })) {
        refresh(userId, organizationId, date, { now, own: anew(userId, organizationId), isDue: true })
        refreshOthers(userId, organizationId, date, { now })
      } else judgeTouched(excuse, now)
    },
    /** It is taken back: they are judged as if it had never been. */
    unexcuse(excuse: Omit<ExcuseRow, 'hours'>, now = Date.now()) {
      const { applicationId, userId, organizationId, type, from } = excuse
      book.dropExcuse(applicationId)
      const date = formatDate(new Date(from))
      const isLost = () =>
        !concerns(rules.forPerson(userId, organizationId), date) &&
        !punchesOf(userId, organizationId, date).length &&
        !excusesOf(userId, organizationId, date).length
      if (type === reclock && isLost()) {
        book.drop(userId, organizationId, date)
        refreshOthers(userId, organizationId, date, { now })
      } else judgeTouched(excuse, now)
    },
  }
  return days
}
