import { Config } from './config'
import { MessageContentType as Type, MessageStatus, PersistFlag } from './constants'
import {
  GenericMessageContent,
  MessageContent,
  type MessagePayload,
  NotificationMessageContent,
  UnknownMessageContent,
} from './content'
import { bytesToBase64, longValue } from './long'
import { Message } from './message'
import type { RecallMessageNotification } from './notices'
import { Conversation } from './records'

type Class = new () => MessageContent
interface Row {
  name: string
  flag: number
  type: number
  contentClazz?: Class
}

/** Filled by the catalogue, in order. */
export const MessageContents: Row[] = []

/** A row added later for a known type changes neither its class nor how a failed decoding ends. */
export class MessageConfig {
  static getMessageContentClazz(type: number): Class {
    const found = MessageContents.find(row => row.type === type)
    if (!found) console.debug(`message type ${type} is unknown`)
    return found ? (found.contentClazz ?? GenericMessageContent) : UnknownMessageContent
  }
  static getMessageContentPersitFlag = (type: number) => MessageContents.find(row => row.type === type)?.flag ?? -1
  static getMessageContentFlag = (type: number) =>
    MessageContents.findLast(row => row.type === type)?.flag ?? PersistFlag.No_Persist
  static getMessageContentType = (content: MessageContent) =>
    MessageContents.find(row => row.contentClazz && content instanceof row.contentClazz)?.type ?? Type.Unknown
  static registerMessageContent(name: string, flag: number, type: number, contentClazz?: Class) {
    MessageContents.push({ name, flag, type, contentClazz })
  }
}

const decoded = (type: number, payload: MessagePayload) => {
  const content = new (MessageConfig.getMessageContentClazz(type))()
  content.decode(payload)
  return content
}

/** Unlike a message's own, an unreadable content fails here. */
export const messageContentFromMessagePayload = (payload: MessagePayload, from: string): MessageContent => {
  const content = decoded(payload.type, payload)
  if (content instanceof NotificationMessageContent) {
    const actor =
      content.type === Type.RecallMessage_Notification ? (content as RecallMessageNotification).operatorId : from
    if (actor === Config.getUserId()) content.fromSelf = true
  }
  return content
}

type Json = Record<string, never>

/** undefined: a content that is only passed on and can't be read. */
const contentOf = (type: number, payload: MessagePayload, from: string) => {
  try {
    const content = decoded(type, payload)
    if (content instanceof NotificationMessageContent) content.fromSelf = from === Config.getUserId()
    return content
  } catch (error) {
    console.debug('decode message payload failed, fallback to unkownMessage', payload, error)
    const flag = MessageConfig.getMessageContentPersitFlag(type)
    return flag === PersistFlag.Persist || flag === PersistFlag.Persist_And_Count
      ? new UnknownMessageContent(payload)
      : undefined
  }
}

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
  for (const field of Object.keys(message)) if (field in json) (message as unknown as Json)[field] = json[field]
  message.messageId = Number(json.messageId ?? 0)
  if (message.messageId === -1) return
  message.messageUid = longValue(json.messageUid ?? -1)
  message.timestamp = Number(json.timestamp || json.serverTime || 0)
  message.from ||= json.sender ?? ''
  message.conversation = new Conversation(key.conversationType ?? key.type, key.target, key.line)
  const payload = json.content as MessagePayload & { messageContentType?: number }
  const content = contentOf(payload.type ?? payload.messageContentType, payload, message.from)
  if (content) return Object.assign(message, { messageContent: content })
}

const fromBrowser = (json: Json, key: Json) => {
  const payload = json.content as MessagePayload & { data?: number[]; mentionedTarget?: string[] }
  if (payload.data?.length) payload.binaryContent = bytesToBase64(Uint8Array.from(payload.data))
  const from = json.fromUser as string
  const content = contentOf(payload.type, payload, from)
  if (!content) return
  if (!(content instanceof UnknownMessageContent)) content.extra = payload.extra
  const self = from === Config.getUserId()
  const mentioned = payload.mentionedType === 1 && payload.mentionedTarget?.includes(Config.getUserId())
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
