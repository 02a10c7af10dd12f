import { shallowRef, watch } from 'vue'
import type { input } from 'zod'
import { type Envelope, type Id, post, service } from '~/model/api/service'
import type { inspectionBodies } from '~/model/bodies/inspection'
import type { learningBodies } from '~/model/bodies/learning'
import type { AttachmentRecord } from '~/model/records/files'
import { longestWait, offlineDays } from '~/model/rules/offlineDays'
import { showLoading, toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { changeFile, dropFile, FileGone, fileOf, isKept, keepFile } from '~/app/frame/files'
import { oneWindow } from '~/app/frame/oneWindow'
import { TransferError } from '~/app/frame/http'
import { lighten } from '~/app/frame/lighterPhotos'
import { networkReturns } from '~/app/frame/pictures'
import { lasting, storage } from '~/app/frame/storage'
import { isEnded, isUnclear } from './errorCodes'
import { sendAttachment } from './upload/sendAttachment'
import { appProjectId } from './buildSettings'
import { takePress } from './request'

interface Bodies {
  log: (typeof inspectionBodies)['sumbitPointLogs']
  fault: (typeof inspectionBodies)['sumbitFaults']
  learned: (typeof learningBodies)['getCourseStudy']
}
/**
 * What must not wait for a network: it is kept first, then sent, and goes out by itself later. The office takes each
 * `key` once, and judges it by the moment when it was pressed.
 */
const ways = service<object, Bodies>({ loading: false, toast: false })({
  log: post('py/inspect-point-logs/user', 'body'),
  fault: post('py/inspect-faults', 'body'),
  learned: post('py/trainings/user/progress', 'body'),
})
type Kind = keyof Bodies
type Said<It extends Kind> = input<Bodies[It]>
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

declare module '~/app/frame/storage' {
  interface LastingKeys {
    [each: `outbox ${string}`]: Waiting
    /** Of an earlier version. */
    outbox: Waiting[]
  }
}

/** Each lies by itself: what one window writes takes nothing of another's away. */
const place = (key: string) => `outbox ${key}` as const
const read = (key: string) => lasting.get(place(key))
const readAll = () =>
  lasting
    .keys(place(''))
    .map(key => lasting.get(key)!)
    .sort((a, b) => a.at - b.at)
for (const waiting of lasting.get('outbox') ?? []) lasting.set(place(waiting.key), waiting)
lasting.remove('outbox')

const all = shallowRef(readAll())
const look = () => (all.value = readAll())
// Another window of the app may have sent some of it.
addEventListener('storage', look)
/** What a full phone can't write down mustn't take along what it has written before. */
const write = (waiting: Waiting) => {
  const isWritten = lasting.set(place(waiting.key), waiting, { olderStays: true })
  look()
  return isWritten
}
const change = (key: string, more: Partial<Waiting>) => {
  const waiting = read(key)
  if (waiting) write({ ...waiting, ...more })
}
const drop = ({ key }: Pick<Waiting, 'key'>) => {
  const gone = read(key)
  lasting.remove(place(key))
  look()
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
const isOurs = ({ userId }: Waiting) => String(userId) === String(storage.get('userId'))
/** Nothing may leave under the name of whoever is logged in by then. */
const stayIfOthers = (waiting: Waiting) => {
  if (!storage.get('token') || !isOurs(waiting)) throw new TransferError('cancelled')
}
/** One after the other: what has arrived is not sent twice. Answers what the office says against one of them. */
const sendPictures = async (waiting: Waiting) => {
  const pictures = [...waiting.pictures]
  for (const [at, picture] of pictures.entries()) {
    if (isThere(picture)) continue
    const path = picture.localUrl!
    const file = await fileOf(path)
    const light = await lighten(file)
    if (light !== file) changeFile(path, light, light.name)
    stayIfOthers(waiting)
    // Uploads wait for a network; this goes on at another time.
    if (!navigator.onLine) throw new TransferError('network')
    const fields = { bizCode: 1001, organizationId: waiting.body.organizationId, projectId: appProjectId }
    const reply = await sendAttachment(path, fields, patiently())
    if (reply.code) return { reply, pictures }
    const { id, url, fileName: name } = reply.data
    pictures[at] = { ...picture, id, url, name }
    change(waiting.key, { pictures: [...pictures] })
  }
  return { pictures: pictures.map(({ id, attachmentId, url, name }) => ({ id: id ?? attachmentId, url, name })) }
}
const refuse = (msg: string): Envelope => ({ code: 1, msg, data: null })
/** Whoever sends it once more has read that it goes without. */
const leaveOutMissing = async (key: string) => {
  const left: AttachmentRecord[] = []
  for (const picture of read(key)?.pictures ?? []) {
    const isGone = !isThere(picture) && (await fileOf(picture.localUrl!).catch(error => error)) instanceof FileGone
    if (!isGone) left.push(picture)
  }
  change(key, { pictures: left })
  return refuse('部分照片已丢失，重新提交将不含这些照片')
}
const transmit = async (waiting: Waiting): Promise<Envelope> => {
  const { key, kind, body, at } = waiting
  // Nobody remembers after that, and the office takes it no more.
  if (Date.now() - at > longestWait) return refuse(`已超过${offlineDays}天，无法提交`)
  try {
    const { reply, pictures: picture } = await sendPictures(waiting)
    if (reply) return reply
    stayIfOthers(waiting)
    return await (ways[kind] as (body: object) => Promise<Envelope>)({
      ...body,
      picture,
      key,
      waited: Math.max(0, Date.now() - at),
    })
  } catch (error) {
    if (error instanceof FileGone) return leaveOutMissing(key)
    throw error
  }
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

const underWay = new Map<string, Promise<Envelope | undefined>>()
/** undefined: no network, or another window is at it. */
const deliver = ({ key }: Pick<Waiting, 'key'>) => {
  const known = underWay.get(key)
  if (known) return known
  const work = oneWindow(place(key), async () => {
    const waiting = read(key)
    if (!waiting || waiting.refused) return
    const reply = await transmit(waiting)
    // Before another window looks at it.
    if (isAnswer(reply)) settle(waiting, reply)
    return reply
  })
    .catch(error => {
      reportFault(error)
      // Else something is wrong with this one alone: those behind it go on.
      return error instanceof TransferError ? undefined : { ...refuse(''), code: 500 }
    })
    .finally(() => underWay.delete(key))
  underWay.set(key, work)
  return work
}

/** A logout has taken the others along. */
const mine = () => all.value.filter(waiting => isOurs(waiting) && read(waiting.key))
let isBusy = false
/** One after the other, and only those of whoever is logged in. */
const sendWaiting = async () => {
  if (isBusy || !storage.get('token')) return
  isBusy = true
  try {
    for (const waiting of mine().filter(({ refused }) => !refused)) {
      const reply = await deliver(waiting)
      if (!reply || isEnded(reply.code)) break
    }
  } finally {
    isBusy = false
  }
}
watch(networkReturns, sendWaiting)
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
  leave<It extends Kind>(kind: It, body: Said<It>) {
    write({ key: newKey(), kind, userId: storage.get('userId')!, at: Date.now(), body, pictures: [] })
    void sendWaiting()
  },
  /** The office's answer if it comes at once; else it is kept, unless the phone knows better by itself. */
  async send<It extends Kind>(
    kind: It,
    name: string | undefined,
    body: Said<It>,
    given: AttachmentRecord[],
    refusal?: () => string | undefined,
  ): Promise<Envelope> {
    // The office knows it by its key.
    takePress()
    const [key, at] = [newKey(), Date.now()]
    // Copies of its own: those of the form go with its page.
    const copy = async (picture: AttachmentRecord): Promise<AttachmentRecord> => {
      if (isThere(picture)) return { ...picture, localUrl: undefined }
      const file = await fileOf(picture.localUrl ?? '')
      return { ...picture, localUrl: keepFile(file, file.name, 'owed') }
    }
    const pictures = await Promise.all(given.map(copy)).catch(reportFault)
    if (!pictures) return refuse('部分照片已丢失，请删除后重新添加')
    // Nothing names them before they lie there: until then the form still has all.
    const areKept = await Promise.all(pictures.map(({ localUrl }) => !localUrl || isKept(localUrl)))
    const waiting: Waiting = { key, kind, userId: storage.get('userId')!, name, at, body, pictures }
    const isSafe = write(waiting) && areKept.every(Boolean)
    const reply = await soon(deliver(waiting))
    if (isAnswer(reply)) {
      if (!reply.code) return reply
      drop(waiting)
      // Whatever its code, nobody has said it yet.
      return refuse(saidOf(reply))
    }
    const refused = refusal?.()
    if (refused) {
      drop(waiting)
      return refuse(refused)
    }
    return { code: 0, msg: isSafe ? '已保存，联网后自动提交' : '手机存储空间不足，联网提交前请勿关闭应用', data: null }
  },
}
