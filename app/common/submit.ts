import { TransferError } from '~/app/frame/http'
import { backPages, topPage, usePage } from '~/app/frame/pages'

/** One press at a time: the next one counts after a refusal, never while the page is about to leave. */
export const useSubmit = () => {
  const page = usePage()
  let busy = false
  return {
    async press(work: () => Promise<unknown>) {
      if (busy) return
      busy = true
      try {
        await work()
      } catch (error) {
        // The request wrapper has told of the lost network.
        if (!(error instanceof TransferError)) throw error
      } finally {
        busy = false
      }
    },
    /** Leaves the user time to read; whoever has gone on by then stays where they are. */
    leave: (after: number, go: () => unknown = backPages) =>
      new Promise<void>(resolve =>
        setTimeout(() => {
          if (topPage() === page) go()
          resolve()
        }, after),
      ),
  }
}
