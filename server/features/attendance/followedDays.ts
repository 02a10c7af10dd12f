import type { DepartmentId, OrganizationId, UserId } from '~/model/records/ids'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { formatDate } from '~/model/rules/dates'
import { peopleAt } from '../../core/people/whoWorksWhere'
import { peopleManagers, type Staff } from '../../core/people/staff'
import type { Days } from './workedDays'
import { dayKey, type Followed } from './storedDays'

/**
 * Whose days of this time somebody may see: managers everybody's, heads of departments those of their people, and of
 * whoever moves the days on which they were theirs. Who was there then has left them behind, wherever they are now.
 */
export const followedBy = (
  { staff, days }: { staff: Staff; days: Pick<Days, 'wasThere' | 'departmentsOf'> },
  userId: UserId,
  organizationId: OrganizationId,
  { from, to }: { from: string; to: string },
): (Followed & { has(id: UserId): boolean }) | undefined => {
  const { here } = peopleAt(staff, organizationId)
  const isKnown = (id: UserId) => here.has(id) || days.wasThere(id, organizationId, { from, to })
  const elsewhere = new Set<string>()
  if (staff.rolesOf(userId, organizationId).some(role => ['ROLE_GENERAL_MANAGER', ...peopleManagers].includes(role)))
    return { from, to, elsewhere, has: isKnown }
  if (!staff.membership(userId, organizationId)?.heads?.length) return

  const heads = staff.headed(userId, organizationId)
  const own = new Set<UserId>()
  const left = staff.left.find({ organizationId })
  const back = new Set(left.map(place => place.userId))
  const places = new Map([...left, ...staff.people(organizationId)].map(place => [place.userId, place]))
  const [start, dates]: [number, string[]] = [momentAt(from, 0), []]
  for (let date = from; date <= to; date = dayAfter(date)) dates.push(date)
  for (const { userId: id, departmentId, before, joined } of places.values()) {
    const isOwn = (at: DepartmentId | null) => !!at && heads(at)
    const isOwnNow = isOwn(departmentId)
    if (isOwnNow) own.add(id)
    if (!(before && before.until >= start) && !(joined >= start && back.has(id))) continue
    const then = days.departmentsOf(id, organizationId, { from, to })
    const moved = before ? formatDate(new Date(before.until)) : from
    const away = dates.filter(date => !isOwn(then.get(date) ?? (date < moved ? before!.departmentId : departmentId)))
    if (away.length < dates.length) own.add(id)
    if (own.has(id)) for (const date of away) elsewhere.add(dayKey(id, date))
  }
  return { from, to, elsewhere, has: id => own.has(id) && isKnown(id) }
}
