import { isLoggedIn } from '~/app/common/session'
import { fetchCode } from '~/app/frame/appVersion'
import { reportFault } from '~/app/frame/appFaults'

// A tap on a notice of the device brings the app forward and says which page it leads to.
globalThis.navigator?.serviceWorker?.addEventListener('message', ({ data }: MessageEvent<{ opens?: string }>) => {
  // A call rings by itself.
  const { opens } = data
  if (opens && opens !== '/' && isLoggedIn())
    void fetchCode(() => import('./openLink')).then(it => it.openAddress(opens), reportFault)
})
