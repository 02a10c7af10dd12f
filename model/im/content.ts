import type { Conversation } from './conversation'
import type { Names } from './people'

/** All that a text needs to know of its message. */
export interface InConversation {
  conversation: Conversation
  from: string
}

/** A content's wire form; unset fields stay out of its JSON. */
export class MessagePayload {
  type!: number
  searchableContent?: string
  pushContent?: string
  pushData?: string
  content?: string
  binaryContent?: string
  localContent?: string
  mediaType?: number
  remoteMediaUrl?: string
  localMediaPath?: string
  mentionedType = 0
  mentionedTargets: string[] = []
  extra?: string
}

export class MessageContent {
  extra?: string
  pushContent?: string

  constructor(
    public type = 0,
    public mentionedType = 0,
    public mentionedTargets: string[] = [],
  ) {}

  /** One line that lists, quotes and search results show. */
  digest(_message: InConversation | undefined, _names: Names): string {
    return '...digest...'
  }

  encode(): MessagePayload {
    const { type, mentionedType, mentionedTargets, extra } = this
    return Object.assign(new MessagePayload(), { type, mentionedType, mentionedTargets, extra })
  }

  decode(payload: MessagePayload & { mentionedTarget?: string[] }) {
    this.type = payload.type
    this.mentionedType = payload.mentionedType ?? 0
    this.mentionedTargets = payload.mentionedTarget ?? payload.mentionedTargets ?? []
    this.extra = payload.extra
    this.pushContent = payload.pushContent
  }
}

/** A type that this client can't read: sent on, it stays as it came. */
export class UnknownMessageContent extends MessageContent {
  constructor(public originalPayload = new MessagePayload()) {
    super(0)
  }
  override digest() {
    return '未知类型消息'
  }
  override encode() {
    return this.originalPayload
  }
  override decode(payload: MessagePayload) {
    this.originalPayload = payload
  }
}

/** A registered type without a class of its own. */
export class GenericMessageContent extends MessageContent {
  originalPayload = new MessagePayload()
  override digest() {
    return this.originalPayload.searchableContent || '[消息]'
  }
  override encode() {
    return this.originalPayload
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.originalPayload = payload
  }
}

/** Shown as a line of text instead of a bubble. */
export abstract class NotificationMessageContent extends MessageContent {
  /** The current user did it. */
  fromSelf = false
  abstract formatNotification(message: InConversation | undefined, names: Names): string
  override digest(message: InConversation | undefined, names: Names) {
    return this.formatNotification(message, names)
  }
}

export abstract class GroupNotificationContent extends NotificationMessageContent {
  groupId?: string
}
