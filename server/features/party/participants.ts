import type { RecordId, UserId } from '~/model/records/ids'
import type { Store } from '../../core/data/database'
import type { Kind } from '../../core/data/records'
import type { ResumableWork } from '../../core/jobs/resumableWork'

/**
 * Whom forms and trainings ask. It may be the whole company, so they stand beside the record: lists are read without them.
 * `before` names the field that once held them in the record.
 */
export const openParticipants = (
  store: Store,
  { table }: Pick<Kind<object>, 'table'>,
  name: string,
  { before, resumableWork }: { before: string; resumableWork?: ResumableWork },
) => {
  store.steps([
    {
      name: 'members beside their records',
      run: 'CREATE TABLE asked (recordId INTEGER NOT NULL, userId INTEGER NOT NULL, UNIQUE (recordId, userId)); CREATE INDEX asked_of ON asked(userId, recordId)',
    },
    {
      name: `members of each ${name}`,
      run: sql => {
        sql.exec(`INSERT OR IGNORE INTO asked SELECT r.id, m.value FROM ${table} r, json_each(r.data, '$.${before}') m ORDER BY r.id, m.key;
                  UPDATE ${table} SET data = json_remove(data, '$.${before}');
                  DELETE FROM link WHERE list = (SELECT number FROM list WHERE name = '${name}.${before}[]');
                  DELETE FROM list WHERE name = '${name}.${before}[]'`)
      },
    },
  ])
  const { query } = store

  const write = (userIds: number[], recordId: number) =>
    void query('INSERT OR IGNORE INTO asked SELECT ?, value FROM json_each(?) ORDER BY key').run(
      recordId,
      JSON.stringify(userIds),
    )
  /** Each is written beside all else that they are asked: thousands at once would hold up everybody. */
  const enter = resumableWork?.(`whom each ${name} asks`, 500, write)
  /** They count already. */
  const coming = (recordId: number) => enter?.waiting([recordId]) ?? []

  const members = {
    /** In the order in which they were named. */
    of: (recordId: number) => [
      ...query<number>('SELECT userId FROM asked WHERE recordId = ? ORDER BY rowid').pluck().all(recordId),
      ...coming(recordId),
    ],
    has: (userId: UserId, recordId: RecordId) =>
      !!query('SELECT 1 FROM asked WHERE recordId = ? AND userId = ?').get(recordId, userId) ||
      coming(recordId).includes(userId),
    count: (recordId: number) =>
      query<{ n: number }>('SELECT count(*) n FROM asked WHERE recordId = ?').get(recordId)!.n +
      coming(recordId).length,
    /** Forms and trainings alike: the ids tell them apart. */
    recordsOf: (userId: UserId) => query<number>('SELECT recordId FROM asked WHERE userId = ?').pluck().all(userId),
    drop: (userId: UserId, recordId: RecordId) =>
      void query('DELETE FROM asked WHERE recordId = ? AND userId = ?').run(recordId, userId),
    /** Answers who has come, and who has gone. */
    set(recordId: RecordId, userIds: UserId[]) {
      const [before, now] = [new Set(members.of(recordId)), new Set(userIds)]
      const [came, gone] = [[...now].filter(id => !before.has(id)), [...before].filter(id => !now.has(id))]
      query('DELETE FROM asked WHERE recordId = ? AND userId IN (SELECT value FROM json_each(?))').run(
        recordId,
        JSON.stringify(gone),
      )
      const all = [...coming(recordId).filter(id => now.has(id)), ...came]
      if (enter) enter(recordId, all, recordId)
      else write(all, recordId)
      return { came, gone }
    },
  }
  return members
}
export type Members = ReturnType<typeof openParticipants>
