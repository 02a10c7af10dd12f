import { flagOf, PersistFlag, UserSettingScope } from '~/model/im/constants'
import type {
  ConversationKey,
  Rest,
  WireChange,
  WireConversation,
  WireMessage,
  WirePayload,
  WireRead,
} from '~/model/im/wire'
import { fileTransferId } from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import { showsFiles } from '../../core/data/fileLinks'

/**
 * Messages lie once, in the order of their uids, so that one to many costs one row. `im_place` has a row per person
 * and conversation, `im_stay` one per stretch of it that they may see: who is removed and added again has two.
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
  {
    name: 'im stays',
    run: `
      CREATE TABLE im_stay (person TEXT NOT NULL, talk TEXT NOT NULL, since INTEGER NOT NULL, until INTEGER, PRIMARY KEY (person, talk, since)) WITHOUT ROWID;
      INSERT INTO im_stay SELECT person, talk, since, until FROM im_place;
      ALTER TABLE im_place DROP COLUMN since;
      ALTER TABLE im_place DROP COLUMN until;
      DROP INDEX im_place_talk;
      CREATE INDEX im_place_touched ON im_place(talk, touched);`,
  },
]

export interface StoredMessage {
  uid: number
  talk: string
  sender: string
  time: number
  content: WirePayload
  receivers?: string[]
  key?: string
  flag: number
}
interface Row extends Omit<StoredMessage, 'content' | 'receivers'> {
  content: string
  receivers: string | null
}
interface Place {
  person: string
  talk: string
  readTime: number
}
interface Stay {
  since: number
  until: number | null
}

/** The same text for both sides of a one-to-one chat. */
export const talkOf = (person: string, { type, target, line }: ConversationKey) =>
  type === 1 ? `g ${target}` : `${type} ${[person, target].sort().join(' ')}${line ? ` ${line}` : ''}`

export const keyOf = (person: string, talk: string): ConversationKey => {
  const [type, ...rest] = talk.split(' ')
  if (type === 'g') return { type: 1, target: rest[0], line: 0 }
  return { type: Number(type), target: rest[0] === person ? rest[1] : rest[0], line: Number(rest[2] ?? 0) }
}

export const openMessage = 9e15
/** `maySee` as a condition, for one parameter: pages are cut after it, or they would come back short. */
export const seenBy = '(receivers IS NULL OR ? IN (SELECT sender UNION ALL SELECT value FROM json_each(receivers)))'
const showsReads = `NOT EXISTS (
  SELECT 1 FROM im_setting s WHERE s.person = other.person AND s.scope = ${UserSettingScope.DisableReceipt} AND s.key = '' AND s.value = '1')`
/** So much is caught up message by message; whoever missed more starts anew. */
const mostMissed = 5000
const mostInBatch = 500
/** An answer or a batch ends here; the device asks on. */
const longestPage = 100_000
/** Beyond these nobody counts what is unread. */
const mostUnread = 1000

/** As much as fits, but at least one. */
const fitting = <T>(all: Iterable<T>): T[] => {
  const found: T[] = []
  let length = 0
  for (const one of all) {
    length += JSON.stringify(one).length
    if (found.length && length > longestPage) break
    found.push(one)
  }
  return found
}

export const openMessageStore = (store: Store) => {
  const { query } = store
  const linkFiles = () => {
    for (const { uid, content } of query<Row>(
      `SELECT uid, content FROM im_message WHERE instr(content, '/files/')`,
    ).all())
      showsFiles(store, uid, content)
  }
  store.steps([...steps, { name: 'files of messages', run: linkFiles }])
  let lastUid = Math.max(
    query<{ uid: number | null }>('SELECT max(uid) uid FROM im_message').get()!.uid ?? 0,
    query<{ id: number | null }>('SELECT max(id) id FROM im_change').get()!.id ?? 0,
  )

  const read = ({ content, receivers, key, ...row }: Row): StoredMessage => ({
    ...row,
    content: JSON.parse(content),
    receivers: receivers ? JSON.parse(receivers) : undefined,
    key: key ?? undefined,
  })

  const maySee = (person: string, letter: StoredMessage) =>
    !letter.receivers || letter.sender === person || letter.receivers.includes(person)

  /** A recalled text goes back to its sender alone. */
  const contentFor = (person: string, { content }: StoredMessage): WirePayload => {
    if (content.type !== 80 || !content.extra) return content
    const { s, t, ts, ...text } = JSON.parse(content.extra)
    return s === person || !Object.keys(text).length ? content : { ...content, extra: JSON.stringify({ s, t, ts }) }
  }

  let isLate = false
  /** A clock that was ahead leaves messages of times to come: the next ones stand behind them. */
  const checkClock = (now: number) => {
    const ahead = lastUid / 1000 - now
    if (ahead > 60_000 === isLate) return
    isLate = !isLate
    console.warn(
      isLate
        ? `The clock is ${Math.round(ahead / 60_000)} minutes behind the newest message: new ones bear that one's time until then.`
        : 'The clock has caught up with the newest message.',
    )
  }
  checkClock(Date.now())

  const stays = (person: string, talk: string) =>
    query<Stay>('SELECT since, until FROM im_stay WHERE person = ? AND talk = ? ORDER BY since DESC').all(person, talk)

  /** What isn't stored may be sent again as well, soon after. */
  const passing = new Map<string, StoredMessage>()
  const remember = (letter: StoredMessage) => {
    if (letter.key) passing.set(`${letter.sender} ${letter.key}`, letter)
    if (passing.size > 1000) passing.delete(passing.keys().next().value!)
  }

  const mail = {
    /** Rises with time, over restarts too, and stays a safe integer. */
    nextUid() {
      const now = Date.now()
      checkClock(now)
      return (lastUid = Math.max(lastUid + 1, now * 1000))
    },
    /** Never before that of an earlier message, or it would count as read. */
    timeOf: (uid: number) => Math.floor(uid / 1000),
    last: () => lastUid,
    /** The office's time; a message may be of a later one than the clock's. */
    now: () => Math.max(Date.now(), mail.timeOf(lastUid)),

    seen(person: string, letter: StoredMessage): WireMessage {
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
    sees: (person: string, letter: StoredMessage) =>
      maySee(person, letter) &&
      stays(person, letter.talk).some(({ since, until }) => letter.uid > since && letter.uid <= (until ?? Infinity)),

    write(letter: StoredMessage) {
      if (letter.flag === PersistFlag.Transparent) return remember(letter)
      const content = JSON.stringify(letter.content)
      showsFiles(store, letter.uid, content)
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

    find(uid: unknown): StoredMessage | undefined {
      const row = query<Row>('SELECT * FROM im_message WHERE uid = ?').get(Number(uid))
      return row && read(row)
    },
    /** The first of these, as far as one answer goes. */
    some: (uids: number[]): StoredMessage[] =>
      fitting(
        (function* () {
          for (const uid of uids) {
            const letter = mail.find(uid)
            if (letter) yield letter
          }
        })(),
      ),
    byKey(sender: string, key: string): StoredMessage | undefined {
      const passed = passing.get(`${sender} ${key}`)
      if (passed) return passed
      const row = query<Row>('SELECT * FROM im_message WHERE sender = ? AND key = ?').get(sender, key)
      return row && read(row)
    },

    /** Puts another content in the place of a message's, or takes the message away. */
    change(letter: StoredMessage, kind: WireChange['kind'], operator: string, content?: WirePayload): number {
      if (kind === 'deleted') query('DELETE FROM im_message WHERE uid = ?').run(letter.uid)
      else
        query('UPDATE im_message SET content = ?, flag = ? WHERE uid = ?').run(
          JSON.stringify(content),
          flagOf(content!.type),
          letter.uid,
        )
      const id = mail.nextUid()
      query('INSERT INTO im_change VALUES (?, ?, ?, ?, ?)').run(id, letter.talk, letter.uid, kind, operator)
      return id
    },

    place: (person: string, talk: string) =>
      query<Place>('SELECT * FROM im_place WHERE person = ? AND talk = ?').get(person, talk),
    /** Opens the conversation to somebody from now on; what they saw before stays theirs. */
    enter(person: string, talk: string, since = 0) {
      query('INSERT OR IGNORE INTO im_place (person, talk) VALUES (?, ?)').run(person, talk)
      if (!stays(person, talk).some(({ until }) => until === null))
        query('INSERT INTO im_stay VALUES (?, ?, ?, NULL)').run(person, talk, since)
    },
    leave: (person: string, talk: string, until = lastUid) =>
      void query('UPDATE im_stay SET until = ? WHERE person = ? AND talk = ? AND until IS NULL').run(
        until,
        person,
        talk,
      ),

    markRead: (person: string, talk: string, time: number) =>
      void query('UPDATE im_place SET readTime = ?, touched = ? WHERE person = ? AND talk = ? AND readTime <> ?').run(
        time,
        Date.now(),
        person,
        talk,
        time,
      ),

    /** Read marks in the person's conversations that moved since then; their own tell other devices what is read. */
    reads(person: string, since: number): WireRead[] {
      return query<Place>(
        `SELECT other.person, other.talk, other.readTime FROM im_stay mine JOIN im_place other ON other.talk = mine.talk AND other.touched > ?
         WHERE mine.person = ? AND mine.until IS NULL AND other.readTime > 0 AND (other.person = mine.person OR ${showsReads})`,
      )
        .all(since, person)
        .map(it => ({ userId: it.person, conversation: keyOf(person, it.talk), time: it.readTime }))
    },

    calls: (since: number): StoredMessage[] =>
      query<Row>(`SELECT * FROM im_message WHERE uid > ? AND content ->> 'type' BETWEEN 400 AND 407 ORDER BY uid`)
        .all(since * 1000)
        .map(read),

    /** Older than `before`, the newest first; fewer than `count` when they are long, none only at the end. */
    history(person: string, talk: string, before: number, count: number, types?: number[]): StoredMessage[] {
      const ofTypes = types?.length ? [JSON.stringify(types)] : []
      const rows = query<Row>(
        `SELECT * FROM im_message WHERE talk = ? AND uid < ? AND uid > ? AND uid <= ? AND flag IN (1, 3) AND ${seenBy}
         ${ofTypes.length ? `AND content ->> 'type' IN (SELECT value FROM json_each(?))` : ''} ORDER BY uid DESC LIMIT ?`,
      )
      const letters = function* () {
        let left = count
        for (const { since, until } of stays(person, talk))
          for (const row of rows.iterate(
            talk,
            before || openMessage,
            since,
            until ?? openMessage,
            person,
            ...ofTypes,
            left,
          )) {
            yield read(row)
            if (!--left) return
          }
      }
      return fitting(letters())
    },

    /** What came after a position, in order, as far as one batch goes. */
    missed(person: string, position: number) {
      const uids = query<{ uid: number }>(
        `SELECT m.uid FROM im_stay s JOIN im_message m ON m.talk = s.talk AND m.uid > max(?, s.since) AND m.uid <= coalesce(s.until, ${openMessage})
         WHERE s.person = ? AND ${seenBy} ORDER BY m.uid LIMIT ${mostInBatch}`,
      ).all(position, person, person)
      const changed = query<{ id: number; uid: number; kind: WireChange['kind']; operator: string }>(
        `SELECT c.id, c.uid, c.kind, c.operator FROM im_stay s JOIN im_change c ON c.talk = s.talk AND c.id > ? AND c.id <= coalesce(s.until, ${openMessage})
         WHERE s.person = ? ORDER BY c.id LIMIT ${mostInBatch}`,
      ).all(position, person)
      const messages = function* () {
        for (const { uid } of uids) yield mail.seen(person, mail.find(uid)!)
      }
      const changes = function* (): Generator<{ id: number; change?: WireChange }> {
        for (const { id, kind, uid, operator } of changed) {
          const letter = kind === 'deleted' ? undefined : mail.find(uid)
          if (kind === 'deleted') yield { id, change: { kind, uid: String(uid) } }
          else if (!letter || !mail.sees(person, letter)) yield { id }
          else {
            const message = mail.seen(person, letter)
            yield { id, change: kind === 'recalled' ? { kind, operator, message } : { kind: 'updated', message } }
          }
        }
      }
      const [told, toldChanges] = [fitting(messages()), fitting(changes())]
      // Two lists with one counter: beyond the end of one the other may hide something.
      const end = Math.min(
        told.length < uids.length || uids.length === mostInBatch ? Number(told.at(-1)!.uid) : Infinity,
        toldChanges.length < changed.length || changed.length === mostInBatch ? toldChanges.at(-1)!.id : Infinity,
      )
      return {
        messages: told.filter(({ uid }) => Number(uid) <= end),
        changes: toldChanges.flatMap(({ id, change }) => (change && id <= end ? [change] : [])),
        position: Math.min(end, lastUid),
        more: end < Infinity,
      }
    },
    missedTooMuch: (person: string, position: number) =>
      query(
        `SELECT 1 FROM im_stay s JOIN im_message m ON m.talk = s.talk AND m.uid > max(?, s.since) WHERE s.person = ? LIMIT 1 OFFSET ${mostMissed}`,
      ).get(position, person) !== undefined,

    /** The conversations of which a device knows nothing yet, those with the newest messages first. */
    talks: (person: string, { upTo, before }: Rest) =>
      query<{ talk: string; newest: number }>(
        `SELECT s.talk, max((SELECT m.uid FROM im_message m WHERE m.talk = s.talk AND m.uid > s.since AND m.uid <= min(coalesce(s.until, ${openMessage}), ?)
           AND m.flag IN (1, 3) ORDER BY m.uid DESC LIMIT 1)) newest
         FROM im_stay s WHERE s.person = ? GROUP BY s.talk HAVING newest < ? ORDER BY newest DESC`,
      ).all(upTo, person, before),

    /** One of them with its newest messages. */
    conversation(person: string, talk: string, count: number): WireConversation {
      const { readTime } = mail.place(person, talk)!
      const letters = mail.history(person, talk, 0, count)
      const unread = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
      for (const { since, until } of stays(person, talk)) {
        const waiting = query<{ mentioned: number; me: number; n: number }>(
          `SELECT coalesce(content ->> 'mentionedType', 0) mentioned, instr(coalesce(content ->> 'mentionedTargets', ''), ?) > 0 me, count(*) n
           FROM (SELECT content FROM im_message WHERE talk = ? AND uid > ? AND uid <= ? AND flag = 3 AND sender <> ? AND ${seenBy} ORDER BY uid DESC LIMIT ${mostUnread}) GROUP BY 1, 2`,
        ).all(`"${person}"`, talk, Math.max(since, readTime * 1000 + 999), until ?? openMessage, person, person)
        for (const { mentioned, me, n } of waiting)
          unread[mentioned === 2 ? 'unreadMentionAll' : mentioned === 1 && me ? 'unreadMention' : 'unread'] += n
      }
      const reads = query<Place>(
        `SELECT * FROM im_place other WHERE talk = ? AND readTime > 0 AND person <> ? AND ${showsReads}`,
      ).all(talk, person)
      return {
        conversation: keyOf(person, talk),
        readTime,
        messages: letters.reverse().map(letter => mail.seen(person, letter)),
        unread,
        reads: reads.map(other => [other.person, other.readTime]),
      }
    },

    /** Everybody in a one-to-one chat; what somebody sends to the file transfer stays with them. */
    people: (talk: string) =>
      talk
        .split(' ')
        .slice(1, 3)
        .filter(person => person !== fileTransferId),
  }
  return mail
}

export type MessageStore = ReturnType<typeof openMessageStore>
