import { isLoggedIn } from '~/app/common/session'
import { openAddress } from './links'

// A tap on a notice of the device brings the app forward and says which page it leads to.
globalThis.navigator?.serviceWorker?.addEventListener('message', ({ data }: MessageEvent<{ opens?: string }>) => {
  // A call rings by itself.
  if (data.opens && data.opens !== '/' && isLoggedIn()) openAddress(data.opens)
})
