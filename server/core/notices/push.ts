import { createHash } from 'node:crypto'
import type { Agent } from 'node:https'
import { generateVAPIDKeys, getVapidHeaders, sendNotification, WebPushError } from 'web-push'
import { z } from 'zod'
import { readJson } from '~/model/records/json'
import type { Store } from '../data/database'

export interface PushSettings {
  /** Pair of keys under which the push services know this office. */
  keys: { publicKey: string; privateKey: string }
  /** Whom a push service may write to. */
  contact: string
  /** Further services besides those of the known browsers. */
  hosts: string[]
  agent?: Agent
}

export interface Notice {
  title: string
  text: string
  /** A newer notice takes the place of an older one with the same tag. */
  tag: string
  /** The page to which a tap leads. */
  opens: string
  /** Makes no sound. */
  quiet?: boolean
  /** A call: it comes at once or, after this time, not at all. */
  until?: number
}

interface Owner {
  clientId: string
  userId: number
  kind: string
}

/** A subscription names an address to which the office then writes: only those of push services. */
const services = ['fcm.googleapis.com', 'updates.push.services.mozilla.com', 'web.push.apple.com', 'notify.windows.com']
const subscription = z.object({
  endpoint: z.url({ protocol: /^https$/ }).max(1000),
  keys: z.object({ p256dh: z.string().max(200), auth: z.string().max(100) }),
})

const day = 86_400
const atOnce = 50
const longestText = 300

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
  ])
  const { query } = store
  const { publicKey, privateKey } = settings.keys
  /** Asked with every message, for everybody who is away. */
  let reached: Set<number> | undefined
  const change = (text: string, ...values: unknown[]) => {
    if (query(text).run(...values).changes) reached = undefined
  }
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

  /** Good for half a day and for everybody at the same service: signing costs more than all the rest. */
  const signatures = new Map<string, { until: number; header: string }>()
  const signature = (endpoint: string) => {
    const { origin } = new URL(endpoint)
    const known = signatures.get(origin)
    if (known && known.until > Date.now()) return known.header
    const header = getVapidHeaders(origin, settings.contact, publicKey, privateKey, 'aes128gcm').Authorization
    signatures.set(origin, { until: Date.now() + (day * 1000) / 2, header })
    return header
  }

  /** Devices whose last notice found no way out of here: an office may have no internet. */
  const unreached = new Set<string>()

  const send = async (clientId: string, text: string, { tag, until, ...notice }: Notice) => {
    const to = read(text)
    const TTL = until ? Math.ceil((until - Date.now()) / 1000) : day
    if (!to || TTL <= 0) return
    const body = JSON.stringify({ ...notice, text: notice.text.slice(0, longestText), tag })
    try {
      await sendNotification(to, body, {
        headers: { Authorization: signature(to.endpoint) },
        TTL,
        urgency: until ? 'high' : 'normal',
        topic: createHash('sha256').update(tag).digest('base64url').slice(0, 32),
        timeout: 10_000,
        agent: settings.agent,
      })
      unreached.delete(clientId)
    } catch (error) {
      const { statusCode } = error as WebPushError
      if (!statusCode) unreached.add(clientId)
      // The browser has taken the subscription back.
      if (statusCode === 404 || statusCode === 410)
        change('DELETE FROM push WHERE clientId = ? AND subscription = ?', clientId, text)
      else console.error('push', statusCode ?? error)
    }
  }

  const waiting: (() => Promise<void>)[] = []
  let busy = 0
  const next = async () => {
    if (busy >= atOnce) return
    busy++
    for (let work = waiting.shift(); work; work = waiting.shift())
      await work().catch(error => console.error('push', error))
    busy--
  }

  return {
    /** With none a device raises the notices itself, as long as it is connected. */
    keyFor: (clientId: string) => (unreached.has(clientId) ? '' : publicKey),
    put({ clientId, userId, kind }: Owner, text: string) {
      if (read(text)) change('INSERT OR REPLACE INTO push VALUES (?, ?, ?, ?)', clientId, userId, kind, text)
    },
    /** A login ends the one before on this device, and on the user's other one of the same kind. */
    came({ clientId, userId, kind }: Owner) {
      change('DELETE FROM push WHERE clientId = ? AND userId <> ?', clientId, userId)
      change('DELETE FROM push WHERE userId = ? AND kind = ? AND clientId <> ?', userId, kind, clientId)
    },
    reaches: (userId: number) =>
      (reached ??= new Set(
        query<{ userId: number }>('SELECT userId FROM push')
          .all()
          .map(it => it.userId),
      )).has(userId),
    /** On one device, or on all. */
    forget: (userId: number, clientId?: string) =>
      change(
        'DELETE FROM push WHERE userId = ? AND (? IS NULL OR clientId = ?)',
        userId,
        clientId ?? null,
        clientId ?? null,
      ),
    /** Tells the devices that are wanted, and answers which. */
    tell(userId: number, notice: Notice, isWanted: (clientId: string) => boolean = () => true): string[] {
      const found = query<{ clientId: string; subscription: string }>(
        'SELECT clientId, subscription FROM push WHERE userId = ?',
      ).all(userId)
      const told = found.filter(({ clientId }) => isWanted(clientId))
      for (const { clientId, subscription } of told) {
        waiting.push(() => send(clientId, subscription, notice))
        void next()
      }
      return told.map(({ clientId }) => clientId)
    },
  }
}

export type Push = ReturnType<typeof openPush>
