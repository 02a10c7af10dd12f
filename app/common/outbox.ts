import { shallowRef } from 'vue'
import { type Envelope, type Id, service } from '~/model/api/service'
import type { AttachmentRecord } from '~/model/records/files'
import { showLoading } from '~/app/frame/messages'
import { dropFile, readFile } from '~/app/frame/files'
import { lasting, storage } from '~/app/frame/storage'
import { isEnded, isUnclear } from './codes'
import { sendAttachment } from './upload/sender'
import { util } from './util'

/**
 * What must not wait for a network: it is kept first, then sent, and goes out by itself later. The office takes each
 * `key` once, and judges it by the moment when it was pressed.
 */
const ways = service()('LT', {
  log: 'POST py/inspect-point-logs/user body',
  fault: 'POST py/inspect-faults body',
})
type Kind = keyof typeof ways

export interface Waiting {
  key: string
  kind: Kind
  userId: Id
  /** ms */
  at: number
  body: Record<string, unknown>
  /** Those that haven't arrived yet lie on the phone. */
  pictures: AttachmentRecord[]
  /** Why the office doesn't take it: it stays until its user has read that. */
  refused?: string
}

const drawer = 'outbox'
const all = shallowRef(lasting.get<Waiting[]>(drawer) ?? [])
const write = (now: Waiting[]) => {
  all.value = now
  lasting.set(drawer, now)
}
const change = (key: string, more: Partial<Waiting>) => write(all.value.map(it => (it.key === key ? { ...it, ...more } : it)))
const isThere = (key: string) => all.value.some(it => it.key === key)
const drop = ({ key, pictures }: Waiting) => {
  write(all.value.filter(it => it.key !== key))
  for (const { localUrl } of pictures) if (localUrl) dropFile(localUrl)
}

const sent = ({ id, attachmentId }: AttachmentRecord) => (id ?? attachmentId) !== undefined
/** Photos first, one after the other: what has arrived is not sent twice. */
const upload = async (waiting: Waiting) => {
  const pictures = [...waiting.pictures]
  for (const [at, picture] of pictures.entries()) {
    const file = sent(picture) ? undefined : readFile(picture.localUrl!)
    if (!file) continue
    const fields = { bizCode: 1001, organizationId: waiting.body.organizationId, projectId: util.projectId }
    const { code, data } = await sendAttachment(file, fields, { onProgress: () => {}, onWait: () => {}, signal: AbortSignal.timeout(120_000) })
    if (code) throw new Error('no upload')
    pictures[at] = { ...picture, id: data.id, url: data.url, name: data.fileName }
    change(waiting.key, { pictures: [...pictures] })
  }
  return pictures.filter(sent).map(({ id, attachmentId, url, name }) => ({ id: id ?? attachmentId, url, name }))
}

const underWay = new Map<string, Promise<Envelope | undefined>>()
/** undefined: it still waits. */
const deliver = (waiting: Waiting) => {
  const known = underWay.get(waiting.key)
  if (known) return known
  const work = (async () => {
    const picture = await upload(waiting)
    const { key, kind, body, at } = waiting
    const reply = await ways[kind]({ ...body, picture, key, waited: Date.now() - at })
    return isEnded(reply.code) || isUnclear(reply.code) ? undefined : reply
  })()
    .catch(() => undefined)
    .finally(() => underWay.delete(waiting.key))
  underWay.set(waiting.key, work)
  return work
}

const listeners = new Set<() => unknown>()
let isBusy = false
/** One after the other, and only those of whoever is logged in. */
export const sendWaiting = async () => {
  if (isBusy || !storage.get('token')) return
  isBusy = true
  let isNews = false
  for (const waiting of all.value.filter(({ userId, refused }) => !refused && String(userId) === String(storage.get('userId')))) {
    const reply = await deliver(waiting)
    if (!reply) break
    isNews = true
    if (reply.code) change(waiting.key, { refused: reply.msg || '提交失败' })
    else if (isThere(waiting.key)) drop(waiting)
  }
  isBusy = false
  if (isNews) for (const tell of listeners) tell()
}
addEventListener('online', sendWaiting)
document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && sendWaiting())
setInterval(() => all.value.length && sendWaiting(), 60_000)
void sendWaiting()

/** Longer than this nobody stands before a door in a cellar. */
const patience = 3000

export const outbox = {
  /** One's own, those that were refused among them. */
  mine: () => all.value.filter(({ userId }) => String(userId) === String(storage.get('userId'))),
  drop,
  /** Something that waited has an answer. */
  onNews(tell: () => unknown) {
    listeners.add(tell)
    return () => void listeners.delete(tell)
  },

  /** The office's answer if it comes at once; else it is kept. */
  async send(kind: Kind, body: Record<string, unknown>, pictures: AttachmentRecord[]): Promise<Envelope> {
    const key = crypto.getRandomValues(new Uint32Array(4)).join('-')
    const waiting: Waiting = { key, kind, userId: storage.get<Id>('userId')!, at: Date.now(), body, pictures }
    write([...all.value, waiting])
    const hide = showLoading()
    const reply = await Promise.race([deliver(waiting), new Promise<undefined>(resolve => setTimeout(resolve, patience))]).finally(hide)
    if (!reply) {
      void underWay.get(key)?.then(() => sendWaiting())
      return { code: 0, msg: '已保存，联网后自动提交', data: null }
    }
    // The form still shows its pictures when it was refused.
    if (reply.code) write(all.value.filter(it => it.key !== key))
    else drop(waiting)
    return reply
  },
}
