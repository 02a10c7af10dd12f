import { ref } from 'vue'
import { NoFault } from './appFaults'
import { fetchPicturesAnew } from './pictures'

/** Plain transfers: they know addresses, not the office. */
export interface Reply<T = unknown> {
  status: number
  data: T
}

/** What arrives in place of a reply: no network, no answer in time, or given up by the caller. */
export class TransferError extends NoFault {
  constructor(readonly reason: 'network' | 'timeout' | 'cancelled') {
    super(reason)
  }
}

interface Sending {
  method?: string
  headers?: Record<string, string>
  body?: XMLHttpRequestBodyInit
  /** Counted from the last progress, so that large files can finish. */
  silence?: number
  onProgress?: (percent: number, loaded: number, total: number) => void
  signal?: AbortSignal
  answer?: 'text' | 'blob'
  /** Sent twice it counts once: it goes out again when its line has died. */
  repeats?: boolean
}

/** After so long without a word somebody asks whether the line is still there. */
const quiet = 2000
interface Line {
  /** Asks whether somebody is there; false while it is closed itself. */
  check(patience: number): boolean
  alive(): void
}
/** The line of the messages knows first that the network has died: it is asked, and hears what gets through. */
let line: Line = { check: () => false, alive() {} }
export const watchLine = (its: Line) => void (line = its)

interface Transfer {
  end(): void
  /** How long an answer may take beside it; 0 for small ones. */
  patience: number
  repeats: boolean
  /** When something was last heard of it. */
  heard: number
}
const underWay = new Set<Transfer>()
/** Code on its way, by when it was asked for: nobody hears how far it has come. */
const codes = new Set<{ begun: number }>()
/** An office that is busy for everybody would never recover from phones that ask again and again: each time they wait twice as long. */
const shortest = 3000
let caution = shortest
let calm: ReturnType<typeof setTimeout>
const beMorePatient = () => {
  caution = Math.min(caution * 2, 4 * shortest)
  clearTimeout(calm)
  calm = setTimeout(() => (caution = shortest), 60_000)
}
const doubt = () =>
  setTimeout(() => {
    const patience = Math.max(caution, ...[...underWay].map(it => it.patience))
    if (!line.check(patience)) void look(patience)
  }, quiet)
/** On a first visit the worker comes later than what was asked for first. */
let workerSince = 0
globalThis.navigator?.serviceWorker?.addEventListener('controllerchange', () => (workerSince = Date.now()))

let deadLines = 0
/** What goes out again does so over another connection. */
const renew = (those: Iterable<Transfer>) => {
  deadLines++
  beMorePatient()
  for (const { end } of [...those]) end()
}
/** What the browser has opened beside a line that died is as dead, and would take minutes to say so: all begins anew, and nothing waits for one of the others. */
export const cutOff = () => {
  renew(underWay)
  fetchPicturesAnew()
  const worker = globalThis.navigator?.serviceWorker?.controller
  if (worker) worker.postMessage({ isLineDead: true })
  // Nothing else ends code that doesn't come by the worker.
  if (!worker || [...codes].some(({ begun }) => begun < workerSince)) globalThis.stop?.()
  for (let others = 0; others < 6; others++) void isAnswered(1000)
}

/** When the office was last heard, and how long its last small answer took: a slow line is no dead one. */
let heard = 0
let pace = 500
const longestPatience = 8000
const isAnswered = async (patience: number) => {
  const asked = Date.now()
  return fetch('/', { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(patience) }).then(
    () => true,
    // A network that is away says so itself. And a phone that was too busy to look in time may have the answer.
    (error: Error) => error.name !== 'TimeoutError' || heard > asked || Date.now() - asked > patience + 500,
  )
}
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
let isLooking = false
let isAskedAgain = false
let renewed = 0
/** Without the line of the messages, as before a login and in a second window, a small question finds out. */
const look = async (patience: number): Promise<void> => {
  if (isLooking) return void (isAskedAgain = true)
  isLooking = true
  isAskedAgain = false
  const begun = Date.now()
  const isFirst = begun - renewed > 20_000
  if (await isAnswered(Math.min(patience + 4 * pace, longestPatience))) {
    await pause(quiet)
    const silent = [...underWay].filter(it => it.repeats && !it.patience && it.heard < begun)
    // Their connection alone has died; or the office takes its time, and another try is no help.
    if (isFirst && silent.length) {
      renewed = begun
      renew(silent)
    }
    const isWaiting = () => [...codes].some(code => code.begun < begun)
    if (isFirst && isWaiting()) await pause(longestPatience)
    if (isFirst && isWaiting() && ![...underWay].some(it => it.patience)) {
      renewed = begun
      cutOff()
    }
  } else {
    cutOff()
    if (!(await isAnswered(longestPatience))) for (const { end, patience } of [...underWay]) if (!patience) end()
  }
  isLooking = false
  if (isAskedAgain && underWay.size) await look(patience)
}
/** What hung on a line that has died goes out again. */
const goOn = async <T>(work: () => Promise<T>): Promise<T> => {
  const before = deadLines
  const timer = doubt()
  try {
    return await work()
  } catch (error) {
    if (deadLines === before) throw error
    return goOn(work)
  } finally {
    clearTimeout(timer)
  }
}
/** The same for code that the browser fetches. */
export const insist = async <T>(work: () => Promise<T>): Promise<T> => {
  const code = { begun: Date.now() }
  codes.add(code)
  return goOn(work).finally(() => codes.delete(code))
}

const transferOnce = (
  url: string,
  { method = 'GET', headers = {}, body, silence = 60_000, onProgress, signal, answer = 'text' }: Sending,
  repeats: boolean,
) =>
  new Promise<XMLHttpRequest>((resolve, reject) => {
    // Given up while its line died: it mustn't go out again.
    if (signal?.aborted) return reject(new TransferError('cancelled'))
    const request = new XMLHttpRequest()
    const isLarge = typeof body === 'object' || answer === 'blob'
    let timer: ReturnType<typeof setTimeout>
    let doubts: ReturnType<typeof setTimeout>
    const stop = () => {
      clearTimeout(timer)
      clearTimeout(doubts)
      underWay.delete(mine)
    }
    const alive = () => {
      clearTimeout(timer)
      timer = setTimeout(() => fail('timeout'), silence)
    }
    const fail = (reason: TransferError['reason']) => {
      stop()
      request.abort()
      reject(new TransferError(reason))
    }
    const end = () => fail('network')
    const begun = Date.now()
    const mine: Transfer = { end, patience: isLarge ? 8000 : 0, repeats, heard: begun }
    const progress = ({ loaded, total, lengthComputable }: ProgressEvent) => {
      alive()
      mine.heard = Date.now()
      // Small answers come over new connections, too, while the line itself is dead.
      if (isLarge) {
        line.alive()
        heard = mine.heard
      }
      clearTimeout(doubts)
      doubts = doubt()
      if (lengthComputable && total) onProgress?.(Math.floor((loaded / total) * 100), loaded, total)
    }
    request.open(method, url)
    request.responseType = answer
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value)
    if (body) request.upload.onprogress = progress
    else request.onprogress = progress
    request.onload = () => {
      stop()
      heard = Date.now()
      if (!isLarge) pace = heard - begun
      resolve(request)
    }
    request.onerror = end
    signal?.addEventListener('abort', () => fail('cancelled'))
    underWay.add(mine)
    alive()
    request.send(body)
  })

const transfer = (url: string, sending: Sending) => {
  const { method = 'GET', repeats = method === 'GET' } = sending
  const once = () => transferOnce(url, sending, repeats)
  return repeats ? goOn(once) : once()
}

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** How many questions have no answer yet. */
export const openQuestions = ref(0)

export const sendBody = async <T>(
  url: string,
  sending: Omit<Sending, 'answer'>,
): Promise<Reply<T> & { header(name: string): string | null }> => {
  const request = await transfer(url, sending)
  return {
    status: request.status,
    data: parsed(request.responseText) as T,
    header: name => request.getResponseHeader(name),
  }
}

export const send = async <T>(
  url: string,
  { headers, data, ...sending }: Omit<Sending, 'body' | 'answer'> & { data?: unknown },
) => {
  openQuestions.value++
  try {
    const sent =
      data === undefined
        ? {}
        : { body: JSON.stringify(data), headers: { 'content-type': 'application/json', ...headers } }
    return await sendBody<T>(url, { headers, ...sending, ...sent })
  } finally {
    openQuestions.value--
  }
}

export const sendFile = <T>(
  url: string,
  file: File,
  { fields = {}, ...sending }: Omit<Sending, 'body' | 'answer'> & { fields?: Record<string, unknown> },
): Promise<Reply<T>> => {
  const form = new FormData()
  // Fields first: the server needs them before the file streams in.
  for (const [name, value] of Object.entries(fields)) if (value !== undefined) form.append(name, String(value))
  form.append('file', file, file.name)
  return sendBody(url, { method: 'POST', silence: 500_000, repeats: true, ...sending, body: form })
}

export const fetchFile = async (
  url: string,
  sending: Omit<Sending, 'body' | 'answer'> = {},
): Promise<Reply<Blob> & { type: string; name?: string }> => {
  const request = await transfer(url, { ...sending, answer: 'blob' })
  const name = /filename\*=UTF-8''([^;]+)/i.exec(request.getResponseHeader('content-disposition') ?? '')?.[1]
  return {
    status: request.status,
    data: request.response as Blob,
    type: request.getResponseHeader('content-type') ?? '',
    name: name && decodeURIComponent(name),
  }
}
