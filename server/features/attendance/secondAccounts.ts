import type { OrganizationId, UserId } from '~/model/records/ids'
import { getFormattedDate } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import type { Days } from './workedDays'

/** Somebody has clocked for some days with a second account: these were days of the first one. */
export const openSecondAccounts =
  ({ store: { query }, staff }: Office, days: Days) =>
  (second: UserId, first: UserId, organizationId: OrganizationId) => {
    const of = 'WHERE userId = ? AND organizationId = ?'
    const dates = query<string>(`UPDATE punch SET userId = ? ${of} RETURNING date`)
      .pluck()
      .all(first, second, organizationId) as string[]
    // Whoever has come back with it was asked by these rules; who has never left, by their own.
    if (!staff.membership(first, organizationId))
      query(`UPDATE OR REPLACE bound SET userId = ? ${of} AND ruleId IS NOT 0`).run(first, second, organizationId)
    for (const table of ['bound', 'day', 'overtime']) query(`DELETE FROM ${table} ${of}`).run(second, organizationId)
    if (dates.length) days.touch([first], { from: dates.sort()[0], to: getFormattedDate() })
  }
