import { createHash } from 'node:crypto'
import { type Agent, request } from 'node:https'
import { generateRequestDetails, generateVAPIDKeys, getVapidHeaders, type RequestDetails } from 'web-push'
import { z } from 'zod'
import type { UserId } from '~/model/records/ids'
import { readJson } from '~/model/records/json'
import type { Store } from '../data/database'
import { type Notice, openPushLine, type Waiting } from './pushLine'
import { type Login, replaces } from './replacedLogins'

export interface PushSettings {
  /** Pair of keys under which the push services know this office. */
  keys: { publicKey: string; privateKey: string }
  /** Whom a push service may write to. */
  contact: string
  /** Further services besides those of the known browsers. */
  hosts: string[]
  agent?: Agent
}

interface Owner extends Login {
  userId: UserId
}
interface Phone extends Pick<Owner, 'clientId' | 'userId'> {
  subscription: string
  to: z.infer<typeof subscription>
}

/** A subscription names an address to which the office then writes: only those of push services. */
const services = ['fcm.googleapis.com', 'updates.push.services.mozilla.com', 'web.push.apple.com', 'notify.windows.com']
const subscription = z.object({
  endpoint: z.url({ protocol: /^https$/ }).max(1000),
  keys: z.object({ p256dh: z.string().max(200), auth: z.string().max(100) }),
})

const day = 86_400_000
const longestText = 300
const longestTry = 10_000
const mostServices = 100

/** Notices to phones on which the app is closed, through the push services of their browsers. */
export const openPush = (
  store: Store,
  settings: PushSettings = { keys: generateVAPIDKeys(), contact: 'mailto:office@example.com', hosts: [] },
) => {
  store.steps([
    {
      name: 'push',
      run: `CREATE TABLE push (clientId TEXT PRIMARY KEY, userId INTEGER NOT NULL, kind TEXT NOT NULL, subscription TEXT NOT NULL) WITHOUT ROWID;
            CREATE INDEX push_user ON push(userId);`,
    },
    {
      name: 'push to tabs',
      run: `ALTER TABLE push ADD COLUMN inTab INTEGER NOT NULL DEFAULT 0;
            ALTER TABLE push ADD COLUMN since INTEGER NOT NULL DEFAULT 0;`,
    },
  ])
  const { query } = store
  const { publicKey, privateKey } = settings.keys
  /** Asked with every message, for everybody who is away. */
  let reached: Set<number> | undefined
  const change = (text: string, ...values: unknown[]) => {
    if (query(text).run(...values).changes) reached = undefined
  }
  /** On one device, or on all. */
  const forget = (userId: UserId, clientId: string | null = null) =>
    change('DELETE FROM push WHERE userId = ? AND (? IS NULL OR clientId = ?)', userId, clientId, clientId)
  const isService = (host: string) =>
    [...services, ...settings.hosts].some(known => host === known || host.endsWith(`.${known}`))

  const read = (text: string) => {
    try {
      const { data } = subscription.safeParse(readJson(text, 5000))
      return data && isService(new URL(data.endpoint).hostname) ? data : undefined
    } catch {
      return undefined
    }
  }

  /** The service's answer. */
  const post = ({ endpoint, method, headers, body }: RequestDetails) =>
    new Promise<number>((resolve, reject) => {
      const { agent } = settings
      request(endpoint, { method, headers, agent, signal: AbortSignal.timeout(longestTry) }, reply => {
        reply.resume()
        resolve(reply.statusCode!)
      })
        .on('error', reject)
        .end(body)
    })

  const send = async (
    { clientId, userId, subscription, to }: Phone,
    { notice: { title, text, tag, opens, quiet, until, isUrgent, isRead }, since }: Waiting,
    sign: () => string,
  ) => {
    const isThere = query('SELECT 1 FROM push WHERE clientId = ? AND userId = ? AND subscription = ?')
    const TTL = Math.ceil((Math.min(until ?? Infinity, since + day) - Date.now()) / 1000)
    if (TTL <= 0 || isRead?.() || !isThere.get(clientId, userId, subscription)) return
    const forget = () => change('DELETE FROM push WHERE clientId = ? AND subscription = ?', clientId, subscription)
    const Authorization = sign()
    let details: RequestDetails
    try {
      details = generateRequestDetails(
        to,
        JSON.stringify({ title, text: text.slice(0, longestText), tag, opens, quiet }),
        {
          headers: { Authorization },
          TTL,
          urgency: until || isUrgent ? 'high' : 'normal',
          topic: createHash('sha256').update(tag).digest('base64url').slice(0, 32),
        },
      )
    } catch {
      // Nothing can be sealed with such keys.
      return void forget()
    }
    try {
      const status = await post(details)
      // The browser has taken the subscription back.
      if (status === 404 || status === 410) forget()
      else if (status > 299) console.error(`a push service answered ${status}: a notice didn't arrive`)
      return true
    } catch {
      return false
    }
  }

  /** Good for half a day and for everybody: signing costs more than all the rest. */
  const openSignature = (origin: string) => {
    let [header, until] = ['', 0]
    return () => {
      if (until > Date.now()) return header
      until = Date.now() + day / 2
      return (header = getVapidHeaders(origin, settings.contact, publicKey, privateKey, 'aes128gcm').Authorization)
    }
  }
  const lines = new Map<string, ReturnType<typeof openPushLine<Phone>>>()
  const lineOf = (endpoint: string) => {
    const { origin } = new URL(endpoint)
    const known = lines.get(origin)
    if (known) return known
    // Phones may name new ones again and again.
    if (lines.size >= mostServices) for (const [other, line] of lines) if (line.isIdle()) lines.delete(other)
    const sign = openSignature(origin)
    const line = openPushLine<Phone>(origin, (phone, waiting) => send(phone, waiting, sign))
    lines.set(origin, line)
    return line
  }

  return {
    /** With none a device raises the notices itself, as long as it is connected: its service may be out of reach from here. */
    keyFor(clientId: string) {
      const text = query<{ subscription: string }>('SELECT subscription FROM push WHERE clientId = ?').get(clientId)
      const to = text && read(text.subscription)
      return to && lines.get(new URL(to.endpoint).origin)?.isSilent() ? '' : publicKey
    },
    put({ clientId, userId, kind, inTab }: Omit<Owner, 'since'>, text: string) {
      const row = [clientId, userId, kind, text, inTab, Date.now()]
      if (read(text)) change('INSERT OR REPLACE INTO push VALUES (?, ?, ?, ?, ?, ?)', ...row)
    },
    /** A login ends that of anybody else on this device, and those of the user that it replaces. */
    came(login: Owner) {
      const { clientId, userId } = login
      change('DELETE FROM push WHERE clientId = ? AND userId <> ?', clientId, userId)
      for (const other of query<Login>('SELECT clientId, kind, inTab, since FROM push WHERE userId = ?').all(userId))
        if (replaces(login, other)) forget(userId, other.clientId)
    },
    reaches: (userId: UserId) =>
      (reached ??= new Set(
        query<{ userId: UserId }>('SELECT userId FROM push')
          .all()
          .map(it => it.userId),
      )).has(userId),
    forget,
    /** Tells the devices that are wanted, and answers which. Of an app and a tab, which may be on one phone, the one that was open last. */
    tell(userId: UserId, notice: Notice, isWanted: (clientId: string) => boolean = () => true): string[] {
      const phones = query<{ clientId: string; subscription: string }>(
        `SELECT clientId, subscription FROM push own WHERE userId = ? AND NOT EXISTS
           (SELECT 1 FROM push other WHERE other.userId = own.userId AND other.kind = own.kind AND other.since > own.since)`,
      ).all(userId)
      return phones.flatMap(({ clientId, subscription }) => {
        const to = isWanted(clientId) && read(subscription)
        if (!to) return []
        lineOf(to.endpoint).add(`${userId} ${subscription}`, { clientId, userId, subscription, to }, notice)
        return [clientId]
      })
    },
  }
}

export type Push = ReturnType<typeof openPush>
