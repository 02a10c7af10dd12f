import { isLoggedIn } from '~/app/common/session'
import { fetchCode } from '~/app/frame/appVersion'
import { reportFault } from '~/app/frame/appFaults'
import { firstPageStands, whenThereIsRoom } from '~/app/frame/pages'

// A tap on a notice of the device brings the app forward and says which page it leads to, maybe while it still starts: whoever listens later than its first file never hears of it.
globalThis.navigator?.serviceWorker?.addEventListener('message', ({ data }: MessageEvent<{ opens?: string }>) => {
  // A call rings by itself.
  const { opens } = data
  if (opens && opens !== '/' && isLoggedIn())
    void firstPageStands
      .then(() => fetchCode(() => import('./openLink')))
      .then(it => whenThereIsRoom(() => it.openAddress(opens)), reportFault)
})
