import type { Id } from '~/model/api/service'
import type { OrganizationId } from './ids'
import type { Param, TemplateField } from '~/model/rules/templateFields'

export interface ReportRule {
  code: string
  value: string
  name?: string
}
export interface ReportMember {
  objectId: Id
  name: string
  /** If others bear the name, too. */
  departmentName?: string
  avatar: string
}
export interface ReportTemplate {
  id: Id
  organizationId?: OrganizationId
  code: string
  name: string
  reportType: number
  /** For which company it is written, where that isn't plain. */
  organizationName?: string
  templateParams: TemplateField[]
  templateRules: ReportRule[]
  members: ReportMember[]
  /** What can be written for: the running one, then those that are missed, or were written of since yesterday. */
  periods?: ReportPeriod[]
}
export interface ReportPeriod {
  reportDate: string
  /** Its start, in ms; of a report that is put right the moment that it has. */
  period: number
  /** The form begins with it, rather than with the one that runs. */
  isFirst?: boolean
  /** An earlier one that isn't due yet. */
  isInTime?: boolean
  /** The reader's last one for it: another one may take its place. */
  written?: Id
}

export interface ReportAttachment {
  id: Id
  url: string
  contentType: string
  fileName: string
  size?: number
}
/** One report as lists carry it. */
export interface ReportListItem {
  id: Id
  name: string
  reportType: number
  reportTemplateId: Id
  organizationId: Id
  projectId: Id
  creatorName: string
  creatorAvatar: string
  createTime: string
  reportDateInterval: string
  reportParams: Param[]
  performDetails: { performName: string; rondaName: string; performTime: string }[]
  /** Its author has written another one in its place. */
  isReplaced?: boolean
}
export interface ReportDayGroup {
  reportDate: string
  /** Of that day in all: as many come as are asked for. */
  count: number
  reports: ReportListItem[]
}
export interface ReportRecord extends ReportListItem {
  reportAttachments: ReportAttachment[]
  reportRecipients: {
    /** Other offices don't say. */
    id?: Id
    recipientName: string
    recipientAvatar: string
    isRead: number
    isMe: number
    updateTime: string
    auditOpinion?: string
  }[]
  /** Where its reader couldn't tell. */
  organizationName?: string
  /** Its reader may put it right. */
  isCorrectable?: boolean
  /** Who did, in place of its author. */
  corrector?: string
}

export interface ReportTemplateTotal {
  reportTemplateVo: ReportTemplate
  haveReport: number
  noReport: number
}
export interface ReportStatUser {
  id: Id
  name: string
  avatar: string
  departmentName: string
}
export interface ReportCycleStat extends ReportPeriod {
  haveReport: number
  noReport: number
  haveReportUsers: ReportStatUser[]
  noReportUsers: ReportStatUser[]
  reports: ReportListItem[]
}
