import { onPageClose } from '~/app/frame/pageEvents'
import { backPages } from '~/app/frame/pages'

/** Closes the page, then does what it was for: after a reload the browser takes a moment to lead back. */
export const useCloseThen = () => {
  let last = () => {}
  onPageClose(() => last())
  return (work: () => void) => {
    last = work
    backPages()
  }
}
