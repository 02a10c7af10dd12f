import { type Conversation, ConversationType } from '~/model/im'
import { mostInCall } from '~/model/im/callLimits'
import { $pickUsers } from '~/app/features/chat'
import { toast } from '~/app/frame/dialogs'
import { topPage } from '~/app/frame/pages'
import { avengineKit } from '~/app/im'
import { type CallSession, CallState } from '~/app/im/client/callEngine'
import { store } from '~/app/im/store'
import { checkAVPermission } from './callPermission'
import { showCall } from './callPages'

const isFree = () => {
  if (!avengineKit.currentCallSession()) return true
  toast('您正在通话中')
}
const show = (session: CallSession | null) => {
  if (session) void showCall(session)
  else if (isFree()) toast('网络未连接，请稍后再试')
}

type Chat = Pick<Conversation, 'type' | 'target'>
/** Two press at the same moment: whose call comes later answers the other's, though its page has come in between. */
const isCalledBy = ({ type, target }: Chat) => {
  const session = avengineKit.currentCallSession()
  return (
    type === ConversationType.Single &&
    session?.state === CallState.STATUS_INCOMING &&
    !session.multiCall &&
    session.conversation.target === target
  )
}

/** For who picks whom to call, beside themselves and so many `others`. */
export const roomInCall = (others = 0) => ({
  left: mostInCall - 1 - others,
  full: `最多${mostInCall}人同时通话`,
})

/** Calls the other person of a chat, or those whom the user picks of a group. */
export const startCall = async (chat: Chat, audioOnly: boolean) => {
  const { type, target } = chat
  if (!isCalledBy(chat) && !isFree()) return
  const page = topPage()
  const isAllowed = await checkAVPermission(audioOnly)
  if (!isAllowed || (topPage() !== page && !isCalledBy(chat))) return
  if (type === ConversationType.Single) return show(avengineKit.startSingleCall(target, audioOnly))
  if (type !== ConversationType.Group) return
  $pickUsers({
    users: () => store.getGroupMemberUserInfos(target, false),
    showCategoryLabel: false,
    confirmTitle: '确认',
    room: roomInCall(),
    successCB(users) {
      const session = avengineKit.startMultiCall(
        target,
        users.map(({ uid }) => uid),
        audioOnly,
      )
      if (!session) return show(session)
      // The picker goes first. Refused meanwhile, the call has said so itself.
      setTimeout(() => avengineKit.currentCallSession() && show(avengineKit.currentCallSession()), 50)
    },
  })
}
