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
/** Somebody without a company, and somebody with one. */
interface Hostile {
  free: Person
  employee: Person
}
type Play = (port: number, hostile: Hostile, isOver: () => boolean) => void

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

/** Of thousands of colleagues, and of years. */
const longest = ['user/im/organization', 'employee/list', 'message/notice/list?typeCode=NOTICE', 'application/list/me']

/** The line of an account, opened again whenever it ends. */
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

export const plays: Record<string, Play> = {
  nobody: () => {},
  'a free account whose line says nothing, a million times': (port, { free }, isOver) => {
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
  'an employee who writes long messages, searches in them and asks for the longest lists, all without end': (
    port,
    { employee },
    isOver,
  ) => {
    line(
      employee,
      port,
      async (socket, ask) => {
        const conversation = { type: 0, target: employee.im.id, line: 0 }
        for (let at = 0; !isOver() && socket.readyState === 1; at++) {
          const content = { type: 1, searchableContent: 'x'.repeat(49_000) }
          ask('send', { key: `long ${Date.now()} ${at}`, conversation, content })
          if (at % 10 === 0) ask('search', { word: `${'x'.repeat(99)}y` })
          if (at % 20 === 0 || socket.bufferedAmount > 1e6) await sleep(5)
        }
      },
      isOver,
    )
    const headers = { authorization: `Bearer ${employee.token}` }
    const read = async (path: string) => {
      while (!isOver())
        await fetch(`http://127.0.0.1:${port}/api/v1/${path}`, { headers }).then(it => it.text(), String)
    }
    for (let at = 0; at < 5; at++)
      for (const path of longest) void read(`${path}${path.includes('?') ? '&' : '?'}pageSize=-1&turn=${at}`)
  },
  'a stranger who asks without reading': neverReads,
  'sixty of them': (port, free, isOver) => {
    for (let at = 0; at < 60; at++) neverReads(port, free, isOver)
  },
}

/** What a colleague waits for each answer meanwhile, the shortest first. */
export const waitsDuring = async (name: string, port: number, hostile: Hostile, colleague: Person, ms = 5000) => {
  // In a thread of its own: else whoever measures would wait for whoever floods.
  const others = new Worker(new URL(import.meta.url), { workerData: { name, port, hostile, ms } })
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
  const { name, port, hostile, ms } = workerData as { name: string; port: number; hostile: Hostile; ms: number }
  const end = performance.now() + ms
  plays[name](port, hostile, () => performance.now() > end)
}
