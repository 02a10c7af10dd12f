import { MessageContentType as Type } from './constants'
import { type InConversation, MessageContent, type MessagePayload, NotificationMessageContent } from './content'
import { anything, type Field, flag, list, number, record, text } from './fields'
import {
  _patchToJavaLong,
  b64_to_utf8,
  type Long,
  longValue,
  pack,
  stringValue,
  unpack,
  unpackText,
  utf8_to_b64,
} from './long'
import type { Names } from './people'

/** How a field travels when it isn't written as it is; `read` also sees the whole record. */
interface Form {
  write?(value: never): unknown
  read?(value: never, record: Record<string, never>): unknown
  /** Else what its name says. */
  holds?: Field
}
type Place<Fields> = (keyof Fields & string) | [keyof Fields & string, Form]

interface Kind<Fields> {
  /** The record's keys, in the order in which they are written. */
  keys?: Record<string, Place<Fields>>
  /** Travels alone, without a record. */
  text?: Place<Fields>
  /** What the constructor takes. */
  built?: (keyof Fields | 'callId')[]
  id?: keyof Fields
  /** May come without its record. */
  optional?: boolean
  notification?: boolean
  digest?: string
}

// Each type has its own way to say yes.
const oneOrZero: Form = { write: (on?: boolean) => (on ? 1 : 0), read: (on?: number) => on === 1 }
const positive: Form = { write: oneOrZero.write, read: (on?: number) => Number(on) > 0 }
const digit: Form = { write: (on?: boolean) => (on ? '1' : '0'), read: (on: string) => on === '1' }
const truthy: Form = { read: Boolean }
const onlyTrue: Form = { write: (on?: boolean) => on || undefined, read: Boolean }

const uid = {
  write: (value?: Long) => (value === undefined ? undefined : stringValue(value)),
  read: (value?: string) => (value ? longValue(value) : undefined),
}

interface Participant {
  userId: string
}
/** Each device adds fields of its own. */
const participant = (value: unknown) => {
  text((value as Participant | null)?.userId)
  return value as Participant
}

/** What the fields hold that aren't texts. */
const kinds: Record<string, Field> = {
  connectTime: number,
  endTime: number,
  startTime: number,
  status: number,
  reason: anything,
  commandType: number,
  audioOnly: flag,
  audience: flag,
  advanced: flag,
  boolValue: flag,
  videoMuted: flag,
  participants: list(text),
  targets: list(text),
  existParticipants: list(participant),
  autoAnswer: anything,
  pin: anything,
}

const fieldsOf = (content: MessageContent) => content as unknown as Record<string, never>

/** A message of the call service: the call's id, and a record with the rest. */
const call = <Fields extends object>(
  type: number,
  { keys = {}, text: alone, built, id, optional, notification, digest }: Kind<Fields>,
) => {
  const place = (at: Place<Fields>) => (typeof at === 'string' ? ([at, {}] as [string, Form]) : at)
  const places = Object.entries(keys).map(([key, at]) => [key, ...place(at)] as const)
  const longs = places.filter(([, , form]) => form === uid).map(([key]) => key)
  const read = record(Object.fromEntries(places.map(([key, name, { holds }]) => [key, holds ?? kinds[name] ?? text])))
  const callId = (id ?? 'callId') as string
  const Base = (notification ? NotificationMessageContent : MessageContent) as typeof MessageContent

  class Call extends Base {
    constructor(...given: unknown[]) {
      super(type)
      const names = (built ?? ['mentionedType', 'mentionedTargets']) as string[]
      names.forEach((name, at) => {
        if (given[at] !== undefined) fieldsOf(this)[name] = given[at] as never
      })
    }
    override digest(message: InConversation | undefined, names: Names) {
      return digest ?? super.digest(message, names)
    }
    override encode() {
      const fields = fieldsOf(this)
      const value = (name: string, { write }: Form) => (write ? write(fields[name]) : fields[name])
      const payload = Object.assign(super.encode(), { content: fields[callId] })
      if (alone) payload.binaryContent = utf8_to_b64(value(...place(alone)) as string)
      else if (places.length)
        payload.binaryContent = pack(
          Object.fromEntries(places.map(([key, name, form]) => [key, value(name, form)])),
          ...longs,
        )
      return payload
    }
    override decode(payload: MessagePayload) {
      super.decode(payload)
      const fields = fieldsOf(this)
      fields[callId] = payload.content as never
      const take = (name: string, { read }: Form, value: never, record = {}) => {
        fields[name] = ((read ? read(value, record) : value) ?? fields[name]) as never
      }
      if (alone) return take(...place(alone), b64_to_utf8(payload.binaryContent ?? '') as never)
      if (!places.length || (optional && !payload.binaryContent)) return
      const given = unpack(payload.binaryContent, read, ...longs) as Record<string, never>
      for (const [key, name, form] of places) take(name, form, given[key], given)
    }
  }
  return Call as unknown as new (...given: unknown[]) => MessageContent & { callId?: string } & Fields
}

/** Opens a call, and stays in the conversation as its record. */
export class CallStartMessageContent extends call<{
  targetIds: string[]
  connectTime?: number
  endTime?: number
  /** 0 not answered, 1 ongoing */
  status: number
  audioOnly?: boolean
  pin?: string
}>(Type.VOIP_CONTENT_TYPE_START, {
  keys: {
    c: 'connectTime',
    e: 'endTime',
    s: 'status',
    a: ['audioOnly', oneOrZero],
    ts: ['targetIds', { holds: list(text), read: (ids, { t }) => ids ?? (t && [t]) }],
    // For older clients, which call one person only.
    t: ['targetIds', { write: (ids: string[]) => ids[0], read: () => undefined }],
    p: 'pin',
  },
}) {
  override targetIds: string[] = []
  override status = 0
  override digest() {
    return this.audioOnly ? '[语音通话]' : '[视频通话]'
  }
  override encode() {
    const { callId, audioOnly, targetIds: participants } = this
    return Object.assign(super.encode(), {
      pushContent: '音视频通话邀请',
      pushData: JSON.stringify({ callId, audioOnly: !!audioOnly, participants }),
    })
  }
}

interface Answer {
  audioOnly?: boolean
}
const answer: Kind<Answer> = { text: ['audioOnly', digit], digest: '' }

export class CallAnswerMessageContent extends call<Answer & { inviteMessageUid?: Long }>(
  Type.VOIP_CONTENT_TYPE_ACCEPT,
  answer,
) {
  override encode() {
    return Object.assign(super.encode(), {
      extra: _patchToJavaLong(JSON.stringify({ u: uid.write(this.inviteMessageUid) }), 'u'),
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    if (payload.extra) this.inviteMessageUid = uid.read(unpackText(payload.extra, record({ u: text }), 'u').u)
  }
}
export class CallAnswerTMessageContent extends call<Answer>(Type.VOIP_CONTENT_TYPE_ACCEPT_T, answer) {}
export class CallModifyMessageContent extends call<Answer>(Type.VOIP_CONTENT_TYPE_MODIFY, answer) {}

export class CallByeMessageContent extends call<{ reason?: number; inviteMsgUid?: Long }>(Type.VOIP_CONTENT_TYPE_END, {
  keys: { r: 'reason', u: ['inviteMsgUid', uid] },
  digest: '',
}) {
  override encode() {
    const payload = super.encode()
    return Object.assign(payload, { pushData: b64_to_utf8(payload.binaryContent!) })
  }
}

export class CallSignalMessageContent extends call<{ payload: string }>(Type.VOIP_CONTENT_TYPE_SIGNAL, {
  text: 'payload',
  digest: '',
}) {
  override payload = ''
}

export class CallAddParticipantNotification extends call<{
  fromSelf?: boolean
  initiator?: string
  audioOnly?: boolean
  pin?: string
  participants?: string[]
  existParticipants?: Participant[]
  autoAnswer?: unknown
  clientId?: string
}>(Type.VOIP_CONTENT_TYPE_ADD_PARTICIPANT, {
  keys: {
    initiator: 'initiator',
    audioOnly: ['audioOnly', oneOrZero],
    pin: 'pin',
    participants: 'participants',
    existParticipants: ['existParticipants', { write: (all?: Participant[]) => all ?? [] }],
    autoAnswer: 'autoAnswer',
    clientId: 'clientId',
  },
  built: [],
  notification: true,
}) {
  formatNotification(message: InConversation | undefined, names: Names) {
    const nameOf = (id = '') => names.getGroupMemberDisplayName(message?.conversation.target ?? '', id)
    const added = (this.participants ?? []).map(id => ` ${id === names.getUserId() ? '您' : nameOf(id)}`)
    // Its `initiator` began the call, and is whoever the sender names.
    return `${this.fromSelf ? '您' : nameOf(message?.from)}邀请${added.join('')} 加入了通话`
  }
  override encode() {
    const { callId, audioOnly, participants, existParticipants = [] } = this
    const ids = existParticipants.map(({ userId }) => userId)
    return Object.assign(super.encode(), {
      pushData: JSON.stringify({ callId, audioOnly: !!audioOnly, participants, existParticipants: ids }),
    })
  }
}

export class CallMuteVideoNotification extends call<{ existParticipants?: Participant[]; videoMuted?: boolean }>(
  Type.VOIP_CONTENT_TYPE_MUTE_VIDEO,
  {
    keys: { existParticipants: 'existParticipants', videoMuted: 'videoMuted' },
    notification: true,
  },
) {
  formatNotification() {
    return 'mute video'
  }
}

export class ConferenceInviteMessageContent extends call<{
  host?: string
  title?: string
  desc?: string
  startTime?: number
  audioOnly?: boolean
  audience?: boolean
  advanced?: boolean
  pin?: string
}>(Type.CONFERENCE_CONTENT_TYPE_INVITE, {
  keys: {
    h: 'host',
    s: 'startTime',
    t: 'title',
    d: 'desc',
    audience: ['audience', positive],
    advanced: ['advanced', positive],
    a: ['audioOnly', positive],
    p: 'pin',
  },
  built: ['callId', 'host', 'title', 'desc', 'startTime', 'audioOnly', 'audience', 'advanced', 'pin'],
  optional: true,
  digest: '[会议邀请]',
}) {
  override encode() {
    return Object.assign(super.encode(), { pushContent: '会议邀请' })
  }
}

export class ConferenceChangeModeMessageContent extends call<{ audience?: boolean }>(
  Type.CONFERENCE_CONTENT_TYPE_CHANGE_MODE,
  {
    keys: { a: ['audience', truthy] },
    built: ['callId', 'audience'],
    optional: true,
  },
) {}

export class ConferenceKickoffMemberMessageContent extends call(Type.CONFERENCE_CONTENT_TYPE_KICKOFF_MEMBER, {
  built: ['callId'],
}) {}

export class ConferenceCommandMessageContent extends call<{
  conferenceId?: string
  commandType?: number
  targetUserId?: string
  boolValue?: boolean
}>(Type.CONFERENCE_CONTENT_TYPE_COMMAND, {
  id: 'conferenceId',
  keys: { t: 'commandType', u: 'targetUserId', b: ['boolValue', onlyTrue] },
  built: ['conferenceId', 'commandType', 'targetUserId', 'boolValue'],
  optional: true,
}) {
  static readonly ConferenceCommandType = {
    MUTE_ALL_AUDIO: 0,
    CANCEL_MUTE_ALL_AUDIO: 1,
    REQUEST_MUTE_AUDIO: 2,
    REJECT_UNMUTE_AUDIO_REQUEST: 3,
    APPLY_UNMUTE_AUDIO: 4,
    APPROVE_UNMUTE_AUDIO: 5,
    APPROVE_ALL_UNMUTE_AUDIO: 6,
    HANDUP: 7,
    PUT_HAND_DOWN: 8,
    PUT_ALL_HAND_DOWN: 9,
    RECORDING: 10,
    FOCUS: 11,
    CANCEL_FOCUS: 12,
    MUTE_ALL_VIDEO: 13,
    CANCEL_MUTE_ALL_VIDEO: 14,
    REQUEST_MUTE_VIDEO: 15,
    REJECT_UNMUTE_VIDEO_REQUEST: 16,
    APPLY_UNMUTE_VIDEO: 17,
    APPROVE_UNMUTE_VIDEO: 18,
    APPROVE_ALL_UNMUTE_VIDEO: 19,
  } as const
}

export class MultiCallOngoingMessageContent extends call<{
  initiator?: string
  audioOnly?: boolean
  targets?: string[]
}>(Type.VOIP_Multi_Call_Ongoing, {
  keys: { initiator: 'initiator', audioOnly: 'audioOnly', targets: 'targets' },
  built: ['callId', 'initiator', 'audioOnly', 'targets'],
}) {
  override digest(message: InConversation | undefined, names: Names) {
    return `${names.getGroupMemberDisplayName(message?.conversation.target ?? '', this.initiator ?? '')} 发起的通话`
  }
}

export class JoinCallRequestMessageContent extends call<{ clientId?: string }>(Type.VOIP_Join_Call_Request, {
  keys: { clientId: 'clientId' },
  built: ['callId', 'clientId'],
  digest: '',
}) {}
