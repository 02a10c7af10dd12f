import type { Id } from '~/model/api/service'
import type { ClockInterval, Span } from '~/model/records/attendance'
import { wholeDay, minutesOf, timeText } from '../dayMinutes'
import type { Range } from './minuteRanges'

/** From when to when somebody works, and when they may clock it. */

export const rangeBetween = (
  start: string,
  end: string,
  { startNext = 0, endNext = 0 }: { startNext?: number; endNext?: number } = {},
): Range => {
  const [from, to] = [minutesOf(start) + wholeDay * Number(startNext), minutesOf(end) + wholeDay * Number(endNext)]
  return to < from ? [from - wholeDay, to] : [from, to]
}
/** Work that begins so early may be clocked from the evening before on. */
export const isAtNight = (clockInTime: string) => clockInTime < '04:00'
/** A window that starts in the evening begins the day before. */
export const beginsBefore = ({
  clockInTime,
  clockInLimitStart: start,
  clockInLimitEnd: end,
}: Pick<ClockInterval, 'clockInTime' | 'clockInLimitStart' | 'clockInLimitEnd'>) =>
  isAtNight(clockInTime) && start >= '12:00' && start > end
/** Set the wrong way round on one day, a window still holds its own time: the end that can't be meant is as the editor sets it, or both have changed places. */
const ownWindow = (
  time: string,
  [start, end]: string[],
  usual: string[],
  { startNext = 0, endNext = 0 }: { startNext?: number; endNext?: number } = {},
): Range => {
  if (start <= end || Number(startNext) || Number(endNext)) return rangeBetween(start, end, { startNext, endNext })
  return start <= time
    ? rangeBetween(start, usual[1])
    : end >= time
      ? rangeBetween(usual[0], end)
      : rangeBetween(end, start)
}
const isMust = (flag: number | boolean | undefined) => flag === undefined || Number(flag) === 1

export const spansOf = (intervals: ClockInterval[], shiftId: Id): Span[] => {
  const usual = withUsualWindows(intervals)
  const windowOf = (it: ClockInterval, at: number, side: 'In' | 'Out') => {
    const ends = (of: ClockInterval) => [of[`clock${side}LimitStart`], of[`clock${side}LimitEnd`]]
    return ownWindow(it[`clock${side}Time`], ends(it), ends(usual[at]), {
      startNext: it[`clock${side}LimitStartNextDay`],
      endNext: it[`clock${side}LimitEndNextDay`],
    })
  }
  const spans = intervals.map((it, at): Span => {
    const start = minutesOf(it.clockInTime)
    const end = minutesOf(it.clockOutTime)
    return {
      id: it.id,
      shiftId,
      in: start,
      out: end <= start ? end + wholeDay : end,
      inWindow: beginsBefore(it) ? rangeBetween(it.clockInLimitStart, it.clockInLimitEnd) : windowOf(it, at, 'In'),
      outWindow: windowOf(it, at, 'Out'),
      mustIn: isMust(it.isClockInMust),
      mustOut: isMust(it.isClockOutMust),
    }
  })
  // The editor lets a window end a minute early: it reaches to the next clock-in.
  return spans.map((span, at) =>
    span.outWindow[1] >= span.out
      ? span
      : { ...span, outWindow: [span.outWindow[0], spans[at + 1] ? spans[at + 1].in - 1 : span.out] },
  )
}

/** Who begins at night may come two hours earlier. */
export const firstWindow = (clockInTime: string) =>
  isAtNight(clockInTime) ? timeText(minutesOf(clockInTime) - 120) : '04:00'

/** Windows as the editor derives them. */
export const withUsualWindows = (periods: { clockInTime: string; clockOutTime: string }[]): ClockInterval[] => {
  const half = (time: string, minute: number) => `${time.slice(0, 2)}:${minute}`
  return periods.map((period, at) => ({
    ...period,
    id: -1 - at,
    clockInLimitStart: at ? half(periods[at - 1].clockOutTime, 30) : firstWindow(period.clockInTime),
    clockInLimitEnd: before(period.clockOutTime),
    clockOutLimitStart: after(period.clockInTime),
    clockOutLimitEnd: at < periods.length - 1 ? half(period.clockOutTime, 29) : '23:59',
  }))
}
const before = (time: string) => timeText(minutesOf(time) - 1)
const after = (time: string) => timeText(minutesOf(time) + 1)
