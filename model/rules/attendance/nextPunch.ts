import type { Duty, Span } from '~/model/records/attendance'
import { formatDate } from '../dates'
import { momentAt, minuteIn } from '../dayMinutes'
import type { Range } from './minuteRanges'
import { isExtraSpan } from './requiredWork'
import { type Day, judge, type Punch } from './lateAndAbsent'

/** Which punch comes next. */

export interface Place {
  date: string
  span: Span
  side: 1 | 0
  /** When it is due, in ms. */
  due: number
}

/** So many ms somebody may work at a stretch. */
const longest = 16 * 3_600_000

/** The first window that is open; `days` are yesterday, today and tomorrow, which may begin this evening. */
export const clockAt = (days: Day[], now: number): Place | undefined => {
  const today = formatDate(new Date(now))
  const found = days.flatMap(({ duty, details }) =>
    duty.isOff
      ? []
      : details.flatMap(detail => {
          const { span } = detail
          const minute = minuteIn(duty.date, now)
          const isIn = (range: Range) => range[0] <= minute && minute <= range[1]
          const place = (side: 1 | 0): Place => ({
            date: duty.date,
            span,
            side,
            due: momentAt(duty.date, side ? span.in : detail.end),
          })
          const isToday = duty.date === today
          const begun = detail.in.time !== undefined
          const done = detail.out.time !== undefined
          // Nobody knows when work ends that wasn't planned: the next day begins once they can't be at it any more.
          if (duty.isOpen)
            return isIn(begun ? span.outWindow : span.inWindow)
              ? [{ rank: isToday ? 5 : !done && now < detail.in.time! + longest ? 4 : 6, place: place(begun ? 0 : 1) }]
              : []
          // A day off gives way to every set window.
          if (duty.workDuration !== undefined)
            return isIn(begun && !done ? span.outWindow : span.inWindow)
              ? [{ rank: isExtraSpan(span.id) ? 4 : 0, place: place(begun ? 0 : 1) }]
              : []
          return [
            ...(isIn(span.inWindow) ? [{ rank: isToday ? 1 : duty.date > today ? 1.5 : 3, place: place(1) }] : []),
            ...(isIn(span.outWindow)
              ? [{ rank: !isToday && begun && !done ? 0 : !isToday ? 3 : done ? 2 : 1, place: place(0) }]
              : []),
          ]
        }),
  )
  return found.sort((one, other) => one.rank - other.rank)[0]?.place
}

/** Where the punches of a day belong: its times may have become known after them. */
export const placed = (duty: Duty, punches: Punch[]): Punch[] => {
  const known = new Set(duty.spans.map(({ id }) => String(id)))
  if (punches.every(({ spanId }) => known.has(String(spanId)))) return punches
  return punches.reduce<Punch[]>((before, punch) => {
    const place = clockAt([judge(duty, { punches: before, applications: [] }, punch.time)], punch.time)
    return [...before, place ? { ...punch, side: place.side, spanId: place.span.id } : punch]
  }, [])
}
