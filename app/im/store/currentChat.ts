import { shallowReactive } from 'vue'
import {
  compare,
  CompositeMessageContent,
  Conversation,
  ConversationType as Kind,
  EnterChannelChatMessageContent,
  eq,
  gt,
  LeaveChannelChatMessageContent,
  type Long,
  Message,
  MessageContentType as Type,
  MessageStatus,
  QuoteInfo,
  type UserInfo,
  writtenAt,
} from '~/model/im'
import { officeTime } from '~/app/common/officeTime'
import qln from '../client'
import { isOpen, reloadEntry } from './conversations'
import { formatUtil } from './format'
import { takeOnline } from './people'
import { type ShownUser, type ShownConversation, type ShownMessage, state } from './state'

// The conversation that is open, and its messages.

const { conversation: chats, pick } = state
const page = 20

const senderOf = (message: Message, users?: Map<string, UserInfo>) => {
  const { type, target } = message.conversation
  const inGroup = type === Kind.Group
  const user = users?.get(message.from) ?? qln.getUserInfo(message.from, false, inGroup ? target : '')
  return Object.assign(user, {
    _displayName: inGroup ? qln.getGroupMemberDisplayNameEx(user) : qln.getUserDisplayNameEx(user),
  }) as ShownUser
}

export const _patchMessage = (message: Message, users?: Map<string, UserInfo>): ShownMessage => {
  // Rows follow a message's own changes: its status, its address after the upload.
  const shown = shallowReactive(message) as ShownMessage
  shown._from = senderOf(message, users)
  shown._timeStr = formatUtil.timeFormat(writtenAt(message))
  if (message.messageContent instanceof CompositeMessageContent)
    for (const inner of message.messageContent.messages) _patchMessage(inner)
  return shown
}

/** Quotes what hasn't left yet, too: that is known here by its id. */
export const quoteOf = (message: Message) =>
  Object.assign(
    QuoteInfo.initWithMessage(message, qln),
    !gt(message.messageUid, 0) && { messageUid: BigInt(-1 - message.messageId) },
  )

export const getMessageByUid = (uid: Long): ShownMessage | null => {
  const message = qln.getMessageByUid(uid)
  return message ? _patchMessage(message) : null
}

const isWaiting = ({ status, messageUid }: Message) => status === MessageStatus.Sending && !gt(messageUid, 0)
/** The office's order; what is still on its way will arrive after all that is there. */
export const byPlace = (a: Message, b: Message) =>
  Number(isWaiting(a)) - Number(isWaiting(b)) ||
  a.timestamp - b.timestamp ||
  (gt(a.messageUid, 0) && gt(b.messageUid, 0) ? compare(a.messageUid, b.messageUid) : a.messageId - b.messageId)

export const isSame = (message: Message) => (listed: Message) => {
  const stream = (it: Message) => (it.messageContent as { streamId?: string } | undefined)?.streamId
  return (
    (message.messageId !== 0 && listed.messageId === message.messageId) ||
    (gt(message.messageUid, 0) && eq(listed.messageUid, message.messageUid)) ||
    (listed.messageContent?.type === Type.Streaming_Text_Generating &&
      !!stream(message) &&
      stream(listed) === stream(message))
  )
}

/** `users`: who has spoken in these rows so far. */
const patchRow = (message: Message, users: Map<string, UserInfo>) => {
  const shown = _patchMessage(message, users)
  users.set(message.from, shown._from!)
  return shown
}

/** The first row says when it was written, and each one that came five minutes after the one above it. */
const showRows = (rows: ShownMessage[]) => {
  rows.forEach((row, at) => {
    const shows = !at || Math.abs(writtenAt(row) - writtenAt(rows[at - 1])) > 300_000
    if (row._showTime !== shows) row._showTime = shows
  })
  chats.currentConversationMessageList = rows
}

/** Makes the open list anew: what is known changes in its row, and all stand in their order. */
export const arrange = (changed: ShownMessage[], kept = chats.currentConversationMessageList) => {
  const list = chats.currentConversationMessageList
  const listed = new Set(list)
  const rowOf = (message: ShownMessage) => {
    const known = listed.has(message) ? message : list.findLast(isSame(message))
    if (!known) return message
    // Whatever the office takes moves on all that wait, and only one of them tells of it here.
    const { timestamp } = isWaiting(known) && isWaiting(message) ? known : message
    return Object.assign(known, message, { timestamp })
  }
  const rows = new Set(changed.map(rowOf))
  const users = new Map<string, UserInfo>()
  showRows(
    [...new Set([...kept, ...rows])]
      .sort(byPlace)
      .map(message => (rows.has(message) ? patchRow(message, users) : message)),
  )
}

/** Read again it is another object: a row that changes is drawn anew, with all that is in it. */
const isUnchanged = (row: ShownMessage, message: Message) =>
  row.status === message.status &&
  row.timestamp === message.timestamp &&
  row.clock === message.clock &&
  row.localExtra === message.localExtra &&
  eq(row.messageUid, message.messageUid) &&
  JSON.stringify(row.content) === JSON.stringify(message.content)

/**
 * The newest page joins what is loaded, so that whoever reads older messages stays where they are;
 * it takes the list's place only when the two don't meet. People may be called otherwise now: then all rows are made anew.
 */
export const reloadMessages = (areRenamed = false) => {
  const open = chats.currentConversationInfo
  if (!open) return
  qln.getMessagesV2(open.conversation, 0, true, page, '', (newest: ShownMessage[]) => {
    if (!isOpen(open.conversation)) return
    const loaded = chats.currentConversationMessageList
    // One that has moved since tells nothing of what lies between.
    const meets = loaded.findIndex(
      listed =>
        listed.messageId === newest[0]?.messageId && (isWaiting(listed) || listed.timestamp === newest[0].timestamp),
    )
    const older = meets > 0 ? loaded.slice(0, meets) : []
    if (areRenamed) arrange([...older, ...newest], [])
    else {
      const rows = newest.map(message => {
        const known = loaded.findLast(isSame(message))
        return known && isUnchanged(known, message) ? known : message
      })
      const [kept, changed] = [rows.filter(row => loaded.includes(row)), rows.filter(row => !loaded.includes(row))]
      if (changed.length || older.length + kept.length < loaded.length) arrange(changed, [...older, ...kept])
    }
    if (!older.length) setCursors(newest)
  })
}

const setCursors = (messages: Message[]) => {
  if (!messages.length) return
  chats.currentConversationOldestMessageId = messages[0].messageId
  const uid = messages.find(message => gt(message.messageUid, 0))?.messageUid
  if (uid !== undefined) chats.currentConversationOldestMessageUid = uid
}

const prepend = (messages: ShownMessage[]) => {
  const list = chats.currentConversationMessageList
  const known = new Set(list.map(message => message.messageId))
  const fresh = messages.filter(message => !known.has(message.messageId))
  const users = new Map<string, UserInfo>()
  // As a rule they are older than all that is there: nothing is sorted anew.
  if (list.length && fresh.some(message => byPlace(message, list[0]) > 0)) arrange(fresh)
  else if (fresh.length) showRows([...fresh.map(message => patchRow(message, users)), ...list])
  return fresh.length > 0
}

export const dropMessages = (gone: (message: Message) => boolean) => {
  if (chats.currentConversationInfo) showRows(chats.currentConversationMessageList.filter(message => !gone(message)))
  pick.messages = pick.messages.filter(message => !gone(message))
}

// ——— Opened, read upwards, closed

export const setCurrentConversationInfo = (entry: ShownConversation | null) => {
  const before = chats.currentConversationInfo?.conversation
  const cleared = {
    currentConversationMessageList: [],
    currentConversationOldestMessageId: 0,
    currentConversationOldestMessageUid: 0,
    enableMessageMultiSelection: false,
  }
  if (!entry) {
    if (before?.type === Kind.Single || before?.type === Kind.Group)
      qln.unwatchOnlineState(before.type, [before.target])
    if (before?.type === Kind.Channel) qln.sendConversationMessage(before, new LeaveChannelChatMessageContent())
    if (before?.type === Kind.ChatRoom) qln.quitChatroom(before.target)
    Object.assign(chats, cleared, {
      currentConversationInfo: null,
      shouldAutoScrollToBottom: false,
      currentConversationRead: null,
    })
    return
  }
  const { conversation } = entry
  if (before?.equal(conversation)) return
  const { type, target } = conversation
  if (type === Kind.Group || (type === Kind.Single && !qln.isMyFriend(target)))
    qln.watchOnlineState(type, [target], 1000, takeOnline)
  if (type === Kind.Channel) qln.sendConversationMessage(conversation, new EnterChannelChatMessageContent())
  if (type === Kind.ChatRoom) qln.joinChatroom(target)
  Object.assign(chats, cleared, {
    currentConversationInfo: entry,
    shouldAutoScrollToBottom: true,
    quotedMessage: null,
    currentVoiceMessage: null,
  })
  pick.messages = []
  reloadMessages()
  chats.currentConversationRead = qln.getConversationRead(conversation)
  if (type === Kind.Channel) qln.getChannelInfo(target, true)
  else if (type === Kind.Group) qln.getGroupInfo(target, true)
  else qln.getUserInfo(target, true)
}

export const setCurrentConversation = (conversation: Conversation | null) => {
  if (!conversation) return setCurrentConversationInfo(null)
  if (isOpen(conversation)) return
  let entry = chats.conversationInfoList.find(it => it.conversation.equal(conversation))
  if (!entry) {
    qln.setConversationTimestamp(conversation, officeTime.moment())
    entry = reloadEntry(conversation)
  }
  setCurrentConversationInfo(entry)
}

export const removeConversation = (conversation: Conversation) => {
  qln.removeConversation(conversation, false)
  if (isOpen(conversation)) setCurrentConversationInfo(null)
  chats.conversationInfoList = chats.conversationInfoList.filter(entry => !entry.conversation.equal(conversation))
}

let reloading: ReturnType<typeof setTimeout> | undefined
export const loadConversationHistoryMessages = (loaded: () => void, ended: () => void) => {
  const open = chats.currentConversationInfo?.conversation
  if (!open) return
  const fromOffice = () =>
    qln.loadRemoteConversationMessages(
      open,
      [],
      chats.currentConversationOldestMessageUid,
      page,
      (messages: ShownMessage[]) => {
        if (!messages.length) return ended()
        if (isOpen(open)) {
          setCursors(messages)
          prepend(messages.filter(message => message.messageId !== 0))
        }
        // Whoever reads upwards sees nothing of it.
        clearTimeout(reloading)
        reloading = setTimeout(() => reloadEntry(open), 500)
        loaded()
      },
      ended,
    )
  qln.getMessagesV2(
    open,
    chats.currentConversationOldestMessageId,
    true,
    page,
    '',
    (messages: ShownMessage[]) => {
      if (!messages.length) return fromOffice()
      if (!isOpen(open)) return
      setCursors(messages)
      if (prepend(messages)) setTimeout(loaded, 200)
      else fromOffice()
    },
    ended,
  )
}

/** Loads what lies between this message and the newest, and some before it. */
export const loadConversationMessagesTo = ({ conversation, messageId }: Message, loaded: () => void) => {
  const found = qln.getMessageById(messageId)
  if (!found) return
  const show = () =>
    qln.getMessagesV2(conversation, messageId, true, page, '', (older: ShownMessage[]) =>
      qln.getMessagesV2(conversation, messageId, false, Infinity, '', (newer: ShownMessage[]) => {
        if (!isOpen(conversation)) return
        arrange([...older, found, ...newer], [])
        setCursors(chats.currentConversationMessageList)
        loaded()
      }),
    )
  qln.reachMessage(messageId, show, show)
}
