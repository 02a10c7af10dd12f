import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import * as notices from '~/model/im/groupNotices'
import { flagOf, PersistFlag, UserSettingScope } from '~/model/im/constants'
import type { GroupNotificationContent } from '~/model/im/content'
import {
  type Answer,
  type AskName,
  type ConversationKey,
  isServerOnly,
  type Question,
  refusal,
  type Say,
  type Welcome,
  type WireChange,
  type WireGroup,
  type WireMessage,
  type WirePayload,
  type WireSetting,
} from '~/model/im/wire'
import type { Store } from '../core/database'
import type { Staff } from '../core/staff'
import { allowed, manager, muted, openGroups, owner } from './groups'
import { keyOf, type Letter, openMail, talkOf } from './mail'
import { openPeople } from './people'
import { openPresence } from './presence'
import { questions } from './questions'
import type { ImToken, openTokens } from './tokens'

/** One connected device. */
interface Device {
  socket: WebSocket
  /** What the socket writes to. */
  line: Duplex
  person: string
  userId: number
  clientId: string
  platform: number
  token: string
  heard: number
  /** Still being told what it missed: live messages wait their turn. */
  catching: boolean
  watched: Map<string, number>
}

interface Parts {
  store: Store
  staff: Staff
  tokens: ReturnType<typeof openTokens>
  /** One transaction; what `after` collects follows once it is on disk. */
  atomic<T>(work: () => T): T
  after(tell: () => void): void
  ice(): Welcome['ice']
}

class Refused extends Error {
  constructor(readonly code: number) {
    super(`refused ${code}`)
  }
}
const refuse = (code: number): never => {
  throw new Refused(code)
}

const recallWindow = 70_000
const largestPayload = 256 * 1024
const silence = 65_000
/** Whoever takes nothing any more comes again and catches up. */
const mostUnsent = 64 * 1024 * 1024
const pageOfMissed = 500
const kindOf = (platform: number) => (platform === 8 || platform === 9 ? 'pad' : 'phone')

/** Collects what happens within a second, so that many changes at once are told together. */
const gather = (tell: (all: Set<string>) => void) => {
  let all = new Set<string>()
  return (one: string) => {
    all.add(one)
    if (all.size > 1) return
    setTimeout(() => {
      const told = all
      all = new Set()
      tell(told)
    }, 1000).unref()
  }
}

export const openService = ({ store, staff, tokens, atomic: allOrNothing, after, ice }: Parts) => {
  store.steps([
    {
      name: 'im settings',
      run: `CREATE TABLE im_setting (person TEXT NOT NULL, scope INTEGER NOT NULL, key TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (person, scope, key)) WITHOUT ROWID;`,
    },
  ])
  const { query } = store
  const mail = openMail(store)
  const people = openPeople(store, staff)
  const groups = openGroups(store)
  const devices = new Map<string, Set<Device>>()

  // ——— Talking to devices

  /** Lines that are told several things in this round: they leave in one write. */
  const held = new Set<Duplex>()
  let isRound = false

  /** What many are told is encoded once for all. */
  const tell = ({ socket, line }: Device, frame: Say | string | Buffer) => {
    if (socket.bufferedAmount > mostUnsent) return socket.terminate()
    if (socket.readyState !== 1) return
    if (isRound && !held.has(line)) {
      line.cork()
      held.add(line)
    }
    socket.send(typeof frame === 'string' || frame instanceof Buffer ? frame : JSON.stringify(frame), { binary: false })
  }
  const tellPerson = (person: string, frame: Say, except?: Device) => {
    const text = JSON.stringify(frame)
    for (const device of devices.get(person) ?? []) if (device !== except) tell(device, text)
  }
  const tellGroup = (id: string, frame: Say) => {
    const text = Buffer.from(JSON.stringify(frame))
    for (const person of groups.members(id).keys()) for (const device of devices.get(person) ?? []) tell(device, text)
  }

  const sees = (person: string, letter: Letter) => {
    const place = mail.place(person, letter.talk)
    return !!place && letter.uid > place.since && letter.uid <= (place.until ?? Infinity) && mail.maySee(person, letter)
  }

  const receivers = (letter: Letter): Iterable<string> =>
    letter.talk.startsWith('g ') ? groups.members(letter.talk.slice(2)).keys() : mail.people(letter.talk)

  const batch = (message: WireMessage, uid: number) =>
    JSON.stringify({ say: 'batch', messages: [message], changes: [], position: uid, more: false } satisfies Say)

  /** To everybody who may see it; the many in a group get the same bytes. */
  const deliver = (letter: Letter, also: Iterable<string> = []) => {
    let shared: Buffer | undefined
    for (const person of new Set([...receivers(letter), ...also])) {
      const connected = devices.get(person)
      if (!connected || !mail.maySee(person, letter)) continue
      const isOwn = person === letter.sender
      const text =
        isOwn || !letter.talk.startsWith('g ') || letter.content.type === 80
          ? batch(mail.seen(person, letter), letter.uid)
          : (shared ??= Buffer.from(batch(mail.seen(person, letter), letter.uid)))
      for (const device of connected) if (!device.catching) tell(device, text)
    }
  }

  /** Nobody hears of what they never saw; who is still catching up finds the change in its turn. */
  const tellChange = (letter: Letter, id: number, change: (person: string) => WireChange) => {
    for (const person of new Set([...receivers(letter), letter.sender])) {
      const told = [...(devices.get(person) ?? [])].filter(device => !device.catching)
      if (!told.length || !sees(person, letter)) continue
      const text = JSON.stringify({ say: 'batch', messages: [], changes: [change(person)], position: id, more: false } satisfies Say)
      for (const device of told) tell(device, text)
    }
  }

  // ——— Writing: all that arrived since the last write goes to disk together

  interface Waiting {
    write(): void
    /** Once it is on disk: answers and deliveries. */
    done(): void
    failed(): void
  }
  let waiting: Waiting[] = []

  const flush = () => {
    const round = waiting
    if (!round.length) return
    waiting = []
    let isKept = false
    try {
      store.atomic(() => round.forEach(({ write }) => write()))
      isKept = true
    } catch (error) {
      console.error('im', error)
    }
    isRound = true
    for (const { done, failed } of round)
      try {
        if (isKept) done()
        else failed()
      } catch (error) {
        console.error('im', error)
      }
    isRound = false
    for (const line of held) line.uncork()
    held.clear()
  }

  const soon = (work: Waiting) => {
    waiting.push(work)
    if (waiting.length === 1) setImmediate(flush)
  }

  /** Chats of two whose places are on disk. */
  const begun = new Set<string>()

  /** Made as it is written, so that uids rise in the order in which devices hear of them. */
  const write = (sender: string, conversation: ConversationKey, content: WirePayload, more: Partial<Letter> = {}): Letter => {
    const uid = mail.nextUid()
    const letter: Letter = { uid, talk: talkOf(sender, conversation), sender, time: mail.timeOf(uid), content, flag: flagOf(content.type), ...more }
    if (conversation.type === 0 && letter.flag !== PersistFlag.Transparent && !begun.has(letter.talk))
      for (const person of mail.people(letter.talk)) if (!mail.place(person, letter.talk)) mail.enter(person, letter.talk)
    mail.write(letter)
    return letter
  }

  // ——— Groups

  const memberOf = (id: string, person: string) => groups.members(id).get(person) ?? refuse(refusal.notMember)
  const groupOf = (id: string) => groups.find(id) ?? refuse(refusal.notFound)
  const leads = (id: string, person: string) => [manager, owner].includes(memberOf(id, person).type) || refuse(refusal.noRight)

  /** Says in the group what happened to it; `also` hears of it though they are no members any more. */
  const announce = (id: string, operator: string, notice: GroupNotificationContent, also: string[] = []) => {
    notice.groupId = id
    const { mentionedType: _, mentionedTargets: __, ...content } = notice.encode()
    const letter = write(operator, { type: 1, target: id, line: 0 }, content)
    after(() => deliver(letter, also))
    return letter
  }
  const tellOf = (id: string) =>
    after(() => {
      const group = groups.find(id)
      if (group) tellGroup(id, { say: 'groups', groups: [group] })
    })
  const tellMembers = (id: string) =>
    after(() => tellGroup(id, { say: 'members', groupId: id, members: [...groups.members(id).values()] }))

  /** What was asked before goes first. */
  const atomic = <T>(work: () => T): T => {
    flush()
    return allOrNothing(work)
  }

  const enterGroup = (id: string, members: string[], since: number, extra = '') => {
    for (const person of members) {
      if (!people.find(person)) refuse(refusal.notFound)
      groups.put(id, person, { extra })
      mail.enter(person, `g ${id}`, since)
    }
  }

  const leaveGroup = (id: string, members: string[], notice: GroupNotificationContent, operator: string) => {
    const letter = announce(id, operator, notice, members)
    for (const person of members) {
      groups.drop(id, person)
      mail.leave(person, `g ${id}`, letter.uid)
    }
    groups.save(groupOf(id))
    tellOf(id)
    tellMembers(id)
  }

  const fields = ['name', 'portrait', 'extra', 'mute', 'joinType', 'privateChat', 'searchable'] as const
  const noticeOf = (field: number, operator: string, value: string): GroupNotificationContent | undefined =>
    [
      () => new notices.ChangeGroupNameNotification(operator, value),
      () => new notices.ChangeGroupPortraitNotification(operator),
      () => new notices.ModifyGroupExtraNotification(operator, value),
      () => new notices.GroupMuteNotificationContent(operator, Number(value)),
      () => new notices.GroupJoinTypeNotificationContent(operator, Number(value)),
      () => new notices.GroupPrivateChatNotificationContent(operator, Number(value)),
    ][field]?.()

  // ——— Settings and presence

  const settings = (person: string) => query<WireSetting>('SELECT scope, key, value FROM im_setting WHERE person = ?').all(person)
  const setting = (person: string, scope: number, key: string) =>
    query<{ value: string }>('SELECT value FROM im_setting WHERE person = ? AND scope = ? AND key = ?').get(person, scope, key)?.value
  const setSetting = (person: string, { scope, key, value }: WireSetting) => {
    if (value === '') query('DELETE FROM im_setting WHERE person = ? AND scope = ? AND key = ?').run(person, scope, key)
    else query('INSERT OR REPLACE INTO im_setting VALUES (?, ?, ?, ?)').run(person, scope, key, value)
  }
  const receipts = (person: string) => setting(person, UserSettingScope.DisableReceipt, '') !== '1'

  /** Everybody reads a new message within moments: the group hears of all of them at once. */
  const readInGroup = gather(all => {
    const marks = new Map<string, string[]>()
    for (const [id, reader] of [...all].map(it => it.split(' '))) marks.set(id, [...(marks.get(id) ?? []), reader])
    for (const [id, readers] of marks) {
      const conversation = { type: 1, target: id, line: 0 }
      tellGroup(id, { say: 'read', reads: readers.map(userId => ({ userId, conversation, time: mail.place(userId, `g ${id}`)?.readTime ?? 0 })) })
    }
  })

  const presence = openPresence({ devices, isColleague: people.isColleague, tell })

  // ——— Coming and going

  const close = (device: Device, status?: number) => {
    const own = devices.get(device.person)
    if (!own?.delete(device)) return
    if (!own.size) devices.delete(device.person)
    if (status !== undefined) tell(device, { say: 'bye', status })
    device.socket.close()
    presence.left(device)
  }

  const catchUp = (device: Device, position: number) => {
    if (device.socket.readyState !== 1) return
    flush()
    const { letters, changes, full } = mail.missed(device.person, position, pageOfMissed)
    // Two lists with one counter: beyond the shorter one the other may hide something.
    const ends = [letters.at(-1)?.uid, changes.at(-1)?.id].filter(it => it !== undefined)
    const upTo = full ? Math.min(...(ends.length ? ends : [mail.last()])) : mail.last()
    device.catching = full
    tell(device, {
      say: 'batch',
      messages: letters.filter(letter => letter.uid <= upTo).map(letter => mail.seen(device.person, letter)),
      changes: changes
        .filter(change => change.id <= upTo)
        .flatMap(({ kind, uid, operator }): WireChange[] => {
          if (kind === 'deleted') return [{ kind, uid: String(uid) }]
          const letter = mail.find(uid)
          if (!letter || !sees(device.person, letter)) return []
          const message = mail.seen(device.person, letter)
          return [kind === 'recalled' ? { kind, operator, message } : { kind: 'updated', message }]
        }),
      position: upTo,
      more: full,
    })
    if (full) setImmediate(catchUp, device, upTo)
  }

  const welcome = (socket: WebSocket, line: Duplex, token: ImToken, asked: Question<'hello'>): [Device, Welcome] | number => {
    const account = staff.accounts.get(token.userId)
    if (!account || account.state !== 'active') return -3
    if (tokens.isReplaced(token)) return -7
    const person = account.imId
    const own = devices.get(person) ?? new Set<Device>()
    for (const other of [...own]) {
      if (other.clientId === token.clientId) close(other)
      else if (kindOf(other.platform) === kindOf(token.platform)) {
        tokens.end(token.userId, other.clientId)
        close(other, -7)
      }
    }
    const device: Device = {
      socket,
      line,
      person,
      userId: account.id,
      clientId: token.clientId,
      platform: token.platform,
      token: asked.token,
      heard: Date.now(),
      catching: true,
      watched: new Map(),
    }
    devices.set(person, (devices.get(person) ?? new Set()).add(device))
    presence.came(device)
    flush()
    const anew = !asked.position || mail.missedTooMuch(person, asked.position)
    const since = anew ? 0 : asked.records
    const own_ = groups.of(person).filter(group => Math.max(group.updateDt, group.memberUpdateDt) > since)
    return [
      device,
      {
        userId: person,
        serverTime: Date.now(),
        position: anew ? mail.last() : asked.position,
        receipts: true,
        ice: ice(),
        users: people.since(person, since),
        groups: own_,
        members: Object.fromEntries(own_.map(({ target }) => [target, [...groups.members(target).values()]])),
        friends: people.friends(person),
        settings: settings(person),
        reads: mail.reads(person, since),
        conversations: anew ? mail.snapshot(person) : undefined,
        more: !anew,
      },
    ]
  }

  // ——— What devices ask

  const mayTalk = (person: string, conversation: ConversationKey) => {
    if (conversation.type === 1) {
      const { type } = memberOf(conversation.target, person)
      const isMuted = type === muted || (groupOf(conversation.target).mute && ![manager, owner, allowed].includes(type))
      if (isMuted) refuse(refusal.muted)
    } else if (conversation.type !== 0) refuse(refusal.notSupported)
    else if (!people.isColleague(conversation.target) && !people.find(conversation.target)) refuse(refusal.notFound)
  }

  const visible = (person: string, uid: string): Letter => {
    const letter = mail.find(uid)
    return letter && sees(person, letter) ? letter : refuse(refusal.notFound)
  }
  /** What the office itself says stays as it was said. */
  const changeable = (person: string, uid: string): Letter => {
    const letter = visible(person, uid)
    return isServerOnly(letter.content.type) ? refuse(refusal.noRight) : letter
  }
  const fits = (content: WirePayload) => JSON.stringify(content).length > largestPayload && refuse(refusal.tooLarge)

  type Reply<Name extends AskName> = (answer: Answer<Name> | { error: number }) => void

  /** Asked all the time: these share their way to the disk, and answer once they are there. */
  const often = {
    send({ key, conversation, content, to }: Question<'send'>, { person }: Device, reply: Reply<'send'>) {
      if (isServerOnly(content.type)) refuse(refusal.badRequest)
      fits(content)
      mayTalk(person, conversation)
      let letter: Letter
      let isNew = false
      soon({
        write() {
          const known = mail.byKey(person, key)
          isNew = !known
          letter = known ?? write(person, conversation, content, { key, receivers: to?.length ? to : undefined })
        },
        done() {
          if (letter.flag !== PersistFlag.Transparent) begun.add(letter.talk)
          reply({ uid: String(letter.uid), time: letter.time })
          if (isNew) deliver(letter)
        },
        failed: () => reply({ error: refusal.serverFault }),
      })
    },

    read({ conversation, time: asked }: Question<'read'>, device: Device, reply: Reply<'read'>) {
      const { person } = device
      const talk = talkOf(person, conversation)
      const time = Math.min(asked, Date.now())
      let before: number | undefined
      soon({
        write() {
          before = mail.place(person, talk)?.readTime
          mail.markRead(person, talk, time)
        },
        done() {
          reply({})
          if (before === undefined || before === time) return
          tellPerson(person, { say: 'read', reads: [{ userId: person, conversation: keyOf(person, talk), time }] }, device)
          // Going back marks the conversation unread, on the user's own devices only.
          if (time < before || !receipts(person)) return
          if (conversation.type === 1) readInGroup(`${conversation.target} ${person}`)
          else for (const other of mail.people(talk)) if (other !== person) tellPerson(other, { say: 'read', reads: [{ userId: person, conversation: keyOf(other, talk), time }] })
        },
        failed: () => reply({ error: refusal.serverFault }),
      })
    },

    setting(asked: Question<'setting'>, device: Device, reply: Reply<'setting'>) {
      soon({
        write: () => setSetting(device.person, asked),
        done() {
          reply({})
          tellPerson(device.person, { say: 'setting', settings: [asked] }, device)
        },
        failed: () => reply({ error: refusal.serverFault }),
      })
    },
  }

  type Answers = { [Name in Exclude<AskName, 'hello' | 'goodbye' | keyof typeof often>]: (asked: Question<Name>, device: Device) => Answer<Name> }

  const answers: Answers = {
    ping: () => ({ serverTime: Date.now() }),

    recall({ uid }, { person }) {
      const found = visible(person, uid)
      // Asked again after a lost answer.
      if (found.content.type === 80 && found.content.content === person) return { message: mail.seen(person, found) }
      const letter = changeable(person, uid)
      const inGroup = letter.talk.startsWith('g ')
      const own = letter.sender === person && Date.now() - letter.time < recallWindow
      if (!own && !(inGroup && [manager, owner].includes(memberOf(letter.talk.slice(2), person).type)))
        refuse(letter.sender === person ? refusal.tooLate : refusal.noRight)
      const { content } = letter
      const content80: WirePayload = {
        type: 80,
        content: person,
        binaryContent: Buffer.from(uid).toString('base64'),
        extra: JSON.stringify({ s: letter.sender, t: content.type, ts: letter.time, sc: content.searchableContent, c: content.content, e: content.extra }),
      }
      const id = atomic(() => mail.change(letter, 'recalled', person, content80))
      const recalled = { ...letter, content: content80 }
      tellChange(letter, id, other => ({ kind: 'recalled', operator: person, message: mail.seen(other, recalled) }))
      return { message: mail.seen(person, recalled) }
    },

    delete({ uid }, { person }) {
      const letter = changeable(person, uid)
      if (letter.sender !== person) refuse(refusal.noRight)
      const id = atomic(() => mail.change(letter, 'deleted', person))
      tellChange(letter, id, () => ({ kind: 'deleted', uid }))
      return {}
    },

    update({ uid, content }, { person }) {
      const letter = changeable(person, uid)
      fits(content)
      if (letter.sender !== person || content.type !== letter.content.type) refuse(refusal.noRight)
      const id = atomic(() => mail.change(letter, 'updated', person, content))
      tellChange(letter, id, other => ({ kind: 'updated', message: mail.seen(other, { ...letter, content }) }))
      return {}
    },

    history({ conversation, before, count, types }, { person }) {
      const letters = mail.history(person, talkOf(person, conversation), Number(before), Math.min(count, 200), types)
      return { messages: letters.map(letter => mail.seen(person, letter)) }
    },
    message: ({ uid }, { person }) => ({ message: mail.seen(person, visible(person, uid)) }),

    users: ({ ids }, { person }) => ({ users: ids.slice(0, 500).flatMap(id => people.find(id) ?? []).map(user => people.shownTo(person, user)) }),
    /** Also those that the asker has left: the conversation still bears the name. */
    groups: ({ ids }, { person }) => ({ groups: ids.slice(0, 500).flatMap(id => (mail.place(person, `g ${id}`) ? (groups.find(id) ?? []) : [])) }),
    members: ({ groupId }, { person }) => (memberOf(groupId, person), { members: [...groups.members(groupId).values()] }),
    searchUsers: ({ word, page }, { person }) => ({ users: word.trim() ? people.search(person, word.trim(), page) : [] }),

    createGroup: ({ name, portrait, extra, type, members, notice }, { person }) =>
      atomic(() => {
        const id = `g${mail.nextUid().toString(36)}`
        const others = [...new Set(members)].filter(member => member !== person)
        if (!others.length || others.length > 500) refuse(refusal.badRequest)
        const now = Date.now()
        const group: WireGroup = {
          target: id,
          name: name.slice(0, 60),
          portrait,
          owner: person,
          type,
          memberCount: 0,
          extra,
          mute: 0,
          joinType: 2,
          privateChat: 0,
          searchable: 0,
          updateDt: now,
          memberUpdateDt: now,
        }
        const since = mail.last()
        enterGroup(id, [person, ...others], since)
        groups.put(id, person, { type: owner, createDt: now - 1 })
        groups.save(group)
        tellOf(id)
        tellMembers(id)
        announce(id, person, Object.assign(new notices.CreateGroupNotification(person, group.name), { extra: notice?.extra }))
        return { groupId: id }
      }),

    addMembers: ({ groupId, members, extra }, { person }) =>
      atomic(() => {
        const group = groupOf(groupId)
        const { type } = memberOf(groupId, person)
        if (group.type === 1 && group.joinType === 2 && ![manager, owner].includes(type)) refuse(refusal.noRight)
        const added = members.filter(member => !groups.members(groupId).has(member))
        if (groups.members(groupId).size + added.length > 500) refuse(refusal.tooLarge)
        if (!added.length) return {}
        enterGroup(groupId, added, mail.last(), extra)
        groups.save({ ...group, memberUpdateDt: Date.now() })
        tellOf(groupId)
        tellMembers(groupId)
        announce(groupId, person, new notices.AddGroupMemberNotification(person, added))
        return {}
      }),

    removeMembers: ({ groupId, members }, { person }) =>
      atomic(() => {
        leads(groupId, person)
        const gone = members.filter(member => groups.members(groupId).has(member))
        if (!gone.length) refuse(refusal.notMember)
        // Only the owner sends a manager away.
        const spared = memberOf(groupId, person).type === owner ? [owner] : [owner, manager]
        if (gone.some(member => spared.includes(memberOf(groupId, member).type))) refuse(refusal.noRight)
        leaveGroup(groupId, gone, new notices.KickoffGroupMemberNotification(person, gone), person)
        return {}
      }),

    quitGroup: ({ groupId }, { person }) =>
      atomic(() => {
        const { type } = memberOf(groupId, person)
        leaveGroup(groupId, [person], new notices.QuitGroupNotification(person), person)
        if (type === owner) {
          const heir = [...groups.members(groupId).values()].sort((a, b) => (b.type === manager ? 1 : 0) - (a.type === manager ? 1 : 0))[0]
          if (heir) {
            groups.put(groupId, heir.memberId, { type: owner })
            groups.save({ ...groupOf(groupId), owner: heir.memberId })
          } else groups.end(groupId)
        }
        after(() => tellPerson(person, { say: 'groups', groups: [], gone: [groupId] }))
        return {}
      }),

    dismissGroup: ({ groupId }, { person }) =>
      atomic(() => {
        if (memberOf(groupId, person).type !== owner) refuse(refusal.noRight)
        const everybody = [...groups.members(groupId).keys()]
        const letter = announce(groupId, person, new notices.DismissGroupNotification(person), everybody)
        for (const member of everybody) mail.leave(member, `g ${groupId}`, letter.uid)
        groups.end(groupId)
        after(() => tellPerson(person, { say: 'groups', groups: [], gone: [groupId] }))
        return {}
      }),

    modifyGroup: ({ groupId, field, value }, { person }) =>
      atomic(() => {
        leads(groupId, person)
        const name = fields[field] ?? refuse(refusal.badRequest)
        if (name === 'name' && !value.trim()) refuse(refusal.badRequest)
        if (field > 2 && !/^[012]$/.test(value)) refuse(refusal.badRequest)
        groups.save({ ...groupOf(groupId), [name]: field > 2 ? Number(value) : value.slice(0, 2000) })
        tellOf(groupId)
        const notice = noticeOf(field, person, value)
        if (notice) announce(groupId, person, notice)
        return {}
      }),

    transferGroup: ({ groupId, owner: heir }, { person }) =>
      atomic(() => {
        if (memberOf(groupId, person).type !== owner) refuse(refusal.noRight)
        memberOf(groupId, heir)
        groups.put(groupId, person, { type: 0 })
        groups.put(groupId, heir, { type: owner })
        groups.save({ ...groupOf(groupId), owner: heir, memberUpdateDt: Date.now() })
        tellOf(groupId)
        tellMembers(groupId)
        announce(groupId, person, new notices.TransferGroupOwnerNotification(person, heir))
        return {}
      }),

    setMemberType: ({ groupId, members, role }, { person }) =>
      atomic(() => {
        leads(groupId, person)
        const before = members.map(member => memberOf(groupId, member).type)
        if ((role === manager || before.includes(manager)) && memberOf(groupId, person).type !== owner) refuse(refusal.noRight)
        if (before.includes(owner) || ![0, manager, muted, allowed].includes(role)) refuse(refusal.badRequest)
        for (const member of members) groups.put(groupId, member, { type: role })
        groups.save({ ...groupOf(groupId), memberUpdateDt: Date.now() })
        tellMembers(groupId)
        const was = role || before[0]
        const set = role ? 1 : 0
        announce(
          groupId,
          person,
          was === muted
            ? new notices.MuteGroupMemberNotificationContent(person, set, members)
            : was === allowed
              ? new notices.AllowGroupMemberNotificationContent(person, set, members)
              : new notices.GroupSetManagerNotificationContent(person, set, members),
        )
        return {}
      }),

    memberAlias: ({ groupId, memberId, alias, extra }, { person }) =>
      atomic(() => {
        if (memberId !== person) leads(groupId, person)
        memberOf(groupId, memberId)
        groups.put(groupId, memberId, { ...(alias === undefined ? {} : { alias: alias.slice(0, 40) }), ...(extra === undefined ? {} : { extra }) })
        groups.save({ ...groupOf(groupId), memberUpdateDt: Date.now() })
        tellMembers(groupId)
        for (const notice of [
          alias !== undefined && new notices.ModifyGroupAliasNotification(person, alias),
          extra !== undefined && new notices.ModifyGroupMemberExtraNotification(person, extra),
        ])
          if (notice) announce(groupId, person, Object.assign(notice, memberId === person ? {} : { memberId }))
        return {}
      }),

    modifyMe: () => refuse(refusal.notSupported),

    watch({ users, groups: ids, seconds }, { person, watched }) {
      const mates = ids.flatMap(id => (groups.members(id).has(person) ? [...groups.members(id).keys()] : []))
      const known = users.filter(user => people.isColleague(person) || mail.place(person, talkOf(person, { type: 0, target: user, line: 0 })))
      const wanted = [...known, ...mates].slice(0, 1000)
      for (const user of wanted) {
        if (seconds) watched.set(user, Date.now() + seconds * 1000)
        else watched.delete(user)
      }
      return { states: seconds ? wanted.map(presence.state) : [] }
    },
  }

  const connect = (socket: WebSocket, line: Duplex) => {
    let device: Device | undefined
    const strangers = setTimeout(() => !device && socket.close(), 10_000)
    socket.on('message', data => {
      let frame: { n: number; ask: AskName } | null
      try {
        frame = JSON.parse(String(data))
      } catch {
        return socket.close()
      }
      if (!frame) return socket.close()
      const { n, ask } = frame
      const reply = (answer: object) => {
        const text = JSON.stringify({ re: n, ...answer })
        if (device) tell(device, text)
        else if (socket.readyState === 1) socket.send(text)
      }
      try {
        if (!Object.hasOwn(questions, ask)) return reply({ error: refusal.notSupported })
        const question = questions[ask].safeParse(frame)
        if (!question.success) return reply({ error: refusal.badRequest })
        if (ask === 'hello') {
          const asked = question.data as Question<'hello'>
          const token = tokens.find(asked.token)
          const met = token && token.clientId === asked.clientId ? welcome(socket, line, token, asked) : -1
          if (typeof met === 'number') {
            socket.send(JSON.stringify({ say: 'bye', status: met } satisfies Say))
            return socket.close()
          }
          clearTimeout(strangers)
          device = met[0]
          reply(met[1])
          if (met[1].more) catchUp(device, asked.position)
          else device.catching = false
          return
        }
        if (!device) return socket.close()
        device.heard = Date.now()
        if (Object.hasOwn(often, ask)) return (often[ask as keyof typeof often] as (asked: unknown, device: Device, reply: (answer: object) => void) => void)(question.data, device, reply)
        if (ask === 'goodbye') {
          if ((question.data as Question<'goodbye'>).session) tokens.end(device.userId, device.clientId)
          return close(device)
        }
        const answer = answers[ask as keyof Answers] as (asked: unknown, device: Device) => object
        reply(answer(question.data, device))
      } catch (error) {
        if (!(error instanceof Refused)) console.error('im', ask, error)
        reply({ error: error instanceof Refused ? error.code : refusal.serverFault })
      }
    })
    socket.on('close', () => {
      clearTimeout(strangers)
      if (device) close(device)
    })
    socket.on('error', () => socket.terminate())
  }

  const sweep = setInterval(() => {
    const old = Date.now() - silence
    for (const connected of [...devices.values()]) for (const device of [...connected]) if (device.heard < old) close(device)
  }, 20_000)
  sweep.unref()

  let toldFriends = ''
  const tellOfPeople = gather(changed => {
    const users = [...changed].flatMap(person => people.find(person) ?? [])
    const text = Buffer.from(JSON.stringify({ say: 'users', users } satisfies Say))
    // One list for everybody, but for their own name in it.
    const friends = people.colleagues().map(uid => `,"${uid}"`).join('')
    for (const [person, connected] of devices)
      for (const device of connected)
        if (people.isColleague(person)) {
          tell(device, text)
          if (friends !== toldFriends) tell(device, `{"say":"friends","friends":[${friends.replace(`,"${person}"`, '').slice(1)}]}`)
        } else if (changed.has(person)) {
          tell(device, { say: 'users', users: users.filter(({ uid }) => uid === person) })
          tell(device, { say: 'friends', friends: [] })
        }
    toldFriends = friends
  })

  staff.onChange(userId => {
    const person = people.changed(userId)
    if (!person) return
    if (staff.accounts.get(userId)?.state !== 'active') for (const device of [...(devices.get(person) ?? [])]) close(device, -3)
    tellOfPeople(person)
  })

  return {
    connect,
    people,
    groups,
    /** A message that the office itself sends: part of its transaction, told once that is on disk. */
    send(sender: string, conversation: ConversationKey, content: WirePayload) {
      const letter = allOrNothing(() => write(sender, conversation, content))
      after(() => deliver(letter))
    },
    /** Tells all devices of somebody. */
    say: (userId: number, frame: Say) => tellPerson(staff.accounts.get(userId)?.imId ?? '', frame),
    /** Ends somebody's messaging, on one device or on all. */
    end(userId: number, clientId?: string) {
      tokens.end(userId, clientId)
      const person = staff.accounts.get(userId)?.imId ?? ''
      for (const device of [...(devices.get(person) ?? [])]) if (clientId === undefined || device.clientId === clientId) close(device, -1)
    },
  }
}
