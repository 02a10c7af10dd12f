import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { MessageContentType as Type } from '~/model/im/constants'
import {
  type AskName,
  type ConversationKey,
  largestFrame,
  type Question,
  refusal,
  type Say,
  type Welcome,
  type WirePayload,
} from '~/model/im/wire'
import type { ReadThread } from '../core/jobs/readThread'
import type { Store } from '../core/data/database'
import type { Files } from '../core/data/files'
import { type AccountLimits, allowances } from '../core/requests/accountLimits'
import type { Push } from '../core/notices/push'
import { nowWorkingFor } from '../core/jobs/slowWork'
import { openPersonQueues } from '../core/requests/personQueues'
import { readJson } from '~/model/records/json'
import type { Staff } from '../core/people/staff'
import type { RequestHandlers } from './phones/requestHandlers'
import { openCalls } from './calls/calls'
import { openFirstLoad } from './messages/firstLoad'
import { type Device, openConnectedPhones, Written } from './phones/connectedPhones'
import { openPushToTalk } from './calls/pushToTalk'
import { tellTogether } from './phones/tellTogether'
import { openGroups } from './groups/groups'
import { keyOf, type StoredMessage, openMessageStore, talkOf } from './messages/messageStore'
import { openMessageFiles } from './messages/messageFiles'
import { openGroupChanges } from './groups/groupChanges'
import { openSendingLimit } from './phones/sendingLimit'
import { openPeople } from './people/people'
import { requestSchemas } from './phones/requestSchemas'
import { RefusedRequest, refuse } from './phones/refusedRequest'
import { openGroupedWrites } from './messages/groupedWrites'
import { searchMessages } from './messages/messageSearch'
import { openUserSettings } from './people/userSettings'
import { openMessages, type Reply } from './messages/messages'
import type { ImToken, openTokens } from './phones/tokens'
import { openClosedPhones } from './phones/closedPhones'

interface Parts {
  store: Store
  staff: Staff
  accountLimits: AccountLimits
  files: Files
  inReadThread: ReadThread
  push: Push
  tokens: ReturnType<typeof openTokens>
  /** One transaction; what `after` collects follows once it is on disk. */
  atomic<T>(work: () => T): T
  after(tell: () => void): void
  ice(): Welcome['ice']
}

/** Also for whoever has had the day's measure. */
const always = new Set<AskName>(['ping', 'device', 'ice'])
/** A first frame needs no more, and nobody knows yet who sends it. */
const longestHello = 4096
/** So much of a line may wait for its answers, in bytes and with something for each ask: the next ones are read after them. */
const [mostWaiting, eachAsk] = [64_000, 300]
/** Bytes that a change of a group leaves, besides what it says: its members read of it. */
const eachChange = 1000
const kindOf = (platform: number) => (platform === 8 || platform === 9 ? 'pad' : 'phone')
const ownerOf = ({ clientId, userId, platform }: Device) => ({ clientId, userId, kind: kindOf(platform) })

export const openService = ({
  store,
  staff,
  accountLimits,
  files,
  inReadThread,
  push,
  tokens,
  atomic,
  after,
  ice,
}: Parts) => {
  const userSettings = openUserSettings(store)
  const messageStore = openMessageStore(store)
  const messageFiles = openMessageFiles({ store, staff, files })
  const people = openPeople({ store, staff, messageStore })
  const groups = openGroups(store)
  const devices = openConnectedPhones(people.isColleague)
  const groupedWrites = openGroupedWrites({ store, together: devices.together })
  const messages = openMessages({
    accountLimits,
    messageStore,
    messageFiles,
    people,
    groups,
    userSettings,
    devices,
    groupedWrites,
    atomic,
    sent: (letter, device) => told(letter, device.clientId),
  })
  const groupChanges = openGroupChanges({ messageStore, people, groups, devices, atomic, messages, after })
  const firstLoad = openFirstLoad({ messageStore, people, groups })
  const personQueues = openPersonQueues(Infinity, (userId, ms) => accountLimits.pay(userId as number, ms))
  const sendingLimit = openSendingLimit()
  const closedPhones = openClosedPhones({ push, staff, messageStore, people, groups, userSettings, devices })

  /** A message that the office itself sends: part of its transaction, told once that is on disk. */
  const send = (sender: string, conversation: ConversationKey, content: WirePayload) => {
    const letter = atomic(() => messages.write(sender, conversation, content))
    after(() => {
      messages.deliver(letter)
      told(letter)
    })
  }
  const calls = openCalls({
    recent: messageStore.calls,
    isHere: (person, clientId) => devices.of(person).some(device => !clientId || device.clientId === clientId),
    belongs: (person, place) =>
      people.isActive(person) && (!place.startsWith('g ') || groups.members(place.slice(2)).has(person)),
    hasLeft: (person, clientId) => !tokens.isGood(staff.accounts.first({ imId: person })?.id ?? 0, clientId),
    record: messages.rewrite,
    say: (person, place, content) => send(person, keyOf(person, place), content),
    ring: closedPhones.ring,
  })
  const told = (letter: StoredMessage, clientId?: string) => {
    calls.hear(letter, clientId)
    closedPhones.message(letter, messages.receivers(letter))
  }

  const welcome = (
    socket: WebSocket,
    line: Duplex,
    token: ImToken,
    asked: Question<'hello'>,
  ): [Device, Welcome] | number => {
    const account = staff.accounts.get(token.userId)
    if (!account || account.state !== 'active') return -3
    if (tokens.isReplaced(token)) return -7
    const person = account.imId
    for (const other of devices.of(person)) {
      if (other.clientId === token.clientId) devices.close(other)
      else if (kindOf(other.platform) === kindOf(token.platform)) {
        tokens.end(token.userId, other.clientId)
        devices.close(other, -7)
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
      unpacks: !!asked.unpacks,
    }
    devices.add(device)
    push.came(ownerOf(device))
    if (asked.deviceToken) push.put(ownerOf(device), asked.deviceToken)
    const anew = !asked.position || messageStore.missedTooMuch(person, asked.position)
    // What a device was told of before its records were all there is as old as its first conversations.
    const since = asked.records || (asked.rest ? messageStore.timeOf(asked.rest.upTo) : 0)
    const changed = anew && !since ? [] : groups.of(person, since)
    const isNew = people.isNew(person, asked.records)
    device.catching = !anew
    return [
      device,
      {
        userId: person,
        serverTime: Date.now(),
        records: isNew ? undefined : Date.now(),
        position: anew ? messageStore.last() : asked.position,
        receipts: true,
        ice: ice(),
        users: people.since(person, asked.records),
        groups: changed,
        members: Object.fromEntries(changed.map(({ target }) => [target, [...groups.members(target).values()]])),
        friends: isNew ? [] : people.friends(person),
        settings: userSettings.of(person),
        reads: anew && !since ? [] : messageStore.reads(person, since),
        rest: anew ? firstLoad.all() : asked.rest,
        calls: calls.of(person).map(letter => messageStore.seen(person, letter)),
        pushKey: push.keyFor(device.clientId),
        more: true,
      },
    ]
  }

  /** The same for everybody who comes, until somebody changes. */
  let staffFrames: Written[] | undefined
  const everybody = () => {
    if (staffFrames) return staffFrames
    const users = people.everybody()
    const parts = Array.from({ length: Math.ceil(users.length / 1000) }, (_, at) =>
      users.slice(at * 1000, at * 1000 + 1000),
    )
    return (staffFrames = parts.map(part => new Written({ say: 'users', users: part })))
  }

  /** What follows the welcome: first what the user looks at, then all the rest. */
  const introduce = function* (
    device: Device,
    { position, records, rest, serverTime }: Welcome,
  ): Generator<Say | Written, void> {
    const { person } = device
    if (device.catching) yield* messages.missed(device, position)
    let hasFriends = false
    const pages =
      rest && firstLoad.tell(person, rest, uid => hasFriends && people.isColleague(person) && people.isColleague(uid))
    const first = pages?.next()
    if (first?.value) yield first.value
    if (!records) {
      yield* everybody()
      yield { say: 'friends', friends: people.friends(person), records: serverTime }
    }
    hasFriends = true
    if (pages) yield* pages
  }

  const searching = new Set<string>()

  const often = {
    ...messages.often,
    send(asked: Question<'send'>, device: Device, reply: Reply<'send'>) {
      const { content, conversation } = asked
      if (
        content.type === Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT &&
        !calls.mayAdd(device.person, talkOf(device.person, conversation), content.content)
      )
        refuse(refusal.noRight)
      messages.often.send(asked, device, reply)
    },
    search({ word, conversation }: Question<'search'>, { person, userId }: Device, reply: Reply<'search'>) {
      if (searching.has(person)) refuse(refusal.tooLarge)
      if (accountLimits.take(userId, 'reading', 0) < 0) refuse(refusal.tooMuch)
      searching.add(person)
      void inReadThread(
        searchMessages,
        { person, talk: conversation ? talkOf(person, conversation) : null, word },
        userId,
      )
        .then(uids => messageStore.some(uids).map(letter => messageStore.seen(person, letter)))
        .then(
          messages => reply({ messages }),
          error => {
            console.error('im search', error)
            reply({ error: refusal.serverFault })
          },
        )
        .finally(() => searching.delete(person))
    },
    setting(asked: Question<'setting'>, device: Device, reply: Reply<'setting'>) {
      if (!userSettings.hasRoom(device.person, asked)) refuse(refusal.tooLarge)
      groupedWrites.soon({
        person: device.person,
        write: () => userSettings.put(device.person, asked),
        done() {
          reply({})
          devices.tellPerson(device.person, { say: 'setting', settings: [asked] }, device)
        },
        failed: () => reply({ error: refusal.serverFault }),
      })
    },
  }

  const answers: RequestHandlers = {
    ...messages.answers,
    ...groupChanges.answers,
    ping(_, { token }) {
      tokens.keep(token)
      return { serverTime: Date.now() }
    },
    ...openPushToTalk({ devices, peopleIn: place => messages.receivers({ talk: place }), mayTalk: messages.mayTalk }),
    ice: () => ({ ice: ice() }),
    device({ hidden, deviceToken, call }, device) {
      if (call !== undefined) calls.isIn(device, call)
      device.hidden = hidden ?? device.hidden
      if (deviceToken) push.put(ownerOf(device), deviceToken)
      return {}
    },

    users: ({ ids }, { person }) => ({
      users: ids
        .slice(0, 500)
        .flatMap(id => (people.reaches(person, id) ? (people.find(id) ?? []) : []))
        .map(user => people.shownTo(person, user)),
    }),
    /** Also those that the asker has left: the conversation still bears the name. */
    groups: ({ ids }, { person }) => ({
      groups: ids.slice(0, 500).flatMap(id => (messageStore.place(person, `g ${id}`) ? (groups.find(id) ?? []) : [])),
    }),
    members: ({ groupId }, { person }) => (
      groups.memberOf(groupId, person),
      { members: [...groups.members(groupId).values()] }
    ),
    searchUsers: ({ word, page }, { person }) => ({
      users: word.trim() ? people.search(person, word.trim(), page) : [],
    }),

    modifyMe: () => refuse(refusal.notSupported),

    watch({ users, groups: ids, seconds }, { person, watched }) {
      const mates = ids.flatMap(id => (groups.members(id).has(person) ? [...groups.members(id).keys()] : []))
      const known = users.filter(
        user =>
          people.isColleague(person) || messageStore.place(person, talkOf(person, { type: 0, target: user, line: 0 })),
      )
      const wanted = [...known, ...mates].slice(0, 1000)
      for (const user of wanted) {
        if (seconds) watched.set(user, Date.now() + seconds * 1000)
        else watched.delete(user)
      }
      return { states: seconds ? wanted.map(devices.state) : [] }
    },
  }

  const answer = (ask: AskName, question: unknown, device: Device, reply: (answer: object) => void) => {
    nowWorkingFor(`the message service's "${ask}"`)
    try {
      if (Object.hasOwn(often, ask))
        (often[ask as keyof typeof often] as (asked: unknown, device: Device, reply: (answer: object) => void) => void)(
          question,
          device,
          reply,
        )
      else {
        if (!always.has(ask) && accountLimits.take(device.userId, 'busy', 0) < 0) refuse(refusal.tooMuch)
        if (
          Object.hasOwn(groupChanges.answers, ask) &&
          accountLimits.take(device.userId, 'written', eachChange + JSON.stringify(question).length) < 0
        )
          refuse(refusal.tooMuch)
        groupedWrites.settle(device.person)
        reply((answers[ask as keyof RequestHandlers] as (asked: unknown, device: Device) => object)(question, device))
      }
    } catch (error) {
      if (!(error instanceof RefusedRequest)) console.error('im', ask, error)
      reply({ error: error instanceof RefusedRequest ? error.code : refusal.serverFault })
    }
  }

  const connect = (socket: WebSocket, line: Duplex) => {
    let device: Device | undefined
    const strangers = setTimeout(() => !device && socket.close(), 10_000)
    /** Since a device last said something: whoever says nothing, a million times over, keeps the others from being heard. */
    let [silent, empty] = [0, 0]
    line.on(
      'data',
      (bytes: Buffer) =>
        void ((silent += bytes.length) > (device ? 2 * largestFrame : longestHello) && socket.terminate()),
    )
    const hearNothing = () => void (++empty > allowances.line.empty && socket.terminate())
    socket.on('ping', hearNothing)
    socket.on('pong', hearNothing)

    const greet = (asked: Question<'hello'>, reply: (answer: object) => void) => {
      const begun = performance.now()
      const token = tokens.find(asked.token)
      if (token && accountLimits.take(token.userId, 'busy', 0) < 0) return socket.close()
      const met = token && token.clientId === asked.clientId ? welcome(socket, line, token, asked) : -1
      if (typeof met === 'number') {
        socket.send(JSON.stringify({ say: 'bye', status: met } satisfies Say))
        return socket.close()
      }
      clearTimeout(strangers)
      device = met[0]
      reply(met[1])
      accountLimits.pay(device.userId, performance.now() - begun)
      devices.tellInParts(device, introduce(device, met[1]))
    }

    let brakes = 0
    const brake = () => {
      if (!brakes++) socket.pause()
      return () => void (--brakes || socket.resume())
    }
    let waiting = 0
    let release: (() => void) | undefined
    const settle = (weight: number) => {
      waiting -= weight
      if (!waiting) release = void release?.()
    }

    const hear = (data: Buffer) => {
      if (device) silent = empty = 0
      const frame = readJson(data) as { n: number; ask: AskName } | null | undefined
      if (!frame) return socket.close()
      const { n, ask } = frame
      const weight = data.length + eachAsk
      waiting += weight
      if (waiting > mostWaiting) release ??= brake()
      const reply = (answer: object) => {
        // What was wrong is answered at once, but has cost its time, too.
        setImmediate(settle, weight)
        const text = JSON.stringify({ re: n, ...answer })
        if (device) devices.tell(device, text)
        else if (socket.readyState === 1) socket.send(text)
      }
      if (device) {
        device.heard = Date.now()
        const ahead = sendingLimit(device.person, data.length, accountLimits.of(device.userId).weight)
        if (ahead) setTimeout(brake(), ahead)
      }
      if (!Object.hasOwn(requestSchemas, ask)) return reply({ error: refusal.notSupported })
      nowWorkingFor(`the message service's "${ask}"`)
      const question = requestSchemas[ask].safeParse(frame)
      if (!question.success) return reply({ error: refusal.badRequest })
      if (ask === 'hello') return greet(question.data as Question<'hello'>, reply)
      if (!device) return socket.close()
      if (ask === 'goodbye') {
        if ((question.data as Question<'goodbye'>).session) tokens.end(device.userId, device.clientId)
        return devices.close(device)
      }
      const [asker, { data: asked }] = [device, question]
      if (Object.hasOwn(often, ask)) answer(ask, asked, asker, reply)
      else personQueues(asker.userId, () => answer(ask, asked, asker, reply))
    }
    socket.on('message', (data: Buffer) => {
      try {
        hear(data)
      } catch (error) {
        // A full disk, say: that ends one line, not the office.
        console.error('im', error)
        socket.close()
      }
    })
    socket.on('close', () => {
      clearTimeout(strangers)
      if (device) devices.close(device)
    })
    socket.on('error', () => socket.terminate())
  }

  let toldFriends = ''
  const tellOfPeople = tellTogether(changed => {
    const users = [...changed].flatMap(person => people.find(person) ?? [])
    const told = new Written({ say: 'users', users })
    const friends = new Written({ say: 'friends', friends: people.colleagues() })
    const areOthers = String(friends.text) !== toldFriends
    toldFriends = String(friends.text)
    for (const [person, connected] of devices.all)
      for (const device of connected)
        if (people.isColleague(person)) {
          devices.tell(device, told)
          if (areOthers) devices.tell(device, friends)
        } else if (changed.has(person)) {
          devices.tell(device, { say: 'users', users: users.filter(({ uid }) => uid === person) })
          devices.tell(device, { say: 'friends', friends: [] })
        }
  })

  staff.onChange(userId => {
    const { imId, state } = staff.accounts.get(userId) ?? {}
    const wasColleague = !!imId && people.isColleague(imId)
    const [person, ...namesakes] = people.changed(userId)
    staffFrames = undefined
    if (!person) return
    if (state !== 'active') for (const device of devices.of(person)) devices.close(device, -3)
    // Who is only locked out keeps their groups.
    if (state === 'active' && wasColleague && !people.isColleague(person)) groupChanges.quitAll(person)
    for (const one of [person, ...namesakes]) tellOfPeople(one)
  })

  return {
    connect,
    tellClosed: closedPhones.notice,
    people,
    groups,
    enter: messageStore.enter,
    messageFiles,
    send,
    /** Tells all devices of somebody. */
    say: (userId: number, frame: Say) => devices.tellPerson(staff.accounts.get(userId)?.imId ?? '', frame),
    /** Ends somebody's messaging, on one device or on all. */
    end(userId: number, clientId?: string) {
      tokens.end(userId, clientId)
      const person = staff.accounts.get(userId)?.imId ?? ''
      for (const device of devices.of(person))
        if (clientId === undefined || device.clientId === clientId) devices.close(device, -1)
    },
  }
}
