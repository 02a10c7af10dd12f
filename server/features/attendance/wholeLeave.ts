import type { OrganizationId, UserId } from '~/model/records/ids'
import { leave } from '~/model/rules/applicationTypes'
import { isWorkday } from '~/model/rules/attendance/leaveHours'
import { dayAfter } from '~/model/rules/dayMinutes'
import { formatDate } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import type { Days } from './dutiesAndResults'

const dayOf = (moment: number) => formatDate(new Date(moment))
const datesBetween = (from: number, to: number) => {
  const dates = [dayOf(from)]
  while (dates.at(-1)! < dayOf(to - 1)) dates.push(dayAfter(dates.at(-1)!))
  return dates
}

/** Whose agreed leave leaves no work between two moments. */
export const openWholeLeave =
  ({ calendar }: Pick<Office, 'calendar'>, days: Days) =>
  (organizationId: OrganizationId, { from, to }: { from: number; to: number }): Set<UserId> => {
    const dates = datesBetween(from, to)
    const parts = new Map<UserId, { from: number; to: number }[]>()
    for (const { type, userId, ...it } of days.excusesIn(organizationId, { from: dates[0], to: dates.at(-1)! })) {
      const part = { from: Math.max(from, it.from), to: Math.min(to, it.to) }
      if (type === leave && part.from < part.to) parts.set(userId, [...(parts.get(userId) ?? []), part])
    }
    // In a month many are away for a day or two: their work isn't worth counting.
    const workdays = dates.filter(date => isWorkday(date, calendar(date))).length
    const isLong = (all: { from: number; to: number }[]) =>
      new Set(all.flatMap(part => datesBetween(part.from, part.to))).size >= workdays / 2
    const hoursIn = (userId: UserId, part: { from: number; to: number }) =>
      days.leaveHours({ userId, organizationId, ...part })
    return new Set(
      [...parts].flatMap(([userId, all]) =>
        isLong(all) && all.reduce((sum, part) => sum + hoursIn(userId, part), 0) >= hoursIn(userId, { from, to })
          ? [userId]
          : [],
      ),
    )
  }
