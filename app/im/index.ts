import qln from './client'
import { usePlugin } from './client/operations'
import { createPlugin } from './plugin'
import store from './store'

const plugin = createPlugin()
usePlugin(plugin)
qln.init()
store.init()

export { default as qln, QlnManager } from './client'
export { elsewhere } from './plugin'
export { default as store } from './store'

let isLeaving = false

/** The way in and out of messaging that the session goes. */
export const client = {
  /** The last user's messages are there before the first page reads them. */
  async ready() {
    await plugin.openLast()
    store._loadConversationList()
  },
  setHidden(hidden: boolean) {
    store.state.misc.isAppHidden = hidden
    if (!hidden) qln.clearAllNotification()
  },
  getClientId: () => qln.getClientId(),
  connect(userId: string, token: string) {
    if (!isLeaving) qln.connect(userId, token)
  },
  disconnect: (all = true) => qln.disconnect(all, all),
  /** While the user logs out nothing may connect them again. */
  leaving: (on: boolean) => void (isLeaving = on),
  isLeaving: () => isLeaving,
}
