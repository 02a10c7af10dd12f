import { ref } from 'vue'
import { NoFault } from './appFaults'
import { outlive, watchTransfer } from './deadLines'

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
    const alive = () => {
      clearTimeout(timer)
      timer = setTimeout(() => fail('timeout'), silence)
    }
    const fail = (reason: TransferError['reason']) => {
      // First: some browsers tell of its last progress then.
      request.abort()
      clearTimeout(timer)
      watched.over()
      reject(new TransferError(reason))
    }
    const end = () => fail('network')
    const progress = ({ loaded, total, lengthComputable }: ProgressEvent) => {
      alive()
      watched.moved()
      if (lengthComputable && total) onProgress?.(Math.floor((loaded / total) * 100), loaded, total)
    }
    request.open(method, url)
    request.responseType = answer
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value)
    if (body) request.upload.onprogress = progress
    else request.onprogress = progress
    request.onload = () => {
      clearTimeout(timer)
      watched.answered()
      resolve(request)
    }
    request.onerror = end
    signal?.addEventListener('abort', () => fail('cancelled'))
    const watched = watchTransfer({ end, isLarge, repeats })
    alive()
    request.send(body)
  })

const transfer = (url: string, sending: Sending) => {
  const { method = 'GET', repeats = method === 'GET' } = sending
  const once = () => transferOnce(url, sending, repeats)
  return repeats ? outlive(once) : once()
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
