import type { Duty } from '~/model/records/attendance'
import { reclock } from '../applicationTypes'
import { dayOf } from '../dates'
import { dayAfter, momentAt, wholeDay } from '../dayMinutes'
import { dayFaults, scopes } from './attendanceCodes'
import { byShifts } from './clockTypes'
import { type Bound, type ClockPress, commuting, type Company, type Facts, touches } from './facts'
import { type Day, judge, type Punch } from './lateAndAbsent'
import type { Range } from './minuteRanges'
import { isInArea } from './outsideTheArea'
import { hasSetTimes, placed, readPresses } from './reading'
import { closesAt, dutyOf, isWork } from './requiredWork'
import { type Asked, dutyBy, type Held, heldAt, heldSince, ofBoth, shutOn, sinceOn } from './ruleOfDay'
import { awayElsewhere } from './severalCompanies'

/** What the days of somebody at one company ask: of what held when each began, and has been said of it since, the mildest. */

const isInMinutes = ({ result }: Day['detail'][number]) => result === dayFaults.late || result === dayFaults.early
const minutesOf = ({ detail }: Day) => detail.reduce((sum, it) => sum + (isInMinutes(it) ? it.duration : 0), 0)
/** A punch that is missing weighs more than any that came late. */
const missingOf = ({ detail }: Day) => detail.reduce((sum, it) => sum + (isInMinutes(it) ? 0 : it.time * wholeDay), 0)
export const workOf = ({ duty }: Asked) =>
  isWork(duty) ? (duty.workDuration ?? duty.spans.reduce((sum, span) => sum + span.out - span.in, 0)) : 0
export const excused = (duty: Duty, elsewhere: Range[], shut: Range[]): Duty => ({
  ...duty,
  ...(elsewhere.length ? { elsewhere } : {}),
  ...(shut.length ? { shut } : {}),
})

/** What each day asks, and which presses count for it. */
export const daysAt = (facts: Facts, company: Company, dates: string[], now: number) => {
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
    // They let nobody plan a day otherwise once the next one was over.
    const isReplanned = plan?.was.some(({ until }) => until >= momentAt(date, 2 * wholeDay))
    const isPlannedSince = isReplanned || (plan?.plannedAt !== undefined && plan.shiftId !== undefined)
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
  /** Whoever has been moved may have come by each rule that was theirs on that day, unless it was a slip of some minutes. */
  const alsoOn = (date: string, came: number, ruleId: number | null | undefined): Held[] =>
    company.bound.flatMap((bound, index, all) => {
      if (!bound.ruleId || bound.ruleId === ruleId || bound.isSpared || bound.holdsFrom > date) return []
      const [day, next] = [dayOf(bound.at), all[index + 1]]
      if (next && (next.at <= momentAt(date, 0) || dayOf(next.at) === day)) return []
      const versions = company.versionsOf(bound.ruleId)
      const moment = day === date ? Math.max(bound.at, came) : came
      const { shiftId, isOutside } = company.planOf(bound.ruleId, date)
      return [
        versions.findLast(({ holdsFrom }) => holdsFrom <= date) ?? versions[0],
        versions.findLast(({ at }) => at <= moment) ?? versions[0],
      ].map(({ terms }) => ({ bound: { ...bound, holdsFrom: '' }, terms, shiftId, isOutside }))
    })
  /** Presses of given days are no other day's. */
  const open = presses.filter(({ date }) => !given.get(date)?.isGiven)
  const elsewhere = facts.presses.flatMap(({ organizationId, time }) => (organizationId === company.id ? [] : time))
  const read = (askedOn: (date: string) => Asked | undefined, days = dates) => {
    // A leave that another company grants holds here, too.
    const found = readPresses(days, date => askedOn(date)?.duty, open, { papers: facts.papers, elsewhere })
    return (date: string): Punch[] => {
      const { duty, terms, isGiven } = askedOn(date) ?? {}
      const kept = given.get(date)?.isGiven ? presses.filter(press => press.date === date) : []
      const placedBy = (duty: Duty) =>
        // Asked by a rule that was mended since, it has the presses that it had.
        isGiven
          ? placed(duty, kept as (ClockPress & Punch)[])
          : readPresses([date], () => duty, kept, { papers: facts.papers }).get(date)!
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
  /** As a day ended, and as it was mended since: a week of shifts is swapped, and told later. */
  const sinceThen = (date: string) => {
    const then = usual.get(date)
    if (!then || then.isGiven) return [then]
    const last = heldSince(company, date, then)
    return last.terms === then.terms && last.shiftId === then.shiftId ? [then] : [then, asking(date, last, atEnd(date))]
  }
  /** Whoever was there on a day that is free after all has punches to show. */
  const showing = (date: string, asked: Asked): Asked =>
    !asked.duty && asked.terms && usualPunches(date).length
      ? { ...asked, duty: dutyOf(date, asked.terms, { calendar: facts.calendar, since: asked.since, isExtra: true }) }
      : asked
  /** The least fault wins, then the least work, then what was said last. */
  const chosen = new Map<string, Asked>()
  const choose = (date: string): Asked => {
    const known = given.get(date)
    const [press] = usualPunches(date)
    const first = Math.min(press?.time ?? Infinity, atEnd(date))
    const then = known ?? askedAt(date, first, !!press)
    const last = heldSince(company, date, known ? {} : then)
    if (known && !last.bound) return known
    // Their leaving was agreed to late: a day on which they still came is one like those before.
    if (press && last.bound?.ruleId === 0 && date < dayOf(last.bound.at)) return showing(date, then)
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
    const askingBy = (all: Held[]) =>
      all
        .map(held => asking(date, held, first))
        // That nobody has planned them yet says nothing of days that were asked by another rule.
        .filter(({ duty }) => !duty?.isOpen || then.duty?.isOpen)
    const later = askingBy(others)
    const also = known ? [] : askingBy(alsoOn(date, first, isSame ? last.bound?.ruleId : undefined))
    if (!later.length && !also.length) return showing(date, then)
    const next = dayAfter(date)
    const tryBefore = (asked: Asked, tomorrow: Asked | undefined) => {
      const askedOn = (day: string) =>
        day === date ? asked : day === next ? tomorrow : (chosen.get(day) ?? usual.get(day))
      const punchesOn = read(askedOn, around(date))
      const punches = punchesOn(date)
      const elsewhere = awayElsewhere(facts, company, date, { own: punches })
      const soFar = (date: string, duty: Duty) => missingOf(judged(date, duty, punchesOn(date)))
      const blameBy = (shut: Range[]) => {
        if (!asked.duty?.spans.length) return 0
        const duty = excused(asked.duty, elsewhere, shut)
        // What they may still clock isn't missing yet, but who has gone home by the old hours may have left too early by the new ones.
        return soFar(date, duty) + minutesOf(judged(date, duty, punches, momentAt(date, 3 * wholeDay)))
      }
      const shut = shutOn(facts, company, date, asked)
      // Hours that blame nobody only because the clock was shut give way to those by which they came and went: who was spared had none.
      const own = blameBy(shut) || (shut.length && !then.bound?.isSpared && blameBy([]) ? 0.5 : 0)
      // Nor may it take a press with which the next day began.
      const fault =
        own +
        (isWork(tomorrow?.duty) && !tomorrow.isGiven
          ? soFar(next, tomorrow.duty) + minutesOf(judged(next, tomorrow.duty, punchesOn(next)))
          : 0)
      return { asked, punches, own, fault, work: workOf(asked) }
    }
    const [atItsEnd, ...mended] = sinceThen(next)
    const tryOut = (asked: Asked) => {
      const tried = tryBefore(asked, atItsEnd)
      const others = tried.fault ? mended.map(tomorrow => tryBefore(asked, tomorrow)) : []
      return others.reduce((one, other) => (other.fault < one.fault ? other : one), tried)
    }
    const [asThen, ...asSince] = [then, ...later].map(tryOut)
    // What was put right holds where it blames nobody: of a wrong rule no overtime is left, either.
    const isRight = last.isMended && asSince[0]?.own === 0
    // Who came on a day off, which is planned as a shift since, has worked that shift.
    const isMilder = (one: typeof asThen, than: typeof asThen) =>
      one.work < than.work && !isRight && (one.work > 0 || !than.punches.length)
    const isMoved = !isSame && !!last.bound?.ruleId && !last.bound.isSpared
    // Whoever was moved to other days of work has worked this one by the rule that they had.
    const isOtherDay = isMoved && !last.isMended && isWork(then.duty) && !isWork(later[0]?.duty)
    const inOrder = isOtherDay ? [asThen, ...asSince] : [...asSince, asThen]
    const whole = inOrder.reduce((one, other) =>
      other.fault < one.fault || (other.fault === one.fault && isMilder(other, one)) ? other : one,
    )
    const mixed = last.isNews ? ofBoth(then.duty, asSince[0]?.asked.duty) : undefined
    const more = [...(mixed ? [{ ...asSince[0].asked, duty: mixed }] : []), ...also]
    const best = (whole.fault ? more.map(tryOut) : []).reduce(
      (one, other) => (other.fault < one.fault ? other : one),
      whole,
    )
    // Called off, it holds the presses with which it began.
    const isOff = !best.asked.duty && isWork(then.duty) && asThen.punches.length > 0
    const isOffAlone = !best.asked.terms || !!best.asked.bound?.isSpared
    if (isOff && isMoved && now < closesAt(then.duty!)) return then
    if (isOff) return { ...then, duty: { ...then.duty!, isOff }, isOffAlone }
    // Whatever rule it goes by since: it stays with the department in which they worked.
    return showing(date, { ...best.asked, bound: then.bound ?? best.asked.bound })
  }
  for (const date of dates) chosen.set(date, choose(date))
  const punchesOn = read(date => chosen.get(date))
  return { company, papers, askedOn: (date: string): Asked => chosen.get(date) ?? {}, punchesOn, judged }
}
