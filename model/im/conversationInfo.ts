/*
 * Turns raw conversation entries and search hits into objects a list can show. Both readers build
 * the key through one helper and hand raw messages to readMessage. Titles and portraits aren't
 * stored but looked up on each call, while the comparison covers the key, unread counts, last
 * message, time and draft.
 */
import { ConversationType } from './constants'
import { Conversation } from './conversation'
import { eq } from './long'
import { type Message, readMessage } from './message'
import type { Names } from './people'

export class UnreadCount {
  unread = 0
  unreadMention = 0
  unreadMentionAll = 0
}

type Json = Record<string, never>

/** Some entries carry their conversation as flat keys. */
const conversationOf = (entry: Json) => {
  // Without a nested conversation the entry itself serves as the key. `conversationType` wins over
  // `type` where both are set.
  const key = (entry.conversation ?? entry) as Json
  return new Conversation(key.conversationType ?? key.type, key.target, key.line)
}

export class ConversationInfo {
  conversation = new Conversation()
  lastMessage: Message | null = null
  timestamp = 0
  /** When the last message was written, if it stands at another time. */
  clock = 0
  draft = ''
  unreadCount = new UnreadCount()
  top = 0
  isSilent = false
  /** The last one written here that hasn't left, and won't by itself. */
  unsent: Message | null = null
  target?: string

  portrait(names: Names): string {
    const { type, target } = this.conversation
    if (type === ConversationType.Single) return names.getUserInfo(target, false).portrait
    return type === ConversationType.Group ? names.getGroupInfo(target, false).portrait : ''
  }

  /**
   * Unlike the portrait, which is empty for other kinds of conversation, the title falls back to
   * the target id.
   */
  title(names: Names): string {
    const { type, target } = this.conversation
    if (type === ConversationType.Single) return names.getUserDisplayName(target)
    return type === ConversationType.Group ? names.getGroupInfo(target, false).name : target
  }

  static protoConversationToConversationInfo(entry: Json): ConversationInfo {
    // Taken out so that it lands in `top` and not as a field of its own. The default covers a
    // missing value, not null.
    const { isTop = 0, ...fields } = entry
    // Later sources win, so the converted values must come after the raw fields. What isn't
    // listed, such as draft or unreadCount, is copied as it came, even when it is null.
    return Object.assign(new ConversationInfo(), fields, {
      top: isTop,
      conversation: conversationOf(entry),
      lastMessage: readMessage(entry.lastMessage) ?? null,
      unsent: readMessage(entry.unsent) ?? null,
      timestamp: Number(entry.timestamp ?? 0),
    })
  }

  /**
   * False when either is missing, even if both are. Pinning, silence and `unsent` aren't compared,
   * so a change in those alone still counts as equal. Two conversations without a last message
   * match, as undefined equals undefined.
   */
  static equals(a?: ConversationInfo | null, b?: ConversationInfo | null): boolean {
    if (!a || !b || !a.conversation.equal(b.conversation)) return false
    const counts = ['unread', 'unreadMention', 'unreadMentionAll'] as const
    return (
      counts.every(name => a.unreadCount[name] === b.unreadCount[name]) &&
      a.lastMessage?.messageId === b.lastMessage?.messageId &&
      eq(a.timestamp, b.timestamp) &&
      a.draft === b.draft
    )
  }
}

export class ConversationSearchResult {
  conversation!: Conversation
  matchMessage?: Message
  timestamp!: number
  matchCount!: number

  /**
   * The `marched` spelling is that of the entry's keys, so it has to stay. Only a single match
   * carries its message; with more, just the count is kept.
   */
  static fromProtoConversationSearchResult(hit: Json): ConversationSearchResult {
    return Object.assign(new ConversationSearchResult(), {
      conversation: conversationOf(hit),
      matchCount: hit.marchedCount,
      matchMessage: hit.marchedCount === 1 ? readMessage(hit.marchedMessage) : undefined,
      timestamp: Number(hit.timestamp),
    })
  }
}
