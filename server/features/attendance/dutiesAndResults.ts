import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { DepartmentId, GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { away, overtime, reclock } from '~/model/rules/applicationTypes'
import {
  byApprovedPunches,
  byPunches,
  byShifts,
  fixedHours,
  freeHours,
  outOfOffice,
  publicHoliday,
  restDay,
  workday,
} from '~/model/rules/attendance/clockTypes'
import { beginningOf, overtimeOf } from '~/model/rules/attendance/overtime'
import { clockAt, type Place } from '~/model/rules/attendance/nextPunch'
import { closesAt, dutyOf, extraSpan, firstDay, freeDayType, isWork } from '~/model/rules/attendance/requiredWork'
import { type Day, judge, type Punch } from '~/model/rules/attendance/lateAndAbsent'
import { dayAfter, minutesOf, momentAt } from '~/model/rules/dayMinutes'
import { spansOf } from '~/model/rules/attendance/clockWindows'
import { isWorkday, leaveBetween, leaveOn } from '~/model/rules/attendance/leaveHours'
import { formatDate, readMoment } from '~/model/rules/dates'
import { dayFaults, dayStates, scopes } from '~/model/rules/attendance/attendanceCodes'
import { isInArea } from '~/model/rules/attendance/outsideTheArea'
import type { Office } from '../../core/office'
import type { Membership } from '../../core/people/membership'
import { type DayBook, type ExcuseRow, type KeptDay, openDayBook, type PunchRow, untoldLeave } from './storedDays'
import type { KeptRule, Rules } from './storedRules'

const task = 'attendance days'
/** Settings that decide how somebody clocks; all others hold at once. */
const clocking = ['OUT_CIRCLE_AREA_CLOCK_RESULT', 'CLOCK_IN_TAKE_PHOTOS']

/** How a rule holds for somebody. */
interface Own {
  commute?: RuleTerms
  since?: number
  isSpared?: boolean
  departmentId?: DepartmentId | null
  /** Whoever leaves after a night is still there the next morning. */
  lastDay?: string
}

interface State {
  kept?: KeptDay
  duty?: Duty
  terms?: RuleTerms
}

/** The rule asks something of them on its workdays. */
const concerns = ({ isSpared, since = 0, lastDay = '9' }: Own, date: string) =>
  !isSpared && since < momentAt(date, 1440) && date <= lastDay
const isExtra = ({ spans }: Duty) => spans[0]?.id === extraSpan
/** In minutes; a punch that is missing weighs more than any that came late. */
const faultsOf = ({ detail }: Day) =>
  detail.reduce(
    (sum, { result, time, duration }) =>
      sum + ([dayFaults.late, dayFaults.early].some(it => it === result) ? duration : time * 1440),
    0,
  )
/** Nothing, overtime for who wants it, work. */
const weightOf = (duty: Duty | undefined) => (duty?.spans.length ? (isExtra(duty) ? 1 : 2) : 0)

/**
 * What each day asked of everybody, and what they made of it. A day has one state: it follows the rule of now until it
 * matters, that is until somebody clocks, misses a punch, or it is over; from then on it is kept with its own terms.
 * Once closed it is judged by nothing else.
 */
export const openDays = (
  { store, calendar, scheduledJobs }: Pick<Office, 'store' | 'calendar' | 'scheduledJobs'>,
  rules: Rules,
) => {
  const book: DayBook = openDayBook(store)
  store.steps([untoldLeave])
  const { punchesOf, excusesOf } = book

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
      excusesOf(userId, Number(commute.organizationId), date).some(
        ({ type, from, to }) => type === overtime && from < momentAt(date, 1440) && to > momentAt(date, 0),
      )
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
  ): State => {
    const kept = book.day(userId, organizationId, date)
    if (kept?.isClosed) return { kept, ...kept }
    // Whose leaving was agreed late has worked all the same.
    const current = asked(kept ? { ...own, lastDay: undefined } : own, userId, date, { now })
    if (kept)
      return {
        kept,
        ...kept,
        duty: { ...kept.duty, isOff: isCalledOff(kept, userId, organizationId, { own, current, now }) || undefined },
      }
    // A day that went by without being kept asked nothing.
    const isPast = !isDue && closesAt(current ?? { date, spans: [] }) <= Math.min(now, scheduledJobs.doneUntil(task))
    return isPast ? {} : { duty: current, terms: own.commute }
  }

  const anew = (userId: UserId, organizationId: OrganizationId): Own => ({
    ...rules.forPerson(userId, organizationId),
    since: undefined,
  })
  /** As the day was kept, whatever the calendar says since. */
  const kindOf = (date: string, duty: Duty | undefined, isFree = !isWork(duty)) =>
    !duty ? freeDayType(calendar(date)) : duty.dateType === publicHoliday ? publicHoliday : isFree ? restDay : workday

  const judgeAnew = ({ userId, organizationId, from, to }: Omit<ExcuseRow, 'hours'>, now: number) => {
    const last = formatDate(new Date(Math.min(to, now)))
    for (let date = dayAfter(formatDate(new Date(from)), -1); date <= last; date = dayAfter(date)) {
      it.refresh(userId, organizationId, date, { now })
      refreshOthers(userId, organizationId, date, { now })
    }
  }
  /** What somebody does for one company frees them in the others, also where the day is over. */
  const refreshOthers = (userId: UserId, organizationId: OrganizationId, date: string, { now }: { now: number }) => {
    for (const other of book.keptAtOthers(userId, organizationId, date)) it.refresh(userId, other, date, { now })
  }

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
    if (!duty && !kept.isClosed) return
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
      const { kept, duty } = stateOf(userId, organizationId, date, { now, own })
      if (!duty || (kept && !duty.spans.length)) return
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
      }: { now?: number; own?: Own; isDue?: boolean; state?: State } = {},
    ): Day | undefined {
      const { kept, duty, terms } = state
      const all = punchesOf(userId, organizationId, date)
      const punches = all.filter(({ clockType }) => clockType !== outOfOffice) as Punch[]
      const applications = excusesOf(userId, organizationId, date)
      const day = duty?.spans.length ? book.judged(duty, all, applications, { userId, organizationId, now }) : undefined
      const spans = duty && (punches.length || !isExtra(duty)) ? duty.spans : []
      const isOver = now >= closesAt({ date, spans })
      const isFree = !day || (!punches.length && (isExtra(day.duty) || !!day.duty.isOff))
      /** Of a day that asked nothing, what else than the calendar was the reason. */
      const reason = (): Partial<Duty> => {
        if (!duty)
          return concerns(own, date) ? { isOff: false, ...firstDay(date, own.since) } : { isOff: true, isUntold: true }
        const { isOff = false, isOpen, isUntold = !!isOpen && !isOff, since } = duty
        return { isOff, ...firstDay(date, since && momentAt(date, since)), ...(isUntold ? { isUntold } : {}) }
      }
      const freeDay = (): Duty => ({
        date,
        ruleId: duty?.ruleId ?? terms!.id,
        clockType: duty?.clockType ?? terms!.clockType,
        dateType: kindOf(date, duty, true),
        spans: [],
        rest: [],
        outside: 3,
        ...reason(),
      })
      const then = { terms, departmentId: kept ? kept.departmentId : (own.departmentId ?? 0), now }
      if (day && !(isFree && isOver)) {
        if (kept || punches.length || day.isNormal !== dayStates.unsettled)
          book.keepDay(userId, organizationId, day.duty, { ...then, day: day.isAtAnother ? undefined : day })
      } else if (isOver && (kept || terms)) book.keepDay(userId, organizationId, freeDay(), then)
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
      const { kept, duty, terms } = stateOf(userId, organizationId, date, { now, own, isDue: true })
      const day = { isNormal: dayStates.unsettled, detail: [] }
      if (!kept && duty?.spans.length)
        book.keepDay(userId, organizationId, duty, { terms, departmentId: own.departmentId ?? 0, day, now: 0 })
    },

    /** The calendar says something else of the day: as if it always had, by the rule of then. What people have called off stays. */
    learn(
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      { now = Date.now(), by }: { now?: number; by?: RuleTerms } = {},
    ) {
      const kept = book.day(userId, organizationId, date)
      if (!kept?.terms || (kept.isClosed && kept.duty.isOff)) return
      const [terms, before] = [by ?? kept.terms, kept.duty]
      const own = rules.forPerson(userId, organizationId)
      // Earlier versions didn't write down who was spared.
      if (!before.spans.length && before.isOff === undefined && own.commute && !concerns(own, date)) return
      const first = punchesOf(userId, organizationId, date).find(({ clockType }) => clockType !== outOfOffice)
      if (!first && date >= formatDate(new Date(now))) {
        // It follows the rule of now again.
        book.forget(userId, organizationId, date)
        return void it.refresh(userId, organizationId, date, { now })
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
      const isOff = !kept.isClosed && stateOf(userId, organizationId, date, { now, own }).duty?.isOff
      const state = { kept, terms, duty: isOff ? { ...duty, isOff } : duty }
      it.refresh(userId, organizationId, date, { now, own, isDue: true, state })
      // Approved hours of a night belong to one of two days.
      for (const near of [-1, 1].map(days => dayAfter(date, days)))
        if (
          book.day(userId, organizationId, near) &&
          excusesOf(userId, organizationId, near).some(({ type }) => type === overtime)
        )
          it.refresh(userId, organizationId, near, { now })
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
        if (!found || (found.kept.isClosed && !gone)) continue
        const { kept, terms, duty, moved } = found
        for (const { id, scope } of moved) book.placePunch(id, scope)
        if (kept.isClosed) it.learn(userId, organizationId, date, { now, by: terms })
        else it.refresh(userId, organizationId, date, { now, state: { kept, terms, duty } })
      }
    },
    /** Whether that would find less fault. */
    isMended: (userId: UserId, organizationId: OrganizationId, date: string, rule: KeptRule) =>
      !!mended(userId, organizationId, date, { rule, now: Date.now() }),

    /** Somebody has planned days that had begun without a shift: they are judged by it, with the punches of then. */
    planned(userId: UserId, organizationId: OrganizationId, dates: string[], now = Date.now()) {
      const own = rules.forPerson(userId, organizationId)
      const judgeAnew = () => {
        for (const date of dates) it.learn(userId, organizationId, date, { now, by: own.commute })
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
      for (const date of near) if (!dates.includes(date)) it.refresh(userId, organizationId, date, { now, isDue: true })
    },

    /** Their leaving was agreed late: what they didn't come for after their last day was no absence. */
    leave({ userId, organizationId, lastDay }: Pick<Membership, 'userId' | 'organizationId' | 'lastDay'>) {
      const now = Date.now()
      // Free days, too: another list of public holidays may make workdays of them.
      for (const date of lastDay ? book.keptAfter(userId, organizationId, lastDay) : []) {
        const kept = book.day(userId, organizationId, date)
        if (!kept?.isClosed || punchesOf(userId, organizationId, date).length) continue
        const state = { kept, terms: kept.terms, duty: { ...kept.duty, isOff: true } }
        it.refresh(userId, organizationId, date, { now, own: {}, state })
      }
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
        .find(kept => kept?.terms && !kept.isClosed)?.terms
      if (!current || !open) return current ?? open
      const own = open.ruleCommutingParams.filter(({ code }) => clocking.includes(code))
      return {
        ...current,
        clockPositions: open.clockPositions,
        ruleCommutingParams: [...own, ...current.ruleCommutingParams.filter(({ code }) => !clocking.includes(code))],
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
      if (excuse.type === reclock && it.lost(userId, organizationId, date, { now })) {
        it.refresh(userId, organizationId, date, { now, own: anew(userId, organizationId), isDue: true })
        refreshOthers(userId, organizationId, date, { now })
      } else judgeAnew(excuse, now)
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
      } else judgeAnew(excuse, now)
    },
    isAway: (userId: UserId, organizationId: OrganizationId, now: number) =>
      excusesOf(userId, organizationId, formatDate(new Date(now))).some(
        ({ type, from, to }) => away.includes(type) && from <= now && now <= to,
      ),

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
      const duties = it.dutiesBetween(userId, organizationId, period)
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
      const end = [last, formatDate(new Date(to))].sort()[0]
      for (let date = [first, dayAfter(formatDate(new Date(from)), -1)].sort()[1]; date <= end; date = dayAfter(date)) {
        const { duty, terms } = stateOf(userId, organizationId, date, { now, own })
        const isFree = !duty && !!terms && concerns(own, date)
        const isMeant = !isFree && works(date) && isWorkday(date, calendar(date))
        found.push({ date, ...leaveOn(date, duty, { from, to, isWorkday: isMeant }) })
      }
      return found
    },
    leaveHours: (
      leave: Pick<ExcuseRow, 'userId' | 'organizationId' | 'from' | 'to'>,
      range?: { from: string; to: string },
      counts: (date: string) => boolean = () => true,
    ): number =>
      Math.round(it.leaveDays(leave, range).reduce((sum, { date, taken }) => sum + (counts(date) ? taken : 0), 0) / 6) /
      10,

    /** Moments at which something becomes certain for people under a rule: a window ends, the day is over. */
    settlingMoments({ clockShifts, clockType }: KeptRule, date: string) {
      const ends = clockShifts.flatMap(({ id, clockShiftTimeIntervals = [] }) =>
        spansOf(clockShiftTimeIntervals, id).flatMap(({ inWindow, outWindow }) => [inWindow[1] + 1, outWindow[1] + 1]),
      )
      const newDay =
        clockType === freeHours
          ? clockShifts.map(({ startNewDayClockTime = '00:00' }) => 1440 + minutesOf(startNewDayClockTime))
          : []
      return [...new Set([...ends, ...newDay, 1440])].map(minute => momentAt(date, minute))
    },
  }

  const countOvertime = (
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
  return it
}
export type Days = ReturnType<typeof openDays>

/** Judges everybody's day when a window closes, whoever never opened the page too. */
export const settleDays = ({ store, scheduledJobs }: Office, rules: Rules, days: Days) =>
  scheduledJobs.at(task, {
    // Who leaves at midnight has worked until then.
    isFirst: true,
    ends: true,
    *run({ from, to }) {
      interface Due {
        userId: UserId
        organizationId: OrganizationId
        date: string
      }
      const judge =
        ({ userId, organizationId, date }: Due) =>
        () =>
          days.refresh(userId, organizationId, date, { now: to, isDue: true })
      /** Nothing else remembers the day of somebody who never clocked. */
      const close = (person: Due) => () => {
        if (!store.attempt('a day that is over', judge(person)))
          days.keepDue(person.userId, person.organizationId, person.date, { now: to })
      }
      const closing: (() => void)[] = []
      for (const rule of rules.rules.find().filter(({ clockType }) => clockType !== outOfOffice))
        yield () => {
          const last = formatDate(new Date(to))
          for (let date = dayAfter(formatDate(new Date(from)), -2); date <= last; date = dayAfter(date))
            if (days.settlingMoments(rule, date).some(moment => moment > from && moment <= to))
              closing.push(...rules.covered(rule).map(person => close({ ...person, date })))
        }
      yield* closing
      // Days that have begun go on to their end, also where no rule knows them any more.
      yield* days.due(to).map(judge)
    },
    back: days.turnBack,
  })
