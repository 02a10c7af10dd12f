import { onUnmounted } from 'vue'
import { topPage, usePage } from '~/app/frame/pages'
import { type Changed, whenChanged } from './changeSignals'

/** Reads again at once while the page has the screen. */
export const onChanged = (what: Changed, read: () => unknown) => {
  const page = usePage()
  onUnmounted(whenChanged(what, read, { isShown: () => topPage() === page }))
}
