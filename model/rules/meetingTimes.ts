/**
 * Meeting rooms are booked by the half hour. Times are minutes from the start of the day that is asked for: its end is
 * 1440, and what belongs to the next day lies beyond.
 */
export interface Span {
  from: number
  to: number
}
export interface Booked {
  meetingStartTime: string
  meetingEndTime: string
}

export const half = 30
const dayEnd = 1440

/** Create, change and disable rooms. */
export const roomManagers = ['ROLE_ORGANIZATION_MANAGER', 'ROLE_GOVERNING_MANAGER']

/** 9:00; the end of the day is 24:00. */
export const timeOf = (minute: number) => `${Math.floor(minute / 60)}:${String(minute % 60).padStart(2, '0')}`
const padded = (minute: number) => timeOf(minute).padStart(5, '0')

/** Read as UTC, so that no change of the clocks makes a day longer. */
const minuteOn = (day: string, moment: string) =>
  (Date.parse(`${moment.replace(' ', 'T')}Z`) - Date.parse(day)) / 60_000
export const spanOn = (day: string, { meetingStartTime, meetingEndTime }: Booked): Span => ({
  from: minuteOn(day, meetingStartTime),
  to: minuteOn(day, meetingEndTime),
})
export const bookedOn = (day: string, { from, to }: Span): Booked => {
  const moment = (minute: number) =>
    new Date(Date.parse(day) + minute * 60_000).toISOString().slice(0, 19).replace('T', ' ')
  return { meetingStartTime: moment(from), meetingEndTime: moment(to) }
}

/** One may begin when the other ends. */
export const overlaps = (one: Span, other: Span) => one.from < other.to && other.from < one.to

/** 09:00-10:30, as an application has it. */
export const textOfSpan = ({ from, to }: Span) => `${padded(from)}-${padded(to)}`
export const readSpan = (text: string): Span | undefined => {
  const [, ...parts] = /^(\d\d):([03]0)-(\d\d):([03]0)$/.exec(text) ?? []
  const [hour, minute, endHour, endMinute] = parts.map(Number)
  const span = { from: hour * 60 + minute, to: endHour * 60 + endMinute }
  return span.from < span.to && span.to <= dayEnd ? span : undefined
}

/** The day of a booking, and its hours as a form shows them. */
export const timesOf = (booked: Booked) => {
  const date = booked.meetingStartTime.slice(0, 10)
  const [from, to] = textOfSpan(spanOn(date, booked)).split('-')
  return { date, from, to }
}

// ——— The slot page: 48 half hours

export const slots: Span[] = Array.from({ length: dayEnd / half }, (_, at) => ({
  from: at * half,
  to: (at + 1) * half,
}))

/** What chosen slots are together; undefined when there is a gap between them. */
export const joined = (chosen: Span[]): Span | undefined => {
  const sorted = chosen.toSorted((one, other) => one.from - other.from)
  return sorted.length && sorted.every(({ from }, at) => !at || from === sorted[at - 1].to)
    ? { from: sorted[0].from, to: sorted.at(-1)!.to }
    : undefined
}

// ——— The day grid: a bar of 30 half hours from 7:30 to 22:30

const barStart = 450
export const cells: Span[] = slots.slice(barStart / half, barStart / half + 30)

/** How many cells of today are over at this minute; the first one counts as soon as it runs. */
export const cellsOver = (now: number) =>
  now < barStart ? 0 : now >= 1320 ? cells.length : Math.max(1, Math.floor((now - barStart) / half))

/** 12月23日 周三 9:00-10:30 */
export const bookingTime = (booked: Booked) => {
  const day = booked.meetingStartTime.slice(0, 10)
  const { from, to } = spanOn(day, booked)
  const [, month, date] = day.split('-').map(Number)
  return `${month}月${date}日 周${'日一二三四五六'[new Date(day).getUTCDay()]} ${timeOf(from)}-${timeOf(to)}`
}
