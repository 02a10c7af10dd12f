import { watch } from 'vue'
import { ConversationType } from '~/model/im'
import { EndReason } from '~/model/im/callMembers'
import { isLookedAt } from '~/app/frame/attention'
import { toast } from '~/app/frame/dialogs'
import { backPages, openPage, topPage } from '~/app/frame/pages'
import { showAbovePages } from '~/app/frame/showAbovePages'
import { avengineKit, qln } from '~/app/im'
import { type CallSession, CallState } from '~/app/im/client/callEngine'
import { clearNotices, notify } from '~/app/im/plugin/deviceNotices'
import FloatingCall from './FloatingCall.vue'

const pageFor: Record<number, '/pages/voip/Single' | '/pages/voip/Multi' | undefined> = {
  [ConversationType.Single]: '/pages/voip/Single',
  [ConversationType.Group]: '/pages/voip/Multi',
}
const isCallPage = (path?: string) => Object.values<string | undefined>(pageFor).includes(path ?? '')

/** Opens the page of a call. */
export const showCall = (session: CallSession) => {
  const path = pageFor[session.conversation.type]
  return path && !isCallPage(topPage()?.route.path) ? openPage(path, { session: JSON.stringify(session) }) : undefined
}
/** Lies above all pages, and goes with its call. */
const float = () => showAbovePages(FloatingCall)

/** Where the page would go without a word that explains it. */
const endings: Record<number, string> = {
  [EndReason.RemoteBusy]: '对方正在通话中',
  [EndReason.AcceptByOtherClient]: '已在其他设备接听',
  [EndReason.SignalError]: '呼叫失败，请稍后再试',
  [EndReason.RemoteNetworkError]: '网络已断开，通话结束',
  [EndReason.MediaError]: '麦克风或摄像头无法使用，请关闭其他应用后重试',
  [EndReason.RoomDestroyed]: '您已不在群聊中，通话结束',
}

/** A tap on it brings the app forward, where the call's page lies open. */
const notice = '/'

avengineKit.avengineCallback = {
  onReceiveCall(given) {
    const session: CallSession = typeof given === 'string' ? JSON.parse(given) : given
    void showCall(session)
    if (!isLookedAt.value)
      void notify(qln.getUserDisplayName(session.inviter), session.audioOnly ? '[语音通话]' : '[视频通话]', notice)
  },
  didMinimize: float,
  didCallEnded(reason) {
    void clearNotices(notice)
    toast(endings[reason])
    if (isCallPage(topPage()?.route.path)) backPages()
  },
}

// It may be older than this page: it rang before the screens were there, or was minimised when the page was reloaded.
const resume = () => {
  const session = avengineKit.currentCallSession()
  if (!session || isCallPage(location.pathname)) return
  if (session.state === CallState.STATUS_INCOMING) avengineKit.avengineCallback?.onReceiveCall(session)
  else float()
}
// There may be no pages yet to lie above.
if (topPage()) resume()
else watch(topPage, resume, { once: true })
