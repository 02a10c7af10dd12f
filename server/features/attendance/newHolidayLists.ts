import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate } from '~/model/rules/dates'
import { kind } from '../../core/data/records'
import type { Office } from '../../core/office'
import type { Days } from './workedDays'

interface Lists {
  /** Free days. */
  dates: string[]
  /** Weekends worked for them; earlier versions kept neither these nor the first day. */
  worked?: string[]
  from?: string
}

/** Lists of public holidays come late, and are mended: past days are as if the present one had always been there. */
export const learnHolidays = (
  { store, staff, calendar, atomic }: Pick<Office, 'store' | 'staff' | 'calendar' | 'atomic'>,
  days: Days,
) => {
  const lists = kind<Lists>(store, 'known public holidays')
  const known = lists.first({})
  const today = getFormattedDate()
  const from = known?.from ?? known?.dates[0] ?? dayAfter(today, -400)
  const [free, worked]: string[][] = [[], []]
  for (let date = from, last = dayAfter(today, 800); date <= last; date = dayAfter(date)) {
    const day = calendar(date)
    if (day) (day.isHoliday ? free : worked).push(date)
  }
  const changed = (before: string[], now: string[]) => {
    const [one, other] = [new Set(before), new Set(now)]
    return [...before.filter(date => !other.has(date)), ...now.filter(date => !one.has(date))]
  }
  const learned = known ? [...changed(known.dates, free), ...changed(known.worked ?? worked, worked)] : []
  atomic(() => {
    if (known) lists.change(known.id, { dates: free, worked, from })
    else lists.add({ dates: free, worked, from })
    // A day that has begun is written down for who has clocked; work at midnight is clocked the evening before.
    for (const date of new Set(learned.filter(date => date <= dayAfter(today))))
      for (const { id } of staff.organizations.find()) {
        days.askAnew(id, date)
        days.touchAround(days.keptOn(id, date), { from: date })
        // By the calendar leave counts also where no clock tells.
        for (const { userId } of date <= today ? days.excusesIn(id, { from: date, to: date }) : []) {
          days.settle(userId)
          days.takeOn(userId, id, { date })
        }
      }
  })
}
