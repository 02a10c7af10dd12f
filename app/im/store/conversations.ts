/*
 * Keeps the rows of the conversation list in the shared state, together with the entry of the open
 * conversation. _loadConversationList replaces all rows from their ranks, and reloadEntry renews
 * one row and sorts again. A row starts with what orders and counts it, fetches the rest through
 * qln when first read and then holds on to it. News therefore reaches the screen by a new row
 * taking the place of the old one; pinning and muting do this in their success callback.
 */
import { Conversation, type ConversationInfo, ConversationType as Kind, writtenAt } from '~/model/im'
import qln from '../client'
import type { ConversationRank } from '../client/operations'
import { formatUtil } from './format'
import { type ShownConversation, type ShownMessage, type ShownTarget, state } from './state'

// The list of conversations.

const { conversation: chats } = state
export const single = (id: string) => new Conversation(Kind.Single, id, 0)
export const groupChat = (id: string) => new Conversation(Kind.Group, id, 0)
export const isOpen = (conversation: Conversation) => !!chats.currentConversationInfo?.conversation.equal(conversation)

/**
 * The display name is written onto the very object that qln returns, not onto a copy. Kinds other
 * than single, group and channel have no target.
 */
const targetOf = ({ type, target }: Conversation): ShownTarget | undefined => {
  if (type === Kind.Single) {
    const user = qln.getUserInfo(target, false)
    return Object.assign(user, { _displayName: qln.getUserDisplayNameEx(user) })
  }
  if (type === Kind.Group) {
    const group = qln.getGroupInfo(target, false)
    // An empty remark falls back to the group's name.
    return Object.assign(group, { _displayName: group.remark || group.name })
  }
  if (type !== Kind.Channel) return
  const channel = qln.getChannelInfo(target, false)
  return Object.assign(channel, { _displayName: channel.name ?? '' }) as unknown as ShownTarget
}

/**
 * Looks its target up at the first read and keeps it, so a later change of name needs a new key.
 */
class ShownKey extends Conversation {
  private shown?: ShownTarget
  get _target() {
    return (this.shown ??= targetOf(this))
  }
}

/** What orders the list and counts in it is there at once; all else is read when a row shows it: of a thousand a screen has ten. */
class ListedConversation implements ShownConversation {
  conversation: ShownKey
  timestamp: number
  clock: number
  top: number
  isSilent: boolean
  _unread: number
  _mentions: number
  constructor(
    { type, target, line, timestamp, clock = 0, top, isSilent, unread, mentions }: ConversationRank,
    private whole?: ConversationInfo,
  ) {
    this.conversation = new ShownKey(type, target, line)
    this.timestamp = timestamp
    this.clock = clock
    this.top = top
    this.isSilent = isSilent
    this._unread = unread
    this._mentions = mentions
  }
  /**
   * Last message, draft and unsent message share this one read, so they come from the same moment.
   * A row built with its whole info never asks again.
   */
  private get info() {
    return (this.whole ??= qln.getConversationInfo(this.conversation))
  }
  get lastMessage() {
    return this.info.lastMessage as ShownMessage | null
  }
  get draft() {
    return this.info.draft
  }
  get unsent() {
    return this.info.unsent as ShownMessage | null
  }
  get _timeStr() {
    return this.timestamp > 0 ? formatUtil.dateFormat(writtenAt(this)) : ''
  }
}

export const getConversationInfo = (conversation: Conversation): ShownConversation => {
  const whole = qln.getConversationInfo(conversation)
  const { unread, unreadMention, unreadMentionAll } = whole.unreadCount
  const mentions = unreadMention + unreadMentionAll
  // The conversation's type, target and line are lifted to the top level, where a rank has them.
  // Unread includes the mentions: 3 plain, 1 naming the user and 1 naming all give unread 5 and
  // mentions 2.
  return new ListedConversation({ ...whole, ...whole.conversation, unread: unread + mentions, mentions }, whole)
}

/**
 * Pinned is a plain yes or no here: rows with top 1 and top 2 rank alike, and the newer goes
 * first.
 */
const byRank = (a: ShownConversation, b: ShownConversation) =>
  Number(!!b.top) - Number(!!a.top) || b.timestamp - a.timestamp

export const reloadEntry = (conversation: Conversation, add = true): ShownConversation => {
  const fresh = getConversationInfo(conversation)
  const list = chats.conversationInfoList
  const at = list.findIndex(entry => entry.conversation.equal(conversation))
  // What isn't listed and may not be added is still answered, but the state stays untouched.
  if (at < 0 && (!add || conversation.type === Kind.ChatRoom)) return fresh
  if (isOpen(conversation)) chats.currentConversationInfo = fresh
  // Both branches make a new array, so sorting in place doesn't disturb the list that was there
  // before.
  chats.conversationInfoList = (at < 0 ? [...list, fresh] : list.with(at, fresh)).sort(byRank)
  return fresh
}

export const _loadConversationList = (kinds: number[] = [Kind.Single, Kind.Group, Kind.Channel], lines = [0]) => {
  chats.conversationInfoList = qln.getConversationRanks(kinds, lines).map(rank => new ListedConversation(rank))
  // An open conversation that the new list lacks keeps its present entry.
  const open = chats.conversationInfoList.find(({ conversation }) => isOpen(conversation))
  if (open) chats.currentConversationInfo = open
}

export const setConversationTop = (conversation: Conversation, top: number) =>
  qln.setConversationTop(conversation, top, () => reloadEntry(conversation))
export const setConversationSilent = (conversation: Conversation, silent: boolean) =>
  qln.setConversationSlient(conversation, silent, () => reloadEntry(conversation))

export const clearConversationUnreadStatus = (conversation: Conversation) => {
  const { unread, unreadMention, unreadMentionAll } = qln.getConversationInfo(conversation).unreadCount
  // With nothing unread, the call is spared.
  if (unread + unreadMention + unreadMentionAll > 0) qln.clearConversationUnreadStatus(conversation)
}
