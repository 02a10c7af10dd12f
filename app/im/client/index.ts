/*
 * Builds the message client that the app shares, on top of the plugin's client. The inherited
 * operations are copied into #plain before the fields below it replace some of them. The
 * replacements call that copy and then add a portrait, fill in defaults or put arguments into the
 * plugin's order. Field initializers run from top to bottom, so the order of the fields is part of
 * the logic. Names are worked out from a user's record, with one fallback after another.
 */
import {
  b64_to_utf8,
  Config,
  type Conversation,
  type GroupInfo,
  type Long,
  type Message,
  type MessageContent,
  NullUserInfo,
  type UserInfo,
  utf8_to_b64,
} from '~/model/im'
import type { Callback, Operations } from './operations'
import { PluginClient } from './pluginClient'

/** Under the app server lie made pictures only: they follow the name. */
const hasOwn = (portrait: string) => !!portrait && !portrait.startsWith(Config.APP_SERVER)

/** The message client of the app: the plugin's client, with names and portraits for everybody. */
export class QlnManager extends PluginClient {
  utf8_to_b64 = utf8_to_b64
  b64_to_utf8 = b64_to_utf8
  /** URL-safe base64 without its padding, and back. */
  unescape = (text: string) =>
    (text + '='.repeat((4 - (text.length % 4)) % 4)).replaceAll('-', '+').replaceAll('_', '/')
  /**
   * YQ== becomes YQ; on the way back its length of 2 gives (4 - 2) % 4 = 2 signs. The outer % 4 is
   * for a length of 4, which would otherwise gain four.
   */
  escape = (text: string) => text.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')

  defaultUserPortrait = ({ displayName }: UserInfo) =>
    `${Config.APP_SERVER}/avatar?name=${encodeURIComponent(displayName)}`

  /** Up to nine members; none while one of them is unknown. */
  defaultGroupPortrait(group: GroupInfo): string | undefined {
    // Asks #plain, as portraits made for the members would only be ignored again here. The ids are
    // read without a refresh, and only the first nine users are fetched.
    const users = this.#plain.getUserInfos(this.getGroupMemberIds(group.target, false).slice(0, 9), group.target)
    if (!users.length || users.some(user => user instanceof NullUserInfo)) return undefined
    const members = users.map(({ portrait, displayName }) =>
      hasOwn(portrait) ? { avatarUrl: portrait } : { name: displayName },
    )
    return `${Config.APP_SERVER}/avatar/group?request=${encodeURIComponent(JSON.stringify({ members }))}`
  }

  /**
   * Changes the record in place. The operations make a new record for each answer, so the parsed
   * JSON they keep stays as it was.
   */
  #user = (user: UserInfo) =>
    hasOwn(user.portrait) ? user : Object.assign(user, { portrait: this.defaultUserPortrait(user) })
  /** Made when somebody looks: a list shows few of its groups. */
  #group = (group: GroupInfo) => {
    if (hasOwn(group.portrait)) return group
    // Kept once made. Undefined is tried again at the next read, so a group whose members arrive
    // later can still get its portrait on the same record.
    let made: string | undefined
    return Object.defineProperty(group, 'portrait', {
      // There is no setter: assigning portrait on such a group throws in a module, so a change has
      // to redefine the property.
      get: () => (made ??= this.defaultGroupPortrait(group)),
      enumerable: true,
      configurable: true,
    })
  }

  override init(_contents: unknown[] = []) {
    super.init()
  }
  override disconnect(noPush = false, clearSession = false) {
    super.disconnect(noPush, clearSession)
  }

  /** The operations without portraits and defaults. */
  readonly #plain = { ...(this as unknown as Operations) }

  /**
   * The overrides have to stay below #plain, which copies the fields as they are at that moment.
   * Moved above it, this one would be copied in place of the plugin's operation and would call
   * itself without end.
   */
  override getUserInfo = (userId: string, refresh = false, groupId = '') =>
    this.#user(this.#plain.getUserInfo(userId, refresh, groupId))
  override getUserInfos = (userIds: string[], groupId = '') =>
    this.#plain.getUserInfos(userIds, groupId).map(this.#user)
  override searchUser = (keyword: string, type: number, page: number, success?: Callback, fail?: Callback) =>
    this.#plain.searchUser(
      keyword,
      type,
      page,
      (word: string, users: UserInfo[]) => success?.(word, users.map(this.#user)),
      fail,
    )
  override searchFriends = (keyword: string) => this.#plain.searchFriends(keyword).map(this.#user)
  override getGroupInfo = (groupId: string, refresh = false) => this.#group(this.#plain.getGroupInfo(groupId, refresh))
  override getGroupInfos = (groupIds: string[] = [], refresh = false) =>
    this.#plain.getGroupInfos(groupIds, refresh).map(this.#group)
  override getGroupInfoEx = (groupId: string, refresh = false, success?: Callback, fail?: Callback) =>
    this.#plain.getGroupInfoEx(groupId, refresh, (group: GroupInfo) => success?.(this.#group(group)), fail)
  override searchGroups = (keyword: string) => {
    const hits = this.#plain.searchGroups(keyword)
    for (const hit of hits) this.#group(hit.groupInfo)
    return hits
  }
  getFavGroupList = () => this.getMyGroupList().map(this.#group)

  /**
   * The operation underneath sends empty lists for what is left out; here 0, 1 and 2 go instead.
   */
  override searchConversation = (keyword: string, types = [0, 1, 2], lines = [0, 1, 2]) =>
    this.#plain.searchConversation(keyword, types, lines)
  override getUnreadCount = (types = [0, 1, 2], lines = [0]) => this.#plain.getUnreadCount(types, lines)
  /**
   * The second argument is taken and dropped, so that the callbacks keep the third and fourth
   * place.
   */
  override searchChannel = (keyword: string, _exact?: unknown, success?: Callback, fail?: Callback) =>
    this.#plain.searchChannel(keyword, success, fail)
  // @ts-expect-error Content types come later here than in the plugin's client.
  override getMessagesEx = (
    types: number[],
    lines: number[],
    fromId = 0,
    before = true,
    count = 20,
    user = '',
    contentTypes: number[] = [],
  ) => this.#plain.getMessagesEx(types, lines, contentTypes, fromId, before, count, user)
  // @ts-expect-error Here too.
  override getMessagesExV2 = (
    types: number[],
    lines: number[],
    fromId: number,
    before: boolean,
    count: number,
    user: string,
    contentTypes: number[],
    success?: Callback,
    fail?: Callback,
  ) => this.#plain.getMessagesExV2(types, lines, contentTypes, fromId, before, count, user, success, fail)
  sendConferenceRequestEx = this.#plain.sendConferenceRequest
  override sendConferenceRequest = (
    session: unknown,
    room: unknown,
    name: unknown,
    data: unknown,
    callback?: unknown,
  ) => this.#plain.sendConferenceRequest(session, room, name, data, false, callback as Callback)

  /**
   * An empty alias or name has to fall through too, hence || and not ??.
   */
  getUserDisplayNameEx = (user: UserInfo) => user.friendAlias || user.displayName || `<${user.uid}>`
  /**
   * A borrowed name shows both parts: 王总 and 李明 give 王总（李明）, whatever the friend alias is.
   */
  getGroupMemberDisplayNameEx = (user: UserInfo) =>
    user.borrowsName ? `${user.groupAlias}（${user.displayName}）` : user.groupAlias || this.getUserDisplayNameEx(user)
  /**
   * The id is set on the record because the last fallback, <uid>, needs it even if the plugin's
   * record comes without one.
   */
  getUserDisplayName = (userId: string) =>
    this.getUserDisplayNameEx(Object.assign(this.getUserInfo(userId, false), { uid: userId }))
  getGroupMemberDisplayName = (groupId: string, userId: string) =>
    this.getGroupMemberDisplayNameEx(Object.assign(this.getUserInfo(userId, false, groupId), { uid: userId }))

  /**
   * Lines left out go on as an empty list: the default of [0] in muteOrAllowGroupMembers applies
   * to undefined only.
   */
  muteGroupMembers = (
    groupId: string,
    set: boolean,
    memberIds: string[] = [],
    lines: number[] = [],
    content?: MessageContent,
    success?: Callback,
    fail?: Callback,
  ) => this.muteOrAllowGroupMembers(groupId, set, false, memberIds, lines, content, success, fail)
  allowGroupMembers = (
    groupId: string,
    set: boolean,
    memberIds: string[] = [],
    lines: number[] = [],
    content?: MessageContent,
    success?: Callback,
    fail?: Callback,
  ) => this.muteOrAllowGroupMembers(groupId, set, true, memberIds, lines, content, success, fail)

  deleteMessage = (id: number) => this.deleteMessageById(id)
  deleteRemoteMessageByUid = (uid: Long, success?: Callback, fail?: Callback) =>
    this.deleteRemoteMessage(uid, success, fail)
  loadRemoteConversationMessages = (
    conversation: Conversation,
    types: number[] | undefined,
    before: Long,
    count: number,
    success?: Callback,
    fail?: Callback,
  ) => this.loadRemoteMessages(conversation, types, before, count, success, fail)
  loadRemoteConversationMessagesEx = (
    conversation: Conversation,
    types: number[] | undefined,
    before: Long,
    count: number,
    _more?: unknown,
    success?: Callback,
    fail?: Callback,
  ) => this.loadRemoteMessages(conversation, types, before, count, success, fail)
}

const qln = new QlnManager()
// Called through Config, the function gets Config as its `this`, so getUserId has to work without
// the client as its receiver.
Config.getUserId = qln.getUserId

export default qln
export type { Message }
