import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave as leaveType } from '~/model/rules/applicationTypes'
import { byShifts, workday } from '~/model/rules/attendance/clockTypes'
import {
  isWorkday,
  leaveBetween,
  leaveOn,
  leaveThen,
  type OfDay,
  type Time,
  usualDay,
  usualHours,
  workBetween,
} from '~/model/rules/attendance/leaveHours'
import { dutyOf, isWork } from '~/model/rules/attendance/requiredWork'
import type { Worked } from '~/model/rules/attendance/workOut'
import { formatDate, getFormattedDate, readMoment, spokenDay, timestampToDateTimeString } from '~/model/rules/dates'
import { absentIn, dayAfter, momentAt } from '~/model/rules/dayMinutes'
import type { Store } from '../../core/data/database'
import type { Office } from '../../core/office'
import { type DayBook, type ExcuseRow, hasPartIn, type Taken } from './storedDays'
import type { Rules } from './storedRules'

/** Wages are paid some days after a month's end. */
export const sinceWages = () => `${dayAfter(getFormattedDate(), -10).slice(0, 7)}-01`

type Told = Pick<Worked, 'duty' | 'terms' | 'spared'> & { isGiven?: boolean; isGuess?: boolean; agreed?: OfDay }
type Range = { from: string; to: string }
/** Of an agreed one its days are written down. */
type Leave = Pick<ExcuseRow, 'userId' | 'organizationId'> & Time & { applicationId?: number }

/** Whatever else a later version says of a day. */
const hoursAsked = ({ duty }: Told) => {
  const { spans = [], rest, workDuration, isOff, isUntold, isOpen, moved } = duty ?? {}
  const asked = [spans.map(it => [it.in, it.out]), rest, workDuration, !!isOff, !!isUntold, !!isOpen, moved]
  return duty && JSON.stringify(asked)
}
const nothing: OfDay = { taken: 0, length: usualDay }
/** Of who has no shifts yet. */
const officeDay: Duty = {
  date: '',
  ruleId: 0,
  clockType: byShifts,
  dateType: workday,
  spans: usualHours.map((hours, id) => {
    const windows = { inWindow: hours, outWindow: hours, mustIn: true, mustOut: true }
    return { id, shiftId: id, in: hours[0], out: hours[1], ...windows }
  }),
  rest: [],
  isOpen: true,
  outside: 3,
}
/** From Monday on. */
const weekOf = (date: string, before = 0) => {
  const monday = dayAfter(date, -((readMoment(date).getDay() + 6) % 7) - 7 * before)
  return Array.from({ length: 7 }, (_, at) => dayAfter(monday, at))
}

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
  { calendar, staff }: Pick<Office, 'calendar' | 'staff'>,
  rules: Rules,
  days: Pick<DayBook, 'day' | 'excusesOf' | 'papersOf' | 'takenOf' | 'take' | 'touch'> & {
    settle(userId: UserId): void
    asked(userId: UserId, organizationId: OrganizationId, range: Range): (date: string) => Told
  },
) => {
  const { schedule } = rules
  const isUnplanned = (userId: UserId, date: string, { duty, terms }: Told) =>
    terms?.clockType === byShifts &&
    (!duty?.spans.length || !!duty.isOpen) &&
    schedule.shiftOn(userId, Number(terms.id), date) === undefined
  /** No plan names this day, and it may be worked. */
  const isBlank = (userId: UserId, date: string, told: Told) =>
    isUnplanned(userId, date, told) && !!dutyOf(date, told.terms!, { calendar })?.isOpen

  /** By what is known now. */
  const count = (leave: Leave, date: string, { duty, terms, spared, isGiven }: Told): OfDay => {
    const { userId, organizationId, from, to, since } = leave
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
    return leaveOn(date, duty && { ...duty, isUntold }, { from, to, since, before, isWorkday: isMeant, isGiven })
  }
  const countOn = (leave: Leave, date: string, told: Told): Taken[string] => ({
    ...(told.agreed ?? count(leave, date, told)),
    ...{ date, isOpen: told.isGuess },
  })
  const isOnLeave = (userId: UserId, organizationId: OrganizationId, from: string, to = from) =>
    days.excusesOf(userId, organizationId, from, { to }).some(it => it.type === leaveType && hasPartIn(it, from, to))
  /** Of the last eight, from Monday on; as some weeks of a rota have a shift more, the last with as many as the middle one. */
  const usualWeek = ({ userId, organizationId, from }: Leave) => {
    const first = [formatDate(new Date(from)), getFormattedDate()].sort()[0]
    const weeks = Array.from({ length: 8 }, (_, at) => weekOf(first, at + 1))
      .filter(dates => !dates.some(date => calendar(date)) && !isOnLeave(userId, organizationId, dates[0], dates[6]))
      // Their first week may have begun without a plan.
      .filter(([monday]) => days.day(userId, organizationId, dayAfter(monday, -1)))
      .map(dates => dates.map(date => days.day(userId, organizationId, date)?.duty))
      .filter(duties => duties.every(duty => duty?.clockType === byShifts) && duties.some(isWork))
    const shiftsIn = (duties: (Duty | undefined)[]) => duties.filter(isWork).length
    const counts = weeks.map(shiftsIn).sort()
    const asked = weeks.find(duties => shiftsIn(duties) === counts[(weeks.length - 1) >> 1])
    return asked && { asked, fewest: counts[0], lately: weeks.flat().filter(isWork) }
  }
  /**
   * What was agreed to for a shift stays when that is taken out of the plan: they are away, and somebody else has it. Where nobody
   * has planned yet a week asks of somebody what their usual one asked: what no plan names of it their leave has taken.
   */
  const withUsual = (leave: Leave, asked: (date: string) => Told) => {
    const { userId, organizationId } = leave
    const written = leave.applicationId ? days.takenOf(leave.applicationId) : undefined
    const taken = written ?? {}
    const isPlanned = ({ duty }: Told) => isWork(duty) && !duty.isUntold
    /** Another leave has taken the shift that stood there: nobody misses a second one. */
    const isTakenByOther = (date: string) =>
      days.excusesOf(userId, organizationId, date).some(({ type, applicationId }) => {
        const other = type === leaveType && applicationId !== leave.applicationId && days.takenOf(applicationId)
        return other && other[date]?.taken && !other[date].isOpen
      })
    const clearedIn = (week: string[], told: (date: string) => Told) => {
      const isCleared = (date: string) => taken[date]?.taken && !taken[date].isOpen && isBlank(userId, date, told(date))
      const isNew = (date: string) =>
        !taken[date]?.taken && isPlanned(told(date)) && count(leave, date, told(date)).taken
      // A shift that was moved to another day of the leave is taken there.
      return week.filter(isCleared).slice(week.filter(isNew).length)
    }
    let known: ReturnType<typeof usualWeek> | null
    const missingIn = (week: string[]) => {
      if (known === undefined) known = usualWeek(leave) ?? null
      const told = days.asked(userId, organizationId, { from: week[0], to: week[6] })
      const cleared = clearedIn(week, told)
      const all = week.flatMap((date, at) => {
        const asked = told(date)
        const { terms, spared = asked.duty } = asked
        if (!terms || calendar(date)?.isHoliday || rules.isDayOff(organizationId, date)) return []
        const usual = known ? known.asked[at] : isWorkday(date, calendar(date)) ? officeDay : undefined
        const isUsual = isWork(usual)
        const isCleared = cleared.includes(date) || (isBlank(userId, date, asked) && isTakenByOther(date))
        // An office asks for no weekend instead of another day.
        const mayBeAsked = isUsual || !!known
        const isAway = hasPartIn(leave, date) || isOnLeave(userId, organizationId, date)
        const isLeft = mayBeAsked && isAway && !isCleared && isBlank(userId, date, asked)
        // Where the plan hasn't come so far yet they will work as usual.
        const isWorked = isCleared || (spared?.isUntold ? isUsual && !isLeft : isWork(spared))
        return { date, usual, isUsual, isLeft, isWorked, isPlanned: isCleared || (isAway && isPlanned(asked)) }
      })
      const found = new Map(cleared.map((date): [string, Told] => [date, { agreed: taken[date] }]))
      const worked = all.filter(it => it.isWorked).length
      // Made for days of the leave, a plan is whole that has as many shifts as some other week, or of somebody new any.
      if (worked >= (known?.fewest ?? 0) && all.some(it => it.isPlanned)) return found
      const missing = all.filter(it => it.isUsual).length - worked
      const both = all.filter(it => it.isUsual && it.isLeft)
      const left = [...both, ...all.filter(it => it.isLeft && !it.isUsual)].slice(0, Math.max(0, missing))
      const hours = [...both, ...all.filter(it => it.isUsual && !it.isLeft)]
      for (const [at, { date }] of left.entries()) found.set(date, { duty: fitting(date, hours[at].usual!) })
      return found
    }
    /** Who changes shifts from week to week asks for leave by the one that they would have had: it begins or ends with that. */
    const fitting = (date: string, usual: Duty): Duty => {
      const [from, to] = absentIn(date, leave)
      const isWhole = from <= usual.spans[0].in && usual.spans.at(-1)!.out <= to
      const fits = ({ spans }: Duty) => spans[0].in === from || spans.at(-1)!.out === to
      return { ...((!isWhole && [usual, ...(known?.lately ?? [])].find(fits)) || usual), date }
    }
    const weeks = new Map<string, Map<string, Told>>()
    return (date: string): Told => {
      const told = asked(date)
      // Nothing is asked just now of who is locked out, and may be back soon.
      if (!told.terms && written && staff.isAway(userId, organizationId))
        return { agreed: taken[date] ?? nothing, isGuess: taken[date]?.isOpen }
      if (!isBlank(userId, date, told)) return told
      if (!hasPartIn(leave, date)) return { terms: told.terms }
      const week = weekOf(date)
      if (!weeks.has(week[0])) weeks.set(week[0], missingIn(week))
      const found = weeks.get(week[0])!.get(date)
      return { ...found, terms: told.terms, isGuess: !found?.agreed }
    }
  }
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
  const countAll = (leave: Leave, known: (date: string) => OfDay | undefined, range?: Range): Taken[string][] => {
    const all = datesOf(leave, range).map(date => ({ date, before: known(date) }))
    const open = all.filter(({ before }) => !before)
    const asked = open.length
      ? days.asked(leave.userId, leave.organizationId, { from: open[0].date, to: open.at(-1)!.date })
      : (): Told => ({})
    const told = withUsual(leave, asked)
    return all.map(({ date, before }) => (before ? { ...before, date } : countOn(leave, date, told(date))))
  }

  const allSince = (sql: Store['sql'], since: number) =>
    sql
      .prepare('SELECT *, since "from", until "to" FROM excuse WHERE type = ? AND until > ?')
      .all(leaveType, since) as ExcuseRow[]
  const hours = {
    /** What the days between two moments asked or will ask, with the night before, which may reach into the first morning; undefined without a rule. */
    dutiesBetween(
      userId: UserId,
      organizationId: OrganizationId,
      { from, to }: { from: number; to: number },
    ): Duty[] | undefined {
      const [first, last] = [dayAfter(formatDate(new Date(from)), -1), formatDate(new Date(to))]
      const asked = withUsual(
        { userId, organizationId, from, to },
        days.asked(userId, organizationId, { from: first, to: last }),
      )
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
    agree(leave: ExcuseRow, since = getFormattedDate()) {
      const before = days.takenOf(leave.applicationId)
      const found = countAll(leave, date => (before && date < since ? (before[date] ?? nothing) : undefined))
      days.take(leave.applicationId, found)
    },
    /** Their days are planned: of these it is written down what leave takes, whatever the plan leaves out later. */
    planned(userId: UserId, { from, to }: Range) {
      // A week is planned as a whole.
      const range = { from: [getFormattedDate(), weekOf(from)[0]].sort()[1], to: weekOf(to)[6] }
      for (const leave of days.papersOf(userId, range)) if (leave.type === leaveType) hours.agree(leave)
    },
    /** The same of a day that has just been worked out; as long as it asks what it asked `before`, or no plan names it, its leave stays. */
    takeOn(userId: UserId, organizationId: OrganizationId, { date, before }: { date: string; before?: Told }) {
      const told: Told = days.day(userId, organizationId, date) ?? {}
      // People were paid by what was counted then: another list of public holidays is no reason to guess anew.
      if (date < sinceWages() && isUnplanned(userId, date, told)) return
      const isFree = told.duty?.workDuration !== undefined
      // A rest that was planned since asks as little as the blank day before.
      const mayStay = told.terms?.clockType !== byShifts || isWork(told.duty)
      const isSame = mayStay && hoursAsked(before ?? {}) === hoursAsked(told)
      if (before && !isFree && (isSame || isBlank(userId, date, told))) return
      for (const leave of days.excusesOf(userId, organizationId, date)) {
        const taken = leave.type === leaveType && days.takenOf(leave.applicationId)
        if (!taken) continue
        const found = countOn(leave, date, withUsual(leave, () => told)(date))
        days.take(leave.applicationId, Object.values({ ...taken, [date]: found }))
      }
    },
    /** Once, after an update: days of earlier versions keep the hours by which people were paid. */
    takeAll(sql: Store['sql']) {
      const first = sql.prepare(`SELECT done FROM step WHERE name = 'days by what happened'`).pluck().get() as number
      const since = formatDate(new Date(first))
      for (const leave of allSince(sql, 0)) {
        const { userId, organizationId } = leave
        const works = rules.worksOn(userId, organizationId)
        const asThen = (date: string) => {
          const leaves = days.excusesOf(userId, organizationId, date).filter(({ type }) => type === leaveType)
          const isMeant = works(date) && isWorkday(date, calendar(date))
          return leaveThen(date, days.day(userId, organizationId, date)?.duty, { ...leave, leaves, isWorkday: isMeant })
        }
        const asLast = (date: string) =>
          count(leave, date, { ...days.day(userId, organizationId, date), isGiven: true })
        const found = datesOf(leave).map(date => ({
          ...(date < since ? asThen(date) : asLast(date)),
          date,
          isOpen: true,
        }))
        days.take(leave.applicationId, found)
      }
    },
    /** Once, after an update: what nobody was paid by yet goes by the rules of now. */
    takeUnpaid(sql: Store['sql']) {
      const unpaid = sinceWages()
      for (const leave of allSince(sql, momentAt(unpaid, 0))) {
        hours.agree(leave, unpaid)
        for (const date of datesOf(leave, { from: unpaid, to: getFormattedDate() }))
          if (days.day(leave.userId, leave.organizationId, date)?.duty.workDuration !== undefined)
            days.touch([leave.userId], { from: date })
      }
    },
    /**
     * Once, after an update: the last version took leave away whose shift went to somebody else. Its paper still has the hours,
     * but these may be a guess: they are planned ones if that version hadn't come yet, or if people were told since that the shift is gone.
     */
    giveBack(sql: Store['sql']) {
      const unpaid = sinceWages()
      const guessing = sql.prepare(`SELECT done FROM step WHERE name = 'agreed leave by usual weeks'`).pluck().get()
      const wasPlanned = ({ userId, applicationId }: ExcuseRow, date: string) =>
        sql
          .prepare(
            `SELECT 1 FROM "application records" a WHERE id = ? AND
               (max(data ->> 'createTime', (SELECT coalesce(max(value ->> 'time'), '') FROM json_each(data, '$.steps'))) < ?
                OR EXISTS (SELECT 1 FROM notice n JOIN notice_text t ON t.id = n.text
                  WHERE n.userId = ? AND t.id > a.id AND instr(said ->> 'name', ?)))`,
          )
          .get(
            ...[applicationId, timestampToDateTimeString(guessing as number)],
            ...[userId, `${spokenDay(readMoment(date))} 未排班`],
          )
      for (const leave of allSince(sql, momentAt(unpaid, 0))) {
        const { userId, organizationId, applicationId, from, to } = leave
        // Still earlier versions wrote none for days that nobody had planned yet, and counted them all the same.
        if (!leave.hours) continue
        const dates = datesOf(leave, { from: unpaid, to: '9999' })
        const asked = days.asked(userId, organizationId, { from: dates[0], to: dates.at(-1)! })
        /** The one of which the paper tells. */
        const shiftOn = (date: string) => {
          const { duty, terms } = asked(date)
          if (!terms || !isBlank(userId, date, { duty, terms })) return
          return terms.clockShifts
            .map(schedule => dutyOf(date, terms, { calendar, schedule }))
            .find(it => isWork(it) && workBetween(from, to, [it]) === leave.hours)
        }
        const date = dates.find(it => shiftOn(it) && wasPlanned(leave, it))
        const isElsewhere = Object.values(days.takenOf(applicationId) ?? {}).some(it => it.taken && it.date !== date)
        if (date && !isElsewhere) days.take(applicationId, [{ date, ...count(leave, date, { duty: shiftOn(date) }) }])
      }
    },

    /** Once, after an update: earlier versions didn't write down what was only guessed, as no plan had named that day yet. */
    tellGuesses(sql: Store['sql']) {
      const monday = weekOf(getFormattedDate())[0]
      for (const { userId, organizationId, applicationId, to } of allSince(sql, momentAt(monday, 0))) {
        const all = Object.values(days.takenOf(applicationId) ?? {})
        const asked = days.asked(userId, organizationId, { from: monday, to: formatDate(new Date(to)) })
        const isGuess = (date: string) => date >= monday && isBlank(userId, date, asked(date))
        days.take(
          applicationId,
          all.map(it => ({ ...it, isOpen: it.isOpen || isGuess(it.date) })),
        )
      }
    },

    /** What a leave takes of each of its days. */
    leaveDays(leave: Leave, range?: Range): Taken[string][] {
      days.settle(leave.userId)
      const [taken, today] = [leave.applicationId ? days.takenOf(leave.applicationId) : undefined, getFormattedDate()]
      const isOwn = wasHere(rules, days, leave)
      const over = (date: string) => (isOwn(date) && taken![date]) || nothing
      return countAll(leave, date => (taken && date < today ? over(date) : undefined), range)
    },
    leaveHours: (leave: Leave, range?: Range, counts: (date: string) => boolean = () => true): number =>
      Math.round(
        hours.leaveDays(leave, range).reduce((sum, { date, taken }) => sum + (counts(date) ? taken : 0), 0) / 6,
      ) / 10,
  }
  return hours
}
