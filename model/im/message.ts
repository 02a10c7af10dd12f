/*
 * Turns the JSON of a message into a `Message`, whose `content` is the wire form and whose
 * `messageContent` is the object read from it. `readMessage` drops JSON without a target, then
 * lets the platform code choose between `fromPhone`, which copies what the JSON states, and
 * `fromBrowser`, which works out direction, status and conversation from the sender. Both hand the
 * payload to `readContent` and give undefined when that yields nothing.
 */
import { Config } from './config'
import { MessageStatus } from './constants'
import { type MessageContent, MessagePayload, UnknownMessageContent } from './content'
import { Conversation } from './conversation'
import { bytesToBase64, type Long, longValue } from './long'
import { messageContentFromMessagePayload, readContent } from './readContent'

export class Message {
  conversation: Conversation
  from = ''
  /** The wire form, as last sent or received. */
  content = new MessagePayload()
  messageContent?: MessageContent
  /** In the local store; 0 for a message that isn't there. */
  messageId = 0
  /** 0 sent by the current user, 1 received. */
  direction = 0
  status = 0
  /** -1 until the service has given one. */
  messageUid: Long = -1n
  /** Where it stands among the others. */
  timestamp = 0
  /** When it was written, if that is another time: see `writtenAt`. */
  clock = 0
  to: unknown = ''
  localExtra = ''

  constructor(conversation?: Conversation, content?: MessageContent) {
    this.conversation = conversation ?? new Conversation()
    this.messageContent = content
  }

  static fromProtoMessage = (json: Parameters<typeof readMessage>[0]) => readMessage(json)
  static messageContentFromMessagePayload = (payload: MessagePayload, from: string) =>
    messageContentFromMessagePayload(payload, from)
  static toMessagePayload = (message: Message) => message.messageContent!.encode()
}

/**
 * Members read as `never`, which fits any type, so the fields below need few casts.
 */
type Json = Record<string, never>

/** The message of a plugin's JSON; undefined when there is none to show. */
export const readMessage = (json: Json | undefined | null): Message | undefined => {
  const key = json?.conversation as Json | undefined
  if (!json || !key?.target) return
  const message = [1, 2, 3, 4, 7, 8, 9].includes(Config.getQLNPlatform())
    ? fromPhone(json, key)
    : fromBrowser(json, key)
  if (message?.messageContent instanceof UnknownMessageContent) console.debug('unknownMessage Content', json)
  return message
}

const fromPhone = (json: Json, key: Json) => {
  const message = new Message()
  // Copies just the fields a new `Message` has, as they come; ids, time and conversation are
  // converted afterwards.
  for (const field of Object.keys(message)) if (field in json) (message as unknown as Json)[field] = json[field]
  message.messageId = Number(json.messageId ?? 0)
  if (message.messageId === -1) return
  message.messageUid = longValue(json.messageUid ?? -1)
  // `||` rather than `??`, so that a timestamp of 0 falls back to `serverTime`.
  message.timestamp = Number(json.timestamp || json.serverTime || 0)
  message.from ||= json.sender ?? ''
  message.conversation = new Conversation(key.conversationType ?? key.type, key.target, key.line)
  const payload = json.content as MessagePayload & { messageContentType?: number }
  const content = readContent(payload.type ?? payload.messageContentType, payload, message.from)
  if (content) return Object.assign(message, { messageContent: content })
}

const fromBrowser = (json: Json, key: Json) => {
  const payload = json.content as MessagePayload & { data?: number[]; mentionedTarget?: string[] }
  // Done before `readContent`, which gets the same payload; the base64 also stays in the message's
  // `content`.
  if (payload.data?.length) payload.binaryContent = bytesToBase64(Uint8Array.from(payload.data))
  const from = json.fromUser as string
  const content = readContent(payload.type, payload, from)
  if (!content) return
  if (!(content instanceof UnknownMessageContent)) content.extra = payload.extra
  const self = from === Config.getUserId()
  const mentioned = payload.mentionedType === 1 && payload.mentionedTarget?.includes(Config.getUserId())
  // In a conversation of type 0 a received message names the current user as target, so the sender
  // takes that place: from `a` to `me` belongs to conversation `a`. Mentions count just for
  // messages of others, and one of everybody goes before one by name.
  return Object.assign(
    new Message(new Conversation(key.type, !self && key.type === 0 ? from : key.target, key.line), content),
    {
      from,
      content: payload,
      messageUid: longValue(json.messageId),
      timestamp: Number(json.serverTimestamp),
      localExtra: json.localExtra ?? '',
      direction: self ? 0 : 1,
      status: self
        ? MessageStatus.Sent
        : payload.mentionedType === 2
          ? MessageStatus.AllMentioned
          : mentioned
            ? MessageStatus.Mentioned
            : MessageStatus.Unread,
    },
  )
}
