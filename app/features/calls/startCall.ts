import { type Conversation, ConversationType } from '~/model/im'
import { mostInCall } from '~/model/im/callLimits'
import { toast } from '~/app/frame/dialogs'
import { openPage, topPage } from '~/app/frame/pages'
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

/** Calls the other person of a chat, or those whom the user picks of a group. */
export const startCall = async (chat: Chat, audioOnly: boolean) => {
  const { type, target } = chat
  if (!isCalledBy(chat) && !isFree()) return
  const page = topPage()
  const isAllowed = await checkAVPermission(audioOnly)
  if (!isAllowed || (topPage() !== page && !isCalledBy(chat))) return
  if (type === ConversationType.Single) return show(avengineKit.startSingleCall(target, audioOnly))
  if (type !== ConversationType.Group) return
  void openPage('/pages/pick/PickUserPage', { purpose: 'call', target, audioOnly })
}

interface OfGroup {
  target?: string
  audioOnly?: boolean
}
const callIn = (group?: string) => {
  const session = avengineKit.currentCallSession()
  return session?.conversation.target === group ? session : undefined
}
const present = ({ target }: OfGroup) => {
  const call = callIn(target)
  return call ? avengineKit.getParticipantProfiles(call.callId).map(({ userId }) => userId) : []
}
const members = {
  users: ({ target }: OfGroup) => store.getGroupMemberUserInfos(target!, false),
  /** Beside the user themselves. */
  room: (query: OfGroup) => ({
    left: mostInCall - 1 - present(query).length,
    full: `最多${mostInCall}人同时通话`,
  }),
}

/** What members of a group are picked for, as the picker takes it. */
export const callPurposes = {
  call: {
    ...members,
    button: '确认',
    isPlain: true,
    done: (ids: string[], { target, audioOnly }: OfGroup) =>
      show(avengineKit.startMultiCall(target!, ids, !!audioOnly)),
  },
  invite: {
    ...members,
    button: '确定',
    fixed: present,
    done: (ids: string[], { target }: OfGroup) => avengineKit.inviteNewParticipant(callIn(target)?.callId ?? '', ids),
  },
}
