import { type Component, markRaw, shallowReactive } from 'vue'
import { closeOnBackKey } from './backKey'
import { fetchCode } from './appVersion'
import { showLoading, toast } from './dialogs'
import { failureText } from './appFaults'
import { type Page, topPage } from './pages'

interface How {
  /** A tap beside it doesn't close it: there is work in it. */
  stays?: boolean
  /** It goes once another page comes: it holds the camera, which a call may want. */
  isFleeting?: boolean
}
interface Overlay extends How {
  id: number
  page: unknown
  content: Component
  props: object
  answer(value: unknown): void
}
export const openSheets = shallowReactive<Overlay[]>([])
let last = 0

/** Shows a sheet of a page's own above all pages; it emits `answer`. undefined when the user gives it up. */
export const showSheet = <T>(content: Component, props: object = {}, how: How = {}) =>
  new Promise<T | undefined>(resolve => {
    const overlay: Overlay = {
      id: ++last,
      page: topPage(),
      content: markRaw(content),
      props,
      ...how,
      answer(value) {
        // It can still be pressed while it leaves.
        if (!openSheets.includes(overlay)) return
        closed()
        openSheets.splice(openSheets.indexOf(overlay), 1)
        resolve(value as T | undefined)
      },
    }
    const closed = closeOnBackKey(() => overlay.answer(undefined), how)
    openSheets.push(overlay)
  })

/** Pages that wait for a sheet. */
const waiting = new Set<Page | undefined>()
/** One whose code loads at its first use: a second tap meanwhile opens no second one. */
export const loadSheet = async <T>(load: () => Promise<{ default: Component }>, props: object = {}, how?: How) => {
  const page = topPage()
  if (waiting.has(page)) return
  waiting.add(page)
  const hide = showLoading()
  const found = await fetchCode(load)
    .catch(error => toast(failureText(error)))
    .finally(() => (hide(), waiting.delete(page)))
  // It would lie over another page, and count for this one.
  return found && topPage() === page ? showSheet<T>(found.default, props, how) : undefined
}
