import type { OrganizationId, UserId } from '~/model/records/ids'
import { largeRead } from '../../core/jobs/readThread'
import type { Store } from '../../core/data/database'
import { notElsewhere } from './storedDays'

interface Sums {
  userId: UserId
  ruleId: number
  lastDay: string
  abnormal: number
  normal: number
  running: number
  late: number
  early: number
  lack: number
  absent: number
  other: number
  lateMinutes: number
  earlyMinutes: number
  absentMinutes: number
}
const sums = ['late', 'early', 'lack', 'absent', 'other', 'lateMinutes', 'earlyMinutes', 'absentMinutes']
  .map(name => `sum(${name}) ${name}`)
  .join(', ')
/** Days that asked nothing count for nobody. */
const asked = `state < 3 AND ${notElsewhere}`
const counted = `max(ruleId) ruleId, max(date) lastDay, sum(state = 0) abnormal, sum(state = 1) normal, sum(state = 2) running, ${sums}`

interface Asked {
  organizationId: OrganizationId
  from: string
  to: string
  userId?: UserId
  /** As `keysOf` writes it. */
  elsewhere?: string
}
/** What the days of each person came to. */
export const sumsOf = (store: Store, { organizationId, from, to, userId, elsewhere = '[]' }: Asked) =>
  userId === undefined
    ? store
        .query<Sums>(
          `SELECT userId, ${counted} FROM day WHERE organizationId = ? AND date >= ? AND date <= ? AND ${asked} GROUP BY userId`,
        )
        .all(organizationId, from, to, elsewhere)
    : store
        .query<Sums>(
          `SELECT userId, ${counted} FROM day WHERE +organizationId = ? AND userId = ? AND date >= ? AND date <= ? AND ${asked} GROUP BY userId`,
        )
        .all(organizationId, userId, from, to, elsewhere)

export const daySums = largeRead('sums of days', sumsOf)
