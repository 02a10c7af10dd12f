import { createHash, randomBytes } from 'node:crypto'
import type { UserId } from '~/model/records/ids'
import type { Store } from '../../core/data/database'
import type { Push } from '../../core/notices/pushDelivery'
import { type Login, replaces } from '../../core/notices/replacedLogins'
import { laterOf } from '../../core/time'

export interface ImToken extends Login {
  userId: UserId
  platform: number
  until: number
}

interface Begun {
  since?: number
  inTab?: boolean
}

const day = 86_400_000
const lasts = 7 * day
/** More windows than anybody opens on one device. */
const mostOfDevice = 50
/** An iPhone's browser knows nothing of the app on the home screen; a pad's would end the login at the computer, which counts as a pad. */
const apart = [1, 8, 9]
const isTab = (platform: number, { inTab }: Begun) => Number(!!inTab && apart.includes(platform))
const hash = (token: string) => createHash('sha256').update(token).digest('base64')

type Row = Omit<ImToken, 'kind'>
const select = 'SELECT userId, clientId, platform, until, since, inTab FROM im_token'
const read = (row: Row): ImToken => ({ ...row, kind: row.platform > 2 ? 'pad' : 'phone' })

/** Tokens of the message service: one user on one device. Several of a device stay good side by side. `time` is the clock's own, as for logins. */
export const openTokens = (store: Store, push: Push, time: () => number) => {
  store.steps([
    {
      name: 'im tokens',
      run: `CREATE TABLE im_token (hash TEXT PRIMARY KEY, userId INTEGER NOT NULL, clientId TEXT NOT NULL, platform INTEGER NOT NULL,
              until INTEGER NOT NULL) WITHOUT ROWID;
            CREATE INDEX im_token_user ON im_token(userId, clientId);`,
    },
    { name: 'im tokens by login', run: 'ALTER TABLE im_token ADD COLUMN since INTEGER NOT NULL DEFAULT 0' },
    { name: 'im tokens of tabs', run: 'ALTER TABLE im_token ADD COLUMN inTab INTEGER NOT NULL DEFAULT 0' },
  ])
  /** Of logins that a full disk couldn't take. */
  const unwritten = new Map<string, Row>()
  /** Most browsers share a login with the app on the home screen: wherever that was open, it is the app. */
  const isApp = (userId: UserId, clientId: string, since: number) =>
    !!store
      .query('SELECT 1 FROM im_token WHERE userId = ? AND clientId = ? AND since = ? AND inTab = 0')
      .get(userId, clientId, since)
  const loginsOf = (userId: UserId) => store.query<Row>(`${select} WHERE userId = ?`).all(userId).map(read)
  /** Since then the user has logged in on another device. */
  const isReplaced = (own: ImToken, all: ImToken[]) =>
    all.some(other => other.clientId && other.since > own.since && replaces(other, own))
  return {
    /** Where it can't be written down: good until the office is closed. */
    issueUnwritten(userId: UserId, clientId: string, platform: number, login: Begun): string {
      const token = randomBytes(24).toString('base64url')
      const now = time()
      for (const [key, { until }] of unwritten) if (until < now) unwritten.delete(key)
      const { since = now } = login
      const until = laterOf(time) + day
      unwritten.set(hash(token), { userId, clientId, platform, until, since, inTab: isTab(platform, login) })
      return token
    },
    /** Another one for a device that has logged in before takes no other's place. */
    issue(userId: UserId, clientId: string, platform: number, login: Begun = {}): string {
      const token = randomBytes(24).toString('base64url')
      store.query('DELETE FROM im_token WHERE userId = ? AND until < ?').run(userId, time())
      store
        .query(
          `DELETE FROM im_token WHERE hash IN (SELECT hash FROM im_token WHERE userId = ? AND clientId = ? ORDER BY until DESC LIMIT -1 OFFSET ${mostOfDevice})`,
        )
        .run(userId, clientId)
      // Of a login that has ended, from while the machine's clock was ahead: it would throw out all later ones.
      store
        .query(
          'UPDATE im_token SET since = 0 WHERE userId = ? AND since > (SELECT max(since) + 1000 FROM session WHERE userId = ?)',
        )
        .run(userId, userId)
      const { since = time() } = login
      const inTab = isApp(userId, clientId, since) ? 0 : isTab(platform, login)
      store
        .query('INSERT INTO im_token VALUES (?, ?, ?, ?, ?, ?, ?)')
        .run(hash(token), userId, clientId, platform, laterOf(time) + lasts, since, inTab)
      return token
    },
    find(token: string): ImToken | undefined {
      const found = unwritten.get(hash(token)) ?? store.query<Row>(`${select} WHERE hash = ?`).get(hash(token))
      return found && found.until > time() ? read(found) : undefined
    },
    /** It ends for nobody who is still connected with it: their pictures and uploads need it, too. */
    keep(token: string) {
      const until = laterOf(time) + lasts
      try {
        store.query('UPDATE im_token SET until = ? WHERE hash = ? AND until < ?').run(until, hash(token), until - day)
      } catch {
        // On a full disk people stay connected.
      }
    },
    /** Where its login is open, as the phone says: earlier versions didn't write it down. */
    openIn(token: ImToken, said: Begun): ImToken {
      const { userId, clientId, since, platform } = token
      const inTab = isTab(platform, said)
      if (inTab === token.inTab) return token
      try {
        store
          .query('UPDATE im_token SET inTab = ? WHERE userId = ? AND clientId = ? AND since = ?')
          .run(inTab, userId, clientId, since)
      } catch {
        // On a full disk people still connect.
      }
      return { ...token, inTab }
    },
    isReplaced: (token: ImToken): boolean => isReplaced(token, loginsOf(token.userId)),
    dropEnded: () => void store.query('DELETE FROM im_token WHERE until < ?').run(time()),
    /** Neither logged out nor replaced by another device. */
    isGood(userId: UserId, clientId: string): boolean {
      const all = loginsOf(userId)
      return all.some(own => own.clientId === clientId && !isReplaced(own, all))
    },
    /** Ends those of one device, or all of the user's. */
    end(userId: UserId, clientId?: string) {
      store
        .query(`DELETE FROM im_token WHERE userId = ? AND (? IS NULL OR clientId = ?)`)
        .run(userId, clientId ?? null, clientId ?? null)
      push.forget(userId, clientId)
    },
  }
}

export type Tokens = ReturnType<typeof openTokens>
