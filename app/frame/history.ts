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
  /** JSON text: long values stay out of the address bar. */
  query: string
}

let at = 0
let launch = Date.now()
let queue: Promise<unknown> = Promise.resolve()
let arrived: (() => void) | undefined

const later = (move: () => unknown) => void (queue = queue.then(move, move))

const travel = (steps: number) =>
  new Promise<void>(resolve => {
    // A history that is shorter than we think must not stop the queue.
    const done = () => {
      clearTimeout(timer)
      arrived = undefined
      resolve()
    }
    const timer = setTimeout(done, 3000)
    arrived = done
    history.go(steps)
  })

export const place = () => at

type Shown = Omit<Mark, 'at' | 'launch'>

/** At once: whoever turns back before the browser knows of the page would leave the one below it, too. */
export const push = (mark: Shown) => {
  const entry = { ...mark, at: ++at, launch }
  later(() => history.pushState(entry, '', mark.path))
}

export const replace = (mark: Shown) => {
  const entry = { ...mark, at, launch }
  later(() => history.replaceState(entry, '', mark.path))
}

export const back = (steps: number) => {
  const real = Math.min(steps, at)
  if (!real) return
  at -= real
  later(() => travel(-real))
}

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
    const mark = event.state as Mark | null
    const steps = at - (mark?.at ?? 0)
    if (!steps) return
    const isOver = steps < 0 && mark?.launch !== launch
    if (!isOver && moved(steps, mark, event.hasUAVisualTransition)) at -= steps
    else later(() => travel(steps))
  })
}

/** Where a reload left off; undefined on a first visit. */
export const resume = (): Mark | undefined => {
  const mark = history.state as Mark | null
  if (typeof mark?.at !== 'number') return
  at = mark.at
  launch = mark.launch
  return mark
}
