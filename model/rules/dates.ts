/** Days and times in local time, which is the office's on the server and the phone's in the app. */

export type Moment = Date | string | number

const two = (value: number) => String(value).padStart(2, '0')

/** Dates come unpadded, as a month or a day alone, with a blank or a T, or in ms; a day alone is a local day. */
export const readMoment = (value: Moment): Date => {
  if (typeof value !== 'string') return new Date(value)
  const found = /^(\d{4})-(\d{1,2})(?:-(\d{1,2})(?:[ T](\d{1,2}):(\d{1,2})(?::(\d{1,2}))?)?)?$/.exec(value.trim())
  if (!found) return new Date(/^\d+$/.test(value) ? Number(value) : value)
  const [, year, month, day, hour, minute, second] = found.map(Number)
  return new Date(year, month - 1, day || 1, hour || 0, minute || 0, second || 0)
}

/**
 * How a moment reads on the office's clock, and back. The server runs by that clock; a phone may be in another zone, and
 * the app says here what it knows of it.
 */
export const officeClock = {
  now: () => Date.now(),
  shown: (moment: number) => moment,
  momentOf: (shown: number) => shown,
}
export const present = () => new Date(officeClock.now())
/** What travels in ms is a moment; a text already reads as the office's clock does. */
export const readShown = (value: Moment): Date => {
  const at = readMoment(value)
  return typeof value === 'number' || /^\d+$/.test(String(value)) ? new Date(officeClock.shown(at.getTime())) : at
}

export const formatDate = (date: Date) => `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
const formatTime = (date: Date) => `${two(date.getHours())}:${two(date.getMinutes())}:${two(date.getSeconds())}`
const full = (date: Date) => `${formatDate(date)} ${formatTime(date)}`

export const getFormattedDate = () => formatDate(present())
/** The day that people tell of: whoever writes before five in the morning means the evening before. */
export const dayToTell = () => formatDate(moved(present().getHours() < 5 ? -1 : 0))
export const dayOf = (date: Moment) => formatDate(readMoment(date))
export const nowText = () => full(present())
/** In UTC, unlike the others. */
export const formattedTime = (date: Moment) => readMoment(date).toISOString().slice(0, 19).replace('T', ' ')

/** Seconds or milliseconds. */
export const timestampToDateTimeString = (time: number | string, whole = true) => {
  const value = Number(time)
  const text = full(new Date(value > 9_999_999_999 ? Math.floor(value / 1000) * 1000 : value * 1000))
  return whole ? text : text.slice(5, 16)
}

/** 3月5日, of yyyy-MM-dd */
export const monthDay = (date: string) => `${Number(date.slice(5, 7))}月${Number(date.slice(8, 10))}日`
/** 3月5日 周二 */
export const spokenDay = (at: Date) => `${at.getMonth() + 1}月${at.getDate()}日 周${'日一二三四五六'[at.getDay()]}`
/** 3月5日 周二 9:05 */
export const spokenTime = (at: Date) => `${spokenDay(at)} ${at.getHours()}:${two(at.getMinutes())}`

const moved = (days: number, from = present()) => new Date(from.getFullYear(), from.getMonth(), from.getDate() + days)
const from = (date: Date) => `${formatDate(date)} 00:00:00`
const until = (date: Date) => `${formatDate(date)} 23:59:59`
const range = (start: Date, end: Date) => ({ startDate: from(start), endDate: until(end) })

export const getMonthStartAndEndDates = (month: string) => {
  const [year, number] = month.split('-').map(Number)
  return range(new Date(year, number - 1, 1), new Date(year, number, 0))
}
/** So far back a mistake in attendance is put right: the month that is being paid. */
export const firstOfLastMonth = (today: string) => {
  const [year, month] = today.split('-').map(Number)
  return formatDate(new Date(year, month - 2, 1))
}

const unknown = '不支持的选项'

export const calculateDateRange = (option: number) =>
  option === 1 || option === 2 ? range(moved(option === 1 ? -6 : -29), present()) : unknown

export const calculateDateRange1 = (option: number, now = present()) => {
  const starts = [
    now,
    moved(-6, now),
    new Date(now.getFullYear(), now.getMonth() - 1, now.getDate()),
    new Date(now.getFullYear() - 1, now.getMonth(), now.getDate()),
  ]
  return starts[option] ? range(starts[option], now) : unknown
}

/** The last whole week (1), month (2) or quarter (3). */
export const calculateTime = (option: number) => {
  const now = present()
  const [year, month] = [now.getFullYear(), now.getMonth()]
  if (option === 1) return range(moved(-now.getDay() - 6), moved(-now.getDay()))
  if (option === 2) return range(new Date(year, month - 1, 1), new Date(year, month, 0))
  const quarter = month - (month % 3)
  if (option === 3) return range(new Date(year, quarter - 3, 1), new Date(year, quarter, 0))
  return '无效的选项'
}
