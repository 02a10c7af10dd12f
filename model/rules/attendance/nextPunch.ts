import type { Span } from '~/model/records/attendance'
import { formatDate } from '../dates'
import { punched } from './attendanceCodes'
import { momentAt, minuteIn } from '../dayMinutes'
import type { Range } from './minuteRanges'
import { isExtraSpan } from './requiredWork'
import type { Day } from './lateAndAbsent'
import { countOnce } from './presence'
import { freeNight, latestOut, longest, nightEnds } from './reading'

/** Which punch comes next. */

export interface Place {
  date: string
  span: Span
  side: 1 | 0
  /** When it is due, in ms. */
  due: number
}

const pressesOf = (details: Day['details']) =>
  details.flatMap(it => [it.in.time, it.out.time]).filter(time => time !== undefined)
/** They have come, and not gone; some forget the clock in the morning. */
export const isStillThere = (details: Day['details']) => {
  const last = details.at(-1)
  return (last?.in.time !== undefined && last.out.time === undefined) || pressesOf(details).length % 2 > 0
}

/** Whether a press may still end what began without set times: who has pressed more than once may have gone home, and rested by then. */
const mayEnd = (time: number, pressed: number[]) =>
  time - pressed.at(-1)! <= (countOnce(pressed) === 1 ? longest : 10 * 3_600_000)

/** The first window that is open; `days` are yesterday, today and tomorrow, which may begin this evening. */
export const clockAt = (days: Day[], now: number): Place | undefined => {
  const today = formatDate(new Date(now))
  const isNight = minuteIn(today, now) < nightEnds
  /** Who begins so early has come for that, and ends no day before, also if they forgot to clock out. */
  const comes = ({ duty: { date, spans, workDuration, isOff } }: Day) =>
    date === today && workDuration === undefined && !isOff && Math.abs(spans[0].in - minuteIn(today, now)) <= 120
  const mayStay = !isNight || !days.some(comes)
  const found = days.flatMap(({ duty, details }) => {
    const pressed = pressesOf(details)
    return duty.isOff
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
          // In the night anybody may still go home: some press as work ends, and stay; others have worked a shift of which nobody
          // has told the office yet.
          const staysOn = duty.date < today && isNight
          const begun = detail.in.time !== undefined
          const done = detail.out.time !== undefined
          // Nobody knows when work ends that wasn't planned: the next day begins once they can't be at it any more.
          if (duty.isOpen)
            return isIn(begun ? span.outWindow : span.inWindow)
              ? [{ rank: isToday ? 5 : !done && now < detail.in.time! + longest ? 4 : 6, place: place(begun ? 0 : 1) }]
              : []
          if (duty.workDuration !== undefined) {
            const goesNext = begun && (!done || (staysOn && isExtraSpan(span.id)))
            // Nobody begins free hours in the night: they end those of yesterday.
            const endsNight = duty.date < today && minuteIn(today, now) < freeNight(span) && !isExtraSpan(span.id)
            if (endsNight && begun && mayEnd(now, pressed)) return [{ rank: -1, place: place(0) }]
            // Work on a day off has ended for who comes early to their shift, or pressed so long ago.
            const isOver = isExtraSpan(span.id) && !isToday && !(isNight ? mayStay : mayEnd(now, pressed))
            // A day off gives way to every set window.
            return isIn(goesNext ? span.outWindow : span.inWindow) && !isOver
              ? [{ rank: isExtraSpan(span.id) ? 4 : 0, place: place(begun ? 0 : 1) }]
              : []
          }
          const last = done && now > momentAt(duty.date, detail.end + 240) ? 7 : 3
          const end = isIn(span.outWindow)
            ? [{ rank: isToday ? (done ? 2 : 1) : begun && !done ? 0 : last, place: place(0) }]
            : []
          // On leave at its end they have gone home before.
          const isMissed = isStillThere(details) && detail.out.result !== punched.notNeeded
          const staysLate =
            mayStay &&
            span === duty.spans.at(-1) &&
            (staysOn || (duty.date < today && isMissed && now < latestOut(duty.date, span)))
          return [
            ...(isIn(span.inWindow) ? [{ rank: isToday ? 1 : duty.date > today ? 1.5 : 3, place: place(1) }] : []),
            ...(end.length || !staysLate ? end : [{ rank: 3, place: place(0) }]),
          ]
        })
  })
  return found.sort((one, other) => one.rank - other.rank)[0]?.place
}
