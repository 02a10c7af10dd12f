import type { DepartmentId, OrganizationId, UserId } from '~/model/records/ids'
import { formatDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'

/** Somebody's place in one organization. */
export interface Membership {
  userId: UserId
  organizationId: OrganizationId
  /** null: directly under the organization. */
  departmentId: DepartmentId | null
  /** The department before this one. */
  before?: { departmentId: DepartmentId | null; until: number }
  /** Heads this department. */
  heads?: DepartmentId[]
  roles: string[]
  position?: string
  /** 1 full-time, 2 intern, 3 other */
  employeeType: number
  /** 0 on trial, 1 regular */
  status: number
  joined: number
  /** yyyy-MM-dd, as their entry was approved; whoever joined by themselves has none until then. */
  firstDay?: string
  /** yyyy-MM-dd */
  lastDay?: string
  superiorId?: UserId
}

/** Until an entry names it, the day on which they joined. */
export const firstDayOf = ({ firstDay, joined }: Pick<Membership, 'firstDay' | 'joined'>) =>
  firstDay ?? formatDate(new Date(joined))

/** In days: who has been here for longer did work, whatever an entry says since. */
const longestSlip = 62
/** Where a later entry has put right that they were let in for too early a day. */
export const laterFirstDayOf = ({ joined, firstDay = '' }: Pick<Membership, 'firstDay' | 'joined'>) => {
  const joinedOn = formatDate(new Date(joined))
  return joinedOn < firstDay && joinedOn >= dayAfter(firstDay, -longestSlip) ? firstDay : undefined
}
