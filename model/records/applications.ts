import type { Id } from '~/model/api/service'
import type { AttachmentRecord } from './files'
import type { Param, TemplateField } from '~/model/rules/templateFields'

export interface ApplicationTemplate {
  name: string
  /** Its picture. */
  url: string
  jobCategory: number
  applicationType: number
  isSequence: number
  params: TemplateField[]
  /** For which company it is filed, where that isn't plain. */
  organizationName?: string
}

/** Small records that some kinds bring along, as typed. */
export type Detail = Record<string, unknown>
export interface ApplicationDetails {
  itemDetails?: Detail[]
  carAccessDetails?: Detail[]
  reimbursementDetails?: Detail[]
  purchaseDetails?: Detail[]
  eventBudgetDetails?: Detail[]
}

export interface ApplicationNode {
  id: Id
  /** 1 an approver, else somebody who reads along. */
  type: number
  /** 0 pending, 1 agreed (copied), 2 rejected, 3 may act now, in turn */
  result: number
  isMe: number
  exectorName: string
  avatar: string
  auditOpinion?: string
  /** Of a circulated paper: the address of the picture with which they signed. */
  signature?: string
  updateTime: string
}

export interface ApplicationRecord extends ApplicationDetails {
  id: Id
  /** Its number. */
  code: string
  name: string
  applicationType: number
  jobCategory: number
  /** 0 pending, 1 passed, 2 rejected, 3 withdrawn, 4 withdrawn by the office */
  status: number
  userId: Id
  creatorName: string
  /** Where they work, if others bear their name. */
  creatorPlace?: string
  creatorAvatar: string
  creatorImId: string
  createTime: string
  organizationId: Id
  /** Where its reader couldn't tell. */
  organizationName?: string
  projectId: Id
  params: Param[]
  attachments: (AttachmentRecord & { fileName: string; contentType: string })[]
  auditProcess: { id: Id; isSequence: number; auditProcessDetails: ApplicationNode[] }
  /** When an absence or overtime that was under way was taken back; leave goes on until that day is over, or they clock in. */
  endedAt?: number
  /** What pay and limits count of a leave: its form may say another number of hours. */
  countedHours?: number
  /** It has passed, but its reader may still take it back. */
  mayRecall?: boolean
  /** Leave that is taken back today ends at that moment: whoever is on it needn't clock. */
  endsAtOnce?: boolean
  /** A document: the current approver has signed. */
  ifSign?: boolean
  meetingRoomId?: Id
  clockTimeIntervalId?: Id
  /** Of a re-clock: the day of its shift. */
  clockDate?: string
}
