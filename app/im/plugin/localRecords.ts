import {
  flagOf,
  friendAliasScope,
  MessageContentType as Type,
  MessageStatus,
  PersistFlag,
  UserSettingScope as Scope,
} from '~/model/im/constants'
import { compare } from '~/model/im/long'
import type {
  ConversationKey,
  FoundIn,
  Rest,
  WireGroup,
  WireMember,
  WireMessage,
  WirePayload,
  WireSetting,
  WireUser,
} from '~/model/im/wire'
import { createBorrowedNames } from './borrowedNames'
import { createUnreadCounts, statusWhenReceived, type Unread } from './unreadCounts'

/** A message as this device keeps it. */
export interface KeptMessage {
  id: number
  /** Decimal text; '' until the office has given one. */
  uid: string
  chatId: string
  from: string
  to?: string[]
  content: WirePayload
  time: number
  clock?: number
  status: number
  /** 0 sent by the user, 1 received. */
  direction: number
  localExtra?: string
  /** Names a send, so that it arrives once. */
  key?: string
  /** Fetched by itself, no part of the conversation's unbroken run; gone after a reload. */
  fetchedAlone?: boolean
}

/** A chat as this device keeps it. */
export interface KeptChat {
  id: string
  key: ConversationKey
  /** In order; one unbroken run up to the newest. */
  list: KeptMessage[]
  /** When the user last opened it, for one without messages. */
  timestamp: number
  /** Taken out of the list until something newer than this comes. */
  hidden: number
  readTime: number
  /** Unread messages older than the list. */
  beyond?: Unread
  /** The office hasn't heard of the read mark yet. */
  untold?: boolean
}

/** Call signalling: only what is stored of it concerns the app. */
export const isCall = (type: number) => type >= Type.VOIP_CONTENT_TYPE_START && type <= Type.VOIP_Join_Call_Request

/** A setting that the office hasn't heard of stands against what it says. */
export type OwnSetting = WireSetting & { untold?: boolean }

export const chatIdOf = ({ type, target, line }: ConversationKey) => `${type}-${line}-${target}`
export const order = (a: KeptMessage, b: KeptMessage) =>
  a.time - b.time || (a.uid && b.uid ? compare(BigInt(a.uid), BigInt(b.uid)) : a.id - b.id)
const isWaiting = ({ uid, status }: KeptMessage) => !uid && status === MessageStatus.Sending
const conversation = ({ type, target, line }: ConversationKey) => ({ type, conversationType: type, target, line })
export const settingId = ({ scope, key }: { scope: number; key: string }) => `${scope} ${key}`

const empty = () => ({
  userId: '',
  users: new Map<string, WireUser>(),
  groups: new Map<string, WireGroup>(),
  members: new Map<string, Map<string, WireMember>>(),
  friends: [] as string[],
  settings: new Map<string, OwnSetting>(),
  /** Up to when others have read, by conversation. */
  reads: new Map<string, Map<string, number>>(),
  chats: new Map<string, KeptChat>(),
  messages: new Map<number, KeptMessage>(),
  /** Own messages without a uid, by their key. */
  unsent: new Map<string, KeptMessage>(),
  /** What the user deleted on this device alone: single messages, and chats up to a time. */
  gone: { uids: new Set<string>(), talks: new Map<string, number>() },
  /** In which conversations the office has found the last word, with how many messages: most of them aren't here. */
  found: { word: '', chats: new Map<string, FoundIn>() },
  /** What the office was asked for, since this device lacks it. */
  asked: { users: new Set<string>(), groups: new Set<string>(), members: new Set<string>() },
  /** `position` in the inbox, server time of the `records` that this device knows, and the conversations of which it hasn't heard yet. */
  place: { nextId: 1, position: 0, records: 0, rest: undefined as Rest | undefined },
})
type Contents = ReturnType<typeof empty>
export type Shelf = 'messages' | 'talks' | 'users' | 'groups' | 'members' | 'settings' | 'reads' | 'state'

/** Everything that reads answer from, whole in memory. Every change names what the database has to write. */
export const createLocalRecords = () => {
  const flags = new Map<number, number>()
  const flag = (type: number) => flags.get(type) ?? flagOf(type)
  let uids: Map<string, KeptMessage> | undefined
  const contents = empty()

  const parts = {
    /** The database listens here. */
    markChanged: (_shelf: Shelf, _key: string | number): void => {},
    clear(userId = '') {
      uids = undefined
      Object.assign(local, empty(), { userId })
    },

    /** Keys of what was deleted while nobody knew here whether the office has it. */
    withdrawn: new Set<string>(),

    /** The database gives other ones while another window has the messages. */
    newId: () => local.place.nextId++,

    // ——— Conversations and their messages

    registerFlag: (type: number, flag: number) => void flags.set(type, flag),
    flag,
    isStored: (type: number) =>
      local.flag(type) === PersistFlag.Persist || local.flag(type) === PersistFlag.Persist_And_Count,

    findChat: (key: ConversationKey) => local.chats.get(chatIdOf(key)),
    chat(key: ConversationKey): KeptChat {
      const id = chatIdOf(key)
      const known = local.chats.get(id)
      if (known) return known
      const { type, target, line } = key
      const chat: KeptChat = { id, key: { type, target, line }, list: [], timestamp: 0, hidden: 0, readTime: 0 }
      local.chats.set(id, chat)
      return chat
    },
    chatOf(id: string) {
      const [, type, line, target] = /^(\d+)-(\d+)-(.*)$/s.exec(id)!
      return local.chat({ type: Number(type), line: Number(line), target })
    },
    /** Of these types and lines; of all where a list is empty. */
    chatsOf: (types: number[], lines: number[]) =>
      [...local.chats.values()].filter(
        ({ key }) => (!types.length || types.includes(key.type)) && (!lines.length || lines.includes(key.line)),
      ),
    updateChat(chat: KeptChat, fields: Partial<KeptChat>) {
      Object.assign(chat, fields)
      local.markChanged('talks', chat.id)
    },
    forgetChat(chat: KeptChat) {
      for (const kept of [...chat.list]) local.takeOut(kept)
      local.chats.delete(chat.id)
      local.markChanged('talks', chat.id)
    },

    /** Made when first needed: a start has no time for it. */
    uids: () => (uids ??= new Map([...local.messages.values()].filter(({ uid }) => uid).map(kept => [kept.uid, kept]))),
    /** What hasn't left yet is named by its id, below the -1 of all that have no uid. */
    byUid: (uid: string) => local.uids().get(uid) ?? local.messages.get(-1 - Number(uid)),
    /** Gives a message of the office a place on this device. */
    keptOf(message: WireMessage): KeptMessage {
      const { from, to, content, time, clock, uid } = message
      const isOwn = from === local.userId
      return {
        id: local.newId(),
        uid,
        chatId: local.chat(message.conversation).id,
        from,
        to,
        content,
        time,
        clock,
        status: isOwn ? MessageStatus.Sent : statusWhenReceived(content, local.userId),
        direction: isOwn ? 0 : 1,
      }
    },
    addMessage(kept: KeptMessage) {
      const { list, id } = local.chats.get(kept.chatId)!
      if (!kept.fetchedAlone) {
        let at = list.length
        while (at && (order(list[at - 1], kept) > 0 || (isWaiting(list[at - 1]) && !isWaiting(kept)))) at--
        list.splice(at, 0, kept)
        // What is still on its way will arrive after it.
        while (++at < list.length && isWaiting(list[at]) && list[at].time < list[at - 1].time)
          local.updateMessage(list[at], { time: list[at - 1].time })
      }
      local.messages.set(kept.id, kept)
      if (kept.uid) uids?.set(kept.uid, kept)
      else if (kept.key) local.unsent.set(kept.key, kept)
      local.markChanged('talks', id)
      local.markChanged('messages', kept.id)
    },
    /** What was fetched by itself. */
    allFetchedAlone: () => [...local.messages.values()].filter(kept => kept.fetchedAlone),
    takeOut(kept: KeptMessage) {
      const list = local.chats.get(kept.chatId)?.list
      const at = list?.indexOf(kept) ?? -1
      if (at >= 0) list!.splice(at, 1)
      local.messages.delete(kept.id)
      uids?.delete(kept.uid)
      if (kept.key) local.unsent.delete(kept.key)
      local.markChanged('messages', kept.id)
    },
    updateMessage(kept: KeptMessage, fields: Partial<KeptMessage>) {
      Object.assign(kept, fields)
      local.markChanged('messages', kept.id)
    },

    /** The office has it: from now on it stands where everybody sees it. */
    confirmSent(kept: KeptMessage, { uid, time, clock }: Pick<WireMessage, 'uid' | 'time' | 'clock'>) {
      if (kept.uid || local.messages.get(kept.id) !== kept) return
      local.takeOut(kept)
      local.addMessage(Object.assign(kept, { uid, time, clock, status: MessageStatus.Sent, key: undefined }))
    },

    isGone: ({ uid, conversation, time }: WireMessage) =>
      local.gone.uids.has(uid) || time <= (local.gone.talks.get(chatIdOf(conversation)) ?? 0),
    /** Takes messages off this device for good, though the office still has them. */
    deleteHere(kept: KeptMessage) {
      local.takeOut(kept)
      if (!kept.uid) return void (kept.key && local.withdrawn.add(kept.key))
      local.gone.uids.add(kept.uid)
      local.markChanged('state', 'gone')
    },
    clearChat(chat: KeptChat, until: number) {
      for (const kept of chat.list.filter(({ time }) => time <= until)) local.takeOut(kept)
      local.gone.talks.set(chat.id, Math.max(until, local.gone.talks.get(chat.id) ?? 0))
      local.markChanged('state', 'gone')
      local.updateChat(chat, { beyond: undefined })
    },

    matcher(word: string) {
      const wanted = word.toLowerCase()
      return ({ content }: KeptMessage) => !!content.searchableContent?.toLowerCase().includes(wanted)
    },

    ...createUnreadCounts(flag),
    setUnread: (chat: KeptChat, all: Unread) => local.updateChat(chat, { beyond: local.unreadBeyond(chat, all) }),

    newest: ({ timestamp, list }: KeptChat) => Math.max(timestamp, list.at(-1)?.time ?? 0),
    /** When that was written, if it stands at another time. */
    newestClock: ({ timestamp, list }: KeptChat) => ((list.at(-1)?.time ?? 0) < timestamp ? 0 : list.at(-1)?.clock),
    /** A draft alone is enough where it can still be sent. */
    isListed: (chat: KeptChat) =>
      local.newest(chat) > chat.hidden ||
      (!chat.hidden &&
        !!local.setting(Scope.ConversationDraft, chat.id) &&
        (chat.key.type !== 1 || local.isMember(chat.key.target))),

    // ——— Records: each answers whether anything changed

    putUser(user: WireUser) {
      const isNew = put(local.users, 'users', user.uid, user)
      if (isNew) borrowedNames.forget()
      return isNew
    },
    putGroup: (group: WireGroup) => put(local.groups, 'groups', group.target, group),
    putMembers(groupId: string, members: WireMember[]) {
      if (local.members.has(groupId) && JSON.stringify(local.membersOf(groupId)) === JSON.stringify(members))
        return false
      local.members.set(groupId, new Map(members.map(member => [member.memberId, member])))
      local.markChanged('members', groupId)
      return true
    },
    putFriends(friends: string[]) {
      if (JSON.stringify(friends) === JSON.stringify(local.friends)) return false
      local.friends = friends
      local.markChanged('state', 'friends')
      return true
    },
    /** The conversation stays, and with it the group's name. */
    leaveGroup: (id: string) => local.putMembers(id, []),
    isMember: (id: string) => !!local.members.get(id)?.has(local.userId),
    putSetting: (setting: OwnSetting) => put(local.settings, 'settings', settingId(setting), setting),
    putRead(key: ConversationKey, userId: string, time: number) {
      const id = chatIdOf(key)
      const reads = local.reads.get(id) ?? new Map<string, number>()
      if ((reads.get(userId) ?? 0) >= time) return false
      local.reads.set(id, reads.set(userId, time))
      local.markChanged('reads', id)
      return true
    },

    membersOf: (groupId: string) => [...(local.members.get(groupId)?.values() ?? [])],
    setting: (scope: number, key = '') => local.settings.get(settingId({ scope, key }))?.value ?? '',
    settingsOf: (scope: number) =>
      [...local.settings.values()].filter(setting => setting.scope === scope && setting.value !== ''),

    // ——— The records as the app reads them

    messageOf: (kept: KeptMessage) => ({
      conversation: conversation(local.chats.get(kept.chatId)!.key),
      from: kept.from,
      to: kept.to ?? [],
      content: kept.content,
      messageId: kept.id,
      direction: kept.direction,
      status: kept.status,
      messageUid: kept.uid || '-1',
      timestamp: kept.time,
      clock: kept.clock,
      localExtra: kept.localExtra ?? '',
    }),
    rankOf(chat: KeptChat) {
      const { unread, unreadMention, unreadMentionAll } = local.unread(chat)
      const mentions = unreadMention + unreadMentionAll
      return {
        ...chat.key,
        timestamp: local.newest(chat),
        clock: local.newestClock(chat),
        top: Number(local.setting(Scope.ConversationTop, chat.id)),
        isSilent: local.setting(Scope.ConversationSilent, chat.id) === '1',
        unread: unread + mentions,
        mentions,
      }
    },
    /** The last that didn't leave, until its user has sent something later there: they know by then. */
    failureOf(chat: KeptChat) {
      const failed = [...local.unsent.values()]
        .filter(
          ({ chatId, status, content }) =>
            chatId === chat.id && status === MessageStatus.SendFailure && !isCall(content.type),
        )
        .sort(order)
        .at(-1)
      const sent =
        failed && chat.list.findLast(({ uid, direction, content }) => uid && !direction && !isCall(content.type))
      return sent && order(sent, failed) > 0 ? undefined : failed
    },
    entryOf(chat: KeptChat) {
      const last = chat.list.at(-1)
      const unsent = local.failureOf(chat)
      return {
        conversation: conversation(chat.key),
        lastMessage: last && local.messageOf(last),
        timestamp: local.newest(chat),
        clock: local.newestClock(chat),
        draft: local.setting(Scope.ConversationDraft, chat.id),
        unreadCount: local.unread(chat),
        isTop: Number(local.setting(Scope.ConversationTop, chat.id)),
        isSilent: local.setting(Scope.ConversationSilent, chat.id) === '1',
        unsent: unsent && local.messageOf(unsent),
      }
    },
    userOf(uid: string, groupId = '') {
      const user = local.users.get(uid)
      const groupAlias = local.members.get(groupId)?.get(uid)?.alias ?? ''
      const names = { friendAlias: local.setting(friendAliasScope, uid), groupAlias }
      return user && { ...user, ...names, ...(borrowedNames.isBorrowed(groupAlias, user) ? { borrowsName: true } : {}) }
    },
    groupOf(id: string) {
      const group = local.groups.get(id)
      return group && { ...group, remark: local.setting(Scope.GroupRemark, id) }
    },
  }

  const put = <T>(records: Map<string, T>, shelf: Shelf, key: string, record: T) => {
    if (JSON.stringify(records.get(key)) === JSON.stringify(record)) return false
    records.set(key, record)
    local.markChanged(shelf, key)
    return true
  }
  const local: Contents & typeof parts = Object.assign(contents, parts)
  const borrowedNames = createBorrowedNames(local)
  return local
}

export type LocalRecords = ReturnType<typeof createLocalRecords>
