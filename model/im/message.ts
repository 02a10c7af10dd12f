import { type MessageContent, MessagePayload } from './content'
import type { Long } from './long'
import { Conversation } from './records'
import { messageContentFromMessagePayload, readMessage } from './registry'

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
  timestamp = 0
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
