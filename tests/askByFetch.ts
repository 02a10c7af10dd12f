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
