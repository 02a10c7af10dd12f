import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { type AskName, largestFrame, type Question, refusal, type Say, type Welcome } from '~/model/im/wire'
import { readJson } from '~/model/records/json'
import { nowWorkingFor } from '~/server/core/jobs/blockedThread'
import type { ConnectedPhones, Device } from './connectedPhones'
import { requestSchemas } from './requestSchemas'
import { openSendingLimit } from './sendingLimit'
import type { Tokens } from './tokens'
import type { Welcomes } from './welcome'

interface Parts {
  tokens: Tokens
  devices: ConnectedPhones
  welcomes: Welcomes
  answer(ask: AskName, question: unknown, device: Device, reply: (answer: object) => void): void
}

/** Whoever hasn't said by then who they are is no phone of ours. */
const longestUnknown = 10_000
/** A first frame needs no more, and nobody knows yet who sends it. */
const longestHello = 4096
/** So much of a line may wait for its answers, in bytes and with something for each ask: the next ones are read after them. */
const [mostUnanswered, eachAsk] = [64_000, 1000]

/** Frames in a row that say nothing: browsers send none unasked. */
const mostEmpty = 100

/** A phone waits for its greeting or reads no answers, or its person is ahead of what they may send. */
type Reason = 'greeting' | 'answers' | 'pace'

/** Hands on a line's frames one by one. Held for any reason, no more is read of it, and what has arrived waits. */
const openReader = (socket: WebSocket, isKnown: () => boolean, hear: (data: Buffer) => void) => {
  const reasons = new Set<Reason>()
  const unread: Buffer[] = []
  const take = (data: Buffer) => {
    if (reasons.size) unread.push(data)
    else hear(data)
  }
  return {
    take,
    hold(reason: Reason) {
      reasons.add(reason)
      // Only while a line is read it shows that its phone has gone again; a stranger's ends before much has come.
      if (isKnown()) socket.pause()
    },
    goOn(reason: Reason) {
      if (!reasons.delete(reason) || reasons.size) return
      socket.resume()
      for (const data of unread.splice(0)) take(data)
    },
    forget: () => void (unread.length = 0),
  }
}

/** Cuts the line of whoever sends without end and says nothing: they would keep the others from being heard. */
const watchForNoise = (socket: WebSocket, line: Duplex, isKnown: () => boolean) => {
  let [bytes, empty] = [0, 0]
  const hearNothing = () => {
    empty++
    if (empty > mostEmpty) socket.terminate()
  }
  line.on('data', (piece: Buffer) => {
    bytes += piece.length
    if (bytes > (isKnown() ? 2 * largestFrame : longestHello)) socket.terminate()
  })
  socket.on('ping', hearNothing)
  socket.on('pong', hearNothing)
  return {
    heardSomething() {
      bytes = empty = 0
    },
  }
}

/** The lines of phones: who is there, what they ask, and how much of it is read at once. */
export const openConnections = ({ tokens, devices, welcomes, answer }: Parts) => {
  const sendingLimit = openSendingLimit()

  /** Once the office opens again all phones come back at the same moment: whoever asks for something isn't kept behind them. */
  const arrivals: (() => void)[] = []
  const greetNext = () => {
    nowWorkingFor('a phone that connects')
    arrivals.shift()!()
    if (arrivals.length) setImmediate(greetNext)
  }
  const greetInTurn = (greet: () => void) => {
    if (arrivals.push(greet) === 1) setImmediate(greetNext)
  }

  return (socket: WebSocket, line: Duplex) => {
    let device: Device | undefined
    const unknown = setTimeout(() => {
      if (!device) socket.close()
    }, longestUnknown)
    const isKnown = () => !!device
    const noise = watchForNoise(socket, line, isKnown)
    const reader = openReader(socket, isKnown, data => guarded(() => hear(data)))

    const hello = (asked: Question<'hello'>, reply: (answer: Welcome) => void) => {
      const token = tokens.find(asked.token)
      const met = token && token.clientId === asked.clientId ? welcomes.greet(socket, line, token, asked) : -1
      if (typeof met === 'number') {
        socket.send(JSON.stringify({ say: 'bye', status: met } satisfies Say))
        return socket.close()
      }
      clearTimeout(unknown)
      device = met.device
      reply(met.welcome)
      devices.tellInParts(device, welcomes.introduce(device, met.welcome))
    }
    const goodbye = (from: Device, { session }: Question<'goodbye'>) => {
      if (session) tokens.end(from.userId, from.clientId)
      devices.close(from)
    }

    let unanswered = 0
    const isAnswered = (weight: number) => {
      unanswered -= weight
      if (!unanswered) reader.goOn('answers')
    }

    /** A full disk, say: that ends one line, not the office. */
    const guarded = (work: () => void) => {
      try {
        work()
      } catch (error) {
        console.error('im', error)
        socket.close()
      }
    }
    const hear = (data: Buffer) => {
      const frame = readJson(data) as { n: number; ask: AskName } | null | undefined
      if (!frame) return socket.close()
      const { n, ask } = frame
      const weight = data.length + eachAsk
      unanswered += weight
      if (unanswered > mostUnanswered) reader.hold('answers')
      const reply = (answer: object) => {
        const text = JSON.stringify({ re: n, ...answer })
        // What was wrong is answered at once, but has cost its time, too. Whoever doesn't read the answers asks no more.
        const left = () => setImmediate(isAnswered, weight)
        if (device) devices.tell(device, text, left)
        else if (socket.readyState === 1) socket.send(text, left)
      }
      if (device) {
        device.lastHeard = Date.now()
        const ahead = sendingLimit(device.person, data.length)
        if (ahead) {
          reader.hold('pace')
          setTimeout(reader.goOn, ahead, 'pace')
        }
      }
      if (!Object.hasOwn(requestSchemas, ask)) return reply({ error: refusal.notSupported })
      nowWorkingFor(`the message service's "${ask}"`)
      const question = requestSchemas[ask].safeParse(frame)
      if (!question.success) return reply({ error: refusal.badRequest })
      if (ask === 'hello') {
        const greet = () => hello(question.data as Question<'hello'>, reply)
        if (device) return greet()
        clearTimeout(unknown)
        reader.hold('greeting')
        return greetInTurn(() => {
          if (socket.readyState === 1) guarded(greet)
          reader.goOn('greeting')
        })
      }
      if (!device) return socket.close()
      if (ask === 'goodbye') return goodbye(device, question.data as Question<'goodbye'>)
      answer(ask, question.data, device, reply)
    }
    socket.on('message', (data: Buffer) => {
      if (device) noise.heardSomething()
      reader.take(data)
    })
    socket.on('close', () => {
      reader.forget()
      clearTimeout(unknown)
      if (device) devices.close(device)
    })
    socket.on('error', () => socket.terminate())
  }
}
