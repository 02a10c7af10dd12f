import { watch } from 'vue'
import { networkReturns } from './pictures'

/** Until then, or until there is a way to the office again: in a cellar phones mostly believe that they are online. */
const pause = (ms: number, signal?: AbortSignal) =>
  new Promise<void>(resolve => {
    const heard = new AbortController()
    const end = () => {
      clearTimeout(timer)
      stop()
      heard.abort()
      resolve()
    }
    const timer = setTimeout(end, ms)
    const stop = watch(networkReturns, end, { flush: 'sync' })
    signal?.addEventListener('abort', end, { signal: heard.signal })
  })

interface How {
  /** Another try may do. */
  mayPass(error: unknown): boolean
  /** ms; each wait is twice the one before, up to this. */
  longest: number
  onWait?: () => void
  /** Ends a wait. */
  signal?: AbortSignal
}

/** Again and again, less and less often; `work` calls `moved` when it has come further than the last time. */
export const untilItWorks = async <T>(
  work: (moved: () => void) => Promise<T>,
  { mayPass, longest, onWait, signal }: How,
): Promise<T> => {
  for (let wait = 1000; ; wait = Math.min(wait * 2, longest)) {
    try {
      return await work(() => (wait = 1000))
    } catch (error) {
      if (!mayPass(error)) throw error
    }
    onWait?.()
    await pause(wait, signal)
  }
}
