import type { OvertimeRule } from '~/model/records/attendance'
import { dayAfter } from '~/model/rules/dayMinutes'
import type { Dice } from './life'

/** What a rule says of overtime, in minutes. */
export interface Pay {
  /** So long after work it begins, where punches measure it. */
  after: number
  least: number
  /** Beside the hours of a shift. */
  most?: number
  /** Nobody is paid for noon, or for the last of each five hours. */
  rest?: 'noon' | 'fifth'
}
export const usualPay: Pay = { after: 30, least: 30, most: 240, rest: 'noon' }
export const throwPay = (dice: Dice): Pay => ({
  after: dice.pick([0, 30, 60]),
  least: dice.pick([0, 30, 90]),
  most: dice.pick([undefined, 90, 240, 480]),
  rest: dice.pick([undefined, 'noon', 'fifth']),
})
/** A rule's overtime as its page sends it. */
export const overtimesBy = <T extends Pick<OvertimeRule, 'overtimeParams'>>(
  overtimes: T[],
  { after, least, most, rest }: Pay,
  calculationType: number,
) => {
  const said: Record<string, unknown> = {
    CALCULATE_OVERTIME_AFTER_OFF_WORK: after,
    MIN_OVERTIME_DURATION: least,
    MAX_OVERTIME_DUTRATION: most ?? '',
    DEDUCT_REST_TIME_TYPE: rest === 'fifth' ? 2 : 1,
  }
  return overtimes.map(it => ({
    ...it,
    calculationType,
    isDeductRestTime: Number(!!rest),
    overtimeParams: it.overtimeParams.map(({ code, value }) => ({ code, value: String(said[code] ?? value) })),
  }))
}

/**
 * What is left of some overtime without what is taken off by its length: `long` leaves out shifts of a public holiday that
 * have a pause of their own.
 */
export const withoutFifths = (minutes: number, long: number, { rest }: Pay) =>
  minutes - (rest === 'fifth' ? 60 * Math.floor(long / 300) : 0)

/** In minutes of their day: from each press to the next one, and the hours of its shift. */
export interface Stayed {
  date: string
  stays: number[][]
  set: number[][]
  hasNoon?: boolean
}
/**
 * What punches measure for a date, minute by minute: they were there, it wasn't owed, and it was that day. `days` are
 * those of the evening before, and its own.
 */
export const paidMinutes = (date: string, days: Stayed[], isLegal: (date: string) => boolean, pay: Pay) => {
  const isWorkday = !!days.find(it => it.date === date)?.set.length
  let [beside, planned, long] = [0, 0, 0]
  for (const { date: own, stays, set, hasNoon } of days)
    for (const [from, to] of stays)
      for (let minute = from; minute < to; minute++) {
        const day = dayAfter(own, Math.floor(minute / 1440))
        // Around a public holiday each minute is paid by its date, else by that of its shift.
        if ((isLegal(day) || isLegal(own) ? day : own) !== date) continue
        const isSet = set.some(([start, end]) => start <= minute && minute < end)
        // Who has two periods rests between them.
        const hasPause = isLegal(date) && isSet && (hasNoon || set.length > 1)
        const rests = hasPause ? hasNoon : pay.rest === 'noon'
        if (rests && Math.floor((minute % 1440) / 60) === 12) continue
        if (isLegal(date) && isSet) planned++
        else if (isLegal(date) || !set.length || minute >= set.at(-1)![1] + (isWorkday ? pay.after : 0)) beside++
        else continue
        if (!hasPause) long++
      }
  const minutes = withoutFifths(planned + beside, long, pay)
  return minutes < pay.least ? 0 : Math.min(minutes, planned + (pay.most ?? Infinity))
}
