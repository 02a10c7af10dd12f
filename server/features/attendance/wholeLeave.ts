import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave } from '~/model/rules/applicationTypes'
import { isWorkday, type Time } from '~/model/rules/attendance/leaveHours'
import { lengthOf, minus, type Range } from '~/model/rules/attendance/minuteRanges'
import { isWork } from '~/model/rules/attendance/requiredWork'
import { dayAfter, momentAt, wholeDay } from '~/model/rules/dayMinutes'
import { dayOf } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import type { Days } from './workedDays'

/** What is due in the morning is of the day before. */
const morning = 12 * 3_600_000
const datesBetween = (from: number, to: number) => {
  const dates = [dayOf(from)]
  while (dates.at(-1)! < dayOf(to - 1)) dates.push(dayAfter(dates.at(-1)!))
  return dates
}

/** Whose agreed leave, day of rest, or work for another company leaves none between two moments; leave of another company holds, too. Each is counted when they are asked for: with `only`, nobody else's is read. */
export const openWholeLeave =
  ({ calendar, staff }: Pick<Office, 'calendar' | 'staff'>, days: Days) =>
  (here: OrganizationId, { from, to }: { from: number; to: number }, only?: UserId) => {
    const dates = datesBetween(from, to)
    const range = { from: dates[0], to: dates.at(-1)! }
    // In a month many are away for a day or two: their work isn't worth counting.
    const workdays = dates.filter(date => isWorkday(date, calendar(date))).length
    const isLong = (all: Time[]) =>
      new Set(all.flatMap(part => datesBetween(part.from, Math.min(to, part.to)))).size >= workdays / 2
    const granted = new Map<UserId, Map<OrganizationId, Time[]>>()
    for (const { id: organizationId } of staff.organizations.find())
      for (const { type, userId, ...it } of days.excusesIn(organizationId, { ...range, userId: only })) {
        // A night belongs to the day on which it begins.
        const isToMidnight = to === momentAt(range.to, wholeDay)
        const ends = isToMidnight ? it.to : Math.min(to, it.to)
        const part = { from: Math.max(from, it.from), to: ends, since: it.from }
        if (type !== leave || part.from >= part.to) continue
        const own = granted.get(userId) ?? new Map()
        granted.set(userId, own.set(organizationId, [...(own.get(organizationId) ?? []), part]))
      }
    const isAway = (userId: UserId) =>
      [...(granted.get(userId) ?? [])].some(([organizationId, all]) => {
        const hoursIn = (part: Time) => days.leaveHours({ userId, organizationId, ...part }, range)
        const worksHere = organizationId === here || !!staff.membership(userId, here)
        // From eleven on, what goes on for days takes less of free hours than what ends at midnight.
        const most = (part: Time) => Math.max(hoursIn(part), hoursIn({ ...part, to: Math.min(to, part.to) }))
        return worksHere && isLong(all) && all.reduce((sum, part) => sum + most(part), 0) >= hoursIn({ from, to })
      })
    /** Their days here asked nothing, and they worked for another company. */
    const isElsewhere = (userId: UserId) => {
      const companies = days.clockedFor(userId, range)
      if (!companies.length || companies.includes(here)) return false
      const asked = days.asked(userId, here, range)
      return dates.every(date => {
        const { duty, terms } = asked(date)
        const spans = isWork(duty) ? duty.spans.map((span): Range => [span.in, span.out]) : []
        return !!terms && !lengthOf(minus(spans, duty?.elsewhere ?? []))
      })
    }
    /** Of whom no workday asked anything: who works three days a week writes of three. Of weekends the report's own settings tell. */
    let resting: Set<UserId> | undefined
    const findResting = () => {
      let found: Set<UserId> | undefined
      for (const date of datesBetween(from, Math.max(from + 1, to - morning))) {
        if (found?.size === 0) break
        if (!isWorkday(date, calendar(date))) continue
        const all = days.restingOn(here, date, only)
        found = new Set(found ? all.filter(userId => found!.has(userId)) : all)
      }
      return found ?? new Set()
    }
    const known = new Map<UserId, boolean>()
    return {
      has(userId: UserId) {
        if (!known.has(userId))
          known.set(userId, isAway(userId) || isElsewhere(userId) || (resting ??= findResting()).has(userId))
        return known.get(userId)!
      },
    }
  }
