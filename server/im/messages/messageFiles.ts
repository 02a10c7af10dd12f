import { readFileSync } from 'node:fs'
import { MessageContentType as Type } from '~/model/im/constants'
import type { WirePayload } from '~/model/im/wire'
import type { UserId } from '~/model/records/ids'
import type { Store } from '../../core/data/database'
import type { Attachment } from '../../core/data/attachment'
import type { Files } from '../../core/data/uploadedFiles'
import type { Stored } from '../../core/data/records'
import type { ResumableWork } from '../../core/jobs/resumableWork'
import type { Staff } from '../../core/people/staff'
import { type StoredMessage, lastOfAll, seenBy } from './messageStore'

interface Parts {
  store: Store
  staff: Staff
  files: Files
  resumableWork: ResumableWork
}

/** Records of chats hold other messages, with their files, in a packed part. */
const namedIn = (text: string): string[] => [
  ...[...text.matchAll(/\/files\/([\w-]{24})\//g)].map(([, key]) => key),
  ...[...text.matchAll(/"(?:binaryContent|cbc)":"([\w+/=]+)"/g)].flatMap(([, packed]) =>
    namedIn(Buffer.from(packed, 'base64').toString()),
  ),
]
const mayName = ({ type, remoteMediaUrl }: Pick<WirePayload, 'type' | 'remoteMediaUrl'>) =>
  !!remoteMediaUrl || type === Type.Composite_Message
const [longestRecord, mostNamed] = [1_000_000, 2000]
const portion = 100

/** Files of chats: who sees a message that names one may open it, and it goes with the last of them. */
export const openMessageFiles = ({ store, staff, files, resumableWork }: Parts) => {
  const { query } = store
  const fileOf = (key: string) => files.attachments.first({ key })
  const keysIn = (text: string) => [...new Set(namedIn(text))].slice(0, mostNamed)
  /** Those that the person may pass on. */
  const passable = (keys: string[], userId: UserId | undefined) =>
    files.attachments
      .find({ key: keys, bizCode: 'im' })
      .filter(file => userId === undefined || media.mayOpen(userId, file))

  const nameInRecord = resumableWork(
    'files of a record of a chat',
    portion,
    (keys: string[], { record, userId }: { record: string; userId?: UserId }) => {
      for (const { key } of passable(keys, userId))
        query('INSERT OR IGNORE INTO im_record VALUES (?, ?)').run(record, key)
    },
  )
  /** A long record of a chat is a file itself. It is read once, for whoever has uploaded it, however often it is sent on. */
  const readRecord = (record: Stored<Attachment>, userId: UserId | undefined) => {
    if (record.size > longestRecord || query('SELECT 1 FROM im_record WHERE record = ?').get(record.key)) return
    // Also when it names nothing.
    query('INSERT INTO im_record VALUES (?, ?)').run(record.key, '')
    nameInRecord(record.key, keysIn(readFileSync(files.path(record), 'utf8')), { record: record.key, userId })
  }

  const nameInMessage = resumableWork(
    'files of a message',
    portion,
    (keys: string[], { uid, record, userId }: { uid: number; record?: string; userId?: UserId }) => {
      for (const file of passable(keys, userId)) {
        query('INSERT OR IGNORE INTO im_media VALUES (?, ?)').run(file.key, uid)
        if (file.key === record) readRecord(file, userId === undefined ? undefined : file.userId)
      }
    },
  )
  /** Whoever knows an address doesn't open it to themselves by sending it on: `userId` has to see it. */
  const name = ({ uid, content }: Pick<StoredMessage, 'uid' | 'content'>, userId?: UserId) => {
    if (!mayName(content)) return
    const [record] = content.type === Type.Composite_Message ? namedIn(content.remoteMediaUrl ?? '') : []
    const keys = keysIn(JSON.stringify(content))
    if (keys.length) nameInMessage(uid, keys, { uid, record, userId })
  }

  store.steps([
    {
      name: 'im media',
      run: `CREATE TABLE im_media (key TEXT NOT NULL, uid INTEGER NOT NULL, PRIMARY KEY (key, uid)) WITHOUT ROWID;
            CREATE INDEX im_media_uid ON im_media(uid);
            UPDATE ${files.attachments.table} SET data = json_set(data, '$.secret', json('true')) WHERE data ->> 'bizCode' = 'im';`,
    },
    {
      name: 'files of records',
      run(sql) {
        sql.exec(`CREATE TABLE im_record (record TEXT NOT NULL, key TEXT NOT NULL, PRIMARY KEY (record, key)) WITHOUT ROWID;
                  CREATE INDEX im_record_key ON im_record(key);`)
        const some = sql.prepare<[number], { uid: number; content: string }>(
          `SELECT uid, content FROM im_message WHERE uid > ? AND (instr(content, '/files/') OR content ->> 'type' = ${Type.Composite_Message}) ORDER BY uid LIMIT 1000`,
        )
        for (let rows = some.all(0); rows.length; rows = some.all(rows.at(-1)!.uid))
          for (const { uid, content } of rows) name({ uid, content: JSON.parse(content) as WirePayload })
      },
    },
  ])

  const isNamed = (key: string) =>
    !!query('SELECT 1 FROM im_media WHERE key = ? UNION ALL SELECT 1 FROM im_record WHERE key = ?').get(key, key)
  files.business('im', {
    opens: (file, userId) => staff.worksHere(userId) && media.mayOpen(userId, file),
    keeps: isNamed,
  })

  /** What no other message names goes, and what only a record of a chat has held goes with it. */
  const dropUnnamed = resumableWork('files that no message names', portion, (keys: string[]) => {
    for (const key of keys) {
      if (isNamed(key)) continue
      files.remove(fileOf(key)?.id)
      const inside = query<{ key: string }>('DELETE FROM im_record WHERE record = ? RETURNING key').all(key)
      if (!inside.length) continue
      // It may still be at naming them.
      nameInRecord(key, [], { record: key })
      dropUnnamed(key, inside.map(({ key }) => key).filter(Boolean), {})
    }
  })

  const media = {
    mayOpen(userId: UserId, file: Attachment): boolean {
      if (file.userId === userId) return true
      const person = staff.accounts.get(userId)?.imId
      const seen = query(
        `SELECT 1 FROM im_media f JOIN im_message m ON m.uid = f.uid
         JOIN im_stay s ON s.talk = m.talk AND s.person = ? AND m.uid > s.since AND m.uid <= coalesce(s.until, ${lastOfAll})
         WHERE f.key IN (SELECT ? UNION ALL SELECT record FROM im_record WHERE key = ?) AND ${seenBy}`,
      )
      return !!seen.get(person, file.key, file.key, person)
    },
    /** Takes note of the files that a message names. */
    noteFilesOf(message: StoredMessage) {
      if (mayName(message.content)) name(message, staff.accounts.first({ imId: message.sender })?.id ?? 0)
    },
    /** The message is gone, and its files with it. */
    dropFilesOf(uid: number) {
      nameInMessage(uid, [], { uid })
      const keys = query<{ key: string }>('DELETE FROM im_media WHERE uid = ? RETURNING key').all(uid)
      dropUnnamed(
        uid,
        keys.map(({ key }) => key),
        {},
      )
    },
  }
  return media
}

export type MessageFiles = ReturnType<typeof openMessageFiles>
