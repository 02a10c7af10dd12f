import { isLoggedIn } from '~/app/common/session'
import { fetchCode } from '~/app/frame/appVersion'
import { reportFault } from '~/app/frame/appFaults'
import { whenThereIsRoom } from '~/app/frame/pages'

// A tap on a notice of the device brings the app forward and says which page it leads to.
globalThis.navigator?.serviceWorker?.addEventListener('message', ({ data }: MessageEvent<{ opens?: string }>) => {
  // A call rings by itself.
  const { opens } = data
  if (opens && opens !== '/' && isLoggedIn())
    void fetchCode(() => import('./openLink')).then(it => whenThereIsRoom(() => it.openAddress(opens)), reportFault)
})
