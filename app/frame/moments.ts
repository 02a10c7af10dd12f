import { onUnmounted } from 'vue'
import { type Page, usePage } from './pages'

const on = (moment: keyof Page['listeners']) => (listener: () => void) => {
  const { listeners } = usePage()
  listeners[moment].add(listener)
  onUnmounted(() => listeners[moment].delete(listener))
}

/** At the first opening, and each time the page has the screen again. */
export const onPageShow = on('show')
export const onPageHide = on('hide')
/** Near the end of what the page shows. */
export const onPageBottom = on('bottom')
export const onPullDown = on('refresh')
/** The button in the page's bar. */
export const onTitleButton = on('button')
