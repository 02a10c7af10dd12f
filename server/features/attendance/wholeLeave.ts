import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave } from '~/model/rules/applicationTypes'
import { isWorkday } from '~/model/rules/attendance/leaveHours'
import { dayAfter } from '~/model/rules/dayMinutes'
import { formatDate } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import type { Days } from './workedDays'

const dayOf = (moment: number) => formatDate(new Date(moment))
const datesBetween = (from: number, to: number) => {
  const dates = [dayOf(from)]
  while (dates.at(-1)! < dayOf(to - 1)) dates.push(dayAfter(dates.at(-1)!))
  return dates
}

/** Whose agreed leave leaves no work between two moments; that of another company for which they work holds, too. */
export const openWholeLeave =
  ({ calendar, staff }: Pick<Office, 'calendar' | 'staff'>, days: Days) =>
  (here: OrganizationId, { from, to }: { from: number; to: number }): Set<UserId> => {
    const dates = datesBetween(from, to)
    // In a month many are away for a day or two: their work isn't worth counting.
    const workdays = dates.filter(date => isWorkday(date, calendar(date))).length
    const isLong = (all: { from: number; to: number }[]) =>
      new Set(all.flatMap(part => datesBetween(part.from, part.to))).size >= workdays / 2
    const grantedBy = (organizationId: OrganizationId) => {
      const parts = new Map<UserId, { from: number; to: number }[]>()
      for (const { type, userId, ...it } of days.excusesIn(organizationId, { from: dates[0], to: dates.at(-1)! })) {
        const part = { from: Math.max(from, it.from), to: Math.min(to, it.to) }
        const worksHere = organizationId === here || staff.membership(userId, here)
        if (type === leave && part.from < part.to && worksHere) parts.set(userId, [...(parts.get(userId) ?? []), part])
      }
      const hoursIn = (userId: UserId, part: { from: number; to: number }) =>
        days.leaveHours({ userId, organizationId, ...part })
      return [...parts].flatMap(([userId, all]) =>
        isLong(all) && all.reduce((sum, part) => sum + hoursIn(userId, part), 0) >= hoursIn(userId, { from, to })
          ? [userId]
          : [],
      )
    }
    return new Set(staff.organizations.find().flatMap(({ id }) => grantedBy(id)))
  }
