import {
  Conversation,
  ConversationType as Kind,
  type ConversationInfo,
  type GroupInfo,
  Message,
  NullGroupInfo,
  NullUserInfo,
  type UserInfo,
} from '~/model/im'
import qln from '../client'
import { formatUtil } from './format'
import { type ShownTarget, type ShownConversation, state } from './state'

// The list of conversations.

const { conversation: chats } = state
export const single = (id: string) => new Conversation(Kind.Single, id, 0)
export const groupChat = (id: string) => new Conversation(Kind.Group, id, 0)
export const isOpen = (conversation: Conversation) => !!chats.currentConversationInfo?.conversation.equal(conversation)

export const patchEntry = (
  entry: ConversationInfo,
  users?: Map<string, UserInfo>,
  groups?: Map<string, GroupInfo>,
): ShownConversation => {
  const shown = entry as ShownConversation
  const { type, target } = shown.conversation
  if (type === Kind.Single) {
    const user = users?.get(target) ?? qln.getUserInfo(target, false)
    shown.conversation._target = Object.assign(user, { _displayName: qln.getUserDisplayNameEx(user) })
  } else if (type === Kind.Group) {
    const group = groups?.get(target) ?? qln.getGroupInfo(target, false)
    shown.conversation._target = Object.assign(group, {
      _isFav: qln.isFavGroup(target),
      _displayName: group.remark || group.name,
    })
  } else if (type === Kind.Channel) {
    const channel = qln.getChannelInfo(target, false)
    shown.conversation._target = Object.assign(channel, { _displayName: channel.name ?? '' }) as unknown as ShownTarget
  } else
    qln.getChatroomInfo(
      target,
      0,
      (room: ShownTarget) => (shown.conversation._target = room),
      () => (shown.conversation._target = {} as ShownTarget),
    )
  shown._timeStr = entry.timestamp > 0 ? formatUtil.dateFormat(entry.timestamp) : ''
  const { unread, unreadMention, unreadMentionAll } = entry.unreadCount
  shown._unread = unread + unreadMention + unreadMentionAll
  return shown
}

export const getConversationInfo = (conversation: Conversation) => patchEntry(qln.getConversationInfo(conversation))

const byRank = (a: ShownConversation, b: ShownConversation) =>
  Number(!!b.top) - Number(!!a.top) || b.timestamp - a.timestamp

export const reloadEntry = (conversation: Conversation, add = true): ShownConversation => {
  const fresh = patchEntry(qln.getConversationInfo(conversation))
  const list = chats.conversationInfoList
  const at = list.findIndex(entry => entry.conversation.equal(conversation))
  if (at < 0 && (!add || conversation.type === Kind.ChatRoom)) return fresh
  if (isOpen(conversation)) chats.currentConversationInfo = fresh
  chats.conversationInfoList = (at < 0 ? [...list, fresh] : list.with(at, fresh)).sort(byRank)
  return fresh
}

export const _loadConversationList = (kinds: number[] = [Kind.Single, Kind.Group, Kind.Channel], lines = [0]) => {
  const entries = qln.getConversationList(kinds, lines)
  const userIds = new Set<string>()
  const groupIds: string[] = []
  for (const { conversation } of entries) {
    if (conversation.type === Kind.Single) userIds.add(conversation.target)
    else if (conversation.type === Kind.Group) groupIds.push(conversation.target)
  }
  const users = new Map<string, UserInfo>([...userIds].map(id => [id, new NullUserInfo(id)]))
  const groups = new Map<string, GroupInfo>(groupIds.map(id => [id, new NullGroupInfo(id)]))
  for (const user of qln.getUserInfos([...userIds], '')) users.set(user.uid, user)
  for (const group of qln.getGroupInfos(groupIds)) groups.set(group.target, group)
  chats.conversationInfoList = entries.map(entry => {
    const shown = patchEntry(entry, users, groups)
    if (isOpen(shown.conversation)) chats.currentConversationInfo = shown
    return shown
  })
}

/** Many changes at once are cheaper as one new list. */
export const reloadEntries = (conversations: Conversation[]) => {
  if (conversations.length > 10) _loadConversationList()
  else for (const conversation of conversations) reloadEntry(conversation, false)
}

export const reloadEntryOf = (wanted: (message: Message) => boolean) => {
  const entry = chats.conversationInfoList.find(({ lastMessage }) => lastMessage && wanted(lastMessage))
  if (entry) reloadEntry(entry.conversation)
}

export const setConversationTop = (conversation: Conversation, top: number) =>
  qln.setConversationTop(conversation, top, () => reloadEntry(conversation))
export const setConversationSilent = (conversation: Conversation, silent: boolean) =>
  qln.setConversationSlient(conversation, silent, () => reloadEntry(conversation))

export const clearConversationUnreadStatus = (conversation: Conversation) => {
  const { unread, unreadMention, unreadMentionAll } = qln.getConversationInfo(conversation).unreadCount
  if (unread + unreadMention + unreadMentionAll > 0) qln.clearConversationUnreadStatus(conversation)
}
