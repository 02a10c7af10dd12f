import { createHmac, hash as digest, randomBytes } from 'node:crypto'
import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Store } from '../data/database'
import { codes, refuse } from '../refusal'
import { laterOf } from '../time'

export interface Session {
  userId: UserId
  /** The organization that the session was opened for by the last refresh. */
  organizationId: OrganizationId | null
  /** The device's push id. */
  deviceToken: string | null
  clientId: string | null
  until: number
  /** The same for all tokens that came out of one login. */
  login: string | null
  /** When that was; later than all logins before, even where the clock was put back. */
  since: number
}

type Opened = Omit<Session, 'until' | 'login' | 'since'>

const day = 86_400_000
const lasts = 30 * day
/** Requests under way with a token that was just refreshed must still pass. */
const afterRefresh = 5 * 60_000

const hashes = new Map<string, string>()
/** Each request asks several times for the same. */
const hash = (token: string) => {
  const known = hashes.get(token)
  if (known) return known
  const made = digest('sha256', token, 'base64')
  if (hashes.size > 20_000) hashes.clear()
  hashes.set(token, made)
  return made
}

/** `time` is the clock's own: a wrong hour of the machine must not log everybody out. */
export const openSessions = (store: Store, secret: string, time: () => number) => {
  store.steps([
    {
      name: 'sessions',
      run: `CREATE TABLE session (hash TEXT PRIMARY KEY, userId INTEGER NOT NULL, organizationId INTEGER, deviceToken TEXT,
              clientId TEXT, until INTEGER NOT NULL) WITHOUT ROWID;
            CREATE INDEX session_user ON session(userId);`,
    },
    {
      name: 'sessions by login',
      run: 'ALTER TABLE session ADD COLUMN login TEXT; CREATE INDEX session_login ON session(login)',
    },
    { name: 'times of logins', run: 'ALTER TABLE session ADD COLUMN since INTEGER NOT NULL DEFAULT 0' },
  ])
  const known = new Map<string, Session>()
  /** Who logs in last stays, whatever the clock said to those before: an office that has just opened may know the hour only roughly. */
  const nextLogin = (userId: UserId) => {
    const last = store.query<number | null>('SELECT max(since) FROM session WHERE userId = ?').pluck().get(userId)
    // Earlier versions noted the login for messages a moment after that for the office.
    return Math.max(time(), (last ?? 0) + 1000)
  }

  const write = (key: string, session: Session) => {
    store
      .query('INSERT OR REPLACE INTO session VALUES (?, ?, ?, ?, ?, ?, ?, ?)')
      .run(
        key,
        session.userId,
        session.organizationId,
        session.deviceToken,
        session.clientId,
        session.until,
        session.login,
        session.since,
      )
    known.delete(key)
  }

  /** Of logins that a full disk couldn't take. */
  const unwritten = new Map<string, Session>()

  const open = (token: string, session: Opened & Partial<Session>) => {
    const key = hash(token)
    write(key, {
      ...session,
      login: session.login ?? key,
      since: session.since ?? nextLogin(session.userId),
      until: laterOf(time) + lasts,
    })
    return token
  }
  const isReplaced = ({ until }: Session, now = time()) => until <= now + afterRefresh

  const it = {
    open: (session: Opened): string => open(randomBytes(32).toString('base64url'), session),

    /** Where it can't be written down: written as soon as there is room. */
    openUnwritten(session: Opened): string {
      const token = randomBytes(32).toString('base64url')
      const now = time()
      for (const [key, { until }] of unwritten) if (until < now) unwritten.delete(key)
      unwritten.set(hash(token), {
        ...session,
        login: hash(token),
        since: nextLogin(session.userId),
        until: laterOf(time) + 3_600_000,
      })
      return token
    },

    find(token: string): Session | undefined {
      const key = hash(token)
      let session =
        known.get(key) ?? unwritten.get(key) ?? store.query<Session>('SELECT * FROM session WHERE hash = ?').get(key)
      const now = time()
      if (!session || session.until < now) return
      // What a transaction reads may yet be undone.
      if (store.sql.inTransaction) return session
      // A session in daily use doesn't end; one write a day keeps it going.
      const latest = Math.max(now, Date.now())
      if (!isReplaced(session, now) && session.until < latest + lasts - day) {
        session = { ...session, until: latest + lasts }
        try {
          write(key, session)
          unwritten.delete(key)
        } catch {
          // On a full disk people can still read.
        }
      }
      if (known.size > 20_000) known.clear()
      known.set(key, session)
      return session
    },

    /** A new token in place of this one, which lives on for a moment but buys no other. */
    renew(token: string, changes: Partial<Session>): string {
      const session = it.find(token) ?? refuse('登录过期，请重新登录', codes.ended)
      // Asked for the same again, since the first answer was lost on its way, the answer is the same.
      const next = createHmac('sha256', secret)
        .update(JSON.stringify([token, changes]))
        .digest('base64url')
      if (isReplaced(session)) return it.find(next) ? next : refuse('登录过期，请重新登录', codes.ended)
      const login = session.login ?? hash(token)
      write(hash(token), { ...session, login, until: time() + afterRefresh })
      return open(next, { ...session, ...changes, login })
    },

    /** The device that a login is for, where it didn't say so. */
    bind(token: string, clientId: string) {
      const session = it.find(token)
      if (session) write(hash(token), { ...session, clientId })
    },

    /** With all that came out of the same login. */
    end(token: string) {
      const session = it.find(token)
      store.query('DELETE FROM session WHERE hash = ? OR login = ?').run(hash(token), session?.login ?? null)
      known.clear()
    },

    /** All of a user's, such as after leaving the company. */
    endAll(userId: UserId) {
      store.query('DELETE FROM session WHERE userId = ?').run(userId)
      known.clear()
    },

    dropEnded: () => void store.query('DELETE FROM session WHERE until < ?').run(time()),
  }
  return it
}
