import { MessageStatus, PersistFlag } from '~/model/im/constants'
import type { WirePayload } from '~/model/im/wire'

const counters = ['unread', 'unreadMention', 'unreadMentionAll'] as const
export type Unread = Record<(typeof counters)[number], number>

interface Message {
  direction: number
  content: WirePayload
  status: number
  time: number
}
interface Chat {
  list: Message[]
  readTime: number
  beyond?: Unread
}

/** What a message is to its reader when it comes: one that names them, or all, counts apart. */
export const statusWhenReceived = ({ mentionedType, mentionedTargets }: WirePayload, reader: string) =>
  mentionedType === 2
    ? MessageStatus.AllMentioned
    : mentionedType === 1 && mentionedTargets?.includes(reader)
      ? MessageStatus.Mentioned
      : MessageStatus.Unread

export const createUnreadCounts = (flagOf: (type: number) => number) => {
  /** The one counter in which a message counts while it is unread. */
  const counter = ({ direction, content, status }: Message): keyof Unread | undefined =>
    direction === 0 || flagOf(content.type) !== PersistFlag.Persist_And_Count
      ? undefined
      : status === MessageStatus.AllMentioned
        ? 'unreadMentionAll'
        : status === MessageStatus.Mentioned
          ? 'unreadMention'
          : 'unread'
  const unread = ({ list, readTime, beyond }: Chat): Unread => {
    const sum: Unread = { unread: 0, unreadMention: 0, unreadMentionAll: 0, ...beyond }
    for (let at = list.length - 1; at >= 0 && list[at].time > readTime; at--) {
      const name = counter(list[at])
      if (name) sum[name]++
    }
    return sum
  }
  return {
    counter,
    unread,
    /** The office counts older messages too; what this device holds isn't counted twice. */
    unreadBeyond(chat: Chat, all: Unread): Unread | undefined {
      const here = unread({ ...chat, beyond: undefined })
      const beyond = { unread: 0, unreadMention: 0, unreadMentionAll: 0 }
      for (const name of counters) beyond[name] = Math.max(0, all[name] - here[name])
      return counters.some(name => beyond[name]) ? beyond : undefined
    },
  }
}
