import type { GivenId, RecordId, UserId } from '~/model/records/ids'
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
      query<{ userId: UserId; date: string; shiftId: number }>(
        userId
          ? 'SELECT userId, date, shiftId FROM shift_day WHERE ruleId = ? AND date >= ? AND date <= ? AND userId = ?'
          : 'SELECT userId, date, shiftId FROM shift_day WHERE ruleId = ? AND date >= ? AND date <= ?',
      ).all(...[ruleId, from, to, ...(userId ? [userId] : [])]),
    plan: (
      userId: UserId,
      ruleId: RecordId,
      date: string,
      { shiftId, isOwn = false }: { shiftId: number; isOwn?: boolean },
    ) =>
      void query('INSERT OR REPLACE INTO shift_day (ruleId, userId, date, shiftId, isOwn) VALUES (?, ?, ?, ?, ?)').run(
        ruleId,
        userId,
        date,
        shiftId,
        Number(isOwn),
      ),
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
