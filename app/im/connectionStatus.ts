import { computed } from 'vue'
import { ConnectionStatus as Status } from '~/model/im'
import { client } from '.'
import { mostTries } from './plugin'
import { state } from './store'

/** What the user reads while the line isn't there. */
const waits: Record<number, string> = {
  [Status.ConnectionStatusConnecting]: '正在连接...',
  [Status.ConnectionStatusLogout]: '自动登录中',
  [Status.ConnectionStatusUnconnected]: '重新连接中',
  [Status.ConnectionStatusServerDown]: '重新连接中',
}

export const connectionStatusDesc = computed(() => {
  const { connectionStatus } = state.misc
  if (connectionStatus === Status.ConnectionStatusReceiveing) return '正在同步...'
  if (!(connectionStatus in waits)) return ''
  return client.tries.value >= mostTries ? '连接失败，请稍后点击重试' : waits[connectionStatus]
})

/** A tap on the status line, once all attempts are used up. */
export const manualReconnect = client.tryAgain
