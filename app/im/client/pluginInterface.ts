// What a callback gets stands with its operation.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Done = (...values: any[]) => void
/** Operations that answer later end with these; `fail` gets a code that isn't 0. */
type End = [success?: Done, fail?: Done]
/** What a changed group's members are to read; the text `""` when the plugin is to write it. */
type Notice = [lines: number[], notice: string, ...End]

/** A JSON text; unknown users, groups and channels are an empty one. */
type Json = string
/** The JSON text of a conversation's key. */
type Conv = string
/** A message's uid, or milliseconds, in decimal digits. */
type Digits = string

/** A history page is read away from the message `from`, 0 for the newest. */
type Page = [from: number, older: boolean, count: number]
type Slice = [newest: boolean, count: number, from: number]

/** The events with their values; records and lists of them are JSON texts. */
export interface PluginEvents {
  onConnectionStatusChange: [status: number]
  onConnectToServer: [host: string, ip?: string, port?: number]
  onReceiveMessage: [messages: Json, more: boolean]
  onSendPrepare: [message: Json, time?: number]
  onMediaUpload: [message: Json, address?: string]
  onSendSuccess: [message: Json]
  onSendFail: [message: Json, code?: number]
  onMessageUpdate: [message: Json]
  onRecallMessage: [operatorId: string, uid: Digits]
  onDeleteMessage: [uid: Digits]
  onMessageRead: [reads: Json]
  /** Pairs of user id and time. */
  onMessageDelivered: [pairs: Json]
  onUserInfoUpdate: [users: Json]
  onGroupInfoUpdate: [groups: Json]
  onGroupMembersUpdate: [groupId: string, members: Json]
  onChannelInfoUpdate: [ids: Json]
  onFriendListUpdate: [ids: Json]
  onFriendRequestUpdate: [requests?: Json]
  onSettingUpdate: []
  onUserOnlineEvent: [states: Json]
  onConferenceEvent: [value: unknown]
}

/** The messaging engine as the client needs it: reads answer at once, and every list of messages is oldest first. */
export interface MessagingPlugin {
  /** An event's `args` are its name and its values. */
  listen(handler: (event: { args: unknown[] }) => void): void

  initProto(): void
  /** Answers when this user was last connected, in seconds. */
  connect(host: string, userId: string, token: string): number
  disconnect(noPush: boolean, clearSession: boolean): void
  getConnectionStatus(): number
  getUserId(): string
  getClientId(): string
  /** The server's clock minus this one, in milliseconds. */
  getServerDeltaTime(): number
  registerMessageFlag(type: number, flag: number): void
  setDeviceToken(type: number, token: string): void
  useSM4(): void
  setProxyInfo(...five: unknown[]): void
  setBackupAddressStrategy(strategy: unknown): void
  setBackupAddress(host: unknown, port: unknown): void
  setUserAgent(agent: string): void
  addHttpHeader(name: string, value: string): void

  getConversationInfos(types: number[], lines: number[]): Json
  /** The same list, each with what orders it and counts in it alone. */
  getConversationRanks(types: number[], lines: number[]): Json
  /** An entry for an unknown conversation too. */
  getConversationInfo(conv: Conv): Json
  searchConversation(word: string, types: number[], lines: number[]): Json
  removeConversation(conv: Conv, alsoMessages: boolean): void
  setConversationTop(conv: Conv, top: number, ...end: End): void
  setConversationSlient(conv: Conv, silent: boolean, ...end: End): void
  setConversationDraft(conv: Conv, draft: string): void
  setConversationTimestamp(conv: Conv, time: Digits): void
  getUnreadCount(types: number[], lines: number[]): Json
  getConversationUnreadCount(conv: Conv): Json
  getConversationFirstUnreadMessageId(conv: Conv): number
  clearUnreadStatus(conv: Conv): void
  clearAllUnreadStatus(): void
  /** From this message on, or with "0" from the last received one; false when there is none. */
  setLastReceivedMessageUnRead(conv: Conv, uid: Digits, time: Digits): boolean
  /** Pairs of user id and time. */
  getConversationRead(conv: Conv): Json

  getMessage(id: number): Json
  getMessageByUid(uid: Digits): Json
  getMessages(conv: Conv, contents: number[], ...page: [...Page, user: string]): Json
  getMessagesEx(types: number[], lines: number[], contents: number[], ...page: [...Page, user: string]): Json
  getUserMessages(user: string, conv: Conv, contents: number[], ...page: Page): Json
  getUserMessagesEx(user: string, types: number[], lines: number[], contents: number[], ...page: Page): Json
  getMessagesV2(conv: Conv, ...page: [...Page, user: string, ...End]): void
  getMessagesExV2(types: number[], lines: number[], contents: number[], ...page: [...Page, user: string, ...End]): void
  getMessagesEx2V2(types: number[], lines: number[], status: number[], ...page: [...Page, user: string, ...End]): void
  getMessagesByTimestampV2(
    conv: Conv,
    contents: number[],
    time: number,
    older: boolean,
    count: number,
    user: string,
    ...end: End
  ): void
  getUserMessagesV2(user: string, conv: Conv, ...page: [...Page, filter: string, ...End]): void
  getUserMessagesExV2(
    user: string,
    types: number[],
    lines: number[],
    contents: number[],
    ...page: [...Page, filter: string, ...End]
  ): void
  searchMessage(conv: Conv, word: string, user: string): Json
  searchMessageEx(conv: Conv, word: string, ...slice: [...Slice, user: string]): Json
  searchMessageByTypes(conv: Conv, word: string, contents: number[], ...slice: [...Slice, user: string]): Json
  searchMessageByTypesAndTimes(
    conv: Conv,
    word: string,
    contents: number[],
    start: Digits,
    end: Digits,
    ...slice: [...Slice, user: string]
  ): Json
  searchMessageEx2(
    types: number[],
    lines: number[],
    contents: number[],
    word: string,
    from: number,
    newest: boolean,
    count: number,
  ): Json
  insertMessage(
    conv: Conv,
    from: string,
    payload: Json,
    status: number,
    notify: boolean,
    to: string[],
    time: number,
  ): void
  updateMessage(id: number, payload: Json): void
  updateMessageStatus(id: number, status: number): void
  setMediaMessagePlayed(id: number): void
  setMessageLocalExtra(id: number, extra: string): void
  deleteMessage(id: number): boolean
  clearMessages(conv: Conv): void
  clearMessagesByTime(conv: Conv, time: number): void

  /** The media under the payload's `localMediaPath` goes along. Callbacks get lists: [id, time], [done, all], [uid, time]; `fail` a code. */
  sendMessage(conv: Conv, payload: Json, to: string[], zero: 0, prepared?: Done, progress?: Done, ...end: End): void
  /** A failed message goes to the end, and out again as the same one. */
  resendMessage(id: number): void
  recall(uid: Digits, ...end: End): void
  getRemoteMessages(conv: Conv, before: Digits, count: number, success?: Done, fail?: Done, contents?: number[]): void
  getRemoteMessage(uid: Digits, ...end: End): void
  /** In one conversation, or with an empty text in all; answers how many messages are new to the searches of this device. */
  searchOffice(conv: Conv | '', word: string, ...end: End): void
  searchOfficeBefore(conv: Conv | '', word: string, before: string, ...end: End): void
  /** Loads what lies between this message and the newer ones that are here. */
  reachMessage(id: number, ...end: End): void
  deleteRemoteMessage(uid: Digits, ...end: End): void
  updateRemoteMessageContent(uid: Digits, payload: Json, a: boolean, b: boolean, ...end: End): void
  clearRemoteConversationMessages(conv: Conv, ...end: End): void

  isSupportBigFilesUpload(): boolean
  /** `success` gets {path, name, size}. */
  chooseFile(kind: string, ...end: End): void
  uploadMedia(name: string, base64: string, kind: number, success?: Done, fail?: Done, progress?: Done): void
  /** `success` gets a list of two. */
  getAuthorizedMediaUrl(uid: unknown, kind: unknown, url: string, ...end: End): void
  /** `success` gets a list of four. */
  getUploadMediaUrl(a: unknown, b: unknown, c: unknown, ...end: End): void
  getConversationFiles(conv: Conv, from: string, before: Digits, count: number, ...end: End): void
  getMyFiles(before: Digits, count: number, ...end: End): void
  searchFiles(word: string, conv: Conv, from: string, before: Digits, count: number, ...end: End): void
  searchMyFiles(word: string, before: Digits, count: number, ...end: End): void
  deleteFileRecord(uid: Digits, ...end: End): void

  /** With a group's id the user has a `groupAlias`. */
  getUserInfo(id: string, refresh: boolean, groupId: string): Json
  getUserInfos(ids: string[], groupId: string): Json
  getUserInfoEx(id: string, refresh: boolean, ...end: End): void
  /** `success` gets the word and the users. */
  searchUser(word: string, type: number, page: number, ...end: End): void
  modifyMyInfo(field: number, value: string, ...end: End): void
  searchFriends(word: string): Json
  getMyFriendList(refresh: boolean): Json
  getFriendList(refresh: boolean): Json
  isMyFriend(id: string): boolean
  getFriendAlias(id: string): string
  setFriendAlias(id: string, alias: string, ...end: End): void
  deleteFriend(id: string, ...end: End): void
  getIncommingFriendRequest(): Json
  getOutgoingFriendRequest(): Json
  getFriendRequest(id: string, incoming: boolean): Json
  loadFriendRequestFromRemote(): void
  getUnreadFriendRequestStatus(): number
  clearUnreadFriendRequestStatus(): void
  sendFriendRequest(id: string, reason: string, extra: string, ...end: End): void
  handleFriendRequest(id: string, accept: boolean, success?: Done, fail?: Done, extra?: string): void
  getFavUsers(): Json
  isFavUser(id: string): boolean
  setFavUser(id: string, favourite: boolean, ...end: End): void
  getBlackList(): Json
  isBlackListed(id: string): boolean
  setBlackList(id: string, listed: boolean, ...end: End): void

  getUserSetting(scope: number, key: string): string
  /** Pairs of key and value. */
  getUserSettings(scope: number): Json
  setUserSetting(scope: number, key: string, value: string, ...end: End): void
  isReceiptEnabled(): boolean
  isUserReceiptEnabled(): boolean
  setUserReceiptEnable(enabled: boolean, ...end: End): void
  isGlobalSlient(): boolean
  setGlobalSlient(silent: boolean, ...end: End): void
  isHiddenNotificationDetail(): boolean
  setHiddenNotificationDetail(hidden: boolean, ...end: End): void
  isGlobalDisableSyncDraft(): boolean

  getGroupInfo(id: string, refresh: boolean): Json
  getGroupInfos(ids: string[], refresh: boolean): Json
  getGroupInfoEx(id: string, refresh: boolean, ...end: End): void
  getGroupMembers(id: string, refresh: boolean): Json
  getGroupMembersByType(id: string, type: number): Json
  getGroupMember(id: string, memberId: string): Json
  getGroupMembersEx(id: string, refresh: boolean, ...end: End): void
  searchGroups(word: string): Json
  getFavGroups(): Json
  isFavGroup(id: string): boolean
  setFavGroup(id: string, favourite: boolean, ...end: End): void
  /** `success` gets the new group's id. */
  createGroup(
    id: string,
    type: number,
    name: string,
    portrait: string,
    extra: string,
    memberIds: string[],
    memberExtra: string,
    ...notice: Notice
  ): void
  addMembers(id: string, memberIds: string[], extra: string, ...notice: Notice): void
  kickoffMembers(id: string, memberIds: string[], ...notice: Notice): void
  quitGroup(id: string, ...notice: Notice): void
  dismissGroup(id: string, ...notice: Notice): void
  modifyGroupInfo(id: string, field: number, value: string, ...notice: Notice): void
  modifyGroupAlias(id: string, alias: string, ...notice: Notice): void
  modifyGroupMemberAlias(id: string, memberId: string, alias: string, ...notice: Notice): void
  modifyGroupMemberExtra(id: string, memberId: string, extra: string, ...notice: Notice): void
  transferGroup(id: string, owner: string, ...notice: Notice): void
  setGroupManager(id: string, set: boolean, memberIds: string[], ...notice: Notice): void
  muteGroupMember(id: string, set: boolean, memberIds: string[], ...notice: Notice): void
  allowGroupMember(id: string, set: boolean, memberIds: string[], ...notice: Notice): void

  joinChatroom(id: string, ...end: End): void
  quitChatroom(id: string, ...end: End): void
  getChatroomInfo(id: string, since: number, ...end: End): void
  getChatroomMemberInfo(id: string, count: number, ...end: End): void
  getChannelInfo(id: string, refresh: boolean): Json
  createChannel(name: string, portrait: string, zero: 0, desc: string, extra: string, ...end: End): void
  modifyChannelInfo(id: string, field: number, value: string, ...end: End): void
  searchChannel(word: string, ...end: End): void
  isListenedChannel(id: string): boolean
  listenChannel(id: string, listen: boolean, ...end: End): void
  getMyChannels(): Json
  getListenedChannels(): Json
  destoryChannel(id: string, ...end: End): void

  watchOnlineState(type: number, targets: string[], seconds: number, ...end: End): void
  unwatchOnlineState(type: number, targets: string[], ...end: End): void
  isEnableUserOnlineState(): boolean
  /** A tap on it leads to the page `opens`. */
  notify(title: string, text: string, opens: string): void
  clearAllNotification(): void
  getAuthCode(a: unknown, b: unknown, c: unknown, ...end: End): void
  configApplication(a: unknown, b: unknown, c: unknown, d: unknown, e: unknown, ...end: End): void
  sendConferenceRequest(
    session: string,
    room: unknown,
    name: unknown,
    data: unknown,
    success?: Done,
    fail?: Done,
    advanced?: boolean,
  ): void
}
