/*
 * Turns the app's calls into plugin calls with JSON texts and digit strings, and turns the
 * plugin's answers and events back into records. `init` has to run first: it subscribes to the
 * plugin, and each event then passes through `quiet` to a handler table and on to `eventEmitter`.
 * Most plain operations are mixed in by the base class; what stands here needs the client's state
 * or emits events besides. `connect` sets the user and decides whether the next connection first
 * loads data, and `disconnect` clears the user and starts the quiet time. The send methods all end
 * in `sendMessageEx`, which updates the caller's message in place.
 */
import {
  AddGroupMemberNotification,
  CompositeMessageContent,
  Config,
  ConnectionStatus as Status,
  type Conversation,
  EventType,
  type Long,
  longValue,
  MarkUnreadMessageContent,
  MediaMessageContent,
  Message,
  MessageConfig,
  type MessageContent,
  MessageContents,
  MessageStatus,
  stringValue,
  UserSettingScope,
} from '~/model/im'
import { keepFile, readBase64 } from '~/app/frame/files'
import { createEmitter, type Emitter } from './eventEmitter'
import {
  type Callback,
  conv,
  createOperations,
  group,
  list,
  member,
  messages,
  notice,
  onlineState,
  type Operations,
  pairs,
  parse,
  payload,
  plugin,
  readEntry,
  user,
} from './operations'
import type { Done, PluginEvents } from './pluginInterface'
import { createQuietAfterDisconnect } from './quietAfterDisconnect'

const week = 604_800
/**
 * The most user ids asked for in one call; the waiting time in `#preload` is reckoned in the same
 * unit.
 */
const slice = 2000

/** Of a long chat record the whole list goes along as its media. */
const keepWholeList = (record: CompositeMessageContent) => {
  // A record that already has a file or a remote address keeps it, and one without a whole list to
  // carry goes as it is.
  const list = record.file || record.remotePath ? undefined : record.wholeList()
  if (!list) return
  const name = `qnl-${Date.now()}.data`
  const file = new Blob([list], { type: 'text/plain' })
  record.file = { path: keepFile(file, name, 'owed'), name, size: file.size }
}

/**
 * Ties each handler's parameters to the values its event carries in `PluginEvents`; events without
 * a handler are allowed.
 */
type Handlers = { [Name in keyof PluginEvents]?: (...values: PluginEvents[Name]) => void }

/** The operations are there before the fields of its heirs, which may take their place. */
const Plugged = class {
  quiet = createQuietAfterDisconnect()
  eventEmitter = createEmitter()
  constructor() {
    // These become properties of the instance itself and would hide a method of the same name in
    // `PluginClient`. To replace an operation there, write it as a field with an arrow function,
    // since fields are set after this constructor has run.
    Object.assign(
      this,
      createOperations(this.quiet.soon, entry => this.eventEmitter.emit(EventType.ConversationInfoUpdate, entry)),
    )
  }
} as new () => Operations & { quiet: ReturnType<typeof createQuietAfterDisconnect>; eventEmitter: Emitter }

/** The only code that talks to the messaging plugin: texts go in and out there, records here. */
export class PluginClient extends Plugged {
  /** Last told to the client; it can lag behind the plugin. */
  connectionStatus = 0
  /**
   * The sender of outgoing messages, and what tells the user's own unread marks from those of
   * others. Empty after `disconnect`.
   */
  userId = ''
  /**
   * Opens the `#onceLogined` handlers. Neither a lost connection nor `disconnect` resets it here.
   */
  isLogined = false
  /**
   * Stays true until a batch arrives while the reported status is connected; the connection alone
   * does not end it.
   */
  firstSync = true
  /**
   * Set by `connect` after more than a week away. Nothing here resets it, so each later connected
   * status loads and waits again.
   */
  needPreloadDefaultData = false

  /**
   * Counts the statuses received, so that a delayed report can tell whether it is still the
   * latest.
   */
  #statuses = 0

  /**
   * Wraps an app callback for the plugin, so that answers are held after a disconnect just as
   * events are. A missing callback is allowed.
   */
  #back =
    (callback?: Callback): Done =>
    (...values) =>
      this.quiet.soon(() => callback?.(...values))

  // ——— Life and events

  init() {
    plugin.initProto()
    plugin.listen(({ args: [name, ...values] }) =>
      this.quiet.soon(() => {
        const event = name as keyof PluginEvents
        // Looked up when the event is delivered, not when it arrives, so a held event is judged by
        // the login state of that later moment. Names found in neither table are dropped.
        const handle: Done | undefined = this.#always[event] ?? (this.isLogined ? this.#onceLogined[event] : undefined)
        handle?.(...values)
      }),
    )
    this.registerDefaultMessageContents()
    // The plugin may already be connected at this point; events that need a login then pass
    // without waiting for a status event.
    this.connectionStatus = plugin.getConnectionStatus()
    this.isLogined = this.connectionStatus === Status.ConnectionStatusConnected
  }

  #emit(name: string, ...values: unknown[]) {
    this.eventEmitter.emit(name, ...values)
  }
  /**
   * For events the client raises about its own actions, under the same condition as the
   * `#onceLogined` handlers.
   */
  #emitLogined(name: string, ...values: unknown[]) {
    if (this.isLogined) this.#emit(name, ...values)
  }
  /**
   * Must stay above `#always`, whose initializer calls it at once, and fields are set in the order
   * they are written. A text that gives no message emits nothing.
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
      // The members event goes out without waiting for these users.
      this.#loadUsers(members.map(({ memberId }) => memberId))
      this.#emit(EventType.GroupMembersUpdate, groupId, members)
    },
    // The event brings ids alone, so the records are read from the plugin, without a refresh.
    onChannelInfoUpdate: ids =>
      this.#emit(
        EventType.ChannelInfosUpdate,
        parse<string[]>(ids).map(id => this.getChannelInfo(id, false)),
      ),
    onFriendListUpdate: ids => this.#emit(EventType.FriendListUpdate, parse(ids)),
    // The event may come without a value, which then counts as an empty list.
    onFriendRequestUpdate: (requests = '[]') => this.#emit(EventType.FriendRequestUpdate, parse(requests)),
    onSettingUpdate: () => this.#emit(EventType.SettingUpdate),
  }

  #onStatus(status: number) {
    const connected = status === Status.ConnectionStatusConnected
    // Set before the report, which may be held back for seconds, so that what arrives during the
    // preload already reaches the app.
    if (connected) this.isLogined = true
    const number = ++this.#statuses
    const tell = () => {
      // A newer status makes a held-back one untrue.
      if (number !== this.#statuses) return
      this.connectionStatus = status
      this.#emit(EventType.ConnectionStatusChanged, status)
    }
    // When the timer fires, a disconnect may have begun in the meantime, so the report goes
    // through `quiet` again and checks its number only once it runs.
    if (connected && this.needPreloadDefaultData) setTimeout(() => this.quiet.soon(tell), this.#preload())
    else tell()
    // These two statuses end the session. The disconnect comes after `tell`, so the app has heard
    // the reason first.
    if (
      this.isLogined &&
      [Status.ConnectionStatusSecretKeyMismatch, Status.ConnectionStatusRejected].includes(status as -3)
    )
      this.disconnect(false, false)
  }

  /** Only makes the plugin fetch them. */
  #loadUsers(ids: string[]) {
    // 4001 ids make calls of 2000, 2000 and 1; an empty list makes none.
    for (let at = 0; at < ids.length; at += slice) plugin.getUserInfos(ids.slice(at, at + slice), '')
  }

  /** After a long absence: asks for everybody who will be seen, and answers how long to wait for them. */
  #preload() {
    // A set, since a friend may also have a request and the last word in a chat. Counting one
    // person several times would lengthen the wait.
    const users = new Set<string>([
      ...this.getIncommingFriendRequest().map(({ target }) => target!),
      ...this.getOutgoingFriendRequest().map(({ target }) => target!),
      ...this.getMyFriendList(false),
    ])
    const groups: string[] = []
    const channels: string[] = []
    for (const { conversation, lastMessage } of this.getConversationList([0, 1, 3], [0, 1, 2])) {
      if (conversation.type === 0) users.add(conversation.target)
      else (conversation.type === 1 ? groups : channels).push(conversation.target)
      // The last sender in a group need not be a friend, but the conversation list shows the name.
      if (lastMessage?.from) users.add(lastMessage.from)
    }
    this.#loadUsers([...users])
    plugin.getGroupInfos(groups, false)
    for (const id of groups) plugin.getGroupMembers(id, false)
    for (const id of channels) plugin.getChannelInfo(id, false)
    // In milliseconds: four seconds per 2000 users and two per ten groups, each share rounded with
    // halves going up. 3000 users and 25 groups give 4 * 2 + 2 * 3 = 14 seconds; 999 users and 4
    // groups give 0.
    return 1000 * (4 * Math.round(users.size / slice) + 2 * Math.round(groups.length / 10))
  }

  #onReceive(text: string, more: boolean) {
    // Compares the status last reported, not the plugin's own, so a connection still held back by
    // the preload does not count yet. Batches of the first catching up are dropped here without an
    // event for each message.
    if (this.connectionStatus === Status.ConnectionStatusReceiveing && this.firstSync) return
    if (this.connectionStatus === Status.ConnectionStatusConnected) this.firstSync = false
    for (const message of messages(text)) {
      const content = message.messageContent
      // A mark sent by the user's own account means that the conversation was marked unread
      // elsewhere, and the plugin is told to do the same here. A missing uid becomes "0", which
      // stands for the last received message. The mark is still emitted like any other message.
      if (content instanceof MarkUnreadMessageContent && message.from === this.userId)
        plugin.setLastReceivedMessageUnRead(
          conv(message.conversation),
          stringValue(content.messageUid ?? 0),
          stringValue(content.timestamp ?? 0),
        )
      this.#emit(EventType.ReceiveMessage, message, more)
    }
  }

  connect(userId: string, token: string): number {
    this.userId = String(userId)
    const last = plugin.connect(Config.IM_SERVER_HOST, this.userId, token)
    // Both sides are in seconds. The comparison is strict, so exactly a week does not count, while
    // an answer of 0 does.
    if (Date.now() / 1000 - last > week) this.needPreloadDefaultData = true
    return last
  }
  disconnect(noPush: boolean, clearSession: boolean) {
    this.userId = ''
    plugin.disconnect(noPush, clearSession)
    // From here on, events and callbacks that go through `quiet` are held for a while.
    this.quiet.start()
  }

  isLogin = () => this.isLogined
  getUserId = () => {
    // The plugin can throw here; the id given to `connect` then serves instead.
    try {
      return plugin.getUserId()
    } catch {
      return this.userId
    }
  }
  /**
   * Both sides have to know a type: `MessageConfig` gets its class, the plugin its flag. Mind the
   * order, which is flag and type here but type and flag for the plugin.
   */
  registerMessageContent(name: string, flag: number, type: number, contentClazz?: new () => MessageContent) {
    MessageConfig.registerMessageContent(name, flag, type, contentClazz)
    plugin.registerMessageFlag(type, flag)
  }
  registerDefaultMessageContents = () =>
    MessageContents.forEach(({ type, flag }) => plugin.registerMessageFlag(type, flag))
  setProtoUserAgent(agent: unknown) {
    // The plugin gets strings only; anything else is logged and goes no further.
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

  // ——— What the app hears of besides

  setConversationDraft(conversation: Conversation, draft = '') {
    // An unchanged draft is not written again. Without a draft the stored one is emptied.
    if (this.getConversationInfo(conversation).draft !== draft) this.changeDraft(conversation, draft)
  }
  /**
   * With "0" for the uid the plugin starts from the last received message. `_sync` has no effect.
   */
  markConversationAsUnread = (conversation: Conversation, _sync?: boolean) => this.changeUnread(conversation, '0', '0')
  recallMessage(uid: Long, success?: Callback, fail?: Callback) {
    // The caller hears of it first, then everybody who listens for the event, with the current
    // user as the operator. Neither callback passes on the plugin's values, so `fail` comes
    // without a code.
    const done = () => {
      success?.()
      this.#emitLogined(EventType.RecallMessage, this.getUserId(), longValue(uid))
    }
    plugin.recall(
      stringValue(uid),
      this.#back(done),
      this.#back(() => fail?.()),
    )
  }
  deleteRemoteMessage(uid: Long, success?: Callback, fail?: Callback) {
    const done = () => {
      success?.()
      this.#emitLogined(EventType.MessageDeleted, longValue(uid))
    }
    plugin.deleteRemoteMessage(
      stringValue(uid),
      this.#back(done),
      this.#back(() => fail?.()),
    )
  }
  /**
   * Deletes by local id, and its event carries that id; `deleteRemoteMessage` works with the uid
   * and emits a different event.
   */
  deleteMessageById(id: number) {
    const deleted = plugin.deleteMessage(id)
    this.#emitLogined(EventType.DeleteMessage, id)
    return deleted
  }

  // ——— Sending

  sendConversationMessage(
    conversation: Conversation,
    content: MessageContent,
    to: string[] = [],
    prepared?: Callback,
    progress?: Callback,
    success?: Callback,
    fail?: Callback,
  ) {
    this.sendMessageEx(new Message(conversation, content), to, prepared, progress, success, fail)
  }
  sendMessage(message: Message, prepared?: Callback, progress?: Callback, success?: Callback, fail?: Callback) {
    this.sendMessageEx(message, [], prepared, progress, success, fail)
  }
  sendMessageEx(
    message: Message,
    to: string[] = [],
    prepared?: Callback,
    progress?: Callback,
    success?: Callback,
    fail?: Callback,
  ) {
    const content = message.messageContent!
    // Has to come before `encode`, so that the record already has its file when the payload is
    // built and its path is looked up below.
    if (content instanceof CompositeMessageContent) keepWholeList(content)
    message.content = content.encode()
    // The plugin finds the media through `localMediaPath`. A path that `encode` has already set
    // wins over the file's.
    if (content instanceof MediaMessageContent && content.file && !message.content.localMediaPath)
      message.content.localMediaPath = content.file.path
    message.from = this.userId
    plugin.sendMessage(
      conv(message.conversation),
      JSON.stringify(message.content),
      to,
      0,
      this.#back(([id, time, clock = 0]: [number, Long, number?]) => {
        Object.assign(message, { messageId: id, timestamp: Number(time), clock })
        prepared?.(id, time)
      }),
      this.#back((values: unknown[]) => progress?.(...values)),
      this.#back(([uid, time, clock = 0]: [string, Long, number?]) => {
        Object.assign(message, {
          status: MessageStatus.Sent,
          messageUid: longValue(uid),
          timestamp: Number(time),
          clock,
        })
        // The plugin's stored copy has the address of the uploaded media, which the content sent
        // from here may lack. If it can't be read, the sent content stays.
        if (content instanceof MediaMessageContent)
          message.messageContent = this.getMessageById(message.messageId)?.messageContent ?? content
        success?.(longValue(uid), time)
      }),
      this.#back((code: number) => {
        message.status = MessageStatus.SendFailure
        fail?.(code)
      }),
    )
  }

  /**
   * The sender is the id given to `connect`, so after a disconnect it is empty.
   */
  insertMessage = (
    conversation: Conversation,
    content: MessageContent,
    status: number,
    notify = false,
    to: string[] = [],
    time: Long = 0,
  ) => plugin.insertMessage(conv(conversation), this.userId, payload(content), status, notify, to, Number(time))

  async uploadMedia(
    name: string,
    data: string | { path: string },
    type: number,
    success?: Callback,
    fail?: Callback,
    progress?: Callback,
  ) {
    // A string is taken as the data itself, an object as a file to be read first; the plugin call
    // then starts later, after the read.
    const text = typeof data === 'string' ? data : await readBase64(data.path)
    plugin.uploadMedia(
      name,
      text.includes('base64,') ? text.slice(text.indexOf(',') + 1) : text,
      type,
      this.#back(success),
      this.#back(fail),
      this.#back(progress),
    )
  }

  // ——— Settings that travel as texts

  isHiddenGroupMemberName = (groupId: string) =>
    this.getUserSetting(UserSettingScope.GroupHideNickname, groupId) === '1'
  setHiddenGroupMemberName = (groupId: string, hidden: boolean, success?: Callback, fail?: Callback) =>
    this.setUserSetting(UserSettingScope.GroupHideNickname, groupId, hidden ? '1' : '0', success, fail)
  isDisableSyncDraft = () => this.getUserSetting(UserSettingScope.DisableSyncDraft, '') === '1'
  setDisableSyncDraft = (disabled: boolean, success?: Callback, fail?: Callback) =>
    this.setUserSetting(UserSettingScope.DisableSyncDraft, '', disabled ? '1' : '0', success, fail)

  // ——— Groups that name the user

  createGroup(
    groupId: string | null,
    type: number,
    name: string,
    portrait: string | null,
    extra: string | null,
    memberIds: string[] = [],
    memberExtra: string | null = '',
    lines = [0],
    content?: MessageContent,
    success?: Callback,
    fail?: Callback,
  ) {
    const me = this.getUserId()
    // The creator has to be among the members. The id is added to the caller's own array, not to a
    // copy.
    if (!memberIds.includes(me)) memberIds.push(me)
    plugin.createGroup(
      groupId ?? '',
      type,
      name,
      portrait ?? '',
      extra ?? '',
      memberIds,
      memberExtra ?? '',
      lines,
      notice(content),
      this.#back(success),
      this.#back(fail),
    )
  }
  addGroupMembers(
    groupId: string,
    memberIds: string[],
    extra: string | null,
    lines: number[],
    content?: MessageContent,
    success?: Callback,
    fail?: Callback,
  ) {
    plugin.addMembers(
      groupId,
      memberIds,
      extra ?? '',
      lines,
      payload(content ?? new AddGroupMemberNotification(this.getUserId(), memberIds)),
      this.#back(() => success?.()),
      this.#back(fail),
    )
  }
}
