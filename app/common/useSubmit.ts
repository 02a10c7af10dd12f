import { toast } from '~/app/frame/dialogs'
import { failureText } from '~/app/frame/appFaults'
import { FileGone } from '~/app/frame/files'
import { TransferError } from '~/app/frame/http'
import { finish } from '~/app/frame/history'
import { backPages, stack, topPage, usePage } from '~/app/frame/pages'
import { beginPress } from './request'
import { Refused } from './useRetry'

/** One press at a time, also where there is no page, as on a sheet. */
export const onePress = () => {
  let busy = false
  return async (work: () => Promise<unknown>) => {
    if (busy) return
    busy = true
    beginPress()
    try {
      await work()
    } catch (error) {
      // A lost network and a refusal have been told.
      if (!(error instanceof TransferError || error instanceof Refused))
        toast(error instanceof FileGone ? '文件已丢失，请重新选择' : failureText(error))
    } finally {
      busy = false
    }
  }
}

/** The next press counts after a refusal, never while the page is about to leave. */
export const useSubmit = () => {
  const page = usePage()
  return {
    press: onePress(),
    /** They may have gone elsewhere while something was asked. */
    isHere: () => topPage() === page,
    /** Leaves the user time to read; whoever has closed the page by then stays where they are. */
    leave: (after: number, go: () => unknown = backPages) =>
      new Promise<void>(resolve => {
        // A reload meanwhile would open the form again, empty, as if nothing had been sent.
        if (topPage() === page) finish()
        const end = () => {
          page.listeners.show.delete(later)
          // A call covers it: what was sent must not wait there to be sent again.
          if (topPage() !== page && stack.includes(page)) return void page.listeners.show.add(later)
          if (topPage() === page) {
            go()
            // Some go on with the next one.
            if (topPage() === page) finish(false)
          }
          resolve()
        }
        const later = () => setTimeout(end)
        setTimeout(end, after)
      }),
  }
}
