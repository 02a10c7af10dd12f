import type { Duty } from '~/model/records/attendance'
import { absences, reclock } from '../applicationTypes'
import { dayOf, readMoment } from '../dates'
import { absentIn, dayAfter, minuteIn, momentAt, wholeDay } from '../dayMinutes'
import { dayFaults, scopes } from './attendanceCodes'
import { byShifts } from './clockTypes'
import { type Bound, type ClockPress, commuting, type Company, type Facts, type Paper, touches } from './facts'
import { type Day, judge, type Punch, roadEnds } from './lateAndAbsent'
import { minus, type Range } from './minuteRanges'
import { isInArea } from './outsideTheArea'
import { hasSetTimes, placed, readPresses } from './reading'
import { closesAt, dutyOf, isWork } from './requiredWork'
import { type Asked, dutyBy, type Held, heldAt, milderOf, shutOn, sinceOn } from './ruleOfDay'
import { awayElsewhere } from './severalCompanies'
import { termsOn } from './termsOfDay'

/** What the days of somebody at one company ask: of what held when each began, and has been said of it since, the mildest. */

const isInMinutes = ({ result }: Day['detail'][number]) => result === dayFaults.late || result === dayFaults.early
const minutesOf = ({ detail }: Day) => detail.reduce((sum, it) => sum + (isInMinutes(it) ? it.duration : 0), 0)
/** A punch that is missing weighs more than any that came late, and a whole day of absence more than half a one. */
const missingOf = ({ detail }: Day) =>
  detail.reduce((sum, it) => sum + (isInMinutes(it) ? 0 : it.time * wholeDay + it.duration), 0)
export const workOf = ({ duty }: Asked) =>
  isWork(duty) ? (duty.workDuration ?? duty.spans.reduce((sum, span) => sum + span.out - span.in, 0)) : 0
const isOther = (one: Held, other: Held) =>
  one.terms !== other.terms ||
  one.shiftId !== other.shiftId ||
  one.bound?.ruleId !== other.bound?.ruleId ||
  one.bound?.isSpared !== other.bound?.isSpared
export const excused = (duty: Duty, elsewhere: Range[], shut: Range[]): Duty => ({
  ...duty,
  ...(elsewhere.length ? { elsewhere } : {}),
  ...(shut.length ? { shut } : {}),
})

/** What each day asks, and which presses count for it. */
export const daysAt = (facts: Facts, company: Company, dates: string[], now: number) => {
  const presses = facts.presses.filter(it => it.organizationId === company.id && commuting(it))
  const papers = facts.papers.filter(({ organizationId }) => organizationId === company.id)
  const outside = facts.presses.filter(it => it.organizationId === company.id && !commuting(it))

  /** Leave that began or ended with work does so also where that begins or ends up to an hour earlier or later by now. */
  const asGranted = (date: string, { shiftId }: Held, duty: Duty | undefined) => {
    if (!isWork(duty)) return duty
    const hoursOf = ({ spans }: Duty) => spans.map((span): Range => [span.in, span.out])
    const away = papers.filter(paper => absences.includes(paper.type) && touches(paper, date))
    const times = away.length ? presses.flatMap(it => (it.date === date ? minuteIn(date, it.time) : [])) : []
    // Who forgot to clock in or out may have been there all the time.
    const isUnsure = times.length === 1 || papers.some(paper => paper.type === reclock && touches(paper, date))
    const there: Range = isUnsure ? [-Infinity, Infinity] : [Math.min(...times), Math.max(...times)]
    const addedTo = (paper: Paper): Range[] => {
      if (!paper.createTime) return []
      const filed = readMoment(paper.createTime).getTime()
      const [from, to] = absentIn(date, paper)
      const then = dutyBy(facts, company, date, { ...heldAt(company, date, filed), shiftId }, filed)
      // Whoever had all of the day off has it off, however long it is by now.
      const isWhole = isWork(then) && then.spans.every(span => from <= span.in && span.out <= to)
      // Who went home ill in the night, and took off the day that had begun, means the rest of the night as well.
      const hasBegun = paper.from === momentAt(date, wholeDay) && paper.from < filed
      const isIll = hasBegun && times.some(time => wholeDay < time)
      const near = then ? minus(hoursOf(duty), hoursOf(then)).filter(([start, end]) => end <= start + 60) : []
      if (!isWhole && !isIll) return near
      // But for what they came for.
      const start = isIll ? wholeDay : duty.spans[0].in
      return [...near, ...minus([[start, Math.max(to, duty.spans.at(-1)!.out)]], [there])]
    }
    // Nobody has an hour off twice.
    const known = away.map(paper => absentIn(date, paper))
    const moved = away.flatMap(paper =>
      minus(addedTo(paper), known).map(([start, end]) => [start, end, paper.from] as const),
    )
    return moved.length ? { ...duty, moved } : duty
  }
  const asking = (date: string, held: Held, at: number): Asked => {
    const asked: Asked = { ...held, since: held.since ?? sinceOn(company, date, held.bound) }
    if (!held.bound?.isSpared) return { ...asked, duty: asGranted(date, held, dutyBy(facts, company, date, asked, at)) }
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
  /** What is said of a day now; one that an earlier version has kept goes by what it had, with what was mended since. */
  const saidOn = (date: string): Asked => {
    const [known, held] = [given.get(date), heldOn(date, Infinity)]
    if (!known) return asking(date, held, atEnd(date))
    const { bound = known.bound } = held
    if (!known.terms || bound?.ruleId !== known.bound?.ruleId)
      return held.bound ? asking(date, held, atEnd(date)) : known
    const terms = termsOn(company.versionsOf(Number(known.terms.id)), date, { first: known.terms })
    const isAsBefore = !held.bound && terms === known.terms
    return isAsBefore
      ? known
      : asking(date, { ...held, shiftId: held.shiftId ?? known.shiftId, bound, terms }, atEnd(date))
  }
  const saidOf = new Map(dates.map(date => [date, saidOn(date)]))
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
        // On their first day nobody suffers for a place that was wrong and has been mended since.
        const said = duty?.isFirst ? company.versionsOf(Number(terms?.id)).map(it => it.terms) : []
        const isThere =
          punch.scope === scopes.abnormal &&
          lon !== null &&
          [terms, ...said].some(it => it && isInArea(it, [lon, lat!]))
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
        outside: outside.filter(({ time }) => momentAt(date, 0) <= time && time < roadEnds(duty)),
        closures: facts.closures,
        isGiven: !!company.given(date),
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
  const chosen = new Map<string, Asked>()
  /** How much they would be blamed for this day, and for the next one: it may not take a press with which that began. */
  const faultOf = (date: string, asked: Asked, tomorrow: Asked | undefined, hadNone: boolean | undefined) => {
    const next = dayAfter(date)
    const askedOn = (day: string) =>
      day === date ? asked : day === next ? tomorrow : (chosen.get(day) ?? usual.get(day))
    const punchesOn = read(askedOn, around(date))
    const blame = (day: string, duty: Duty) => {
      const punches = punchesOn(day)
      // What they may still clock isn't missing yet, but who has gone home by the old hours may have left too early by the new ones.
      return missingOf(judged(day, duty, punches)) + minutesOf(judged(day, duty, punches, momentAt(day, 3 * wholeDay)))
    }
    const shut = shutOn(facts, company, date, asked)
    const elsewhere = awayElsewhere(facts, company, date, { own: punchesOn(date) })
    // Leave grows with new hours: that says nothing for them.
    const duty = asked.duty && { ...asked.duty, moved: undefined }
    const own = (shut: Range[]) => (duty?.spans.length ? blame(date, excused(duty, elsewhere, shut)) : 0)
    // Hours that blame nobody only because the clock was shut give way to those by which they came and went, if they had any.
    const least = own(shut) || (shut.length && !hadNone && own([]) ? 0.5 : 0)
    return least + (isWork(tomorrow?.duty) && !tomorrow.isGiven ? blame(next, tomorrow.duty) : 0)
  }
  /** By what is said of a day now, and had been said when it began, under each rule that was theirs on it. */
  const readingsOf = (date: string, then: Asked, began: number): Held[] => {
    const earlier = company.bound.filter(({ at, holdsFrom, ruleId, isSpared }, index, all) => {
      const next = all[index + 1]
      const isSlip = next && (next.at <= momentAt(date, 0) || dayOf(next.at) === dayOf(at))
      return ruleId && !isSpared && holdsFrom <= date && !isSlip
    })
    const since = saidOf.get(date)!
    // Whoever couldn't clock yet in the morning came by the hours of then, too.
    const begins = isWork(since.duty) ? momentAt(date, since.duty.spans[0].in) : began
    const whose = [then.bound, ...earlier.reverse()].filter(it => it?.ruleId !== since.bound?.ruleId)
    return [since.bound, ...whose].flatMap(it => {
      // Whoever was moved is tried under each rule for the whole day.
      const bound = it?.ruleId && then.bound?.ruleId && it.ruleId !== then.bound.ruleId ? { ...it, holdsFrom: '' } : it
      const [last, former] = [Infinity, began].map(until => heldAt(company, date, until, bound))
      return [last, former, { ...last, terms: heldAt(company, date, Math.min(began, begins), bound).terms }]
    })
  }
  /** When a shift was called off that they had begun, or its end, in minutes of the day: until then it was work like any other. */
  const endOf = (date: string, { ruleId, spans }: Duty, began: number) => {
    const over = momentAt(date, spans.at(-1)!.out)
    const changes = [
      ...company.versionsOf(Number(ruleId)).map(({ at }) => at),
      // A shift that is taken from somebody once it was over had been a mistake.
      ...company.planOf(Number(ruleId), date).was.flatMap(({ until }) => (until < over ? until : [])),
    ].filter(at => began < at && dayOf(at) === date && !isWork(asking(date, heldOn(date, at), at).duty))
    return changes.length ? minuteIn(date, Math.min(over, ...changes)) : undefined
  }
  /** What the next day had to ask for a choice to be the best one. */
  const expected = new Map<string, Asked | undefined>()
  /** A day goes by what is said of it now, unless that blames them for more than what was said when it began for them. */
  const choose = (date: string, tomorrows = [saidOf, usual].map(all => all.get(dayAfter(date)))): Asked => {
    const [press] = usualPunches(date)
    const began = Math.min(press?.time ?? Infinity, atEnd(date))
    const then = given.get(date) ?? askedAt(date, began, !!press)
    const since = saidOf.get(date)!
    const end = usual.get(date)!
    const isSameRule = end.bound?.ruleId === then.bound?.ruleId
    /** Moved, or planned otherwise, before it began: both hours may suit them, but these they were told. */
    const isInTime = () => {
      const { was } = company.planOf(Number(end.bound?.ruleId), date)
      const replanned = end.shiftId === then.shiftId ? undefined : was.at(-1)?.until
      const [first] = then.duty?.spans ?? []
      // Who has come by their old rule goes by it, too.
      const hasBegun = first && press && press.time >= momentAt(date, first.inWindow[0])
      const told = isSameRule ? replanned : hasBegun ? undefined : end.bound?.at
      return isWork(then.duty) && !!told && told <= momentAt(date, first.in)
    }
    /** Moved in time, they needn't wait for their old shift: that it blames nobody says nothing before it may be clocked. */
    const isStillAhead = () => {
      if (isSameRule || !isWork(then.duty) || !isWork(end.duty) || !isInTime()) return false
      return now < momentAt(date, then.duty.spans[0].inWindow[0])
    }
    /** Who came while a slip stood works as always. */
    const isMendedBack = !isOther(end, heldOn(date, momentAt(date, 0)))
    const isNews = !isOther(since, end) && isOther(end, then) && !isMendedBack && !isInTime()
    const others = (then.isGiven ? [since] : readingsOf(date, then, began)).filter(
      (it, at, all) => isOther(it, then) && all.findIndex(other => !isOther(it, other)) === at,
    )
    // Their leaving was agreed to late: a day on which they still came is one like those before.
    const hasLeftSince = press && since.bound?.ruleId === 0 && date < dayOf(since.bound.at)
    if (!others.length || hasLeftSince) return showing(date, then)
    const said = company.versionsOf(Number(end.terms?.id)).findLast(({ at }) => dayOf(at) === date)
    const milder =
      said && isSameRule && isOther(end, then) && end.shiftId === then.shiftId
        ? [minuteIn(date, said.at), undefined].flatMap(minute => milderOf(then.duty, end.duty, minute) ?? [])
        : []
    const lived = [...milder.map(duty => ({ ...end, duty })), then]
    // What is said while a day runs counts for it where it asks less.
    const isLess = !isWork(then.duty) || (isSameRule && workOf(end) < workOf(then))
    const isFirst = (it: Held) =>
      [since, then].some(({ bound }) => bound?.ruleId === it.bound?.ruleId) && !(isNews && (milder.length || !isLess))
    const isLeft = isStillAhead()
    const all = [...others.filter(isFirst), ...lived, ...others.filter(it => !isFirst(it))].filter(
      ({ bound }) => !isLeft || bound?.ruleId !== then.bound?.ruleId,
    )
    // By shifts whoever comes finds the clock open on a day of rest, too; from all others it has kept that they were there.
    const wasRefused = !press && !then.duty && then.terms?.clockType !== byShifts && since.shiftId !== undefined
    const hadNone = then.bound?.isSpared || wasRefused
    let [best, least] = [then, Infinity]
    for (const held of all) {
      if (!least) break
      const asked = 'duty' in held ? (held as Asked) : asking(date, held, began)
      // That nobody has planned them yet says nothing of days that were asked by another rule.
      if (asked.duty?.isOpen && !then.duty?.isOpen) continue
      for (const tomorrow of new Set(tomorrows)) {
        const fault = least && faultOf(date, asked, tomorrow, hadNone)
        if (fault >= least) continue
        ;[best, least] = [asked, fault]
        expected.set(date, tomorrow)
      }
    }
    const calledOff = press && isWork(then.duty) && !isWork(best.duty) ? then.duty : undefined
    const workedUntil = calledOff && endOf(date, calledOff, began)
    // It holds the presses with which it began.
    if (calledOff && !best.duty)
      return !isSameRule && since.bound?.ruleId && now < closesAt(calledOff)
        ? then
        : {
            ...then,
            duty: { ...calledOff, isOff: true },
            isOffAlone: !best.terms || !!best.bound?.isSpared,
            workedUntil,
          }
    // Whatever rule it goes by since: it stays with the department in which they worked.
    return showing(date, { ...best, bound: then.bound ?? best.bound, workedUntil })
  }
  for (const date of dates) chosen.set(date, choose(date))
  // A press that the next day keeps after all can't end this one.
  for (const date of dates.toReversed()) {
    const [hoped, next] = [expected.get(date), chosen.get(dayAfter(date))]
    if (hoped && next && isOther(hoped, next)) chosen.set(date, choose(date, [next]))
  }
  const punchesOn = read(date => chosen.get(date))
  return { company, papers, askedOn: (date: string): Asked => chosen.get(date) ?? {}, punchesOn, judged }
}
