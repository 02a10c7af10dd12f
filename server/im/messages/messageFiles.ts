import { readFileSync } from 'node:fs'
import { MessageContentType as Type } from '~/model/im/constants'
import type { WirePayload } from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import type { Attachment, Files } from '../../core/data/files'
import type { Stored } from '../../core/data/records'
import type { Staff } from '../../core/people/staff'
import { type StoredMessage, lastOfAll, seenBy } from './messageStore'

interface Parts {
  store: Store
  staff: Staff
  files: Files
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

/** Files of chats: who sees a message that names one may open it, and it goes with the last of them. */
export const openMessageFiles = ({ store, staff, files }: Parts) => {
  const { query } = store
  const fileOf = (key: string) => files.attachments.first({ key })
  /** Those of the text that the person may pass on. */
  const passable = (text: string, userId: number | undefined) => {
    const keys = [...new Set(namedIn(text))].slice(0, mostNamed)
    return files.attachments
      .find({ key: keys, bizCode: 'im' })
      .filter(file => userId === undefined || media.mayOpen(userId, file))
  }

  /** A long record of a chat is a file itself. It is read once, for whoever has uploaded it, however often it is sent on. */
  const readRecord = (record: Stored<Attachment>, userId: number | undefined) => {
    if (record.size > longestRecord || query('SELECT 1 FROM im_record WHERE record = ?').get(record.key)) return
    const add = query('INSERT OR IGNORE INTO im_record VALUES (?, ?)')
    // Also when it names nothing.
    add.run(record.key, '')
    for (const { key } of passable(readFileSync(files.path(record), 'utf8'), userId)) add.run(record.key, key)
  }

  /** Whoever knows an address doesn't open it to themselves by sending it on: `userId` has to see it. */
  const name = ({ uid, content }: Pick<StoredMessage, 'uid' | 'content'>, userId?: number) => {
    if (!mayName(content)) return
    const named = passable(JSON.stringify(content), userId)
    for (const { key } of named) query('INSERT OR IGNORE INTO im_media VALUES (?, ?)').run(key, uid)
    const [recordKey] = content.type === Type.Composite_Message ? namedIn(content.remoteMediaUrl ?? '') : []
    const record = named.find(({ key }) => key === recordKey)
    if (record) readRecord(record, userId === undefined ? undefined : record.userId)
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
  files.keepers.push(isNamed)

  const media = {
    mayOpen(userId: number, file: Attachment): boolean {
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
    /** The message is gone: so are the files that no other one names. */
    dropFilesOf(uid: number) {
      const keys = query<{ key: string }>('SELECT key FROM im_media WHERE uid = ?').all(uid)
      query('DELETE FROM im_media WHERE uid = ?').run(uid)
      const drop = (key: string) => {
        if (isNamed(key)) return
        files.remove(fileOf(key)?.id)
        const inside = query<{ key: string }>('DELETE FROM im_record WHERE record = ? RETURNING key').all(key)
        for (const { key } of inside) if (key) drop(key)
      }
      for (const { key } of keys) drop(key)
    },
  }
  return media
}

export type MessageFiles = ReturnType<typeof openMessageFiles>
