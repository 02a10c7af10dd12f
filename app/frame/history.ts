/**
 * Keeps the browser's history in step with the page stack. The browser carries out moves later than
 * they are asked for, so ours wait in a queue; a move that nobody asked for is the user's.
 */
export interface Mark {
  /** Place in the history, counted from the app's first entry. */
  at: number
  /** Entries of an earlier launch lead to pages that are closed for good. */
  launch: number
  page: number
  path: string
  /** JSON text: the address bar says less. */
  query: string
  /** Whose page it is; an earlier version didn't say. */
  whose?: unknown
  /** What the page was for is done: it must not open again by itself. */
  isDone?: boolean
  /** Opened long after the last tap, as when a code was scanned. */
  isLate?: boolean
}

let at = 0
let launch = Date.now()
let queue: Promise<unknown> = Promise.resolve()
let arrived: (() => void) | undefined

const later = (move: () => unknown) => void (queue = queue.then(move, move))

/** Where the browser is. */
const markNow = () => history.state as Mark | null

/** Some arrivals are never told, as where a window opens at the same moment: the browser's own state shows them. */
const travel = (steps: number, to: number) =>
  new Promise<void>(resolve => {
    let looks = 0
    const done = () => {
      clearInterval(timer)
      arrived = undefined
      resolve()
    }
    // A history that is shorter than we think must not stop the queue.
    const timer = setInterval(() => (markNow()?.at === to || ++looks === 60) && done(), 50)
    arrived = done
    history.go(steps)
  })

export const place = () => at

type Shown = Omit<Mark, 'at' | 'launch'>

let lastTap = 0
globalThis.addEventListener?.('click', () => (lastTap = Date.now()), true)
/** After 10 s WebKit takes a page for one that nobody asked for: whoever goes back from there is led past the next one, too. */
const patience = 9000
const isLate: boolean[] = []
const remember = (mark: Mark) => (isLate[mark.at] = !!mark.isLate)

/** At once: whoever turns back before the browser knows of the page would leave the one below it, too. */
export const push = (mark: Shown, address = mark.path) => {
  const entry = { ...mark, at: ++at, launch, isLate: Date.now() - lastTap > patience }
  remember(entry)
  later(() => history.pushState(entry, '', address))
}

export const replace = (mark: Shown, address = mark.path) => {
  const entry = { ...mark, at, launch, isLate: isLate[at] }
  later(() => history.replaceState(entry, '', address))
}

export const back = (steps: number) => {
  const real = Math.min(steps, at)
  if (!real) return
  const to = (at -= real)
  later(() => travel(-real, to))
}

/** The page on top has done its work, and stays for a moment: whoever reloads it now goes on below. */
export const finish = (isDone = true) => later(() => history.replaceState({ ...markNow(), isDone }, ''))

/** One page is left, at the app's first entry. */
export const begin = (mark: Shown) => {
  back(at)
  launch++
  replace(mark)
}

export const reload = () => later(() => location.reload())

/**
 * `moved` hears of the user's own moves: how far back (forward is negative), where to, and whether the browser has drawn
 * the move itself; false refuses.
 */
export const listen = (moved: (steps: number, mark: Mark | null, isDrawn: boolean) => boolean) => {
  addEventListener('popstate', event => {
    if (arrived) return arrived()
    // Told late, it may have been followed by others.
    const mark = markNow()
    const steps = at - (mark?.at ?? 0)
    if (!steps) return
    if (steps > 1 && isLate[at]) return history.go(steps - 1)
    if (mark) remember(mark)
    const isOver = steps < 0 && (mark?.launch !== launch || mark.isDone)
    if (!isOver && moved(steps, mark, event.hasUAVisualTransition)) at -= steps
    else {
      const to = at
      later(() => travel(steps, to))
    }
  })
}

/** Where a reload left off; undefined on a first visit. */
export const resume = (): Mark | undefined => {
  const mark = markNow()
  if (typeof mark?.at !== 'number') return
  at = mark.at
  launch = mark.launch
  remember(mark)
  return mark
}
