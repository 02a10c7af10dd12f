import type { Id } from '~/model/api/service'

/** One category of notices with its newest. */
export interface MessageTypeRecord {
  id: Id
  /** The category's `typeCode`. */
  code: string
  name: string
  /** Unread ones. */
  messageNumber?: number
  messageName?: string
  /** Begins with the day as yyyy-MM-dd. */
  messageTime: string
}

export interface NoticeRecord {
  id: Id
  linkId: Id | null
  typeCode: string
  name: string
  createTime: string
  /** JSON text; its keys depend on the category. */
  paramsJSON: string
  approvalType: number | null
  /** Project categories: 1 the record, 2 its change, 3 its report. */
  targetType: number | null
  /** Archives: 1 submitted, 2 copied to the user. */
  operateType: number | null
  /** 1: opens nothing. */
  ifInvite: number
  /** 1: a reminder, to be decided elsewhere. */
  ifUrging: number
  projectId: Id | null
  organizationId: Id | null
}
