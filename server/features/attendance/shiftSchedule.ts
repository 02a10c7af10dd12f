import type { GivenId, OrganizationId, RecordId, UserId } from '~/model/records/ids'
import type { Planned } from '~/model/rules/attendance/facts'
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
    {
      name: 'what days that had begun were planned as',
      run: 'CREATE TABLE plan_was (ruleId INTEGER, userId INTEGER, date TEXT, until INTEGER, shiftId INTEGER, PRIMARY KEY (ruleId, userId, date, until)) WITHOUT ROWID',
    },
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
    /** One person's days, with what they had been planned as before. */
    planOf(userId: UserId, ruleId: RecordId, { from, to }: { from: string; to: string }) {
      const whose = [ruleId, userId, from, to]
      const of = 'WHERE ruleId = ? AND userId = ? AND date >= ? AND date <= ?'
      const planned = new Map(
        query<{ date: string; shiftId: number; isLate: number | null }>(
          `SELECT date, shiftId, isLate FROM shift_day ${of}`,
        )
          .all(...whose)
          .map(({ date, ...day }) => [date, day]),
      )
      const former = query<{ date: string; shiftId: number; until: number }>(
        `SELECT date, shiftId, until FROM plan_was ${of} ORDER BY until`,
      ).all(...whose)
      const { first, last } = query<{ first: string | null; last: string }>(
        'SELECT min(date) first, max(date) last FROM shift_day WHERE ruleId = ? AND userId = ?',
      ).get(ruleId, userId)!
      return (date: string): Planned => {
        const { shiftId, isLate } = planned.get(date) ?? {}
        return {
          shiftId,
          // Earlier versions kept no time.
          plannedAt: isLate === 1 ? Infinity : isLate || undefined,
          was: former.filter(it => it.date === date),
          isOutside: first === null || date < first || date > last,
        }
      }
    },
    /** Between planned days one without a shift is free. */
    isBetweenPlanned: (userId: UserId, ruleId: number, date: string) =>
      ['<', '>'].every(way =>
        query(`SELECT 1 FROM shift_day WHERE ruleId = ? AND userId = ? AND date ${way} ? LIMIT 1`).get(
          ruleId,
          userId,
          date,
        ),
      ),
    /** Who has a shift or a rest on this day and nothing after it; `isLast` where nobody has. */
    endingOn: (ruleId: number, date: string) =>
      query<{ userId: UserId; isLast: number }>(
        `SELECT userId, NOT EXISTS (SELECT 1 FROM shift_day n WHERE n.ruleId = s.ruleId AND n.date > s.date) isLast
         FROM shift_day s WHERE ruleId = ? AND date = ? AND NOT EXISTS
           (SELECT 1 FROM shift_day n WHERE n.ruleId = s.ruleId AND n.userId = s.userId AND n.date > s.date)`,
      ).all(ruleId, date),
    plan: (
      userId: UserId,
      ruleId: RecordId,
      date: string,
      { shiftId, isOwn = false, isLate = false }: { shiftId: number; isOwn?: boolean; isLate?: boolean },
    ) =>
      void query(
        'INSERT OR REPLACE INTO shift_day (ruleId, userId, date, shiftId, isOwn, isLate) VALUES (?, ?, ?, ?, ?, ?)',
      ).run(ruleId, userId, date, shiftId, Number(isOwn), isLate ? Date.now() : 0),
    /** Days of work under this rule, with a shift or without. */
    lived: (
      { id, organizationId }: { id: number; organizationId: OrganizationId },
      { from, to }: { from: string; to: string },
    ) =>
      query<{ userId: UserId; date: string }>(
        'SELECT userId, date FROM day WHERE organizationId = ? AND date >= ? AND date <= ? AND ruleId = ?',
      ).all(organizationId, from, to, id),
    /** Chosen by themselves, where nobody had planned one. */
    chosenOn: (userId: UserId, ruleId: RecordId, date: string) =>
      query<{ shiftId: number }>(
        'SELECT shiftId FROM shift_day WHERE ruleId = ? AND userId = ? AND date = ? AND isOwn = 1',
      ).get(ruleId, userId, date)?.shiftId,
    /** Days that have begun are remembered as they were planned: whoever kept to it did right. */
    clear(userId: UserId, ruleId: RecordId, { from, to }: { from: string; to: string }) {
      const which = 'WHERE ruleId = ? AND userId = ? AND date >= ? AND date <= ?'
      query(
        `INSERT OR REPLACE INTO plan_was SELECT ruleId, userId, date, ?, shiftId FROM shift_day ${which} AND date <= ? AND NOT coalesce(isLate, 0)`,
      ).run(Date.now(), ruleId, userId, from, to, getFormattedDate())
      query(`DELETE FROM shift_day ${which}`).run(ruleId, userId, from, to)
    },
    /** Somebody has this shift today or later. */
    isPlanned: (ruleId: number, shiftId: GivenId) =>
      !!query('SELECT 1 FROM shift_day WHERE ruleId = ? AND shiftId = ? AND date >= ? LIMIT 1').get(
        ruleId,
        shiftId,
        getFormattedDate(),
      ),
  }
}
