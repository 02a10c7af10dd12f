/*
 * Starts a call from a chat: it checks that no other call runs, then the permission, then branches
 * by the type of the chat. A single chat is called at once, a group only after its members are
 * picked. Both ways end in show, which opens the page or says why there is none.
 */
import { type Conversation, ConversationType } from '~/model/im'
import { mostInCall } from '~/model/im/callLimits'
import { $pickUsers } from '~/app/features/chat'
import { here } from '~/app/frame/here'
import { toast } from '~/app/frame/dialogs'
import { avengineKit } from '~/app/im'
import type { CallSession } from '~/app/im/client/callEngine'
import { store } from '~/app/im/store'
import { checkAVPermission } from './permission'
import { showCall } from './screens'

const isFree = () => {
  if (!avengineKit.currentCallSession()) return true
  toast('您正在通话中')
}
const show = (session: CallSession | null) => {
  // Null can mean that a call has come up meanwhile: isFree then says so itself, and the network
  // is blamed only when no call runs.
  if (session) void showCall(session)
  else if (isFree()) toast('网络未连接，请稍后再试')
}

/** Calls the other person of a chat, or those whom the user picks of a group. */
export const startCall = async ({ type, target }: Pick<Conversation, 'type' | 'target'>, audioOnly: boolean) => {
  if (!isFree() || !(await here(checkAVPermission(audioOnly)))) return
  if (type === ConversationType.Single) return show(avengineKit.startSingleCall(target, audioOnly))
  if (type !== ConversationType.Group) return
  $pickUsers({
    users: store.getGroupMemberUserInfos(target, false),
    showCategoryLabel: false,
    confirmTitle: '确认',
    successCB(users) {
      // The caller takes a place too, so picking as many as the limit is already one too many.
      if (users.length >= mostInCall) return toast(`最多${mostInCall}人同时通话`)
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
