import type { CalendarDay } from '~/model/records/attendance'
import type { ReportRule } from '~/model/records/reports'
import { dayAfter, minutesOf } from './dayMinutes'
import { formatDate, readMoment } from './dates'
import { cycles } from './reportForms'
import { isOn, ruleValue } from './reportRules'

/** When the periods of work reports begin and end: server and timer read them here. */

export interface Period {
  /** Names it, and tells it apart from the others of its template. */
  text: string
  /** In ms: what is written from its start up to its end counts for it. */
  from: number
  to: number
  deadline: number
  /** Where a day has a night in which people still write of it: its end. */
  midnight?: number
  /** New rules cut it short before it was due: nobody owes it. */
  isReplaced?: true
  /** Where days off begin in it: what is written for one of them doesn't count for it. */
  off?: number[]
}

export const at = (date: Date, days: number, time = '00:00') => {
  const [hours, minutes] = time.split(':').map(Number)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days, hours, minutes || 0).getTime()
}
const inMonth = (date: Date, time: string, { months, day }: { months: number; day: number }) => {
  const last = new Date(date.getFullYear(), date.getMonth() + months + 1, 0).getDate()
  return at(new Date(date.getFullYear(), date.getMonth() + months, Math.min(day, last)), 0, time)
}
export const dayText = (moment: number) => formatDate(new Date(moment))

/** Of plans that an earlier version made: by them what was due after noon counted for the day before, and who was on leave that day owed it all the same. */
const isFormer: ReportRule = { code: 'isFormer', value: '1' }
const isDueNextDay = (rules: ReportRule[]) =>
  Number(ruleValue(rules, 'repeatInterval', '1')) === cycles.day && isOn(rules, 'reportEndCurrent')

/**
 * The period that a moment belongs to; by rules of the next day, week or month one begins when the one before is due, but
 * days that are due after noon begin at midnight.
 */
export const periodAt = (rules: ReportRule[], moment: number): Period => {
  const cycle = Number(ruleValue(rules, 'repeatInterval', '1'))
  const isNext = isOn(rules, 'reportEndCurrent')
  const time = ruleValue(rules, 'reportEndTime', '10:00')
  const now = new Date(moment)

  if (cycle === cycles.week) {
    const monday = new Date(at(now, -((now.getDay() + 6) % 7)))
    const due = (Number(ruleValue(rules, 'reportEndWeek', '1')) + 6) % 7
    if (!isNext) {
      const deadline = at(monday, due, time)
      return {
        text: `${dayText(monday.getTime())}至${dayText(deadline)}`,
        from: monday.getTime(),
        to: at(monday, 7),
        deadline,
      }
    }
    const begun = at(monday, due, time) <= moment ? 0 : -7
    const [from, to] = [at(monday, due + begun, time), at(monday, due + begun + 7, time)]
    return { text: `${dayText(from)}至${dayText(to)}`, from, to, deadline: to }
  }
  if (cycle === cycles.month) {
    const day = Number(ruleValue(rules, 'reportEndDay', '1'))
    const month = (by: number) => at(new Date(now.getFullYear(), now.getMonth() + by, 1), 0)
    if (!isNext)
      return {
        text: dayText(month(0)).slice(0, 7),
        from: month(0),
        to: month(1),
        deadline: inMonth(now, time, { months: 0, day }),
      }
    const begun = inMonth(now, time, { months: 0, day }) <= moment ? 0 : -1
    const [from, to] = [inMonth(now, time, { months: begun, day }), inMonth(now, time, { months: begun + 1, day })]
    return {
      text: from === month(begun) ? dayText(from).slice(0, 7) : `${dayText(from)}至${dayText(to)}`,
      from,
      to,
      deadline: to,
    }
  }
  const isNew = !isOn(rules, isFormer.code)
  // Whoever has time until the next evening still writes of each day on that day.
  const isLate = isNext && isNew && minutesOf(time) > 720
  if (isLate)
    return { text: dayText(moment), from: at(now, 0), to: at(now, 1), deadline: at(now, 1, time), midnight: at(now, 1) }
  if (!isNext) return { text: dayText(moment), from: at(now, 0), to: at(now, 1), deadline: at(now, 0, time) }
  const begun = at(now, 0, time) <= moment ? 0 : -1
  return {
    text: dayText(at(now, begun)),
    from: at(now, begun, time),
    to: at(now, begun + 1, time),
    deadline: at(now, begun + 1, time),
    ...(isNew ? { midnight: at(now, begun + 1) } : {}),
  }
}

export type Calendar = (date: string) => CalendarDay | undefined

/** Nobody owes a report of a day off. */
export const isSkipped = (rules: ReportRule[], date: string, calendar: Calendar) => {
  if (Number(ruleValue(rules, 'repeatInterval', '1')) !== cycles.day) return false
  const festival = calendar(date)?.isHoliday
  if (festival === 0) return false
  return (
    (isOn(rules, 'skipFestivalAndHoliday') && festival === 1) ||
    (isOn(rules, 'skipWeekend') && [0, 6].includes(readMoment(date).getDay()))
  )
}

/** As `periodAt`, where days off belong to the working day before them. */
const owedAt = (rules: ReportRule[], moment: number, calendar: Calendar): Period => {
  const isOff = ({ text }: Period) => isSkipped(rules, text, calendar)
  let period = periodAt(rules, moment)
  while (isOff(period)) period = periodAt(rules, period.from - 1)
  let next = periodAt(rules, period.to)
  while (isOff(next)) next = periodAt(rules, next.to)
  // What is due on the next day is due on the next working one.
  const { deadline } = period.deadline < period.to ? period : periodAt(rules, next.from - 1)
  return { ...period, to: next.from, deadline }
}

/** Rules, and the first period that they hold for; none: since ever. */
export interface Plan {
  rules: ReportRule[]
  first?: Period
}
const planAt = (plans: Plan[], moment: number) =>
  Math.max(
    0,
    plans.findLastIndex(({ first }) => !first || first.from <= moment),
  )
/** A closed period stays as it was when the rules change after it. */
export const plannedAt = (plans: Plan[], moment: number, calendar: Calendar): Period => {
  const at = planAt(plans, moment)
  const { rules, first } = plans[at]
  const period = first && moment < first.to ? first : owedAt(rules, moment, calendar)
  const to = Math.min(period.to, plans[at + 1]?.first?.from ?? Infinity)
  const off: number[] = []
  for (let next = periodAt(rules, period.from); next.from < to; next = periodAt(rules, next.to))
    if (isSkipped(rules, next.text, calendar)) off.push(next.from)
  return { ...period, to, off, ...(to < period.to && period.deadline > to ? { isReplaced: true } : {}) }
}
/** The day off that a moment lies in, if any: who works then may write for it, though nobody owes it. */
export const dayOffAt = (plans: Plan[], moment: number, calendar: Calendar): Period | undefined => {
  const { rules } = plans[planAt(plans, moment)]
  const day = periodAt(rules, moment)
  return isSkipped(rules, day.text, calendar) ? { ...day, deadline: Math.max(day.to, day.deadline) } : undefined
}
const isDay = ({ text }: Period) => text.length === 10
/** By any rules, what is written then is for the same day. */
export const eveningOf = (day: string) => at(readMoment(day), 0, '18:00')
/** On the first working day of a week or month people still write of the last one. */
export const isJustBegun = (period: Period, now: number, calendar: Calendar) => {
  const works = (date: string) =>
    (calendar(date)?.isHoliday ?? Number([0, 6].includes(readMoment(date).getDay()))) === 0
  let date = dayText(period.from)
  while (date < dayText(now) && !works(date)) date = dayAfter(date)
  return !isDay(period) && date >= dayText(now)
}
/** New rules hold for the period that runs. */
export const replanned = (plans: Plan[], rules: ReportRule[], now: number, calendar: Calendar): Plan[] => {
  // Nothing has come to its end by the last ones: they are taken back.
  const [{ first: last }, before] = [plans.at(-1)!, plans.slice(0, -1)]
  if (last && before.length && last.to > now && plannedAt(before, now, calendar).from <= last.from)
    return replanned(before, rules, now, calendar)

  const running = plannedAt(plans, now, calendar)
  let first = owedAt(rules, now, calendar)
  if (isDay(first) && isDay(running)) {
    // By a later deadline yesterday would run once more.
    if (first.text < running.text) first = owedAt(rules, first.to, calendar)
    // Whoever still had time for yesterday keeps it where the new ones give it, too.
    else if (first.text > running.text) {
      const last = owedAt(rules, eveningOf(running.text), calendar)
      if (last.deadline > now) first = last
    }
  }
  const same = [running, plannedAt(plans, first.from, calendar)].find(({ text }) => text === first.text)
  const from = same?.from ?? Math.max(first.from, running.from)
  return [...plans.filter(plan => !plan.first || plan.first.from < from), { rules, first: { ...first, from } }]
}
/** What an earlier version counted stays so; from now on each evening is for its own day. */
export const ofEarlierVersion = (plans: Plan[], now: number, calendar: Calendar): Plan[] => {
  const { rules } = plans.at(-1)!
  const before = plans.map(plan => (isDueNextDay(plan.rules) ? { ...plan, rules: [...plan.rules, isFormer] } : plan))
  return isDueNextDay(rules) ? replanned(before, rules, now, calendar) : before
}
/** The periods that begin between two days, the latest first. */
export const periodsIn = (
  plans: Plan[],
  calendar: Calendar,
  { from, to, most = 500 }: { from: string; to: string; most?: number },
): Period[] => {
  const found: Period[] = []
  const first = readMoment(from).getTime()
  let period = plannedAt(plans, Math.min(Date.now(), at(readMoment(to), 1) - 1), calendar)
  for (; period.from >= first && found.length < most; period = plannedAt(plans, period.from - 1, calendar))
    found.push(period)
  return found
}
