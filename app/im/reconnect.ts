import { computed, ref, watch } from 'vue'
import { loginApi } from '~/model/api'
import { Config, ConnectionStatus as Status } from '~/model/im'
import { storage } from '~/app/frame/storage'
import { client } from '.'
import qln from './client'
import { state } from './store'

const maxReconnectAttempts = 8
const baseReconnectInterval = 1000
const maxReconnectInterval = 30_000

/** Statuses that a new attempt may end, with what the user reads meanwhile. */
const waits: Record<number, string> = {
  [Status.ConnectionStatusConnecting]: '正在连接...',
  [Status.ConnectionStatusLogout]: '自动登录中',
  [Status.ConnectionStatusUnconnected]: '重新连接中',
  [Status.ConnectionStatusServerDown]: '重新连接中',
}

const errorIndex = ref(0)
let timer: ReturnType<typeof setTimeout> | undefined

/** Who is logged out, or on the way out, isn't connected again. */
const mayConnect = () => !!storage.get('token') && !client.isLeaving()

/** Fetches a fresh message token and connects with it. */
const renew = async () => {
  if (!mayConnect()) return
  const reply = await loginApi.getImtoken({ clientId: qln.getClientId(), platform: Config.getQLNPlatform() }).catch(() => undefined)
  const login = storage.get<{ userId: string; token: string }>('imLoginResponse')
  if (reply?.code !== 0 || !login || !mayConnect()) return
  client.connect(login.userId, reply.data.token)
  storage.set('imLoginResponse', { ...login, token: reply.data.token })
}

const attempt = () => {
  void renew()
  errorIndex.value++
}

const reset = () => {
  clearTimeout(timer)
  errorIndex.value = 0
}

export const connectionStatusDesc = computed(() => {
  const { connectionStatus } = state.misc
  if (connectionStatus === Status.ConnectionStatusReceiveing) return '正在同步...'
  if (!(connectionStatus in waits)) return ''
  return errorIndex.value >= maxReconnectAttempts ? '连接失败，请稍后点击重试' : waits[connectionStatus]
})

/** A tap on the status line, once all attempts are used up. */
export const manualReconnect = () => {
  if (errorIndex.value < maxReconnectAttempts) return
  reset()
  attempt()
}

/** Goes on as long as the session: each wait is twice the one before. */
export const keepConnected = () =>
  watch(
    [() => state.misc.connectionStatus, errorIndex],
    ([status]) => {
      clearTimeout(timer)
      if (status === Status.ConnectionStatusConnected) reset()
      else if (status in waits && errorIndex.value < maxReconnectAttempts)
        timer = setTimeout(() => mayConnect() && attempt(), Math.min(baseReconnectInterval * 2 ** errorIndex.value, maxReconnectInterval))
    },
    { immediate: true },
  )
