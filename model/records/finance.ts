import type { Id } from '~/model/api/service'
import type { Audience } from '~/model/rules/audience'
import type { Taken } from './files'
import type { Audited, OfProject } from './projects'

/** What lists of contracts, money, risks and logs say of their project besides. */
interface Named extends Audited, OfProject {
  projectName: string
  projectType: number
  projectId: Id
  attachments: Taken[]
}

export interface PmContract extends Named {
  name: string
  pmContractType: number
  signedByPartyA: string
  signedByPartyB: string
  amount: string
  startDate: string
  endDate: string
  /** 0 signed, 1 under way, 2 paused, 3 dissolved, 4 done */
  status: number
  description: string
}

export interface PmFinancialDetail {
  id: Id
  /** JSON text of the stages that the row covers. */
  projectDatum: string
  projectFund: number
  description: string
  /** 0 not begun, 1 under way, 2 done */
  status: number
  name?: string
}
export interface PmFinancial extends Named {
  name: string
  stageNumber: number
  financialDetails: PmFinancialDetail[]
}
/** A row of a project's plan, by its label. */
export interface PmFinancialRow {
  id: Id
  name: string
  status: number
  projectFund: number
  description: string
}
export interface PmFinancialReport extends Named {
  financialName: string
  reportUserName: string
  status: number
  content: string
  financialDetails: PmFinancialDetail[]
}

export interface PmProjectMember {
  userId: Id
  userName: string
  userAvatar: string
  userOrganizationId: Id | null
  departmentName?: string
  organizationName?: string
}
export interface PmRisk extends Named {
  name: string
  pmUrgencyLevel: number
  riskTypeName: string
  reportTime: string
  description: string
  recordName: string
  /** Whom an earlier approver wants to deal with it. */
  named?: PmProjectMember
}
/** One person's turn at dealing with a risk. */
export interface PmRiskAssignment {
  id: Id
  riskId: Id
  pmProjectId: Id
  projectType: number
  projectName: string
  riskName: string
  pmUrgencyLevel: number
  riskTypeName: string
  riskReportTime: string
  riskDescription: string
  newlyAttachments: Taken[]
  isHandle: number
  isSolve: number
  description: string
  auditResult: number
  isAuditUser: boolean
  isApplicationUser: boolean
  auditProcess: Audited['auditProcess']
  assignUserId: Id
  assignUserName: string
  assignUserAvatar: string
  assignOrganizationId: Id | null
  /** Whom an earlier approver wants to go on with it. */
  named?: PmProjectMember
  createTime: string
  riskAssignHandleVo?: PmRiskHandling
}
export interface PmRiskHandling {
  id: Id
  assignUserName: string
  createTime: string
  isSolve: number
  auditResult: number
  handleAttachments: Taken[]
  description: string
}

export interface PmPerformDetail extends Partial<Audience> {
  id?: Id
  performName: string
  performSponsor: string
  rondaCount: string
  seatCount: string
  peopleCount: string
  performDate: string
  businessType: number
  performType: number
  /** Of the one in whose place it is filed. */
  corrects?: Id
}
export interface PmDailyRecord extends Named {
  dailyRecordTypeName: string
  reportDate: string
  description: string
  recordName: string
  performDetails: PmPerformDetail[]
  /** It was agreed to, and whoever reads it may still refuse it. */
  mayRefuse?: boolean
}
