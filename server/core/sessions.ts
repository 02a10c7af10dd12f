import { hash as digest, randomBytes } from 'node:crypto'
import type { Store } from './database'

export interface Session {
  userId: number
  /** The organization that the session was opened for by the last refresh. */
  organizationId: number | null
  /** The device's push id. */
  deviceToken: string | null
  clientId: string | null
  until: number
}

const day = 86_400_000
const lasts = 30 * day
/** Requests under way with a token that was just refreshed must still pass. */
const afterRefresh = 5 * 60_000

const hash = (token: string) => digest('sha256', token, 'base64')

export const openSessions = (store: Store) => {
  store.steps([
    {
      name: 'sessions',
      run: `CREATE TABLE session (hash TEXT PRIMARY KEY, userId INTEGER NOT NULL, organizationId INTEGER, deviceToken TEXT,
              clientId TEXT, until INTEGER NOT NULL) WITHOUT ROWID;
            CREATE INDEX session_user ON session(userId);`,
    },
  ])
  const known = new Map<string, Session>()

  const write = (key: string, session: Session) => {
    store
      .query('INSERT OR REPLACE INTO session VALUES (?, ?, ?, ?, ?, ?)')
      .run(key, session.userId, session.organizationId, session.deviceToken, session.clientId, session.until)
    known.delete(key)
  }

  const drop = (key: string) => {
    store.query('DELETE FROM session WHERE hash = ?').run(key)
    known.delete(key)
  }

  return {
    open(session: Omit<Session, 'until'>): string {
      const token = randomBytes(32).toString('base64url')
      write(hash(token), { ...session, until: Date.now() + lasts })
      return token
    },

    find(token: string): Session | undefined {
      const key = hash(token)
      let session = known.get(key)
      if (!session) {
        session = store.query<Session & { hash: string }>('SELECT * FROM session WHERE hash = ?').get(key)
        if (!session) return
        if (known.size > 20_000) known.clear()
        known.set(key, session)
      }
      const now = Date.now()
      if (session.until < now) return drop(key) as undefined
      // A session in daily use doesn't end; one write a day keeps it going.
      if (session.until > now + afterRefresh && session.until < now + lasts - day) write(key, { ...session, until: now + lasts })
      return session
    },

    /** A new token in place of this one, for an organization. */
    renew(token: string, changes: Partial<Session>): string {
      const session = this.find(token)
      if (!session) throw new Error('no session')
      write(hash(token), { ...session, until: Math.min(session.until, Date.now() + afterRefresh) })
      return this.open({ ...session, ...changes })
    },

    end: (token: string) => drop(hash(token)),

    /** All of a user's, such as after leaving the company. */
    endAll(userId: number) {
      store.query('DELETE FROM session WHERE userId = ?').run(userId)
      known.clear()
    },
  }
}

export type Sessions = ReturnType<typeof openSessions>
