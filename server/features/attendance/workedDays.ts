import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { away, leave, overtime, reclock } from '~/model/rules/applicationTypes'
import { dayStates } from '~/model/rules/attendance/attendanceCodes'
import { byShifts, outOfOffice, publicHoliday, restDay } from '~/model/rules/attendance/clockTypes'
import { type Day, judge } from '~/model/rules/attendance/lateAndAbsent'
import { clockAt, isStillThere, type Place } from '~/model/rules/attendance/nextPunch'
import { latestOut } from '~/model/rules/attendance/reading'
import {
  closesAt,
  dutyOf,
  freeDayType,
  isExtraSpan,
  isWork,
  settlingMoments,
} from '~/model/rules/attendance/requiredWork'
import type { Facts } from '~/model/rules/attendance/facts'
import { isInArea } from '~/model/rules/attendance/outsideTheArea'
import { asksOtherwise, termsOn } from '~/model/rules/attendance/termsOfDay'
import { type Worked, workOut } from '~/model/rules/attendance/workOut'
import { firstOfLastMonth, formatDate } from '~/model/rules/dates'
import { dayAfter, minuteIn, momentAt, wholeDay } from '~/model/rules/dayMinutes'
import { nowWorkingFor } from '../../core/jobs/blockedThread'
import { turn } from '../../core/jobs/inTurns'
import type { Office } from '../../core/office'
import { openLeaveHours } from './hoursOfLeave'
import { type ExcuseRow, firstUnpaid, type KeptDay, openDayBook, type PunchRow, type Touched } from './storedDays'
import type { KeptRule, Rules } from './storedRules'
import { openFacts } from './whatHappened'
import { openWhoseRule, type WhoseRule } from './whoseRule'

/** Settings that decide how somebody clocks; all others hold at once. */
const clocking = ['OUT_CIRCLE_AREA_CLOCK_RESULT', 'CLOCK_IN_TAKE_PHOTOS']

interface Range {
  from: string
  to: string
}
interface Owned {
  id: number
  organizationId: OrganizationId
}

/** Days that follow each other, as one. */
const inRows = (days: Range[]) =>
  days
    .toSorted((one, other) => one.from.localeCompare(other.from))
    .reduce<Range[]>((all, it) => {
      const last = all.at(-1)
      if (last && it.from <= dayAfter(last.to)) last.to = [last.to, it.to].sort()[1]
      else all.push({ from: it.from, to: it.to })
      return all
    }, [])

/**
 * Everybody's days. What becomes known of one touches it; whoever asks for it next, or else the office by itself, works
 * it out anew from what happened and keeps the result.
 */
export const openDays = (office: Pick<Office, 'store' | 'staff' | 'calendar' | 'scheduledJobs'>, rules: Rules) => {
  const { store, calendar, scheduledJobs } = office
  const book = openDayBook(store)
  /** What has become known of these days isn't worked out yet. */
  const touch = (userIds: Iterable<UserId>, days: Touched) => {
    book.touch(userIds, days)
    store.after(() => soon())
  }
  /** With the days before and after, to which a night may join them. */
  const touchAround = (userIds: UserId[], { from, to = from }: Touched) => {
    touch(userIds, { from, to })
    for (const date of [dayAfter(from, -1), dayAfter(to)]) touch(userIds, { from: date, isBeside: true })
  }
  const todayAt = (now: number) => formatDate(new Date(now))

  /** As a day is kept that asked nothing. */
  const freeDay = (date: string, { duty, terms, spared }: Worked): Duty => ({
    date,
    ruleId: duty?.ruleId ?? terms!.id,
    clockType: duty?.clockType ?? terms!.clockType,
    dateType: duty?.dateType === publicHoliday ? publicHoliday : duty ? restDay : freeDayType(calendar(date)),
    spans: [],
    rest: [],
    outside: 3,
    ...(duty?.isOff ? { isOff: true } : {}),
    ...(duty?.isUntold || spared ? { isUntold: true } : {}),
  })
  const keep = (
    userId: UserId,
    organizationId: OrganizationId,
    date: string,
    { worked, now }: { worked: Worked; now: number },
  ) => {
    const { day, duty, terms, departmentId, punches, overtime } = worked
    if (!duty && !terms) return book.drop(userId, organizationId, date)
    const isFree = !day || (!punches.length && (isExtraSpan(day.duty.spans[0].id) || !!day.duty.isOff))
    if (isFree) book.keepDay(userId, organizationId, freeDay(date, worked), { terms, departmentId })
    else
      book.keepDay(userId, organizationId, day.duty, {
        terms,
        departmentId,
        day,
        isWaiting: !punches.length && day.isNormal === dayStates.unsettled,
        next: settlingMoments(day.duty).find(moment => moment > now),
      })
    if (terms) book.keepOvertime(userId, organizationId, date, overtime)
  }

  /** Work reaches over the midnight between two days, or did until now: what changes one of them may change the other. */
  const areJoined = (userId: UserId, first: string, { papers }: Facts, on: ReturnType<typeof workOut>) => {
    const next = dayAfter(first)
    const [midnight, noon] = [0, wholeDay / 2].map(minute => momentAt(next, minute))
    const isNight = (organizationId: OrganizationId) => {
      const of = (date: string) => {
        const worked = on(date).get(organizationId)
        const spans = [book.day(userId, organizationId, date), worked].flatMap(it => it?.duty?.spans ?? [])
        return { spans, punches: [...book.punchesOf(userId, organizationId, date), ...(worked?.punches ?? [])] }
      }
      return (
        of(first).spans.some(({ out }) => out > wholeDay) ||
        of(first).punches.some(({ time }) => time >= midnight) ||
        of(next).punches.some(({ time }) => time < midnight)
      )
    }
    return (
      [...on(first).keys()].some(isNight) ||
      papers.some(({ type, from, to }) => type === overtime && from < noon && to > midnight)
    )
  }
  /** Works days out, and keeps what comes of them. */
  const work = (userId: UserId, { from, to, isNamed }: Range & { isNamed(date: string): boolean }, now: number) => {
    const facts = factsOf(userId, { from, to })
    const on = workOut(facts, { from, to }, now)
    /** People were paid by them, and something has become known only of the day beside. */
    const stay = new Set<string>()
    for (let date = from; date <= to && date < firstUnpaid(); date = dayAfter(date)) {
      const isNews = (first: string) => isNamed(first) || isNamed(dayAfter(first))
      const isJoined = (first: string) => isNews(first) && areJoined(userId, first, facts, on)
      if (!isNamed(date) && ![dayAfter(date, -1), date].some(isJoined)) stay.add(date)
    }
    const counted = new Set<unknown>()
    const isOnLeave = facts.papers.some(({ type }) => type === leave)
    const ofLeave: Parameters<typeof leaveHours.takeOn>[] = []
    for (let date = dayAfter(from, -1); date <= dayAfter(to); date = dayAfter(date))
      for (const [organizationId, worked] of on(date)) {
        const isAsked = from <= date && date <= to && !stay.has(date)
        for (const { id, side, spanId, scope } of worked.punches) {
          counted.add(id)
          const press = facts.presses.find(it => it.id === id) as PunchRow
          if (isAsked) book.count(press, { date, side, spanId: Number(spanId), scope })
        }
        const before = isOnLeave ? book.day(userId, organizationId, date) : undefined
        // Tomorrow is written down once it was clocked, this evening.
        if (isAsked && (date <= todayAt(now) || worked.punches.length))
          keep(userId, organizationId, date, { worked, now })
        if (isAsked && date <= todayAt(now) && isOnLeave) ofLeave.push([userId, organizationId, { date, before }])
      }
    // It looks at the whole week.
    for (const it of ofLeave) leaveHours.takeOn(...it)
    // What neither ended one shift nor began another counts for no day.
    for (const press of facts.presses as PunchRow[]) {
      const isAsked = from <= press.date && press.date <= to && !stay.has(press.date)
      if (press.clockType !== outOfOffice && isAsked && !counted.has(press.id))
        book.count(press, { ...press, date: '' })
    }
  }
  /** Works out what has been touched; days that lie apart stay apart: nothing else is judged anew. */
  const settle = (userId: UserId, now = Date.now()) => {
    const touched = book.touchedOf(userId)
    if (!touched.length) return
    const named = touched.filter(({ isBeside }) => !isBeside)
    const isNamed = (date: string) => named.some(({ from, to }) => from <= date && date <= to)
    store.atomic(() => {
      book.untouch(userId)
      for (const range of inRows(touched)) work(userId, { ...range, isNamed }, now)
    })
  }

  const onLeave = (days: Range) =>
    office.staff.organizations
      .find()
      .flatMap(({ id }) => book.excusesIn(id, days).flatMap(({ type, userId }) => (type === leave ? userId : [])))
  /** Who can't be worked out waits for the next minute. */
  const failed = new Set<UserId>()
  /** Some of those who are touched, for one turn; true as long as there are more. */
  const settleSome = () => {
    nowWorkingFor('days of attendance')
    const begun = performance.now()
    return store.atomic(() => {
      for (const userId of book.touched()) {
        if (failed.has(userId)) continue
        if (performance.now() - begun > turn) return true
        if (!store.attempt(`the days of ${userId}`, () => settle(userId))) failed.add(userId)
      }
      return false
    })
  }
  let goesOn = false
  const soon = () => {
    if (!goesOn) setImmediate(goOn)
    goesOn = true
  }
  const goOn = () => {
    goesOn = false
    if (store.sql.open && settleSome()) soon()
  }
  // An update touches days at once.
  const whose = openWhoseRule(office, rules, { ...book, touch })
  const factsOf = openFacts(office, rules, whose, book)

  scheduledJobs.at('attendance days', {
    // Who leaves at midnight has worked until then.
    isFirst: true,
    ends: true,
    *run({ from, to }) {
      failed.clear()
      const [before, today] = [todayAt(from), todayAt(to)]
      yield () => {
        const days = { from: dayAfter(before), to: today }
        // Leave of who has no rule may take another day than was agreed.
        if (before < today) book.touch([...whose.everybody(), ...onLeave(days)], days)
        for (const { userId, date } of book.due(to)) book.touch([userId], { from: date })
      }
      const all: UserId[] = []
      yield () => void all.push(...book.touched())
      for (const userId of all) yield () => settle(userId, to)
    },
    back: book.turnBack,
  })

  const workedOn = (userId: UserId, days: Range, now: number) => workOut(factsOf(userId, days), days, now)
  const leaveHours = openLeaveHours(office, rules, { ...book, settle, asked: (...of) => it.asked(...of) })

  /** Days gone by of which a change of words says something else: of everybody, or of those alone who had clocked where they now may. */
  const rewordedBy = (
    { id, organizationId }: Owned,
    { words }: Partial<ReturnType<WhoseRule['lastChange']>> = {},
  ): { date: string; userIds?: UserId[] }[] => {
    if (!words) return []
    const days = { from: words.since, to: dayAfter(todayAt(Date.now()), -1) }
    const places = book.placesOf(organizationId, id, { ...days, isFirst: false })
    return book.datesOf(organizationId, id, days).flatMap(date => {
      const [is, would] = [words.versions, words.dated].map(all => termsOn(all, date))
      if (is === would) return []
      if (asksOtherwise(date, is, would, calendar)) return { date }
      const userIds = places.flatMap(({ userId, lon, lat, ...it }) =>
        it.date === date && isInArea(would, [lon, lat]) && !isInArea(is, [lon, lat]) ? userId : [],
      )
      return userIds.length ? { date, userIds } : []
    })
  }

  // A first day is cleared of a wrong place as soon as that is mended: who didn't clock on it at all has no fault, either.
  whose.onChange(({ organizationId, version }) => {
    if (!version) return
    const { ruleId, termsId } = version
    const [was, is] = [termsId, whose.termsIdOf(ruleId)].map(book.termsOf)
    if (JSON.stringify(was.clockPositions) === JSON.stringify(is.clockPositions)) return
    const today = todayAt(Date.now())
    const days = { from: firstOfLastMonth(today), to: dayAfter(today, -1), isFirst: true }
    for (const { userId, date, lon, lat } of book.placesOf(organizationId, ruleId, days))
      if (isInArea(is, [lon, lat])) touchAround([userId], { from: date })
  })

  const pressed: ((press: PunchRow) => void)[] = []
  const it = {
    ...book,
    touch,
    touchAround,
    add(punch: Omit<PunchRow, 'id'>) {
      const made = book.add(punch)
      // A night may have ended with it, or the next day begun.
      touch([punch.userId], { from: dayAfter(punch.date, -1), to: dayAfter(punch.date) })
      for (const told of pressed) told(made)
      return made
    },
    onPress: (told: (press: PunchRow) => void) => void pressed.push(told),
    /** Of one person at once. */
    settle,
    /** Of everybody, with the others' turns in between. */
    async settleAll() {
      while (settleSome()) await new Promise(resolve => setImmediate(resolve))
    },
    /** A rule, also when it is gone. */
    ruleThen(id: GivenId) {
      // Days that were mended have terms of their own, which were never said so.
      const said = whose.termsIdOf(Number(id))
      return rules.rules.get(id) ?? (said ? book.termsOf(said) : book.lastTerms(id))
    },

    /** A day as it stands; undefined where nothing was asked. */
    of(
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      { now = Date.now() }: { now?: number } = {},
    ): Day | undefined {
      // What nobody can change any more by coming is kept.
      if (date < dayAfter(todayAt(now), -1)) {
        settle(userId)
        return book.told(userId, organizationId, date)
      }
      return workedOn(userId, { from: date, to: date }, now)(date).get(organizationId)?.day
    },
    /** What each of these days asks, as it is known now. */
    asked(userId: UserId, organizationId: OrganizationId, { from, to }: Range, now = Date.now()) {
      const today = todayAt(now)
      settle(userId)
      const on = to >= today && workedOn(userId, { from: [from, today].sort()[1], to }, now)
      return (date: string): Pick<Worked, 'duty' | 'terms' | 'spared'> & Pick<KeptDay, 'isGiven'> => {
        const kept = date < today ? book.day(userId, organizationId, date) : undefined
        return kept ?? ((on && date >= today && on(date).get(organizationId)) || {})
      }
    },

    /** The days that may be clocked today: a night ends on the next one, and work at midnight is clocked the evening before. */
    around(userId: UserId, organizationId: OrganizationId, now = Date.now()): Day[] {
      const today = todayAt(now)
      const on = workedOn(userId, { from: dayAfter(today, -1), to: dayAfter(today) }, now)
      const [yesterday, current, tomorrow] = [-1, 0, 1].map(step => on(dayAfter(today, step)).get(organizationId))
      const opens = Math.min(...(tomorrow?.day?.duty.spans.map(({ inWindow }) => inWindow[0]) ?? []))
      /** Colleagues stand in for each other, which is planned afterwards; who is only early for their own shift waits. */
      const standingIn = () => {
        const { duty, terms } = current ?? {}
        if (duty || terms?.clockType !== byShifts || minuteIn(today, now) + 60 >= wholeDay + opens) return
        const { isSpared } = rules.forPerson(userId, organizationId)
        const extra = dutyOf(today, terms, { calendar, isSpared, isExtra: true })
        return extra && judge(extra, { punches: [], applications: [] }, now)
      }
      return [yesterday?.day, current?.day ?? standingIn(), opens < 0 ? tomorrow?.day : undefined].filter(
        day => day !== undefined,
      )
    },
    /** Yesterday's shift isn't over yet, or they haven't gone home and still may say so: who clocked out has gone, also if they forgot the morning. */
    isStillAtWork(userId: UserId, organizationId: OrganizationId, now = Date.now()) {
      const day = it.of(userId, organizationId, dayAfter(todayAt(now), -1), { now })
      if (!day) return false
      const last = day.details.at(-1)
      return (
        (isWork(day.duty) && now < closesAt(day.duty)) ||
        (!!last && isStillThere(day.details) && !last.out.time && now < latestOut(day.duty.date, last.span))
      )
    },
    /** Where a punch of this moment belongs. */
    place: (userId: UserId, organizationId: OrganizationId, now: number): Place | undefined =>
      clockAt(it.around(userId, organizationId, now), now),

    /** The rule by which somebody clocks on a day. */
    termsOn: (
      userId: UserId,
      organizationId: OrganizationId,
      date: string,
      { now = Date.now() }: { now?: number } = {},
    ): RuleTerms | undefined =>
      date < dayAfter(todayAt(now), -1)
        ? book.day(userId, organizationId, date)?.terms
        : workedOn(userId, { from: date, to: date }, now)(date).get(organizationId)?.terms,

    /** Their rule as the phone shows it: a day that has begun goes on with its own places and ways of clocking. */
    clockingRule(
      userId: UserId,
      organizationId: OrganizationId,
      current: KeptRule | undefined,
      { now = Date.now() }: { now?: number } = {},
    ): RuleTerms | undefined {
      const date = it.place(userId, organizationId, now)?.date ?? todayAt(now)
      const open = it.termsOn(userId, organizationId, date, { now })
      if (!current || !open) return current ?? open
      const own = open.ruleCommutingParams.filter(({ code }) => clocking.includes(code))
      return {
        ...current,
        clockPositions: open.clockPositions,
        ruleCommutingParams: [...own, ...current.ruleCommutingParams.filter(({ code }) => !clocking.includes(code))],
      }
    },

    isAway: (userId: UserId, organizationId: OrganizationId, now: number) =>
      book
        .excusesOf(userId, organizationId, todayAt(now))
        .some(({ type, from, to }) => away.includes(type) && from <= now && now <= to),

    /** Somebody had no rule on a day gone by: what the one asks that they have now. */
    lost(userId: UserId, organizationId: OrganizationId, date: string): Day | undefined {
      const now = Date.now()
      const joined = rules.employed(userId, organizationId)?.joined
      if (date >= todayAt(now) || !joined || date < todayAt(joined) || book.day(userId, organizationId, date)) return
      const facts = factsOf(userId, { from: date, to: date })
      const asIfRuled = (all: Facts['companies']) =>
        all.map(company => ({
          ...company,
          bound: company.bound.slice(-1).map(bound => ({ ...bound, at: 0, holdsFrom: '' })),
        }))
      const on = workOut(
        { ...facts, presses: [], companies: asIfRuled(facts.companies) },
        { from: date, to: date },
        now,
      )
      const day = on(date).get(organizationId)?.day
      return day && isWork(day.duty) && closesAt(day.duty) <= now ? day : undefined
    },

    /** An application has passed, or is taken back: the days it touches are other ones, with the night before. */
    excuse(excuse: ExcuseRow) {
      book.keepExcuse(excuse)
      if (excuse.type === leave) leaveHours.agree(excuse)
      it.touchPaper(excuse)
    },
    unexcuse(excuse: Omit<ExcuseRow, 'hours'>) {
      book.dropExcuse(excuse.applicationId)
      it.touchPaper(excuse)
    },
    touchPaper({ userId, type, from, to }: Omit<ExcuseRow, 'hours'>) {
      const [first, tomorrow] = [todayAt(from), dayAfter(todayAt(Date.now()))]
      const last = [type === reclock ? first : todayAt(to), tomorrow].sort()[0]
      if (first <= last) touchAround([userId], { from: first, to: last })
    },
    /** Somebody has planned their days from the first to the last of these, some after they had begun. */
    planned(userId: UserId, dates: string[], begun = dates) {
      const [from, to] = [dates.toSorted()[0], dates.toSorted().at(-1)]
      if (from && to) leaveHours.planned(userId, { from, to })
      for (const date of begun) touchAround([userId], { from: date })
    },

    /** Days gone by of which the last change of a rule says something else than what held for them. */
    changedBy(rule: Owned, first: string) {
      const change = whose.lastChange(rule.id, first)
      const { at = 0, people = [], isLast } = change ?? {}
      const reworded = rewordedBy(rule, change).map(({ date }) => date)
      const ofArrived = book.datesSince(rule.organizationId, people, dayAfter(todayAt(at), -1))
      const dates = [...new Set([...reworded, ...ofArrived])].sort()
      return { days: dates.length, since: dates[0], isNew: isLast }
    },
    /** It holds for them from now on; by all other days people were paid. */
    holdFrom(rule: Owned, first: string) {
      const reworded = rewordedBy(rule, whose.lastChange(rule.id, first))
      const concerned = whose.holdFrom(rule.id, first)
      const ofAll = reworded.flatMap(({ date, userIds }) => (userIds ? [] : { from: date, to: date }))
      for (const days of inRows(ofAll)) touchAround(concerned, days)
      for (const { date, userIds } of reworded) if (userIds) touchAround(userIds, { from: date })
    },
    whose,
    beganAt: whose.beganAt,
  }
  store.steps([
    { name: 'agreed leave with its days', run: leaveHours.takeAll },
    { name: 'agreed leave by usual weeks', run: leaveHours.takeUnpaid },
    { name: 'leave of days that nobody had planned', run: leaveHours.tellGuesses },
    { name: 'agreed leave whose shift had gone', run: leaveHours.giveBack },
  ])
  return { ...leaveHours, ...it }
}
export type Days = ReturnType<typeof openDays>
