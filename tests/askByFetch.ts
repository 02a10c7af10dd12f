/** For the start of a page: what its app asks of the office passes through `fetch`, where a test can hold it up or answer it. */
export const askByFetch = () => {
  const { open, setRequestHeader, send } = XMLHttpRequest.prototype
  const asked = new WeakMap<XMLHttpRequest, { url: string; method: string; headers: Record<string, string> }>()
  Object.assign(XMLHttpRequest.prototype, {
    open(this: XMLHttpRequest, method: string, url: string) {
      asked.set(this, { url, method, headers: {} })
      open.call(this, method, url, true)
    },
    setRequestHeader(this: XMLHttpRequest, name: string, value: string) {
      asked.get(this)!.headers[name] = value
      setRequestHeader.call(this, name, value)
    },
    async send(this: XMLHttpRequest, body?: XMLHttpRequestBodyInit) {
      const { url, ...how } = asked.get(this)!
      if (!/\/(api|files)\//.test(url)) return send.call(this, body)
      try {
        const reply = await fetch(url, { ...how, body })
        const response = this.responseType === 'blob' ? await reply.blob() : await reply.text()
        const header = (name: string) => reply.headers.get(name)
        const answer = { status: reply.status, response, responseText: response, getResponseHeader: header }
        for (const [key, value] of Object.entries(answer)) Object.defineProperty(this, key, { value })
        this.onload?.(new ProgressEvent('load'))
      } catch {
        this.onerror?.(new ProgressEvent('error'))
      }
    },
  })
}

/** What the start of such a page finds in its window. */
export interface OfficeToRead {
  /** So many answers are on their way. */
  waiting: number
  /** In the place of the office, which is only read. */
  answers(path: string, method: string, how?: RequestInit): Promise<Response | undefined>
  /** What colleagues have made of a text that it tells. */
  changed?(text: string): string
  /** Of each record it says that its reader has filed it: only they may change it. */
  isFiledByReader?: boolean
}

/** For the start of a page that changes nothing: it asks as ever, but the test `answers` first, and there is no line for messages, since an account has but one. */
export const onlyRead = () => {
  const ask = window.fetch
  const office = Object.assign(window as unknown as OfficeToRead, { waiting: 0 })
  window.fetch = async (to, how) => {
    const [path, method] = [String(to), (how?.method ?? 'GET').toUpperCase()]
    // Without a line for messages the app would take a busy machine for a dead one, and begin anew.
    if (method === 'HEAD') return new Promise(() => {})
    if (!path.includes('/api/')) return ask(to, how)
    const answer = await office.answers(path, method, how)
    if (answer) return answer
    office.waiting++
    try {
      const told = await ask(to, how)
      if (!(office.changed || office.isFiledByReader) || !told.headers.get('content-type')?.includes('json'))
        return told
      // Where a plan has another shift by now, that one stands.
      const changed = (key: string, value: unknown) =>
        key === 'isApplicationUser' && office.isFiledByReader
          ? true
          : typeof value === 'string' && key !== 'shiftDate'
            ? (office.changed?.(value) ?? value)
            : value
      return Response.json(JSON.parse(await told.text(), changed))
    } finally {
      office.waiting--
    }
  }
  window.WebSocket = class extends EventTarget {
    close() {}
    send() {}
  } as unknown as typeof WebSocket
}
