import type { AttendanceDay, AttendanceDetail, DayApplication, Duty, Span } from '~/model/records/attendance'
import { away } from '~/model/rules/applicationTypes'
import { type Day, endOf, type Side } from '~/model/rules/attendance/lateAndAbsent'
import { momentAt, timeText } from '~/model/rules/dayMinutes'
import type { Place } from '~/model/rules/attendance/nextPunch'
import { readMoment } from '~/model/rules/dates'
import { dayStates } from '~/model/rules/attendance/attendanceCodes'
import { passed } from '~/model/rules/decisionStates'
import { paramOf } from '../statistics/attendanceDay'

const sideOf = (time: string | undefined, result: number | undefined): Side => ({
  time: time ? readMoment(time).getTime() : undefined,
  result,
  minutes: 0,
})
export const detailOf = (day: AttendanceDay | undefined, spanId: unknown) =>
  day?.attendanceDetails.find(({ timeIntervalId }) => String(timeIntervalId) === String(spanId))

/** What a day asks, with the punches that the office knows of. */
export const dayOf = (duty: Duty, record: AttendanceDay | undefined): Day => ({
  duty,
  isNormal: dayStates.unsettled,
  detail: [],
  details: duty.spans.map(span => {
    const known: Partial<AttendanceDetail> = detailOf(record, span.id) ?? {}
    const first = sideOf(known.clockInTime, known.clockInResult)
    return {
      span,
      end: endOf(duty, span, first.time),
      in: first,
      out: sideOf(known.clockOutTime, known.clockOutResult),
    }
  }),
})

/** The day to tell of while no window is open: the night that is still to be clocked out of, else today. */
export const nextDuty = (days: Duty[], today: string, now: number) =>
  days.find(
    ({ date, spans, isOff }) =>
      date < today && !isOff && spans.some(({ outWindow: [opens] }) => now < momentAt(date, opens)),
  ) ?? days.find(({ date }) => date === today)

/** The interval to tell of while no window is open: the next one, else the day's last. */
export const nextSpan = ({ date, spans }: Duty, now: number) =>
  spans.find(({ outWindow }) => now < momentAt(date, outWindow[1] + 1)) ?? spans.at(-1)

/** When the next window opens, while none is open. */
export const opensAt = ({ date }: Duty, { inWindow, outWindow }: Span, now: number) => {
  const opens = [inWindow, outWindow].map(([minute]) => minute).find(minute => now < momentAt(date, minute))
  if (opens === undefined) return ''
  const isTomorrow = momentAt(date, opens) >= new Date(now).setHours(24, 0, 0, 0)
  return `${isTomorrow ? '次日' : ''}${timeText(opens)}起可打卡`
}

export const keyOf = (place: Place | undefined) => place && [place.date, place.span.id, place.side].join()

/** A trip or an outing that has passed and holds at this moment. */
export const isAway = (applications: Pick<DayApplication, 'applicationType' | 'status' | 'params'>[], now: number) =>
  applications.some(
    application =>
      away.includes(application.applicationType) &&
      application.status === passed &&
      Number(paramOf(application, 'startDate')) <= now &&
      now <= Number(paramOf(application, 'endDate')),
  )
