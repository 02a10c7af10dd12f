import type { CalendarDay, Duty, RuleTerms } from '~/model/records/attendance'
import type { DepartmentId, OrganizationId } from '~/model/records/ids'
import { absences, overtime, reclock } from '../applicationTypes'
import { formatDate, readMoment } from '../dates'
import { dayAfter, minuteIn, momentAt, wholeDay } from '../dayMinutes'
import { dayFaults, scopes } from './attendanceCodes'
import {
  byApprovedPunches,
  byPunches,
  byShifts,
  fixedHours,
  outOfOffice,
  publicHoliday,
  restDay,
  workday,
} from './clockTypes'
import { type Day, type Excuse, judge, type Punch } from './lateAndAbsent'
import { common, lengthOf, minus, type Range } from './minuteRanges'
import { isInArea } from './outsideTheArea'
import { beginningOf, overtimeOf } from './overtime'
import { hasSetTimes, placed, type Press, readPresses } from './reading'
import { closesAt, dutyOf, freeDayType, isWork } from './requiredWork'

/**
 * A day of attendance is worked out from what happened: presses of the clock, papers that passed, plans, and what the
 * rules said when. Nothing else is known of it; whatever is stored of its result can be thrown away.
 */

/** What a rule has said since a moment; HR may let it hold from an earlier day on. */
export interface Version {
  at: number
  holdsFrom: string
  terms: RuleTerms
}
/** Whose rule somebody has had since a moment. */
export interface Bound {
  at: number
  holdsFrom: string
  /** null without a rule, 0 once they have left. */
  ruleId: number | null
  isSpared: boolean
  /** null directly under the organization; days of earlier versions may not say it. */
  departmentId?: DepartmentId | null
}
/** The shift of a day, and what it had been planned as until then. */
export interface Planned {
  shiftId?: number
  was: { shiftId: number; until: number }[]
  /** Between planned days one without a shift is free. */
  isOutside: boolean
  /** It had begun without a shift. */
  isLate?: boolean
}
/** A day as an earlier version has kept it: that is what its people were paid by. */
export interface GivenDay {
  duty: Duty
  terms?: RuleTerms
  departmentId?: DepartmentId
  /** Another list of public holidays has come since. */
  asksAnew?: boolean
}
export interface Company {
  id: OrganizationId
  /** In the order of their moments. */
  bound: Bound[]
  versionsOf(ruleId: number): Version[]
  planOf(ruleId: number, date: string): Planned
  given(date: string): GivenDay | undefined
  /** Made anew, a rule goes on for its people. */
  isGone(ruleId: number): boolean
  /** Whoever leaves after a night is still there the next morning. */
  lastDay?: string
}
export interface ClockPress extends Press {
  organizationId: OrganizationId
  clockType: number
  lat: number | null
  lon: number | null
  /** What it was taken for in its moment. */
  date: string
  side: 1 | 0 | null
  spanId: number | null
}
export interface Paper extends Excuse {
  applicationId: number
  organizationId: OrganizationId
}
/** All that happened to one person around some days; the company where they clocked last comes first. */
export interface Facts {
  presses: ClockPress[]
  papers: Paper[]
  closures: { from: number; to: number }[]
  calendar: { (date: string): CalendarDay | undefined; knows(date: string): boolean }
  companies: Company[]
}
export interface Worked {
  /** What the day asks, also where nobody comes; nothing without a rule. */
  duty?: Duty
  /** Undefined where there is nothing to do. */
  day?: Day
  terms?: RuleTerms
  departmentId?: DepartmentId
  /** What it would ask of them if they had to clock. */
  spared?: Duty
  punches: Punch[]
  overtime?: { dateType: number; checkComputation: number; minutes: number }
}

/** What held for somebody at one moment, or holds for a day since it was mended. */
interface Held {
  bound?: Bound
  terms?: RuleTerms
  shiftId?: number
  isOutside?: boolean
  /** It was said during the day. */
  isNews?: boolean
  /** HR has put it right for days gone by. */
  isMended?: boolean
  /** From when on it has asked them, on their first day under it. */
  since?: number
}
interface Asked extends Held {
  duty?: Duty
  spared?: Duty
  /** With the places of its presses as they were stored. */
  isGiven?: boolean
}
const dateOf = (moment: number) => formatDate(new Date(moment))
const everything: Range = [-wholeDay, 3 * wholeDay]
const commuting = ({ clockType }: ClockPress) => clockType !== outOfOffice
const isInMinutes = ({ result }: Day['detail'][number]) => result === dayFaults.late || result === dayFaults.early
const minutesOf = ({ detail }: Day) => detail.reduce((sum, it) => sum + (isInMinutes(it) ? it.duration : 0), 0)
/** A punch that is missing weighs more than any that came late. */
const missingOf = ({ detail }: Day) => detail.reduce((sum, it) => sum + (isInMinutes(it) ? 0 : it.time * wholeDay), 0)
const workOf = ({ duty }: Asked) =>
  isWork(duty) ? (duty.workDuration ?? duty.spans.reduce((sum, span) => sum + span.out - span.in, 0)) : 0
const excused = (duty: Duty, elsewhere: Range[], shut: Range[]): Duty => ({
  ...duty,
  ...(elsewhere.length ? { elsewhere } : {}),
  ...(shut.length ? { shut } : {}),
})
const inMinutes =
  (date: string) =>
  ({ from, to }: { from: number; to: number }): Range => [minuteIn(date, from), minuteIn(date, to)]
const touches = ({ type, from, to }: Excuse, date: string) =>
  type === reclock
    ? momentAt(date, 0) <= from && from < momentAt(date, wholeDay)
    : to >= momentAt(date, 0) && from < momentAt(date, 2 * wholeDay)

/** What a rule asks of a day. */
const dutyBy = (
  { calendar, papers }: Facts,
  { id }: Company,
  date: string,
  { bound, terms, shiftId, isOutside, since }: Asked,
  at: number,
): Duty | undefined => {
  if (!terms || bound?.isSpared) return
  const schedule = terms.clockShifts.find(shift => Number(shift.id) === shiftId)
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

const heldAt = (company: Company, date: string, moment: number): Held => {
  const found = company.bound.findLast(({ at }) => at <= moment)
  // Mended since, it may hold from an earlier day on; then it had just begun.
  const bound = found && { ...found, holdsFrom: dateOf(found.at) }
  if (!bound?.ruleId || date > (company.lastDay ?? date)) return { bound }
  const versions = company.versionsOf(bound.ruleId)
  const { terms } = versions.findLast(({ at }) => at <= moment) ?? versions[0]
  const { shiftId, was, isOutside } = company.planOf(bound.ruleId, date)
  return { bound, terms, shiftId: was.find(({ until }) => until > moment)?.shiftId ?? shiftId, isOutside }
}
/** As it was mended since; who has no rule any more ends the day by the one with which it began. */
const heldSince = (company: Company, date: string, then: Held): Held => {
  const last = company.bound.findLast(({ holdsFrom }) => holdsFrom <= date)
  const isMeant = last && (last.holdsFrom < dateOf(last.at) || last.ruleId === 0 || last.ruleId === then.bound?.ruleId)
  // Maybe they were under the wrong one until then: the other is tried for the whole day.
  const isMoved = !!last?.ruleId && !!then.bound?.ruleId && last.ruleId !== then.bound.ruleId
  const bound = isMoved ? { ...last, holdsFrom: '' } : isMeant ? last : then.bound
  if (!bound?.ruleId || date > (company.lastDay ?? date)) return { bound }
  const versions = company.versionsOf(bound.ruleId)
  const version = versions.findLast(({ holdsFrom }) => holdsFrom <= date)
  const terms = version?.terms ?? then.terms ?? versions[0].terms
  const { shiftId, isOutside } = company.planOf(bound.ruleId, date)
  const isMended = [last, version].some(it => it?.holdsFrom && it.holdsFrom < dateOf(it.at))
  return { bound, terms, shiftId, isOutside, isNews: !!version && dateOf(version.at) === date, isMended }
}
/** Who came by the hours of the morning goes by those that were said since. */
const ofBoth = (then: Duty | undefined, news: Duty | undefined): Duty | undefined => {
  if (!isWork(then) || !isWork(news) || then.spans.length !== news.spans.length) return
  if (then.workDuration !== undefined || news.workDuration !== undefined) return
  const spans = news.spans.map((span, at) => ({ ...span, in: then.spans[at].in, inWindow: then.spans[at].inWindow }))
  return spans.every(span => span.in < span.out) ? { ...news, spans } : undefined
}
/** From when on their rule has asked them, on their first day under it. */
const sinceOn = ({ bound: all, isGone }: Company, date: string, bound: Bound | undefined) => {
  // What is dated back leaves the day on which it was said as it was; who is spared has no first day.
  if (!bound?.holdsFrom || bound.isSpared || (bound.holdsFrom < dateOf(bound.at) && date !== dateOf(bound.at))) return
  const midnight = momentAt(date, 0)
  const holds = (it: Bound | undefined) =>
    !!it?.ruleId &&
    !it.isSpared &&
    (it.ruleId === bound.ruleId || (it.ruleId < (bound.ruleId ?? 0) && isGone(it.ruleId)))
  return holds(all.findLast(({ at }) => at <= midnight)) ? undefined : all.find(it => it.at > midnight && holds(it))?.at
}

/** What the days of somebody at one company ask, and which presses count for each. */
const daysAt = (facts: Facts, company: Company, dates: string[], now: number) => {
  const presses = facts.presses.filter(it => it.organizationId === company.id && commuting(it))
  const papers = facts.papers.filter(({ organizationId }) => organizationId === company.id)
  const outside = new Set(
    facts.presses.flatMap(it => (it.organizationId === company.id && !commuting(it) ? it.date : [])),
  )

  const asking = (date: string, held: Held, at: number): Asked => {
    const asked: Asked = { ...held, since: held.since ?? sinceOn(company, date, held.bound) }
    if (!held.bound?.isSpared) return { ...asked, duty: dutyBy(facts, company, date, asked, at) }
    const spared = dutyBy(facts, company, date, { ...asked, bound: undefined }, at)
    return { ...asked, ...(spared && (spared.isUntold || isWork(spared)) ? { spared } : {}) }
  }
  const givenOn = (date: string): Asked | undefined => {
    const given = company.given(date)
    if (!given) return
    const { duty, terms, departmentId } = given
    const bound: Bound = { at: 0, holdsFrom: '', ruleId: Number(duty.ruleId), isSpared: false, departmentId }
    const plan = terms?.clockType === byShifts ? company.planOf(Number(terms.id), date) : undefined
    const isPlannedSince = !!plan?.isLate && plan.shiftId !== undefined
    // The earliest ones didn't write down who was spared.
    const wasSpared = duty.isOff === undefined && !duty.spans.length && company.bound.at(-1)?.isSpared
    return terms && (isPlannedSince || (given.asksAnew && !duty.isOff && !wasSpared))
      ? asking(date, { bound, terms, ...plan, since: duty.since && momentAt(date, duty.since) }, now)
      : { bound, terms, duty, isGiven: true }
  }
  /** A re-clock says that they worked on a day without a rule: it is asked by the one that they have now. */
  const ruledNow = (date: string): Held | undefined => {
    const last = company.bound.at(-1)
    if (!last?.ruleId || !papers.some(paper => paper.type === reclock && touches(paper, date))) return
    const bound = { ...last, at: 0, holdsFrom: '' }
    return { ...heldAt({ ...company, bound: [bound] }, date, now), bound }
  }
  const heldOn = (date: string, moment: number): Held => {
    const held = heldAt(company, date, moment)
    return held.bound?.ruleId ? held : (ruledNow(date) ?? held)
  }
  /** Nobody comes by hours, or a plan, that were said after they had begun; who may still come finds the clock open by them. */
  const askedAt = (date: string, moment: number, hasCome: boolean): Asked => {
    const held = heldOn(date, moment)
    const asked = asking(date, held, moment)
    if (!isWork(asked.duty) || (!hasCome && now < closesAt(asked.duty))) return asked
    const before = heldOn(date, Math.min(moment, momentAt(date, asked.duty.spans[0].in)))
    const isOther = before.terms !== asked.terms || before.shiftId !== asked.shiftId
    if (!isOther || before.bound?.ruleId !== asked.bound?.ruleId) return asked
    const earlier = asking(date, before, moment)
    const isOpen = isWork(earlier.duty) && momentAt(date, earlier.duty.spans[0].inWindow[0]) <= moment
    // Called in while the clock would have been shut, they begin when they come.
    return hasCome && !isOpen ? asking(date, { ...held, since: moment }, moment) : earlier
  }
  const atEnd = (date: string) => Math.min(momentAt(date, wholeDay), now)
  const given = new Map(dates.map(date => [date, givenOn(date)]))
  const usual = new Map(
    dates.map(date => [date, given.get(date) ?? asking(date, heldOn(date, atEnd(date)), atEnd(date))]),
  )
  /** Presses of given days are no other day's. */
  const open = presses.filter(({ date }) => !given.get(date)?.isGiven)
  const elsewhere = facts.presses.flatMap(({ organizationId, time }) => (organizationId === company.id ? [] : time))
  const read = (askedOn: (date: string) => Asked | undefined, days = dates) => {
    const found = readPresses(days, date => askedOn(date)?.duty, open, elsewhere)
    return (date: string): Punch[] => {
      const { duty, terms, isGiven } = askedOn(date) ?? {}
      const kept = given.get(date)?.isGiven ? presses.filter(press => press.date === date) : []
      const placedBy = (duty: Duty) =>
        // Asked by a rule that was mended since, it has the presses that it had.
        isGiven ? placed(duty, kept as (ClockPress & Punch)[]) : readPresses([date], () => duty, kept).get(date)!
      const own = duty && kept.length ? placedBy(duty) : []
      return [...own, ...(isGiven ? [] : (found.get(date) ?? []))].map(punch => {
        const { lon, lat } = presses.find(({ id }) => id === punch.id)!
        const isThere = punch.scope === scopes.abnormal && lon !== null && !!terms && isInArea(terms, [lon, lat!])
        return isThere ? { ...punch, scope: scopes.inside } : punch
      })
    }
  }
  const judged = (date: string, duty: Duty, punches: Punch[], moment = now) =>
    judge(
      duty,
      {
        punches,
        applications: papers.filter(paper => touches(paper, date)),
        wasElsewhere: outside.has(date),
        closures: facts.closures,
      },
      moment,
    )

  const usualPunches = read(date => usual.get(date))
  /** The days on which it hangs which presses count for this one: a month has too many to read all of them for each. */
  const around = (date: string) => {
    const at = dates.indexOf(date)
    let first = Math.max(0, at - 1)
    while (first > 0 && !hasSetTimes(usual.get(dates[first])?.duty)) first--
    return dates.slice(first, at + 3)
  }
  /** Whoever was there on a day that is free after all has punches to show. */
  const showing = (date: string, asked: Asked): Asked =>
    !asked.duty && asked.terms && usualPunches(date).length
      ? { ...asked, duty: dutyOf(date, asked.terms, { calendar: facts.calendar, since: asked.since, isExtra: true }) }
      : asked
  /** The least fault wins, then the least work, then what was said last. */
  const chosen = new Map(
    dates.map(date => {
      const known = given.get(date)
      const [press] = usualPunches(date)
      const first = Math.min(press?.time ?? Infinity, atEnd(date))
      const then = known ?? askedAt(date, first, !!press)
      const last = heldSince(company, date, known ? {} : then)
      if (known && !last.bound) return [date, known]
      const isSame = last.bound?.ruleId === then.bound?.ruleId
      const all = [
        last,
        ...(isSame && !known
          ? [
              { ...last, shiftId: then.shiftId },
              { ...last, terms: then.terms },
            ]
          : []),
      ]
      const others = all.filter(
        (it, at) =>
          !(
            it.terms === then.terms &&
            it.shiftId === then.shiftId &&
            it.bound?.isSpared === then.bound?.isSpared &&
            isSame
          ) && all.findIndex(other => other.terms === it.terms && other.shiftId === it.shiftId) === at,
      )
      if (!others.length) return [date, showing(date, then)]
      // That nobody has planned them yet says nothing of days that were asked by another rule.
      const later = others
        .map(held => asking(date, held, first))
        .filter(({ duty }) => !duty?.isOpen || then.duty?.isOpen)
      if (!later.length) return [date, showing(date, then)]
      const next = dayAfter(date)
      const tomorrow = usual.get(next)
      const tryOut = (asked: Asked) => {
        const punchesOn = read(day => (day === date ? asked : usual.get(day)), around(date))
        const punches = punchesOn(date)
        const elsewhere = awayElsewhere(facts, company, date, { own: punches })
        const duty = asked.duty && excused(asked.duty, elsewhere, shutOn(facts, company, date, asked))
        const soFar = (date: string, duty: Duty) => missingOf(judged(date, duty, punchesOn(date)))
        // What they may still clock isn't missing yet, but who has gone home by the old hours may have left too early by the new ones.
        const own = duty?.spans.length
          ? soFar(date, duty) + minutesOf(judged(date, duty, punches, momentAt(date, 3 * wholeDay)))
          : 0
        // Nor may it take a press with which the next day began.
        const fault = own + (isWork(tomorrow?.duty) && !tomorrow.isGiven ? soFar(next, tomorrow.duty) : 0)
        return { asked, punches, own, fault, work: workOf(asked) }
      }
      const [asThen, ...asSince] = [then, ...later].map(tryOut)
      // What was put right holds where it blames nobody: of a wrong rule no overtime is left, either.
      const isRight = last.isMended && !asSince[0].own
      // Who came on a day off, which is planned as a shift since, has worked that shift.
      const isMilder = (one: typeof asThen, than: typeof asThen) =>
        one.work < than.work && !isRight && (one.work > 0 || !than.punches.length)
      const whole = [...asSince, asThen].reduce((one, other) =>
        other.fault < one.fault || (other.fault === one.fault && isMilder(other, one)) ? other : one,
      )
      const mixed = last.isNews ? ofBoth(then.duty, asSince[0].asked.duty) : undefined
      const best = [whole, ...(mixed ? [tryOut({ ...asSince[0].asked, duty: mixed })] : [])].reduce((one, other) =>
        other.fault < one.fault ? other : one,
      )
      // Called off, it holds the presses with which it began.
      const isOff = !best.asked.duty && isWork(then.duty) && asThen.punches.length > 0
      if (isOff) return [date, { ...then, duty: { ...then.duty!, isOff } }]
      // Whatever rule it goes by since: it stays with the department in which they worked.
      return [date, showing(date, { ...best.asked, bound: then.bound ?? best.asked.bound })]
    }) as [string, Asked][],
  )
  const punchesOn = read(date => chosen.get(date))
  return { company, papers, askedOn: (date: string): Asked => chosen.get(date) ?? {}, punchesOn, judged }
}

/** When the clock refused them at a set time, by what held until then: nobody could know that it would be mended. */
const shutOn = (facts: Facts, company: Company, date: string, { duty, isGiven }: Asked): Range[] => {
  if (!isWork(duty) || isGiven) return []
  const changes = [
    ...company.bound.map(({ at }) => at),
    ...company.versionsOf(Number(duty.ruleId)).map(({ at }) => at),
    ...company.planOf(Number(duty.ruleId), date).was.map(({ until }) => until),
  ]
  const [first, last] = [momentAt(date, -wholeDay / 2), closesAt(duty)]
  const ends = new Set(changes.flatMap(at => (first < at ? Math.min(at, last) : [])))
  const edges = [first, ...[...ends].sort((one, other) => one - other)]
  return edges.slice(1).flatMap((until, at) => {
    const held = heldAt(company, date, edges[at])
    // Before their first day under a rule nothing was missing anyway.
    if (!held.bound?.ruleId) return []
    const then = dutyBy(facts, company, date, held, edges[at])
    const open = then?.spans.flatMap(({ inWindow, outWindow }) => [inWindow, outWindow]) ?? []
    const shut = minus([[minuteIn(date, edges[at]), minuteIn(date, until)]], open)
    return shut.filter(([from, to]) =>
      duty.spans.some(span => [span.in, span.out].some(set => from <= set && set < to)),
    )
  })
}

/** Nobody misses lunch between two companies. */
const lunch: Range = [720, 780]
/** When they were there for others: until they came here, and after they went on there. */
const presenceElsewhere = (date: string, own: Punch[], others: { time: number }[]): Range[] => {
  const all = [
    ...own.map(it => ({ time: it.time, isOwn: true })),
    ...others.map(it => ({ time: it.time, isOwn: false })),
  ]
  all.sort((one, other) => one.time - other.time)
  const between = all.flatMap((it, at): Range[] => {
    const next = all[at + 1]
    if (!next || (it.isOwn && next.isOwn)) return []
    // Whoever had clocked out there was on their own.
    const hadGone = !it.isOwn && next.isOwn && all.slice(0, at + 1).filter(({ isOwn }) => !isOwn).length % 2 === 0
    const way: Range[] = [[minuteIn(date, it.time), minuteIn(date, next.time)]]
    return hadGone ? common(way, [lunch]) : way
  })
  const last = own.at(-1)
  return last && !all.at(-1)!.isOwn ? [...between, [minuteIn(date, last.time), everything[1]]] : between
}

/** The same with what the others had excused. */
const awayElsewhere = (
  { presses, papers }: Facts,
  { id }: Company,
  date: string,
  {
    own,
    clocked = presses.filter(it => it.organizationId !== id && it.date === date),
  }: { own: Punch[]; clocked?: { time: number }[] },
): Range[] => [
  ...presenceElsewhere(date, own, clocked),
  ...papers.filter(it => it.organizationId !== id && absences.includes(it.type)).map(inMinutes(date)),
]

/** One person's days, by company: nobody is in two places, and each missed hour counts once. */
export const workOut = (facts: Facts, { from, to = from }: { from: string; to?: string }, now: number) => {
  const pressed = new Set(facts.presses.map(({ time }) => dateOf(time)))
  // Who came without set times goes home in the night: where that began is found on the days before.
  let first = dayAfter(from, -2)
  for (let steps = 0; steps < 8 && pressed.has(first); steps++) first = dayAfter(first, -1)
  const dates: string[] = []
  for (let date = first; date <= dayAfter(to); date = dayAfter(date)) dates.push(date)
  const all = facts.companies.map(company => daysAt(facts, company, dates, now))

  const elsewhereOn = (date: string, own: Punch[], company: Company, duty: Duty, charged: Range[]): Range[] => {
    if (all.length === 1) return []
    const others = all.filter(it => it.company !== company)
    const clocked = others.flatMap(it => [
      ...it.punchesOn(date),
      ...facts.presses.filter(
        press => press.organizationId === it.company.id && !commuting(press) && press.date === date,
      ),
    ])
    const away = awayElsewhere(facts, company, date, { own, clocked })
    if (own.length) return away
    // Nobody says how long those work who come at no set times.
    if (clocked.length && !charged.length) return [everything]
    const taken = [...away, ...charged]
    const isMostly = ({ in: start, out }: Duty['spans'][number]) => {
      const wanted = duty.workDuration === undefined ? out - start : Math.max(0, duty.workDuration)
      return 2 * (out - start - lengthOf(minus([[start, out]], taken))) >= wanted
    }
    return [...taken, ...duty.spans.filter(isMostly).map((span): Range => [span.in, span.out + 1])]
  }

  const dutyOn = ({ askedOn }: ReturnType<typeof daysAt>, date: string) => {
    const { duty } = askedOn(date)
    return isWork(duty) ? duty : undefined
  }

  return (date: string): Map<OrganizationId, Worked> => {
    const charged: Range[] = []
    const found = new Map<OrganizationId, Worked>()
    const hasCome = (it: ReturnType<typeof daysAt>) => Number(it.punchesOn(date).length > 0)
    const clockedLast = ({ company }: ReturnType<typeof daysAt>) =>
      facts.presses.findLast(it => it.organizationId === company.id && it.time < momentAt(date, 0))?.time ?? 0
    for (const it of all.toSorted(
      (one, other) => hasCome(other) - hasCome(one) || clockedLast(other) - clockedLast(one),
    )) {
      const { company, papers } = it
      const held = it.askedOn(date)
      const { duty: asked, terms, bound, spared } = held
      const punches = it.punchesOn(date)
      let duty = asked
      if (isWork(duty)) {
        const elsewhere = elsewhereOn(date, punches, company, duty, charged)
        duty = excused(duty, elsewhere, shutOn(facts, company, date, held))
        charged.push(...duty.spans.map((span): Range => [span.in, span.out]))
      }
      const day = duty?.spans.length ? it.judged(date, duty, punches) : undefined
      const isFree = !isWork(duty)
      const festival = facts.calendar(date)
      const dateType =
        duty?.dateType === publicHoliday || (!duty && festival?.isLegal) ? publicHoliday : isFree ? restDay : workday
      const own = papers.filter(paper => touches(paper, date))
      /** Each minute is paid by the company that agreed to it first. */
      const isPaidThere = (paper: Paper) =>
        paper.type === overtime &&
        paper.organizationId !== company.id &&
        own.some(it => it.type === overtime && it.applicationId > paper.applicationId)
      const [before, current, next] = [-1, 0, 1].map(step => dutyOn(it, dayAfter(date, step)))
      found.set(company.id, {
        duty,
        day,
        terms,
        spared,
        departmentId: bound?.departmentId === null ? 0 : bound?.departmentId,
        punches,
        overtime:
          terms &&
          overtimeOf(date, dateType, terms.overtimes, {
            day: isFree ? undefined : day,
            // Whether it was overtime will be known once somebody has planned the day.
            punches: duty?.isOpen ? [] : punches,
            applications: own,
            others: facts.papers.filter(isPaidThere).map(inMinutes(date)),
            reach: () => [beginningOf(current, before), wholeDay + beginningOf(next, current)],
          }),
      })
    }
    return found
  }
}
