/*
 * Stores messages in SQLite and works out what each person may see of them. Messages and later
 * changes to them draw their numbers from one counter, so a single position tells how far a device
 * has come in both. `write` and `change` add to the store, `missed`, `history` and `snapshot` read
 * from it within the bounds of a person's place, and `seen` turns a letter into what one person
 * receives. The counter and the letters in `passing` live in memory, so one store needs one
 * `openMail`.
 */
import { flagOf, PersistFlag, UserSettingScope } from '~/model/im/constants'
import type { ConversationKey, WireChange, WireConversation, WireMessage, WirePayload, WireRead } from '~/model/im/wire'
import { fileTransferId } from '~/model/im/wire'
import type { Store } from '../core/database'
import { showsFiles } from '../core/records'

/**
 * Messages lie once, in the order of their uids. Who may see which part of a conversation stands in
 * `im_place`, one row per person and conversation, so that a message to many costs one row.
 */
const steps = [
  {
    name: 'im mail',
    run: `
      CREATE TABLE im_message (uid INTEGER PRIMARY KEY, talk TEXT NOT NULL, sender TEXT NOT NULL, time INTEGER NOT NULL, content TEXT NOT NULL,
        receivers TEXT, key TEXT, flag INTEGER NOT NULL);
      CREATE INDEX im_message_talk ON im_message(talk, uid);
      CREATE UNIQUE INDEX im_message_key ON im_message(sender, key) WHERE key IS NOT NULL;
      CREATE TABLE im_change (id INTEGER PRIMARY KEY, talk TEXT NOT NULL, uid INTEGER NOT NULL, kind TEXT NOT NULL, operator TEXT NOT NULL);
      CREATE INDEX im_change_talk ON im_change(talk, id);
      CREATE TABLE im_place (person TEXT NOT NULL, talk TEXT NOT NULL, since INTEGER NOT NULL, until INTEGER, readTime INTEGER NOT NULL DEFAULT 0,
        touched INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (person, talk)) WITHOUT ROWID;
      CREATE INDEX im_place_talk ON im_place(talk, person);`,
  },
]

/**
 * A message as code handles it. Without `receivers` it is for everybody in the conversation. `key`
 * is chosen on the sender's side and may occur once per sender among stored messages.
 */
export interface Letter {
  uid: number
  talk: string
  sender: string
  time: number
  content: WirePayload
  receivers?: string[]
  key?: string
  flag: number
}
/**
 * The same as it lies in the table: `content` and `receivers` are JSON text there, and `read`
 * parses them.
 */
interface Row extends Omit<Letter, 'content' | 'receivers'> {
  content: string
  receivers: string | null
}
/**
 * `since` is excluded and `until` included: with 10 and 20, messages 11 to 20 are seen. `until` is
 * null while the person is still in. Both are uids, whereas `readTime` is a time in milliseconds.
 */
interface Place {
  person: string
  talk: string
  since: number
  until: number | null
  readTime: number
}

/** The same text for both sides of a one-to-one chat. */
export const talkOf = (person: string, { type, target, line }: ConversationKey) =>
  type === 1 ? `g ${target}` : `${type} ${[person, target].sort().join(' ')}${line ? ` ${line}` : ''}`

/**
 * The way back from `talkOf`, seen from one side: `0 u1 u2` is a chat with `u1` for `u2`, and with
 * `u2` for `u1`. A chat with oneself, `0 u1 u1`, works too. Ids must not contain spaces, as the
 * text is split at them.
 */
export const keyOf = (person: string, talk: string): ConversationKey => {
  const [type, ...rest] = talk.split(' ')
  if (type === 'g') return { type: 1, target: rest[0], line: 0 }
  return { type: Number(type), target: rest[0] === person ? rest[1] : rest[0], line: Number(rest[2] ?? 0) }
}

/**
 * Stands for "no upper end" in comparisons of uids. It lies above any uid made from today's clock,
 * about 1.7e15, and still below the largest safe integer, about 9.007e15.
 */
const openMessage = 9e15
/** `maySee` as a condition, for one parameter: pages are cut after it, or they would come back short. */
const seenBy = '(receivers IS NULL OR ? IN (SELECT sender UNION ALL SELECT value FROM json_each(receivers)))'
/** So much is caught up message by message; whoever missed more starts anew. */
const mostMissed = 5000
const firstTalks = 100

export const openMail = (store: Store) => {
  const { query } = store
  const linkFiles = () => {
    for (const { uid, content } of query<Row>(`SELECT uid, content FROM im_message WHERE instr(content, '/files/')`).all()) showsFiles(store, uid, content)
  }
  // The second step reads the table that the first one creates, so their order matters.
  store.steps([...steps, { name: 'files of messages', run: linkFiles }])
  // Must follow the steps, which create both tables. Both are asked because a change can hold the
  // highest number, for instance after the newest message was deleted; empty tables give 0. From
  // here on, a clock at 1700000000000 ms gives uid 1700000000000000, and a second one in the same
  // millisecond ends in 1. `timeOf` returns the same millisecond for both.
  let lastUid = Math.max(
    query<{ uid: number | null }>('SELECT max(uid) uid FROM im_message').get()!.uid ?? 0,
    query<{ id: number | null }>('SELECT max(id) id FROM im_change').get()!.id ?? 0,
  )

  const read = ({ content, receivers, key, ...row }: Row): Letter => ({
    ...row,
    content: JSON.parse(content),
    receivers: receivers ? JSON.parse(receivers) : undefined,
    key: key ?? undefined,
  })

  // The sender sees a message even when not named among its receivers. `seenBy` says the same in
  // SQL, so the two must change together.
  const maySee = (person: string, letter: Letter) => !letter.receivers || letter.sender === person || letter.receivers.includes(person)

  /** A recalled text goes back to its sender alone. */
  const contentFor = (person: string, { content }: Letter): WirePayload => {
    // Everybody but the person in `s` gets `extra` cut down to `s`, `t` and `ts`. If it holds
    // nothing else, the content goes out unchanged.
    if (content.type !== 80 || !content.extra) return content
    const { s, t, ts, ...text } = JSON.parse(content.extra)
    return s === person || !Object.keys(text).length ? content : { ...content, extra: JSON.stringify({ s, t, ts }) }
  }

  /** What isn't stored may be sent again as well, soon after. */
  const passing = new Map<string, Letter>()
  // A letter without a key can't be recognised again, so it isn't kept. A Map keeps the order of
  // insertion, so its first key is the oldest; each call adds one at most, so dropping one holds
  // the limit of 1000.
  const remember = (letter: Letter) => {
    if (letter.key) passing.set(`${letter.sender} ${letter.key}`, letter)
    if (passing.size > 1000) passing.delete(passing.keys().next().value!)
  }

  const mail = {
    /** Rises with time, over restarts too, and stays a safe integer. */
    nextUid: () => (lastUid = Math.max(lastUid + 1, Date.now() * 1000)),
    /** Never before that of an earlier message, or it would count as read. */
    timeOf: (uid: number) => Math.floor(uid / 1000),
    last: () => lastUid,

    // The key goes back to the sender alone, whose devices can match the message with what they
    // sent. The conversation is named from this person's side, so the result can't be shared
    // between the two ends of a chat.
    seen(person: string, letter: Letter): WireMessage {
      return {
        uid: String(letter.uid),
        from: letter.sender,
        conversation: keyOf(person, letter.talk),
        to: letter.receivers,
        content: contentFor(person, letter),
        time: letter.time,
        key: letter.sender === person ? letter.key : undefined,
      }
    },
    maySee,

    write(letter: Letter) {
      // Transparent messages get no row: `byKey` finds them for a while, but `history` and
      // `missed` don't.
      if (letter.flag === PersistFlag.Transparent) return remember(letter)
      const content = JSON.stringify(letter.content)
      showsFiles(store, letter.uid, content)
      // Values go in by position, so they must follow the columns of `im_message`. A second
      // message with the same sender and key breaks the unique index and throws; `byKey` tells
      // beforehand. Messages without a key are exempt, as the index skips NULL.
      query('INSERT INTO im_message VALUES (?, ?, ?, ?, ?, ?, ?, ?)').run(
        letter.uid,
        letter.talk,
        letter.sender,
        letter.time,
        content,
        letter.receivers ? JSON.stringify(letter.receivers) : null,
        letter.key ?? null,
        letter.flag,
      )
    },

    find(uid: unknown): Letter | undefined {
      // Something that isn't a number becomes NaN, which SQLite takes for NULL, and so finds no
      // row.
      const row = query<Row>('SELECT * FROM im_message WHERE uid = ?').get(Number(uid))
      return row && read(row)
    },
    byKey(sender: string, key: string): Letter | undefined {
      // Memory comes first, since letters that were never stored are only there.
      const passed = passing.get(`${sender} ${key}`)
      if (passed) return passed
      const row = query<Row>('SELECT * FROM im_message WHERE sender = ? AND key = ?').get(sender, key)
      return row && read(row)
    },

    /** Puts another content in the place of a message's, or takes the message away. */
    change(letter: Letter, kind: WireChange['kind'], operator: string, content?: WirePayload): number {
      // Every kind but `deleted` needs `content`. The flag is worked out anew from its type, which
      // can change whether the message still shows in `history` or counts as unread. The `letter`
      // passed in keeps its old content.
      if (kind === 'deleted') query('DELETE FROM im_message WHERE uid = ?').run(letter.uid)
      else query('UPDATE im_message SET content = ?, flag = ? WHERE uid = ?').run(JSON.stringify(content), flagOf(content!.type), letter.uid)
      // A new number from the common counter lies beyond every position handed out so far, so
      // devices that already have the message still learn of the change. The row stays after a
      // deletion, or absent devices would never hear of it.
      const id = mail.nextUid()
      query('INSERT INTO im_change VALUES (?, ?, ?, ?, ?)').run(id, letter.talk, letter.uid, kind, operator)
      return id
    },

    place: (person: string, talk: string) => query<Place>('SELECT * FROM im_place WHERE person = ? AND talk = ?').get(person, talk),
    /** Opens the conversation to somebody from now on; what they saw before stays theirs. */
    enter(person: string, talk: string, since = 0) {
      // A place that is still open keeps its `since`, so entering twice changes nothing. A closed
      // one opens again with the new `since`. The CASE still sees the old `until`, because an
      // UPDATE reads the row as it was before.
      query(`INSERT INTO im_place (person, talk, since) VALUES (?, ?, ?)
             ON CONFLICT DO UPDATE SET until = NULL, since = CASE WHEN until IS NULL THEN since ELSE excluded.since END`).run(person, talk, since)
    },
    // The default is taken at each call: all that was numbered up to now stays visible, and what
    // comes later doesn't. The row itself remains, as `history` needs it.
    leave: (person: string, talk: string, until = lastUid) => void query('UPDATE im_place SET until = ? WHERE person = ? AND talk = ?').run(until, person, talk),

    // The last condition leaves `touched` alone when the mark hasn't moved, so that `reads`
    // doesn't report it again.
    markRead: (person: string, talk: string, time: number) =>
      void query('UPDATE im_place SET readTime = ?, touched = ? WHERE person = ? AND talk = ? AND readTime <> ?').run(time, Date.now(), person, talk, time),

    /** Read marks in the person's conversations that moved since then; their own tell other devices what is read. */
    reads(person: string, since: number): WireRead[] {
      // `since` is compared with `touched`, so it is a clock time in milliseconds and not a uid.
      // People who switched receipts off are left out, except that somebody's own marks still
      // reach their own devices. Conversations the person has left bring nothing.
      return query<Place>(
        `SELECT other.* FROM im_place mine JOIN im_place other ON other.talk = mine.talk
         WHERE mine.person = ? AND mine.until IS NULL AND other.touched > ? AND other.readTime > 0
         AND (other.person = mine.person OR NOT EXISTS (
           SELECT 1 FROM im_setting s WHERE s.person = other.person AND s.scope = ${UserSettingScope.DisableReceipt} AND s.key = '' AND s.value = '1'))`,
      )
        .all(person, since)
        .map(it => ({ userId: it.person, conversation: keyOf(person, it.talk), time: it.readTime }))
    },

    /** Older than `before`, the newest first. */
    history(person: string, talk: string, before: number, count: number, types?: number[]): Letter[] {
      const place = mail.place(person, talk)
      if (!place) return []
      // A `before` of 0 means from the newest on. Values must follow the question marks, with the
      // types, if any, just before the count. Since all conditions apply before LIMIT, fewer rows
      // than `count` means that the beginning is reached, which `snapshot` relies on.
      return query<Row>(
        `SELECT * FROM im_message WHERE talk = ? AND uid < ? AND uid > ? AND uid <= ? AND flag IN (1, 3) AND ${seenBy}
         ${types?.length ? `AND content ->> 'type' IN (SELECT value FROM json_each(?))` : ''} ORDER BY uid DESC LIMIT ?`,
      )
        .all(talk, before || openMessage, place.since, place.until ?? openMessage, person, ...(types?.length ? [JSON.stringify(types)] : []), count)
        .map(read)
    },

    /** What came after a position, in order. */
    missed(person: string, position: number, limit: number) {
      // The later of the two bounds counts: with position 300 and `since` 500 the first message is
      // 501 or later. `person` is bound twice, once for the place and once for `seenBy`.
      const rows = query<Row>(
        `SELECT m.* FROM im_place p JOIN im_message m ON m.talk = p.talk AND m.uid > max(?, p.since) AND m.uid <= coalesce(p.until, ${openMessage})
         WHERE p.person = ? AND ${seenBy} ORDER BY m.uid LIMIT ?`,
      ).all(position, person, person, limit)
      const changes = query<{ id: number; uid: number; kind: WireChange['kind']; operator: string }>(
        `SELECT c.id, c.uid, c.kind, c.operator FROM im_place p JOIN im_change c ON c.talk = p.talk AND c.id > ? AND c.id <= coalesce(p.until, ${openMessage})
         WHERE p.person = ? ORDER BY c.id LIMIT ?`,
      ).all(position, person, limit)
      // Exactly `limit` rows count as full, even if nothing is left. The two lists are cut
      // separately and may end at different numbers, so whoever goes on must not start beyond the
      // end of a list that was cut.
      return { letters: rows.map(read), changes, full: rows.length === limit || changes.length === limit }
    },
    // Skipping 5000 rows leaves one only from the 5001st on, so exactly 5000 is not yet too much.
    // SQLite can stop at that row instead of counting all. Messages for other receivers count too,
    // so this is a rough measure.
    missedTooMuch: (person: string, position: number) =>
      query(
        `SELECT 1 FROM im_place p JOIN im_message m ON m.talk = p.talk AND m.uid > max(?, p.since) WHERE p.person = ? LIMIT 1 OFFSET ${mostMissed}`,
      ).get(position, person) !== undefined,

    /** All conversations with their newest messages, for a device that knows nothing yet. */
    snapshot(person: string): WireConversation[] {
      const places = query<Place & { newest: number }>(
        `SELECT p.*, (SELECT max(uid) FROM im_message m WHERE m.talk = p.talk AND m.uid > p.since AND m.uid <= coalesce(p.until, ${openMessage}) AND m.flag IN (1, 3)) newest
         FROM im_place p WHERE p.person = ? ORDER BY newest DESC`,
      ).all(person)
      // Conversations without a message to show have a null `newest` and drop out. They sort last,
      // so the positions used below don't shift.
      return places
        .filter(place => place.newest)
        .map((place, at) => {
          // Places 0 to 99, the most recently active, bring up to 50 messages, the rest up to 20.
          const count = at < firstTalks ? 50 : 20
          const letters = mail.history(person, place.talk, 0, count)
          const unread = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
          // Only messages by others after the read mark count. The id is searched with its quotes,
          // so `u1` isn't found in `"u12"`.
          const waiting = query<{ mentioned: number; me: number; n: number }>(
            `SELECT coalesce(content ->> 'mentionedType', 0) mentioned, instr(coalesce(content ->> 'mentionedTargets', ''), ?) > 0 me, count(*) n FROM im_message
             WHERE talk = ? AND uid > ? AND time > ? AND flag = 3 AND sender <> ? AND ${seenBy} GROUP BY 1, 2`,
          ).all(`"${person}"`, place.talk, place.since, place.readTime, person, person)
          // Several groups can fall into one counter, hence the sum: 4 without a mention and 2
          // that mention only others make 6 under `unread`.
          for (const { mentioned, me, n } of waiting)
            unread[mentioned === 2 ? 'unreadMentionAll' : mentioned === 1 && me ? 'unreadMention' : 'unread'] += n
          // `history` gives the newest first and devices get the oldest first, hence the reversal.
          // A conversation with exactly `count` messages isn't called complete, although nothing
          // older may exist.
          return {
            conversation: keyOf(person, place.talk),
            readTime: place.readTime,
            messages: letters.reverse().map(letter => mail.seen(person, letter)),
            complete: letters.length < count,
            unread,
          }
        })
    },

    /** Everybody in a one-to-one chat; what somebody sends to the file transfer stays with them. */
    people: (talk: string) => talk.split(' ').slice(1, 3).filter(person => person !== fileTransferId),
  }
  return mail
}

export type Mail = ReturnType<typeof openMail>
