import { Config } from './config'
import { MessageContentType as Type, PersistFlag } from './constants'
import {
  GenericMessageContent,
  MessageContent,
  type MessagePayload,
  NotificationMessageContent,
  UnknownMessageContent,
} from './content'
import type { RecallMessageNotification } from './notices'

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

/** undefined: a content that is only passed on and can't be read. */
export const readContent = (type: number, payload: MessagePayload, from: string) => {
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
