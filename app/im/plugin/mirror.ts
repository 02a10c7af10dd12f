import { flagOf, friendAliasScope, MessageStatus, PersistFlag, UserSettingScope } from '~/model/im/constants'
import type { ConversationKey, WireGroup, WireMember, WireMessage, WirePayload, WireSetting, WireUser } from '~/model/im/wire'

/** A message as this device keeps it. */
export interface Kept {
  id: number
  /** Decimal text; '' until the service has given one. */
  uid: string
  talk: string
  from: string
  to?: string[]
  content: WirePayload
  time: number
  status: number
  /** 0 sent by the user, 1 received. */
  direction: number
  localExtra: string
  /** Names a send, so that it arrives once. */
  key?: string
  /** What search looks at, in lower case. */
  words?: string
}

export interface Talk {
  id: string
  key: ConversationKey
  /** In order of time; one unbroken run up to the newest. */
  list: Kept[]
  draft: string
  timestamp: number
  /** Taken out of the list until something new comes. */
  hidden: boolean
  unread: { unread: number; unreadMention: number; unreadMentionAll: number }
  readTime: number
  /** Nothing older lies on the server. */
  complete: boolean
  /** Cleared here: older ones don't come back. */
  cleared: number
}

export const talkId = ({ type, target, line }: ConversationKey) => `${type}-${line}-${target}`

/** Everything that reads answer from: whole in memory, written to the browser's database behind it. */
export const createMirror = () => {
  const mirror = {
    userId: '',
    users: new Map<string, WireUser>(),
    groups: new Map<string, WireGroup>(),
    members: new Map<string, Map<string, WireMember>>(),
    friends: [] as string[],
    settings: new Map<string, WireSetting>(),
    /** Up to when others have read, by conversation. */
    reads: new Map<string, Map<string, number>>(),
    talks: new Map<string, Talk>(),
    messages: new Map<number, Kept>(),
    uids: new Map<string, Kept>(),
    /** Deleted on this device only. */
    deleted: new Set<string>(),
    nextId: 1,
    position: 0,
    /** Server time up to which records are known. */
    records: 0,
    lastConnection: 0,

    clear() {
      for (const store of [mirror.users, mirror.groups, mirror.members, mirror.settings, mirror.reads, mirror.talks, mirror.messages, mirror.uids, mirror.deleted]) store.clear()
      Object.assign(mirror, { userId: '', friends: [], nextId: 1, position: 0, records: 0, lastConnection: 0 })
    },

    setting: (scope: number, key: string) => mirror.settings.get(`${scope} ${key}`)?.value ?? '',
    putSetting: (setting: WireSetting) => void mirror.settings.set(`${setting.scope} ${setting.key}`, setting),
    settingsOf: (scope: number) => [...mirror.settings.values()].filter(setting => setting.scope === scope && setting.value !== ''),

    find: (key: ConversationKey) => mirror.talks.get(talkId(key)),
    talk(key: ConversationKey): Talk {
      const id = talkId(key)
      let talk = mirror.talks.get(id)
      if (!talk) {
        const { type, target, line } = key
        talk = {
          id,
          key: { type, target, line },
          list: [],
          draft: '',
          timestamp: 0,
          hidden: false,
          unread: { unread: 0, unreadMention: 0, unreadMentionAll: 0 },
          readTime: 0,
          complete: false,
          cleared: 0,
        }
        mirror.talks.set(id, talk)
      }
      return talk
    },

    /** Puts a message where its time says. */
    place(talk: Talk, kept: Kept) {
      const { list } = talk
      let at = list.length
      while (at && later(list[at - 1], kept)) at--
      list.splice(at, 0, kept)
      mirror.messages.set(kept.id, kept)
      if (kept.uid) mirror.uids.set(kept.uid, kept)
    },
    displace(kept: Kept) {
      const list = mirror.talks.get(kept.talk)?.list
      const at = list?.indexOf(kept) ?? -1
      if (at >= 0) list!.splice(at, 1)
      mirror.messages.delete(kept.id)
      if (kept.uid) mirror.uids.delete(kept.uid)
    },

    keep(message: WireMessage): Kept {
      const own = message.from === mirror.userId
      const { mentionedType, mentionedTargets } = message.content
      const mention = mentionedType === 2 ? MessageStatus.AllMentioned : mentionedType === 1 && mentionedTargets?.includes(mirror.userId) ? MessageStatus.Mentioned : MessageStatus.Unread
      return {
        id: mirror.nextId++,
        uid: message.uid,
        talk: talkId(message.conversation),
        from: message.from,
        to: message.to,
        content: message.content,
        time: message.time,
        status: own ? MessageStatus.Sent : mention,
        direction: own ? 0 : 1,
        localExtra: '',
      }
    },

    /** Each unread message counts in one counter only. */
    count(talk: Talk, kept: Kept, by: 1 | -1) {
      if (kept.direction === 0 || flagOf(kept.content.type) !== PersistFlag.Persist_And_Count || kept.time <= talk.readTime) return
      const name = kept.status === MessageStatus.AllMentioned ? 'unreadMentionAll' : kept.status === MessageStatus.Mentioned ? 'unreadMention' : 'unread'
      talk.unread[name] = Math.max(0, talk.unread[name] + by)
    },
    countAnew(talk: Talk) {
      talk.unread = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
      for (const kept of talk.list) mirror.count(talk, kept, 1)
    },

    // ——— The texts that reads answer

    messageOf: (kept: Kept) => {
      const { type, target, line } = mirror.talks.get(kept.talk)!.key
      return {
        conversation: { type, conversationType: type, target, line },
        from: kept.from,
        to: kept.to ?? [],
        content: kept.content,
        messageId: kept.id,
        direction: kept.direction,
        status: kept.status,
        messageUid: kept.uid || '-1',
        timestamp: kept.time,
        localExtra: kept.localExtra,
      }
    },

    entryOf(talk: Talk) {
      const { type, target, line } = talk.key
      const last = talk.list.at(-1)
      return {
        conversation: { type, conversationType: type, target, line },
        lastMessage: last && mirror.messageOf(last),
        timestamp: Math.max(talk.timestamp, last?.time ?? 0),
        draft: talk.draft,
        unreadCount: talk.unread,
        isTop: Number(mirror.setting(UserSettingScope.ConversationTop, talk.id) || 0),
        isSilent: mirror.setting(UserSettingScope.ConversationSilent, talk.id) === '1',
      }
    },

    userOf(uid: string, groupId = '') {
      const user = mirror.users.get(uid)
      return (
        user && {
          ...user,
          friendAlias: mirror.setting(friendAliasScope, uid),
          groupAlias: groupId ? (mirror.members.get(groupId)?.get(uid)?.alias ?? '') : '',
        }
      )
    },

    groupOf(id: string) {
      const group = mirror.groups.get(id)
      return group && { ...group, remark: mirror.setting(UserSettingScope.GroupRemark, id) }
    },

    words: (kept: Kept) => (kept.words ??= (kept.content.searchableContent ?? '').toLowerCase()),
  }
  return mirror
}

const later = (a: Kept, b: Kept) =>
  a.time !== b.time ? a.time > b.time : a.uid && b.uid ? a.uid.length - b.uid.length > 0 || (a.uid.length === b.uid.length && a.uid > b.uid) : a.id > b.id

export type Mirror = ReturnType<typeof createMirror>
