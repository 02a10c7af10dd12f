import type { OrganizationId, UserId } from '~/model/records/ids'
import { formatDate } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import type { LastAtWork } from '../../core/people/staff'
import type { Rules } from './storedRules'

/** Whether somebody has come at all, or comes no more. */
export const openLastAtWork =
  ({ store: { query } }: Office, rules: Rules) =>
  (userId: UserId, organizationId: OrganizationId): LastAtWork => {
    const lastOf = (rows: { organizationId: OrganizationId; last: number }[]) => ({
      here: rows.find(row => row.organizationId === organizationId)?.last ?? 0,
      anywhere: Math.max(0, ...rows.map(({ last }) => last)),
    })
    const presses = lastOf(
      query<{ organizationId: OrganizationId; last: number }>(
        'SELECT organizationId, max(time) last FROM punch WHERE userId = ? GROUP BY organizationId',
      ).all(userId),
    )
    const now = Date.now()
    const papers = lastOf(
      query<{ organizationId: OrganizationId; last: number }>(
        'SELECT organizationId, max(min(until, ?)) last FROM excuse WHERE userId = ? AND since <= ? GROUP BY organizationId',
      ).all(now, userId, now),
    )
    const { commute, isSpared } = rules.forPerson(userId, organizationId)
    return {
      press: presses.here,
      paper: papers.here,
      missed: query<{ days: number }>(
        'SELECT count(DISTINCT date) days FROM day WHERE userId = ? AND date > ? AND absent > 0',
      ).get(userId, formatDate(new Date(Math.max(presses.anywhere, papers.anywhere))))!.days,
      mustClock: !!commute && !isSpared,
    }
  }
