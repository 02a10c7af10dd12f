import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { getLunarFestivals, getSolarTermDate } from 'chinese-days'
import known from 'chinese-days/dist/chinese-days.json'
import { z } from 'zod'
import type { CalendarDay } from '~/model/records/attendance'
import { dayAfter } from '~/model/rules/dayMinutes'
import { StartError } from './startErrors'

type Days = Record<string, string>
const days = z.record(z.iso.date(), z.string())
const lists = z.strictObject({ holidays: days.optional(), workdays: days.optional() })

const readLists = (file: string) => {
  try {
    return lists.parse(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    throw new StartError(`${file} isn't as docs/company.md shows it: mend it or take it away.`)
  }
}

/** The days that the law itself names; all others around them move from year to year. */
const legalDays = (year: string): string[] => {
  // Within the weeks in which they can fall: all days of a year take long.
  const on = (name: string, from: string, to: string) =>
    getLunarFestivals(`${year}-${from}`, `${year}-${to}`).find(festival => festival.name.includes(name))!.date
  const spring = on('春节', '01-20', '02-22')
  const fixed = ['01-01', '05-01', '05-02', '10-01', '10-02', '10-03'].map(day => `${year}-${day}`)
  return [
    ...fixed,
    ...[-1, 0, 1, 2].map(days => dayAfter(spring, days)),
    getSolarTermDate(Number(year), 4, 'pure_brightness'),
    on('端午节', '05-25', '06-27'),
    on('中秋节', '09-05', '10-10'),
  ]
}

/**
 * Public holidays and the weekends worked for them. A year's list is published shortly before it begins: until a newer
 * package knows it, a file `holidays.json` of the same form may lie in the data folder; without one the legal days hold.
 */
export const openCalendar = (folder: string) => {
  const file = join(folder, 'holidays.json')
  const own = folder !== ':memory:' && existsSync(file) ? readLists(file) : {}
  const holidays: Days = { ...known.holidays, ...own.holidays }
  const workdays: Days = { ...known.workdays, ...own.workdays }
  const yearsOf = (days: Days = {}) => new Set(Object.keys(days).map(date => date.slice(0, 4)))
  // Own lists may name a few days only: the legal ones of their years hold beside them.
  const [years, named] = [known.holidays, own.holidays].map(yearsOf)
  const legal = new Map<string, Set<string>>()

  const dayOf = (date: string): CalendarDay | undefined => {
    const year = date.slice(0, 4)
    if (!legal.has(year)) legal.set(year, new Set(legalDays(year)))
    const isLegal = legal.get(year)!.has(date)
    if (holidays[date] || (isLegal && !years.has(year) && !workdays[date]))
      return { exactDate: date, isHoliday: 1, ...(isLegal ? { isLegal } : {}) }
    return workdays[date] ? { exactDate: date, isHoliday: 0 } : undefined
  }
  return Object.assign(dayOf, {
    /** Somebody has said which days around the legal ones are free or worked this year. */
    knows: (date: string) => [years, named].some(known => known.has(date.slice(0, 4))),
  })
}
export type Calendar = ReturnType<typeof openCalendar>
