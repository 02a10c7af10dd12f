import { shallowRef } from 'vue'
import { type Envelope, type Id, post, service } from '~/model/api/service'
import type { AttachmentRecord } from '~/model/records/files'
import { longestWait, offlineDays } from '~/model/rules/offline'
import { showLoading, toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/faults'
import { dropFile, FileGone, fileOf, isBrief, keepFile } from '~/app/frame/files'
import { oneWindow } from '~/app/frame/oneWindow'
import { TransferError } from '~/app/frame/http'
import { lasting, storage } from '~/app/frame/storage'
import { isEnded, isUnclear } from './errorCodes'
import { sendAttachment } from './upload/sender'
import { appProjectId } from './buildSettings'

/**
 * What must not wait for a network: it is kept first, then sent, and goes out by itself later. The office takes each
 * `key` once, and judges it by the moment when it was pressed.
 */
const ways = service({ loading: false, toast: false })({
  log: post('py/inspect-point-logs/user', 'body'),
  fault: post('py/inspect-faults', 'body'),
  learned: post('py/trainings/user/progress', 'body'),
})
type Kind = keyof typeof ways
/** Nothing that could be mended or done again: a refusal is said once. */
const passing = new Set<Kind>(['learned'])

export interface Waiting {
  key: string
  kind: Kind
  userId: Id
  /** As its user knows it. */
  name?: string
  /** ms */
  at: number
  body: Record<string, unknown>
  /** Those that haven't arrived yet lie on the phone. */
  pictures: AttachmentRecord[]
  /** Why the office doesn't take it: it stays until its user has read that. */
  refused?: string
}

const drawer = 'outbox'
const read = () => lasting.get<Waiting[]>(drawer) ?? []
const all = shallowRef(read())
// Another window of the app may have sent some of it.
addEventListener('storage', () => (all.value = read()))
/** What a full phone can't write down mustn't take along what it has written before. */
const write = (now: Waiting[]) => {
  const isWritten = lasting.set(drawer, now, { olderStays: true })
  all.value = now
  return isWritten
}
const change = (key: string, more: Partial<Waiting>) =>
  write(read().map(it => (it.key === key ? { ...it, ...more } : it)))
const drop = ({ key }: Pick<Waiting, 'key'>) => {
  const gone = read().find(it => it.key === key)
  write(read().filter(it => it !== gone))
  for (const { localUrl } of gone?.pictures ?? []) if (localUrl) dropFile(localUrl)
}

/** A slow line may take its time, a dead one may not. */
const patiently = () => {
  const end = new AbortController()
  let timer: ReturnType<typeof setTimeout>
  const onProgress = () => {
    clearTimeout(timer)
    timer = setTimeout(() => end.abort(), 60_000)
  }
  onProgress()
  return { onProgress, onWait: () => {}, signal: end.signal }
}
const isThere = ({ id, attachmentId }: AttachmentRecord) => (id ?? attachmentId) !== undefined
/** One after the other: what has arrived is not sent twice. Answers what the office says against one of them. */
const sendPictures = async ({ key, pictures: given, body: { organizationId } }: Waiting) => {
  const pictures = [...given]
  for (const [at, picture] of pictures.entries()) {
    if (isThere(picture)) continue
    await fileOf(picture.localUrl!)
    // Uploads wait for a network; this goes on at another time.
    if (!navigator.onLine) throw new TransferError('network')
    const fields = { bizCode: 1001, organizationId, projectId: appProjectId }
    const reply = await sendAttachment(picture.localUrl!, fields, patiently())
    if (reply.code) return { reply, pictures }
    const { id, url, fileName: name } = reply.data
    pictures[at] = { ...picture, id, url, name }
    change(key, { pictures: [...pictures] })
  }
  return { pictures: pictures.map(({ id, attachmentId, url, name }) => ({ id: id ?? attachmentId, url, name })) }
}
/** Whoever sends it once more has read that it goes without. */
const without = ({ key, pictures }: Waiting, { path }: FileGone) => {
  change(key, { pictures: pictures.filter(({ localUrl }) => localUrl !== path) })
  return { code: 1, msg: '部分照片已丢失，重新提交将不含这些照片', data: null }
}

const underWay = new Map<string, Promise<Envelope | undefined>>()
/** What a full phone couldn't write down is known to this window alone. */
const unwritten = new Set<string>()
/** undefined: no network. */
const deliver = (given: Waiting) => {
  const { key, kind, body, at } = given
  const known = underWay.get(key)
  if (known) return known
  const work = oneWindow(`outbox ${key}`, async (): Promise<Envelope> => {
    const waiting = read().find(it => it.key === key) ?? (unwritten.has(key) ? given : undefined)
    // Another window has been quicker.
    if (!waiting) return { code: 0, msg: '', data: null }
    if (waiting.refused) return { code: 1, msg: waiting.refused, data: null }
    // Nobody remembers after that, and the office takes it no more.
    if (Date.now() - at > longestWait) return { code: 1, msg: `已超过${offlineDays}天，无法提交`, data: null }
    try {
      const { reply, pictures: picture } = await sendPictures(waiting)
      return reply ?? (await ways[kind]({ ...body, picture, key, waited: Math.max(0, Date.now() - at) }))
    } catch (error) {
      if (error instanceof FileGone) return without(read().find(it => it.key === key) ?? waiting, error)
      throw error
    }
  })
    .catch(reportFault)
    .finally(() => underWay.delete(key))
  underWay.set(key, work)
  return work
}
const isAnswer = (reply: Envelope | undefined): reply is Envelope =>
  !!reply && !isEnded(reply.code) && !isUnclear(reply.code)
const listeners = new Set<(sent: Waiting) => unknown>()
const saidOf = ({ msg }: Envelope) => msg || '提交失败'
const settle = (waiting: Waiting, reply: Envelope) => {
  if (reply.code && !passing.has(waiting.kind)) return change(waiting.key, { refused: saidOf(reply) })
  drop(waiting)
  if (reply.code) return toast(reply.msg)
  for (const tell of listeners) tell(waiting)
}

const mine = () => all.value.filter(({ userId }) => String(userId) === String(storage.get('userId')))
let isBusy = false
/** One after the other, and only those of whoever is logged in. */
const sendWaiting = async () => {
  if (isBusy || !storage.get('token')) return
  isBusy = true
  try {
    for (const waiting of mine().filter(({ refused }) => !refused)) {
      const reply = await deliver(waiting)
      if (!reply || isEnded(reply.code)) break
      if (!isUnclear(reply.code)) settle(waiting, reply)
    }
  } finally {
    isBusy = false
  }
}
addEventListener('online', sendWaiting)
document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && sendWaiting())
setInterval(() => all.value.length && sendWaiting(), 20_000)
void sendWaiting()

/** Longer than this nobody stands before a door in a cellar: undefined when there is no answer by then. */
export const soon = <T>(work: Promise<T>): Promise<T | undefined> => {
  const hide = showLoading()
  return Promise.race([work.catch(reportFault), new Promise<undefined>(resolve => setTimeout(resolve, 3000))]).finally(
    hide,
  )
}

const newKey = () => crypto.getRandomValues(new Uint32Array(4)).join('-')

export const offlineOutbox = {
  /** One's own, those that were refused among them. */
  mine,
  drop,
  retry({ key }: Pick<Waiting, 'key'>) {
    change(key, { refused: undefined })
    return sendWaiting()
  },
  sendWaiting,
  /** The office has taken something that waited. */
  onSent(tell: (sent: Waiting) => unknown) {
    listeners.add(tell)
    return () => void listeners.delete(tell)
  },
  /** Nobody waits for an answer. */
  leave(kind: Kind, body: Record<string, unknown>) {
    write([...read(), { key: newKey(), kind, userId: storage.get<Id>('userId')!, at: Date.now(), body, pictures: [] }])
    void sendWaiting()
  },
  /** The office's answer if it comes at once; else it is kept, unless the phone knows better by itself. */
  async send(
    kind: Kind,
    name: string | undefined,
    body: Record<string, unknown>,
    pictures: AttachmentRecord[],
    refusal?: () => string | undefined,
  ): Promise<Envelope> {
    const [key, at] = [newKey(), Date.now()]
    // Copies of its own: those of the form go with its page.
    const copy = async (picture: AttachmentRecord): Promise<AttachmentRecord> => {
      if (isThere(picture)) return { ...picture, localUrl: undefined }
      const file = await fileOf(picture.localUrl ?? '')
      return { ...picture, localUrl: keepFile(file, file.name, 'owed') }
    }
    const own = await Promise.all(pictures.map(copy)).catch(console.warn)
    if (!own) return { code: 1, msg: '部分照片已丢失，请删除后重新添加', data: null }
    const waiting: Waiting = {
      key,
      kind,
      userId: storage.get<Id>('userId')!,
      name,
      at,
      body,
      pictures: own,
    }
    const isWritten = write([...read(), waiting])
    if (!isWritten) unwritten.add(key)
    const work = deliver(waiting)
    const reply = await soon(work)
    if (isAnswer(reply)) {
      if (!reply.code) {
        settle(waiting, reply)
        return reply
      }
      drop(waiting)
      // Whatever its code, nobody has said it yet.
      return { code: 1, msg: saidOf(reply), data: null }
    }
    const refused = refusal?.()
    if (refused) {
      drop(waiting)
      return { code: 1, msg: refused, data: null }
    }
    void work.then(late => isAnswer(late) && settle(waiting, late))
    const isSafe = isWritten && !own.some(({ localUrl }) => isBrief(localUrl))
    return { code: 0, msg: isSafe ? '已保存，联网后自动提交' : '手机存储空间不足，联网提交前请勿关闭应用', data: null }
  },
}
