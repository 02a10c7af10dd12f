import { formPress } from '~/model/api/presses'
import { type Envelope, type Id, type Line, type Query, sendWith } from '~/model/api/service'
import { queryText } from '~/model/rules/queryText'
import { ask, showLoading, toast } from '~/app/frame/dialogs'
import { openPage, topPage } from '~/app/frame/pages'
import { fetchFile, send, sendBody, sendFile, TransferError } from '~/app/frame/http'
import { reportFault } from '~/app/frame/appFaults'
import { storage } from '~/app/frame/storage'
import { explanationOf, isEnded, isExplained, isUnclear } from './errorCodes'
import { serverUrl } from './buildSettings'
import { changeCompany } from './changeCompany'
import { officeTime } from './officeTime'
import { endSession, isForOthers, messaging, whose } from './session'

const login = '/pages/login/login'
const onLogin = () => topPage()?.route.path === login

let returning = false
let asking = false

const hasLeft = 10014
/** They work for another company, too. What they were writing stays. */
const goOnFor = async (organizationId: Id) => {
  const left = storage.get('Organizing')?.name ?? '原组织机构'
  await ask({ title: '离职提醒', content: `您已离开${left}，将切换到您的其他组织机构`, cancel: '' })
  await changeCompany(organizationId).catch(reportFault)
}

/** Only the session that a request was sent in can end by its answer: a late one must not undo a new login. */
const afterwards = ({ code, data }: Envelope, token: string | undefined) => {
  if (isEnded(code) && !returning && storage.get('token') === token) {
    returning = true
    setTimeout(() => {
      returning = false
      if (onLogin() || storage.get('token') !== token) return
      storage.remove('token')
      // Told the same by the line of the messages, the form would begin anew while somebody fills it in.
      // What lies here waits for their return; the login of anybody else erases it.
      void messaging().then(client => client.disconnect(false))
      void openPage(login, { type: 'goback' })
    }, 1500)
  }
  if (code === hasLeft && !asking) {
    asking = true
    setTimeout(async () => {
      const { organizationId } = (data ?? {}) as { organizationId?: Id }
      // Closed by the back key it is as true.
      if (!organizationId) await ask({ title: '离职提醒', content: '您已离职请重新登录', cancel: '' })
      if (storage.get('token') === token) await (organizationId ? goOnFor(organizationId) : endSession())
      asking = false
    }, 1500)
  }
}

/** Says what a failing code means and does what follows from it. Pages that show the answer's `msg` say the same. */
const explain = (
  reply: Envelope,
  token: string | undefined,
  { fromLogin = false, says = true }: { fromLogin?: boolean; says?: boolean } = {},
) => {
  const { code } = reply
  if (code === 0) return
  if (isExplained(code)) reply.msg = explanationOf(reply)
  if (fromLogin && code !== 70027) toast('登录失败', 1000)
  else if (isExplained(code) && (says || isEnded(code))) toast(reply.msg, 1000)
  afterwards(reply, token)
}

const headers = (line: Pick<Line, 'bearer' | 'organization'>) => {
  const token = storage.get('token')
  const organization = storage.get('OrganizingId')
  return {
    ...(line.bearer && token ? { authorization: `Bearer ${token}` } : {}),
    ...(line.organization && organization ? { id: String(organization) } : {}),
  }
}

/** Another company's server may not take headers that it doesn't know. */
export const isOwnOffice = () => new URL(serverUrl, location.href).origin === location.origin
type Lost = Map<string, { once: string; until: number }>
/**
 * What got no answer in the last press and in this one, by what it asks for: the office may have done it, and must not do
 * it again. Pressed again after something else, it is meant anew; so it is after a minute, when others may have changed
 * what it is about.
 */
let [lostBefore, lost]: Lost[] = [new Map(), new Map()]
let isBegun = false
/** Each button of a page begins one; what the page asks for by itself belongs to the last. */
export const beginPress = () => void (isBegun = true)
/** Whoever looked something up meanwhile, or said no to a question, has pressed nothing else. */
const changesSomething = () => {
  if (isBegun) [lostBefore, lost] = [lost, new Map()]
  isBegun = false
}
const newName = () => crypto.getRandomValues(new Uint32Array(4)).join('-')
const nameOf = (what: string) => {
  const known = lost.get(what) ?? lostBefore.get(what)
  return known && known.until > Date.now() ? known.once : newName()
}

export const newFormPress = () => `${formPress}${newName()}`
let named: string | undefined
/** Whoever must wait before they ask takes the name along, for a `pressAs` of their own. */
export const takePress = () => {
  const name = named
  named = undefined
  return name
}
/** What is done on the phone alone is done at once; whoever waits longer asks too late for the name. */
const expectDone = async (work: Promise<unknown>) => {
  const isDone = await Promise.race([Promise.allSettled([work]), new Promise(resolve => setTimeout(resolve))])
  if (!isDone) reportFault(new Error('A press lost its name (see takePress): pressed again, it may count twice'))
}
/** What `work` asks of the office at once goes under this name, however long ago it was pressed. */
export const pressAs = <T>(name: string, work: () => Promise<T>): Promise<T> => {
  named = name
  try {
    const answer = work()
    if (takePress()) void expectDone(answer)
    return answer
  } finally {
    named = undefined
  }
}

/** A proxy's error page is no envelope: its status says what happened. */
const envelope = <T>({ status, data }: { status: number; data: unknown }): Envelope<T> => {
  const body = data as Partial<Envelope<T>> | null
  return typeof body?.code === 'number'
    ? (body as Envelope<T>)
    : {
        code: status === 200 ? 500 : status,
        msg: status === 413 ? '文件超过服务器上限，请联系管理员' : '',
        data: null as T,
      }
}

const offline = (error: unknown, says: boolean): never => {
  if (says && error instanceof TransferError && error.reason !== 'cancelled')
    setTimeout(() => toast('网络错误，请稍后重试！', 2000), 500)
  throw error
}

/** Another window has changed the company, and this one still shows what was begun for the last: none of that may arrive in the new one. What nobody waits for no page sends, and the login changes the company itself. */
const isOfOthersPage = ({ loading, toast }: Line) => (loading || toast) && !onLogin() && isForOthers(topPage()?.whose)

/** Resolves with the server's envelope whatever its code; rejects when no reply arrives, or nothing was read: that isn't an empty answer. */
export const request = async (line: Line, path: string, data?: Query): Promise<Envelope> => {
  if (isOfOthersPage(line)) {
    toast('已在其他窗口退出或切换组织机构，本页即将关闭', 2000)
    throw new TransferError('cancelled')
  }
  const hide = line.loading ? showLoading() : () => {}
  const token = storage.get('token')
  const fromLogin = onLogin()
  const query = line.takes === 'query' && data ? queryText(data) : ''
  const url = serverUrl + path + (query && (path.includes('?') ? '&' : '?') + query)
  const body = line.takes === 'body' ? (data ?? {}) : undefined
  const what =
    line.method !== 'GET' && isOwnOffice()
      ? [storage.get('OrganizingId'), line.method, url, JSON.stringify(body)].join(' ')
      : ''
  const press = line.method === 'GET' ? undefined : takePress()
  if (what) changesSomething()
  const once = what && (press ?? nameOf(what))
  const ofPress = lost
  const lose = () => once && ofPress.set(what, { once, until: Date.now() + 60_000 })
  const sent = Date.now()
  const asked = whose()
  try {
    const answer = await send(url, {
      method: line.method,
      headers: { ...headers(line), ...(once ? { once } : {}) },
      data: body,
      silence: 20_000,
      repeats: line.method === 'GET' || !!once,
    })
    officeTime.hear(answer.header('office-time'), sent)
    // An answer for whoever was here before must not reach the next one.
    if (isForOthers(asked)) throw new TransferError('cancelled')
    const reply = envelope(answer)
    if (isUnclear(reply.code)) lose()
    else for (const names of [lostBefore, lost]) names.delete(what)
    if (reply.code) setTimeout(hide, 500)
    else hide()
    explain(reply, token, { fromLogin, says: line.toast })
    if (line.method !== 'GET' || !isUnclear(reply.code)) return reply
  } catch (error) {
    hide()
    if (!isForOthers(asked)) lose()
    return offline(error, line.toast)
  }
  throw new TransferError('network')
}
sendWith(request)

interface Transfer {
  onProgress?: (percent: number, loaded: number, total: number) => void
  signal?: AbortSignal
  silence?: number
  /** Whoever sends it goes on until the office answers: that it is away is no news. */
  waits?: boolean
}

/** Uploads one file; an expired session and the like are dealt with as for any request. */
export const upload = async <T>(
  path: string,
  file: File,
  fields: Record<string, unknown>,
  { waits, ...transfer }: Transfer = {},
): Promise<Envelope<T>> => {
  const token = storage.get('token')
  const reply = envelope<T>(
    await sendFile(serverUrl + path, file, {
      fields,
      headers: headers({ bearer: true, organization: false }),
      ...transfer,
    }),
  )
  explain(reply, token, { says: !waits || !isUnclear(reply.code) })
  return reply
}

/** One of several requests that bring a large file: it speaks only when the session has ended. */
export const part = async <T>(
  method: string,
  path: string,
  type: string,
  body: Blob | string,
  transfer: Transfer & { silence: number },
): Promise<Envelope<T>> => {
  const token = storage.get('token')
  const sending = {
    method,
    headers: { ...headers({ bearer: true, organization: false }), 'content-type': type },
    body,
    ...transfer,
  }
  const reply = envelope<T>(await sendBody(serverUrl + path, sending))
  explain(reply, token, { says: false })
  return reply
}

/** The office makes a sheet of thousands of people as it is asked for it. */
const making = 300_000
/** Downloads a file, or a `range` of it; the bearer token goes to our own server only. What the office refuses is said here. */
export const download = async (
  address: string,
  { range, ...transfer }: Transfer & { range?: string } = {},
): Promise<Awaited<ReturnType<typeof fetchFile>> & { isSaid?: boolean }> => {
  const url = new URL(address, new URL(serverUrl, location.href))
  const own = url.origin === new URL(serverUrl, location.href).origin
  const token = storage.get('token')
  const reply = await fetchFile(url.href, {
    headers: { ...(own && headers({ bearer: true, organization: true })), ...(range && { range }) },
    ...(own && url.pathname.includes('/api/') && { silence: making }),
    ...transfer,
  })
  if (own && reply.type.includes('json') && reply.status === 200) {
    const refusal = JSON.parse(await reply.data.text()) as Envelope
    if (refusal.code) {
      explain(refusal, token)
      toast(refusal.msg)
      return { ...reply, status: refusal.code, isSaid: true }
    }
  }
  return reply
}
