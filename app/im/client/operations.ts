/*
 * Turns the plugin's methods, which mostly speak JSON text, into typed operations for the app.
 * Arguments are given the plugin's shape or a default, and answers are converted into new model
 * records. Many operations are rows built by `now`, `later`, `changes` or `changesLater`; where
 * the order of arguments differs from the plugin's, they are written out. The state shared here is
 * the current plugin, which usePlugin must set before the first call, and the last parsed text by
 * key. Callbacks made here run through `soon`, and changes of a conversation are announced through
 * `tell`.
 */
import {
  ChannelInfo,
  ChatRoomInfo,
  ChatRoomMemberInfo,
  type Conversation,
  ConversationInfo,
  Conversation as Key,
  ConversationSearchResult,
  FileRecord,
  FriendRequest,
  GroupInfo,
  GroupMember,
  GroupSearchResult,
  type Long,
  longValue,
  Message,
  type MessageContent,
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
import type { ConversationKey } from '~/model/im/wire'
import type { Done, MessagingPlugin } from './pluginInterface'

type Json = Record<string, never>
export type Callback = Done | null

/**
 * Undefined until usePlugin has run. The operations look it up at each call, so they may be
 * created earlier and follow a later switch.
 */
export let plugin: MessagingPlugin
export const usePlugin = (given: MessagingPlugin) => {
  plugin = given
}

// ——— What the plugin answers

/** An empty text stands for nothing. */
export const parse = <T = Json>(text: string) => JSON.parse(text || 'null') as T
/**
 * Holds the last text for each key with its JSON. A key starts with the kind of record, so a user
 * and a group with the same id don't meet. Entries are replaced but not removed.
 */
const parsed = new Map<string, { text: string; json: unknown }>()
/** Screens read the same records thousands of times: only a text that has changed is parsed again. */
const parseOnce = <T>(key: string, text: string): T => {
  // Texts are compared whole, so nobody has to clear an entry when a record changes. The same text
  // gives the same object again: callers must copy it before they hand it out.
  let last = parsed.get(key)
  if (last?.text !== text) parsed.set(key, (last = { text, json: parse(text) }))
  return last!.json as T
}
/**
 * Makes a new record each time: the class's defaults first, then what the JSON holds. Fields
 * missing there keep their defaults, and null changes nothing. The copy is one level deep, so
 * nested values are still shared with the kept JSON.
 */
const copy =
  <T extends object>(Record: new () => T) =>
  (json: Json): T =>
    Object.assign(new Record(), json)
/**
 * An empty text, or JSON that isn't an array, gives an empty list, so callers can go through it
 * without a check.
 */
export const list = <T>(text: string, convert: (json: Json) => T): T[] => {
  const found = parse<Json[]>(text)
  return Array.isArray(found) ? found.map(convert) : []
}
/**
 * Unlike `list`, this hands null on for an empty text, so `convert` has to bear it; `copy` does.
 */
const one =
  <T>(convert: (json: Json) => T) =>
  (text: string) =>
    convert(parse(text))
const all =
  <T>(convert: (json: Json) => T) =>
  (text: string) =>
    list(text, convert)

/**
 * A record for which fromProtoMessage gives undefined is left out, so the list can be shorter than
 * the plugin's.
 */
export const messages = (text: string) =>
  list(text, json => Message.fromProtoMessage(json)).filter(message => message !== undefined)
const message = (text: string) => Message.fromProtoMessage(parse(text))
const entry = (json: Json) => ConversationInfo.protoConversationToConversationInfo(json)
/**
 * Gives null for an empty text, not an empty list; getMyFriendList puts '[]' in its place
 * beforehand.
 */
const names = (text: string) => parse<string[]>(text)
export const pairs = (text: string) =>
  new Map((parse<{ key: string; value: never }[]>(text) ?? []).map(({ key, value }) => [key, value]))
export const user = copy(UserInfo)
export const group = copy(GroupInfo)
export const member = copy(GroupMember)

/**
 * Reads two shapes: the conversation nested under `conversation`, or its fields on the record
 * itself. The type may stand under either name.
 */
const conversationOf = (json: Json) => {
  const key = (json.conversation ?? json) as Json
  return new Key(key.conversationType ?? key.type, key.target, key.line)
}
export const readEntry = (json: Json): ReadEntry =>
  Object.assign(new ReadEntry(), { userId: json.userId, conversation: conversationOf(json), readTime: json.readDt })
const fileRecord = (json: Json): FileRecord =>
  Object.assign(copy(FileRecord)(json), { conversation: conversationOf(json), messageUid: longValue(json.messageUid) })
/**
 * The states come under `states` or `clientStates`; with neither the user gets an empty list.
 * Number() makes lastSeen a number even where it comes as text.
 */
export const onlineState = (json: Json) =>
  new UserOnlineState(
    json.userId,
    { state: json.customState, text: json.customText },
    ((json.states ?? json.clientStates ?? []) as Json[]).map(({ state, platform, lastSeen }) => ({
      state,
      platform,
      lastSeen: Number(lastSeen),
    })),
  )

/** What orders the list and counts in it. */
export interface ConversationRank extends ConversationKey {
  timestamp: number
  /** When the last message was written, if it stands at another time. */
  clock?: number
  top: number
  isSilent: boolean
  unread: number
  /** How many of them name the user. */
  mentions: number
}

/**
 * Without a text there is still a group to show: a NullGroupInfo with the id asked for. The plugin
 * is asked on each call; only the parsing is spared.
 */
const groupOf = (groupId: string, refresh = false): GroupInfo => {
  const text = plugin.getGroupInfo(groupId, refresh)
  return text ? group(parseOnce(`group ${groupId}`, text)) : new NullGroupInfo(groupId)
}
/**
 * Gives the kept objects themselves, so its readers must copy them or only take values out. Null
 * from an empty text becomes an empty list.
 */
const membersOf = (groupId: string, refresh: boolean) =>
  parseOnce<Json[] | null>(`members ${groupId}`, plugin.getGroupMembers(groupId, refresh)) ?? []

// ——— What callers give, in the plugin's form; a default stands where they leave something out

export const conv = (conversation: Conversation) => {
  // Picks these four fields, so anything else on the object stays behind. The type goes under both
  // names, as conversationType falls back to it.
  const { type, conversationType, target, line } = conversation
  return JSON.stringify({ type, conversationType: conversationType ?? type, target, line })
}
export const payload = (content: MessageContent) => JSON.stringify(content.encode())
/** The office writes a group's notices itself and takes only the extra of a given one. */
export const notice = (content?: MessageContent | null) => (content ? payload(content) : '""')

/**
 * From here on stand the forms that rows are made of. Their parameters and defaults become the
 * signature of the operation, which is why many simply return what they get. A default applies to
 * undefined alone, so null would go on to the plugin; `extra` catches it with ??.
 */
const id = (id: string) => id
const ids = (ids: string[] = []) => ids
const word = (keyword: string) => keyword
const value = (value: string) => value
const any = (value: unknown) => value
const number = (number: number) => number
const on = (on: boolean) => on
const refresh = (refresh = false) => refresh
const extra = (extra?: string | null) => extra ?? ''
const types = (types: number[]) => types
const lines = (lines: number[]) => lines
const some = (those: number[] = []) => those
const lineZero = (lines = [0]) => lines
/**
 * Goes as text because a number is exact only up to 2 to the 53rd: 9007199254740993 would turn
 * into 9007199254740992.
 */
const uid = (uid: Long) => stringValue(uid)
const time = (time: Long) => Number(time)
const by = (userId = '') => userId
/**
 * Where to start, in which direction, and how many. As a const tuple each place keeps its own
 * type, so rows can spread all three or pick single ones, as getMessagesByTimestampV2 does.
 */
const page = [(fromId: number) => fromId, (before = true) => before, (count = 20) => count] as const
const inGroup = [lineZero, notice] as const

type Form<Sent> = (...given: never[]) => Sent
/**
 * The places are optional, so a row may stop before the plugin's callbacks, which `later` adds
 * itself.
 */
type FormsOf<Sent extends unknown[]> = { [At in keyof Sent]?: Form<Sent[At]> }
/** A row doesn't compile unless it gives the plugin what it takes. */
type Forms<Name extends keyof MessagingPlugin> = FormsOf<Parameters<MessagingPlugin[Name]>>
/**
 * Joins the parameters of the forms into one list, in which a form with a default makes an
 * optional argument: [conv, word, by] takes a conversation, a keyword and perhaps a user id.
 */
type Given<Takes> = Takes extends readonly [infer First extends Form<unknown>, ...infer Rest]
  ? [...Parameters<First>, ...Given<Rest>]
  : []
/**
 * Drops the conversation, which `changes` and `changesLater` take as a parameter of its own.
 */
type Rest<Given> = Given extends [unknown, ...infer Others] ? Others : []

/** Every operation that is one call of the plugin: `now` answers at once, `later` through its callbacks. */
export const createOperations = (soon: (run: () => void) => void, tell: (changed: ConversationInfo) => void) => {
  // Goes by the forms, not by what was given: a missing argument reaches its form as undefined and
  // gets the default, and a surplus one, such as a caller's callback, isn't sent. The wrapped
  // callbacks in `ends` follow last. The method is called on `plugin`, so it keeps its receiver.
  const call = (name: keyof MessagingPlugin, takes: readonly unknown[], given: unknown[], ...ends: Done[]) =>
    (plugin[name] as (...sent: unknown[]) => unknown)(
      ...(takes as Form<unknown>[]).map((form, at) => form(given[at] as never)),
      ...ends,
    )

  const now =
    <Name extends keyof MessagingPlugin, const Takes extends Forms<Name>, Read = ReturnType<MessagingPlugin[Name]>>(
      name: Name,
      takes: Takes,
      read: (answer: ReturnType<MessagingPlugin[Name]>) => Read = answer => answer as Read,
    ) =>
    (...given: Given<Takes>): Read =>
      read(call(name, takes as readonly unknown[], given) as ReturnType<MessagingPlugin[Name]>)

  /** How a callback hears its end: `told` with what the plugin says, `bare` with nothing. */
  const told =
    (callback?: Callback): Done =>
    (...values) =>
      soon(() => callback?.(...values))
  const bare =
    (callback?: Callback): Done =>
    () =>
      soon(() => callback?.())
  // Code 0 doesn't count as a failure and isn't passed on.
  const unlessZero =
    (callback?: Callback): Done =>
    code =>
      soon(() => code && callback?.(code))
  // The text is converted inside `soon`, and not at all when there is no callback, as the optional
  // call skips its argument too.
  const as =
    <T>(convert: (text: string) => T) =>
    (callback?: Callback): Done =>
    text =>
      soon(() => callback?.(convert(text)))
  // The plugin gives its values in one array; the caller gets them as separate arguments.
  const spread =
    (callback?: Callback): Done =>
    (values: unknown[]) =>
      soon(() => callback?.(...values))

  const later =
    <Name extends keyof MessagingPlugin, const Takes extends Forms<Name>>(
      name: Name,
      takes: Takes,
      succeeds = bare,
      fails = told,
    ) =>
    (...given: [...Given<Takes>, success?: Callback, fail?: Callback]): void => {
      // The callbacks stand right behind the places of the forms. getMessagesV2 has five forms, so
      // success is given[5] and fail is given[6]; whoever skips an optional argument must still
      // pass undefined in its place.
      const [success, fail] = given.slice((takes as readonly unknown[]).length) as Callback[]
      call(name, takes as readonly unknown[], given, succeeds(success), fails(fail))
    }

  const getConversationInfo = now('getConversationInfo', [conv], one(entry))
  /** The app hears of the changed conversation before its caller goes on; false: nothing has changed. */
  const changes =
    <Name extends keyof MessagingPlugin, const Takes extends Forms<Name>>(name: Name, takes: Takes) =>
    (conversation: Conversation, ...given: Rest<Given<Takes>>) => {
      // Only a plain false means no change, so a method that returns nothing counts as one. The
      // conversation is read after this call and thus shows the new state.
      const changed = call(name, takes as readonly unknown[], [conversation, ...given]) !== false
      if (changed) tell(getConversationInfo(conversation))
      return changed
    }
  const changesLater =
    <Name extends keyof MessagingPlugin, const Takes extends Forms<Name>>(name: Name, takes: Takes) =>
    (conversation: Conversation, ...given: [...Rest<Given<Takes>>, success?: Callback, fail?: Callback]): void => {
      // One less than the forms, as the conversation is not in `given`: setConversationTop has two
      // forms, so slice(1) skips the number and finds the callbacks.
      const [success, fail] = given.slice((takes as readonly unknown[]).length - 1) as Callback[]
      // Runs as a whole inside one `soon`, which keeps the announcement ahead of the caller's
      // success. The conversation is read only now that the plugin has confirmed; a failure
      // announces nothing.
      const done = () => {
        tell(getConversationInfo(conversation))
        success?.()
      }
      call(name, takes as readonly unknown[], [conversation, ...given], told(done), told(fail))
    }

  // For methods that suit the app as they are: the arguments go on untouched and don't pass
  // through `soon`. The wrapper looks the plugin up when called, as it may not be set yet when
  // this object is made.
  const same = <Name extends keyof MessagingPlugin>(...all: Name[]) =>
    Object.fromEntries(
      all.map(name => [name, (...given: unknown[]) => (plugin[name] as (...sent: unknown[]) => unknown)(...given)]),
    ) as Pick<MessagingPlugin, Name>

  // A key is the app's name, the text in its row the plugin's; they can differ, as changeUnread
  // and setLastReceivedMessageUnRead do. Nothing in this object uses `this`, so its functions can
  // be copied and called one by one, as QlnManager does with #plain; a new operation has to keep
  // to that.
  return {
    ...same(
      'getConnectionStatus',
      'getClientId',
      'getServerDeltaTime',
      'setDeviceToken',
      'useSM4',
      'setProxyInfo',
      'setBackupAddressStrategy',
      'setBackupAddress',
    ),

    // ——— Conversations and messages

    ...same(
      'clearAllUnreadStatus',
      'updateMessageStatus',
      'setMediaMessagePlayed',
      'setMessageLocalExtra',
      'resendMessage',
      'isSupportBigFilesUpload',
    ),
    getConversationList: now('getConversationInfos', [types, lines], all(entry)),
    getConversationRanks: now('getConversationRanks', [types, lines], parse<ConversationRank[]>),
    getConversationInfo,
    searchConversation: now(
      'searchConversation',
      [word, some, some],
      all(json => ConversationSearchResult.fromProtoConversationSearchResult(json)),
    ),
    setConversationTop: changesLater('setConversationTop', [conv, number]),
    setConversationSlient: changesLater('setConversationSlient', [conv, on]),
    setConversationTimestamp: changes('setConversationTimestamp', [conv, uid]),
    changeDraft: changes('setConversationDraft', [conv, value]),
    changeUnread: changes('setLastReceivedMessageUnRead', [conv, value, value]),
    clearConversationUnreadStatus: changes('clearUnreadStatus', [conv]),
    clearMessages: changes('clearMessages', [conv]),
    clearMessagesByTime: changes('clearMessagesByTime', [conv, time]),
    removeConversation: now('removeConversation', [conv, (alsoMessages = false) => alsoMessages]),
    getUnreadCount: now('getUnreadCount', [some, lineZero], one(copy(UnreadCount))),
    getConversationUnreadCount: now('getConversationUnreadCount', [conv], one(copy(UnreadCount))),
    /** By user: up to when they have read. */
    getConversationRead: now('getConversationRead', [conv], (text): Map<string, number> => pairs(text)),
    getConversationFirstUnreadMessageId: now('getConversationFirstUnreadMessageId', [conv]),

    // The content types come last for callers but second for the plugin: getMessages(u2, 9) sends
    // the conversation, [], 9, true, 20 and an empty user.
    getMessages: (conversation: Conversation, from = 0, before = true, count = 20, user = '', types: number[] = []) =>
      messages(plugin.getMessages(conv(conversation), types, from, before, count, user)),
    getMessagesEx: now('getMessagesEx', [types, lines, some, ...page, by], messages),
    getUserMessages: (
      userId: string,
      conversation: Conversation,
      from: number,
      before = true,
      count = 20,
      types: number[] = [],
    ) => messages(plugin.getUserMessages(userId, conv(conversation), types, from, before, count)),
    getUserMessagesEx: (
      userId: string,
      types: number[],
      lines: number[],
      from: number,
      before = true,
      count = 20,
      contentTypes: number[] = [],
    ) => messages(plugin.getUserMessagesEx(userId, types, lines, contentTypes, from, before, count)),
    getMessageById: now('getMessage', [number], message),
    getMessageByUid: now('getMessageByUid', [uid], message),
    getMessagesV2: later('getMessagesV2', [conv, ...page, by], as(messages)),
    getMessagesExV2: later('getMessagesExV2', [types, lines, some, ...page, by], as(messages)),
    getMessagesEx2V2: later('getMessagesEx2V2', [types, lines, some, ...page, by], as(messages)),
    getMessagesByTimestampV2: later('getMessagesByTimestampV2', [conv, some, time, page[1], page[2], by], as(messages)),
    // The plugin takes one more text before the callbacks, which callers have no parameter for; it
    // goes empty.
    getUserMessagesV2: (
      userId: string,
      conversation: Conversation,
      from: number,
      before: boolean,
      count: number,
      success?: Callback,
      fail?: Callback,
    ) =>
      plugin.getUserMessagesV2(userId, conv(conversation), from, before, count, '', as(messages)(success), told(fail)),
    getUserMessagesExV2: (
      userId: string,
      types: number[],
      lines: number[],
      contentTypes: number[],
      from: number,
      before: boolean,
      count: number,
      success?: Callback,
      fail?: Callback,
    ) =>
      plugin.getUserMessagesExV2(
        userId,
        types,
        lines,
        contentTypes,
        from,
        before,
        count,
        '',
        as(messages)(success),
        told(fail),
      ),
    // The plugin has the types behind both callbacks, so no row fits, as `later` puts callbacks
    // last. `before` goes as text, 8n as '8', and undefined types go as [].
    loadRemoteMessages: (
      conversation: Conversation,
      types: number[] | undefined,
      before: Long,
      count: number,
      success?: Callback,
      fail?: Callback,
    ) =>
      plugin.getRemoteMessages(
        conv(conversation),
        stringValue(before),
        count,
        as(messages)(success),
        told(fail),
        types ?? [],
      ),
    loadRemoteMessage: later('getRemoteMessage', [uid], as(messages)),

    searchMessage: now('searchMessage', [conv, word, by], messages),
    searchMessageEx: now('searchMessageEx', [conv, word, on, number, number, id], messages),
    searchMessageByTypes: now('searchMessageByTypes', [conv, word, some, on, number, number, by], messages),
    searchMessageByTypesAndTimes: now(
      'searchMessageByTypesAndTimes',
      [conv, word, some, uid, uid, on, number, number, id],
      messages,
    ),
    searchMessageEx2: now('searchMessageEx2', [types, lines, some, word, number, on, number], messages),

    searchOffice: later(
      'searchOffice',
      [(conversation: Conversation | null) => (conversation ? conv(conversation) : ''), word],
      told,
    ),
    searchOfficeBefore: later(
      'searchOfficeBefore',
      [(conversation: Conversation | null) => (conversation ? conv(conversation) : ''), word, word],
      told,
    ),
    reachMessage: later('reachMessage', [number]),

    updateRemoteMessageContent: later('updateRemoteMessageContent', [uid, payload, on, on]),
    updateMessageContent: now('updateMessage', [number, payload]),
    clearRemoteConversationMessages: later('clearRemoteConversationMessages', [conv]),

    // ——— Files

    getAuthorizedMediaUrl: later('getAuthorizedMediaUrl', [any, any, value], spread),
    getUploadMediaUrl: later('getUploadMediaUrl', [any, any, any], spread),
    getConversationFileRecords: later('getConversationFiles', [conv, id, uid, number], as(all(fileRecord))),
    getMyFileRecords: later('getMyFiles', [uid, number], as(all(fileRecord))),
    deleteFileRecord: later('deleteFileRecord', [uid]),
    searchFiles: later(
      'searchFiles',
      [word, (conversation: Conversation | null) => (conversation ? conv(conversation) : ''), id, uid, number],
      as(all(fileRecord)),
    ),
    searchMyFiles: later('searchMyFiles', [word, uid, number], as(all(fileRecord))),
    chooseFile: later('chooseFile', [value], told),

    // ——— People

    ...same(
      'loadFriendRequestFromRemote',
      'clearUnreadFriendRequestStatus',
      'isMyFriend',
      'getFriendAlias',
      'isFavUser',
      'isBlackListed',
    ),
    // An empty id is answered without the plugin. The key names the group too, because the text
    // for one user can differ from group to group; under a shared key the two would keep pushing
    // each other out.
    getUserInfo(userId: string, refresh = false, groupId = ''): UserInfo {
      const text = userId ? plugin.getUserInfo(userId, refresh, groupId) : ''
      return text ? user(parseOnce(`user ${userId} ${groupId}`, text)) : new NullUserInfo(userId || '')
    },
    // With nothing to ask for, the plugin isn't called. The list is parsed anew each time and not
    // kept.
    getUserInfos: (userIds: string[], groupId = ''): UserInfo[] =>
      userIds?.length ? list(plugin.getUserInfos(userIds, groupId), user) : [],
    getUserInfoEx: later('getUserInfoEx', [id, refresh], as(one(user)), unlessZero),
    searchUser: later(
      'searchUser',
      [word, number, number],
      success => (word, text) => soon(() => success?.(word, list(text, user))),
      unlessZero,
    ),
    searchFriends: now('searchFriends', [word], all(user)),
    getIncommingFriendRequest: now('getIncommingFriendRequest', [], all(copy(FriendRequest))),
    getOutgoingFriendRequest: now('getOutgoingFriendRequest', [], all(copy(FriendRequest))),
    getFriendRequest: now('getFriendRequest', [id, on], parse),
    getUnreadFriendRequestCount: now('getUnreadFriendRequestStatus', []),
    sendFriendRequest: later('sendFriendRequest', [id, value, extra]),
    handleFriendRequest: (userId: string, accept: boolean, extra: string, success?: Callback, fail?: Callback) =>
      plugin.handleFriendRequest(userId, accept, bare(success), told(fail), extra),
    deleteFriend: later('deleteFriend', [id]),
    getMyFriendList: now('getMyFriendList', [refresh], text => names(text || '[]')),
    getFriendList: now('getFriendList', [refresh], (text): unknown[] => names(text)),
    setFriendAlias: later('setFriendAlias', [id, value], told),
    getFavUsers: now('getFavUsers', [], names),
    setFavUser: later('setFavUser', [id, on]),
    getBlackList: now('getBlackList', [], names),
    setBlackList: later('setBlackList', [id, on]),

    // ——— Settings

    ...same(
      'getUserSetting',
      'isGlobalSlient',
      'isHiddenNotificationDetail',
      'isUserReceiptEnabled',
      'isReceiptEnabled',
      'isGlobalDisableSyncDraft',
    ),
    getUserSettings: now('getUserSettings', [number], parse<{ key: string; value: string }[]>),
    setUserSetting: later('setUserSetting', [number, value, value]),
    // The list must hold an entry: its first is read without a check and is what goes to the
    // plugin.
    modifyMyInfo: ([first]: { type: number; value: string }[], success?: Callback, fail?: Callback) =>
      plugin.modifyMyInfo(first.type, first.value, bare(success), told(fail)),
    setGlobalSlient: later('setGlobalSlient', [on]),
    setHiddenNotificationDetail: later('setHiddenNotificationDetail', [on]),
    setUserEnableReceipt: later('setUserReceiptEnable', [on]),

    // ——— Groups

    ...same('isFavGroup'),
    getGroupInfo: groupOf,
    getGroupInfos: now('getGroupInfos', [ids, refresh], all(group)),
    getGroupInfoEx: later('getGroupInfoEx', [id, refresh], as(one(group)), unlessZero),
    searchGroups: now(
      'searchGroups',
      [word],
      all(json => GroupSearchResult.fromProtoGroupSearchResult(json)),
    ),
    // Copies each member, so that a caller who changes one doesn't change the kept JSON.
    getGroupMembers: (groupId: string, refresh = false) => membersOf(groupId, refresh).map(member),
    // Takes the ids straight from the kept JSON, without making a record for each member.
    getGroupMemberIds: (groupId: string, refresh = false) =>
      membersOf(groupId, refresh).map(({ memberId }): string => memberId),
    getGroupMembersByType: now('getGroupMembersByType', [id, number], all(member)),
    getGroupMember: now('getGroupMember', [id, id], one(member)),
    getGroupMembersEx: later('getGroupMembersEx', [id, refresh], as(all(member)), unlessZero),
    /** Those that the user keeps in the contacts. */
    getMyGroupList: () =>
      parse<{ key: string; value: string }[]>(plugin.getUserSettings(UserSettingScope.FavoriteGroup)).flatMap(
        ({ key, value }) => (value === '1' ? groupOf(key) : []),
      ),
    getFavGroups: now('getFavGroups', [], names),
    setFavGroup: later('setFavGroup', [id, on]),
    kickoffGroupMembers: later('kickoffMembers', [id, ids, ...inGroup]),
    quitGroup: later('quitGroup', [id, ...inGroup]),
    dismissGroup: later('dismissGroup', [id, ...inGroup]),
    modifyGroupInfo: later('modifyGroupInfo', [id, number, value, ...inGroup]),
    modifyGroupAlias: later('modifyGroupAlias', [id, value, ...inGroup]),
    modifyGroupMemberAlias: later('modifyGroupMemberAlias', [id, id, value, ...inGroup]),
    modifyGroupMemberExtra: later('modifyGroupMemberExtra', [id, id, value, ...inGroup]),
    transferGroup: later('transferGroup', [id, id, ...inGroup]),
    setGroupManager: later('setGroupManager', [id, on, ids, ...inGroup], told),
    muteOrAllowGroupMembers: (
      groupId: string,
      set: boolean,
      allow: boolean,
      memberIds: string[],
      lines = [0],
      content?: MessageContent,
      success?: Callback,
      fail?: Callback,
    ) =>
      allow
        ? plugin.allowGroupMember(groupId, set, memberIds, lines, notice(content), bare(success), bare(fail))
        : plugin.muteGroupMember(groupId, set, memberIds, lines, notice(content), bare(success), told(fail)),

    // ——— Chat rooms and channels

    ...same('isListenedChannel'),
    joinChatroom: later('joinChatroom', [id]),
    quitChatroom: later('quitChatroom', [id]),
    getChatroomInfo: later('getChatroomInfo', [id, number], as(one(copy(ChatRoomInfo)))),
    getChatroomMemberInfo: later('getChatroomMemberInfo', [id, number], as(one(copy(ChatRoomMemberInfo)))),
    createChannel: (name: string, portrait: string, desc: string, extra: string, success?: Callback, fail?: Callback) =>
      plugin.createChannel(name, portrait, 0, desc, extra, as(one(copy(ChannelInfo)))(success), told(fail)),
    // Parsed on each call, unlike single users and groups. Without a text the answer is a
    // NullChannelInfo with the id asked for.
    getChannelInfo(id: string, refresh = false): ChannelInfo {
      const text = plugin.getChannelInfo(id, refresh)
      return text ? copy(ChannelInfo)(parse(text)) : new NullChannelInfo(id)
    },
    modifyChannelInfo: later('modifyChannelInfo', [id, number, value]),
    searchChannel: later('searchChannel', [word], as(all(copy(ChannelInfo)))),
    listenChannel: later('listenChannel', [id, on]),
    getMyChannels: now('getMyChannels', [], names),
    getListenedChannels: now('getListenedChannels', [], names),
    destoryChannel: later('destoryChannel', [id]),

    // ——— Presence, notices and the device

    ...same('isEnableUserOnlineState', 'clearAllNotification'),
    notify: now('notify', [value, value, (opens = '/') => opens]),
    watchOnlineState: later('watchOnlineState', [number, ids, number], as(all(onlineState))),
    unwatchOnlineState: later('unwatchOnlineState', [number, ids], bare, bare),
    getAuthCode: later('getAuthCode', [any, any, any], told),
    configApplication: later('configApplication', [any, any, any, any, any]),
    // One callback hears both ends: (0, result) on success, otherwise what the plugin's failure
    // brings. The session goes as text, 5n as '5'. `advanced` stands behind the callbacks and
    // counts only when it is exactly true, so 1 is sent as false.
    sendConferenceRequest: (
      session: unknown,
      room: unknown,
      name: unknown,
      data: unknown,
      advanced: unknown,
      callback?: Callback,
    ) =>
      plugin.sendConferenceRequest(
        String(session),
        room,
        name,
        data,
        result => soon(() => callback?.(0, result)),
        told(callback),
        advanced === true,
      ),
  }
}

export type Operations = ReturnType<typeof createOperations>
