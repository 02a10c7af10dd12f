import { type Answer, type AskName, largestFrame, type Question, refusal, type Say } from '~/model/im/wire'
import { NoFault, reportFault } from '~/app/frame/appFaults'

interface Events {
  said(frame: Say): void
  /** The socket broke, not by our will, or it has died without a word. */
  lost(isSilent: boolean): void
}

export class LineError extends NoFault {
  constructor(readonly code: number) {
    super(`refused ${code}`)
  }
}

export const codeOf = (error: unknown) => {
  reportFault(error)
  return error instanceof LineError ? error.code : refusal.serverFault
}

const opening = 0
/** After so long without an answer somebody asks whether the line is still there. */
const quiet = 4000
/** The office hangs up on whoever says nothing for so long. */
const silence = 65_000

const unpack = (bytes: ArrayBuffer) =>
  new Response(new Blob([bytes]).stream().pipeThrough(new DecompressionStream('gzip'))).text()

/** The socket to the message service: numbered questions, and what the service says by itself. */
export const createLine = (address: () => string, { said, lost }: Events) => {
  let socket: WebSocket | undefined
  let last = opening
  let heard = 0
  /** Where a socket takes its time to open, a large frame takes some times as long, and nothing is heard before its end. */
  let pace = 0
  const waiting = new Map<
    number,
    { resolve(answer: never): void; reject(error: LineError): void; timer: ReturnType<typeof setTimeout> }
  >()

  /** On a slow line an answer waits behind all that was said before it: as long as something comes, it may still come. */
  const answerTo = <T>(n: number, patience: number) =>
    new Promise<T>((resolve, reject) => {
      const asked = Date.now()
      const wait = (ms: number) => {
        const due = Date.now() + ms
        return setTimeout(() => look(Date.now() - due > 500), ms)
      }
      // Late itself, the phone had other work or slept: what has come meanwhile isn't read yet.
      const look = (isLate: boolean) => {
        const left = isLate ? patience : Math.max(asked, heard) + patience - Date.now()
        const mine = waiting.get(n)
        if (left > 0 && mine) {
          mine.timer = wait(left)
          return
        }
        waiting.delete(n)
        reject(new LineError(refusal.timeout))
      }
      waiting.set(n, { resolve, reject, timer: wait(patience) })
    })
  const answer = ({ re, error, ...rest }: { re: number; error?: number }) => {
    const asked = waiting.get(re)
    if (!asked) return
    waiting.delete(re)
    clearTimeout(asked.timer)
    if (error) asked.reject(new LineError(error))
    else asked.resolve(rest as never)
  }

  const close = () => {
    const old = socket
    socket = undefined
    if (!old) return
    old.onopen = old.onmessage = old.onclose = old.onerror = null
    old.close()
    for (const re of [...waiting.keys()]) answer({ re, error: refusal.notConnected })
  }
  const drop = (broken?: WebSocket, isSilent = false) => {
    if (!socket || socket !== broken) return
    const wasOpen = !waiting.has(opening)
    close()
    if (wasOpen) lost(isSilent)
  }

  // After a sleep or a change of networks a socket may be dead, and look open until somebody asks.
  const check = (patience: number) => {
    const checked = socket
    if (!line.isOpen()) return false
    if (Date.now() - heard > silence) drop(checked, true)
    else line.ask('ping', {}, patience + pace).catch(() => drop(checked, true))
    return true
  }
  let looked = 0
  setInterval(() => {
    // Each word keeps a phone's radio awake for some ten seconds: one that nobody looks at asks half as often.
    if (globalThis.document?.hidden && Date.now() - looked < 30_000) return
    looked = Date.now()
    check(15_000)
  }, 20_000)
  const checkSoon = () => check(2000)
  for (const sign of ['online', 'offline']) globalThis.addEventListener?.(sign, checkSoon)
  ;(globalThis.navigator as { connection?: EventTarget } | undefined)?.connection?.addEventListener?.(
    'change',
    checkSoon,
  )
  globalThis.document?.addEventListener('visibilitychange', () => {
    if (!document.hidden) checkSoon()
  })

  const line = {
    isOpen: () => socket?.readyState === 1,
    isClosed: () => !socket,

    open() {
      close()
      const begun = Date.now()
      const opened = (socket = new WebSocket(address()))
      opened.onopen = () => {
        heard = Date.now()
        pace = Math.min((heard - begun) * 4, 12_000)
        answer({ re: opening })
      }
      opened.binaryType = 'arraybuffer'
      const take = (text: string) => {
        const frame = JSON.parse(text)
        // Whoever waits for an answer takes it before what was said after it.
        if (frame.say) queueMicrotask(() => socket === opened && said(frame))
        else if (socket === opened) answer(frame)
      }
      /** While one is unpacked, those after it wait. */
      let unpacking: Promise<void> | undefined
      // The office's last words, such as that another phone is logged in, count also where they wait for that.
      opened.onclose = opened.onerror = () => (unpacking ? void unpacking.then(() => drop(opened)) : drop(opened))
      opened.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
        heard = Date.now()
        if (typeof data === 'string' && !unpacking) return take(data)
        const text = typeof data === 'string' ? data : unpack(data)
        const own = (unpacking = Promise.all([text, unpacking])
          .then(([text]) => take(text))
          .catch(error => {
            reportFault(error)
            drop(opened)
          })
          .finally(() => {
            if (unpacking === own) unpacking = undefined
          }))
      }
      return answerTo<void>(opening, 10_000)
    },

    ask<Name extends AskName>(ask: Name, question: Question<Name>, patience = 15_000): Promise<Answer<Name>> {
      if (!line.isOpen()) {
        // A socket on its way out may take seconds to say so.
        if (socket?.readyState !== 0) drop(socket)
        return Promise.reject(new LineError(refusal.notConnected))
      }
      const n = ++last
      const frame = JSON.stringify({ n, ask, ...question })
      if (frame.length > largestFrame / 3 && new Blob([frame]).size > largestFrame)
        return Promise.reject(new LineError(refusal.tooLarge))
      socket!.send(frame)
      // A large one takes its time on a slow line.
      if (ask !== 'ping')
        setTimeout(
          () => {
            if (waiting.has(n) && Date.now() - heard > quiet) check(3000)
          },
          quiet + frame.length / 10,
        )
      return answerTo(n, patience)
    },

    /** The goodbye leaves within the call. */
    leave(session: boolean) {
      if (line.isOpen()) socket!.send(JSON.stringify({ n: ++last, ask: 'goodbye', session }))
      close()
    },
    close,
    check,
    /** Something else got through: what stands behind it may take longer. */
    alive() {
      heard = Date.now()
    },
  }
  return line
}

export type Line = ReturnType<typeof createLine>
