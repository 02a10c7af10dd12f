import type { Store } from '../../core/data/database'
import { nowWorkingFor } from '~/server/core/jobs/blockedThread'

/** So much of one person goes into one write, for hundreds may have to hear of each; and after so many ms the rest waits for the next. */
const [most, longest] = [50, 15]

interface Waiting {
  person: string
  write(): void
  /** Once it is on disk: answers and deliveries. */
  done(): void
  failed(): void
}

interface Parts {
  store: Store
  /** What devices are told in here leaves together. */
  together(work: () => void): void
}

/** All that arrived since the last write goes to disk together. */
export const openBatchedWrites = ({ store, together }: Parts) => {
  let waiting: Waiting[] = []

  /** Of somebody alone it takes all. */
  const flush = (only?: string) => {
    if (!waiting.length) return
    if (only === undefined) nowWorkingFor('messages on their way to the disk and to phones')
    const begun = performance.now()
    const [round, left]: Waiting[][] = [[], []]
    const served = new Map<string, number>()
    const kept = new Set<Waiting>()
    try {
      store.atomic(() => {
        for (const work of waiting) {
          const own = served.get(work.person) ?? 0
          if (only === undefined ? own === most || performance.now() - begun > longest : work.person !== only) {
            left.push(work)
            continue
          }
          served.set(work.person, own + 1)
          round.push(work)
          if (store.attempt('what somebody sent', () => work.write())) kept.add(work)
        }
      })
    } catch (error) {
      kept.clear()
      console.error('im', error)
    }
    left.push(...waiting.slice(round.length + left.length))
    // Whoever was served goes on after all others.
    waiting = [...left.filter(({ person }) => !served.has(person)), ...left.filter(({ person }) => served.has(person))]
    if (waiting.length) setImmediate(flush)
    together(() => {
      for (const work of round)
        try {
          if (kept.has(work)) work.done()
          else work.failed()
        } catch (error) {
          console.error('im', error)
        }
    })
  }

  return {
    /** Before somebody asks for what is done at once. */
    settle: (person: string) => flush(person),
    soon(work: Waiting) {
      waiting.push(work)
      if (waiting.length === 1) setImmediate(flush)
    },
  }
}

export type BatchedWrites = ReturnType<typeof openBatchedWrites>
