/*
 * Keeps track of which messages name which chat files, and answers from that who may open them.
 * `name` adds a row for each file and message, `mayOpen` looks for a row whose message the person
 * can see, and `forget` takes a message's rows away, along with files that no other message names.
 * The table is first filled from stored messages, so `im_message` must exist before `openMedia`
 * runs.
 */
import { readFileSync } from 'node:fs'
import { MessageContentType as Type } from '~/model/im/constants'
import type { WirePayload } from '~/model/im/wire'
import type { Store } from '../core/database'
import type { Attachment, Files } from '../core/files'
import type { Staff } from '../core/staff'
import { type Letter, openMessage, seenBy } from './mail'

interface Parts {
  store: Store
  staff: Staff
  files: Files
}

/** Records of chats hold other messages, with their files, in a packed part. */
const namedIn = (text: string): string[] => [
  ...[...text.matchAll(/\/files\/([\w-]{24})\//g)].map(([, key]) => key),
  ...[...text.matchAll(/"(?:binaryContent|cbc)":"([\w+/=]+)"/g)].flatMap(([, packed]) => namedIn(Buffer.from(packed, 'base64').toString())),
]
/**
 * A cheap test that spares other messages, such as plain texts, the search through their content.
 */
const mayName = ({ type, remoteMediaUrl }: Pick<WirePayload, 'type' | 'remoteMediaUrl'>) => !!remoteMediaUrl || type === Type.Composite_Message
/**
 * A record of this size or more isn't read, so files named only inside it get no row.
 */
const longestRecord = 10_000_000

/** Files of chats: who sees a message that names one may open it, and it goes with the last of them. */
export const openMedia = ({ store, staff, files }: Parts) => {
  const { query } = store
  const fileOf = (key: string) => files.attachments.first({ key })

  // `mayPass` decides for each file whether this message may open it to its readers: filling the
  // table accepts all, a new message only what its sender may open.
  const name = ({ uid, content }: Pick<Letter, 'uid' | 'content'>, mayPass: (file: Attachment) => boolean) => {
    if (!mayName(content)) return
    const keys = namedIn(JSON.stringify(content))
    // A long record of a chat is a file itself.
    const record = content.type === Type.Composite_Message && content.remoteMediaUrl ? fileOf(namedIn(content.remoteMediaUrl)[0]) : undefined
    // The record itself must pass too, or its readers would get files out of a record that the
    // sender can't open.
    if (record && record.size < longestRecord && mayPass(record)) keys.push(...namedIn(readFileSync(files.path(record), 'utf8')))
    // One address can stand in a content several times, so each key is looked up once.
    for (const key of new Set(keys)) {
      const file = fileOf(key)
      // Only files uploaded for chats get a row; `forget` therefore can't remove others that a
      // message happens to name.
      if (file?.bizCode === 'im' && mayPass(file)) query('INSERT OR IGNORE INTO im_media VALUES (?, ?)').run(key, uid)
    }
  }

  store.steps([
    {
      name: 'im media',
      run(sql) {
        sql.exec(`
          CREATE TABLE im_media (key TEXT NOT NULL, uid INTEGER NOT NULL, PRIMARY KEY (key, uid)) WITHOUT ROWID;
          CREATE INDEX im_media_uid ON im_media(uid);
          UPDATE ${files.attachments.table} SET data = json_set(data, '$.secret', json('true')) WHERE data ->> 'bizCode' = 'im';`)
        const some = sql.prepare<[number], { uid: number; content: string }>('SELECT uid, content FROM im_message WHERE uid > ? ORDER BY uid LIMIT 1000')
        // Each round goes on after the last uid of the one before, so no more than a thousand
        // messages are held at once.
        for (let rows = some.all(0); rows.length; rows = some.all(rows.at(-1)!.uid))
          for (const { uid, content } of rows) name({ uid, content: JSON.parse(content) as WirePayload }, () => true)
      },
    },
  ])

  const media = {
    mayOpen(userId: number, file: Attachment): boolean {
      // Uploaders can open their file before any message names it, which `name` needs when they
      // first send it.
      if (file.userId === userId) return true
      const person = staff.accounts.get(userId)?.imId
      const seen = query(
        `SELECT 1 FROM im_media f JOIN im_message m ON m.uid = f.uid
         JOIN im_stay s ON s.talk = m.talk AND s.person = ? AND m.uid > s.since AND m.uid <= coalesce(s.until, ${openMessage}) WHERE f.key = ? AND ${seenBy}`,
      )
      return !!seen.get(person, file.key, person)
    },
    /** Whoever knows an address doesn't open it to themselves by sending it on. */
    name(letter: Letter) {
      // A sender without an account is looked up as user 0.
      if (mayName(letter.content)) name(letter, file => media.mayOpen(staff.accounts.first({ imId: letter.sender })?.id ?? 0, file))
    },
    forget(uid: number) {
      // The keys are read before their rows go, as nothing else tells which files the message
      // named.
      const keys = query<{ key: string }>('SELECT key FROM im_media WHERE uid = ?').all(uid)
      query('DELETE FROM im_media WHERE uid = ?').run(uid)
      // A file named by messages 5 and 9 survives `forget(5)` and goes with `forget(9)`.
      for (const { key } of keys) if (!query('SELECT 1 FROM im_media WHERE key = ?').get(key)) files.remove(fileOf(key)?.id)
    },
  }
  return media
}

export type Media = ReturnType<typeof openMedia>
