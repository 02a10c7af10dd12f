/**
 * Keeps the browser's history in step with the page stack. The browser carries out moves later than
 * they are asked for, so ours wait in a queue; a move that nobody asked for is the user's.
 */
export interface Mark {
  /** Place in the history, counted from the app's first entry. */
  at: number
  page: number
  path: string
  /** JSON text: long values stay out of the address bar. */
  query: string
}

let at = 0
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
    const timer = setTimeout(done, 500)
    arrived = done
    history.go(steps)
  })

export const place = () => at

export const push = (mark: Omit<Mark, 'at'>) => {
  const entry = { ...mark, at: ++at }
  later(() => history.pushState(entry, '', mark.path))
}

export const replace = (mark: Omit<Mark, 'at'>) => {
  const entry = { ...mark, at }
  later(() => history.replaceState(entry, '', mark.path))
}

export const back = (steps: number) => {
  const real = Math.min(steps, at)
  if (!real) return
  at -= real
  later(() => travel(-real))
}

/** `moved` hears of the user's own moves: how far back (forward is negative) and where to; false refuses. */
export const listen = (moved: (steps: number, mark: Mark | null) => boolean) => {
  addEventListener('popstate', event => {
    if (arrived) return arrived()
    const mark = event.state as Mark | null
    const steps = at - (mark?.at ?? 0)
    if (!steps) return
    if (moved(steps, mark)) at -= steps
    else later(() => travel(steps))
  })
}

/** Where a reload left off; undefined on a first visit. */
export const resume = (): Mark | undefined => {
  const mark = history.state as Mark | null
  if (typeof mark?.at !== 'number') return
  at = mark.at
  return mark
}
