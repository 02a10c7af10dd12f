import type { CalendarDay, ClockShift, OvertimeRule, RuleTerms } from '~/model/records/attendance'
import { dayOf } from '../dates'
import { byShifts } from './clockTypes'
import { dutyOf, freeDayType } from './requiredWork'

/**
 * What a rule asks of a day, and whose it is: all that has been said and holds from that day or an earlier one, in the
 * order in which it was said. Each change puts in only what it changed.
 */

/** Something that was said at a moment, and the first day for which it holds. */
export interface Said {
  at: number
  holdsFrom: string
}
/** What a rule has said since a moment. */
export interface Version extends Said {
  terms: RuleTerms
}

type Entry = Record<string, unknown>
/** Those of a list that have no number of their own go by what they are about. */
const keyOf = ({ dateType, code, id }: Entry) => String(dateType ?? code ?? id)
const isSame = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other)
const byKey = (list: Entry[]) => new Map(list.map(entry => [keyOf(entry), entry]))

const mixed = (given: Entry, before: Entry, after: Entry, mix = (_: unknown, __: unknown, now: unknown) => now) => {
  const names = [...new Set([...Object.keys(given), ...Object.keys(after)])]
  const of = (name: string) =>
    isSame(before[name], after[name]) ? given[name] : mix(given[name], before[name], after[name])
  return Object.fromEntries(names.map(name => [name, of(name)]))
}
const mixedList = (given: unknown, before: unknown, after: unknown): unknown => {
  if (![given, before, after].every(Array.isArray)) return after
  const [own, was, is] = [given, before, after].map(list => byKey(list as Entry[]))
  const kept = [...own].flatMap(([key, entry]) =>
    !was.has(key) ? entry : is.has(key) ? mixed(entry, was.get(key)!, is.get(key)!) : [],
  )
  return [...kept, ...[...is].flatMap(([key, entry]) => (was.has(key) || own.has(key) ? [] : entry))]
}

const known = new WeakMap<RuleTerms, { given: RuleTerms; before: RuleTerms; isPaid: boolean; found: RuleTerms }[]>()
/** What was paid stays as it was; what wasn't may be from now on. */
const keptPay = (before: OvertimeRule[], after: OvertimeRule[]) =>
  after.map(it => before.find(({ dateType, allowOvertime }) => dateType === it.dateType && allowOvertime) ?? it)
/** These terms, with what changed from some to others; the same ones each time, as they are compared by identity. */
const withChange = (given: RuleTerms, before: RuleTerms, after: RuleTerms, isPaid = true): RuleTerms => {
  if (given === before && isPaid) return after
  if (!known.has(after)) known.set(after, [])
  const all = known.get(after)!
  const last = all.find(it => it.given === given && it.before === before && it.isPaid === isPaid)
  if (last) return last.found
  const said = isPaid ? after : { ...after, overtimes: keptPay(before.overtimes, after.overtimes) }
  const made = mixed(given as never, before as never, said as never, mixedList) as never as RuleTerms
  const found = [given, after].find(it => isSame(it, made)) ?? made
  all.push({ given, before, isPaid, found })
  return found
}

/** What a rule says of a day, as far as it had been said by a moment. */
export const termsOn = (versions: Version[], date: string, { until = Infinity, first = versions[0]?.terms } = {}) =>
  versions.reduce((terms, { at, holdsFrom, terms: after }, index) => {
    if (!index || at > until || holdsFrom > date) return terms
    // Nobody loses the overtime of a day that they have begun.
    const isPaid = holdsFrom < date || date !== dayOf(at)
    return withChange(terms, versions[index - 1].terms, after, isPaid)
  }, first)
/** Whose rule it is on a day, as far as it had been said by a moment. */
export const lastOn = <T extends Said>(all: T[], date: string, until = Infinity) =>
  all.findLast(({ at, holdsFrom }) => at <= until && holdsFrom <= date)

/** All else, such as its name and when it reminds, changes no day. */
const counting = ['OUT_CIRCLE_AREA_CLOCK_RESULT', 'LEAVE_BACK_NEED_CLOCK_IN']
const aboutDays = ({ name: _, selfChooseShift: __, ruleCommutingParams, ...more }: RuleTerms) => ({
  ...more,
  params: ruleCommutingParams.filter(({ code }) => counting.includes(code)),
})
export const changesDays = (before: RuleTerms, after: RuleTerms) =>
  before !== after && !isSame(aboutDays(before), aboutDays(after))

/** Whether a day would be another one, whatever shift it has; nobody had one that is new. */
export const asksOtherwise = (
  date: string,
  one: RuleTerms,
  other: RuleTerms,
  calendar: (date: string) => CalendarDay | undefined,
) => {
  const isInBoth = ({ id }: ClockShift) => [one, other].every(({ clockShifts }) => clockShifts.some(it => it.id === id))
  const said = (terms: RuleTerms) => {
    const shifts = terms.clockShifts.filter(isInBoth)
    const duties = [undefined, ...shifts].flatMap(schedule => dutyOf(date, terms, { calendar, schedule }) ?? [])
    const isFree = !duties.length || terms.clockType === byShifts
    const types = [...duties.map(({ dateType }) => dateType), ...(isFree ? [freeDayType(calendar(date))] : [])]
    const overtimes = terms.overtimes.filter(({ dateType }) => types.includes(dateType))
    return [duties, overtimes]
  }
  return !isSame(said(one), said(other))
}

/** Since when the words have held that a change puts right: what had been said before of something else doesn't matter. */
export const heldSince = (versions: Version[], change: Version) => {
  const at = versions.indexOf(change)
  // A date says itself of which day it speaks.
  if (!isSame(versions[at - 1].terms.specialDates, change.terms.specialDates)) return
  const replaces = (index: number) => {
    const [one, other] = [versions[index - 1].terms, versions[index].terms]
    const [before, after] = [versions[at - 1].terms, change.terms]
    return !isSame(withChange(other, before, after), withChange(withChange(one, before, after), one, other))
  }
  const earlier = versions.findLastIndex(
    (it, index) => index && index < at && dayOf(it.at) < dayOf(change.at) && replaces(index),
  )
  return versions[earlier]?.holdsFrom
}
