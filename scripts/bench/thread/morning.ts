import type { ChildProcess } from 'node:child_process'
import { Agent } from 'node:http'
import { resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { WebSocket } from 'ws'
import { send, tell } from './asker'
import { arrival } from './sent'

interface Login {
  token: string
  im: { id: string; token: string }
}

/** Ten minutes before nine 20,000 people come: so many a second. */
const comers = 33
const seconds = 15
const chatting = 2000
/** Each of them writes as often, in ms. */
const pause = 10_000

/** A phone that was here yesterday opens its line for messages. */
const connect = (port: number, { im }: Login) =>
  new Promise<WebSocket>((resolve, reject) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/im`)
    socket.once('message', () => resolve(socket)).once('error', reject)
    socket.once('open', () =>
      socket.send(
        JSON.stringify({
          n: 1,
          ask: 'hello',
          token: im.token,
          clientId: im.id,
          platform: 2,
          position: Date.now() * 1000,
          records: Date.now(),
        }),
      ),
    )
  })

/** Everybody opens the app, reads what is new and clocks in, while others chat: how long each answer took, in ms. */
export const morning = async (office: ChildProcess, port: number, company: number, people: number[]) => {
  const logins = await tell<Login[]>(office, {
    open: people.slice(0, chatting + comers * seconds).map(userId => ({ userId, organizationId: company })),
  })
  await tell(office, { held: true })
  const writers = logins.slice(0, chatting).map(({ im }) => im)
  const chat = new Worker(resolve('scripts/bench/load.mjs'))
  const pairs = Array.from({ length: chatting / 2 }, (_, at) => [writers[at * 2], writers[at * 2 + 1]])
  const chatted = new Promise<number[]>(done => chat.once('message', done))
  chat.postMessage({
    work: 'quiet',
    given: { target: { port, isOffice: true }, pairs, every: pause, ms: (seconds + 3) * 1000 },
  })
  await sleep(5000)

  const before = await tell<number>(office, { look: false })
  const begun = performance.now()
  const times: number[] = []
  const lines: WebSocket[] = []
  const refused: string[] = []
  const timed = async <T>(work: Promise<T>) => {
    const begun = performance.now()
    const found = await work
    times.push(performance.now() - begun)
    return found
  }
  const come = async (login: Login) => {
    const agent = new Agent({ keepAlive: true, maxSockets: 2 })
    lines.push(await timed(connect(port, login)))
    for (const [method, path, body] of arrival(company)) {
      const { code, msg } = await timed(
        send(
          port,
          method,
          `/api/v1/${path}`,
          { authorization: `Bearer ${login.token}`, id: String(company) },
          body && JSON.stringify(body),
          agent,
        ),
      )
      // No rule lets everybody clock in.
      if (code) refused.push(`${method} ${path}: ${code} ${msg}`)
    }
    agent.destroy()
  }
  const arriving: Promise<void>[] = []
  for (const login of logins.slice(chatting)) {
    arriving.push(come(login))
    await sleep(1000 / comers)
  }
  await Promise.all(arriving)
  const busy = ((await tell<number>(office, { look: true })) - before) / (performance.now() - begun)
  if (refused.length > arriving.length / 2) throw new Error(refused[0])
  const messages = await chatted
  for (const line of lines) {
    line.close()
    await sleep(1)
  }
  await chat.terminate()
  return {
    busy,
    answers: times.sort((one, other) => one - other),
    messages: messages.sort((one, other) => one - other),
  }
}
