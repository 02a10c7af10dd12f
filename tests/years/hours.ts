import { type Pay, paidMinutes, withoutFifths } from './paidMinutes'
import type { Place } from './town'

/**
 * What the pages promise of days, leave and overtime. People come and go at full hours here: an hour is a number that
 * counts on from day to day, a shift, a leave or a presence is a list of them, and what a day says is what is left of
 * one list without another.
 */
export const hourOf = (date: string, hour = 0) => Date.parse(`${date}T00:00:00+08:00`) / 3_600_000 + hour
export const dateOf = (hour: number) => new Date((hour + 8) * 3_600_000).toISOString().slice(0, 10)
export const dayAfter = (date: string, days = 1) => dateOf(hourOf(date, 24 * days))
export const between = (start: number, end: number) =>
  Array.from({ length: Math.max(0, end - start) }, (_, at) => start + at)
const without = (hours: number[], ...others: number[][]) =>
  hours.filter(hour => !others.some(other => other.includes(hour)))
export const both = (hours: number[], others: number[]) => hours.filter(hour => others.includes(hour))
const anHour = 3_600_000
/** Minutes of an hour that lie in a time; a clock shows no seconds. */
const minutesIn = (hour: number, { from, to }: { from: number; to: number }) => {
  const minute = (time: number) => Math.floor(time / 60_000)
  return Math.max(0, Math.min(minute(to), 60 * hour + 60) - Math.max(minute(from), 60 * hour))
}
const isNoon = (hour: number) => (hour + 8) % 24 === 12

/** Hours of the day, those of the next one from 24 on. */
export interface Shift {
  name?: string
  from: number
  to: number
  /** Free hours ask for eight of them, at any time. */
  isFree?: boolean
  /** Noon is a break; the others eat while they work. */
  hasBreak?: boolean
  /** The clock-in moves the end by up to one hour. */
  isFlexible?: boolean
  /** Clocking in is possible from `opens` until `shuts`, clocking out from `reopens` until `closes`. */
  opens: number
  shuts: number
  reopens: number
  closes: number
}
export interface Day {
  /** What it asks, by the public holidays of now; `revise` says so, and what the punches are for it. */
  shift?: Shift
  came?: number
  went?: number
  /** What it asks without any holidays, and what a workday would. */
  usual?: Shift
  work?: Shift
  /** Their shift of it, which the plan leaves out since they were on leave. */
  leftOut?: Shift
  /** Their manager has given it off, whatever the holidays. */
  isOff?: boolean
  /** When they stood at the clock, and what they have mended since. */
  clocked?: number[]
  mended?: Pick<Day, 'came' | 'went'>
  /** How its overtime counts: by the approval, by the punches, or where both lie over each other. */
  overtime: 1 | 2 | 3
  pay: Pay
  /** Something changed while it was under way: nobody promises what it comes to. */
  isOpen?: boolean
}
export interface Clocker {
  place: Place
  ruleId: number
  shifts: (Shift | undefined)[]
  overtime: 1 | 2 | 3
  pay: Pay
  /** Hours before or after the set ones; nothing: they forget it. */
  comes?: number
  goes?: number
  days: Map<string, Day>
  /** First days off that come again every two weeks. */
  offAgain: string[]
  /** What was agreed, with its type. */
  agreed: { type: number; hours: number[] }[]
  holidays: { said(date: string): 'free' | 'worked' | undefined; isLegal(date: string): boolean }
  /** Their rule asks nothing on public holidays. */
  hasHolidays: boolean
  /** They come on weekends of which nobody has said yet whether they are free. */
  comesOnWeekends?: boolean
  /** When the office was closed, in ms. */
  closures: { from: number; to: number }[]
}

export const [leave, trip, outing, overtime, reclock] = [11, 12, 13, 14, 51]

/** What a day asks as if the holidays of now had always been known, and whose window each punch was in. */
export const revise = ({ days, holidays, hasHolidays }: Clocker, date: string, change: Partial<Day> = {}) => {
  const day = { ...days.get(date)!, ...change }
  const { isOff, usual, work, clocked = [], mended } = day
  const said = hasHolidays ? holidays.said(date) : undefined
  const shift = isOff || said === 'free' ? undefined : said === 'worked' ? work : usual
  const isIn = (opens: number, shuts: number) => (hour: number) =>
    hourOf(date, opens) <= hour && hour < hourOf(date, shuts)
  const [first, last] =
    shift && !shift.isFree
      ? [clocked.find(isIn(shift.opens, shift.shuts)), clocked.findLast(isIn(shift.reopens, shift.closes))]
      : [clocked[0], clocked.length > 1 ? clocked.at(-1) : undefined]
  days.set(date, { ...day, shift, came: first, went: last, ...(shift ? mended : {}) })
}

const agreedHours = ({ agreed }: Clocker, ...types: number[]) =>
  agreed.flatMap(({ type, hours }) => (types.includes(type) ? hours : []))
export const away = (clocker: Clocker) => agreedHours(clocker, leave, trip, outing)

/** Their own hours of the day, where flexible hours have moved them: not for who is away when work begins, and nobody makes up for it while on leave. */
const ownHours = (clocker: Clocker, date: string, { shift, came }: Day) => {
  if (!shift || shift.isFree) return []
  const [start, end] = [hourOf(date, shift.from), hourOf(date, shift.to)]
  const isAway = (hour: number) => away(clocker).includes(hour)
  const moved = shift.isFlexible && came !== undefined && !isAway(start) ? Math.max(-1, Math.min(1, came - start)) : 0
  return between(start + moved, isAway(end - 1) ? end : end + moved)
}

/** What the day says, as "late 60, missing 1"; nothing when all is well. */
export const outcomeOf = (clocker: Clocker, date: string, day: Day): string => {
  const { shift, came, went } = day
  const { closures } = clocker
  const hasCome = came !== undefined || went !== undefined
  if (!shift || (shift.isFree && hasCome)) return ''
  if (shift.isFree) {
    // What leave takes is no absence, and the rest is. A trip that begins after midnight is for the next day.
    const trips = clocker.agreed
      .filter(({ type, hours }) => [trip, outing].includes(type) && hours[0] < hourOf(date, 24))
      .flatMap(({ hours }) => hours)
    const left =
      8 - leaveOf(clocker, date, day) - both(between(hourOf(date, shift.from), hourOf(date, shift.to)), trips).length
    return left > 0 ? `absent ${60 * left}` : ''
  }
  const own = ownHours(clocker, date, day)
  const due = without(own, away(clocker)).filter(hour => !shift.hasBreak || !isNoon(hour))
  // Nobody suffers for what a closed office kept them from.
  const wasClosed = (hour: number) => closures.some(({ from, to }) => from <= hour * anHour && hour * anHour <= to)
  const [noIn, noOut] = [wasClosed(own[0]), wasClosed(own.at(-1)! + 1)]
  const isMissing = (clocked: number | undefined, hour: number) =>
    clocked === undefined && !away(clocker).includes(hour)
  // Some come an hour earlier, or go an hour later.
  const wasShut = (first: number, last: number) =>
    closures.some(({ from, to }) => from <= last * anHour && first * anHour < to)
  const [start, end] = [own[0], own.at(-1)! + 1]
  const missing = [
    !noIn && !wasShut(start - 1, start) && isMissing(came, start),
    !noOut && !wasShut(end, end + 1) && isMissing(went, end - 1),
  ].filter(Boolean).length
  if (!hasCome) return missing ? `absent ${60 * due.length}` : ''
  const late = noIn ? [] : due.filter(hour => came !== undefined && hour < came)
  const closed = late.reduce((sum, hour) => sum + closures.reduce((all, it) => all + minutesIn(hour, it), 0), 0)
  const early = noOut ? 0 : due.filter(hour => went !== undefined && hour >= went).length
  return [
    60 * late.length > closed && `late ${60 * late.length - closed}`,
    early && `early ${60 * early}`,
    missing && `missing ${missing}`,
  ]
    .filter(Boolean)
    .join(', ')
}

/** Who works free hours takes those of nine to six off, or others of one day, up to eight; eight in a row from the morning on are a whole day. */
export const freeLeaveOn = (date: string, leaves: number[][]) => {
  const usual = between(hourOf(date, 9), hourOf(date, 18)).filter(hour => !isNoon(hour))
  const morning = between(hourOf(date, 6), hourOf(date, 12))
  const taken = leaves.map(hours => {
    const own = both(usual, hours).length
    if (!hours.every(hour => dateOf(hour) === date)) return own < 7 ? own : 8
    return hours.length >= 8 && morning.includes(hours[0]) ? 8 : own || hours.length
  })
  return Math.min(
    8,
    taken.reduce((sum, it) => sum + it, 0),
  )
}
/** Leave takes the hours between the set times without the break. */
export const leaveOf = (clocker: Clocker, date: string, { leftOut, shift = leftOut }: Day) => {
  if (!shift) return 0
  const leaves = clocker.agreed.flatMap(({ type, hours }) => (type === leave ? [hours] : []))
  if (shift.isFree) return freeLeaveOn(date, leaves)
  const taken = both(between(hourOf(date, shift.from), hourOf(date, shift.to)), leaves.flat())
  return taken.filter(hour => !isNoon(hour) || !shift.hasBreak).length
}

/** An hour belongs to the day of the last shift until the next shift may be clocked; a day off begins at midnight, or when the night before it is over. */
export const beginningOf = ({ days }: Clocker, date: string) => {
  const [before, shift] = [days.get(dayAfter(date, -1))?.shift, days.get(date)?.shift]
  const over = before ? before.closes - 24 : 0
  return hourOf(date, before && shift ? Math.max(over, shift.opens) : Math.max(over, 0))
}

/** A public holiday has its own hours, whatever shift they belong to. */
const beginsAtMidnight = ({ holidays }: Clocker, date: string) =>
  holidays.isLegal(date) || holidays.isLegal(dayAfter(date, -1))
/** Pressed only as an absence begins, by flexible hours also during it, or as it ends, the clock can't tell whether they came late, or went early. */
const isEither = (clocker: Clocker, date: string) => {
  const { came, went, shift } = clocker.days.get(date) ?? {}
  const isAway = (hour: number) => away(clocker).includes(hour)
  const isWithin = (hour: number | undefined): hour is number =>
    hour !== undefined && !!shift && hourOf(date, shift.from) < hour && hour < hourOf(date, shift.to)
  const hadBegun = !!shift?.isFlexible && !isAway(hourOf(date, shift.from))
  return (
    (isWithin(came) && isAway(came) && (hadBegun || !isAway(came - 1))) ||
    (isWithin(went) && isAway(went - 1) && !isAway(went))
  )
}
/** Nobody promises what it comes to. */
export const isUnsaid = (clocker: Clocker, date: string) =>
  !!clocker.days.get(date)?.isOpen ||
  isEither(clocker, date) ||
  (beginsAtMidnight(clocker, date) && !!clocker.days.get(dayAfter(date, -1))?.isOpen)

export const overtimeOf = (clocker: Clocker, date: string, day: Day) => {
  const { holidays, days } = clocker
  const { pay } = day
  const isLegal = holidays.isLegal(date)
  const [isCut, isCutAgain] = [date, dayAfter(date)].map(it => beginsAtMidnight(clocker, it))
  const before = isCut ? days.get(dayAfter(date, -1)) : undefined
  const worked = [...(before ? [{ date: dayAfter(date, -1), day: before }] : []), { date, day }].map(it => {
    const { went, clocked = [] } = it.day
    // A weekend that turns out to be worked may have begun when nobody could clock in any more: they were there all the same.
    const came = it.day.came ?? clocked[0]
    return {
      date: it.date,
      presence: came === undefined || went === undefined ? [] : between(came, went),
      set: ownHours(clocker, it.date, it.day),
      hasNoon: !!it.day.shift?.hasBreak,
    }
  })
  if (day.overtime === 2) {
    const stayed = worked.map(({ presence, set, ...it }) => {
      const [stays, own] = [presence, set].map(hours =>
        hours.length ? [[hours[0], hours.at(-1)! + 1].map(hour => 60 * (hour - hourOf(it.date)))] : [],
      )
      return { ...it, stays, set: own }
    })
    return paidMinutes(date, stayed, holidays.isLegal, pay) / 60
  }
  const isHere = (hour: number) => (!isCut || hour >= hourOf(date)) && (!isCutAgain || hour < hourOf(dayAfter(date)))
  const within =
    day.overtime === 1
      ? between(
          isCut ? hourOf(date) : beginningOf(clocker, date),
          isCutAgain ? hourOf(dayAfter(date)) : beginningOf(clocker, dayAfter(date)),
        )
      : worked.flatMap(({ presence }) => presence.filter(isHere))
  const set = worked.flatMap(it => it.set)
  const paused = isLegal ? worked.flatMap(it => (it.hasNoon ? it.set : [])) : []
  const isRest = (hour: number) => isNoon(hour) && (pay.rest === 'noon' || paused.includes(hour))
  const counted = without(both(within, agreedHours(clocker, overtime)), agreedHours(clocker, leave))
  // On a public holiday the shift itself is paid as such.
  const paid = (isLegal ? counted : without(counted, set)).filter(hour => !isRest(hour))
  return withoutFifths(60 * paid.length, 60 * without(paid, paused).length, pay) / 60
}
