/*
 * Translates between the app's records and the messaging plugin, which takes and gives JSON texts.
 * Outgoing calls turn conversations, contents and long ids into texts; answers become records
 * through parse, list and copy. Plugin events enter through init, are matched against #always and
 * #onceLogined, and reach the app through eventEmitter. Events and wrapped callbacks both pass
 * #soon, so after a disconnect they wait in one queue and keep their order. usePlugin has to run
 * before the rest, and connect sets the user id that sending and receiving rely on.
 */
import {
  AddGroupMemberNotification,
  ChannelInfo,
  ChatRoomInfo,
  ChatRoomMemberInfo,
  Config,
  ConnectionStatus as Status,
  type Conversation,
  ConversationInfo,
  ConversationSearchResult,
  Conversation as Key,
  EventType,
  FileRecord,
  FriendRequest,
  GroupInfo,
  GroupMember,
  GroupSearchResult,
  type Long,
  longValue,
  MarkUnreadMessageContent,
  MediaMessageContent,
  Message,
  MessageConfig,
  type MessageContent,
  MessageContents,
  MessageStatus,
  NullChannelInfo,
  NullGroupInfo,
  NullUserInfo,
  ReadEntry,
  stringValue,
  UnreadCount,
  UserInfo,
  UserOnlineState,
  UserSettingScope,
} from '~/model/im'
import { readBase64 } from '~/app/frame/files'
import { createEmitter } from './emitter'
import type { Done, MessagingPlugin, PluginEvents } from './plugin'

/**
 * A value of type never fits every field, so parsed keys can be assigned without casts. The price
 * is that the compiler checks none of those assignments.
 */
type Json = Record<string, never>
export type Callback = Done | null
type Values = Parameters<Done>

/**
 * In seconds, 7 * 24 * 3600, because the plugin gives the time of the last connection in seconds
 * too.
 */
const week = 604_800
/**
 * The largest number of users asked for in one call, and also the unit in which #preload reckons
 * its waiting time.
 */
const slice = 2000

/** An empty text stands for nothing. */
const parse = <T = Json>(text: string) => JSON.parse(text || 'null') as T
/**
 * One entry for each record, under keys such as 'group g' or 'members g'. A new text replaces the
 * old entry, so outdated versions don't pile up. The map belongs to the module and is shared by
 * its readers.
 */
const parsed = new Map<string, { text: string; json: unknown }>()
/** Screens read the same records thousands of times: only a text that has changed is parsed again. */
const parseOnce = <T>(key: string, text: string): T => {
  // The cached object itself is returned, not a copy. Callers have to pass it through user, group
  // or member before giving it away, or a change made by one screen would turn up in the next
  // read.
  let last = parsed.get(key)
  if (last?.text !== text) parsed.set(key, (last = { text, json: parse(text) }))
  return last!.json as T
}
/**
 * A shallow copy onto a fresh record: keys in the JSON win over the class's defaults, and nested
 * objects stay shared with the JSON. Object.assign ignores null, so an empty text, parsed to null,
 * gives a record with its defaults and doesn't throw.
 */
const copy = <T extends object>(Record: new () => T) => (json: Json): T => Object.assign(new Record(), json)
const list = <T>(text: string, convert: (json: Json) => T): T[] => {
  // An empty text parses to null and a lone object isn't an array; both give an empty list, so
  // callers can loop at once. A text that isn't JSON still throws.
  const found = parse<Json[]>(text)
  return Array.isArray(found) ? found.map(convert) : []
}
/**
 * An entry that can't be made into a message comes back undefined and is dropped, so the list may
 * be shorter than the one the plugin sent.
 */
const messages = (text: string) => list(text, json => Message.fromProtoMessage(json)).filter(message => message !== undefined)

const conv = ({ type, conversationType, target, line }: Conversation) => JSON.stringify({ type, conversationType: conversationType ?? type, target, line })
const payload = (content: MessageContent) => JSON.stringify(content.encode())
/**
 * Without a notice the plugin gets '""', the JSON form of an empty string, and so it still has
 * valid JSON to read.
 */
const notice = (content?: MessageContent | null) => (content ? payload(content) : '""')
/**
 * [{"key":"u2","value":5}] becomes a Map from 'u2' to 5. A key that comes twice keeps its last
 * value, and an empty text gives an empty Map.
 */
const pairs = (text: string) => new Map((parse<{ key: string; value: never }[]>(text) ?? []).map(({ key, value }) => [key, value]))

/**
 * Takes a record with the conversation nested in it as well as one that is the conversation
 * itself, and finds the type under either of its two names.
 */
const conversationOf = (json: Json) => {
  const key = (json.conversation ?? json) as Json
  return new Key(key.conversationType ?? key.type, key.target, key.line)
}
/**
 * Written out by hand because the plugin's readDt is called readTime here; a plain copy would
 * leave that field unset.
 */
const readEntry = (json: Json): ReadEntry => Object.assign(new ReadEntry(), { userId: json.userId, conversation: conversationOf(json), readTime: json.readDt })
/**
 * The copy comes first, so that the raw conversation and the raw uid in it are then overwritten by
 * a proper key and a long value.
 */
const fileRecord = (json: Json): FileRecord => Object.assign(copy(FileRecord)(json), { conversation: conversationOf(json), messageUid: longValue(json.messageUid) })
/**
 * The list of devices may arrive as states or clientStates; with neither it is empty. lastSeen
 * goes through Number because it can come as text.
 */
const onlineState = (json: Json) =>
  new UserOnlineState(
    json.userId,
    { state: json.customState, text: json.customText },
    ((json.states ?? json.clientStates ?? []) as Json[]).map(({ state, platform, lastSeen }) => ({ state, platform, lastSeen: Number(lastSeen) })),
  )
const user = copy(UserInfo)
const group = copy(GroupInfo)
const member = copy(GroupMember)

/**
 * One plugin for the whole module, so instances of the class share it just as they share the cache
 * of parsed records.
 */
let plugin: MessagingPlugin
export const usePlugin = (given: MessagingPlugin) => void (plugin = given)

/**
 * An empty answer gives a NullGroupInfo that still knows its id, so callers need no null check. A
 * known group is copied out of the cache, where the word in front of the id keeps it apart from
 * the member list of the same group.
 */
const groupOf = (groupId: string, refresh = false): GroupInfo => {
  const text = plugin.getGroupInfo(groupId, refresh)
  return text ? group(parseOnce(`group ${groupId}`, text)) : new NullGroupInfo(groupId)
}
/**
 * Returns the cached rows themselves. Its two readers below turn them into new records or plain
 * ids before anything leaves this class.
 */
const membersOf = (groupId: string, refresh: boolean) => parseOnce<Json[] | null>(`members ${groupId}`, plugin.getGroupMembers(groupId, refresh)) ?? []

type Handlers = { [Name in keyof PluginEvents]?: (...values: PluginEvents[Name]) => void }

/** The only code that talks to the messaging plugin: texts go in and out there, records here. */
export class ProtoFacade {
  /** Last told to the client; it can lag behind the plugin. */
  connectionStatus = 0
  /**
   * Set by connect and emptied by disconnect. It is stamped on outgoing messages as their sender
   * and compared with the sender of incoming unread marks.
   */
  userId = ''
  /**
   * Turns true with the first connected status, and #onStatus doesn't take it back, so the events
   * in #onceLogined keep coming through while the connection is down.
   */
  isLogined = false
  /**
   * Stays true until a batch arrives while the told status is connected; see #onReceive for what
   * it holds back.
   */
  firstSync = true
  /**
   * Set when connect finds an absence of more than a week. It makes #onStatus ask for people and
   * groups before it reports a connection.
   */
  needPreloadDefaultData = false
  eventEmitter = createEmitter()

  /** What came since a disconnect, in its order; undefined at all other times. */
  #late?: (() => void)[]
  #silence?: ReturnType<typeof setTimeout>
  /**
   * The number of the latest status. A held-back report compares its own number with it to find
   * out whether it is outdated.
   */
  #statuses = 0

  /** After a disconnect nothing comes through for a second, as if the app stood still. */
  #soon(run: () => void) {
    // While the silence lasts, events and callbacks line up here in the order in which they came.
    // At other times they run at once, on the plugin's own call.
    if (this.#late) this.#late.push(run)
    else run()
  }
  /**
   * A second disconnect during the silence keeps what is already waiting and starts the second
   * anew.
   */
  #beSilent() {
    this.#late ??= []
    clearTimeout(this.#silence)
    this.#silence = setTimeout(() => {
      const late = this.#late!
      // Cleared before the microtasks run. If it were still set, #soon would put each waiting step
      // back into the list and not run it.
      this.#late = undefined
      // Each by itself: one that fails holds up no other, one that disconnects holds up the rest.
      for (const run of late) queueMicrotask(() => this.#soon(run))
    }, 1000)
  }
  /**
   * Wraps an app callback for the plugin. convert gives the list of arguments, so an array sent by
   * the plugin can be spread: ['7', 9] becomes two values. Without a callback, ?. skips the
   * arguments too and convert doesn't run. Work that must happen even if nobody listens therefore
   * belongs in the wrapped function, as in #thenTellOf and sendMessageEx.
   */
  #back =
    (callback?: Callback, convert: (...values: Values) => unknown[] = (...values) => values) =>
    (...values: Values) =>
      this.#soon(() => callback?.(...convert(...values)))
  /**
   * Drops whatever the plugin passes, for callbacks that the app expects without arguments.
   */
  #none = (callback?: Callback) => this.#back(callback, () => [])
  /**
   * A code of 0 is no failure: 0 && … stops there and fail isn't called. Any other code is passed
   * on.
   */
  #unlessZero = (fail?: Callback) => (code: number) => this.#soon(() => code && fail?.(code))

  // ——— Life and events

  init() {
    plugin.initProto()
    plugin.listen(({ args: [name, ...values] }) =>
      this.#soon(() => {
        const event = name as keyof PluginEvents
        // Looked up inside #soon, so isLogined is judged when the event is let through and not
        // when it arrived. Before the first login an event from #onceLogined finds no handler and
        // is lost, not kept for later.
        const handle: Done | undefined = this.#always[event] ?? (this.isLogined ? this.#onceLogined[event] : undefined)
        handle?.(...values)
      }),
    )
    this.registerDefaultMessageContents()
    // Read from the plugin because it may be connected already when this object starts; isLogined
    // then holds from the beginning, without waiting for a status event.
    this.connectionStatus = plugin.getConnectionStatus()
    this.isLogined = this.connectionStatus === Status.ConnectionStatusConnected
  }

  #emit(name: string, ...values: unknown[]) {
    this.eventEmitter.emit(name, ...values)
  }
  /**
   * For changes that this class reports itself, such as a recall, so that they follow the same
   * login condition as the plugin's events in #onceLogined.
   */
  #emitLogined(name: string, ...values: unknown[]) {
    if (this.isLogined) this.#emit(name, ...values)
  }
  /**
   * Has to stay above #always: class fields are set in order, and the initialiser of #always calls
   * this one. Moved below it, creating the object would throw. A text that gives no message raises
   * no event.
   */
  #message = (name: string) => (text: string) => {
    const message = Message.fromProtoMessage(parse(text))
    if (message) this.#emit(name, message)
  }

  /** What each event of the plugin becomes; the others mean nothing to the app. */
  #always: Handlers = {
    onConnectionStatusChange: status => this.#onStatus(Number(status)),
    onConnectToServer: host => this.#emit(EventType.ConnectToServer, host),
    onSendPrepare: this.#message(EventType.SendMessage),
    onMediaUpload: this.#message(EventType.MessageStatusUpdate),
    onSendSuccess: this.#message(EventType.MessageStatusUpdate),
    onSendFail: this.#message(EventType.MessageStatusUpdate),
    onMessageUpdate: this.#message(EventType.MessageStatusUpdate),
    onUserOnlineEvent: states => this.#emit(EventType.UserOnlineEvent, list(states, onlineState)),
    onConferenceEvent: value => this.#emit(EventType.ConferenceEvent, value),
  }
  #onceLogined: Handlers = {
    onReceiveMessage: (text, more) => this.#onReceive(text, more),
    onRecallMessage: (operator, uid) => this.#emit(EventType.RecallMessage, operator, longValue(uid)),
    onDeleteMessage: uid => this.#emit(EventType.MessageDeleted, longValue(uid)),
    onMessageDelivered: text => this.#emit(EventType.MessageReceived, pairs(text)),
    onMessageRead: text => this.#emit(EventType.MessageRead, list(text, readEntry)),
    onUserInfoUpdate: users => this.#emit(EventType.UserInfosUpdate, list(users, user)),
    onGroupInfoUpdate: groups => this.#emit(EventType.GroupInfosUpdate, list(groups, group)),
    onGroupMembersUpdate: (groupId, text) => {
      const members = list(text, member)
      // Asks for the members' user records before the event goes out, so that they are on their
      // way when readers hear of the change. With no members no call is made.
      this.#loadUsers(members.map(({ memberId }) => memberId))
      this.#emit(EventType.GroupMembersUpdate, groupId, members)
    },
    // The event brings just ids, so each channel is read from the plugin, and one that it lacks
    // appears as a NullChannelInfo.
    onChannelInfoUpdate: ids => this.#emit(EventType.ChannelInfosUpdate, parse<string[]>(ids).map(id => this.getChannelInfo(id, false))),
    onFriendListUpdate: ids => this.#emit(EventType.FriendListUpdate, parse(ids)),
    // The plugin may raise this event without a value. The default then gives readers an empty
    // list where parse alone would give null.
    onFriendRequestUpdate: (requests = '[]') => this.#emit(EventType.FriendRequestUpdate, parse(requests)),
    onSettingUpdate: () => this.#emit(EventType.SettingUpdate),
  }

  #onStatus(status: number) {
    const connected = status === Status.ConnectionStatusConnected
    // Set at once even if the report is held back, so that what arrives during the preloading
    // already gets through.
    if (connected) this.isLogined = true
    // An example: a connection takes number 1 and is held back, then a loss takes 2 and is told
    // immediately. When the timer of the first runs out, 1 is no longer the latest and nothing is
    // said.
    const turn = ++this.#statuses
    const tell = () => {
      // A newer status makes a held-back one untrue.
      if (turn !== this.#statuses) return
      this.connectionStatus = status
      this.#emit(EventType.ConnectionStatusChanged, status)
    }
    // The end of the wait passes through #soon as well: if it falls in the silence after a
    // disconnect, the report queues up and checks its number only when let out. Even a wait of 0
    // takes a timer, so the status is then told after this method has returned.
    if (connected && this.needPreloadDefaultData) setTimeout(() => this.#soon(tell), this.#preload())
    else tell()
    // Comes after tell, so the app hears the reason before the silence starts. Without an earlier
    // login a refused status is just reported. The cast only satisfies the type of includes.
    if (this.isLogined && [Status.ConnectionStatusSecretKeyMismatch, Status.ConnectionStatusRejected].includes(status as -3)) this.disconnect(false, false)
  }

  /** Only makes the plugin fetch them. */
  #loadUsers(ids: string[]) {
    // 4001 ids make three calls of 2000, 2000 and 1; an empty list makes none.
    for (let at = 0; at < ids.length; at += slice) plugin.getUserInfos(ids.slice(at, at + slice), '')
  }

  /** After a long absence: asks for everybody who will be seen, and answers how long to wait for them. */
  #preload() {
    // A Set, because the same person can be a friend, have sent a request and have a chat. Each is
    // asked for once, and the size used for the waiting time counts people, not mentions.
    const users = new Set<string>([
      ...this.getIncommingFriendRequest().map(({ target }) => target!),
      ...this.getOutgoingFriendRequest().map(({ target }) => target!),
      ...this.getMyFriendList(false),
    ])
    const groups: string[] = []
    const channels: string[] = []
    // In type 0 the target is a user, in type 1 a group, and what remains of the types asked for
    // goes to the channels. The sender of the last message is added too, since in a group that may
    // be someone who isn't a friend.
    for (const { conversation, lastMessage } of this.getConversationList([0, 1, 3], [0, 1, 2])) {
      if (conversation.type === 0) users.add(conversation.target)
      else (conversation.type === 1 ? groups : channels).push(conversation.target)
      if (lastMessage?.from) users.add(lastMessage.from)
    }
    this.#loadUsers([...users])
    plugin.getGroupInfos(groups, false)
    for (const id of groups) plugin.getGroupMembers(id, false)
    for (const id of channels) plugin.getChannelInfo(id, false)
    // Milliseconds: 4 s for each 2000 users and 2 s for each ten groups, both rounded to the
    // nearest whole. 1000 users and 5 groups give round(0.5) = 1 twice, so 6000; 999 users and 4
    // groups give 0. Channels add nothing.
    return 1000 * (4 * Math.round(users.size / slice) + 2 * Math.round(groups.length / 10))
  }

  #onReceive(text: string, more: boolean) {
    // The batch isn't even parsed, so it brings neither events nor unread marks. The test uses the
    // status last told to the app; a connection still held back doesn't count as connected here.
    if (this.connectionStatus === Status.ConnectionStatusReceiveing && this.firstSync) return
    // From the first batch that arrives while connected, later batches are announced even in the
    // receiving state.
    if (this.connectionStatus === Status.ConnectionStatusConnected) this.firstSync = false
    for (const message of messages(text)) {
      // A mark from the user's own id means that the conversation was marked unread on another
      // device, so the same is done here. The comparison with userId matters: someone else's mark
      // must not change this user's unread state. The ids go as text, with 0 for a missing one,
      // and the message is still announced like the others.
      const content = message.messageContent
      if (content instanceof MarkUnreadMessageContent && message.from === this.userId)
        plugin.setLastReceivedMessageUnRead(conv(message.conversation), stringValue(content.messageUid ?? 0), stringValue(content.timestamp ?? 0))
      this.#emit(EventType.ReceiveMessage, message, more)
    }
  }

  connect(userId: string, token: string): number {
    // Made a text because message senders are compared with it by ===, which a number would fail.
    this.userId = String(userId)
    const last = plugin.connect(Config.IM_SERVER_HOST, this.userId, token)
    // Date.now counts milliseconds and the plugin seconds. An absence of exactly 604800 seconds
    // isn't enough, while a last connection at 0 counts as long ago.
    if (Date.now() / 1000 - last > week) this.needPreloadDefaultData = true
    return last
  }
  disconnect(noPush: boolean, clearSession: boolean) {
    this.userId = ''
    plugin.disconnect(noPush, clearSession)
    // The silence starts after the plugin's own disconnect returns, so whatever the plugin reports
    // during that call still comes through directly.
    this.#beSilent()
  }

  getConnectionStatus = () => plugin.getConnectionStatus()
  isLogin = () => this.isLogined
  getUserId = () => {
    // If the plugin throws, the id given to connect answers in its place; after a disconnect that
    // is an empty text.
    try {
      return plugin.getUserId()
    } catch {
      return this.userId
    }
  }
  getClientId = () => plugin.getClientId()
  getServerDeltaTime = () => plugin.getServerDeltaTime()
  /**
   * Two places have to know a content type: MessageConfig on this side and the plugin, which is
   * told just the type and its flag.
   */
  registerMessageContent(name: string, flag: number, type: number, contentClazz?: new () => MessageContent) {
    MessageConfig.registerMessageContent(name, flag, type, contentClazz)
    plugin.registerMessageFlag(type, flag)
  }
  registerDefaultMessageContents = () => MessageContents.forEach(({ type, flag }) => plugin.registerMessageFlag(type, flag))
  setDeviceToken = (type: number, token: string) => plugin.setDeviceToken(type, token)
  useSM4 = () => plugin.useSM4()
  setProxyInfo = (...five: unknown[]) => plugin.setProxyInfo(...five)
  setBackupAddressStrategy = (strategy: unknown) => plugin.setBackupAddressStrategy(strategy)
  setBackupAddress = (host: unknown, port: unknown) => plugin.setBackupAddress(host, port)
  setProtoUserAgent(agent: unknown) {
    if (typeof agent === 'string') plugin.setUserAgent(agent)
    else console.error('setProtoUserAgent userAgent must be string')
  }
  addHttpHeader(name: unknown, value: unknown) {
    if (typeof name === 'string' && typeof value === 'string') plugin.addHttpHeader(name, value)
    else console.error('addHttpHeader header, value must be string')
  }
  setPackageName(_name?: string) {}
  screenShot() {}
  onAppResume() {}
  onAppSuspend() {}

  // ——— Conversations

  #tellOf(conversation: Conversation) {
    // Reads the conversation back from the plugin, so it must be called after the change; the
    // event then carries the new state and not the object that the caller holds.
    this.#emit(EventType.ConversationInfoUpdate, this.getConversationInfo(conversation))
  }
  /**
   * The event goes out before success, so a caller that goes on from there finds its listeners
   * already up to date. It goes out without a success callback too.
   */
  #thenTellOf = (conversation: Conversation, success?: Callback) =>
    this.#back(() => {
      this.#tellOf(conversation)
      success?.()
    })

  getConversationList = (types: number[], lines: number[]) => list(plugin.getConversationInfos(types, lines), json => ConversationInfo.protoConversationToConversationInfo(json))
  getConversationInfo = (conversation: Conversation) => ConversationInfo.protoConversationToConversationInfo(parse(plugin.getConversationInfo(conv(conversation))))
  searchConversation(keyword: string, types: number[] = [], lines: number[] = []) {
    return list(plugin.searchConversation(keyword, types, lines), json => ConversationSearchResult.fromProtoConversationSearchResult(json))
  }
  removeConversation = (conversation: Conversation, clear = false) => plugin.removeConversation(conv(conversation), clear)
  setConversationTop = (conversation: Conversation, top: number, success?: Callback, fail?: Callback) =>
    plugin.setConversationTop(conv(conversation), top, this.#thenTellOf(conversation, success), this.#back(fail))
  setConversationSlient = (conversation: Conversation, silent: boolean, success?: Callback, fail?: Callback) =>
    plugin.setConversationSlient(conv(conversation), silent, this.#thenTellOf(conversation, success), this.#back(fail))
  setConversationDraft(conversation: Conversation, draft = '') {
    // An unchanged draft causes neither a write nor an event. The comparison is with the plugin's
    // record, and a missing draft counts as an empty one.
    if (this.getConversationInfo(conversation).draft === draft) return
    plugin.setConversationDraft(conv(conversation), draft)
    this.#tellOf(conversation)
  }
  setConversationTimestamp(conversation: Conversation, time: Long) {
    plugin.setConversationTimestamp(conv(conversation), stringValue(time))
    this.#tellOf(conversation)
  }
  getUnreadCount(types: number[] = [], lines = [0]) {
    return copy(UnreadCount)(parse(plugin.getUnreadCount(types, lines)))
  }
  getConversationUnreadCount = (conversation: Conversation) => copy(UnreadCount)(parse(plugin.getConversationUnreadCount(conv(conversation))))
  clearConversationUnreadStatus(conversation: Conversation) {
    plugin.clearUnreadStatus(conv(conversation))
    this.#tellOf(conversation)
  }
  markConversationAsUnread(conversation: Conversation, _sync?: boolean) {
    const marked = plugin.setLastReceivedMessageUnRead(conv(conversation), '0', '0')
    // A mark that the plugin refuses changes nothing, so it is reported only through the return
    // value.
    if (marked) this.#tellOf(conversation)
    return marked
  }
  /** By user: up to when they have read. */
  getConversationRead = (conversation: Conversation): Map<string, number> => pairs(plugin.getConversationRead(conv(conversation)))
  clearAllUnreadStatus = () => plugin.clearAllUnreadStatus()
  getConversationFirstUnreadMessageId = (conversation: Conversation) => plugin.getConversationFirstUnreadMessageId(conv(conversation))

  // ——— Messages of this device

  getMessages = (conversation: Conversation, fromId = 0, before = true, count = 20, user = '', types: number[] = []) =>
    messages(plugin.getMessages(conv(conversation), types, fromId, before, count, user))
  getMessagesEx(types: number[], lines: number[], contentTypes: number[], fromId: number, before = true, count = 20, user = '') {
    return messages(plugin.getMessagesEx(types, lines, contentTypes, fromId, before, count, user))
  }
  /**
   * The plugin wants the content types ahead of fromId. Here they come last so that they can be
   * left out, and an empty list is passed then; getMessages and getUserMessagesEx do the same.
   */
  getUserMessages = (userId: string, conversation: Conversation, fromId: number, before = true, count = 20, types: number[] = []) =>
    messages(plugin.getUserMessages(userId, conv(conversation), types, fromId, before, count))
  getUserMessagesEx = (userId: string, types: number[], lines: number[], fromId: number, before = true, count = 20, contentTypes: number[] = []) =>
    messages(plugin.getUserMessagesEx(userId, types, lines, contentTypes, fromId, before, count))
  getMessageById = (id: number) => Message.fromProtoMessage(parse(plugin.getMessage(id)))
  /**
   * A uid travels as text because it can be larger than a double holds exactly: 9007199254740993
   * as a number would become 9007199254740992 and name another message.
   */
  getMessageByUid = (uid: Long) => Message.fromProtoMessage(parse(plugin.getMessageByUid(stringValue(uid))))

  /**
   * The outer brackets are needed because #back spreads what convert returns. Without them the
   * callback would get each message as an argument of its own and not one list.
   */
  #list = (success?: Callback) => this.#back(success, (text: string) => [messages(text)])
  getMessagesV2 = (conversation: Conversation, fromId: number, before: boolean, count: number, user: string, success?: Callback, fail?: Callback) =>
    plugin.getMessagesV2(conv(conversation), fromId, before, count, user, this.#list(success), this.#back(fail))
  getMessagesExV2(types: number[], lines: number[], contentTypes: number[], fromId: number, before: boolean, count: number, user: string, success?: Callback, fail?: Callback) {
    plugin.getMessagesExV2(types, lines, contentTypes, fromId, before, count, user, this.#list(success), this.#back(fail))
  }
  getMessagesEx2V2 = (types: number[], lines: number[], status: number[], fromId: number, before: boolean, count: number, user: string, success?: Callback, fail?: Callback) =>
    plugin.getMessagesEx2V2(types, lines, status, fromId, before, count, user, this.#list(success), this.#back(fail))
  getMessagesByTimestampV2 = (conversation: Conversation, types: number[], time: Long, before: boolean, count: number, user: string, success?: Callback, fail?: Callback) =>
    plugin.getMessagesByTimestampV2(conv(conversation), types, Number(time), before, count, user, this.#list(success), this.#back(fail))
  getUserMessagesV2 = (userId: string, conversation: Conversation, fromId: number, before: boolean, count: number, success?: Callback, fail?: Callback) =>
    plugin.getUserMessagesV2(userId, conv(conversation), fromId, before, count, '', this.#list(success), this.#back(fail))
  getUserMessagesExV2 = (userId: string, types: number[], lines: number[], contentTypes: number[], fromId: number, before: boolean, count: number, success?: Callback, fail?: Callback) =>
    plugin.getUserMessagesExV2(userId, types, lines, contentTypes, fromId, before, count, '', this.#list(success), this.#back(fail))

  /**
   * Here the plugin takes the types after the callbacks, unlike in the local queries, and gets an
   * empty list when none are given.
   */
  loadRemoteMessages = (conversation: Conversation, types: number[] | undefined, before: Long, count: number, success?: Callback, fail?: Callback) =>
    plugin.getRemoteMessages(conv(conversation), stringValue(before), count, this.#list(success), this.#back(fail), types ?? [])
  loadRemoteMessage = (uid: Long, success?: Callback, fail?: Callback) => plugin.getRemoteMessage(stringValue(uid), this.#list(success), this.#back(fail))

  searchMessage = (conversation: Conversation, keyword: string, user = '') => messages(plugin.searchMessage(conv(conversation), keyword, user))
  searchMessageEx = (conversation: Conversation, keyword: string, newest: boolean, count: number, from: number, user: string) =>
    messages(plugin.searchMessageEx(conv(conversation), keyword, newest, count, from, user))
  searchMessageByTypes = (conversation: Conversation, keyword: string, types: number[] | undefined, newest: boolean, count: number, from: number, user = '') =>
    messages(plugin.searchMessageByTypes(conv(conversation), keyword, types ?? [], newest, count, from, user))
  searchMessageByTypesAndTimes = (conversation: Conversation, keyword: string, types: number[] | undefined, start: Long, end: Long, newest: boolean, count: number, from: number, user: string) =>
    messages(plugin.searchMessageByTypesAndTimes(conv(conversation), keyword, types ?? [], stringValue(start), stringValue(end), newest, count, from, user))
  searchMessageEx2 = (types: number[], lines: number[], contentTypes: number[] | undefined, keyword: string, from: number, newest: boolean, count: number) =>
    messages(plugin.searchMessageEx2(types, lines, contentTypes ?? [], keyword, from, newest, count))

  // ——— Sending and changing

  sendConversationMessage(conversation: Conversation, content: MessageContent, to: string[] = [], prepared?: Callback, progress?: Callback, success?: Callback, fail?: Callback) {
    this.sendMessageEx(new Message(conversation, content), to, prepared, progress, success, fail)
  }
  sendMessage(message: Message, prepared?: Callback, progress?: Callback, success?: Callback, fail?: Callback) {
    this.sendMessageEx(message, [], prepared, progress, success, fail)
  }
  /**
   * Fills in the caller's own message object as the sending goes on: the sender now, id and time
   * once prepared, uid and status at the end. Each step sets its fields before it calls the app,
   * and does so even if the app passed no callback.
   */
  sendMessageEx(message: Message, to: string[] = [], prepared?: Callback, progress?: Callback, success?: Callback, fail?: Callback) {
    const content = message.messageContent!
    // Has to be encoded before the file's path is added, and turned into text only after that;
    // otherwise the path would be missing from what the plugin gets. A path that the content
    // already has is kept.
    message.content = content.encode()
    // A long chat record keeps its whole list in a file, which goes along as its media.
    if (content instanceof MediaMessageContent && content.file && !message.content.localMediaPath) message.content.localMediaPath = content.file.path
    message.from = this.userId
    plugin.sendMessage(
      conv(message.conversation),
      JSON.stringify(message.content),
      to,
      0,
      this.#back(([id, time]: [number, Long]) => {
        // The plugin passes id and time as one array: [17, '6'] gives messageId 17 and timestamp
        // 6, while prepared gets '6' as it came.
        Object.assign(message, { messageId: id, timestamp: Number(time) })
        prepared?.(id, time)
      }),
      this.#back(progress, (values: unknown[]) => values),
      this.#back(([uid, time]: [string, Long]) => {
        Object.assign(message, { status: MessageStatus.Sent, messageUid: longValue(uid), timestamp: Number(time) })
        // The stored copy can have the address of the uploaded file, which the content held here
        // lacks, so it is read back before success is called. That needs the messageId from the
        // prepared step; if nothing is found, the content stays as it was.
        if (content instanceof MediaMessageContent) message.messageContent = this.getMessageById(message.messageId)?.messageContent ?? content
        success?.(longValue(uid), time)
      }),
      this.#back((code: number) => {
        message.status = MessageStatus.SendFailure
        fail?.(code)
      }),
    )
  }

  resendMessage = (id: number) => plugin.resendMessage(id)
  recallMessage = (uid: Long, success?: Callback, fail?: Callback) =>
    plugin.recall(
      stringValue(uid),
      this.#back(() => {
        // Here the caller goes first and the event follows, the other way round than in
        // #thenTellOf. The event names the user as the one who recalled, and a failure is told
        // without its code.
        success?.()
        this.#emitLogined(EventType.RecallMessage, this.getUserId(), longValue(uid))
      }),
      this.#none(fail),
    )
  deleteRemoteMessage = (uid: Long, success?: Callback, fail?: Callback) =>
    plugin.deleteRemoteMessage(
      stringValue(uid),
      this.#back(() => {
        success?.()
        this.#emitLogined(EventType.MessageDeleted, longValue(uid))
      }),
      this.#none(fail),
    )
  updateRemoteMessageContent = (uid: Long, content: MessageContent, a: boolean, b: boolean, success?: Callback, fail?: Callback) =>
    plugin.updateRemoteMessageContent(stringValue(uid), payload(content), a, b, this.#none(success), this.#back(fail))
  deleteMessageById(id: number) {
    const deleted = plugin.deleteMessage(id)
    // Carries the id on this device, whereas MessageDeleted carries the uid; listeners must not
    // mix the two.
    this.#emitLogined(EventType.DeleteMessage, id)
    return deleted
  }
  insertMessage = (conversation: Conversation, content: MessageContent, status: number, notify = false, to: string[] = [], time: Long = 0) =>
    plugin.insertMessage(conv(conversation), this.userId, payload(content), status, notify, to, Number(time))
  updateMessageContent = (id: number, content: MessageContent) => plugin.updateMessage(id, payload(content))
  updateMessageStatus = (id: number, status: number) => plugin.updateMessageStatus(id, status)
  setMediaMessagePlayed = (id: number) => plugin.setMediaMessagePlayed(id)
  setMessageLocalExtra = (id: number, extra: string) => plugin.setMessageLocalExtra(id, extra)
  clearMessages(conversation: Conversation) {
    plugin.clearMessages(conv(conversation))
    // Clearing can change what the conversation's own record says, so the record is read again and
    // announced after the plugin has done its work.
    this.#tellOf(conversation)
  }
  clearMessagesByTime(conversation: Conversation, time: Long) {
    plugin.clearMessagesByTime(conv(conversation), Number(time))
    this.#tellOf(conversation)
  }
  clearRemoteConversationMessages = (conversation: Conversation, success?: Callback, fail?: Callback) =>
    plugin.clearRemoteConversationMessages(conv(conversation), this.#none(success), this.#back(fail))

  // ——— Files and media

  async uploadMedia(name: string, data: string | { path: string }, type: number, success?: Callback, fail?: Callback, progress?: Callback) {
    // A path is read into base64 first, so the plugin is then called later than this method
    // returns, and a failed read rejects the promise. From a data address just the part after the
    // comma goes on: 'data:image/png;base64,AAEC' gives 'AAEC'. A text without 'base64,' is passed
    // as it is.
    const text = typeof data === 'string' ? data : await readBase64(data.path)
    plugin.uploadMedia(name, text.includes('base64,') ? text.slice(text.indexOf(',') + 1) : text, type, this.#back(success), this.#back(fail), this.#back(progress))
  }
  /**
   * The plugin answers with one array, which is spread so that success gets its values as separate
   * arguments; getUploadMediaUrl does likewise.
   */
  getAuthorizedMediaUrl = (uid: unknown, type: unknown, url: string, success?: Callback, fail?: Callback) =>
    plugin.getAuthorizedMediaUrl(uid, type, url, this.#back(success, (values: unknown[]) => values), this.#back(fail))
  getUploadMediaUrl = (a: unknown, b: unknown, c: unknown, success?: Callback, fail?: Callback) =>
    plugin.getUploadMediaUrl(a, b, c, this.#back(success, (values: unknown[]) => values), this.#back(fail))
  isSupportBigFilesUpload = () => plugin.isSupportBigFilesUpload()
  #files = (success?: Callback) => this.#back(success, (text: string) => [list(text, fileRecord)])
  getConversationFileRecords = (conversation: Conversation, from: string, before: Long, count: number, success?: Callback, fail?: Callback) =>
    plugin.getConversationFiles(conv(conversation), from, stringValue(before), count, this.#files(success), this.#back(fail))
  getMyFileRecords = (before: Long, count: number, success?: Callback, fail?: Callback) => plugin.getMyFiles(stringValue(before), count, this.#files(success), this.#back(fail))
  deleteFileRecord = (uid: Long, success?: Callback, fail?: Callback) => plugin.deleteFileRecord(stringValue(uid), this.#none(success), this.#back(fail))
  /**
   * A null conversation is passed as an empty text, since conv would fail on it.
   */
  searchFiles = (keyword: string, conversation: Conversation | null, from: string, before: Long, count: number, success?: Callback, fail?: Callback) =>
    plugin.searchFiles(keyword, conversation ? conv(conversation) : '', from, stringValue(before), count, this.#files(success), this.#back(fail))
  searchMyFiles = (keyword: string, before: Long, count: number, success?: Callback, fail?: Callback) =>
    plugin.searchMyFiles(keyword, stringValue(before), count, this.#files(success), this.#back(fail))

  // ——— People

  getUserInfo(userId: string, refresh = false, groupId = ''): UserInfo {
    // An empty id isn't asked for. The cache key includes the group because a user's record can
    // differ from one group to another, for instance in the group alias; without it the two texts
    // would keep replacing each other.
    const text = userId ? plugin.getUserInfo(userId, refresh, groupId) : ''
    return text ? user(parseOnce(`user ${userId} ${groupId}`, text)) : new NullUserInfo(userId || '')
  }
  getUserInfos(userIds: string[], groupId = ''): UserInfo[] {
    return userIds?.length ? list(plugin.getUserInfos(userIds, groupId), user) : []
  }
  /**
   * The answer is parsed for this call alone and leaves the cache untouched. A fail with code 0
   * isn't passed on.
   */
  getUserInfoEx = (userId: string, refresh: boolean, success?: Callback, fail?: Callback) =>
    plugin.getUserInfoEx(userId, refresh, this.#back(success, (text: string) => [user(parse(text))]), this.#unlessZero(fail))
  searchUser(keyword: string, type: number, page: number, success?: Callback, fail?: Callback) {
    // The word searched for is handed on beside the results, so a caller can tell which search an
    // answer belongs to.
    plugin.searchUser(keyword, type, page, this.#back(success, (word: string, text: string) => [word, list(text, user)]), this.#unlessZero(fail))
  }
  searchFriends(keyword: string) {
    return list(plugin.searchFriends(keyword), user)
  }
  getIncommingFriendRequest = () => list(plugin.getIncommingFriendRequest(), copy(FriendRequest))
  getOutgoingFriendRequest = () => list(plugin.getOutgoingFriendRequest(), copy(FriendRequest))
  getFriendRequest = (userId: string, incoming: boolean) => parse(plugin.getFriendRequest(userId, incoming))
  loadFriendRequestFromRemote = () => plugin.loadFriendRequestFromRemote()
  getUnreadFriendRequestCount = () => plugin.getUnreadFriendRequestStatus()
  clearUnreadFriendRequestStatus = () => plugin.clearUnreadFriendRequestStatus()
  sendFriendRequest = (userId: string, reason: string, extra?: string, success?: Callback, fail?: Callback) =>
    plugin.sendFriendRequest(userId, reason, extra ?? '', this.#none(success), this.#back(fail))
  /**
   * The plugin takes extra after the two callbacks, so it changes places on the way.
   */
  handleFriendRequest = (userId: string, accept: boolean, extra: string, success?: Callback, fail?: Callback) =>
    plugin.handleFriendRequest(userId, accept, this.#none(success), this.#back(fail), extra)
  deleteFriend = (userId: string, success?: Callback, fail?: Callback) => plugin.deleteFriend(userId, this.#none(success), this.#back(fail))
  /**
   * Falls back to '[]' because #preload spreads the result, and spreading null would throw.
   */
  getMyFriendList = (refresh = false): string[] => parse(plugin.getMyFriendList(refresh) || '[]')
  getFriendList = (refresh = false): unknown[] => parse(plugin.getFriendList(refresh))
  isMyFriend = (userId: string) => plugin.isMyFriend(userId)
  getFriendAlias = (userId: string) => plugin.getFriendAlias(userId)
  setFriendAlias = (userId: string, alias: string, success?: Callback, fail?: Callback) => plugin.setFriendAlias(userId, alias, this.#back(success), this.#back(fail))
  getFavUsers = (): string[] => parse(plugin.getFavUsers())
  isFavUser = (userId: string) => plugin.isFavUser(userId)
  setFavUser = (userId: string, favourite: boolean, success?: Callback, fail?: Callback) => plugin.setFavUser(userId, favourite, this.#none(success), this.#back(fail))
  isBlackListed = (userId: string) => plugin.isBlackListed(userId)
  getBlackList = (): string[] => parse(plugin.getBlackList())
  setBlackList = (userId: string, listed: boolean, success?: Callback, fail?: Callback) => plugin.setBlackList(userId, listed, this.#none(success), this.#back(fail))

  // ——— Settings

  getUserSetting = (scope: number, key: string) => plugin.getUserSetting(scope, key)
  getUserSettings = (scope: number): { key: string; value: string }[] => parse(plugin.getUserSettings(scope))
  setUserSetting = (scope: number, key: string, value: string, success?: Callback, fail?: Callback) =>
    plugin.setUserSetting(scope, key, value, this.#none(success), this.#back(fail))
  modifyMyInfo = ([first]: { type: number; value: string }[], success?: Callback, fail?: Callback) => plugin.modifyMyInfo(first.type, first.value, this.#none(success), this.#back(fail))
  isGlobalSlient = () => plugin.isGlobalSlient()
  setGlobalSlient = (silent: boolean, success?: Callback, fail?: Callback) => plugin.setGlobalSlient(silent, this.#none(success), this.#back(fail))
  isHiddenNotificationDetail = () => plugin.isHiddenNotificationDetail()
  setHiddenNotificationDetail = (hidden: boolean, success?: Callback, fail?: Callback) => plugin.setHiddenNotificationDetail(hidden, this.#none(success), this.#back(fail))
  /**
   * Kept as a user setting under the group's id: '1' hides the names, and '0' or a setting that
   * was never made shows them.
   */
  isHiddenGroupMemberName = (groupId: string) => this.getUserSetting(UserSettingScope.GroupHideNickname, groupId) === '1'
  setHiddenGroupMemberName = (groupId: string, hidden: boolean, success?: Callback, fail?: Callback) =>
    this.setUserSetting(UserSettingScope.GroupHideNickname, groupId, hidden ? '1' : '0', success, fail)
  isUserReceiptEnabled = () => plugin.isUserReceiptEnabled()
  setUserEnableReceipt = (enabled: boolean, success?: Callback, fail?: Callback) => plugin.setUserReceiptEnable(enabled, this.#none(success), this.#back(fail))
  isReceiptEnabled = () => plugin.isReceiptEnabled()
  isGlobalDisableSyncDraft = () => plugin.isGlobalDisableSyncDraft()
  isDisableSyncDraft = () => this.getUserSetting(UserSettingScope.DisableSyncDraft, '') === '1'
  setDisableSyncDraft = (disabled: boolean, success?: Callback, fail?: Callback) =>
    this.setUserSetting(UserSettingScope.DisableSyncDraft, '', disabled ? '1' : '0', success, fail)

  // ——— Groups; the office writes their notices itself and takes only the extra of a given one

  createGroup(groupId: string | null, type: number, name: string, portrait: string | null, extra: string | null, memberIds: string[] = [], memberExtra: string | null = '', lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) {
    const me = this.getUserId()
    // The user has to be among the members: ['u2'] becomes ['u2', 'me'], and an id that is there
    // already isn't added twice. push works on the array that the caller passed, so the caller
    // sees the addition.
    if (!memberIds.includes(me)) memberIds.push(me)
    plugin.createGroup(groupId ?? '', type, name, portrait ?? '', extra ?? '', memberIds, memberExtra ?? '', lines, notice(content), this.#back(success), this.#back(fail))
  }
  addGroupMembers(groupId: string, memberIds: string[], extra: string | null, lines: number[], content?: MessageContent, success?: Callback, fail?: Callback) {
    // Without a given content a real notice is built here from the user's id and the new members,
    // whereas other group changes send '""' in that case.
    plugin.addMembers(groupId, memberIds, extra ?? '', lines, payload(content ?? new AddGroupMemberNotification(this.getUserId(), memberIds)), this.#none(success), this.#back(fail))
  }
  kickoffGroupMembers = (groupId: string, memberIds: string[], lines: number[], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.kickoffMembers(groupId, memberIds, lines, notice(content), this.#none(success), this.#back(fail))
  quitGroup = (groupId: string, lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.quitGroup(groupId, lines, notice(content), this.#none(success), this.#back(fail))
  dismissGroup = (groupId: string, lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.dismissGroup(groupId, lines, notice(content), this.#none(success), this.#back(fail))
  modifyGroupInfo = (groupId: string, field: number, value: string, lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.modifyGroupInfo(groupId, field, value, lines, notice(content), this.#none(success), this.#back(fail))
  modifyGroupAlias = (groupId: string, alias: string, lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.modifyGroupAlias(groupId, alias, lines, notice(content), this.#none(success), this.#back(fail))
  modifyGroupMemberAlias = (groupId: string, memberId: string, alias: string, lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.modifyGroupMemberAlias(groupId, memberId, alias, lines, notice(content), this.#none(success), this.#back(fail))
  modifyGroupMemberExtra = (groupId: string, memberId: string, extra: string, lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.modifyGroupMemberExtra(groupId, memberId, extra, lines, notice(content), this.#none(success), this.#back(fail))
  transferGroup = (groupId: string, owner: string, lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.transferGroup(groupId, owner, lines, notice(content), this.#none(success), this.#back(fail))
  setGroupManager = (groupId: string, set: boolean, memberIds: string[] = [], lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    plugin.setGroupManager(groupId, set, memberIds, lines, notice(content), this.#back(success), this.#back(fail))
  /**
   * Both branches take the same arguments and differ in the plugin's method. Where allow is set,
   * fail is called without a code; otherwise it gets the plugin's.
   */
  muteOrAllowGroupMembers = (groupId: string, set: boolean, allow: boolean, memberIds: string[], lines = [0], content?: MessageContent, success?: Callback, fail?: Callback) =>
    allow
      ? plugin.allowGroupMember(groupId, set, memberIds, lines, notice(content), this.#none(success), this.#none(fail))
      : plugin.muteGroupMember(groupId, set, memberIds, lines, notice(content), this.#none(success), this.#back(fail))
  getGroupInfo(groupId: string, refresh = false): GroupInfo {
    return groupOf(groupId, refresh)
  }
  getGroupInfos(groupIds: string[], refresh = false): GroupInfo[] {
    return list(plugin.getGroupInfos(groupIds, refresh), group)
  }
  searchGroups(keyword: string) {
    return list(plugin.searchGroups(keyword), json => GroupSearchResult.fromProtoGroupSearchResult(json))
  }
  getGroupInfoEx(groupId: string, refresh: boolean, success?: Callback, fail?: Callback) {
    plugin.getGroupInfoEx(groupId, refresh, this.#back(success, (text: string) => [group(parse(text))]), this.#unlessZero(fail))
  }
  /**
   * Each cached row is copied into a new GroupMember, so callers may change what they get without
   * harm to later reads.
   */
  getGroupMembers = (groupId: string, refresh = false) => membersOf(groupId, refresh).map(member)
  /**
   * Ids are plain strings, so they can be taken straight from the cached rows without making
   * records.
   */
  getGroupMemberIds = (groupId: string, refresh = false) => membersOf(groupId, refresh).map(({ memberId }): string => memberId)
  getGroupMembersByType = (groupId: string, type: number) => list(plugin.getGroupMembersByType(groupId, type), member)
  /**
   * An empty answer gives a GroupMember with its defaults and not null, so look at its fields to
   * see whether the member was found.
   */
  getGroupMember = (groupId: string, memberId: string) => member(parse(plugin.getGroupMember(groupId, memberId)))
  getGroupMembersEx = (groupId: string, refresh: boolean, success?: Callback, fail?: Callback) =>
    plugin.getGroupMembersEx(groupId, refresh, this.#back(success, (text: string) => [list(text, member)]), this.#unlessZero(fail))
  /** Those that the user keeps in the contacts. */
  getMyGroupList = () =>
    this.getUserSettings(UserSettingScope.FavoriteGroup)
      .filter(({ value }) => value === '1')
      .map(({ key }) => groupOf(key))
  getFavGroups = (): string[] => parse(plugin.getFavGroups())
  isFavGroup = (groupId: string) => plugin.isFavGroup(groupId)
  setFavGroup = (groupId: string, favourite: boolean, success?: Callback, fail?: Callback) => plugin.setFavGroup(groupId, favourite, this.#none(success), this.#back(fail))

  // ——— Chat rooms and channels

  joinChatroom = (id: string, success?: Callback, fail?: Callback) => plugin.joinChatroom(id, this.#none(success), this.#back(fail))
  quitChatroom = (id: string, success?: Callback, fail?: Callback) => plugin.quitChatroom(id, this.#none(success), this.#back(fail))
  getChatroomInfo = (id: string, since: number, success?: Callback, fail?: Callback) =>
    plugin.getChatroomInfo(id, since, this.#back(success, (text: string) => [copy(ChatRoomInfo)(parse(text))]), this.#back(fail))
  getChatroomMemberInfo = (id: string, count: number, success?: Callback, fail?: Callback) =>
    plugin.getChatroomMemberInfo(id, count, this.#back(success, (text: string) => [copy(ChatRoomMemberInfo)(parse(text))]), this.#back(fail))
  createChannel = (name: string, portrait: string, desc: string, extra: string, success?: Callback, fail?: Callback) =>
    plugin.createChannel(name, portrait, 0, desc, extra, this.#back(success, (text: string) => [copy(ChannelInfo)(parse(text))]), this.#back(fail))
  getChannelInfo(id: string, refresh = false): ChannelInfo {
    // Parsed on each call, unlike users and groups; an unknown channel gives a NullChannelInfo
    // with its id.
    const text = plugin.getChannelInfo(id, refresh)
    return text ? copy(ChannelInfo)(parse(text)) : new NullChannelInfo(id)
  }
  modifyChannelInfo = (id: string, field: number, value: string, success?: Callback, fail?: Callback) => plugin.modifyChannelInfo(id, field, value, this.#none(success), this.#back(fail))
  searchChannel(keyword: string, success?: Callback, fail?: Callback) {
    plugin.searchChannel(keyword, this.#back(success, (text: string) => [list(text, copy(ChannelInfo))]), this.#back(fail))
  }
  isListenedChannel = (id: string) => plugin.isListenedChannel(id)
  listenChannel = (id: string, listen: boolean, success?: Callback, fail?: Callback) => plugin.listenChannel(id, listen, this.#none(success), this.#back(fail))
  getMyChannels = (): string[] => parse(plugin.getMyChannels())
  getListenedChannels = (): string[] => parse(plugin.getListenedChannels())
  destoryChannel = (id: string, success?: Callback, fail?: Callback) => plugin.destoryChannel(id, this.#none(success), this.#back(fail))

  // ——— Presence, notices and the device

  watchOnlineState = (type: number, targets: string[], seconds: number, success?: Callback, fail?: Callback) =>
    plugin.watchOnlineState(type, targets, seconds, this.#back(success, (text: string) => [list(text, onlineState)]), this.#back(fail))
  /**
   * Both outcomes are told without values, so the reason of a failure doesn't reach the caller
   * here.
   */
  unwatchOnlineState = (type: number, targets: string[], success?: Callback, fail?: Callback) => plugin.unwatchOnlineState(type, targets, this.#none(success), this.#none(fail))
  isEnableUserOnlineState = () => plugin.isEnableUserOnlineState()
  notify = (title: string, text: string, opens = '/') => plugin.notify(title, text, opens)
  clearAllNotification = () => plugin.clearAllNotification()
  chooseFile = (kind: string, success?: Callback, fail?: Callback) => plugin.chooseFile(kind, this.#back(success), this.#back(fail))
  getAuthCode = (a: unknown, b: unknown, c: unknown, success?: Callback, fail?: Callback) => plugin.getAuthCode(a, b, c, this.#back(success), this.#back(fail))
  configApplication = (a: unknown, b: unknown, c: unknown, d: unknown, e: unknown, success?: Callback, fail?: Callback) =>
    plugin.configApplication(a, b, c, d, e, this.#none(success), this.#back(fail))
  /**
   * One callback serves both outcomes: (0, result) after a success and just (code) after a
   * failure, so its first argument has to be checked. The session is made a text, 5n becoming '5',
   * and advanced must be exactly true: undefined or 1 goes to the plugin as false.
   */
  sendConferenceRequest(session: unknown, room: unknown, name: unknown, data: unknown, advanced: unknown, callback?: Callback) {
    plugin.sendConferenceRequest(String(session), room, name, data, this.#back(callback, (result: unknown) => [0, result]), this.#back(callback, (code: number) => [code]), advanced === true)
  }
}
