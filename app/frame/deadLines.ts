import { fetchPicturesAnew } from './pictures'

/*
 * A connection may die without a word, and the browser waits for it for minutes. Whoever hears nothing for a while has
 * doubts: the line of the messages is asked, or the office itself. What turns out to hang on a dead connection is ended,
 * and goes out again over a new one.
 */

const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** After so long without a word somebody asks whether the line is still there. */
const quiet = 2000
const longestPatience = 8000

/** The line of the messages knows first that the network has died: it is asked, and hears what gets through. */
interface MessageLine {
  /** Asks whether somebody is there; false while it is closed itself. */
  check(patience: number): boolean
  alive(): void
}
let line: MessageLine = { check: () => false, alive() {} }
export const watchLine = (its: MessageLine) => void (line = its)

// ——— What is under way

interface Transfer {
  end(): void
  /** Answers may take their time beside it. */
  isLarge: boolean
  /** Sent twice it counts once. */
  repeats: boolean
}
/** When something was last heard of each. */
const underWay = new Map<Transfer, number>()
const hasLarge = () => [...underWay.keys()].some(({ isLarge }) => isLarge)
/** Code on its way, by when it was asked for: nobody hears how far it has come. */
const codes = new Set<{ begun: number }>()

/** When the office was last heard, and how long its last small answer took: a slow line is no dead one. */
let heard = 0
let pace = 500

/** Whoever transfers something tells how it goes. */
export const watchTransfer = (transfer: Transfer) => {
  const begun = Date.now()
  let doubts: ReturnType<typeof setTimeout>
  underWay.set(transfer, begun)
  const over = () => {
    clearTimeout(doubts)
    underWay.delete(transfer)
  }
  return {
    moved() {
      const now = Date.now()
      underWay.set(transfer, now)
      // Small answers come over new connections, too, while the line itself is dead.
      if (transfer.isLarge) {
        line.alive()
        heard = now
      }
      clearTimeout(doubts)
      doubts = doubt()
    },
    answered() {
      over()
      heard = Date.now()
      if (!transfer.isLarge) pace = heard - begun
    },
    over,
  }
}

let died = 0
/** What hung on a line that has died goes out again. */
export const outlive = async <T>(work: () => Promise<T>): Promise<T> => {
  const before = died
  const timer = doubt()
  try {
    return await work()
  } catch (error) {
    if (died === before) throw error
    return outlive(work)
  } finally {
    clearTimeout(timer)
  }
}
/** The same for code that the browser fetches. */
export const insist = async <T>(load: () => Promise<T>): Promise<T> => {
  const code = { begun: Date.now() }
  codes.add(code)
  return outlive(load).finally(() => codes.delete(code))
}

// ——— What is ended, to begin anew

/** An office that is busy for everybody would never recover from phones that ask again and again: each time they wait twice as long. */
const shortest = 3000
let caution = shortest
let calm: ReturnType<typeof setTimeout>
const beMorePatient = () => {
  caution = Math.min(caution * 2, 4 * shortest)
  clearTimeout(calm)
  calm = setTimeout(() => (caution = shortest), 60_000)
}
const renew = (transfers: Iterable<Transfer>) => {
  died++
  beMorePatient()
  for (const { end } of [...transfers]) end()
}

/** On a first visit the worker comes later than what was asked for first. */
let workerSince = 0
globalThis.navigator?.serviceWorker?.addEventListener('controllerchange', () => (workerSince = Date.now()))

/** What the browser has opened beside a line that died is as dead, and would take minutes to say so: all begins anew, and nothing waits for one of the others. */
export const cutOff = () => {
  renew(underWay.keys())
  fetchPicturesAnew()
  const worker = globalThis.navigator?.serviceWorker?.controller
  if (worker) worker.postMessage({ isLineDead: true })
  // Nothing else ends code that doesn't come by the worker.
  if (!worker || [...codes].some(({ begun }) => begun < workerSince)) globalThis.stop?.()
  for (let others = 0; others < 6; others++) void isAnswered(1000)
}

// ——— Finding out

const doubt = () =>
  setTimeout(() => {
    const patience = Math.max(caution, hasLarge() ? longestPatience : 0)
    if (!line.check(patience)) void look(patience)
  }, quiet)

const isAnswered = async (patience: number) => {
  const asked = Date.now()
  return fetch('/', { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(patience) }).then(
    () => true,
    // A network that is away says so itself. And a phone that was too busy to look in time may have the answer.
    (error: Error) => error.name !== 'TimeoutError' || heard > asked || Date.now() - asked > patience + 500,
  )
}

let isLooking = false
let isAskedAgain = false
/** Without the line of the messages, as before a login and in a second window, a small question finds out. */
const look = async (patience: number): Promise<void> => {
  if (isLooking) return void (isAskedAgain = true)
  isLooking = true
  isAskedAgain = false
  const begun = Date.now()
  if (await isAnswered(Math.min(patience + 4 * pace, longestPatience))) await renewSilent(begun)
  else {
    cutOff()
    if (!(await isAnswered(longestPatience))) for (const { end, isLarge } of [...underWay.keys()]) if (!isLarge) end()
  }
  isLooking = false
  if (isAskedAgain && underWay.size) await look(patience)
}

let renewed = 0
/** The office answers beside them: their connection alone has died. Or it takes its time, and another try soon after is no help. */
const renewSilent = async (since: number) => {
  await pause(quiet)
  if (since - renewed <= 20_000) return
  const silent = [...underWay].filter(([it, heard]) => it.repeats && !it.isLarge && heard < since).map(([it]) => it)
  if (silent.length) {
    renewed = since
    renew(silent)
  }
  const isCodeSilent = () => [...codes].some(({ begun }) => begun < since)
  if (isCodeSilent()) await pause(longestPatience)
  if (isCodeSilent() && !hasLarge()) {
    renewed = since
    cutOff()
  }
}
