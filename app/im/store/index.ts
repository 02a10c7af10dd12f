import { shallowReactive } from 'vue'
import {
  ArticlesMessageContent,
  compare,
  CompositeMessageContent,
  Config,
  ConnectionStatus as Status,
  Conversation,
  ConversationType as Kind,
  type ConversationInfo,
  EnterChannelChatMessageContent,
  eq,
  EventType,
  FileMessageContent,
  type GroupInfo,
  GroupType,
  gt,
  ImageMessageContent,
  LeaveChannelChatMessageContent,
  type Long,
  Message,
  MessageConfig,
  MessageContentType as Type,
  MessageStatus,
  NullGroupInfo,
  NullUserInfo,
  PersistFlag,
  type PickedFile,
  type ReadEntry,
  TextMessageContent,
  type UserInfo,
  type UserOnlineState,
  UserSearchType,
  VideoMessageContent,
} from '~/model/im'
import { toast } from '~/app/frame/messages'
import { relaunch, switchTab } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import qln from '../client'
import { formatUtil } from './format'
import { pinyinReady, spelling } from './pinyin'
import { type ShownConversation, type ShownMessage, type ShownTarget, type ShownUser, state } from './state'

export * from './format'
export * from './state'

const { conversation: talk, contact, search, pick, misc } = state
const page = 20
const largestFile = 104_857_600
const forced = [Status.ConnectionStatusLogout, Status.ConnectionStatusRejected, Status.ConnectionStatusTokenIncorrect, Status.ConnectionStatusSecretKeyMismatch, Status.ConnectionStatusKickedOff]

export const ForwardType = { NORMAL: 0, ONE_BY_ONE: 1, COMPOSITE: 2 } as const

export const localStore = {
  getItem: (key: string) => storage.get(key) ?? null,
  setItem: (key: string, value: unknown) => storage.set(key, value),
  clear: () => storage.clear(),
}

const collator = new Intl.Collator('zh-Hans-CN-u-co-pinyin')
const isLetter = (text = '') => /^[a-z]/.test(text)

// ——— Names and display fields

/** Patches copies for display and sorts them by pinyin, or as told. */
const patchUsers = (users: UserInfo[], groupId = '', sort: ((a: ShownUser, b: ShownUser) => number) | false = (a, b) => collator.compare(a.__sortPinyin, b.__sortPinyin)) => {
  const shown = users.map(user => {
    const _displayName = groupId ? qln.getGroupMemberDisplayNameEx(user) : qln.getUserDisplayNameEx(user)
    const { full, initials } = spelling(_displayName)
    return Object.assign(user, {
      _displayName,
      _pinyin: full,
      _firstLetters: initials,
      __sortPinyin: (isLetter(full) ? 'a' : 'z') + full,
      _category: isLetter(full) ? full[0] : '#',
      _userOnlineStatusDesc: store.getUserOnlineState(user.uid),
    }) as ShownUser
  })
  return sort ? shown.sort(sort) : shown
}

const patchEntry = (entry: ConversationInfo, users?: Map<string, UserInfo>, groups?: Map<string, GroupInfo>): ShownConversation => {
  const shown = entry as ShownConversation
  const { type, target } = shown.conversation
  if (type === Kind.Single) {
    const user = users?.get(target) ?? qln.getUserInfo(target, false)
    shown.conversation._target = Object.assign(user, { _displayName: qln.getUserDisplayNameEx(user) })
  } else if (type === Kind.Group) {
    const group = groups?.get(target) ?? qln.getGroupInfo(target, false)
    shown.conversation._target = Object.assign(group, { _isFav: qln.isFavGroup(target), _displayName: group.remark || group.name })
  } else if (type === Kind.Channel) {
    const channel = qln.getChannelInfo(target, false)
    shown.conversation._target = Object.assign(channel, { _displayName: channel.name ?? '' }) as unknown as ShownTarget
  } else qln.getChatroomInfo(target, 0, (room: ShownTarget) => (shown.conversation._target = room), () => (shown.conversation._target = {} as ShownTarget))
  shown._timeStr = entry.timestamp > 0 ? formatUtil.dateFormat(entry.timestamp) : ''
  const { unread, unreadMention, unreadMentionAll } = entry.unreadCount
  shown._unread = unread + unreadMention + unreadMentionAll
  return shown
}

const senderOf = (message: Message, users?: Map<string, UserInfo>) => {
  const { type, target } = message.conversation
  const inGroup = type === Kind.Group
  const user = users?.get(message.from) ?? qln.getUserInfo(message.from, false, inGroup ? target : '')
  return Object.assign(user, { _displayName: inGroup ? qln.getGroupMemberDisplayNameEx(user) : qln.getUserDisplayNameEx(user) }) as ShownUser
}

const isShown = ({ messageId, messageContent }: Message) => messageId !== 0 || messageContent?.type === Type.Streaming_Text_Generating
const isOpen = (conversation: Conversation) => !!talk.currentConversationInfo?.conversation.equal(conversation)

// ——— The list of conversations

const byRank = (a: ShownConversation, b: ShownConversation) => Number(!!b.top) - Number(!!a.top) || b.timestamp - a.timestamp

const reloadEntry = (conversation: Conversation, add = true): ShownConversation => {
  const fresh = patchEntry(qln.getConversationInfo(conversation))
  const list = talk.conversationInfoList
  const at = list.findIndex(entry => entry.conversation.equal(conversation))
  if (at < 0 && (!add || conversation.type === Kind.ChatRoom)) return fresh
  if (isOpen(conversation)) talk.currentConversationInfo = fresh
  talk.conversationInfoList = (at < 0 ? [...list, fresh] : list.with(at, fresh)).sort(byRank)
  return fresh
}

/** Many changes at once are cheaper as one new list. */
const reloadEntries = (conversations: Conversation[]) => {
  if (conversations.length > 10) store._loadConversationList()
  else for (const conversation of conversations) reloadEntry(conversation, false)
}

const reloadEntryOf = (wanted: (message: Message) => boolean) => {
  const entry = talk.conversationInfoList.find(({ lastMessage }) => lastMessage && wanted(lastMessage))
  if (entry) reloadEntry(entry.conversation)
}

const takeOnline = (states: UserOnlineState[]) =>
  void (misc.userOnlineStateMap = new Map([...misc.userOnlineStateMap, ...states.map(online => [online.userId, online] as const)]))

// ——— Messages of the open conversation

const isWaiting = ({ status, messageUid }: Message) => status === MessageStatus.Sending && !gt(messageUid, 0)
/** The office's order; what is still on its way will arrive after all that is there. */
const byPlace = (a: Message, b: Message) =>
  Number(isWaiting(a)) - Number(isWaiting(b)) ||
  a.timestamp - b.timestamp || (gt(a.messageUid, 0) && gt(b.messageUid, 0) ? compare(a.messageUid, b.messageUid) : a.messageId - b.messageId)

const isSame = (message: Message) => (listed: Message) => {
  const stream = (it: Message) => (it.messageContent as { streamId?: string } | undefined)?.streamId
  return (
    (message.messageId !== 0 && listed.messageId === message.messageId) ||
    (gt(message.messageUid, 0) && eq(listed.messageUid, message.messageUid)) ||
    (listed.messageContent?.type === Type.Streaming_Text_Generating && !!stream(message) && stream(listed) === stream(message))
  )
}

/** Makes the open list anew: what is known changes in its row, and all stand in their order. */
const arrange = (changed: ShownMessage[], kept = talk.currentConversationMessageList) => {
  const list = talk.currentConversationMessageList
  const listed = new Set(list)
  const rowOf = (message: ShownMessage) => {
    const known = listed.has(message) ? message : list.findLast(isSame(message))
    return known ? Object.assign(known, message) : message
  }
  const rows = new Set(changed.map(rowOf))
  const users = new Map<string, UserInfo>()
  talk.currentConversationMessageList = [...new Set([...kept, ...rows])].sort(byPlace).map((message, at, all) => {
    if (!rows.has(message)) return message
    const shown = store._patchMessage(message, at && all[at - 1].timestamp, users)
    users.set(message.from, shown._from!)
    return shown
  })
}

/**
 * The newest page joins what is loaded, so that whoever reads older messages stays where they are;
 * it takes the list's place only when the two don't meet.
 */
const reloadMessages = () => {
  const open = talk.currentConversationInfo
  if (!open) return
  qln.getMessagesV2(open.conversation, 0, true, page, '', (newest: ShownMessage[]) => {
    if (!isOpen(open.conversation)) return
    const loaded = talk.currentConversationMessageList
    // One that has moved since tells nothing of what lies between.
    const meets = loaded.findIndex(listed => listed.messageId === newest[0]?.messageId && (isWaiting(listed) || listed.timestamp === newest[0].timestamp))
    const older = meets > 0 ? loaded.slice(0, meets) : []
    arrange([...older, ...newest], [])
    if (!older.length) setCursors(newest)
  })
}

const setCursors = (messages: Message[]) => {
  if (!messages.length) return
  talk.currentConversationOldestMessageId = messages[0].messageId
  const uid = messages.find(message => gt(message.messageUid, 0))?.messageUid
  if (uid !== undefined) talk.currentConversationOldestMessageUid = uid
}

const prepend = (messages: ShownMessage[]) => {
  const known = new Set(talk.currentConversationMessageList.map(message => message.messageId))
  const fresh = messages.filter(message => !known.has(message.messageId))
  if (fresh.length) arrange(fresh)
  return fresh.length > 0
}

const dropMessages = (gone: (message: Message) => boolean) => {
  if (talk.currentConversationInfo) talk.currentConversationMessageList = talk.currentConversationMessageList.filter(message => !gone(message))
}

/** The end of a group for this user closes its open chat. */
const endsHere = ({ messageContent }: Message) => {
  const notice = messageContent as { type?: number; kickedMembers?: string[]; operator?: string }
  const me = qln.getUserId()
  return (
    notice?.type === Type.DismissGroup_Notification ||
    (notice?.type === Type.KickOffGroupMember_Notification && !!notice.kickedMembers?.includes(me)) ||
    (notice?.type === Type.QuitGroup_Notification && notice.operator === me)
  )
}

const notify = (message: Message) => {
  const type = message.messageContent?.type ?? 0
  if (message.direction === 0 || MessageConfig.getMessageContentPersitFlag(type) !== PersistFlag.Persist_And_Count) return
  const mentioned = message.status === MessageStatus.Mentioned || message.status === MessageStatus.AllMentioned
  const entry = talk.conversationInfoList.find(({ conversation }) => conversation.equal(message.conversation))
  if (!mentioned && entry?.isSilent) return
  const { target, line } = message.conversation
  const opens = `/pages/conversation/ConversationPage?${new URLSearchParams({ type: String(message.conversation.type), target, line: String(line) })}`
  qln.notify(mentioned ? '有人@你' : '新消息来了', misc.enableNotificationMessageDetail ? message.messageContent!.digest(message) : '', opens)
}

const onReceive = (message: Message, more: boolean) => {
  if (misc.connectionStatus === Status.ConnectionStatusReceiveing) return
  if (!more) reloadEntry(message.conversation)
  if (isOpen(message.conversation)) {
    if (endsHere(message)) {
      if (message.direction) toast(message.messageContent!.digest(message))
      return store.setCurrentConversationInfo(null)
    }
    if (!isShown(message) || message.messageContent?.type === Type.RecallMessage_Notification) return
    const isKnown = talk.currentConversationMessageList.some(isSame(message))
    arrange([message])
    if (isKnown) return
  }
  const mentioned = message.status === MessageStatus.Mentioned || message.status === MessageStatus.AllMentioned
  if (message.conversation.type !== Kind.ChatRoom && misc.isAppHidden && (misc.enableNotification || mentioned)) notify(message)
}

const onSend = (message: Message) => {
  if (message.messageContent?.type === Type.Leave_Channel_Chat) return
  reloadEntry(message.conversation)
  if (isShown(message) && isOpen(message.conversation)) arrange([message])
}

const onUpdate = (message: Message) => {
  if (!isShown(message)) return
  // Once the office has it, it may be the last of its conversation.
  if (message.direction === 0) reloadEntry(message.conversation, false)
  if (!isOpen(message.conversation)) return
  const list = talk.currentConversationMessageList
  if (list.some(isSame(message)) || (list.length && byPlace(list[0], message) < 0)) arrange([message])
}

const onRecall = (_operator: string, uid: Long) => {
  reloadEntryOf(message => eq(message.messageUid, uid))
  const recalled = qln.getMessageByUid(uid)
  if (recalled && isOpen(recalled.conversation) && talk.currentConversationMessageList.some(isSame(recalled))) arrange([recalled])
}

// ——— Contacts

const loadFriends = () => {
  const ids = qln.getMyFriendList(false)
  contact.friendList = patchUsers(qln.getUserInfos(ids.includes(Config.FILE_HELPER_ID) ? ids : [...ids, Config.FILE_HELPER_ID]))
}
const loadFavContacts = () => {
  const ids = qln.getFavUsers()
  contact.favContactList = ids.length ? store.getUserInfos(ids, '').map(user => Object.assign(user, { _category: '☆ 星标朋友' })) : []
}
const loadFavGroups = () => void (contact.favGroupList = qln.getFavGroupList())
const loadSelf = () => void (contact.selfUserInfo = qln.getUserInfo(qln.getUserId(), false))
const isSwitchedOn = (name: string) => [null, '1'].includes(localStore.getItem(`${qln.getUserId()}-${name}`) as string)

const loadDefaults = () => {
  store._loadConversationList()
  loadSelf()
  loadFavGroups()
  loadFriends()
  loadFavContacts()
  misc.enableNotification = isSwitchedOn('notification')
  misc.enableNotificationMessageDetail = isSwitchedOn('notificationDetail')
  talk.isMessageReceiptEnable = qln.isReceiptEnabled() && qln.isUserReceiptEnabled()
  reloadMessages()
}

/** The session is over on this device: nothing of it stays on the screen. */
const forceOut = (status: number) => {
  if (status !== Status.ConnectionStatusLogout) toast(status === Status.ConnectionStatusKickedOff ? '账号已在其他设备登录' : '登录过期，请重新登录')
  localStore.clear()
  if (status === Status.ConnectionStatusKickedOff) qln.disconnect()
  for (const part of Object.values(state)) part._reset()
  void relaunch('/pages/login/login')
}

const single = (id: string) => new Conversation(Kind.Single, id, 0)
const groupChat = (id: string) => new Conversation(Kind.Group, id, 0)

const handlers: [name: string, handler: (...values: never[]) => void][] = [
  [
    EventType.ConnectionStatusChanged,
    (status: number) => {
      misc.connectionStatus = status
      if (status === Status.ConnectionStatusConnected) loadDefaults()
      else if (forced.includes(status as -2)) forceOut(status)
    },
  ],
  [
    EventType.UserInfosUpdate,
    (users: UserInfo[]) => {
      const ids = new Set(users.map(({ uid }) => uid))
      // Their own chats, and the groups in which they spoke last.
      reloadEntries(talk.conversationInfoList.filter(({ conversation, lastMessage }) => ids.has(conversation.target) || ids.has(lastMessage?.from ?? '')).map(({ conversation }) => conversation))
      reloadMessages()
      loadFriends()
      loadSelf()
    },
  ],
  [
    EventType.SettingUpdate,
    () => {
      store._loadConversationList()
      loadFavContacts()
      loadFavGroups()
      reloadMessages()
    },
  ],
  [EventType.FriendRequestUpdate, () => {}],
  [
    EventType.FriendListUpdate,
    () => {
      loadFriends()
      loadFavContacts()
      store._loadConversationList()
      reloadMessages()
    },
  ],
  [
    EventType.GroupInfosUpdate,
    (groups: GroupInfo[]) => {
      reloadEntries(groups.map(({ target }) => groupChat(target)))
      loadFavGroups()
    },
  ],
  [EventType.GroupMembersUpdate, (groupId: string) => reloadEntry(groupChat(groupId), false)],
  [EventType.ChannelInfosUpdate, () => store._loadConversationList()],
  [
    EventType.ConversationInfoUpdate,
    ({ conversation }: ConversationInfo) => {
      reloadEntry(conversation)
      if (isOpen(conversation)) reloadMessages()
    },
  ],
  [EventType.ReceiveMessage, onReceive],
  [EventType.SendMessage, onSend],
  [EventType.MessageStatusUpdate, onUpdate],
  [EventType.RecallMessage, onRecall],
  [
    EventType.MessageDeleted,
    (uid: Long) => {
      reloadEntryOf(message => eq(message.messageUid, uid))
      dropMessages(message => eq(message.messageUid, uid))
    },
  ],
  [
    EventType.DeleteMessage,
    (id: number) => {
      if (id) reloadEntryOf(message => message.messageId === id)
      dropMessages(message => message.messageId === id)
    },
  ],
  [
    EventType.MessageRead,
    (_reads: ReadEntry[]) => {
      if (talk.currentConversationInfo) talk.currentConversationRead = new Map(qln.getConversationRead(talk.currentConversationInfo.conversation))
    },
  ],
  [
    EventType.UserOnlineEvent,
    (states: UserOnlineState[]) => {
      takeOnline(states)
      for (const user of contact.friendList) user._userOnlineStatusDesc = store.getUserOnlineState(user.uid)
      contact.friendList = [...contact.friendList]
    },
  ],
]

let searching: ReturnType<typeof setTimeout> | undefined

/** The state of all chat screens, and what they do with it. */
export const store = {
  state,

  init() {
    for (const [name, handler] of handlers) qln.eventEmitter.on(name, handler)
    if (qln.getConnectionStatus() === Status.ConnectionStatusConnected) loadDefaults()
    misc.connectionStatus = qln.getConnectionStatus()
    void pinyinReady.then(() => contact.friendList.length && loadFriends())
    let day = new Date().toDateString()
    setInterval(() => {
      const today = new Date().toDateString()
      if (day === today) return
      day = today
      // What came "14:05" now came "昨天".
      store._loadConversationList()
      reloadMessages()
    }, 60_000)
  },

  getUserOnlineState: (userId: string) => misc.userOnlineStateMap.get(userId)?.desc() ?? '',

  _loadConversationList(kinds: number[] = [Kind.Single, Kind.Group, Kind.Channel], lines = [0]) {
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
    talk.conversationInfoList = entries.map(entry => {
      const shown = patchEntry(entry, users, groups)
      if (isOpen(shown.conversation)) talk.currentConversationInfo = shown
      return shown
    })
  },

  setCurrentConversation(conversation: Conversation | null) {
    if (!conversation) return store.setCurrentConversationInfo(null)
    if (isOpen(conversation)) return
    let entry = talk.conversationInfoList.find(it => it.conversation.equal(conversation))
    if (!entry) {
      qln.setConversationTimestamp(conversation, Date.now())
      entry = reloadEntry(conversation)
    }
    store.setCurrentConversationInfo(entry)
  },

  setCurrentConversationInfo(entry: ShownConversation | null) {
    const before = talk.currentConversationInfo?.conversation
    const cleared = {
      currentConversationMessageList: [],
      currentConversationOldestMessageId: 0,
      currentConversationOldestMessageUid: 0,
      enableMessageMultiSelection: false,
    }
    if (!entry) {
      if (before?.type === Kind.Single || before?.type === Kind.Group) qln.unwatchOnlineState(before.type, [before.target])
      if (before?.type === Kind.Channel) qln.sendConversationMessage(before, new LeaveChannelChatMessageContent())
      if (before?.type === Kind.ChatRoom) qln.quitChatroom(before.target)
      Object.assign(talk, cleared, { currentConversationInfo: null, shouldAutoScrollToBottom: false, currentConversationRead: null })
      return
    }
    const { conversation } = entry
    if (before?.equal(conversation)) return
    const { type, target } = conversation
    if (type === Kind.Group || (type === Kind.Single && !qln.isMyFriend(target)))
      qln.watchOnlineState(type, [target], 1000, takeOnline)
    if (type === Kind.Channel) qln.sendConversationMessage(conversation, new EnterChannelChatMessageContent())
    if (type === Kind.ChatRoom) qln.joinChatroom(target)
    Object.assign(talk, cleared, { currentConversationInfo: entry, shouldAutoScrollToBottom: true, quotedMessage: null, currentVoiceMessage: null })
    pick.messages = []
    reloadMessages()
    talk.currentConversationRead = qln.getConversationRead(conversation)
    if (type === Kind.Channel) qln.getChannelInfo(target, true)
    else if (type === Kind.Group) qln.getGroupInfo(target, true)
    else qln.getUserInfo(target, true)
  },

  removeConversation(conversation: Conversation) {
    qln.removeConversation(conversation, false)
    if (isOpen(conversation)) store.setCurrentConversationInfo(null)
    talk.conversationInfoList = talk.conversationInfoList.filter(entry => !entry.conversation.equal(conversation))
  },
  setConversationTop: (conversation: Conversation, top: number) => qln.setConversationTop(conversation, top, () => reloadEntry(conversation)),
  setConversationSilent: (conversation: Conversation, silent: boolean) => qln.setConversationSlient(conversation, silent, () => reloadEntry(conversation)),
  clearConversationUnreadStatus(conversation: Conversation) {
    const { unread, unreadMention, unreadMentionAll } = qln.getConversationInfo(conversation).unreadCount
    if (unread + unreadMention + unreadMentionAll > 0) qln.clearConversationUnreadStatus(conversation)
  },
  getConversationInfo: (conversation: Conversation) => patchEntry(qln.getConversationInfo(conversation)),

  _patchMessage(message: Message, before = 0, users?: Map<string, UserInfo>): ShownMessage {
    // Rows follow a message's own changes: its status, its address after the upload.
    const shown = shallowReactive(message) as ShownMessage
    shown._from = senderOf(message, users)
    if (before > 0) shown._showTime = message.timestamp - before > 300_000
    shown._timeStr = formatUtil.timeFormat(message.timestamp)
    if (message.messageContent instanceof CompositeMessageContent) for (const inner of message.messageContent.messages) store._patchMessage(inner)
    return shown
  },
  getMessageByUid(uid: Long): ShownMessage | null {
    const message = qln.getMessageByUid(uid)
    return message ? store._patchMessage(message) : null
  },

  loadConversationHistoryMessages(loaded: () => void, ended: () => void) {
    const open = talk.currentConversationInfo?.conversation
    if (!open) return
    const fromOffice = () =>
      qln.loadRemoteConversationMessages(
        open,
        [],
        talk.currentConversationOldestMessageUid,
        page,
        (messages: ShownMessage[]) => {
          if (!messages.length) return ended()
          if (isOpen(open)) {
            setCursors(messages)
            prepend(messages.filter(message => message.messageId !== 0))
          }
          reloadEntry(open)
          loaded()
        },
        ended,
      )
    qln.getMessagesV2(open, talk.currentConversationOldestMessageId, true, page, '', (messages: ShownMessage[]) => {
      if (!messages.length) return fromOffice()
      if (!isOpen(open)) return
      setCursors(messages)
      if (prepend(messages)) setTimeout(loaded, 200)
      else fromOffice()
    }, ended)
  },

  /** Loads what lies between this message and the newest, and some before it. */
  loadConversationMessagesTo({ conversation, messageId }: Message, loaded: () => void) {
    const found = qln.getMessageById(messageId)
    if (!found) return
    const show = () => qln.getMessagesV2(conversation, messageId, true, page, '', (older: ShownMessage[]) =>
      qln.getMessagesV2(conversation, messageId, false, Infinity, '', (newer: ShownMessage[]) => {
        if (!isOpen(conversation)) return
        arrange([...older, found, ...newer], [])
        setCursors(talk.currentConversationMessageList)
        loaded()
      }),
    )
    qln.reachMessage(messageId, show, show)
  },

  // ——— Sending

  /** true: too big. */
  async sendFile(conversation: Conversation, file: string | PickedFile, duration = 0): Promise<boolean | undefined> {
    if (typeof file !== 'string' && file.size > largestFile && !qln.isSupportBigFilesUpload()) return true
    const name = typeof file === 'string' ? file.slice(file.lastIndexOf('/') + 1) : file.name
    const kind = formatUtil.getMediaType(name.slice(name.lastIndexOf('.') + 1))
    const content =
      kind === 'pic'
        ? new ImageMessageContent(file)
        : kind === 'video'
          ? new VideoMessageContent(file, undefined, '', duration)
          : new FileMessageContent(file)
    qln.sendMessage(new Message(conversation, content))
  },

  forwardMessage(mode: number, targets: Conversation[], messages: Message[], extra = '') {
    for (const target of targets) {
      if (mode === ForwardType.COMPOSITE) {
        const record = new CompositeMessageContent()
        const { type, target: peer } = messages[0].conversation
        const names = type === Kind.Single ? store.getUserInfos([qln.getUserId(), peer], '').map(user => user._displayName) : undefined
        record.title = names ? `${names.join('和')}的聊天记录` : '群的聊天记录'
        record.setMessages(messages)
        qln.sendConversationMessage(target, record)
      } else
        for (const { messageContent } of messages)
          for (const content of messageContent instanceof ArticlesMessageContent ? messageContent.toLinkMessageContent() : [messageContent!])
            qln.sendConversationMessage(target, content)
      if (extra) qln.sendConversationMessage(target, new TextMessageContent(extra))
    }
  },
  forwardByCreateConversation(mode: number, users: UserInfo[], messages: Message[], extra = '') {
    store.createConversation(users, conversation => store.forwardMessage(mode, [conversation], messages, extra), code => console.error('no conversation', code))
  },

  /** With one person the chat with them, with several a new group. */
  createConversation(users: UserInfo[], success?: (conversation: Conversation) => void, fail?: (code: number) => void) {
    if (!users.length) return
    const open = (conversation: Conversation) => {
      store.setCurrentConversation(conversation)
      success?.(conversation)
    }
    if (users.length === 1) return open(single(users[0].uid))
    const name = [contact.selfUserInfo, ...users.slice(0, 4)].map(user => user?.displayName).join('、')
    qln.createGroup(null, GroupType.Restricted, name, '', null, users.map(({ uid }) => uid), null, [0], undefined, (id: string) => open(groupChat(id)), fail)
  },

  quitGroup(groupId: string, fail?: (code: number) => void) {
    qln.quitGroup(groupId, [0], undefined, () => store.leaveGroup(), fail)
  },
  dismissGroup(groupId: string, fail?: (code: number) => void) {
    qln.dismissGroup(groupId, [0], undefined, () => {
      store.leaveGroup()
      talk.conversationInfoList = talk.conversationInfoList.filter(({ conversation }) => !conversation.equal(groupChat(groupId)))
    }, fail)
  },
  leaveGroup() {
    store.setCurrentConversationInfo(null)
    void switchTab('/pages/index/index')
  },

  // ——— Selecting, quoting, playing

  toggleMessageMultiSelection(message?: ShownMessage) {
    talk.enableMessageMultiSelection = !talk.enableMessageMultiSelection
    pick.messages = talk.enableMessageMultiSelection && message ? [message] : []
  },
  selectOrDeselectMessage(message: ShownMessage) {
    const others = pick.messages.filter(({ messageId }) => messageId !== message.messageId)
    pick.messages = others.length < pick.messages.length ? others : [...others, message]
  },
  deleteSelectedMessages() {
    talk.enableMessageMultiSelection = false
    for (const { messageId } of [...pick.messages].sort((a, b) => a.messageId - b.messageId)) qln.deleteMessage(messageId)
    pick.messages = []
  },
  quoteMessage: (message: ShownMessage | null) => void (talk.quotedMessage = message),
  playVoice(message: ShownMessage | null) {
    if (talk.currentVoiceMessage) talk.currentVoiceMessage._isPlaying = false
    talk.currentVoiceMessage = message
  },
  isDownloadingMessage: (id: number) => talk.downloadingMessages.some(({ messageId }) => messageId === id),
  getDownloadingMessageStatus: (id: number) => talk.downloadingMessages.find(({ messageId }) => messageId === id),
  setCurrentFriend: (user: UserInfo | null) => void (contact.currentFriend = user),

  // ——— Searching

  setSearchQuery(query: string, options: { contact?: boolean; group?: boolean; conversation?: boolean; user?: boolean } = {}) {
    search.query = query
    if (!query) return void Object.assign(search, { contactSearchResult: [], groupSearchResult: [], conversationSearchResult: [], userSearchResult: [] })
    if (options.contact) search.contactSearchResult = store.filterContact(query)
    if (options.group) search.groupSearchResult = store.filterGroupConversation(query)
    if (options.conversation) {
      search.conversationSearchResult = store.searchConversation(query)
      store.searchOffice(query)
    }
    if (options.user) store.searchUser(query)
  },
  searchUser(query: string) {
    const take = (keyword: string, users: UserInfo[]) => {
      if (search.query === keyword) search.userSearchResult = users.filter(({ uid }) => !qln.isMyFriend(uid))
    }
    qln.searchUser(query, UserSearchType.General, 0, take, () => take(query, []))
  },
  filterContact(query: string) {
    const lower = query.toLowerCase()
    return contact.friendList.filter(user => user._displayName.includes(query) || user._firstLetters.includes(lower) || user._pinyin.includes(lower))
  },
  filterUsers<T extends ShownUser>(users: T[], query: string): T[] {
    if (!users || !query?.trim()) return users
    const { full } = spelling(query)
    return users.filter(user => [user._displayName, user._pinyin, user._firstLetters].some(text => text?.includes(query) || text?.includes(full)))
  },
  filterConversation: (query: string) =>
    talk.conversationInfoList.filter(({ conversation }) => {
      const name = conversation._target?._displayName ?? ''
      const { full, initials } = spelling(name)
      return name.includes(query) || full.includes(query.toLowerCase()) || initials.includes(query)
    }),
  filterGroupConversation: (query: string) => qln.searchGroups(query).map(({ groupInfo }) => groupInfo),
  searchConversation: (query: string, kinds = [0, 1, 2], lines = [0, 1, 2]) =>
    qln.searchConversation(query, kinds, lines).map(hit => Object.assign(hit, { _conversationInfo: store.getConversationInfo(hit.conversation) })),
  /** What this phone has never loaded is searched in the office, once the user has stopped typing: the searches here then find it, too. */
  searchOffice(query: string, conversation: Conversation | null = null) {
    clearTimeout(searching)
    const add = (added: number) => {
      search.isHere = false
      if (!added) return
      search.added += added
      if (search.query === query) search.conversationSearchResult = store.searchConversation(query)
    }
    if (query.trim()) searching = setTimeout(() => qln.searchOffice(conversation, query, add, () => (search.isHere = true)), 400)
  },
  searchMessage: (conversation: Conversation, query: string) =>
    qln.searchMessage(conversation, query).reverse().map(message => store._patchMessage(message)),

  // ——— Picking

  pickOrUnpickUser(user: UserInfo) {
    const others = pick.users.filter(({ uid }) => uid !== user.uid)
    pick.users = others.length < pick.users.length ? others : [...others, user]
  },
  isUserPicked: (user: UserInfo) => pick.users.some(({ uid }) => uid === user.uid),
  pickOrUnpickConversation(conversation: Conversation) {
    const others = pick.conversations.filter(picked => !picked.equal(conversation))
    pick.conversations = others.length < pick.conversations.length ? others : [...others, conversation]
  },

  getUserInfos: (ids: string[], groupId: string) => patchUsers(qln.getUserInfos(ids, groupId), groupId),
  getGroupMemberUserInfos(groupId: string, withSelf = true, byPinyin = false) {
    const me = qln.getUserId()
    const ids = qln.getGroupMemberIds(groupId).filter(id => withSelf || id !== me)
    const users = new Map(qln.getUserInfos(ids, groupId).map(user => [user.uid, user]))
    const known = ids.flatMap(id => users.get(id) ?? [])
    return byPinyin ? patchUsers(known, groupId) : patchUsers(known, groupId, false)
  },
  getConversationMemberUsrInfos({ type, target }: Conversation) {
    if (type === Kind.Group) return store.getGroupMemberUserInfos(target)
    if (type !== Kind.Single) return []
    const me = qln.getUserId()
    return patchUsers([...(target === me ? [] : [qln.getUserInfo(me)]), qln.getUserInfo(target)])
  },
}

export default store
