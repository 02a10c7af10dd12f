import type { Store } from '../core/database'

interface Waiting {
  write(): void
  /** Once it is on disk: answers and deliveries. */
  done(): void
  failed(): void
}

interface Parts {
  store: Store
  /** One transaction, with what has to follow it. */
  atomic<T>(work: () => T): T
  /** What devices are told in here leaves together. */
  together(work: () => void): void
}

/** All that arrived since the last write goes to disk together. */
export const openRounds = ({ store, atomic, together }: Parts) => {
  let waiting: Waiting[] = []

  const flush = () => {
    const round = waiting
    if (!round.length) return
    waiting = []
    let isKept = false
    try {
      store.atomic(() => round.forEach(({ write }) => write()))
      isKept = true
    } catch (error) {
      console.error('im', error)
    }
    together(() => {
      for (const { done, failed } of round)
        try {
          if (isKept) done()
          else failed()
        } catch (error) {
          console.error('im', error)
        }
    })
  }

  return {
    flush,
    soon(work: Waiting) {
      waiting.push(work)
      if (waiting.length === 1) setImmediate(flush)
    },
    /** What was asked before goes first. */
    atomic<T>(work: () => T): T {
      flush()
      return atomic(work)
    },
  }
}

export type Rounds = ReturnType<typeof openRounds>
