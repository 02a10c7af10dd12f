import { flagOf, friendAliasScope, MessageStatus, PersistFlag, UserSettingScope as Scope } from '~/model/im/constants'
import { compare } from '~/model/im/long'
import type {
  ConversationKey,
  Rest,
  WireGroup,
  WireMember,
  WireMessage,
  WirePayload,
  WireSetting,
  WireUser,
} from '~/model/im/wire'

/** A message as this device keeps it. */
export interface Kept {
  id: number
  /** Decimal text; '' until the office has given one. */
  uid: string
  talk: string
  from: string
  to?: string[]
  content: WirePayload
  time: number
  status: number
  /** 0 sent by the user, 1 received. */
  direction: number
  localExtra?: string
  /** Names a send, so that it arrives once. */
  key?: string
  /** Fetched by itself, no part of the conversation's unbroken run; gone after a reload. */
  apart?: boolean
}

const counters = ['unread', 'unreadMention', 'unreadMentionAll'] as const
export type Unread = Record<(typeof counters)[number], number>

/** A conversation. */
export interface Talk {
  id: string
  key: ConversationKey
  /** In order; one unbroken run up to the newest. */
  list: Kept[]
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

/** A setting that the office hasn't heard of stands against what it says. */
export type OwnSetting = WireSetting & { untold?: boolean }

export const talkId = ({ type, target, line }: ConversationKey) => `${type}-${line}-${target}`
export const order = (a: Kept, b: Kept) =>
  a.time - b.time || (a.uid && b.uid ? compare(BigInt(a.uid), BigInt(b.uid)) : a.id - b.id)
const isWaiting = ({ uid, status }: Kept) => !uid && status === MessageStatus.Sending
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
  talks: new Map<string, Talk>(),
  messages: new Map<number, Kept>(),
  /** Own messages without a uid, by their key. */
  unsent: new Map<string, Kept>(),
  /** What the user deleted on this device alone: single messages, and conversations up to a time. */
  gone: { uids: new Set<string>(), talks: new Map<string, number>() },
  /** `position` in the inbox, server time of the `records` that this device knows, and the conversations of which it hasn't heard yet. */
  place: { nextId: 1, position: 0, records: 0, rest: undefined as Rest | undefined },
})
type Contents = ReturnType<typeof empty>
export type Shelf = 'messages' | 'talks' | 'users' | 'groups' | 'members' | 'settings' | 'reads' | 'state'

/** Everything that reads answer from, whole in memory. Every change names what the database has to write. */
export const createMirror = () => {
  const flags = new Map<number, number>()
  let uids: Map<string, Kept> | undefined
  const contents = empty()

  const parts = {
    /** The keeper listens here. */
    touch: (_shelf: Shelf, _key: string | number): void => {},
    clear(userId = '') {
      uids = undefined
      Object.assign(mirror, empty(), { userId })
    },

    /** The keeper has other ones while another window has the messages. */
    newId: () => mirror.place.nextId++,

    // ——— Conversations and their messages

    register: (type: number, flag: number) => void flags.set(type, flag),
    flag: (type: number) => flags.get(type) ?? flagOf(type),
    isStored: (type: number) =>
      mirror.flag(type) === PersistFlag.Persist || mirror.flag(type) === PersistFlag.Persist_And_Count,

    find: (key: ConversationKey) => mirror.talks.get(talkId(key)),
    talk(key: ConversationKey): Talk {
      const id = talkId(key)
      const known = mirror.talks.get(id)
      if (known) return known
      const { type, target, line } = key
      const talk: Talk = { id, key: { type, target, line }, list: [], timestamp: 0, hidden: 0, readTime: 0 }
      mirror.talks.set(id, talk)
      return talk
    },
    talkOf(id: string) {
      const [, type, line, target] = /^(\d+)-(\d+)-(.*)$/s.exec(id)!
      return mirror.talk({ type: Number(type), line: Number(line), target })
    },
    /** Of these types and lines; of all where a list is empty. */
    talksOf: (types: number[], lines: number[]) =>
      [...mirror.talks.values()].filter(
        ({ key }) => (!types.length || types.includes(key.type)) && (!lines.length || lines.includes(key.line)),
      ),
    change(talk: Talk, fields: Partial<Talk>) {
      Object.assign(talk, fields)
      mirror.touch('talks', talk.id)
    },
    forget(talk: Talk) {
      for (const kept of [...talk.list]) mirror.displace(kept)
      mirror.talks.delete(talk.id)
      mirror.touch('talks', talk.id)
    },

    /** Made when first needed: a start has no time for it. */
    uids: () =>
      (uids ??= new Map([...mirror.messages.values()].filter(({ uid }) => uid).map(kept => [kept.uid, kept]))),
    /** Gives a message of the office a place on this device. */
    keep(message: WireMessage): Kept {
      const { from, to, content, time, uid } = message
      const isOwn = from === mirror.userId
      const { mentionedType, mentionedTargets } = content
      const received =
        mentionedType === 2
          ? MessageStatus.AllMentioned
          : mentionedType === 1 && mentionedTargets?.includes(mirror.userId)
            ? MessageStatus.Mentioned
            : MessageStatus.Unread
      return {
        id: mirror.newId(),
        uid,
        talk: mirror.talk(message.conversation).id,
        from,
        to,
        content,
        time,
        status: isOwn ? MessageStatus.Sent : received,
        direction: isOwn ? 0 : 1,
      }
    },
    add(kept: Kept) {
      const { list, id } = mirror.talks.get(kept.talk)!
      if (!kept.apart) {
        let at = list.length
        while (at && (order(list[at - 1], kept) > 0 || (isWaiting(list[at - 1]) && !isWaiting(kept)))) at--
        list.splice(at, 0, kept)
        // What is still on its way will arrive after it.
        while (++at < list.length && isWaiting(list[at]) && list[at].time < list[at - 1].time)
          mirror.update(list[at], { time: list[at - 1].time })
      }
      mirror.messages.set(kept.id, kept)
      if (kept.uid) uids?.set(kept.uid, kept)
      else if (kept.key) mirror.unsent.set(kept.key, kept)
      mirror.touch('talks', id)
      mirror.touch('messages', kept.id)
    },
    /** What was fetched by itself. */
    apart: () => [...mirror.messages.values()].filter(kept => kept.apart),
    displace(kept: Kept) {
      const list = mirror.talks.get(kept.talk)?.list
      const at = list?.indexOf(kept) ?? -1
      if (at >= 0) list!.splice(at, 1)
      mirror.messages.delete(kept.id)
      uids?.delete(kept.uid)
      if (kept.key) mirror.unsent.delete(kept.key)
      mirror.touch('messages', kept.id)
    },
    update(kept: Kept, fields: Partial<Kept>) {
      Object.assign(kept, fields)
      mirror.touch('messages', kept.id)
    },

    /** The office has it: from now on it stands where everybody sees it. */
    settle(kept: Kept, uid: string, time: number) {
      if (kept.uid || mirror.messages.get(kept.id) !== kept) return
      mirror.displace(kept)
      mirror.add(Object.assign(kept, { uid, time, status: MessageStatus.Sent, key: undefined }))
    },

    isGone: ({ uid, conversation, time }: WireMessage) =>
      mirror.gone.uids.has(uid) || time <= (mirror.gone.talks.get(talkId(conversation)) ?? 0),
    /** Takes messages off this device for good, though the office still has them. */
    remove(kept: Kept) {
      mirror.displace(kept)
      if (!kept.uid) return
      mirror.gone.uids.add(kept.uid)
      mirror.touch('state', 'gone')
    },
    empty(talk: Talk, until: number) {
      for (const kept of talk.list.filter(({ time }) => time <= until)) mirror.displace(kept)
      mirror.gone.talks.set(talk.id, Math.max(until, mirror.gone.talks.get(talk.id) ?? 0))
      mirror.touch('state', 'gone')
      mirror.change(talk, { beyond: undefined })
    },

    matcher(word: string) {
      const wanted = word.toLowerCase()
      return ({ content }: Kept) => !!content.searchableContent?.toLowerCase().includes(wanted)
    },

    /** The one counter in which a message counts while it is unread. */
    counter: ({ direction, content, status }: Kept): keyof Unread | undefined =>
      direction === 0 || mirror.flag(content.type) !== PersistFlag.Persist_And_Count
        ? undefined
        : status === MessageStatus.AllMentioned
          ? 'unreadMentionAll'
          : status === MessageStatus.Mentioned
            ? 'unreadMention'
            : 'unread',
    unread({ list, readTime, beyond }: Talk): Unread {
      const sum: Unread = { unread: 0, unreadMention: 0, unreadMentionAll: 0, ...beyond }
      for (let at = list.length - 1; at >= 0 && list[at].time > readTime; at--) {
        const name = mirror.counter(list[at])
        if (name) sum[name]++
      }
      return sum
    },
    /** The office counts older messages too; what this device holds isn't counted twice. */
    setUnread(talk: Talk, all: Unread) {
      const here = mirror.unread({ ...talk, beyond: undefined })
      const beyond = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
      for (const name of counters) beyond[name] = Math.max(0, all[name] - here[name])
      mirror.change(talk, { beyond: counters.some(name => beyond[name]) ? beyond : undefined })
    },

    newest: ({ timestamp, list }: Talk) => Math.max(timestamp, list.at(-1)?.time ?? 0),
    /** A draft alone is enough where it can still be sent. */
    isListed: (talk: Talk) =>
      mirror.newest(talk) > talk.hidden ||
      (!talk.hidden &&
        !!mirror.setting(Scope.ConversationDraft, talk.id) &&
        (talk.key.type !== 1 || mirror.isMember(talk.key.target))),

    // ——— Records: each answers whether anything changed

    putUser: (user: WireUser) => put(mirror.users, 'users', user.uid, user),
    putGroup: (group: WireGroup) => put(mirror.groups, 'groups', group.target, group),
    putMembers(groupId: string, members: WireMember[]) {
      if (mirror.members.has(groupId) && JSON.stringify(mirror.membersOf(groupId)) === JSON.stringify(members))
        return false
      mirror.members.set(groupId, new Map(members.map(member => [member.memberId, member])))
      mirror.touch('members', groupId)
      return true
    },
    putFriends(friends: string[]) {
      if (JSON.stringify(friends) === JSON.stringify(mirror.friends)) return false
      mirror.friends = friends
      mirror.touch('state', 'friends')
      return true
    },
    /** The conversation stays, and with it the group's name. */
    leaveGroup: (id: string) => mirror.putMembers(id, []),
    isMember: (id: string) => !!mirror.members.get(id)?.has(mirror.userId),
    putSetting: (setting: OwnSetting) => put(mirror.settings, 'settings', settingId(setting), setting),
    putRead(key: ConversationKey, userId: string, time: number) {
      const id = talkId(key)
      const reads = mirror.reads.get(id) ?? new Map<string, number>()
      if ((reads.get(userId) ?? 0) >= time) return false
      mirror.reads.set(id, reads.set(userId, time))
      mirror.touch('reads', id)
      return true
    },

    membersOf: (groupId: string) => [...(mirror.members.get(groupId)?.values() ?? [])],
    setting: (scope: number, key = '') => mirror.settings.get(settingId({ scope, key }))?.value ?? '',
    settingsOf: (scope: number) =>
      [...mirror.settings.values()].filter(setting => setting.scope === scope && setting.value !== ''),

    // ——— The records as the app reads them

    messageOf: (kept: Kept) => ({
      conversation: conversation(mirror.talks.get(kept.talk)!.key),
      from: kept.from,
      to: kept.to ?? [],
      content: kept.content,
      messageId: kept.id,
      direction: kept.direction,
      status: kept.status,
      messageUid: kept.uid || '-1',
      timestamp: kept.time,
      localExtra: kept.localExtra ?? '',
    }),
    entryOf(talk: Talk) {
      const last = talk.list.at(-1)
      return {
        conversation: conversation(talk.key),
        lastMessage: last && mirror.messageOf(last),
        timestamp: mirror.newest(talk),
        draft: mirror.setting(Scope.ConversationDraft, talk.id),
        unreadCount: mirror.unread(talk),
        isTop: Number(mirror.setting(Scope.ConversationTop, talk.id)),
        isSilent: mirror.setting(Scope.ConversationSilent, talk.id) === '1',
      }
    },
    userOf(uid: string, groupId = '') {
      const user = mirror.users.get(uid)
      const groupAlias = mirror.members.get(groupId)?.get(uid)?.alias ?? ''
      return user && { ...user, friendAlias: mirror.setting(friendAliasScope, uid), groupAlias }
    },
    groupOf(id: string) {
      const group = mirror.groups.get(id)
      return group && { ...group, remark: mirror.setting(Scope.GroupRemark, id) }
    },
  }

  const put = <T>(records: Map<string, T>, shelf: Shelf, key: string, record: T) => {
    if (JSON.stringify(records.get(key)) === JSON.stringify(record)) return false
    records.set(key, record)
    mirror.touch(shelf, key)
    return true
  }
  const mirror: Contents & typeof parts = Object.assign(contents, parts)
  return mirror
}

export type Mirror = ReturnType<typeof createMirror>
