import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { getSolarDateFromLunar, getSolarTermDate } from 'chinese-days'
import known from 'chinese-days/dist/chinese-days.json'
import { z } from 'zod'
import type { CalendarDay } from '~/model/records/attendance'
import { dayAfter } from '~/model/rules/dayMinutes'
import { explainingErrors, StartError } from './startErrors'

type Days = Record<string, string>
const days = z.record(
  z.iso.date('is not a date such as 2027-02-09'),
  z.string('needs a name').trim().min(1, 'needs a name'),
)
const lists = z.strictObject({ holidays: days.optional(), workdays: days.optional() })
type Lists = z.infer<typeof lists>

/** Written by hand once a year: a slip is told with its place. */
const readLists = (folder: string, file: string): Lists => {
  const wrong = (what: string): never => {
    throw new StartError(`${file}: ${what}. See "Public holidays" in docs/company.md.`)
  }
  const bytes = explainingErrors(folder, () => readFileSync(file))
  // Windows writes it in either way, with a mark at the beginning.
  const text = new TextDecoder(bytes[0] === 0xff ? 'utf-16le' : 'utf-8').decode(bytes)
  const parse = (): unknown => {
    try {
      return JSON.parse(text)
    } catch (error) {
      const [told, at] = (error as Error).message.replace(/\s+/g, ' ').split(' in JSON at position ')
      return wrong(at ? `${told}, near line ${text.slice(0, parseInt(at)).split('\n').length}` : told)
    }
  }
  const { data, error } = lists.safeParse(parse())
  if (error) {
    const [{ path, message, ...issue }] = error.issues
    const told = issue.code === 'invalid_key' ? issue.issues[0].message : message
    return wrong([...path.slice(-1).map(name => `"${String(name)}"`), told].join(' '))
  }
  const both = Object.keys(data.holidays ?? {}).find(date => data.workdays?.[date])
  return both ? wrong(`"${both}" can't be both a holiday and a workday`) : data
}

/** 02-05 to 02-12, 04-05 */
const spansOf = (dates: string[]) =>
  dates
    .toSorted()
    .reduce<string[][]>((spans, date) => {
      const last = spans.at(-1)
      if (last && dayAfter(last.at(-1)!) === date) last.push(date)
      else spans.push([date])
      return spans
    }, [])
    .map(span => [...new Set([span[0], span.at(-1)!])].map(date => date.slice(5)).join(' to '))
    .join(', ')

/** What was understood, for whoever wrote it: a wrong month is seen at a glance. */
const summaryOf = ({ holidays = {}, workdays = {} }: Lists) => {
  const of = (year: string, days: Days) => Object.keys(days).filter(date => date.startsWith(year))
  const told = (dates: string[], what: string) => (dates.length ? [`${what} ${spansOf(dates)} (${dates.length})`] : [])
  const years = new Set(Object.keys({ ...holidays, ...workdays }).map(date => date.slice(0, 4)))
  return [...years].toSorted().map(year => {
    const named = [...told(of(year, holidays), 'days off'), ...told(of(year, workdays), 'make-up workdays')]
    return `${year}: ${named.join('; ')}`
  })
}

/** The days that the law itself names; all others around them move from year to year. */
export const legalDays = (year: string): string[] => {
  // Asked for a festival by its name, the package goes through the days: that held the thread for 20 ms a year.
  const lunar = (day: string) => getSolarDateFromLunar(`${year}-${day}`).date
  const spring = lunar('01-01')
  const fixed = ['01-01', '05-01', '05-02', '10-01', '10-02', '10-03'].map(day => `${year}-${day}`)
  return [
    ...fixed,
    ...[-1, 0, 1, 2].map(days => dayAfter(spring, days)),
    getSolarTermDate(Number(year), 4, 'pure_brightness'),
    lunar('05-05'),
    lunar('08-15'),
  ]
}

/**
 * Public holidays and the weekends worked for them. A year's list is published shortly before it begins: until a newer
 * package knows it, a file `holidays.json` of the same form may lie in the data folder; without one the legal days hold.
 */
export const openCalendar = (folder: string) => {
  const file = join(folder, 'holidays.json')
  const own = folder !== ':memory:' && existsSync(file) ? readLists(folder, file) : {}
  const holidays: Days = { ...known.holidays, ...own.holidays }
  const workdays: Days = { ...known.workdays, ...own.workdays }
  // Own lists may name a few days only: the legal ones of their years hold beside them.
  const published = new Set(Object.keys(known.holidays).map(date => date.slice(0, 4)))
  const legal = new Map<string, Set<string>>()
  const isLegal = (date: string) => {
    const year = date.slice(0, 4)
    if (!legal.has(year)) legal.set(year, new Set(legalDays(year)))
    return legal.get(year)!.has(date)
  }

  const dayOf = (date: string): CalendarDay | undefined => {
    const isByLaw = isLegal(date)
    if (holidays[date] || (isByLaw && !published.has(date.slice(0, 4)) && !workdays[date]))
      return { exactDate: date, isHoliday: 1, ...(isByLaw ? { isLegal: true } : {}) }
    return workdays[date] ? { exactDate: date, isHoliday: 0 } : undefined
  }
  return Object.assign(dayOf, {
    /** Somebody has said which days around the legal ones are free this year. */
    knows(date: string) {
      const year = date.slice(0, 4)
      return published.has(year) || Object.keys(own.holidays ?? {}).some(day => day.startsWith(year) && !isLegal(day))
    },
    /** For each year what the file in the data folder names. */
    own: summaryOf(own),
  })
}
export type Calendar = ReturnType<typeof openCalendar>
