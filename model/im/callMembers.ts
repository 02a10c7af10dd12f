import { mostInCall, ringing } from './callLimits'
import * as contents from './callContents'
import { MessageContentType as Type } from './constants'
import type { MessageContent, MessagePayload } from './content'
import { writtenAt } from './messageTimeLimits'
import type { ConversationKey, WireMessage, WirePayload } from './wire'

export interface Call {
  callId: string
  /** Of the message that stays as its record. */
  uid: string
  conversation: ConversationKey
  audioOnly: boolean
  initiator: string
  /** Who asked the last ones to come. */
  inviter: string
  /** Asked to come, inside, or out again; since when, by the office's clock. */
  people: Map<string, { state: 'asked' | 'in' | 'out'; since: number }>
  /** When the first one answered. */
  connected?: number
  /** The newest message that counted: what comes twice counts once. */
  last: bigint
}
export type Calls = Map<string, Call>
export type CallMessage = Pick<WireMessage, 'uid' | 'from' | 'conversation' | 'content' | 'time' | 'clock' | 'key'>

/** How a call stands on one phone. */
export const CallState = {
  STATUS_IDLE: 0,
  STATUS_OUTGOING: 1,
  STATUS_INCOMING: 2,
  STATUS_CONNECTING: 3,
  STATUS_CONNECTED: 4,
} as const

export const EndReason = {
  Unknown: 0,
  Busy: 1,
  SignalError: 2,
  Hangup: 3,
  MediaError: 4,
  RemoteHangup: 5,
  OpenCameraFailure: 6,
  Timeout: 7,
  AcceptByOtherClient: 8,
  AllLeft: 9,
  RemoteBusy: 10,
  RemoteTimeout: 11,
  RemoteNetworkError: 12,
  RoomDestroyed: 13,
  RoomNotExist: 14,
  RoomParticipantsFull: 15,
} as const

const classes = {
  [Type.VOIP_CONTENT_TYPE_START]: contents.CallStartMessageContent,
  [Type.VOIP_CONTENT_TYPE_ACCEPT]: contents.CallAnswerMessageContent,
  [Type.VOIP_CONTENT_TYPE_END]: contents.CallByeMessageContent,
  [Type.VOIP_CONTENT_TYPE_SIGNAL]: contents.CallSignalMessageContent,
  [Type.VOIP_CONTENT_TYPE_MODIFY]: contents.CallModifyMessageContent,
  [Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT]: contents.CallAddParticipantNotification,
  [Type.VOIP_CONTENT_TYPE_MUTE_VIDEO]: contents.CallMuteVideoNotification,
}

/** What a call message says; undefined for an unreadable one. */
export const readCall = <Content extends MessageContent & { callId?: string }>(
  message: Pick<WireMessage, 'content'>,
): Content | undefined => {
  const Class = classes[message.content.type as keyof typeof classes]
  try {
    const content = new Class() as unknown as Content
    content.decode(message.content as MessagePayload)
    return content.callId ? content : undefined
  } catch {
    return undefined
  }
}

/** The message that opened a call as the record of how it went; the chat shows whole seconds. */
export const withOutcome = (content: WirePayload, connected?: number, endTime?: number): WirePayload => {
  const start = new contents.CallStartMessageContent()
  start.decode(content as MessagePayload)
  const seconds = connected && endTime && Math.floor((endTime - connected) / 1000)
  const times = connected ? { connectTime: connected, endTime: endTime && connected + seconds! * 1000 } : {}
  return Object.assign(start, { status: !connected ? 0 : endTime ? 2 : 1 }, times).encode()
}

const peopleIn = ({ people }: Call, state: string) => [...people].filter(([, it]) => it.state === state)
export const inside = (call: Call) => peopleIn(call, 'in').map(([id]) => id)
export const asked = (call: Call, now: number) =>
  peopleIn(call, 'asked').flatMap(([id, { since }]) => (now < since + ringing ? id : []))
/** Nobody can talk to anybody any more: the same for two and for groups. */
export const isOver = (call: Call, now: number) =>
  !inside(call).length || inside(call).length + asked(call, now).length < 2

/**
 * Who is in a call, worked out from its messages alone: phones and office read them in the same order
 * and come to the same answer. Gives the call that the message has changed.
 */
export const follow = (calls: Calls, message: CallMessage): Call | undefined => {
  const { content, from, conversation } = message
  const time = writtenAt(message)
  const uid = BigInt(message.uid)
  const said = readCall<contents.CallStartMessageContent & contents.CallAddParticipantNotification>(message)
  if (!said) return
  const known = calls.get(said.callId!)
  if (known && (uid <= known.last || known.conversation.target !== conversation.target)) return
  const ask = (call: Call, ids: string[]) => {
    const present = [...inside(call), ...asked(call, time)]
    const free = ids.filter(id => !present.includes(id))
    for (const id of free.slice(0, mostInCall - present.length)) call.people.set(id, { state: 'asked', since: time })
  }
  const begin = (initiator: string) => {
    const call: Call = {
      callId: said.callId!,
      uid: message.uid,
      conversation,
      audioOnly: !!said.audioOnly,
      initiator,
      inviter: from,
      people: new Map(),
      last: uid,
    }
    calls.set(call.callId, call)
    call.people.set(from, { state: 'in', since: time })
    return call
  }

  if (content.type === Type.VOIP_CONTENT_TYPE_START) {
    if (known) return
    const call = begin(from)
    ask(call, said.targetIds)
    return call
  }
  if (content.type === Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT) {
    if (known && !inside(known).includes(from)) return
    const call = known ?? begin(said.initiator ?? from)
    // Who is added may have come to the group after the call began.
    const present = known
      ? []
      : ((said.existParticipants ?? []) as { userId: string; state?: number }[]).filter(
          ({ state }) => state === CallState.STATUS_CONNECTED,
        )
    for (const { userId } of present.slice(0, mostInCall)) call.people.set(userId, { state: 'in', since: time })
    Object.assign(call, { last: uid, inviter: from })
    ask(call, said.participants ?? [])
    return call
  }
  const own = known?.people.get(from)
  // Everybody in the group knows the call's id: only who was asked may come in, and nobody after its end.
  if (!known || !own || own.state === 'out') return
  if (content.type === Type.VOIP_CONTENT_TYPE_ACCEPT) {
    if (isOver(known, time)) return
    Object.assign(own, { state: 'in', since: time })
    known.connected ??= time
    // Two talk the same way.
    if (conversation.type === 0 && said.audioOnly) known.audioOnly = true
  } else if (content.type === Type.VOIP_CONTENT_TYPE_END) own.state = 'out'
  else if (content.type === Type.VOIP_CONTENT_TYPE_MODIFY && conversation.type === 0) known.audioOnly = !!said.audioOnly
  else if (content.type !== Type.VOIP_CONTENT_TYPE_MUTE_VIDEO) return
  known.last = uid
  return known
}
