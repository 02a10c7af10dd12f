/*
 * Binds the client's events to the shared state: a table pairs event names with handlers, and init
 * registers them, then loads at once if the connection already stands. Most handlers keep no data
 * of their own; they have the conversation list, the open chat, the contacts or the read marks
 * fetched anew. A message takes a longer path: its list entry is renewed, it is arranged into the
 * open chat if it belongs there, and a notification may follow. A forced end of the session clears
 * storage and state and goes to the login page.
 */
import { watch } from 'vue'
import {
  ConnectionStatus as Status,
  ConversationType as Kind,
  type ConversationInfo,
  eq,
  EventType,
  type Long,
  Message,
  MessageConfig,
  MessageContentType as Type,
  MessageStatus,
  PersistFlag,
  type UserOnlineState,
} from '~/model/im'
import { toast } from '~/app/frame/dialogs'
import { officeTime } from '~/app/common/officeTime'
import { relaunch } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import qln from '../client'
import { groupChat, isOpen, reloadEntry, _loadConversationList } from './conversations'
import { byPlace, isSame, arrange, reloadMessages, dropMessages, setCurrentConversationInfo } from './currentChat'
import { getUserOnlineState, renewContacts, takeOnline } from './people'
import { canSpell } from './pinyin'
import { resetState, state } from './state'

// What the message client tells, and what becomes of it on the screens.

const { conversation: chats, contact, misc } = state
/**
 * Each of these statuses leads to forceOut. Of the others, only Connected has an effect beyond
 * being stored in the state.
 */
const forced = [
  Status.ConnectionStatusLogout,
  Status.ConnectionStatusRejected,
  Status.ConnectionStatusTokenIncorrect,
  Status.ConnectionStatusSecretKeyMismatch,
  Status.ConnectionStatusKickedOff,
]

/**
 * Id 0 keeps a message out of the open chat, except for a text that is still being generated,
 * which is shown all the same.
 */
const isShown = ({ messageId, messageContent }: Message) =>
  messageId !== 0 || messageContent?.type === Type.Streaming_Text_Generating

/** The end of a group for this user closes its open chat. */
const endsHere = ({ messageContent }: Message) => {
  // The cast lets one check read the fields of three kinds of notice. The optional chaining below
  // covers a message without content.
  const notice = messageContent as { type?: number; kickedMembers?: string[]; operator?: string }
  const me = qln.getUserId()
  return (
    notice?.type === Type.DismissGroup_Notification ||
    (notice?.type === Type.KickOffGroupMember_Notification && !!notice.kickedMembers?.includes(me)) ||
    (notice?.type === Type.QuitGroup_Notification && notice.operator === me)
  )
}

/**
 * Direction 0 and types that are not flagged Persist_And_Count end here. A mention gets through a
 * silenced conversation, and a conversation that is not in the list counts as not silenced.
 */
const notify = (message: Message) => {
  const type = message.messageContent?.type ?? 0
  if (message.direction === 0 || MessageConfig.getMessageContentPersitFlag(type) !== PersistFlag.Persist_And_Count)
    return
  const mentioned = message.status === MessageStatus.Mentioned || message.status === MessageStatus.AllMentioned
  const entry = chats.conversationInfoList.find(({ conversation }) => conversation.equal(message.conversation))
  if (!mentioned && entry?.isSilent) return
  const { target, line } = message.conversation
  // URLSearchParams escapes the target, so an id containing "&" or "=" still arrives as one
  // parameter.
  const opens = `/pages/conversation/ConversationPage?${new URLSearchParams({ type: String(message.conversation.type), target, line: String(line) })}`
  qln.notify(
    mentioned ? '有人@你' : '新消息来了',
    misc.enableNotificationMessageDetail ? message.messageContent!.digest(message, qln) : '',
    opens,
  )
}

/**
 * Does nothing without an open chat. The fresh Map gives the state a new reference, whatever the
 * client hands out.
 */
const renewReads = () => {
  if (chats.currentConversationInfo)
    chats.currentConversationRead = new Map(qln.getConversationRead(chats.currentConversationInfo.conversation))
}

const show = (message: Message) => {
  arrange([message])
  // Its writer has read it.
  if (!message.direction) renewReads()
}

const onReceive = (message: Message, more: boolean) => {
  // Nothing is done message by message during this status: loadDefaults fetches list and messages
  // together once the status becomes Connected.
  if (misc.connectionStatus === Status.ConnectionStatusReceiveing) return
  // The entry waits until no more messages follow, while the open chat below takes each message at
  // once.
  if (!more) reloadEntry(message.conversation)
  if (isOpen(message.conversation)) {
    // Asked before isShown, since such a notice must close the chat even if it would not be shown
    // itself. The return also skips the notification. With direction 0 the chat closes without a
    // toast.
    if (endsHere(message)) {
      if (message.direction) toast(message.messageContent!.digest(message, qln))
      return setCurrentConversationInfo(null)
    }
    if (!isShown(message) || message.messageContent?.type === Type.RecallMessage_Notification) return
    // Has to be asked before show() arranges the message: afterwards it would count as known, and
    // a new one would never be notified. A message that is already listed, such as a text that
    // grows, is renewed without a second notification.
    const isKnown = chats.currentConversationMessageList.some(isSame(message))
    show(message)
    if (isKnown) return
  }
  // A mention still notifies when notifications are switched off, but like the rest only while the
  // app is hidden, and never from a chat room.
  const mentioned = message.status === MessageStatus.Mentioned || message.status === MessageStatus.AllMentioned
  if (message.conversation.type !== Kind.ChatRoom && misc.isAppHidden && (misc.enableNotification || mentioned))
    notify(message)
}

const onSend = (message: Message) => {
  if (message.messageContent?.type === Type.Leave_Channel_Chat) return
  reloadEntry(message.conversation)
  if (isShown(message) && isOpen(message.conversation)) arrange([message])
}

const onUpdate = (message: Message) => {
  if (!isShown(message)) return
  // Once the office has it, it may be the last of its conversation.
  reloadEntry(message.conversation, false)
  if (!isOpen(message.conversation)) return
  const list = chats.currentConversationMessageList
  // A message not yet listed is added only if it comes after the first loaded one. With places 50
  // to 80 loaded, 60 goes in, but 40 stays out, as it would stand at the top with a gap behind it.
  // An empty list takes nothing in.
  if (list.some(isSame(message)) || (list.length && byPlace(list[0], message) < 0)) show(message)
}

const onRecall = (_operator: string, uid: Long) => {
  _loadConversationList()
  // The event brings only the uid, so the message is fetched in its present form and arranged
  // again. One that is not in the open list is not brought in by its recall.
  const recalled = qln.getMessageByUid(uid)
  if (recalled && isOpen(recalled.conversation) && chats.currentConversationMessageList.some(isSame(recalled)))
    arrange([recalled])
}

/**
 * Widens the known storage keys by a pattern, so that a name such as "u1-notification" passes the
 * type check.
 */
declare module '~/app/frame/storage' {
  interface StorageKeys {
    [ofUser: `${string}-notification` | `${string}-notificationDetail`]: string
  }
}
/**
 * A switch that was never stored counts as on: the missing value becomes '1', and only a different
 * stored value turns it off. The user id in the key keeps accounts apart.
 */
const isSwitchedOn = (name: 'notification' | 'notificationDetail') =>
  (storage.get(`${qln.getUserId()}-${name}`) ?? '1') === '1'

/**
 * Runs at every connect, not just the first, so that whatever changed while the line was down is
 * caught up with.
 */
const loadDefaults = () => {
  _loadConversationList()
  renewContacts()
  misc.enableNotification = isSwitchedOn('notification')
  misc.enableNotificationMessageDetail = isSwitchedOn('notificationDetail')
  // Receipts need both answers to be true; one of them alone leaves them off.
  chats.isMessageReceiptEnable = qln.isReceiptEnabled() && qln.isUserReceiptEnabled()
  reloadMessages(true)
  // Another window may have heard of them.
  renewReads()
}

/** The session is over on this device: nothing of it stays on the screen. */
const forceOut = (status: number) => {
  // Told before by an answer of the office: they may be filling in the login form by now.
  if (!storage.get('token')) return
  if (status !== Status.ConnectionStatusLogout)
    toast(status === Status.ConnectionStatusKickedOff ? '账号已在其他设备登录' : '登录过期，请重新登录')
  // Comes before disconnect(): with the token gone, a further forced status stops at the check
  // above instead of showing a second toast and relaunching again.
  storage.clear()
  if (status === Status.ConnectionStatusKickedOff) qln.disconnect()
  resetState()
  void relaunch('/pages/login/login')
}

/**
 * Parameters typed never[] let handlers with different signatures share one table. In return,
 * nothing checks a handler's arguments against its event, so a changed event has to be followed
 * here by hand.
 */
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
    () => {
      _loadConversationList()
      reloadMessages(true)
      renewContacts()
    },
  ],
  [
    EventType.SettingUpdate,
    () => {
      _loadConversationList()
      renewContacts()
      reloadMessages(true)
    },
  ],
  [EventType.FriendRequestUpdate, () => {}],
  [
    EventType.FriendListUpdate,
    () => {
      renewContacts()
      _loadConversationList()
      reloadMessages(true)
    },
  ],
  [EventType.GroupInfosUpdate, () => _loadConversationList()],
  [
    EventType.GroupMembersUpdate,
    (groupId: string) => {
      const group = groupChat(groupId)
      reloadEntry(group, false)
      // Somebody may call themselves otherwise there.
      if (isOpen(group)) reloadMessages(true)
      // How many have read is said of those who are there.
      renewReads()
    },
  ],
  [EventType.ChannelInfosUpdate, () => _loadConversationList()],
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
      _loadConversationList()
      dropMessages(message => eq(message.messageUid, uid))
    },
  ],
  [
    EventType.DeleteMessage,
    (id: number) => {
      // With id 0 the conversation list is left as it is, while the open chat still drops what
      // carries that id.
      if (id) _loadConversationList()
      dropMessages(message => message.messageId === id)
    },
  ],
  [EventType.MessageRead, renewReads],
  [
    EventType.UserOnlineEvent,
    (states: UserOnlineState[]) => {
      // Must come first, because getUserOnlineState reads the map that this call replaces. The
      // users are then changed in place, and the copied array gives the list a new reference.
      takeOnline(states)
      for (const user of contact.friendList) user._userOnlineStatusDesc = getUserOnlineState(user.uid)
      contact.friendList = [...contact.friendList]
    },
  ],
]

/**
 * To be called once: a further call would add another watch and another timer. A connection that
 * already stands raises no new event, so its data is loaded here directly.
 */
export const init = () => {
  for (const [name, handler] of handlers) qln.eventEmitter.on(name, handler)
  if (qln.getConnectionStatus() === Status.ConnectionStatusConnected) loadDefaults()
  misc.connectionStatus = qln.getConnectionStatus()
  // Contacts spelled before the tables arrived carry their bare names as sort keys. This spells
  // and sorts them again as soon as the tables are set, by which time the cache of spellings has
  // been emptied.
  watch(canSpell, renewContacts, { flush: 'sync' })
  // The day comes from the office's clock, read in the local time zone. As it is compared once a
  // minute, day names can lag about a minute behind midnight.
  const dayNow = () => new Date(officeTime.moment()).toDateString()
  let day = dayNow()
  setInterval(() => {
    const today = dayNow()
    if (day === today) return
    day = today
    // What came "14:05" now came "昨天".
    _loadConversationList()
    arrange(chats.currentConversationMessageList)
  }, 60_000)
}
