import { flagOf, PersistFlag, UserSettingScope } from '~/model/im/constants'
import type { Rest, WireChange, WireConversation, WireMessage, WirePayload, WireRead } from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import { showsFiles } from '../../core/data/whatShowsFiles'
import { openDelayWarning } from '../../core/time'
import { conversationOf } from './chatIds'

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
  { name: 'im clock', run: 'ALTER TABLE im_message ADD COLUMN clock INTEGER' },
]

export interface StoredMessage {
  uid: number
  chatId: string
  sender: string
  time: number
  clock?: number
  content: WirePayload
  receivers?: string[]
  key?: string
  flag: number
}
interface Row extends Omit<StoredMessage, 'chatId' | 'content' | 'receivers' | 'clock'> {
  clock: number | null
  talk: string
  content: string
  receivers: string | null
}
type Sent = Pick<StoredMessage, 'uid' | 'time' | 'clock'>
interface Place {
  person: string
  talk: string
  readTime: number
}
interface Stay {
  since: number
  until: number | null
}

/** A uid beyond all others, for a stretch that hasn't ended. */
export const lastOfAll = 9e15
/** `isFor` as a condition, for one parameter: pages are cut after it, or they would come back short. */
export const seenBy = '(receivers IS NULL OR ? IN (SELECT sender UNION ALL SELECT value FROM json_each(receivers)))'
const showsReads = `NOT EXISTS (
  SELECT 1 FROM im_setting s WHERE s.person = other.person AND s.scope = ${UserSettingScope.DisableReceipt} AND s.key = '' AND s.value = '1')`
/** So much is caught up message by message; whoever missed more starts anew. */
const [mostMissed, longestMissed] = [5000, 5_000_000]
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
  store.steps([
    ...steps,
    { name: 'files of messages', run: linkFiles },
    {
      name: 'the last change of each message',
      run: `DELETE FROM im_change WHERE id NOT IN (SELECT max(id) FROM im_change GROUP BY uid);
            CREATE UNIQUE INDEX im_change_uid ON im_change(uid);`,
    },
  ])
  let lastUid = Math.max(
    query<{ uid: number | null }>('SELECT max(uid) uid FROM im_message').get()!.uid ?? 0,
    query<{ id: number | null }>('SELECT max(id) id FROM im_change').get()!.id ?? 0,
  )

  const read = ({ talk, content, receivers, key, clock, ...row }: Row): StoredMessage => ({
    ...row,
    chatId: talk,
    content: JSON.parse(content),
    receivers: receivers ? JSON.parse(receivers) : undefined,
    key: key ?? undefined,
    clock: clock ?? undefined,
  })

  /** Some messages go to a few people of their chat only. */
  const isFor = (person: string, message: StoredMessage) =>
    !message.receivers || message.sender === person || message.receivers.includes(person)

  /** A recalled text goes back to its sender alone. */
  const contentFor = (person: string, { content }: StoredMessage): WirePayload => {
    if (content.type !== 80 || !content.extra) return content
    const { s, t, ts, ...text } = JSON.parse(content.extra)
    return s === person || !Object.keys(text).length ? content : { ...content, extra: JSON.stringify({ s, t, ts }) }
  }

  const warnOfDelay = openDelayWarning()
  warnOfDelay(lastUid / 1000, Date.now())

  const stays = (person: string, chatId: string) =>
    query<Stay>('SELECT since, until FROM im_stay WHERE person = ? AND talk = ? ORDER BY since DESC').all(
      person,
      chatId,
    )

  /** What isn't stored may be sent again as well, soon after. */
  const passing = new Map<string, Sent>()
  const remember = ({ sender, key, uid, time, clock }: StoredMessage) => {
    if (key) passing.set(`${sender} ${key}`, { uid, time, clock })
    if (passing.size > 1000) passing.delete(passing.keys().next().value!)
  }

  const messageStore = {
    /**
     * Rises with time, over restarts too, and stays a safe integer. A clock that was ahead leaves messages of times to
     * come: the next ones stand behind them, with a time of their own to read.
     */
    nextUid() {
      const now = Date.now()
      warnOfDelay(lastUid / 1000, now)
      return (lastUid = Math.max(lastUid + 1, now * 1000))
    },
    /** Never before that of an earlier message, or it would count as read. */
    timeOf: (uid: number) => Math.floor(uid / 1000),
    /** A new message's place among the others, and when it is written where that isn't the same. */
    place(): Sent {
      const uid = messageStore.nextUid()
      const [time, now] = [messageStore.timeOf(uid), Date.now()]
      return { uid, time, ...(time - now > 1000 ? { clock: now } : {}) }
    },
    last: () => lastUid,
    /** The office's time; a message may be of a later one than the clock's. */
    now: () => Math.max(Date.now(), messageStore.timeOf(lastUid)),

    shownTo(person: string, message: StoredMessage): WireMessage {
      return {
        uid: String(message.uid),
        from: message.sender,
        conversation: conversationOf(person, message.chatId),
        to: message.receivers,
        content: contentFor(person, message),
        time: message.time,
        clock: message.clock,
        key: message.sender === person ? message.key : undefined,
      }
    },
    isFor,
    /** Also: were they in the chat when it was written? */
    sees: (person: string, message: StoredMessage) =>
      isFor(person, message) &&
      stays(person, message.chatId).some(
        ({ since, until }) => message.uid > since && message.uid <= (until ?? Infinity),
      ),

    write(message: StoredMessage) {
      if (message.flag === PersistFlag.Transparent) return remember(message)
      const content = JSON.stringify(message.content)
      showsFiles(store, message.uid, content)
      query('INSERT INTO im_message VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)').run(
        message.uid,
        message.chatId,
        message.sender,
        message.time,
        content,
        message.receivers ? JSON.stringify(message.receivers) : null,
        message.key ?? null,
        message.flag,
        message.clock ?? null,
      )
    },

    find(uid: unknown): StoredMessage | undefined {
      const row = query<Row>('SELECT * FROM im_message WHERE uid = ?').get(Number(uid))
      return row && read(row)
    },
    /** The first of these, as far as one answer goes. */
    findSome: (uids: number[]): StoredMessage[] =>
      fitting(
        (function* () {
          for (const uid of uids) {
            const message = messageStore.find(uid)
            if (message) yield message
          }
        })(),
      ),
    byKey: (sender: string, key: string): Sent | undefined =>
      passing.get(`${sender} ${key}`) ??
      query<Sent>('SELECT uid, time, clock FROM im_message WHERE sender = ? AND key = ?').get(sender, key),

    /** Puts another content in the place of a message's, or takes the message away. */
    change(message: StoredMessage, kind: WireChange['kind'], operator: string, content?: WirePayload): number {
      if (kind === 'deleted') query('DELETE FROM im_message WHERE uid = ?').run(message.uid)
      else
        query('UPDATE im_message SET content = ?, flag = ? WHERE uid = ?').run(
          JSON.stringify(content),
          flagOf(content!.type),
          message.uid,
        )
      const id = messageStore.nextUid()
      // Whoever comes back needs to know how it is now, not each change before.
      query('INSERT OR REPLACE INTO im_change VALUES (?, ?, ?, ?, ?)').run(
        id,
        message.chatId,
        message.uid,
        kind,
        operator,
      )
      return id
    },

    /** Up to when somebody has read a chat; undefined for one that isn't theirs. */
    readTime: (person: string, chatId: string) =>
      query<Place>('SELECT readTime FROM im_place WHERE person = ? AND talk = ?').get(person, chatId)?.readTime,
    hasChat: (person: string, chatId: string) => messageStore.readTime(person, chatId) !== undefined,
    /** Opens the conversation to these from now on; what they saw before stays theirs. */
    enter(people: string[], chatId: string, since = 0) {
      const all = JSON.stringify(people)
      query('INSERT OR IGNORE INTO im_place (person, talk) SELECT value, ? FROM json_each(?)').run(chatId, all)
      query(
        `INSERT INTO im_stay SELECT value, ?, ?, NULL FROM json_each(?)
         WHERE NOT EXISTS (SELECT 1 FROM im_stay WHERE person = value AND talk = ? AND until IS NULL)`,
      ).run(chatId, since, all, chatId)
    },
    leave: (people: string[], chatId: string, until = lastUid) =>
      void query(
        'UPDATE im_stay SET until = ? WHERE person IN (SELECT value FROM json_each(?)) AND talk = ? AND until IS NULL',
      ).run(until, JSON.stringify(people), chatId),

    markRead: (person: string, chatId: string, time: number) =>
      void query('UPDATE im_place SET readTime = ?, touched = ? WHERE person = ? AND talk = ? AND readTime <> ?').run(
        time,
        Date.now(),
        person,
        chatId,
        time,
      ),

    /** Read marks in the person's conversations that moved since then; their own tell other devices what is read. */
    reads(person: string, since: number): WireRead[] {
      return query<Place>(
        `SELECT other.person, other.talk, other.readTime FROM im_stay mine JOIN im_place other ON other.talk = mine.talk AND other.touched > ?
         WHERE mine.person = ? AND mine.until IS NULL AND other.readTime > 0 AND (other.person = mine.person OR ${showsReads})`,
      )
        .all(since, person)
        .map(it => ({ userId: it.person, conversation: conversationOf(person, it.talk), time: it.readTime }))
    },

    callMessages: (since: number): StoredMessage[] =>
      query<Row>(`SELECT * FROM im_message WHERE uid > ? AND content ->> 'type' BETWEEN 400 AND 407 ORDER BY uid`)
        .all(since * 1000)
        .map(read),

    /** Older than `before`, the newest first; fewer than `count` when they are long, none only at the end. */
    history(person: string, chatId: string, { before, count }: { before: number; count: number }): StoredMessage[] {
      const rows = query<Row>(
        `SELECT * FROM im_message WHERE talk = ? AND uid < ? AND uid > ? AND uid <= ? AND flag IN (1, 3) AND ${seenBy}
         ORDER BY uid DESC LIMIT ?`,
      )
      const messages = function* () {
        let left = count
        for (const { since, until } of stays(person, chatId))
          for (const row of rows.iterate(chatId, before || lastOfAll, since, until ?? lastOfAll, person, left)) {
            yield read(row)
            if (!--left) return
          }
      }
      return fitting(messages())
    },

    /** What came after a position, in order, as far as one batch goes. */
    missed(person: string, position: number) {
      const uids = query<{ uid: number }>(
        `SELECT m.uid FROM im_stay s JOIN im_message m ON m.talk = s.talk AND m.uid > max(?, s.since) AND m.uid <= coalesce(s.until, ${lastOfAll})
         WHERE s.person = ? AND ${seenBy} ORDER BY m.uid LIMIT ${mostInBatch}`,
      ).all(position, person, person)
      const changed = query<{ id: number; uid: number; kind: WireChange['kind']; operator: string }>(
        `SELECT c.id, c.uid, c.kind, c.operator FROM im_stay s JOIN im_change c ON c.talk = s.talk AND c.id > ? AND c.id <= coalesce(s.until, ${lastOfAll})
         WHERE s.person = ? ORDER BY c.id LIMIT ${mostInBatch}`,
      ).all(position, person)
      const messages = function* () {
        for (const { uid } of uids) yield messageStore.shownTo(person, messageStore.find(uid)!)
      }
      const changes = function* (): Generator<{ id: number; change?: WireChange }> {
        for (const { id, kind, uid, operator } of changed) {
          const message = kind === 'deleted' ? undefined : messageStore.find(uid)
          if (kind === 'deleted') yield { id, change: { kind, uid: String(uid) } }
          else if (!message || !messageStore.sees(person, message)) yield { id }
          else {
            const shown = messageStore.shownTo(person, message)
            yield {
              id,
              change: kind === 'recalled' ? { kind, operator, message: shown } : { kind: 'updated', message: shown },
            }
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
      !!query<{ much: number }>(
        `SELECT count(*) > ${mostMissed} OR total(size) > ${longestMissed} much FROM (
           SELECT octet_length(m.content) size FROM im_stay s JOIN im_message m ON m.talk = s.talk AND m.uid > max(?, s.since)
           WHERE s.person = ? LIMIT ${mostMissed + 1})`,
      ).get(position, person)!.much,

    /** The conversations of which a device knows nothing yet, those with the newest messages first. */
    untoldChats: (person: string, { upTo, before }: Rest) =>
      query<{ chatId: string; newest: number }>(
        `SELECT s.talk chatId, max((SELECT m.uid FROM im_message m WHERE m.talk = s.talk AND m.uid > s.since AND m.uid <= min(coalesce(s.until, ${lastOfAll}), ?)
           AND m.flag IN (1, 3) ORDER BY m.uid DESC LIMIT 1)) newest
         FROM im_stay s WHERE s.person = ? GROUP BY s.talk HAVING newest < ? ORDER BY newest DESC`,
      ).all(upTo, person, before),

    /** A chat as a new device learns of it. */
    chatWithNewest(person: string, chatId: string, count: number): WireConversation {
      const readTime = messageStore.readTime(person, chatId)!
      const messages = messageStore.history(person, chatId, { before: 0, count })
      const unread = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
      for (const { since, until } of stays(person, chatId)) {
        const waiting = query<{ mentioned: number; me: number; n: number }>(
          `SELECT coalesce(content ->> 'mentionedType', 0) mentioned, instr(coalesce(content ->> 'mentionedTargets', ''), ?) > 0 me, count(*) n
           FROM (SELECT content FROM im_message WHERE talk = ? AND uid > ? AND uid <= ? AND flag = 3 AND sender <> ? AND ${seenBy} ORDER BY uid DESC LIMIT ${mostUnread}) GROUP BY 1, 2`,
        ).all(`"${person}"`, chatId, Math.max(since, readTime * 1000 + 999), until ?? lastOfAll, person, person)
        for (const { mentioned, me, n } of waiting)
          unread[mentioned === 2 ? 'unreadMentionAll' : mentioned === 1 && me ? 'unreadMention' : 'unread'] += n
      }
      const reads = query<Place>(
        `SELECT * FROM im_place other WHERE talk = ? AND readTime > 0 AND person <> ? AND ${showsReads}`,
      ).all(chatId, person)
      return {
        conversation: conversationOf(person, chatId),
        readTime,
        messages: messages.reverse().map(message => messageStore.shownTo(person, message)),
        unread,
        reads: reads.map(other => [other.person, other.readTime]),
      }
    },
  }
  return messageStore
}

export type MessageStore = ReturnType<typeof openMessageStore>
