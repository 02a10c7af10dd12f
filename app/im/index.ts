import qln from './client'
import { usePlugin } from './client/facade'
import { createPlugin } from './plugin'

const plugin = createPlugin()
usePlugin(plugin)
qln.init()

export { default as qln, QlnManager } from './client'
export { elsewhere } from './plugin'

let isLeaving = false

/** The way in and out of messaging that the session goes. */
export const client = {
  /** The last user's messages are there before the first page reads them. */
  ready: () => plugin.openLast(),
  getClientId: () => qln.getClientId(),
  connect(userId: string, token: string) {
    if (!isLeaving) qln.connect(userId, token)
  },
  disconnect: (all = true) => qln.disconnect(all, all),
  /** While the user logs out nothing may connect them again. */
  leaving: (on: boolean) => void (isLeaving = on),
  isLeaving: () => isLeaving,
}
