import type { Duty, RuleTerms } from '~/model/records/attendance'
import { overtime } from '../applicationTypes'
import { dayOf, readMoment } from '../dates'
import { minuteIn, momentAt, wholeDay } from '../dayMinutes'
import { byApprovedPunches, byPunches, fixedHours } from './clockTypes'
import type { Bound, Company, Facts } from './facts'
import { wasShutFor } from './lateAndAbsent'
import { minus, type Range } from './minuteRanges'
import { closesAt, dutyOf, freeDayType, isWork } from './requiredWork'
import { lastOn, termsOn, type Version } from './termsOfDay'

/** Which rule, hours and plan hold for a day: those by which it began, and those that have been said of it since. */

/** What held for somebody at one moment, or holds for a day since it was mended. */
export interface Held {
  bound?: Bound
  terms?: RuleTerms
  shiftId?: number
  isOutside?: boolean
  /** From when on it has asked them, on their first day under it. */
  since?: number
}
export interface Asked extends Held {
  duty?: Duty
  spared?: Duty
  /** With the places of its presses as they were stored. */
  isGiven?: boolean
  /** Called off for them alone: its hours are no overtime. */
  isOffAlone?: boolean
  /** Called off while it ran, it was a day of work until then, in its minutes. */
  workedUntil?: number
}
const shiftIn = ({ clockShifts }: RuleTerms, shiftId: number) => clockShifts.find(({ id }) => Number(id) === shiftId)
/** Planned for a day before it was made, a shift is what it was on the day on which it was made. */
const madeSince = (versions: Version[], shiftId: number) => {
  const made = versions.find(({ terms }) => shiftIn(terms, shiftId))
  return made && shiftIn(termsOn(versions, made.holdsFrom), shiftId)
}
/** What a rule asks of a day. */
export const dutyBy = (
  { calendar, papers }: Facts,
  { id, versionsOf }: Company,
  date: string,
  { bound, terms, shiftId, isOutside, since }: Asked,
  at: number,
): Duty | undefined => {
  if (!terms || bound?.isSpared) return
  const schedule =
    shiftId === undefined ? undefined : (shiftIn(terms, shiftId) ?? madeSince(versionsOf(Number(terms.id)), shiftId))
  const around = { calendar, schedule, since }
  const duty = dutyOf(date, terms, around)
  if (duty?.isOpen && isOutside) return { ...duty, isUntold: true }
  if (duty) {
    if (terms.clockType !== fixedHours || calendar(date)?.isHoliday !== 0) return duty
    // On a working weekend the other sets' windows are open, too: the one that somebody clocked in by counts.
    const isOpen = ({ spans }: Duty) =>
      spans.some(span =>
        [span.inWindow, span.outWindow].some(([from, to]) => from <= minuteIn(date, at) && minuteIn(date, at) <= to),
      )
    const others = terms.clockShifts.flatMap(it => dutyOf(date, terms, { ...around, chosen: it.id }) ?? [])
    return isOpen(duty) ? duty : (others.find(isOpen) ?? duty)
  }
  // A day off is open for overtime that punches measure, for what was approved, and as long as it may be a workday.
  const rule = terms.overtimes.find(({ dateType }) => dateType === freeDayType(calendar(date)))
  const isApproved = () =>
    papers.some(
      ({ type, from, to, organizationId }) =>
        type === overtime && organizationId === id && from < momentAt(date, wholeDay) && to > momentAt(date, 0),
    )
  const counts =
    !!rule?.allowOvertime &&
    (rule.calculationType === byPunches || (rule.calculationType === byApprovedPunches && isApproved()))
  /** Until somebody has named the year's days, any weekend may be one that is worked for a holiday. */
  const mayBeWorked = () =>
    !calendar.knows(date) &&
    !calendar(date) &&
    [0, 6].includes(readMoment(date).getDay()) &&
    !!dutyOf(date, terms, { ...around, calendar: () => ({ exactDate: date, isHoliday: 0 }) })
  return counts || mayBeWorked() ? dutyOf(date, terms, { ...around, isExtra: true }) : undefined
}

/** What is said of a day, or had been until a moment. */
export const heldAt = (
  company: Company,
  date: string,
  until = Infinity,
  bound = boundAt(company, date, until),
): Held => {
  const { firstDay = date, lastDay = date } = company
  if (!bound?.ruleId || date < firstDay || date > lastDay) return { bound }
  const { shiftId, was, isOutside } = company.planOf(bound.ruleId, date)
  return {
    bound,
    terms: termsOn(company.versionsOf(bound.ruleId), date, { until }),
    shiftId: was.find(it => it.until > until)?.shiftId ?? shiftId,
    isOutside,
  }
}
const boundAt = ({ bound }: Company, date: string, until = Infinity) => {
  const found = lastOn(bound, date, until)
  // Mended since, it may hold from an earlier day on; then it had just begun.
  return found && until < Infinity ? { ...found, holdsFrom: dayOf(found.at) } : found
}
/** Hours that changed while a day ran: what was still to come at this minute goes by the milder ones. */
export const milderOf = (then: Duty | undefined, news: Duty | undefined, said = -Infinity): Duty | undefined => {
  if (!isWork(then) || !isWork(news) || then.spans.length !== news.spans.length) return
  if (then.workDuration !== undefined || news.workDuration !== undefined) return
  const spans = then.spans.map((span, at) => {
    const other = news.spans[at]
    const [first, last] = [
      span.in < other.in && said < other.in ? other : span,
      span.out > other.out && said < span.out ? other : span,
    ]
    return { ...span, in: first.in, inWindow: first.inWindow, out: last.out, outWindow: last.outWindow }
  })
  return spans.every(span => span.in < span.out) ? { ...then, spans } : undefined
}
/** From when on their rule has asked them, on their first day under it; one that is tried for days gone by, on their first under any. */
export const sinceOn = ({ bound: all, isGone }: Company, date: string, bound: Bound | undefined) => {
  // Who is spared has no first day.
  if (!bound || bound.isSpared) return
  const midnight = momentAt(date, 0)
  const isTried = !bound.holdsFrom || (bound.holdsFrom < dayOf(bound.at) && date !== dayOf(bound.at))
  const holds = (it: Bound | undefined) =>
    !!it?.ruleId &&
    !it.isSpared &&
    (isTried || it.ruleId === bound.ruleId || (it.ruleId < (bound.ruleId ?? 0) && isGone(it.ruleId)))
  if (holds(all.findLast(({ at }) => at <= midnight))) return
  const since = all.find(it => it.at > midnight && holds(it))?.at
  return isTried && since && dayOf(since) > date ? undefined : since
}

/** When the clock refused them as they came or went, by what held until then: nobody could know that it would be mended. */
export const shutOn = (facts: Facts, company: Company, date: string, { bound, duty, isGiven }: Asked): Range[] => {
  if (!isWork(duty) || isGiven) return []
  const { was, plannedAt = 0 } = company.planOf(Number(duty.ruleId), date)
  const changes = [
    ...company.bound.map(({ at }) => at),
    ...company.versionsOf(Number(duty.ruleId)).map(({ at }) => at),
    ...was.map(({ until }) => until),
  ]
  const isRefused = (it: Range) =>
    duty.spans.some(
      span =>
        wasShutFor(span.in, true, { window: span.inWindow, shut: [it] }) ||
        wasShutFor(span.out, false, { window: span.outWindow, shut: [it] }),
    )
  // After midnight a day that nobody had planned yet was open to whoever had begun it, and shut to all others.
  const hasBegun = () => facts.presses.some(it => it.organizationId === company.id && it.date === date)
  const midnight = momentAt(date, wholeDay)
  const afterMidnight: Range = [wholeDay, minuteIn(date, Math.min(plannedAt, momentAt(date, 2 * wholeDay)))]
  const unplanned = plannedAt > midnight && isRefused(afterMidnight) && !hasBegun() ? [afterMidnight] : []
  const [first, last] = [momentAt(date, -wholeDay / 2), closesAt(duty)]
  const ends = new Set(changes.flatMap(at => (first < at ? Math.min(at, last) : [])))
  const edges = [first, ...[...ends].sort((one, other) => one - other)]
  /** Their rule, which is made anew since; a day without any that a re-clock has opened says itself what is missing. */
  const wasDeleted = (moment: number) => !!bound?.at && company.bound.some(it => it.ruleId && it.at <= moment)
  const refused = edges.slice(1).flatMap((until, at) => {
    const held = heldAt(company, date, edges[at])
    // Before their first day under a rule nothing was missing anyway.
    if (!held.bound?.ruleId && !wasDeleted(edges[at])) return []
    const then = dutyBy(facts, company, date, held, edges[at])
    const open = then?.spans.flatMap(({ inWindow, outWindow }) => [inWindow, outWindow]) ?? []
    const shut = minus(
      [[minuteIn(date, edges[at]), minuteIn(date, until)]],
      // Their last minute is open, too.
      open.map(([from, to]): Range => [from, to + 1]),
    )
    return shut.filter(isRefused)
  })
  return [...unplanned, ...refused]
}
