import { watch } from 'vue'
import { loginApi } from '~/model/api'
import { Config } from '~/model/im'
import { reportFault } from '~/app/frame/appFaults'
import { isLookedAt } from '~/app/frame/attention'
import { inTab } from '~/app/frame/device'
import { storage } from '~/app/frame/storage'
import qln from './client'
import { avengineKit } from './client/callEngine'
import { usePlugin } from './client/operations'
import { pttClient } from './client/pushToTalk'
import { createPlugin } from './plugin'
import store from './store'
import { resetState } from './store/state'

const session = () => (storage.get('token') ? storage.get('imLoginResponse') : undefined)

/** A fresh token of the messages, for as long as somebody is logged in. */
const renew = async () => {
  const before = session()
  if (!before) return
  const reply = await loginApi
    .getImtoken({ clientId: plugin.getClientId(), platform: Config.getQLNPlatform(), inTab: inTab() })
    .catch(reportFault)
  if (reply?.code !== 0 || session()?.userId !== before.userId) return
  storage.set('imLoginResponse', { ...before, token: reply.data.token })
  return reply.data.token
}

const plugin = createPlugin(() => location.origin, renew)
usePlugin(plugin)
qln.init()
avengineKit.use(plugin.calls)
if (avengineKit.isAVEngineKitEnable()) {
  avengineKit.init()
  for (const { uri, userName, password } of Config.ICE_SERVERS) avengineKit.addICEServer(uri, userName, password)
}
pttClient.use(plugin.pushToTalk)
if (pttClient.isPttClientEnable()) pttClient.init()
store.init()

const { misc } = store.state
misc.isAppHidden = !isLookedAt.value
watch(isLookedAt, looked => {
  misc.isAppHidden = !looked
  if (looked) qln.clearAllNotification()
})

export { default as qln, QlnManager } from './client'
export { avengineKit } from './client/callEngine'
export { pttClient } from './client/pushToTalk'
export { otherWindow } from './plugin'
export { default as store } from './store'

/** The way in and out of messaging that the session goes. */
export const client = {
  /** The last user's messages are there before the first page reads them. */
  async ready() {
    await plugin.openLast()
    store._loadConversationList()
  },
  getClientId: () => qln.getClientId(),
  connect(userId: string, token: string) {
    // The chats of whoever was here before go at once, not only when the new ones have come.
    if (qln.getUserId() !== userId) resetState()
    qln.connect(userId, token)
  },
  /** `all`: nothing of the user stays on this device. */
  disconnect: (all = true) => qln.disconnect(all, all),
  tries: plugin.tries,
  tryAgain: plugin.tryAgain,
}
