import type { CallStartMessageContent } from '~/model/im/callContents'
import { MessageContentType as Type, MessageStatus } from '~/model/im/constants'
import { KickoffGroupMemberNotification } from '~/model/im/groupNotices'
import { readCall, withOutcome } from '~/model/im/callMembers'
import { writtenAt } from '~/model/im/messageTimeLimits'
import type {
  ConversationKey,
  ReadMark,
  Say,
  Welcome,
  WireChange,
  WireConversation,
  WireMember,
  WireMessage,
  WireRead,
  WireUser,
} from '~/model/im/wire'
import { takeAlarm } from '~/app/common/alarms'
import { takeChangeSignal } from '~/app/common/changeSignals'
import { isCall, type LocalRecords, type OwnSetting, settingId, type KeptChat } from './localRecords'

type Frame = Exclude<Say, { say: 'bye' }>

/** Takes what the office says into the records of this device, and then tells the app what is new. */
export const createInbox = (
  local: LocalRecords,
  emit: (name: string, ...values: unknown[]) => void,
  recall = (_uid: string) => {},
) => {
  const json = JSON.stringify
  /** Keys of what this device sends begin with it. */
  const run = crypto.getRandomValues(new Uint32Array(2)).join('')
  let keys = 0
  let toCalls: (message: WireMessage) => void = () => {}
  let toPushToTalk: (said: Extract<Say, { say: 'talk' }>) => void = () => {}

  const isOwn = ({ key = '' }: Pick<WireMessage, 'key'>) => key.startsWith(run)

  /** Answers the message as the app reads it, unless this device knows it. */
  const receive = (message: WireMessage): object | undefined => {
    const { uid, key = '', content } = message
    // What isn't stored has no local id; this device's own comes back to it.
    if (!local.isStored(content.type))
      return isOwn(message) ? undefined : { ...local.messageOf(local.keptOf(message)), messageId: 0 }
    const known = local.uids().get(uid)
    if ((known && !known.fetchedAlone) || local.isGone(message)) return
    if (known) local.takeOut(known)
    const sent = local.unsent.get(key)
    if (sent) {
      const hadFailed = sent.status === MessageStatus.SendFailure
      local.confirmSent(sent, message)
      if (hadFailed) emit('onSendSuccess', json(local.messageOf(sent)))
      return
    }
    const kept = local.keptOf(message)
    local.addMessage(kept)
    // Too late to hold it back: nobody is to read it all the same.
    if (local.withdrawn.delete(key)) recall(uid)
    return local.messageOf(kept)
  }

  /** The user has left or ended this group: its conversation goes too. */
  const endsChat = ({ from, content }: WireMessage) =>
    from === local.userId &&
    (content.type === Type.QuitGroup_Notification || content.type === Type.DismissGroup_Notification)

  /** The user is out of this group, unless somebody has added them again since. */
  const endsMembership = (message: WireMessage) => {
    const { content, conversation, time } = message
    const { type } = content
    if (type !== Type.KickOffGroupMember_Notification && type !== Type.DismissGroup_Notification && !endsChat(message))
      return false
    if ((local.members.get(conversation.target)?.get(local.userId)?.createDt ?? 0) > time) return false
    if (type !== Type.KickOffGroupMember_Notification) return true
    const notice = new KickoffGroupMemberNotification()
    notice.decode(Object.assign(notice.encode(), content))
    return notice.kickedMembers.includes(local.userId)
  }

  /** Whoever is out of a group hears no more of its calls: for them they end with their part in it. */
  const endCalls = ({ list }: KeptChat) => {
    for (const kept of list) {
      const call =
        kept.content.type === Type.VOIP_CONTENT_TYPE_START ? readCall<CallStartMessageContent>(kept) : undefined
      if (call?.status !== 1) continue
      local.updateMessage(kept, { content: withOutcome(kept.content, call.connectTime, writtenAt(list.at(-1)!)) })
      emit('onMessageUpdate', json(local.messageOf(kept)))
    }
  }

  const change = (it: WireChange) => {
    const kept = local.uids().get(it.kind === 'deleted' ? it.uid : it.message.uid)
    if (!kept) return
    if (it.kind === 'deleted') {
      local.takeOut(kept)
      return emit('onDeleteMessage', it.uid)
    }
    const { content, uid } = it.message
    if (json(content) === json(kept.content)) return
    local.updateMessage(kept, { content })
    if (it.kind === 'recalled') emit('onRecallMessage', it.operator, uid)
    else emit('onMessageUpdate', json(local.messageOf(kept)))
  }

  const takeReads = (all: WireRead[]) => {
    const own = all.filter(({ userId, conversation, time }) => {
      if (userId !== local.userId) return false
      const chat = local.chat(conversation)
      if (chat.untold || chat.readTime === time) return false
      local.updateChat(chat, { readTime: time, beyond: undefined })
      return true
    })
    const others = all.filter(
      ({ userId, conversation, time }) => userId !== local.userId && local.putRead(conversation, userId, time),
    )
    if (others.length)
      emit(
        'onMessageRead',
        json(
          others.map(({ userId, conversation, time }) => ({
            userId,
            conversation: { ...conversation, conversationType: conversation.type },
            readDt: time,
          })),
        ),
      )
    if (own.length) emit('onSettingUpdate')
  }

  /** Answers whether anything changed. */
  const takeSettings = (all: OwnSetting[]) =>
    all.filter(setting => !local.settings.get(settingId(setting))?.untold && local.putSetting(setting)).length > 0

  /** Everybody gets the same list. */
  const putFriends = (all: readonly string[]) => local.putFriends(all.filter(id => id !== local.userId))

  const takeUsers = (all: WireUser[]) => {
    const changed = all.filter(local.putUser)
    if (changed.length) emit('onUserInfoUpdate', json(changed.map(({ uid }) => local.userOf(uid))))
  }

  const readsOf = (conversation: ConversationKey, reads: ReadMark[]): WireRead[] =>
    reads.map(([userId, time]) => ({ userId, conversation, time }))

  /** What is missing between these messages and those that the device holds would be a hole for ever: they take their place. */
  const renew = ({ conversation, readTime, messages, unread, reads }: WireConversation) => {
    const chat = local.chat(conversation)
    for (const kept of chat.list.filter(({ uid }) => uid)) local.takeOut(kept)
    if (messages.length && endsChat(messages.at(-1)!)) return local.forgetChat(chat)
    if (!chat.untold) local.updateChat(chat, { readTime })
    messages.forEach(receive)
    if (conversation.type === 1 && !local.isMember(conversation.target)) endCalls(chat)
    local.setUnread(chat, unread)
    for (const [userId, time] of reads) local.putRead(conversation, userId, time)
  }

  return {
    change,
    takeUsers,
    /** Whether this device has sent it. */
    isOwn,
    nextKey: () => `${run}.${++keys}`,
    /** The call engine hears of all call messages, and before the app does. */
    listenToCalls(listener: typeof toCalls) {
      toCalls = listener
    },
    listenToPushToTalk(listener: typeof toPushToTalk) {
      toPushToTalk = listener
    },

    /** The app reads everything anew when it hears that the connection stands. */
    welcome(welcome: Welcome) {
      welcome.users.forEach(local.putUser)
      welcome.groups.forEach(local.putGroup)
      for (const [id, members] of Object.entries(welcome.members)) local.putMembers(id, members)
      if (welcome.friends) putFriends(welcome.friends)
      // The list is whole: what it lacks was taken back on another device.
      const said = new Set(welcome.settings.map(settingId))
      takeSettings(
        [...local.settings].filter(([id]) => !said.has(id)).map(([, setting]) => ({ ...setting, value: '' })),
      )
      takeSettings(welcome.settings)
      takeReads(welcome.reads)
      Object.assign(local.place, { position: welcome.position, records: welcome.records ?? 0, rest: welcome.rest })
      local.markChanged('state', 'place')
      takeChangeSignal()
    },

    /** While the device catches up, the app is told of no single message. */
    said(frame: Frame, isCatchingUp: boolean) {
      switch (frame.say) {
        case 'batch': {
          const fresh: object[] = []
          for (const message of frame.messages) {
            const read = receive(message)
            if (!read) continue
            const { type } = message.content
            if (isCall(type)) toCalls(message)
            if (!isCall(type) || local.isStored(type)) fresh.push(read)
            if (endsMembership(message) && local.leaveGroup(message.conversation.target)) {
              endCalls(local.chat(message.conversation))
              emit('onGroupMembersUpdate', message.conversation.target, '[]')
            }
            if (endsChat(message)) local.forgetChat(local.chat(message.conversation))
          }
          if (fresh.length && !isCatchingUp) emit('onReceiveMessage', json(fresh), frame.more)
          if (frame.messages.some(endsChat)) emit('onSettingUpdate')
          frame.changes.forEach(change)
          // Changes may be told before older messages that are still on their way.
          if (frame.messages.length || isCatchingUp)
            local.place.position = Math.max(local.place.position, frame.position)
          return local.markChanged('state', 'place')
        }
        case 'chats':
          frame.users.forEach(local.putUser)
          frame.groups.forEach(local.putGroup)
          for (const [id, members] of Object.entries(frame.members)) local.putMembers(id, members)
          frame.chats.forEach(renew)
          local.place.rest = frame.rest
          if (!isCatchingUp) emit('onSettingUpdate')
          return local.markChanged('state', 'place')
        case 'talk':
          return toPushToTalk(frame)
        case 'users':
          return takeUsers(frame.users)
        case 'groups': {
          const changed = frame.groups.filter(local.putGroup)
          if (changed.length) emit('onGroupInfoUpdate', json(changed.map(({ target }) => local.groupOf(target))))
          return
        }
        case 'members':
          if (local.putMembers(frame.groupId, frame.members))
            emit('onGroupMembersUpdate', frame.groupId, json(frame.members))
          return
        case 'membership': {
          // Who doesn't know the others asks for all of them when they are shown.
          const known = local.members.get(frame.groupId)
          if (!known?.size) return
          const next = new Map([
            ...known,
            ...frame.members.map((member): [string, WireMember] => [member.memberId, member]),
          ])
          frame.gone.forEach(id => next.delete(id))
          if (local.putMembers(frame.groupId, [...next.values()]))
            emit('onGroupMembersUpdate', frame.groupId, json(frame.members))
          return
        }
        case 'friends':
          if (frame.records) local.place.records = frame.records
          local.markChanged('state', 'place')
          if (putFriends(frame.friends)) emit('onFriendListUpdate', json(local.friends))
          return
        case 'setting':
          if (takeSettings(frame.settings)) emit('onSettingUpdate')
          return
        case 'reads':
          return takeReads(readsOf(frame.conversation, frame.reads))
        case 'changed':
          return takeChangeSignal(frame.what, frame.within)
        case 'alarm':
          return takeAlarm(frame)
        case 'online':
          return emit('onUserOnlineEvent', json(frame.states))
      }
    },
  }
}

export type Inbox = ReturnType<typeof createInbox>
