import { ended } from '~/model/rules/decisionStates'
import type { Store } from '~/server/core/data/database'
import type { Office } from '~/server/core/office'
import { groupIdOf } from '~/server/im/messages/chatIds'

interface Lost {
  userId: number
  linkId: number | null
  organizationId: number | null
  said: string
}

/** Notices that go before anybody has read them. */
export const watchLost = ({ sql }: Store) =>
  sql.exec(`CREATE TABLE IF NOT EXISTS lost_notice (userId INTEGER, id INTEGER, linkId INTEGER, organizationId INTEGER, said TEXT);
            CREATE TRIGGER IF NOT EXISTS notice_is_lost AFTER DELETE ON notice WHEN OLD.unread BEGIN
              INSERT INTO lost_notice SELECT OLD.userId, OLD.id, linkId, OLD.organizationId, said FROM notice_text WHERE id = OLD.text;
            END`)

/** Of them those that nothing newer tells of, though they still concern their readers. */
export const lostIn = ({ store: { sql }, staff }: Office) => {
  const lost = sql.prepare('DELETE FROM lost_notice RETURNING *').all() as Lost[]
  if (!lost.length) return []
  // Without a subject only the same of the same company says it again.
  const newer = sql.prepare(
    `SELECT 1 FROM notice n JOIN notice_text t ON t.id = n.text WHERE n.userId = @userId AND n.id > @id AND t.linkId IS @linkId
     AND (t.linkId OR t.said ->> 'organizationId' IS @said ->> 'organizationId' AND t.said ->> 'approvalType' IS @said ->> 'approvalType'
       AND t.said ->> 'operateType' IS @said ->> 'operateType')`,
  )
  // Who stood in for others has nothing to decide once they have it before them.
  const passedOn = sql.prepare(
    `SELECT 1 FROM notice_text t JOIN notice n ON n.text = t.id WHERE t.linkId = @linkId AND @said ->> 'asks' AND n.userId <> @userId`,
  )
  // Of all that ends with a leaver one notice tells, and leads to the last paper.
  const toldTogether = sql.prepare(
    `SELECT 1 FROM notice n JOIN notice_text t ON t.id = n.text JOIN "application records" last ON last.id = t.linkId
       JOIN "application records" it ON it.data ->> 'userId' = last.data ->> 'userId'
     WHERE n.userId = @userId AND n.id > @id AND it.id = @linkId AND it.data ->> 'status' = ${ended}
       AND t.said ->> 'organizationId' = it.data ->> 'organizationId' AND t.said ->> 'name' LIKE '%项申请已自动撤销'`,
  )
  const kinds = sql
    .prepare(
      `SELECT m.name FROM sqlite_master m, pragma_table_info(m.name) c
       WHERE m.type = 'table' AND c.name IN ('id', 'data') GROUP BY m.name HAVING count(*) = 2`,
    )
    .pluck()
    .all() as string[]
  /** Neither deleted nor, as a report, sent anew to others. */
  const isThere = (it: Lost) =>
    kinds.some(kind =>
      sql
        .prepare(
          `SELECT 1 FROM "${kind}" WHERE id = @linkId AND data ->> 'removed' IS NULL AND data ->> 'period' IS NOT ''`,
        )
        .get(it),
    )
  // Forms, trainings and meetings name whom they ask, and who invites: who isn't among them any more misses nothing.
  const readers = sql
    .prepare(
      `SELECT userId FROM asked WHERE recordId = @linkId
       UNION SELECT it.value ->> 'userId' FROM "meeting invitation records" m, json_each(m.data, '$.invitees') it WHERE m.id = @linkId
       UNION SELECT data ->> 'userId' FROM "meeting invitation records" WHERE id = @linkId`,
    )
    .pluck()
  const isLeftOut = (it: Lost) => {
    const named = readers.all(it)
    return named.length > 0 && !named.includes(it.userId)
  }
  return lost
    .filter(
      it =>
        (it.organizationId === null || staff.membership(it.userId, it.organizationId)) &&
        !newer.get(it) &&
        !passedOn.get(it) &&
        !toldTogether.get(it) &&
        (it.linkId === null || (isThere(it) && !isLeftOut(it))),
    )
    .map(({ userId, said }) => `${staff.nameOf(userId)}: ${said}`)
}

/** What people still read of companies that they have left: notices, and messages of groups that they are no members of. */
export const readAfterLeaving = ({ store: { sql }, staff, im }: Office) => {
  const left = staff.left.find().filter(({ userId, organizationId }) => !staff.membership(userId, organizationId))
  const notices = sql.prepare(
    `SELECT t.said ->> 'name' FROM notice n JOIN notice_text t ON t.id = n.text WHERE n.userId = ? AND n.organizationId = ?`,
  )
  const chats = sql.prepare('SELECT talk FROM im_stay WHERE person = ? AND until IS NULL')
  return left.flatMap(({ userId, organizationId }) => {
    const person = staff.accounts.get(userId)!.imId
    const groups = (chats.pluck().all(person) as string[]).flatMap(chat => groupIdOf(chat) ?? [])
    return [
      ...notices.pluck().all(userId, organizationId),
      ...groups.filter(group => !im.groupStore.members(group).has(person)),
    ].map(what => `${staff.nameOf(userId)}: ${String(what)}`)
  })
}

/** What somebody was told last of this, or of anything in such words. */
export const lastTold = ({ store }: Office, { id }: { id: number }, about: number | string) =>
  (store.sql
    .prepare(
      `SELECT t.said ->> 'name' FROM notice n JOIN notice_text t ON t.id = n.text
       WHERE n.userId = ? AND ${typeof about === 'number' ? 't.linkId = ?' : `instr(t.said ->> 'name', ?)`} ORDER BY n.id DESC LIMIT 1`,
    )
    .pluck()
    .get(id, about) as string | undefined) ?? ''

/** All that somebody was told in such words, the last first. */
export const toldIn = ({ store }: Office, { id }: { id: number }, text: string) =>
  store.sql
    .prepare(
      `SELECT t.said ->> 'name' FROM notice n JOIN notice_text t ON t.id = n.text
       WHERE n.userId = ? AND instr(t.said ->> 'name', ?) ORDER BY n.id DESC`,
    )
    .pluck()
    .all(id, text) as string[]

/** Whether somebody was told this since the beginning of a day, in the name of a notice or below it. */
export const toldSince = ({ store }: Office, { id }: { id: number }, day: string, text: string) =>
  !!store.sql
    .prepare(
      `SELECT 1 FROM notice n JOIN notice_text t ON t.id = n.text
       WHERE n.userId = ? AND t.said ->> 'createTime' >= ? AND instr(t.said ->> 'name' || t.params, ?) LIMIT 1`,
    )
    .get(id, day, text)
