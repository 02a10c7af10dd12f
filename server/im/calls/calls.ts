import { CallByeMessageContent } from '~/model/im/callContents'
import { MessageContentType as Type } from '~/model/im/constants'
import { ringing } from '~/model/im/callLimits'
import { asked, type Call, type Calls, EndReason, follow, inside, isOver, withOutcome } from '~/model/im/callMembers'
import { writtenAt } from '~/model/im/messageTimeLimits'
import type { WirePayload } from '~/model/im/wire'
import { groupIdOf } from '../messages/chatIds'
import type { StoredMessage } from '../messages/messageStore'

interface Parts {
  /** The messages of calls since then, in order. */
  recent(since: number): StoredMessage[]
  /** Whether somebody's device is connected; any of theirs when none is named. */
  isHere(person: string, clientId?: string): boolean
  /** Whether somebody is still in the chat: neither sent away nor locked out. */
  belongs(person: string, chatId: string): boolean
  /** Logged out: this device won't come back into the call. */
  hasLeft(person: string, clientId: string): boolean
  /** Puts the outcome into the message that opened the call. */
  record(uid: string, change: (content: WirePayload) => WirePayload): void
  /** Sends in somebody's name. */
  say(person: string, chatId: string, content: WirePayload): void
  /** Calls the phones of somebody that nobody looks at, or only these; answers which were reached. */
  ring(person: string, call: Ring, devices?: string[]): string[]
}

export interface Ring {
  callId: string
  from: string
  chatId: string
  audioOnly: boolean
  /** Rings until then; absent once it is over. */
  until?: number
  isMissed?: boolean
}

interface Running {
  call: Call
  messages: StoredMessage[]
  /** The device with which somebody is in. */
  devices: Map<string, string>
  missing: Map<string, number>
  /** Whose closed phones were called, when last, and which. */
  rang: Map<string, { at: number; devices: string[] }>
}

/** A reloaded page or a tunnel. */
const patience = 15_000
/** An office that has just opened waits for all phones to find it again. */
const opening = 60_000
const ringAgain = 15_000
const longest = 6 * 60 * 60_000
/** Whoever comes back into a call is told all of its messages. */
export const longestOfCall = 4000
const mostOfCall = 100

/** What devices say in a running call. */
export const isSignal = (type: number) =>
  type > Type.VOIP_CONTENT_TYPE_START && type <= Type.VOIP_CONTENT_TYPE_MUTE_VIDEO
export const isFollowed = (type: number) =>
  type === Type.VOIP_CONTENT_TYPE_START || (isSignal(type) && type !== Type.VOIP_CONTENT_TYPE_SIGNAL)

/** The office follows each call from its messages, as the phones do: it writes the outcome, hangs up for who is gone, and calls closed phones. */
export const openCalls = ({ recent, isHere, belongs, hasLeft, record, say, ring }: Parts) => {
  const calls: Calls = new Map()
  const running = new Map<string, Running>()
  let timer: NodeJS.Timeout | undefined
  let trouble = ''
  const allBack = Date.now() + opening

  const outcome = ({ uid, connected }: Call, endTime?: number) =>
    record(uid, content => withOutcome(content, connected, endTime))

  /** Closed phones are called again and again while it rings, and hear once when it is over. */
  const ringAll = (
    { call: { callId, audioOnly, people }, rang, messages }: Running,
    waiting: string[],
    now: number,
  ) => {
    const invitation = messages.findLast(
      ({ content: { type } }) =>
        type === Type.VOIP_CONTENT_TYPE_START || type === Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT,
    )!
    const about = { callId, audioOnly, chatId: messages[0].chatId, from: invitation.sender }
    for (const person of waiting) {
      const { at, devices } = rang.get(person) ?? { at: 0, devices: [] }
      if (now - at < ringAgain) continue
      const reached = ring(person, { ...about, until: people.get(person)!.since + ringing })
      rang.set(person, { at: now, devices: [...new Set([...devices, ...reached])] })
    }
    for (const [person, { devices }] of rang) {
      if (waiting.includes(person)) continue
      rang.delete(person)
      if (devices.length) ring(person, { ...about, isMissed: people.get(person)!.state === 'asked' }, devices)
    }
  }

  const hangUp = ({ call: { callId }, messages }: Running, person: string) =>
    say(
      person,
      messages[0].chatId,
      Object.assign(new CallByeMessageContent(), { callId, reason: EndReason.RemoteNetworkError }).encode(),
    )

  /** Hangs up for who is gone, rings for who is asked, and writes down the end. */
  const checkCall = (run: Running, now = Date.now()) => {
    const { call, missing, devices, messages } = run
    const isGone = (person: string) => {
      if (!belongs(person, messages[0].chatId)) return true
      const device = devices.get(person)
      const since = isHere(person, device) ? undefined : (missing.get(person) ?? Math.max(now, allBack))
      if (since) missing.set(person, since)
      else missing.delete(person)
      return since && (now - since > patience || (device && hasLeft(person, device)))
    }
    const gone = inside(call).filter(isGone)
    for (const person of gone) hangUp(run, person)
    // Their goodbye brings us here again.
    if (gone.length) return
    const over = isOver(call, now)
    ringAll(run, over ? [] : asked(call, now), now)
    if (!over) return
    // As a restart finds it too.
    outcome(call, writtenAt(messages.at(-1)!))
    calls.delete(call.callId)
    running.delete(call.callId)
  }

  const tick = () => {
    let last = ''
    for (const run of [...running.values()])
      try {
        checkCall(run)
      } catch (error) {
        // On a full disk they end when there is room.
        last = String(error)
        if (last !== trouble) console.error('calls:', error)
      }
    trouble = last
    if (running.size) return
    clearInterval(timer)
    timer = undefined
  }

  const followMessage = (message: StoredMessage, clientId?: string): Running | undefined => {
    const { uid, sender, chatId, content, time, clock } = message
    const type = groupIdOf(chatId) ? 1 : 0
    const wasInside = calls.get(content.content ?? '')?.people.get(sender)?.state === 'in'
    const changed = follow(calls, {
      uid: String(uid),
      from: sender,
      conversation: { type, target: chatId, line: 0 },
      content,
      time,
      clock,
    })
    if (!changed) return
    const run: Running = running.get(changed.callId) ?? {
      call: changed,
      messages: [],
      devices: new Map(),
      missing: new Map(),
      rang: new Map(),
    }
    running.set(changed.callId, run)
    // Whoever comes back needs to know how things stand, not each switch before.
    const isSwitch =
      content.type === Type.VOIP_CONTENT_TYPE_MODIFY || content.type === Type.VOIP_CONTENT_TYPE_MUTE_VIDEO
    if (isSwitch)
      run.messages = run.messages.filter(other => other.sender !== sender || other.content.type !== content.type)
    if (!wasInside || content.type !== Type.VOIP_CONTENT_TYPE_ACCEPT) run.messages.push(message)
    if (clientId && content.type !== Type.VOIP_CONTENT_TYPE_END) run.devices.set(sender, clientId)
    timer ??= setInterval(tick, 1000).unref()
    return run
  }

  /** Nobody is in two calls with one device. */
  const leaveOthers = (person: string, clientId: string, callId: string) => {
    for (const run of [...running.values()])
      if (run.call.callId !== callId && run.devices.get(person) === clientId && inside(run.call).includes(person))
        hangUp(run, person)
  }

  // A restart of the office ends no call.
  for (const message of recent(Date.now() - longest)) followMessage(message)

  return {
    /** Each call message, once it is on disk. */
    hear(message: StoredMessage, clientId?: string) {
      if (!isFollowed(message.content.type)) return
      const wasConnected = calls.get(message.content.content ?? '')?.connected
      const run = followMessage(message, clientId)
      if (!run) return
      if (clientId && message.content.type === Type.VOIP_CONTENT_TYPE_START)
        leaveOthers(message.sender, clientId, run.call.callId)
      if (run.call.connected && !wasConnected) outcome(run.call)
      checkCall(run)
    },
    /** Phones that hear of a call only when they are added to it believe who adds them. */
    mayAdd(person: string, chatId: string, callId = '') {
      const run = running.get(callId)
      return run?.messages[0].chatId === chatId && inside(run.call).includes(person) && run.messages.length < mostOfCall
    },
    /** A device that is back says in which call it is. */
    isIn: ({ person, clientId }: { person: string; clientId: string }, callId: string) =>
      leaveOthers(person, clientId, callId),
    /** What somebody's device needs to know of the calls that concern them: after a reload, or opened by a ring. */
    of: (person: string): StoredMessage[] =>
      [...running.values()].filter(({ call: { people } }) => people.has(person)).flatMap(({ messages }) => messages),
  }
}

export type OfficeCalls = ReturnType<typeof openCalls>
