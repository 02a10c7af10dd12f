import type { ConversationKey } from '~/model/im/wire'
import { storage } from '~/app/frame/storage'
import { formatUtil } from '~/app/im/store/format'

/** A conversation as its row shows it. */
export interface ConversationRowData {
  conversation: ConversationKey
  title: string
  /** Where two bear the same name. */
  place?: string
  portrait?: string
  timestamp: number
  time: string
  isTop: boolean
  isSilent: boolean
  unread: number
  isMentioned: boolean
  draft?: string
  /** Something written here hasn't left, and won't by itself: the last message, or one above it. */
  unsent?: 'last' | 'earlier'
  text: string
}

declare module '~/app/frame/storage' {
  interface StorageKeys {
    chats: ConversationRowData[]
  }
}
const name = 'chats'

/** The next start shows these at once, before the messages are read. */
export const saveConversationRows = (lines: ConversationRowData[]) => storage.set(name, lines)
export const savedConversationRows = () =>
  (storage.get(name) ?? []).map(line => ({
    ...line,
    time: line.timestamp ? formatUtil.dateFormat(line.timestamp) : '',
  }))
