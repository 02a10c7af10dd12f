/*
 * Holds the key that tells conversations apart, with its comparison, and plain shapes for read
 * times and file records.
 */
import { ConversationType } from './constants'
import type { Long } from './long'

/** The key of a conversation; the plugin reads both copies of the type. */
export class Conversation {
  type: number
  conversationType: number
  target: string
  line: number
  constructor(type: number = ConversationType.Single, target = '', line = 0) {
    this.type = this.conversationType = type
    this.target = target
    this.line = line
  }
  /**
   * False for null or undefined. Only `type` is compared, as the constructor sets both copies
   * alike; code that changes one later must change the other.
   */
  equal(other?: Conversation | null) {
    return !!other && this.type === other.type && this.target === other.target && this.line === other.line
  }
}

export class ReadEntry {
  userId!: string
  conversation!: Conversation
  readTime!: number
}

export class FileRecord {
  userId?: string
  conversation?: Conversation
  messageUid?: Long
  name?: string
  url?: string
  size?: number
  downloadCount?: number
  timestamp?: number
}
