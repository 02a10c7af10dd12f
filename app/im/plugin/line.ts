/*
 * Carries questions and answers over one WebSocket at a time. `ask` sends a number `n` and parks
 * its promise in `waiting`; the frame whose `re` has that number settles it, and frames with `say`
 * go to `said`. A dead or failing open socket ends in `drop`, which reports `lost`, whereas
 * `close` and `leave` end it without that report. Nothing here opens a socket again: calling
 * `open` is up to the owner.
 */
import { type Answer, type AskName, type Question, refusal, type Say } from '~/model/im/wire'

interface Events {
  said(frame: Say): void
  /** The socket is gone, by our will or not. */
  lost(): void
}

/** The socket to the message service: numbered questions, and what the service says by itself. */
export const createLine = (address: () => string, { said, lost }: Events) => {
  let socket: WebSocket | undefined
  // Never reset, so after a reconnect no new question gets the number of an old one.
  let last = 0
  let heard = 0
  const waiting = new Map<number, { resolve(answer: never): void; reject(error: LineError): void; timer: ReturnType<typeof setTimeout> }>()

  const close = () => {
    const old = socket
    socket = undefined
    if (!old) return
    // Without handlers the old socket's late close event can't reach `drop` and take down its
    // successor.
    old.onclose = old.onmessage = old.onerror = null
    old.close()
    for (const { reject, timer } of waiting.values()) {
      clearTimeout(timer)
      reject(new LineError(refusal.notConnected))
    }
    waiting.clear()
  }
  const drop = () => {
    if (!socket) return
    close()
    lost()
  }

  // A phone that slept doesn't know that its socket is dead.
  const check = () => {
    if (!line.isOpen()) return
    // After 46 s of silence the socket is dropped unasked; after 30 s a ping gets 8 s to be
    // answered.
    if (Date.now() - heard > 45_000) return drop()
    line.ask('ping', {}, 8_000).catch(drop)
  }
  setInterval(check, 20_000)
  globalThis.addEventListener?.('online', check)
  globalThis.document?.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && check())

  const line = {
    isOpen: () => socket?.readyState === 1,

    open: () =>
      new Promise<void>((resolve, reject) => {
        close()
        const opened = new WebSocket(address())
        socket = opened
        const timer = setTimeout(() => fail(), 10_000)
        const fail = () => {
          clearTimeout(timer)
          // A newer `open` may have replaced this attempt; then its timer rejects only its own
          // promise and leaves the new socket alone.
          if (socket === opened) close()
          reject(new LineError(refusal.notConnected))
        }
        opened.onerror = fail
        opened.onclose = fail
        opened.onopen = () => {
          clearTimeout(timer)
          opened.onclose = opened.onerror = drop
          heard = Date.now()
          resolve()
        }
        opened.onmessage = ({ data }) => {
          heard = Date.now()
          const frame = JSON.parse(data)
          if (frame.say) return said(frame)
          const asked = waiting.get(frame.re)
          // An answer that comes after its timeout finds no entry and is ignored.
          if (!asked) return
          waiting.delete(frame.re)
          clearTimeout(asked.timer)
          if (frame.error) asked.reject(new LineError(frame.error))
          else asked.resolve(frame as never)
        }
      }),

    ask: <Name extends AskName>(ask: Name, question: Question<Name>, patience = 15_000) =>
      new Promise<Answer<Name>>((resolve, reject) => {
        if (!line.isOpen()) return reject(new LineError(refusal.notConnected))
        const n = ++last
        const timer = setTimeout(() => {
          waiting.delete(n)
          reject(new LineError(refusal.timeout))
        }, patience)
        waiting.set(n, { resolve, reject, timer })
        socket!.send(JSON.stringify({ n, ask, ...question }))
      }),

    /** The goodbye leaves within the call. */
    leave(session: boolean) {
      if (line.isOpen()) socket!.send(JSON.stringify({ n: ++last, ask: 'goodbye', session }))
      close()
    },
    close,
  }
  return line
}

export class LineError extends Error {
  constructor(readonly code: number) {
    super(`refused ${code}`)
  }
}
