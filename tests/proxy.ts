import { createServer as createRefusal } from 'node:http'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { afterAll, afterEach, beforeAll } from 'vitest'

/** Stands between phones and the office, as a company's proxy or a provider's router does, and has bad days. */
export const openProxy = async (office: string) => {
  const { hostname, port } = new URL(office)
  const refusal = createRefusal((_, reply) =>
    reply.writeHead(502, { 'content-type': 'text/html' }).end('<h1>502 Bad Gateway</h1>'),
  )
  const ends = new Set<Socket>()
  const know = (end: Socket) => {
    ends.add(end)
    end.on('error', () => {}).on('close', () => ends.delete(end))
  }
  const cut = () => {
    for (const end of ends) end.destroy()
  }
  let says: 'all' | 'refusals' | 'nothing' = 'all'
  let delay = 0
  let carried = 0
  const server = createServer(phone => {
    know(phone)
    if (says === 'refusals') refusal.emit('connection', phone)
    if (says !== 'all') return
    const line = connect(Number(port), hostname)
    know(line)
    setTimeout(() => {
      phone.pipe(line).pipe(phone)
      for (const end of [phone, line]) end.on('data', ({ length }: Buffer) => (carried += length))
    }, delay)
    phone.on('close', () => line.destroy())
    line.on('close', () => phone.destroy())
  })
  await new Promise<void>(resolve => server.listen(0, resolve))
  return {
    address: `http://localhost:${(server.address() as AddressInfo).port}`,
    /** The office stops: whoever asks reads "502 Bad Gateway", until `back`. */
    away() {
      says = 'refusals'
      cut()
    },
    /** Lines that are open die without a word, or `answers` alone get lost; new ones are served, or `all` are taken and never answered. */
    silence({ all = false, answers = false } = {}) {
      says = all ? 'nothing' : 'all'
      for (const end of ends) if (!answers || end.remotePort === Number(port)) end.unpipe().pause()
    },
    /** From now on each line needs so many ms for its first word. */
    slow(ms: number) {
      delay = ms
      cut()
    },
    /** Bytes of both directions since the last look. */
    carried() {
      const all = carried
      carried = 0
      return all
    },
    back() {
      says = 'all'
      delay = 0
      cut()
    },
    close() {
      server.close()
      cut()
    },
  }
}

/** One for all tests of a file: whatever becomes of a test, the next one finds it as good as new. */
export const badLine = (office: () => string) => {
  const line = {} as Awaited<ReturnType<typeof openProxy>>
  beforeAll(async () => void Object.assign(line, await openProxy(office())))
  afterEach(() => line.back())
  afterAll(() => line.close?.())
  return line
}
