import type { GivenId, OrganizationId, RecordId, UserId } from '~/model/records/ids'
import type { NoticeRecord } from '~/model/records/notices'
import { nowText, readMoment, timestampToDateTimeString } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { mostOfPage } from '~/model/rules/listLimits'
import { noticeCategories, settledTitle } from '~/model/rules/noticeTypes'
import type { Store } from '../data/database'
import { openRateLimits } from '../requests/rateLimits'
import type { ResumableWork } from '../jobs/resumableWork'
import { type Asked, kind, nextId, partOf } from '../data/records'

export type Category = keyof typeof noticeCategories
const codes = Object.keys(noticeCategories) as Category[]

/** From the evening until then nobody is woken by what can wait. */
export const morning = '07:00'
const evening = '22:00'
/** Unless it is over by then. */
export const waitsForMorning = ({ canWait, until = Infinity }: Pick<Said, 'canWait' | 'until'>) => {
  const [today, time] = nowText().split(' ')
  const isNight = time < morning || time >= evening
  const next = time < morning ? today : dayAfter(today)
  return !!canWait && isNight && until > readMoment(`${next} ${morning}`).getTime()
}

type Params = Record<string, unknown>
/** What all receivers read. */
export interface Said extends Omit<NoticeRecord, 'id' | 'paramsJSON' | 'typeCode'> {
  typeCode: Category
  params: Params
  /** Its reader has to decide, sign, or be somewhere: this alone makes it ring. The others inform. */
  asks: boolean
  /** In ms: later it is of no use, and who has read it before has nothing more to do. Without it, it waits until it is settled. */
  until?: number
  /** Reaches sleeping phones at once, and shows above any page; a fire also where all is silenced. Told, not kept. */
  alarm?: 'fire' | 'fault'
  /** Says what has become of its reader's own paper, or else is counted like that until it was listed. */
  isAnswer?: boolean
  /** At night it waits for the morning: people leave at midnight, and what they held goes to others. */
  canWait?: boolean
}
/** What has to be said; the rest says nothing unless it is given. */
export type Telling = Pick<Said, 'typeCode' | 'name' | 'asks'> & Partial<Said>
/** The same where whoever sends it knows what it asks. */
export type Saying = Pick<Said, 'typeCode' | 'name'> & Partial<Omit<Said, 'asks'>>
export interface Notice extends Said {
  id: number
  userId: UserId
}

interface Row {
  id: number
  userId: UserId
  category: number
  organizationId: OrganizationId | null
  said: string
  params: string
}

/** So many get a notice at once; thousands get it in portions, so that nobody else waits for that. */
const portion = 100
const hour = 3_600_000
const day = 24 * hour
const forever = 8.64e15
/** Who hasn't seen to it by then looks after it elsewhere, or not at all. */
const counted = 30 * day
interface Delivery {
  text: number
  said: Said
  replaces: boolean
  /** At whose press. */
  by?: UserId
}

/** What a push needs to know. */
export interface Told {
  id: RecordId
  /** On a locked phone the next one about the same takes its place. */
  about: string
}

/** Notices of no organization are for the person, wherever they work. */
type Place = string | number | null | undefined

/**
 * What the office tells people. The text is kept once, with a short row for each receiver: a bulletin goes to
 * thousands, and some millions gather in a few years.
 */
export const openNotices = (
  store: Store,
  {
    changes = () => {},
    told = () => {},
    worksIn = () => true,
    nameOf = () => undefined,
    notifies = () => {},
    asker = () => undefined,
    resumableWork,
  }: {
    changes?: (userIds: Iterable<UserId>) => void
    worksIn?: (userId: UserId, organizationId: OrganizationId) => boolean
    nameOf?: (organizationId: OrganizationId) => string | undefined
    /** Hears how many get one, and may refuse. */
    notifies?: (readers: number) => void
    /** Whose request is being answered. */
    asker?: () => UserId | undefined
    told?: (userIds: Iterable<UserId>, said: Said, about: Told) => void
    resumableWork: ResumableWork
  },
) => {
  const { query, atomic } = store
  const rung = openRateLimits()
  /** `organizationId`: 0 for somebody without one; those of an earlier version have none. */
  const rows = kind<{ userId: UserId; code: Category; organizationId?: number }>(store, 'notice category', ['userId'])
  store.steps([
    {
      name: 'notices',
      run: sql => {
        sql.exec(`CREATE TABLE notice_text (id INTEGER PRIMARY KEY, linkId INTEGER, said TEXT NOT NULL, params TEXT NOT NULL);
                  CREATE INDEX notice_link ON notice_text(linkId) WHERE linkId IS NOT NULL;
                  CREATE TABLE notice (userId INTEGER NOT NULL, id INTEGER NOT NULL, text INTEGER NOT NULL, category INTEGER NOT NULL,
                    organizationId INTEGER, unread INTEGER NOT NULL, PRIMARY KEY (userId, id)) WITHOUT ROWID;
                  CREATE INDEX notice_by_text ON notice(text);`)
        if (!sql.prepare(`SELECT 1 FROM sqlite_master WHERE name = 'notice records'`).get()) return
        const text = sql.prepare('INSERT INTO notice_text VALUES (?, ?, ?, ?)')
        const receiver = sql.prepare('INSERT INTO notice VALUES (?, ?, ?, ?, ?, ?)')
        for (const { id, data } of sql.prepare('SELECT id, data FROM "notice records"').all() as {
          id: number
          data: string
        }[]) {
          const { userId, read, params, ...said } = JSON.parse(data) as Notice & { read: boolean }
          text.run(id, said.linkId, JSON.stringify(said), JSON.stringify(params))
          receiver.run(userId, id, id, codes.indexOf(said.typeCode), said.organizationId, read ? 0 : 1)
        }
        sql.exec('DROP TABLE "notice records"')
      },
    },
    {
      name: 'notices by subject',
      run: `DROP INDEX notice_link; CREATE INDEX notice_subject ON notice_text(linkId, said ->> 'approvalType', said ->> 'operateType')`,
    },
    { name: 'notices to many', run: 'CREATE TABLE notice_due (text INTEGER PRIMARY KEY, delivery TEXT NOT NULL)' },
    {
      name: 'notices of the night',
      run: `CREATE INDEX notice_night ON notice_text(said ->> 'createTime') WHERE said ->> 'canWait'`,
    },
    // Until when something waits for its reader.
    { name: 'notices that wait', run: 'ALTER TABLE notice ADD COLUMN waits INTEGER NOT NULL DEFAULT 0' },
    // A leader gets hundreds a day, and they stay for years.
    {
      name: 'notices by category',
      run: `CREATE INDEX notice_category ON notice(userId, category, organizationId);
            CREATE INDEX notice_unread ON notice(userId, category, organizationId) WHERE unread;
            CREATE INDEX notice_waiting ON notice(userId, organizationId, waits) WHERE waits`,
    },
    // What was filed before an office knew that.
    {
      name: 'approvals that wait',
      run: `UPDATE notice SET waits = ${forever} WHERE (userId, id) IN (
              SELECT n.userId, max(n.id) FROM list CROSS JOIN link ON link.list = number
                CROSS JOIN notice_text t ON t.linkId = link.id CROSS JOIN notice n ON n.text = t.id AND n.userId = link.value
              WHERE name LIKE '%.turn[]' GROUP BY n.userId, link.id)`,
    },
    // Until when a red number counts it. Answers to papers of before aren't known as such.
    {
      name: 'notices that count',
      run: `ALTER TABLE notice ADD COLUMN counts INTEGER NOT NULL DEFAULT 0;
            DROP INDEX notice_waiting;
            UPDATE notice AS n SET counts = told FROM
              (SELECT id text, (unixepoch(said ->> 'createTime', 'utc') + ${30 * 86_400}) * 1000 told FROM notice_text
                WHERE said ->> 'createTime' > '${timestampToDateTimeString(Date.now() - 30 * 86_400_000)}') t
              WHERE n.text = t.text AND (waits = ${forever} OR unread AND (waits OR category = ${codes.indexOf('BULLETIN')}));
            UPDATE notice SET counts = min(counts, waits) WHERE counts AND waits;
            CREATE INDEX notice_counted ON notice(userId, organizationId, counts) WHERE unread AND counts`,
    },
    // Of thousands who were told of something few have to do anything.
    { name: 'notices that wait, by what they say', run: 'CREATE INDEX notice_waits ON notice(text) WHERE waits' },
    // What has been read counts only where it still waits.
    {
      name: 'notices that count until they are done',
      run: `DROP INDEX notice_counted;
            UPDATE notice SET counts = 0 WHERE counts AND NOT unread AND waits <> ${forever};
            CREATE INDEX notice_counted ON notice(userId, organizationId, counts) WHERE counts`,
    },
  ])
  /** What was asked for somebody, good until their notices change. */
  const answers = new Map<number, Map<string, unknown>>()
  const remembered = <T>(userId: UserId, question: string, ask: () => T): T => {
    const own = answers.get(userId) ?? new Map<string, unknown>()
    if (own.has(question)) return own.get(question) as T
    const found = ask()
    // What a transaction reads may yet be undone.
    if (store.sql.inTransaction) return found
    if (answers.size > 5000) answers.clear()
    if (own.size > 50) own.clear()
    answers.set(userId, own.set(question, found))
    return found
  }
  const changed = (userIds: Iterable<UserId>) => {
    for (const userId of userIds) answers.delete(userId)
    changes(userIds)
  }

  const states: ((notice: Notice) => Params | undefined)[] = []
  const waiting: ((notice: Notice) => boolean)[] = []

  const columns =
    'n.id, n.userId, n.category, n.organizationId, t.said, t.params FROM notice n JOIN notice_text t ON t.id = n.text'
  /** Who reads it elsewhere couldn't tell which company it is about. */
  const saidIn = <T extends Said>(said: T, organizationId: Said['organizationId']): T => {
    const company = organizationId || !said.organizationId ? undefined : nameOf(Number(said.organizationId))
    return { ...said, organizationId, ...(company ? { name: `${company}：${said.name}` } : {}) }
  }
  const whole = ({ id, userId, organizationId, said, params }: Row): Notice => ({
    ...saidIn(JSON.parse(said) as Said, organizationId),
    id,
    userId,
    params: JSON.parse(params) as Params,
  })
  /** Most pages are read far more often than they change: a notice is put together once, and again when it says more. */
  const cards = new Map<number, { text: number; notice: Notice; record: NoticeRecord }>()
  const card = (userId: UserId, id: RecordId, text: number) => {
    const known = cards.get(id)
    if (known?.text === text) return known
    const row = query<Row>(`SELECT ${columns} WHERE n.userId = ? AND n.id = ?`).get(userId, id)!
    const notice = whole(row)
    const { userId: _, params: __, asks: ___, canWait: ____, ...fields } = notice
    const made = { text, notice, record: Object.freeze({ ...fields, paramsJSON: row.params }) }
    if (cards.size >= 5000) cards.clear()
    cards.set(id, made)
    return made
  }
  // Without a subject it says the same for ever.
  const newsOf = (notice: Notice): Params[] =>
    notice.linkId === null ? [] : states.flatMap<Params>(state => state(notice) ?? [])
  const now = ({ notice, record }: ReturnType<typeof card>): NoticeRecord => {
    const news = newsOf(notice)
    return news.length ? { ...record, paramsJSON: JSON.stringify(Object.assign({}, notice.params, ...news)) } : record
  }

  /** Conditions and values for what somebody reads in a place. */
  const mine = (userId: UserId, organizationId: Place, code?: Category) => {
    const inPlace = organizationId ? ' AND (n.organizationId = ? OR n.organizationId IS NULL)' : ''
    return {
      text: `n.userId = ?${inPlace}${code ? ' AND n.category = ?' : ''}`,
      values: [userId, ...(organizationId ? [Number(organizationId)] : []), ...(code ? [codes.indexOf(code)] : [])],
    }
  }
  // Left to itself, the database would go through all that somebody holds.
  const unreadOnes = 'notice AS n INDEXED BY notice_unread'
  /** Those of the place and those of none come by the index, the newest first, and are merged on the way. */
  const newest = (userId: UserId, organizationId: Place, code: Category, { size, from } = { size: 1, from: 0 }) => {
    const own = 'SELECT id, text FROM notice INDEXED BY notice_category WHERE userId = ? AND category = ?'
    const inPlace = organizationId ? `${own} AND organizationId = ? UNION ALL ${own} AND organizationId IS NULL` : own
    const asked = [userId, codes.indexOf(code)]
    return query<{ id: number; text: number }>(`${inPlace} ORDER BY id DESC LIMIT ? OFFSET ?`).all(
      ...asked,
      ...(organizationId ? [Number(organizationId), ...asked] : []),
      size,
      from,
    )
  }
  const listed = (userId: UserId, organizationId: Place, code: Category, asked: Asked) => {
    const { size, from } = partOf(asked, mostOfPage)
    return remembered(userId, `page ${code} ${organizationId} ${size} ${from}`, () => {
      const { text, values } = mine(userId, organizationId, code)
      return {
        found: newest(userId, organizationId, code, { size, from }),
        total: query<{ n: number }>(`SELECT count(*) n FROM notice n INDEXED BY notice_category WHERE ${text}`).get(
          ...values,
        )!.n,
        isRead: false,
      }
    })
  }
  const dropUnheld = (texts: number[]) => {
    const due = new Set(deliver.due().map(Number))
    for (const text of new Set(texts))
      if (!due.has(text))
        query('DELETE FROM notice_text WHERE id = ? AND NOT EXISTS (SELECT 1 FROM notice WHERE text = ?)').run(
          text,
          text,
        )
  }
  const write = (said: Said) => {
    const { params, until: _, alarm: __, isAnswer: ___, ...fields } = said
    const text = nextId(store)
    query('INSERT INTO notice_text VALUES (?, ?, ?, ?)').run(
      text,
      said.linkId,
      JSON.stringify(fields),
      JSON.stringify(params),
    )
    return text
  }
  const remove = (condition: string, values: unknown[]) =>
    atomic(() => {
      const gone = query<{ text: number; userId: UserId }>(
        `DELETE FROM notice AS n WHERE ${condition} RETURNING text, userId`,
      ).all(...values)
      dropUnheld(gone.map(({ text }) => text))
      changed(new Set(gone.map(({ userId }) => userId)))
    })

  /** Found by what they tell of and by whose they are: some subjects have thousands of readers, and some readers hold thousands. */
  const idsOfSubject = (same: string, { ifWaiting = false } = {}) =>
    `SELECT userId, id FROM notice INDEXED BY ${ifWaiting ? 'notice_waits' : 'notice_by_text'}
      WHERE text IN (SELECT id FROM notice_text WHERE ${same}) AND userId IN (SELECT value FROM json_each(?))
        ${ifWaiting ? 'AND waits' : ''}`
  const ofSubject = (...which: Parameters<typeof idsOfSubject>) => `(n.userId, n.id) IN (${idsOfSubject(...which)})`

  const deliver = resumableWork(
    'a notice to many',
    portion,
    (userIds: UserId[], { text, said, replaces, by }: Delivery) => {
      const all = JSON.stringify(userIds)
      const category = codes.indexOf(said.typeCode)
      if (replaces) {
        const same = `linkId IS ? AND id <> ? AND said ->> 'approvalType' IS ? AND said ->> 'operateType' IS ? AND said ->> 'ifUrging' = ?`
        // Without a subject each company speaks for itself.
        const place = said.linkId === null ? ` AND said ->> 'organizationId' IS ?` : ''
        remove(`${ofSubject(same + place)} AND category = ?`, [
          said.linkId,
          text,
          said.approvalType,
          said.operateType,
          said.ifUrging,
          ...(place ? [said.organizationId] : []),
          all,
          category,
        ])
      }
      const kind = [said.approvalType, said.operateType, said.organizationId]
      const about = String(said.linkId ?? (replaces ? kind.join('-') : text))
      // Who works elsewhere reads it wherever they are.
      const isHere = (userId: UserId) => !said.organizationId || worksIn(userId, Number(said.organizationId))
      const [here, others] = [userIds.filter(isHere), userIds.filter(userId => !isHere(userId))]
      for (const [some, organizationId] of [[here, said.organizationId] as const, [others, null] as const]) {
        if (!some.length) continue
        const waits = said.asks ? (said.until ?? forever) : 0
        const isNews = said.isAnswer || said.typeCode === 'BULLETIN'
        const isCounted = said.asks || isNews
        const counts = isCounted ? Math.min(waits || forever, readMoment(said.createTime).getTime() + counted) : 0
        // Whoever has written a bulletin, or answered themselves, has read it.
        query(
          `INSERT INTO notice SELECT value, ? - key, ?, ?, ?, isNew, ?, isNew * ?
            FROM (SELECT key, value, value IS NOT ? isNew FROM json_each(?))`,
        ).run(
          nextId(store, some.length),
          text,
          category,
          organizationId,
          waits,
          counts,
          (isNews && by) || null,
          JSON.stringify(some),
        )
        told(some, saidIn(said, organizationId), { id: text, about })
      }
      changed(userIds)
    },
  )
  store.steps([
    {
      name: 'notices to many with all work in portions',
      run: `INSERT INTO portion SELECT 'a notice to many', text, json_object('about', json_remove(delivery, '$.userIds'), 'items', json(delivery -> 'userIds')) FROM notice_due;
            DROP TABLE notice_due`,
    },
  ])
  /** Each by whose it is and its id: what they are told of the same meanwhile stays. */
  const callOff = resumableWork('notices that are withdrawn', portion, (some: [userId: UserId, id: number][]) =>
    remove('(n.userId, n.id) IN (SELECT value ->> 0, value ->> 1 FROM json_each(?))', [JSON.stringify(some)]),
  )
  const textsOf = (linkId: number) =>
    query<number>('SELECT id FROM notice_text WHERE linkId = ?').pluck().all(linkId) as number[]
  /** Also whom it is still on its way to. */
  const holders = (linkId: number) => [
    ...new Set([
      ...query<number>('SELECT DISTINCT n.userId FROM notice_text t JOIN notice n ON n.text = t.id WHERE t.linkId = ?')
        .pluck()
        .all(linkId),
      ...deliver.waiting(textsOf(linkId)),
    ]),
  ]

  return {
    /** What a notice says of its subject is as old as the notice; features tell here how things stand now. */
    withState: (state: (typeof states)[number]) => void states.push(state),

    /** Nothing but the notice leads to what its reader is asked: it can't be deleted before they have answered. */
    staysWhile: (waits: (typeof waiting)[number]) => void waiting.push(waits),
    stays: (notice: Notice) => waiting.some(waits => waits(notice)),

    /** Tells each receiver once. A reminder `replaces` the last one of the same kind and link that they hold. */
    send(userIds: Iterable<UserId>, about: Telling, replaces = false) {
      const said: Said = {
        linkId: null,
        approvalType: null,
        targetType: null,
        operateType: null,
        ifInvite: 0,
        ifUrging: 0,
        projectId: 1,
        organizationId: null,
        createTime: nowText(),
        params: {},
        ...about,
      }
      // Without a subject nothing settles it.
      if (said.linkId === null) said.until ??= Date.now() + day
      const receivers = [...new Set(userIds)]
      if (!receivers.length) return
      notifies(receivers.length)
      atomic(() => {
        const text = write(said)
        deliver(text, receivers, { text, said, replaces, by: asker() })
      })
    },

    /** At somebody's press: nobody is rung of the same again within an hour, unless they hold nothing of it any more. */
    remind(userIds: Iterable<UserId>, about: Telling) {
      const keyOf = (userId: UserId) => `${userId} ${about.linkId} ${about.typeCode} ${about.name}`
      const hold = new Set(about.linkId ? holders(Number(about.linkId)) : userIds)
      const others = [...new Set(userIds)].filter(userId => !hold.has(userId) || !rung.isReached(keyOf(userId), 1))
      if (others.length) rung.count(hour, ...others.map(keyOf))
      this.send(others, about, true)
    },

    /** One that this user received. */
    get(userId: UserId, id: GivenId): Notice | undefined {
      const row = query<Row>(`SELECT ${columns} WHERE n.userId = ? AND n.id = ?`).get(userId, Number(id))
      return row && whole(row)
    },

    /** Its name in a line that shows nothing else: what is decided waits for nobody. */
    title(notice: Notice) {
      const isDecided = newsOf(notice).some(({ state, status }) => state || status)
      return isDecided ? settledTitle(notice.name) : notice.name
    },

    /** Says more to this receiver alone. */
    amend(notice: Notice, params: Params) {
      const { id, userId, ...said } = notice
      atomic(() => {
        const { text } = query<{ text: number }>('SELECT text FROM notice WHERE userId = ? AND id = ?').get(userId, id)!
        query('UPDATE notice SET text = ? WHERE userId = ? AND id = ?').run(
          write({ ...said, params: { ...said.params, ...params } }),
          userId,
          id,
        )
        dropUnheld([text])
        changed([userId])
      })
    },

    /** What it asked of these is done, or somebody else's matter: it counts as read. */
    settle(linkId: RecordId, userIds: UserId[] = holders(linkId)) {
      const waiting = ofSubject('linkId = ?', { ifWaiting: true })
      query(`UPDATE notice AS n SET unread = 0, waits = 0, counts = 0 WHERE ${waiting}`).run(
        linkId,
        JSON.stringify(userIds),
      )
      changed(userIds)
    },

    /** They have read the same on its own page; what it asks for still waits. */
    readElsewhere(userId: UserId, linkId: RecordId) {
      const own = `${ofSubject('linkId = ?')} AND unread AND NOT waits`
      const values = [linkId, JSON.stringify([userId])]
      if (!query(`SELECT 1 FROM notice n WHERE ${own} LIMIT 1`).get(...values)) return
      atomic(() => {
        query(`UPDATE notice AS n SET unread = 0, counts = 0 WHERE ${own}`).run(...values)
        changed([userId])
      })
    },

    /**
     * What red numbers say of each company, and under null of none: what waits for a decision or signature until it is
     * done; while it is unread, what asks for something else, answers a paper of theirs, or is a bulletin. Of one paper
     * a reminder says the same again.
     */
    counted: (userId: UserId) =>
      remembered(userId, 'counted', () => {
        const found = query<{ organizationId: OrganizationId | null; n: number }>(
          `SELECT organizationId, count(DISTINCT ifnull(t.linkId, -t.id)) n FROM notice n JOIN notice_text t ON t.id = n.text
            WHERE userId = ? AND counts AND counts > ? GROUP BY organizationId`,
        ).all(userId, Date.now())
        return new Map(found.map(({ organizationId, n }) => [organizationId, n]))
      }),

    /** Still to be read, or done: what was waiting on its way may be neither. */
    isOpen: (userId: UserId, text: RecordId) =>
      !!query('SELECT 1 FROM notice WHERE text = ? AND userId = ? AND unread').get(text, userId),

    /** In the morning: what has come at night and could wait. */
    tellOfNight(day: string) {
      const found = query<Pick<Row, 'id' | 'said' | 'params'>>(
        `SELECT id, said, params FROM notice_text WHERE said ->> 'canWait' AND said ->> 'createTime' BETWEEN ? AND ?`,
      ).all(`${dayAfter(day, -1)} ${evening}`, `${day} ${morning}`)
      for (const { id, said, params } of found) {
        const fields = { ...(JSON.parse(said) as Said), params: JSON.parse(params) as Params }
        // What is over by now wakes nobody.
        const readers = query<Pick<Row, 'userId' | 'organizationId'>>(
          'SELECT userId, organizationId FROM notice WHERE text = ? AND unread AND (NOT waits OR waits > ?)',
        ).all(id, Date.now())
        for (const { userId, organizationId } of readers)
          told([userId], saidIn(fields, organizationId), { id, about: String(fields.linkId ?? id) })
      }
    },

    /** Something has changed that cards show of their subject: all who hold one read again, and whoever else looks at it. */
    touch: (linkId: number, ...others: number[]) => changed(new Set([...holders(linkId), ...others])),

    /** Who has a notice of it. */
    holders,

    /** Of what somebody has a notice, or gets one in a moment. */
    heldBy(userId: UserId) {
      const coming = deliver.due().filter(text => deliver.waiting([text]).includes(userId))
      return new Set(
        query<number>(
          `SELECT linkId FROM notice_text WHERE id IN (SELECT text FROM notice WHERE userId = ? UNION SELECT value FROM json_each(?))`,
        )
          .pluck()
          .all(userId, JSON.stringify(coming)),
      )
    },

    /** With a place in a company its notices go. */
    leave(userId: UserId, organizationIds: OrganizationId[]) {
      if (!organizationIds.length) return
      const placeOf = query<number>(`SELECT said ->> 'organizationId' FROM notice_text WHERE id = ?`).pluck()
      const theirs = deliver.due().filter(text => organizationIds.includes(placeOf.get(text) as number))
      deliver.cancel(theirs, new Set([userId]))
      const gone = query<number>(
        'SELECT id FROM notice WHERE userId = ? AND organizationId IN (SELECT value FROM json_each(?)) ORDER BY id DESC',
      )
        .pluck()
        .all(userId, JSON.stringify(organizationIds))
      callOff(
        nextId(store),
        gone.map(id => [userId, id]),
        {},
      )
    },

    /** What they tell of is gone, and they with it; or it concerns these no more. */
    withdraw(linkId: RecordId, userIds: UserId[] = holders(linkId)) {
      atomic(() => {
        deliver.cancel(textsOf(linkId), new Set(userIds))
        const theirs = query<{ userId: UserId; id: number }>(idsOfSubject('linkId = ?')).all(
          linkId,
          JSON.stringify(userIds),
        )
        callOff(
          nextId(store),
          theirs.map(({ userId, id }) => [userId, id]),
          {},
        )
      })
    },

    /** Of each category how many are unread, or tell of a paper that still waits for an answer. */
    open: (userId: UserId, organizationId: Place) =>
      remembered(userId, `open ${organizationId}`, () => {
        const { text, values } = mine(userId, organizationId)
        const found = query<{ category: number; n: number }>(
          `SELECT category, sum(max(unread, 1)) n FROM (
             SELECT category, sum(unread) unread FROM (
               SELECT category, text, unread FROM ${unreadOnes} WHERE ${text} AND unread UNION ALL
               SELECT category, text, 0 FROM notice AS n INDEXED BY notice_counted WHERE ${text} AND counts AND counts > ? AND NOT unread
             ) JOIN notice_text t ON t.id = text GROUP BY category, ifnull(linkId, -t.id)
           ) GROUP BY category`,
        ).all(...values, ...values, Date.now())
        return new Map(found.map(({ category, n }) => [codes[category], n]))
      }),

    /** Each category that holds something: its newest, and how many are open. */
    categories(userId: UserId, organizationId: Place) {
      const open = this.open(userId, organizationId)
      return codes.flatMap(code =>
        newest(userId, organizationId, code).map(({ id }) => ({
          code,
          latest: this.get(userId, id)!,
          count: open.get(code) ?? 0,
        })),
      )
    },

    page(userId: UserId, organizationId: Place, code: Category, asked: Asked) {
      const { found, total } = listed(userId, organizationId, code, asked)
      return { records: found.map(it => now(card(userId, it.id, it.text))), total }
    },
    /** What informs has been read with the first look at its category; what asks once it was listed itself. */
    markRead(userId: UserId, organizationId: Place, code: Category, asked: Asked) {
      const page = listed(userId, organizationId, code, asked)
      if (page.isRead) return
      const { text, values } = mine(userId, organizationId, code)
      const seen = `${text} AND unread AND (waits < ? OR n.id IN (SELECT value FROM json_each(?)))`
      const all = [...values, Date.now(), JSON.stringify(page.found.map(({ id }) => id))]
      if (query(`SELECT 1 FROM ${unreadOnes} WHERE ${seen} LIMIT 1`).get(...all))
        atomic(() => {
          const after = `waits = iif(waits = ${forever}, waits, 0), counts = iif(waits = ${forever}, counts, 0)`
          query(`UPDATE ${unreadOnes} SET unread = 0, ${after} WHERE ${seen}`).run(...all)
          changed([userId])
        })
      page.isRead = true
    },

    unread(userId: UserId, organizationId: Place) {
      const { text, values } = mine(userId, organizationId)
      const question = `SELECT count(*) n, max(id) id FROM ${unreadOnes} WHERE ${text} AND unread`
      return remembered(userId, `unread ${organizationId}`, () =>
        query<{ n: number; id: number | null }>(question).get(...values)!,
      )
    },

    remove: (userId: UserId, id: GivenId) => remove('n.userId = ? AND n.id = ?', [userId, Number(id)]),
    removeAll(userId: UserId, organizationId: Place, code: Category) {
      const { text, values } = mine(userId, organizationId, code)
      const open = query<Row>(`SELECT ${columns} WHERE ${text} AND n.waits = ${forever}`).all(...values)
      const kept = open.map(whole).filter(notice => this.stays(notice))
      remove(`${text} AND n.id NOT IN (SELECT value FROM json_each(?))`, [
        ...values,
        JSON.stringify(kept.map(({ id }) => id)),
      ])
    },

    /** The id under which a category's notices are deleted together: those of the place where they were listed. */
    rowOf(userId: UserId, organizationId: Place, code: Category) {
      const row = { userId, code, organizationId: Number(organizationId) || 0 }
      return rows.first(row) ?? atomic(() => rows.add(row))
    },
    row: (id: GivenId) => rows.get(id),
  }
}

export type Notices = ReturnType<typeof openNotices>
