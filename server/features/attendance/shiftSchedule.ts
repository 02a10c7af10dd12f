import type { GivenId, OrganizationId, RecordId, UserId } from '~/model/records/ids'
import { getFormattedDate } from '~/model/rules/dates'
import type { Office } from '../../core/office'

/** Who works which shift when. */
export const openSchedule = (store: Office['store']) => {
  store.steps([
    {
      name: 'scheduled shifts',
      run: 'CREATE TABLE shift_day (ruleId INTEGER, userId INTEGER, date TEXT, shiftId INTEGER, PRIMARY KEY (ruleId, userId, date)) WITHOUT ROWID',
    },
    { name: 'shifts that people chose', run: 'ALTER TABLE shift_day ADD COLUMN isOwn INTEGER' },
    { name: 'shifts planned after their day had begun', run: 'ALTER TABLE shift_day ADD COLUMN isLate INTEGER' },
    { name: 'shifts by their day', run: 'CREATE INDEX shift_day_date ON shift_day (ruleId, date, userId, shiftId)' },
  ])
  const { query } = store
  return {
    shiftOn: (userId: UserId, ruleId: RecordId, date: string) =>
      query<{ shiftId: number }>('SELECT shiftId FROM shift_day WHERE ruleId = ? AND userId = ? AND date = ?').get(
        ruleId,
        userId,
        date,
      )?.shiftId,
    between: (ruleId: number, from: string, to: string, { userId }: { userId?: UserId } = {}) =>
      query<{ userId: UserId; date: string; shiftId: number; isLate: number | null }>(
        userId
          ? 'SELECT userId, date, shiftId, isLate FROM shift_day WHERE ruleId = ? AND date >= ? AND date <= ? AND userId = ?'
          : 'SELECT userId, date, shiftId, isLate FROM shift_day WHERE ruleId = ? AND date >= ? AND date <= ?',
      ).all(...[ruleId, from, to, ...(userId ? [userId] : [])]),
    /** Who has a shift or a rest on this day, and nothing after it. */
    endingOn: (ruleId: number, date: string) =>
      query<{ userId: UserId }>(
        `SELECT userId FROM shift_day s WHERE ruleId = ? AND date = ? AND NOT EXISTS
           (SELECT 1 FROM shift_day n WHERE n.ruleId = s.ruleId AND n.userId = s.userId AND n.date > s.date)`,
      )
        .all(ruleId, date)
        .map(({ userId }) => userId),
    plan: (
      userId: UserId,
      ruleId: RecordId,
      date: string,
      { shiftId, isOwn = false, isLate = false }: { shiftId: number; isOwn?: boolean; isLate?: boolean },
    ) =>
      void query(
        'INSERT OR REPLACE INTO shift_day (ruleId, userId, date, shiftId, isOwn, isLate) VALUES (?, ?, ?, ?, ?, ?)',
      ).run(ruleId, userId, date, shiftId, Number(isOwn), Number(isLate)),
    /** Days that have begun under this rule without a shift, or got theirs since: they may be planned. */
    begunWithout: (
      { id, organizationId }: { id: number; organizationId: OrganizationId },
      { from, to }: { from: string; to: string },
    ) =>
      query<{ userId: UserId; date: string }>(
        `SELECT d.userId, d.date FROM day d LEFT JOIN shift_day s ON s.ruleId = d.ruleId AND s.userId = d.userId AND s.date = d.date
         WHERE d.organizationId = ? AND d.date >= ? AND d.date <= ? AND d.ruleId = ? AND (s.userId IS NULL OR s.isLate)`,
      ).all(organizationId, from, to, id),
    /** Chosen by themselves, where nobody had planned one. */
    chosenOn: (userId: UserId, ruleId: RecordId, date: string) =>
      query<{ shiftId: number }>(
        'SELECT shiftId FROM shift_day WHERE ruleId = ? AND userId = ? AND date = ? AND isOwn = 1',
      ).get(ruleId, userId, date)?.shiftId,
    clear: (userId: UserId, ruleId: RecordId, { from, to }: { from: string; to: string }) =>
      void query('DELETE FROM shift_day WHERE ruleId = ? AND userId = ? AND date >= ? AND date <= ?').run(
        ruleId,
        userId,
        from,
        to,
      ),
    /** Somebody has this shift today or later. */
    isPlanned: (ruleId: number, shiftId: GivenId) =>
      !!query('SELECT 1 FROM shift_day WHERE ruleId = ? AND shiftId = ? AND date >= ? LIMIT 1').get(
        ruleId,
        shiftId,
        getFormattedDate(),
      ),
  }
}
