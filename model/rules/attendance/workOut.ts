import type { Duty, RuleTerms } from '~/model/records/attendance'
import type { DepartmentId, OrganizationId } from '~/model/records/ids'
import { overtime } from '../applicationTypes'
import { dayOf } from '../dates'
import { dayAfter, minuteIn, momentAt } from '../dayMinutes'
import { daysAt, excused, workOf } from './askedDays'
import { publicHoliday, restDay, workday } from './clockTypes'
import { commuting, type Company, type Facts, inMinutes, type Paper, touches } from './facts'
import type { Day, Punch } from './lateAndAbsent'
import { common, lengthOf, minus, type Range } from './minuteRanges'
import { overtimeOf } from './overtime'
import type { Presence } from './presence'
import { isWork } from './requiredWork'
import { shutOn } from './ruleOfDay'
import { awayElsewhere, everything } from './severalCompanies'

/**
 * A day of attendance is worked out from what happened: presses of the clock, papers that passed, plans, and what the
 * rules said when. Nothing else is known of it; whatever is stored of its result can be thrown away.
 */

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

/** Half a day here and half a day there fit into one; an office by day and a theatre by night don't. */
const longestDay = 14 * 60
/** So soon whoever has clocked for the wrong company notices it, in ms. */
const slip = 30 * 60_000

/** One person's days, by company: nobody is in two places, and each missed hour counts once. */
export const workOut = (facts: Facts, { from, to = from }: { from: string; to?: string }, now: number) => {
  const pressed = new Set(facts.presses.map(({ time }) => dayOf(time)))
  // Who came without set times goes home in the night: where that began is found on the days before.
  let first = dayAfter(from, -2)
  for (let steps = 0; steps < 8 && pressed.has(first); steps++) first = dayAfter(first, -1)
  const dates: string[] = []
  for (let date = first; date <= dayAfter(to); date = dayAfter(date)) dates.push(date)
  const all = facts.companies.map(company => daysAt(facts, company, dates, now))

  const dutyOn = ({ askedOn }: ReturnType<typeof daysAt>, date: string) => {
    const { duty } = askedOn(date)
    return isWork(duty) ? duty : undefined
  }
  const presenceOn = (it: ReturnType<typeof daysAt>, date: string): Presence => {
    const [{ duty, isOffAlone, workedUntil }, punches] = [it.askedOn(date), it.punchesOn(date)]
    return {
      date,
      workedUntil,
      day: duty?.spans.length && (isWork(duty) || isOffAlone) ? it.judged(date, duty, punches) : undefined,
      // Whether it was overtime will be known once somebody has planned the day.
      punches: duty?.isOpen ? [] : punches,
    }
  }
  /** What they had missed of its set hours when they came there first. */
  const lateTo = (it: ReturnType<typeof daysAt>, date: string, until: number): Range[] => {
    const [duty, [first]] = [dutyOn(it, date), it.punchesOn(date)]
    if (!duty || duty.workDuration !== undefined || !first || first.time > until) return []
    return common(
      duty.spans.map((span): Range => [span.in, span.out]),
      [[everything[0], minuteIn(date, first.time)]],
    )
  }

  const pressesElsewhere = (date: string, company: Company) =>
    all
      .filter(it => it.company !== company)
      .flatMap(it => [
        ...it.punchesOn(date),
        ...facts.presses.filter(
          press => press.organizationId === it.company.id && !commuting(press) && press.date === date,
        ),
      ])
  /** The phone still stood in the other company: there they went on to clock. */
  const isSlip = (own: Punch[], clocked: { time: number }[]) =>
    own.length === 1 && clocked.length > 1 && clocked.some(({ time }) => Math.abs(time - own[0].time) < slip)

  const elsewhereOn = (date: string, own: Punch[], company: Company, duty: Duty, charged: Range[]): Range[] => {
    if (all.length === 1) return []
    const others = all.filter(it => it.company !== company)
    const clocked = pressesElsewhere(date, company)
    const spans = duty.spans.map((span): Range => [span.in, span.out])
    const whereNotHere = () => {
      // Nobody says how long those work who come at no set times.
      if (clocked.length && !charged.length) return [everything]
      const taken = [...awayElsewhere(facts, company, date, { own: [], clocked }), ...charged]
      const asked = others.flatMap(it => dutyOn(it, date)?.spans ?? []).map((span): Range => [span.in, span.out])
      // Each once, also where two others ask for it.
      const there = lengthOf(common([everything], common(asked, taken)))
      if (there + workOf({ duty }) > longestDay) return [everything]
      const isMostly = ([start, out]: Range) => {
        const wanted = duty.workDuration === undefined ? out - start : Math.max(0, duty.workDuration)
        return 2 * (out - start - lengthOf(minus([[start, out]], taken))) >= wanted
      }
      return [...taken, ...spans.filter(isMostly).map(([start, out]): Range => [start, out + 1])]
    }
    if (!own.length) return whereNotHere()
    const elsewhere = isSlip(own, clocked) ? whereNotHere() : []
    return elsewhere.length && !lengthOf(minus(spans, elsewhere))
      ? elsewhere
      : [
          ...awayElsewhere(facts, company, date, { own, clocked }),
          ...others.flatMap(it => lateTo(it, date, own[0].time)),
        ]
  }

  return (date: string): Map<OrganizationId, Worked> => {
    const charged: Range[] = []
    const found = new Map<OrganizationId, Worked>()
    const hasCome = (it: ReturnType<typeof daysAt>) => {
      const own = it.punchesOn(date)
      return Number(own.length > 1 || (own.length === 1 && !isSlip(own, pressesElsewhere(date, it.company))))
    }
    const clockedLast = ({ company }: ReturnType<typeof daysAt>) =>
      facts.presses.findLast(it => it.organizationId === company.id && it.time < momentAt(date, 0))?.time ?? 0
    for (const it of all.toSorted(
      (one, other) => hasCome(other) - hasCome(one) || clockedLast(other) - clockedLast(one),
    )) {
      const { company, papers } = it
      const held = it.askedOn(date)
      const { duty: asked, terms, bound, spared, isOffAlone } = held
      const punches = it.punchesOn(date)
      let duty = asked
      if (isWork(duty)) {
        const elsewhere = elsewhereOn(date, punches, company, duty, charged)
        duty = excused(duty, elsewhere, shutOn(facts, company, date, held))
        charged.push(...duty.spans.map((span): Range => [span.in, span.out]))
      }
      const day = duty?.spans.length ? it.judged(date, duty, punches) : undefined
      const isFree = !isWork(duty) && !isOffAlone
      const festival = facts.calendar(date)
      const dateType =
        duty?.dateType === publicHoliday || (!duty && festival?.isLegal) ? publicHoliday : isFree ? restDay : workday
      const own = papers.filter(paper => touches(paper, date))
      /** Each minute is paid by the company that agreed to it first. */
      const isPaidThere = (paper: Paper) =>
        paper.type === overtime &&
        paper.organizationId !== company.id &&
        own.some(it => it.type === overtime && it.applicationId > paper.applicationId)
      const around = [-1, 0, 1].map(step => {
        const day = dayAfter(date, step)
        return { duty: dutyOn(it, day), isPublic: !!facts.calendar(day)?.isLegal }
      })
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
            presenceOn: date => presenceOn(it, date),
            around,
            applications: own,
            others: facts.papers.filter(isPaidThere).map(inMinutes(date)),
          }),
      })
    }
    return found
  }
}
