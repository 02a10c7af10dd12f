import type { CalendarDay, Duty, RuleTerms } from '~/model/records/attendance'
import type { DepartmentId, OrganizationId } from '~/model/records/ids'
import { reclock } from '../applicationTypes'
import { minuteIn, momentAt, wholeDay } from '../dayMinutes'
import { outOfOffice } from './clockTypes'
import type { Excuse } from './lateAndAbsent'
import type { Range } from './minuteRanges'
import type { Press } from './reading'
import type { Said, Version } from './termsOfDay'

/** What is known of somebody around some days: they are worked out from nothing else. */

/** Whose rule somebody has had since a moment. */
export interface Bound extends Said {
  /** null without a rule, 0 once they have left. */
  ruleId: number | null
  isSpared: boolean
  /** null directly under the organization; days of earlier versions may not say it. */
  departmentId?: DepartmentId | null
}
/** The shift of a day, and what it had been planned as until then. */
export interface Planned {
  shiftId?: number
  was: { shiftId: number; until: number }[]
  /** Between planned days one without a shift is free. */
  isOutside: boolean
  /** It had begun without a shift, until somebody planned it. */
  plannedAt?: number
}
/** A day as an earlier version has kept it: that is what its people were paid by. */
export interface GivenDay {
  duty: Duty
  terms?: RuleTerms
  departmentId?: DepartmentId
  /** Another list of public holidays has come since. */
  asksAnew?: boolean
}
export interface Company {
  id: OrganizationId
  /** In the order of their moments. */
  bound: Bound[]
  versionsOf(ruleId: number): Version[]
  planOf(ruleId: number, date: string): Planned
  given(date: string): GivenDay | undefined
  /** Made anew, a rule goes on for its people. */
  isGone(ruleId: number): boolean
  /** Whoever leaves after a night is still there the next morning. */
  lastDay?: string
  /** Of who was let in for too early a day, and came on none before this one. */
  firstDay?: string
}
export interface ClockPress extends Press {
  organizationId: OrganizationId
  clockType: number
  lat: number | null
  lon: number | null
  /** What it was taken for in its moment. */
  date: string
  side: 1 | 0 | null
  spanId: number | null
}
export interface Paper extends Excuse {
  applicationId: number
  organizationId: OrganizationId
  /** When it was asked for. */
  createTime?: string
}
/** All that happened to one person around some days; the company where they clocked last comes first. */
export interface Facts {
  presses: ClockPress[]
  papers: Paper[]
  closures: { from: number; to: number }[]
  calendar: { (date: string): CalendarDay | undefined; knows(date: string): boolean }
  companies: Company[]
}

export const commuting = ({ clockType }: ClockPress) => clockType !== outOfOffice
export const inMinutes =
  (date: string) =>
  ({ from, to }: { from: number; to: number }): Range => [minuteIn(date, from), minuteIn(date, to)]
export const touches = ({ type, from, to }: Excuse, date: string) =>
  type === reclock
    ? momentAt(date, 0) <= from && from < momentAt(date, wholeDay)
    : to >= momentAt(date, 0) && from < momentAt(date, 2 * wholeDay)
