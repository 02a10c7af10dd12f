/*
 * Holds the contents that report an event rather than carry a message of their own, such as
 * recalls, deletions, tips, typing and secret chats. Each class passes its type to the base, adds
 * its own data to the payload in `encode` and takes it out again in `decode` where it has one;
 * both call the base method first. Uids travel as decimal text or bare integers, because a JSON
 * number would lose digits beyond 2^53. Texts for people are put together when shown, from the
 * names handed in.
 */
import { ConversationType, MessageContentMediaType, MessageContentType as Type, SecretChatState } from './constants'
import { type InConversation, MessageContent, type MessagePayload, NotificationMessageContent } from './content'
import { anything, number, record, text } from './fields'
import { b64_to_utf8, longValue, type Long, pack, stringValue, unpack, utf8_to_b64 } from './long'
import type { Names } from './people'

/**
 * `ts` may come as a number or a text, so it is let through here and converted in `setExtra`.
 */
const recalled = record({ s: text, t: number, sc: text, c: text, e: text, ts: anything })

export class RecallMessageNotification extends NotificationMessageContent {
  originalSender?: string
  originalContentType?: number
  originalSearchableContent?: string
  originalContent?: string
  originalExtra?: string
  originalMessageTimestamp?: number

  /**
   * The defaults let an empty notice be made first and filled by `decode` afterwards.
   */
  constructor(
    public operatorId = '',
    public messageUid: Long = 0n,
  ) {
    super(Type.RecallMessage_Notification)
  }
  /**
   * In a group the operator goes by the name used there; anywhere else, or without a message, by
   * the display name.
   */
  formatNotification(message: InConversation | undefined, names: Names) {
    if (this.operatorId === names.getUserId()) return '你撤回了一条消息'
    const { type, target } = message?.conversation ?? {}
    const name =
      type === ConversationType.Group
        ? names.getGroupMemberDisplayName(target!, this.operatorId)
        : names.getUserDisplayName(this.operatorId)
    return `${name}撤回了一条消息`
  }
  override encode() {
    return Object.assign(super.encode(), {
      content: this.operatorId,
      binaryContent: utf8_to_b64(stringValue(this.messageUid)),
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.operatorId = payload.content ?? ''
    // A missing `binaryContent` gives an empty text, which `BigInt` turns into 0n; a text that is
    // no integer throws.
    this.messageUid = longValue(b64_to_utf8(payload.binaryContent ?? ''))
    // The extra is an addition: if it can't be read, the notice still stands with its operator and
    // uid.
    try {
      this.setExtra(payload.extra)
    } catch (error) {
      console.debug('decode recallMessage extra error', error)
    }
  }
  /** The recalled message; only its sender's own devices get its text. */
  setExtra(extra?: string) {
    if (!extra) return
    // `JSON.parse` refuses raw line breaks and tabs inside strings, so they are escaped first.
    // This goes over the whole text, which therefore has to be compact JSON, with no breaks
    // between its members.
    const { s, t, sc, c, e, ts } = recalled(
      JSON.parse(extra.replaceAll('\n', '\\n').replaceAll('\r', '\\r').replaceAll('\t', '\\t')),
    )
    this.originalSender = s
    this.originalContentType = t
    this.originalSearchableContent = sc
    this.originalContent = c
    this.originalExtra = e
    // Without this check a missing time would become NaN.
    this.originalMessageTimestamp = ts === undefined ? undefined : Number(ts)
  }
}

export class DeleteMessageNotification extends MessageContent {
  constructor(
    public operatorId = '',
    public messageUid: Long = 0n,
  ) {
    super(Type.DeleteMessage_Notification)
  }
  formatNotification() {
    return '消息已删除'
  }
  override encode() {
    return Object.assign(super.encode(), {
      content: this.operatorId,
      binaryContent: utf8_to_b64(stringValue(this.messageUid)),
    })
  }
  /**
   * Same wire form as a recall, but `extra` gets no reading of its own here.
   */
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.operatorId = payload.content ?? ''
    this.messageUid = longValue(b64_to_utf8(payload.binaryContent ?? ''))
  }
}

export class TipNotification extends NotificationMessageContent {
  constructor(public tip = '') {
    super(Type.Tip_Notification)
  }
  formatNotification() {
    return this.tip
  }
  override encode() {
    return Object.assign(super.encode(), { content: this.tip })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    this.tip = payload.content ?? ''
  }
}

export class TypingMessageContent extends MessageContent {
  static readonly TYPING_TEXT = 0
  static readonly TYPING_VOICE = 1
  static readonly TYPING_CAMERA = 2
  static readonly TYPING_LOCATION = 3
  static readonly TYPING_FILE = 4
  constructor(public typingType = TypingMessageContent.TYPING_TEXT) {
    super(Type.Typing)
  }
  override encode() {
    return Object.assign(super.encode(), { content: String(this.typingType) })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    // A missing or non-numeric content gives NaN, which equals none of the constants above.
    this.typingType = parseInt(payload.content ?? '', 10)
  }
}

export class PCLoginRequestMessageContent extends MessageContent {
  platform?: number
  sessionId?: string
  constructor() {
    super(Type.PC_Login_Request)
  }
  override digest() {
    return '[PC请求登录]'
  }
  /**
   * Unset fields are left out of the record, so a request with neither of them packs to `{}`.
   */
  override encode() {
    return Object.assign(super.encode(), {
      mediaType: MessageContentMediaType.File,
      binaryContent: pack({ p: this.platform, t: this.sessionId }),
    })
  }
  /**
   * The record has to be there: without `binaryContent` the text to parse is empty and
   * `JSON.parse` throws.
   */
  override decode(payload: MessagePayload) {
    super.decode(payload)
    ;({ p: this.platform, t: this.sessionId } = unpack(payload.binaryContent, record({ p: number, t: text })))
  }
}

/** The user marked a conversation unread on another device. */
export class MarkUnreadMessageContent extends MessageContent {
  timestamp?: Long
  constructor(public messageUid?: Long) {
    super(Type.Mark_Unread_Sync)
  }
  override encode() {
    // `JSON.stringify` throws on a bigint, so the values go in as texts and `pack` takes the
    // quotes off the keys named: 5n becomes `"u":"5"`, then `"u":5`. An unset value stays
    // undefined and its key is left out.
    const text = (value?: Long) => (value === undefined ? undefined : stringValue(value))
    return Object.assign(super.encode(), {
      binaryContent: pack({ u: text(this.messageUid), t: text(this.timestamp) }, 'u', 't'),
    })
  }
  override decode(payload: MessagePayload) {
    super.decode(payload)
    // Naming the keys puts quotes around their digits before parsing, which is why both are read
    // as texts.
    const { u, t } = unpack(payload.binaryContent, record({ u: text, t: text }), 'u', 't')
    // `u` is a text here, so a uid of 0 arrives as `"0"`, which is truthy, and becomes 0n; just a
    // missing or empty one gives undefined.
    this.messageUid = u ? longValue(u) : undefined
    this.timestamp = t ? longValue(t) : undefined
  }
}

export class ChannelMenuEventMessageContent extends MessageContent {
  constructor(public menu?: unknown) {
    super(Type.Channel_Menu_Event)
  }
  override encode() {
    return Object.assign(super.encode(), { content: JSON.stringify(this.menu) })
  }
}

/** Contents that say all by their type. */
const signal = (type: number) =>
  class extends MessageContent {
    /**
     * Field initializers run after the base constructor, so this is the type that stays. Each call
     * of `signal` makes a class of its own, which keeps the contents distinct by constructor.
     */
    override type = type
  }
export const EnterChannelChatMessageContent = signal(Type.Enter_Channel_Chat)
export const LeaveChannelChatMessageContent = signal(Type.Leave_Channel_Chat)

/**
 * Like `signal`, for notices whose text is the same for everyone and needs neither message nor
 * names.
 */
const line = (type: number, text: string) =>
  class extends NotificationMessageContent {
    override type = type
    formatNotification() {
      return text
    }
  }
export const FriendGreetingNotification = line(Type.Friend_Greeting, '以上是打招呼的内容')
export const FriendAddedNotification = line(Type.Friend_Added, '你们已经是好友了，可以开始聊天了。')

const secretChatTexts: Record<number, string> = {
  [SecretChatState.Starting]: '等待对方响应',
  [SecretChatState.Accepting]: '密聊会话建立中',
  [SecretChatState.Established]: '密聊会话已建立',
  [SecretChatState.Canceled]: '密聊会话已取消',
}
export class StartSecretChatNotification extends NotificationMessageContent {
  constructor() {
    super(Type.StartSecretChat_Notification)
  }
  formatNotification(message: InConversation | undefined, names: Names) {
    // The lookup is optional in `Names` and may know no such chat; -1 then stands for the state,
    // and a state without an entry in the table reads as 密聊会话不可用.
    const state = names.getSecretChatInfo?.(message?.conversation.target ?? '')?.state
    return secretChatTexts[state ?? -1] ?? '密聊会话不可用'
  }
}
