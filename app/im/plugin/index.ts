import { reactive } from 'vue'
import { flagOf, friendAliasScope, GroupMemberType, PersistFlag, UserSettingScope as Scope } from '~/model/im/constants'
import {
  type Answer,
  type AskName,
  type ConversationKey,
  type Question,
  refusal,
  type Say,
  type Welcome,
  type WireChange,
  type WireMessage,
  type WireOnline,
  type WirePayload,
  type WireRead,
  type WireSetting,
  type WireUser,
} from '~/model/im/wire'
import type { Envelope } from '~/model/api/service'
import { pickFiles } from '~/app/frame/device'
import { isLocal, keepFile, readFile } from '~/app/frame/files'
import { sendFile } from '~/app/frame/http'
import { lasting } from '~/app/frame/storage'
import { createKeeper } from './keeper'
import { createLine, LineError } from './line'
import { prepareMedia } from './media'
import { createMirror, type Kept, type Talk, talkId } from './mirror'

// What a callback gets is told by its operation.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Done = (...values: any[]) => void
type Fail = Done
type Handler = (event: { args: unknown[] }) => void

const json = JSON.stringify
const read = <T>(text: string) => JSON.parse(text) as T
/** Sent again for so long when the connection breaks; then the message has failed. */
const patience = 45_000

/** Another tab of this browser has taken over the messages. */
export const elsewhere = reactive({ is: false })

/**
 * The browser's messaging: answers every read at once from memory, keeps a database behind it and
 * one socket to the office. Lists and records are JSON texts; events come after the call that caused them.
 */
export const createPlugin = (origin: () => string = () => location.origin) => {
  const mirror = createMirror()
  const keeper = createKeeper(mirror)
  let handler: Handler = () => {}
  let status = -1
  let token = ''
  let wanted = false
  let serverDelta = 0
  let receipts = true
  let ice: Welcome['ice'] = []
  let opening: Promise<void> = Promise.resolve()
  let deviceToken = ''
  const online = new Map<string, WireOnline>()

  const emit = (name: string, ...values: unknown[]) => queueMicrotask(() => handler({ args: [name, ...values] }))
  const call = (callback: Done | undefined, ...values: unknown[]) => queueMicrotask(() => callback?.(...values))
  const report = (next: number) => {
    if (status === next) return
    status = next
    emit('onConnectionStatusChange', next)
  }

  const clientId = () => {
    const known = lasting.get<string>('clientId')
    if (known) return known
    const made = crypto.getRandomValues(new Uint32Array(4)).join('')
    lasting.set('clientId', made)
    return made
  }

  // ——— One tab holds the connection

  const tabs = 'BroadcastChannel' in globalThis ? new BroadcastChannel('im') : undefined
  if (tabs)
    tabs.onmessage = ({ data }) => {
      if (data !== mirror.userId || !wanted) return
      wanted = false
      line.close()
      elsewhere.is = true
      report(-1)
    }

  // ——— What the office says

  const saveTalk = (talk: Talk, ...kept: Kept[]) => {
    keeper.touch('talks', talk.id)
    if (kept.length) keeper.touch('messages', ...kept.map(it => it.id))
  }

  const isStored = (type: number) => [PersistFlag.Persist, PersistFlag.Persist_And_Count].includes(flagOf(type) as 1)

  /** A message that this device has not seen; undefined for one that it has. */
  const receive = (message: WireMessage): Kept | undefined => {
    const known = mirror.uids.get(message.uid)
    if (known || mirror.deleted.has(message.uid)) return
    const own = message.key ? [...mirror.messages.values()].find(kept => kept.key === message.key) : undefined
    if (own) return void settle(own, message.uid, message.time)
    const kept = mirror.keep(message)
    if (!isStored(message.content.type)) return kept
    const talk = mirror.talk(message.conversation)
    if (message.time <= talk.cleared) return
    talk.hidden = false
    mirror.place(talk, kept)
    mirror.count(talk, kept, 1)
    saveTalk(talk, kept)
    return kept
  }

  const passing = (kept: Kept, message: WireMessage) => {
    const { type, target, line } = message.conversation
    return { ...kept, conversation: { type, conversationType: type, target, line }, to: kept.to ?? [], messageId: 0, messageUid: kept.uid, timestamp: kept.time }
  }

  const change = (it: WireChange) => {
    if (it.kind === 'deleted') {
      const kept = mirror.uids.get(it.uid)
      if (!kept) return
      const talk = mirror.talks.get(kept.talk)!
      mirror.count(talk, kept, -1)
      mirror.displace(kept)
      saveTalk(talk, kept)
      return emit('onDeleteMessage', it.uid)
    }
    const kept = mirror.uids.get(it.message.uid)
    if (!kept) return
    const talk = mirror.talks.get(kept.talk)!
    mirror.count(talk, kept, -1)
    Object.assign(kept, { content: it.message.content, words: undefined })
    mirror.count(talk, kept, 1)
    saveTalk(talk, kept)
    if (it.kind === 'recalled') emit('onRecallMessage', it.operator, it.message.uid)
    else emit('onMessageUpdate', json(mirror.messageOf(kept)))
  }

  const takeReads = (reads: WireRead[]) => {
    const others: WireRead[] = []
    let own = false
    for (const entry of reads) {
      const id = talkId(entry.conversation)
      if (entry.userId === mirror.userId) {
        const talk = mirror.talks.get(id)
        if (!talk || talk.readTime === entry.time) continue
        talk.readTime = entry.time
        mirror.countAnew(talk)
        saveTalk(talk)
        own = true
      } else {
        const known = mirror.reads.get(id) ?? new Map<string, number>()
        if ((known.get(entry.userId) ?? 0) >= entry.time) continue
        mirror.reads.set(id, known.set(entry.userId, entry.time))
        keeper.touch('reads', id)
        others.push(entry)
      }
    }
    if (others.length) emit('onMessageRead', json(others.map(({ userId, conversation, time }) => ({ userId, conversation: { ...conversation, conversationType: conversation.type }, readDt: time }))))
    if (own) emit('onSettingUpdate')
  }

  const takeUsers = (users: WireUser[]) => {
    const changed = users.filter(user => json(mirror.users.get(user.uid)) !== json(user))
    for (const user of changed) mirror.users.set(user.uid, user)
    if (!changed.length) return
    keeper.touch('users', ...changed.map(user => user.uid))
    emit('onUserInfoUpdate', json(changed.map(user => mirror.userOf(user.uid))))
  }

  const takeSettings = (settings: WireSetting[]) => {
    for (const setting of settings) {
      mirror.putSetting(setting)
      keeper.touch('settings', `${setting.scope} ${setting.key}`)
      const talk = setting.scope === Scope.ConversationDraft ? mirror.talks.get(setting.key) : undefined
      if (talk) talk.draft = setting.value
    }
  }

  /** What arrives before the greeting is answered to its end waits for it. */
  let early: Say[] | undefined

  const said = (frame: Say) => {
    if (early && frame.say !== 'bye') return void early.push(frame)
    switch (frame.say) {
      case 'batch': {
        const fresh: unknown[] = []
        for (const message of frame.messages) {
          const kept = receive(message)
          if (kept) fresh.push(isStored(message.content.type) ? mirror.messageOf(kept) : passing(kept, message))
        }
        frame.changes.forEach(change)
        mirror.position = Math.max(mirror.position, frame.position)
        keeper.touch('state', 'state')
        if (fresh.length) emit('onReceiveMessage', json(fresh), frame.more)
        if (!frame.more && status === 2) ready()
        return
      }
      case 'users':
        return takeUsers(frame.users)
      case 'groups':
        for (const group of frame.groups) mirror.groups.set(group.target, group)
        for (const id of frame.gone ?? []) {
          mirror.groups.delete(id)
          const talk = mirror.talks.get(talkId({ type: 1, target: id, line: 0 }))
          if (talk) forget(talk)
        }
        keeper.touch('groups', ...frame.groups.map(group => group.target), ...(frame.gone ?? []))
        if (frame.groups.length) emit('onGroupInfoUpdate', json(frame.groups.map(group => mirror.groupOf(group.target))))
        if (frame.gone?.length) emit('onSettingUpdate')
        return
      case 'members':
        mirror.members.set(frame.groupId, new Map(frame.members.map(member => [member.memberId, member])))
        keeper.touch('members', frame.groupId)
        return emit('onGroupMembersUpdate', frame.groupId, json(frame.members))
      case 'friends':
        mirror.friends = frame.friends
        keeper.touch('state', 'state')
        return emit('onFriendListUpdate', json(frame.friends))
      case 'setting':
        takeSettings(frame.settings)
        return emit('onSettingUpdate')
      case 'read':
        return takeReads(frame.reads)
      case 'online':
        for (const state of frame.states) online.set(state.userId, state)
        return emit('onUserOnlineEvent', json(frame.states))
      case 'bye':
        wanted = false
        line.close()
        return report(frame.status)
    }
  }

  // ——— Connection

  const line = createLine(() => `${origin().replace(/^http/, 'ws')}/im`, {
    said,
    lost() {
      report(-1)
      setTimeout(retry, 1000)
    },
  })

  /** The app drives the reconnects that the user sees; these are silent. */
  const retry = () => {
    if (wanted && !line.isOpen()) void greet(true)
  }
  setInterval(retry, 30_000)
  globalThis.addEventListener?.('online', retry)
  globalThis.document?.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && retry())

  const ready = () => {
    mirror.lastConnection = Math.floor(Date.now() / 1000)
    keeper.touch('state', 'state')
    report(1)
    for (const send of waitingForLine.splice(0)) send()
  }
  const waitingForLine: (() => void)[] = []

  const snapshot = (conversations: NonNullable<Welcome['conversations']>) => {
    const unsent = [...mirror.messages.values()].filter(kept => !kept.uid)
    const gone = [...mirror.messages.keys()]
    mirror.messages.clear()
    mirror.uids.clear()
    for (const talk of mirror.talks.values()) talk.list = []
    for (const { conversation, readTime, messages, complete, unread } of conversations) {
      const talk = mirror.talk(conversation)
      for (const message of messages) {
        if (message.time <= talk.cleared || mirror.deleted.has(message.uid)) continue
        const kept = mirror.keep(message)
        talk.list.push(kept)
        mirror.messages.set(kept.id, kept)
        mirror.uids.set(kept.uid, kept)
      }
      Object.assign(talk, { readTime, complete, unread })
    }
    for (const kept of unsent) mirror.place(mirror.talks.get(kept.talk)!, kept)
    keeper.touch('messages', ...gone, ...mirror.messages.keys())
    keeper.touch('talks', ...mirror.talks.keys())
  }

  let greeting = false
  const greet = async (silent = false) => {
    if (greeting) return
    greeting = true
    try {
      if (!silent) report(0)
      await opening
      await line.open()
      early = []
      report(0)
      const { position, records } = mirror
      const welcome = await line.ask('hello', { token, clientId: clientId(), platform: 0, position, records, deviceToken })
      tabs?.postMessage(mirror.userId)
      elsewhere.is = false
      report(2)
      serverDelta = welcome.serverTime - Date.now()
      ;({ receipts, ice } = welcome)
      if (welcome.conversations) snapshot(welcome.conversations)
      for (const user of welcome.users) mirror.users.set(user.uid, user)
      for (const group of welcome.groups) mirror.groups.set(group.target, group)
      for (const [id, members] of Object.entries(welcome.members)) mirror.members.set(id, new Map(members.map(member => [member.memberId, member])))
      mirror.friends = welcome.friends
      takeSettings(welcome.settings)
      keeper.touch('users', ...welcome.users.map(user => user.uid))
      keeper.touch('groups', ...welcome.groups.map(group => group.target))
      keeper.touch('members', ...Object.keys(welcome.members))
      mirror.position = welcome.position
      mirror.records = welcome.serverTime
      takeReads(welcome.reads)
      keeper.touch('state', 'state')
      if (!welcome.more) ready()
      const frames = early
      early = undefined
      frames.forEach(said)
    } catch (error) {
      if (!(error instanceof LineError)) console.error(error)
      line.close()
      report(-1)
    } finally {
      early = undefined
      greeting = false
    }
  }

  // ——— Asking behind the reads

  let missing = new Set<string>()
  const misses = new Set<string>()
  /** Somebody whom the app shows but this device doesn't know. */
  const fetchUser = (uid: string) => {
    if (!uid || misses.has(uid) || !line.isOpen()) return
    misses.add(uid)
    missing.add(uid)
    if (missing.size > 1) return
    setTimeout(() => {
      const ids = [...missing]
      missing = new Set()
      line.ask('users', { ids }).then(
        ({ users }) => takeUsers(users),
        () => ids.forEach(id => misses.delete(id)),
      )
    }, 50)
  }

  const asks = <Name extends AskName>(name: Name, question: Question<Name>, success?: (answer: Answer<Name>) => void, fail?: Fail) =>
    void line.ask(name, question).then(
      answer => call(success, answer),
      error => call(fail, error instanceof LineError ? error.code : refusal.serverFault),
    )
  const notSupported = (...given: unknown[]) => call(given.findLast(it => typeof it === 'function') as Done, refusal.notSupported)

  // ——— Sending

  const settle = (kept: Kept, uid: string, time: number) => {
    const talk = mirror.talks.get(kept.talk)
    if (!talk || kept.uid) return
    mirror.displace(kept)
    Object.assign(kept, { uid, time, status: 1 })
    mirror.place(talk, kept)
    saveTalk(talk, kept)
  }

  const whenConnected = (until: number) =>
    new Promise<void>((resolve, reject) => {
      if (status === 1 && line.isOpen()) return resolve()
      const timer = setTimeout(() => reject(new LineError(refusal.notConnected)), Math.max(0, until - Date.now()))
      waitingForLine.push(() => {
        clearTimeout(timer)
        resolve()
      })
    })

  const uploadFile = async (file: File, onProgress?: (done: number, all: number) => void) => {
    const { data } = await sendFile<Envelope<{ url: string }>>(`${origin()}/im/media`, file, {
      headers: { authorization: `Bearer ${token}` },
      onProgress: percent => onProgress?.(Math.round((percent / 100) * file.size), file.size),
    })
    if (data?.code !== 0) throw new LineError(refusal.serverFault)
    return data.data.url
  }

  const sendMessage = async (conv: string, text: string, to: string[], _: number, prepared?: Done, progress?: Done, success?: Done, fail?: Fail) => {
    const payload = await prepareMedia(read<WirePayload>(text))
    const talk = mirror.talk(read<ConversationKey>(conv))
    const kept: Kept = {
      id: mirror.nextId++,
      uid: '',
      talk: talk.id,
      from: mirror.userId,
      to: to.length ? to : undefined,
      content: payload,
      time: Math.max(Date.now() + serverDelta, (talk.list.at(-1)?.time ?? 0) + 1),
      status: 0,
      direction: 0,
      localExtra: '',
      key: crypto.getRandomValues(new Uint32Array(3)).join('.'),
    }
    const stored = isStored(payload.type)
    if (stored) {
      talk.hidden = false
      mirror.place(talk, kept)
      saveTalk(talk, kept)
      emit('onSendPrepare', json(mirror.messageOf(kept)), kept.time)
    }
    call(prepared, [stored ? kept.id : 0, kept.time])
    const until = Date.now() + patience
    try {
      const file = payload.localMediaPath && !payload.remoteMediaUrl ? readFile(payload.localMediaPath) : undefined
      if (isLocal(payload.localMediaPath) && !payload.remoteMediaUrl && !file) throw new LineError(refusal.notFound)
      if (file) {
        await whenConnected(until)
        payload.remoteMediaUrl = await uploadFile(file, (done, all) => call(progress, [done, all]))
        if (stored) {
          saveTalk(talk, kept)
          emit('onMediaUpload', json(mirror.messageOf(kept)), payload.remoteMediaUrl)
        }
      }
      for (;;) {
        await whenConnected(until)
        try {
          const { uid, time } = await line.ask('send', { key: kept.key!, conversation: talk.key, content: payload, to: kept.to })
          if (stored) settle(kept, uid, time)
          call(success, [uid, time])
          if (stored) emit('onSendSuccess', json(mirror.messageOf(kept)))
          return
        } catch (error) {
          const lost = error instanceof LineError && [refusal.notConnected, refusal.timeout].includes(error.code as 1)
          if (!lost || Date.now() > until) throw error
        }
      }
    } catch (error) {
      const code = error instanceof LineError ? error.code : refusal.serverFault
      if (stored && mirror.messages.has(kept.id)) {
        kept.status = 2
        saveTalk(talk, kept)
        emit('onSendFail', json(mirror.messageOf(kept)), code)
      }
      call(fail, code)
    }
  }

  // ——— Reading messages

  const local = (talk: Talk | undefined, from: number, older: boolean, count: number, wanted: (kept: Kept) => boolean = () => true) => {
    if (!talk) return []
    const at = from ? talk.list.findIndex(kept => kept.id === from) : older ? talk.list.length : -1
    if (from && at < 0) return []
    const part = (older ? talk.list.slice(0, at) : talk.list.slice(at + 1)).filter(wanted)
    return older ? part.slice(-count) : part.slice(0, count)
  }
  const texts = (found: Kept[]) => json(found.map(mirror.messageOf))
  const by = (user: string, types: number[] = []) => (kept: Kept) => (!user || kept.from === user) && (!types.length || types.includes(kept.content.type))
  const everywhere = (types: number[], lines: number[]) =>
    [...mirror.talks.values()].filter(({ key }) => (!types.length || types.includes(key.type)) && (!lines.length || lines.includes(key.line)))
  const acrossTalks = (types: number[], lines: number[], from: number, older: boolean, count: number, wanted: (kept: Kept) => boolean) => {
    const all = everywhere(types, lines)
      .flatMap(talk => talk.list.filter(wanted))
      .sort((a, b) => a.time - b.time)
    const at = from ? all.findIndex(kept => kept.id === from) : older ? all.length : -1
    return older ? all.slice(Math.max(0, at - count), at) : all.slice(at + 1, at + 1 + count)
  }
  const found = (conv: string, word: string, wanted: (kept: Kept) => boolean) => {
    const needle = word.toLowerCase()
    return (mirror.find(read(conv))?.list ?? []).filter(kept => wanted(kept) && mirror.words(kept).includes(needle))
  }

  const loadRemote = async (key: ConversationKey, before: string, count: number, types: number[]): Promise<Kept[]> => {
    const talk = mirror.talk(key)
    const result: Kept[] = []
    let from = before
    // A page that only holds what was deleted here says nothing about the end.
    while (!result.length) {
      const { messages } = await line.ask('history', { conversation: key, before: from, count, types })
      if (!messages.length) break
      const oldest = talk.list.find(kept => kept.uid)
      const joins = !types.length && (!oldest || from === '0' || from === oldest.uid || BigInt(messages[0].uid) >= BigInt(oldest.uid))
      for (const message of messages) {
        const known = mirror.uids.get(message.uid)
        if (known) result.push(known)
        if (known || mirror.deleted.has(message.uid) || message.time <= talk.cleared) continue
        const kept = mirror.keep(message)
        // Only what joins the unbroken run stays; the rest is there to be shown.
        if (joins) mirror.place(talk, kept)
        else mirror.messages.set(kept.id, kept)
        result.push(kept)
      }
      if (joins) {
        if (messages.length < count) talk.complete = true
        saveTalk(talk, ...result)
      }
      from = messages.at(-1)!.uid
      if (messages.length < count) break
    }
    return result.reverse()
  }

  const forget = (talk: Talk) => {
    for (const kept of talk.list) {
      mirror.messages.delete(kept.id)
      mirror.uids.delete(kept.uid)
    }
    keeper.touch('messages', ...talk.list.map(kept => kept.id))
    mirror.talks.delete(talk.id)
    keeper.touch('talks', talk.id)
  }

  /** A setting is true here at once and told to the other devices. */
  const putSetting = (scope: number, key: string, value: string, success?: Done, fail?: Fail) => {
    const before = mirror.setting(scope, key)
    const keep = (text: string) => {
      mirror.putSetting({ scope, key, value: text })
      keeper.touch('settings', `${scope} ${key}`)
    }
    keep(value)
    asks('setting', { scope, key, value }, () => success?.(), code => {
      keep(before)
      fail?.(code)
    })
  }
  const isOn = (scope: number, key = '') => mirror.setting(scope, key) === '1'
  const keysOn = (scope: number) => json(mirror.settingsOf(scope).filter(setting => setting.value === '1').map(setting => setting.key))

  const markRead = (talk: Talk) => {
    const last = talk.list.findLast(kept => kept.uid)?.time ?? 0
    const had = talk.unread.unread + talk.unread.unreadMention + talk.unread.unreadMentionAll
    talk.unread = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
    if (!had && talk.readTime >= last) return
    talk.readTime = Math.max(talk.readTime, last)
    saveTalk(talk)
    asks('read', { conversation: talk.key, time: talk.readTime })
  }

  const change80 = (success: Done | undefined, message: WireMessage, operator: string) => {
    change({ kind: 'recalled', operator, message })
    call(success)
  }

  const members = (id: string) => [...(mirror.members.get(id)?.values() ?? [])]
  const onGroup = <Name extends AskName>(name: Name, question: Question<Name>, success?: Done, fail?: Fail) => asks(name, question, () => success?.(), fail)

  return {
    listen: (next: Handler) => void (handler = next),
    /** Opens the last user's messages before the first page asks for them. */
    openLast: () => {
      const userId = lasting.get<string>('imUser')
      if (userId) opening = keeper.open(userId).catch(error => console.error(error))
      return opening
    },
    ice: () => ice,

    // ——— Life
    initProto() {},
    connect(_host: string, userId: string, imToken: string) {
      token = imToken
      wanted = true
      if (mirror.userId !== userId) {
        line.close()
        lasting.set('imUser', userId)
        opening = keeper.open(userId)
      } else if (line.isOpen()) return Math.floor(Date.now() / 1000)
      void greet()
      // Records are complete before 1 is reported, so nobody has to load them first.
      return Math.floor(Date.now() / 1000)
    },
    disconnect(_noPush: boolean, clearSession: boolean) {
      wanted = false
      line.leave(clearSession)
      if (clearSession) {
        lasting.remove('imUser')
        opening = keeper.close(false)
      }
      report(-1)
    },
    getConnectionStatus: () => status,
    getUserId: () => mirror.userId,
    getClientId: clientId,
    getServerDeltaTime: () => serverDelta,
    registerMessageFlag(_type: number, _flag: number) {},
    setDeviceToken: (_type: number, id: string) => void (deviceToken = id),
    useSM4() {},
    setProxyInfo(..._five: unknown[]) {},
    setBackupAddressStrategy(_strategy: unknown) {},
    setBackupAddress(_host: unknown, _port: unknown) {},
    setUserAgent(_agent: string) {},
    addHttpHeader(_name: string, _value: string) {},

    // ——— Conversations
    getConversationInfos: (types: number[], lines: number[]) =>
      json(
        everywhere(types, lines)
          .filter(talk => !talk.hidden && (talk.list.length || talk.timestamp || talk.draft))
          .map(mirror.entryOf)
          .sort((a, b) => b.isTop - a.isTop || b.timestamp - a.timestamp),
      ),
    getConversationInfo: (conv: string) => json(mirror.entryOf(mirror.talk(read(conv)))),
    searchConversation: (word: string, types: number[], lines: number[]) =>
      json(
        everywhere(types, lines)
          .map(talk => ({ talk, hits: talk.list.filter(kept => mirror.words(kept).includes(word.toLowerCase())) }))
          .filter(({ hits }) => hits.length)
          .map(({ talk, hits }) => ({
            conversation: mirror.entryOf(talk).conversation,
            marchedCount: hits.length,
            marchedMessage: hits.length === 1 ? mirror.messageOf(hits[0]) : undefined,
            timestamp: hits.at(-1)!.time,
          }))
          .sort((a, b) => b.timestamp - a.timestamp),
      ),
    removeConversation(conv: string, alsoMessages: boolean) {
      const talk = mirror.find(read(conv))
      if (!talk) return
      if (alsoMessages) clear(talk, Date.now() + serverDelta)
      Object.assign(talk, { hidden: true, timestamp: 0 })
      markRead(talk)
      saveTalk(talk)
    },
    setConversationTop: (conv: string, top: number, success?: Done, fail?: Fail) => putSetting(Scope.ConversationTop, talkId(read(conv)), top ? String(top) : '', success, fail),
    setConversationSlient: (conv: string, silent: boolean, success?: Done, fail?: Fail) => putSetting(Scope.ConversationSilent, talkId(read(conv)), silent ? '1' : '', success, fail),
    setConversationDraft(conv: string, draft: string) {
      const talk = mirror.talk(read(conv))
      talk.draft = draft
      if (draft) talk.hidden = false
      saveTalk(talk)
      if (!isOn(Scope.DisableSyncDraft) && draft.length < 15_000) putSetting(Scope.ConversationDraft, talk.id, draft)
    },
    setConversationTimestamp(conv: string, time: string) {
      const talk = mirror.talk(read(conv))
      Object.assign(talk, { timestamp: Number(time), hidden: false })
      saveTalk(talk)
    },
    clearUnreadStatus: (conv: string) => markRead(mirror.talk(read(conv))),
    setLastReceivedMessageUnRead(conv: string, _uid: string, _time: string) {
      const talk = mirror.talk(read(conv))
      const last = talk.list.findLast(kept => kept.direction === 1 && flagOf(kept.content.type) === PersistFlag.Persist_And_Count)
      if (!last) return false
      talk.readTime = last.time - 1
      mirror.countAnew(talk)
      saveTalk(talk)
      asks('read', { conversation: talk.key, time: talk.readTime })
      return true
    },
    getConversationRead: (conv: string) => json([...(mirror.reads.get(talkId(read(conv))) ?? [])].map(([key, value]) => ({ key, value }))),
    getUnreadCount: (types: number[], lines: number[]) =>
      json(
        everywhere(types, lines).reduce(
          (sum, { unread }) => ({
            unread: sum.unread + unread.unread,
            unreadMention: sum.unreadMention + unread.unreadMention,
            unreadMentionAll: sum.unreadMentionAll + unread.unreadMentionAll,
          }),
          { unread: 0, unreadMention: 0, unreadMentionAll: 0 },
        ),
      ),
    getConversationUnreadCount: (conv: string) => json(mirror.talk(read(conv)).unread),
    clearAllUnreadStatus: () => [...mirror.talks.values()].forEach(markRead),
    getConversationFirstUnreadMessageId: (conv: string) => {
      const talk = mirror.talk(read(conv))
      return talk.list.find(kept => kept.direction === 1 && kept.time > talk.readTime)?.id ?? 0
    },

    // ——— Messages of this device
    getMessage: (id: number) => (mirror.messages.has(id) ? json(mirror.messageOf(mirror.messages.get(id)!)) : 'null'),
    getMessageByUid: (uid: string) => (mirror.uids.has(uid) ? json(mirror.messageOf(mirror.uids.get(uid)!)) : 'null'),
    searchMessage: (conv: string, word: string, user: string) => texts(found(conv, word, by(user))),
    searchMessageEx: (conv: string, word: string, newest: boolean, count: number, from: number, user: string) => texts(part(found(conv, word, by(user)), newest, count, from)),
    searchMessageByTypes: (conv: string, word: string, types: number[], newest: boolean, count: number, from: number, user: string) =>
      texts(part(found(conv, word, by(user, types)), newest, count, from)),
    searchMessageByTypesAndTimes: (conv: string, word: string, types: number[], start: string, end: string, newest: boolean, count: number, from: number, user: string) =>
      texts(part(found(conv, word, by(user, types)).filter(kept => kept.time >= Number(start) && kept.time <= Number(end)), newest, count, from)),
    searchMessageEx2: (types: number[], lines: number[], contents: number[], word: string, from: number, newest: boolean, count: number) =>
      texts(part(everywhere(types, lines).flatMap(talk => found(json(talk.key), word, by('', contents))), newest, count, from)),
    getMessages: (conv: string, types: number[], from: number, older: boolean, count: number, user: string) => texts(local(mirror.find(read(conv)), from, older, count, by(user, types))),
    getMessagesEx: (types: number[], lines: number[], contents: number[], from: number, older: boolean, count: number, user: string) =>
      texts(acrossTalks(types, lines, from, older, count, by(user, contents))),
    getUserMessages: (user: string, conv: string, contents: number[], from: number, older: boolean, count: number) =>
      texts(local(mirror.find(read(conv)), from, older, count, by(user, contents))),
    getUserMessagesEx: (user: string, types: number[], lines: number[], contents: number[], from: number, older: boolean, count: number) =>
      texts(acrossTalks(types, lines, from, older, count, by(user, contents))),
    getMessagesV2: (conv: string, from: number, older: boolean, count: number, user: string, success?: Done) => call(success, texts(local(mirror.find(read(conv)), from, older, count, by(user)))),
    getMessagesExV2: (types: number[], lines: number[], contents: number[], from: number, older: boolean, count: number, user: string, success?: Done) =>
      call(success, texts(acrossTalks(types, lines, from, older, count, by(user, contents)))),
    getMessagesEx2V2: (types: number[], lines: number[], status: number[], from: number, older: boolean, count: number, user: string, success?: Done) =>
      call(success, texts(acrossTalks(types, lines, from, older, count, kept => by(user)(kept) && (!status.length || status.includes(kept.status))))),
    getMessagesByTimestampV2: (conv: string, contents: number[], time: number, older: boolean, count: number, user: string, success?: Done) => {
      const all = (mirror.find(read(conv))?.list ?? []).filter(kept => by(user, contents)(kept) && (older ? kept.time < time : kept.time > time))
      call(success, texts(older ? all.slice(-count) : all.slice(0, count)))
    },
    getUserMessagesV2: (user: string, conv: string, from: number, older: boolean, count: number, _user: string, success?: Done) =>
      call(success, texts(local(mirror.find(read(conv)), from, older, count, by(user)))),
    getUserMessagesExV2: (user: string, types: number[], lines: number[], contents: number[], from: number, older: boolean, count: number, _user: string, success?: Done) =>
      call(success, texts(acrossTalks(types, lines, from, older, count, by(user, contents)))),
    deleteMessage(id: number) {
      const kept = mirror.messages.get(id)
      if (!kept) return false
      const talk = mirror.talks.get(kept.talk)!
      mirror.count(talk, kept, -1)
      if (kept.uid) mirror.deleted.add(kept.uid)
      mirror.displace(kept)
      saveTalk(talk, kept)
      return true
    },
    insertMessage(conv: string, from: string, text: string, status: number, _notify: boolean, to: string[], time: number) {
      const talk = mirror.talk(read(conv))
      const direction = from === mirror.userId ? 0 : 1
      const kept: Kept = { id: mirror.nextId++, uid: '', talk: talk.id, from, to, content: read(text), time: time || Date.now() + serverDelta, status, direction, localExtra: '' }
      mirror.place(talk, kept)
      saveTalk(talk, kept)
    },
    updateMessage: (id: number, text: string) => update(id, { content: read(text), words: undefined }),
    updateMessageStatus: (id: number, status: number) => update(id, { status }),
    setMediaMessagePlayed: (id: number) => update(id, { status: 7 }),
    setMessageLocalExtra: (id: number, localExtra: string) => update(id, { localExtra }),
    clearMessages: (conv: string) => clear(mirror.talk(read(conv)), Date.now() + serverDelta),
    clearMessagesByTime: (conv: string, time: number) => clear(mirror.talk(read(conv)), Number(time)),

    // ——— Messages of the office
    sendMessage: (...given: Parameters<typeof sendMessage>) => void sendMessage(...given),
    recall: (uid: string, success?: Done, fail?: Fail) => asks('recall', { uid }, ({ message }) => change80(success, message, mirror.userId), fail),
    getRemoteMessages: (conv: string, before: string, count: number, success?: Done, fail?: Fail, types: number[] = []) =>
      void loadRemote(read(conv), String(before), count, types).then(
        kept => call(success, texts(kept)),
        error => call(fail, error instanceof LineError ? error.code : refusal.serverFault),
      ),
    getRemoteMessage: (uid: string, success?: Done, fail?: Fail) =>
      asks('message', { uid }, ({ message }) => {
        const kept = mirror.uids.get(message.uid) ?? mirror.keep(message)
        mirror.talk(message.conversation)
        mirror.messages.set(kept.id, kept)
        success?.(texts([kept]))
      }, fail),
    deleteRemoteMessage: (uid: string, success?: Done, fail?: Fail) => asks('delete', { uid }, () => success?.(), fail),
    updateRemoteMessageContent: (uid: string, text: string, _a: boolean, _b: boolean, success?: Done, fail?: Fail) => asks('update', { uid, content: read(text) }, () => success?.(), fail),
    clearRemoteConversationMessages: (_conv: string, success?: Done, fail?: Fail) => notSupported(success, fail),

    // ——— Media
    isSupportBigFilesUpload: () => false,
    chooseFile: (_kind: string, success?: Done, _fail?: Fail) =>
      void pickFiles().then(([file]) => file && call(success, { path: keepFile(file, file.name), name: file.name, size: file.size })),
    uploadMedia(name: string, base64: string, _kind: number, success?: Done, fail?: Fail, progress?: Done) {
      const bytes = Uint8Array.from(atob(base64), letter => letter.charCodeAt(0))
      uploadFile(new File([bytes], name), (done, all) => progress?.(done, all)).then(
        url => call(success, url),
        () => call(fail, refusal.serverFault),
      )
    },
    getAuthorizedMediaUrl: (_uid: unknown, _type: unknown, url: string, success?: Done) => call(success, [url, '']),
    getUploadMediaUrl: notSupported,
    getConversationFiles: notSupported,
    getMyFiles: notSupported,
    deleteFileRecord: notSupported,
    searchFiles: notSupported,
    searchMyFiles: notSupported,

    // ——— People
    getUserInfo(id: string, refresh: boolean, groupId: string) {
      const user = mirror.userOf(id, groupId)
      if (!user || refresh) {
        if (refresh) misses.delete(id)
        fetchUser(id)
      }
      return user ? json(user) : ''
    },
    getUserInfos: (ids: string[], groupId: string) =>
      json(
        ids.flatMap(id => {
          const user = mirror.userOf(id, groupId)
          if (!user) fetchUser(id)
          return user ?? []
        }),
      ),
    getUserInfoEx: (id: string, _refresh: boolean, success?: Done, fail?: Fail) =>
      asks('users', { ids: [id] }, ({ users }) => {
        takeUsers(users)
        if (users.length) success?.(json(mirror.userOf(id)))
        else fail?.(refusal.notFound)
      }, fail),
    searchUser: (word: string, type: number, page: number, success?: Done, fail?: Fail) =>
      asks('searchUsers', { word, type, page }, ({ users }) => success?.(word, json(users)), fail),
    searchFriends: (word: string) => json(mirror.friends.map(id => mirror.userOf(id)).filter(user => user && `${user.displayName}${user.friendAlias}${user.mobile}`.toLowerCase().includes(word.toLowerCase()))),
    getMyFriendList: (_refresh: boolean) => json(mirror.friends),
    getFriendList: (_refresh: boolean) => json(mirror.friends),
    isMyFriend: (id: string) => mirror.friends.includes(id),
    getFriendAlias: (id: string) => mirror.setting(friendAliasScope, id),
    setFriendAlias: (id: string, alias: string, success?: Done, fail?: Fail) => putSetting(friendAliasScope, id, alias, success, fail),
    getFavUsers: () => keysOn(Scope.FavoriteUser),
    isFavUser: (id: string) => isOn(Scope.FavoriteUser, id),
    setFavUser: (id: string, on: boolean, success?: Done, fail?: Fail) => putSetting(Scope.FavoriteUser, id, on ? '1' : '', success, fail),
    isBlackListed: (id: string) => isOn(blackListScope, id),
    getBlackList: () => keysOn(blackListScope),
    setBlackList: (id: string, on: boolean, success?: Done, fail?: Fail) => putSetting(blackListScope, id, on ? '1' : '', success, fail),
    // Colleagues are friends by rule: nobody has to ask.
    getIncommingFriendRequest: () => '[]',
    getOutgoingFriendRequest: () => '[]',
    getFriendRequest: (_id: string, _incoming: boolean) => 'null',
    loadFriendRequestFromRemote() {},
    getUnreadFriendRequestStatus: () => 0,
    clearUnreadFriendRequestStatus() {},
    sendFriendRequest: notSupported,
    handleFriendRequest: (_id: string, _accept: boolean, _success?: Done, fail?: Fail, _extra?: string) => notSupported(fail),
    deleteFriend: notSupported,

    // ——— Settings
    isReceiptEnabled: () => receipts,
    isUserReceiptEnabled: () => !isOn(Scope.DisableReceipt),
    setUserReceiptEnable: (on: boolean, success?: Done, fail?: Fail) => putSetting(Scope.DisableReceipt, '', on ? '' : '1', success, fail),
    getUserSetting: (scope: number, key: string) => mirror.setting(scope, key),
    getUserSettings: (scope: number) => json(mirror.settingsOf(scope).map(({ key, value }) => ({ key, value }))),
    setUserSetting: (scope: number, key: string, value: string, success?: Done, fail?: Fail) => putSetting(scope, key, value, success, fail),
    modifyMyInfo: (field: number, value: string, success?: Done, fail?: Fail) => asks('modifyMe', { field, value }, () => success?.(), fail),
    isGlobalSlient: () => isOn(Scope.GlobalSilent),
    setGlobalSlient: (on: boolean, success?: Done, fail?: Fail) => putSetting(Scope.GlobalSilent, '', on ? '1' : '', success, fail),
    isHiddenNotificationDetail: () => isOn(Scope.HiddenNotificationDetail),
    setHiddenNotificationDetail: (on: boolean, success?: Done, fail?: Fail) => putSetting(Scope.HiddenNotificationDetail, '', on ? '1' : '', success, fail),
    isGlobalDisableSyncDraft: () => false,

    // ——— Groups
    createGroup: (_id: string, type: number, name: string, portrait: string, extra: string, ids: string[], _memberExtra: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) =>
      asks('createGroup', { type, name, portrait, extra, members: ids }, ({ groupId }) => success?.(groupId), fail),
    addMembers: (groupId: string, ids: string[], extra: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('addMembers', { groupId, members: ids, extra }, success, fail),
    kickoffMembers: (groupId: string, ids: string[], _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('removeMembers', { groupId, members: ids }, success, fail),
    quitGroup: (groupId: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('quitGroup', { groupId }, success, fail),
    dismissGroup: (groupId: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('dismissGroup', { groupId }, success, fail),
    modifyGroupInfo: (groupId: string, field: number, value: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('modifyGroup', { groupId, field, value: String(value) }, success, fail),
    modifyGroupAlias: (groupId: string, alias: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('memberAlias', { groupId, memberId: mirror.userId, alias }, success, fail),
    modifyGroupMemberAlias: (groupId: string, memberId: string, alias: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('memberAlias', { groupId, memberId, alias }, success, fail),
    modifyGroupMemberExtra: (groupId: string, memberId: string, extra: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('memberAlias', { groupId, memberId, extra }, success, fail),
    transferGroup: (groupId: string, owner: string, _lines: number[], _notice: string, success?: Done, fail?: Fail) => onGroup('transferGroup', { groupId, owner }, success, fail),
    setGroupManager: (groupId: string, on: boolean, ids: string[], _lines: number[], _notice: string, success?: Done, fail?: Fail) =>
      onGroup('setMemberType', { groupId, members: ids, role: on ? GroupMemberType.Manager : 0 }, success, fail),
    muteGroupMember: (groupId: string, on: boolean, ids: string[], _lines: number[], _notice: string, success?: Done, fail?: Fail) =>
      onGroup('setMemberType', { groupId, members: ids, role: on ? GroupMemberType.Muted : 0 }, success, fail),
    allowGroupMember: (groupId: string, on: boolean, ids: string[], _lines: number[], _notice: string, success?: Done, fail?: Fail) =>
      onGroup('setMemberType', { groupId, members: ids, role: on ? GroupMemberType.Allowed : 0 }, success, fail),
    getGroupInfo: (id: string, _refresh: boolean) => (mirror.groups.has(id) ? json(mirror.groupOf(id)) : ''),
    getGroupInfos: (ids: string[], _refresh: boolean) => json(ids.flatMap(id => mirror.groupOf(id) ?? [])),
    getGroupInfoEx: (id: string, _refresh: boolean, success?: Done, fail?: Fail) => (mirror.groups.has(id) ? call(success, json(mirror.groupOf(id))) : call(fail, refusal.notFound)),
    getGroupMembers: (id: string, _refresh: boolean) => json(members(id)),
    getGroupMember: (id: string, member: string) => json(mirror.members.get(id)?.get(member) ?? {}),
    getGroupMembersByType: (id: string, type: number) => json(members(id).filter(member => member.type === type)),
    getGroupMembersEx: (id: string, _refresh: boolean, success?: Done, fail?: Fail) => asks('members', { groupId: id }, answer => success?.(json(answer.members)), fail),
    searchGroups: (word: string) => {
      const needle = word.toLowerCase()
      return json(
        [...mirror.groups.values()].flatMap(group => {
          const names = members(group.target).flatMap(({ memberId }) => mirror.users.get(memberId)?.displayName ?? [])
          const matching = names.filter(name => name.toLowerCase().includes(needle))
          const byName = group.name.toLowerCase().includes(needle)
          return byName || matching.length ? [{ groupInfo: mirror.groupOf(group.target), marchedType: byName ? 0 : 1, marchedMemberNames: matching }] : []
        }),
      )
    },
    isFavGroup: (id: string) => isOn(Scope.FavoriteGroup, id),
    getFavGroups: () => keysOn(Scope.FavoriteGroup),
    setFavGroup: (id: string, on: boolean, success?: Done, fail?: Fail) => putSetting(Scope.FavoriteGroup, id, on ? '1' : '', success, fail),

    // ——— Presence and notices
    watchOnlineState: (type: number, targets: string[], seconds: number, success?: Done, fail?: Fail) =>
      asks('watch', { users: type === 0 ? targets : [], groups: type === 1 ? targets : [], seconds }, ({ states }) => success?.(json(states)), fail),
    unwatchOnlineState: (type: number, targets: string[], success?: Done, fail?: Fail) =>
      asks('watch', { users: type === 0 ? targets : [], groups: type === 1 ? targets : [], seconds: 0 }, () => success?.(), fail),
    isEnableUserOnlineState: () => true,
    notify(title: string, text: string) {
      if (!('Notification' in globalThis) || Notification.permission !== 'granted') return
      const notice = new Notification(title, { body: text, tag: 'im', icon: '/static/icon-192.png' })
      notice.onclick = () => {
        window.focus()
        notice.close()
      }
    },
    clearAllNotification() {},

    // ——— What this office has not
    joinChatroom: notSupported,
    quitChatroom: notSupported,
    getChatroomInfo: notSupported,
    getChatroomMemberInfo: notSupported,
    getChannelInfo: (_id: string, _refresh: boolean) => '',
    createChannel: notSupported,
    modifyChannelInfo: notSupported,
    searchChannel: notSupported,
    isListenedChannel: (_id: string) => false,
    listenChannel: notSupported,
    getMyChannels: () => '[]',
    getListenedChannels: () => '[]',
    destoryChannel: notSupported,
    getAuthCode: notSupported,
    configApplication: notSupported,
    sendConferenceRequest: (_a: string, _b: unknown, _c: unknown, _d: unknown, _success?: Done, fail?: Fail, _on?: boolean) => notSupported(fail),
  }

  function part(all: Kept[], newest: boolean, count: number, from: number) {
    const ordered = newest ? [...all].reverse() : all
    return ordered.slice(from, from + (count || ordered.length))
  }
  function update(id: number, fields: Partial<Kept>) {
    const kept = mirror.messages.get(id)
    if (!kept) return
    Object.assign(kept, fields)
    keeper.touch('messages', id)
    emit('onMessageUpdate', json(mirror.messageOf(kept)))
  }
  function clear(talk: Talk, time: number) {
    const gone = talk.list.filter(kept => kept.time <= time)
    for (const kept of gone) mirror.displace(kept)
    talk.cleared = time
    mirror.countAnew(talk)
    saveTalk(talk, ...gone)
  }
}

const blackListScope = 1002

export type MessagingPlugin = ReturnType<typeof createPlugin>
