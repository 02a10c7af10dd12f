import type { CallStartMessageContent } from '~/model/im/calls'
import { MessageContentType as Type, MessageStatus } from '~/model/im/constants'
import { KickoffGroupMemberNotification } from '~/model/im/groupNotices'
import { readCall, withOutcome } from '~/model/im/roster'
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
import { takeChangeSignal } from '~/app/common/changeSignals'
import { type Mirror, type OwnSetting, settingId, type Talk } from './mirror'

type Frame = Exclude<Say, { say: 'bye' }>

/** Call signalling: only what is stored of it concerns the app. */
export const isCall = (type: number) => type >= Type.VOIP_CONTENT_TYPE_START && type <= Type.VOIP_Join_Call_Request

/** Takes what the office says into the mirror, and then tells the app what is new in it. */
export const createSync = (mirror: Mirror, emit: (name: string, ...values: unknown[]) => void) => {
  const json = JSON.stringify
  /** Keys of what this device sends begin with it. */
  const run = crypto.getRandomValues(new Uint32Array(2)).join('')
  let keys = 0
  let toCalls: (message: WireMessage) => void = () => {}
  let toTalk: (said: Extract<Say, { say: 'talk' }>) => void = () => {}

  const isOwn = ({ key = '' }: Pick<WireMessage, 'key'>) => key.startsWith(run)

  /** Answers the message as the app reads it, unless this device knows it. */
  const receive = (message: WireMessage): object | undefined => {
    const { uid, key = '', content, time } = message
    // What isn't stored has no local id; this device's own comes back to it.
    if (!mirror.isStored(content.type))
      return isOwn(message) ? undefined : { ...mirror.messageOf(mirror.keep(message)), messageId: 0 }
    const known = mirror.uids().get(uid)
    if ((known && !known.apart) || mirror.isGone(message)) return
    if (known) mirror.displace(known)
    const sent = mirror.unsent.get(key)
    if (sent) {
      const hadFailed = sent.status === MessageStatus.SendFailure
      mirror.settle(sent, uid, time)
      if (hadFailed) emit('onSendSuccess', json(mirror.messageOf(sent)))
      return
    }
    const kept = mirror.keep(message)
    mirror.add(kept)
    return mirror.messageOf(kept)
  }

  /** The user has left or ended this group: its conversation goes too. */
  const endsTalk = ({ from, content }: WireMessage) =>
    from === mirror.userId &&
    (content.type === Type.QuitGroup_Notification || content.type === Type.DismissGroup_Notification)

  /** The user is out of this group, unless somebody has added them again since. */
  const endsMembership = (message: WireMessage) => {
    const { content, conversation, time } = message
    const { type } = content
    if (type !== Type.KickOffGroupMember_Notification && type !== Type.DismissGroup_Notification && !endsTalk(message))
      return false
    if ((mirror.members.get(conversation.target)?.get(mirror.userId)?.createDt ?? 0) > time) return false
    if (type !== Type.KickOffGroupMember_Notification) return true
    const notice = new KickoffGroupMemberNotification()
    notice.decode(Object.assign(notice.encode(), content))
    return notice.kickedMembers.includes(mirror.userId)
  }

  /** Whoever is out of a group hears no more of its calls: for them they end with their part in it. */
  const endCalls = ({ list }: Talk) => {
    for (const kept of list) {
      const call =
        kept.content.type === Type.VOIP_CONTENT_TYPE_START ? readCall<CallStartMessageContent>(kept) : undefined
      if (call?.status !== 1) continue
      mirror.update(kept, { content: withOutcome(kept.content, call.connectTime, list.at(-1)!.time) })
      emit('onMessageUpdate', json(mirror.messageOf(kept)))
    }
  }

  const change = (it: WireChange) => {
    const kept = mirror.uids().get(it.kind === 'deleted' ? it.uid : it.message.uid)
    if (!kept) return
    if (it.kind === 'deleted') {
      mirror.displace(kept)
      return emit('onDeleteMessage', it.uid)
    }
    const { content, uid } = it.message
    if (json(content) === json(kept.content)) return
    mirror.update(kept, { content })
    if (it.kind === 'recalled') emit('onRecallMessage', it.operator, uid)
    else emit('onMessageUpdate', json(mirror.messageOf(kept)))
  }

  const takeReads = (all: WireRead[]) => {
    const own = all.filter(({ userId, conversation, time }) => {
      if (userId !== mirror.userId) return false
      const talk = mirror.talk(conversation)
      if (talk.untold || talk.readTime === time) return false
      mirror.change(talk, { readTime: time, beyond: undefined })
      return true
    })
    const others = all.filter(
      ({ userId, conversation, time }) => userId !== mirror.userId && mirror.putRead(conversation, userId, time),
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
    all.filter(setting => !mirror.settings.get(settingId(setting))?.untold && mirror.putSetting(setting)).length > 0

  /** Everybody gets the same list. */
  const putFriends = (all: string[]) => mirror.putFriends(all.filter(id => id !== mirror.userId))

  const takeUsers = (all: WireUser[]) => {
    const changed = all.filter(mirror.putUser)
    if (changed.length) emit('onUserInfoUpdate', json(changed.map(({ uid }) => mirror.userOf(uid))))
  }

  const readsOf = (conversation: ConversationKey, reads: ReadMark[]): WireRead[] =>
    reads.map(([userId, time]) => ({ userId, conversation, time }))

  /** What is missing between these messages and those that the device holds would be a hole for ever: they take their place. */
  const renew = ({ conversation, readTime, messages, unread, reads }: WireConversation) => {
    const talk = mirror.talk(conversation)
    for (const kept of talk.list.filter(({ uid }) => uid)) mirror.displace(kept)
    if (messages.length && endsTalk(messages.at(-1)!)) return mirror.forget(talk)
    if (!talk.untold) mirror.change(talk, { readTime })
    messages.forEach(receive)
    if (conversation.type === 1 && !mirror.isMember(conversation.target)) endCalls(talk)
    mirror.setUnread(talk, unread)
    for (const [userId, time] of reads) mirror.putRead(conversation, userId, time)
  }

  return {
    change,
    takeUsers,
    /** Whether this device has sent it. */
    isOwn,
    nextKey: () => `${run}.${++keys}`,
    /** The call engine hears of all call messages, and before the app does. */
    listenToCalls: (listener: typeof toCalls) => void (toCalls = listener),
    listenToTalk: (listener: typeof toTalk) => void (toTalk = listener),

    /** The app reads everything anew when it hears that the connection stands. */
    welcome(welcome: Welcome) {
      welcome.users.forEach(mirror.putUser)
      welcome.groups.forEach(mirror.putGroup)
      for (const [id, members] of Object.entries(welcome.members)) mirror.putMembers(id, members)
      putFriends(welcome.friends)
      // The list is whole: what it lacks was taken back on another device.
      const said = new Set(welcome.settings.map(settingId))
      takeSettings(
        [...mirror.settings].filter(([id]) => !said.has(id)).map(([, setting]) => ({ ...setting, value: '' })),
      )
      takeSettings(welcome.settings)
      takeReads(welcome.reads)
      Object.assign(mirror.place, { position: welcome.position, records: welcome.records ?? 0, rest: welcome.rest })
      mirror.touch('state', 'place')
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
            if (!isCall(type) || mirror.isStored(type)) fresh.push(read)
            if (endsMembership(message) && mirror.leaveGroup(message.conversation.target)) {
              endCalls(mirror.talk(message.conversation))
              emit('onGroupMembersUpdate', message.conversation.target, '[]')
            }
            if (endsTalk(message)) mirror.forget(mirror.talk(message.conversation))
          }
          if (fresh.length && !isCatchingUp) emit('onReceiveMessage', json(fresh), frame.more)
          if (frame.messages.some(endsTalk)) emit('onSettingUpdate')
          frame.changes.forEach(change)
          // Changes may be told out of turn, while older messages are still on their way.
          if (frame.messages.length || isCatchingUp)
            mirror.place.position = Math.max(mirror.place.position, frame.position)
          return mirror.touch('state', 'place')
        }
        case 'chats':
          frame.users.forEach(mirror.putUser)
          frame.groups.forEach(mirror.putGroup)
          for (const [id, members] of Object.entries(frame.members)) mirror.putMembers(id, members)
          frame.chats.forEach(renew)
          mirror.place.rest = frame.rest
          if (!isCatchingUp) emit('onSettingUpdate')
          return mirror.touch('state', 'place')
        case 'talk':
          return toTalk(frame)
        case 'users':
          return takeUsers(frame.users)
        case 'groups': {
          const changed = frame.groups.filter(mirror.putGroup)
          if (changed.length) emit('onGroupInfoUpdate', json(changed.map(({ target }) => mirror.groupOf(target))))
          return
        }
        case 'members':
          if (mirror.putMembers(frame.groupId, frame.members))
            emit('onGroupMembersUpdate', frame.groupId, json(frame.members))
          return
        case 'membership': {
          // Who doesn't know the others asks for all of them when they are shown.
          const known = mirror.members.get(frame.groupId)
          if (!known?.size) return
          const next = new Map([
            ...known,
            ...frame.members.map((member): [string, WireMember] => [member.memberId, member]),
          ])
          frame.gone.forEach(id => next.delete(id))
          if (mirror.putMembers(frame.groupId, [...next.values()]))
            emit('onGroupMembersUpdate', frame.groupId, json(frame.members))
          return
        }
        case 'friends':
          if (frame.records) mirror.place.records = frame.records
          mirror.touch('state', 'place')
          if (putFriends(frame.friends)) emit('onFriendListUpdate', json(mirror.friends))
          return
        case 'setting':
          if (takeSettings(frame.settings)) emit('onSettingUpdate')
          return
        case 'reads':
          return takeReads(readsOf(frame.conversation, frame.reads))
        case 'changed':
          return takeChangeSignal(frame.what, frame.within)
        case 'online':
          return emit('onUserOnlineEvent', json(frame.states))
      }
    },
  }
}

export type Sync = ReturnType<typeof createSync>
