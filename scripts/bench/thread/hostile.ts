import { once } from 'node:events'
import { Agent, get } from 'node:http'
import { connect } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { isMainThread, Worker, workerData } from 'node:worker_threads'
import { WebSocket } from 'ws'

export interface Person {
  token: string
  im: { id: string; token: string }
}
type Play = (port: number, free: Person, isOver: () => boolean) => void

/** Sends all that the line takes and reads nothing; whoever is thrown out comes again. */
const flood = (
  open: () => NodeJS.WritableStream & { destroy(): void },
  bytes: Buffer | string,
  isOver: () => boolean,
) => {
  const stream = open()
  const write = () => {
    if (isOver()) return stream.destroy()
    while (stream.write(bytes)) if (isOver()) return stream.destroy()
  }
  stream.on('drain', write)
  stream.on('error', () => {})
  stream.on('close', () => void (isOver() || setTimeout(flood, 5, open, bytes, isOver)))
  write()
}
const neverReads: Play = (port, _, isOver) =>
  flood(() => connect(port, '127.0.0.1').pause(), 'GET / HTTP/1.1\r\nHost: office\r\n\r\n'.repeat(1000), isOver)

/** A free account's line. */
const line = (
  { im }: Person,
  port: number,
  begin: (socket: WebSocket, ask: (name: string, question: object) => void) => void,
  isOver: () => boolean,
) => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/im`)
  let n = 0
  const ask = (name: string, question: object) =>
    socket.readyState === 1 && socket.send(JSON.stringify({ n: ++n, ask: name, ...question }))
  socket.on('open', () => {
    ask('hello', { token: im.token, clientId: im.id, platform: 2, position: 0, records: 0 })
    socket.once('message', () => begin(socket, ask))
  })
  socket.on('error', () => {})
  socket.on('close', () => void (isOver() || setTimeout(line, 5, { im }, port, begin, isOver)))
  const end = setInterval(() => isOver() && (clearInterval(end), socket.terminate()), 50)
}
const own = ({ im }: Person) => ({ type: 0, target: im.id, line: 0 })

export const plays: Record<string, Play> = {
  nobody: () => {},
  'a free account whose line says nothing, a million times': (port, free, isOver) => {
    // Masked by zeros: as short as a frame can be.
    const pongs = Buffer.from('8a8000000000', 'hex').toString('latin1').repeat(10_000)
    line(
      free,
      port,
      socket =>
        flood(
          () => (socket as unknown as { _socket: ReturnType<typeof connect> })._socket,
          Buffer.from(pongs, 'latin1'),
          () => isOver() || socket.readyState !== 1,
        ),
      isOver,
    )
  },
  'a free account that writes long messages to itself': (port, free, isOver) =>
    line(
      free,
      port,
      async (socket, ask) => {
        for (let at = 0; !isOver() && socket.readyState === 1; at++) {
          ask('send', {
            key: `long ${Date.now()} ${at}`,
            conversation: own(free),
            content: { type: 1, searchableContent: 'x'.repeat(49_000) },
          })
          if (at % 20 === 0 || socket.bufferedAmount > 1e6) await sleep(5)
        }
      },
      isOver,
    ),
  'and searches in them': (port, free, isOver) =>
    line(
      free,
      port,
      async (socket, ask) => {
        while (!isOver() && socket.readyState === 1) {
          ask('search', { word: `${'x'.repeat(99)}y` })
          await sleep(5)
        }
      },
      isOver,
    ),
  'a stranger who asks without reading': neverReads,
  'sixty of them': (port, free, isOver) => {
    for (let at = 0; at < 60; at++) neverReads(port, free, isOver)
  },
}

/** What a colleague waits for each answer meanwhile, the shortest first. */
export const waitsDuring = async (name: string, port: number, free: Person, colleague: Person, ms = 5000) => {
  // In a thread of its own: else whoever measures would wait for whoever floods.
  const others = new Worker(new URL(import.meta.url), { workerData: { name, port, free, ms } })
  await once(others, 'online')
  const end = performance.now() + ms
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  const headers = { authorization: `Bearer ${colleague.token}` }
  const waits: number[] = []
  while (performance.now() < end) {
    const begun = performance.now()
    await new Promise<void>((resolve, reject) =>
      get({ port, path: '/api/v1/user/person', headers, agent }, reply => reply.resume().once('end', resolve)).once(
        'error',
        reject,
      ),
    )
    waits.push(performance.now() - begun)
    await sleep(10)
  }
  agent.destroy()
  await others.terminate()
  await sleep(300)
  return waits.sort((one, other) => one - other)
}

if (!isMainThread) {
  const { name, port, free, ms } = workerData as { name: string; port: number; free: Person; ms: number }
  const end = performance.now() + ms
  plays[name](port, free, () => performance.now() > end)
}
