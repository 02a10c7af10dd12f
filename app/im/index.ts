import { Config } from '~/model/im'
import qln from './client'
import { avengineKit } from './client/avengine'
import { pttClient } from './client/ptt'
import { usePlugin } from './client/operations'
import { createPlugin } from './plugin'
import store from './store'

const plugin = createPlugin()
usePlugin(plugin)
qln.init()
avengineKit.use(plugin.calls)
if (avengineKit.isAVEngineKitEnable()) {
  avengineKit.init()
  for (const { uri, userName, password } of Config.ICE_SERVERS) avengineKit.addICEServer(uri, userName, password)
}
pttClient.use(plugin.talk)
if (pttClient.isPttClientEnable()) pttClient.init()
store.init()

export { default as qln, QlnManager } from './client'
export { avengineKit } from './client/avengine'
export { pttClient } from './client/ptt'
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
