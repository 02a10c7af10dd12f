import type { Store } from '../core/database'

/** So many ms go into one write, then whoever asks for other things comes between. */
const longest = 15

interface Waiting {
  person: string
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

  const flush = (most = Infinity) => {
    const round = waiting
    if (!round.length) return
    const begun = performance.now()
    let written = 0
    let isKept = false
    try {
      store.atomic(() => {
        while (written < round.length && performance.now() - begun < most) round[written++].write()
      })
      isKept = true
    } catch (error) {
      console.error('im', error)
    }
    waiting = round.splice(written)
    if (waiting.length) {
      // Whoever took the time goes on after all others.
      const { person } = round.at(-1)!
      waiting = [...waiting.filter(other => other.person !== person), ...waiting.filter(other => other.person === person)]
      setImmediate(flush, longest)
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
    flush: () => flush(),
    soon(work: Waiting) {
      waiting.push(work)
      if (waiting.length === 1) setImmediate(flush, longest)
    },
    /** What was asked before goes first. */
    atomic<T>(work: () => T): T {
      flush()
      return atomic(work)
    },
  }
}

export type Rounds = ReturnType<typeof openRounds>
