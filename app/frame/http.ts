import { ref } from 'vue'
import { NoFault } from './faults'

/** Plain transfers: they know addresses, not the office. */
export interface Reply<T = unknown> {
  status: number
  data: T
  headers?: Headers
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
}

const transfer = (
  url: string,
  { method = 'GET', headers = {}, body, silence = 60_000, onProgress, signal, answer = 'text' }: Sending,
) =>
  new Promise<XMLHttpRequest>((resolve, reject) => {
    const request = new XMLHttpRequest()
    let timer: ReturnType<typeof setTimeout>
    const alive = () => {
      clearTimeout(timer)
      timer = setTimeout(() => fail('timeout'), silence)
    }
    const fail = (reason: TransferError['reason']) => {
      clearTimeout(timer)
      request.abort()
      reject(new TransferError(reason))
    }
    const progress = ({ loaded, total, lengthComputable }: ProgressEvent) => {
      alive()
      if (lengthComputable && total) onProgress?.(Math.floor((loaded / total) * 100), loaded, total)
    }
    request.open(method, url)
    request.responseType = answer
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value)
    if (body) request.upload.onprogress = progress
    else request.onprogress = progress
    request.onload = () => {
      clearTimeout(timer)
      resolve(request)
    }
    request.onerror = () => fail('network')
    signal?.addEventListener('abort', () => fail('cancelled'))
    alive()
    request.send(body)
  })

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** How many questions have no answer yet. */
export const openQuestions = ref(0)

export const send = async <T>(
  url: string,
  {
    method,
    headers,
    data,
    timeout = 60_000,
  }: { method: string; headers?: Record<string, string>; data?: unknown; timeout?: number },
): Promise<Reply<T>> => {
  openQuestions.value++
  try {
    const reply = await fetch(url, {
      method: method.toUpperCase(),
      headers: data === undefined ? headers : { 'content-type': 'application/json', ...headers },
      body: data === undefined ? undefined : JSON.stringify(data),
      signal: AbortSignal.timeout(timeout),
    })
    return { status: reply.status, data: parsed(await reply.text()) as T, headers: reply.headers }
  } catch (error) {
    throw new TransferError((error as Error).name === 'TimeoutError' ? 'timeout' : 'network')
  } finally {
    openQuestions.value--
  }
}

export const sendBody = async <T>(url: string, sending: Omit<Sending, 'answer'>): Promise<Reply<T>> => {
  const request = await transfer(url, sending)
  return { status: request.status, data: parsed(request.responseText) as T }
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
  return sendBody(url, { method: 'POST', silence: 500_000, ...sending, body: form })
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
