import type { Id } from '~/model/api/service'
import type { Taken } from './files'

export interface ProjectLeader {
  id?: Id
  leaderUserId: Id
  leaderName: string
  leaderAvatar: string
  leaderOrganizationId: Id | null
}
export interface ProjectManager {
  id?: Id
  managerUserId: Id
  managerName: string
  managerAvatar: string
  managerOrganizationId: Id | null
  /** 1 the project's manager, else what they answer for. */
  managerType: number
}

/** Of every record that a project's leaders decide on. */
export interface Audited {
  id: Id
  /** 0 pending, 1 passed, 2 rejected */
  auditResult: number
  isAuditUser: boolean
  isApplicationUser: boolean
  creatorId: Id
  creatorName: string
  creatorAvatar: string
  createTime: string
  /** Where its reader couldn't tell. */
  organizationName?: string
  auditProcess: { id: Id; auditProcessDetails: PmStep[] }
}
export interface PmStep {
  id: Id
  isMe: number
  /** 0 waits, 3 may act now, 1 agreed, 2 rejected */
  result: number
  auditName: string
  auditAvatar: string
  auditOpinion?: string
  updateTime: string
}

export interface PmProject extends Audited {
  name: string
  projectId: Id
  organizationId: Id
  projectLeaders: ProjectLeader[]
  projectManagers: ProjectManager[]
  projectType: number
  businessType?: number
  departmentId: Id
  departmentName: string
  applicationDate: string
  startDate: string
  endDate: string
  description: string
  /** 0 set up, 1 running, 2 paused, 3 stopped, 4 closed */
  status: number
  attachments: Taken[]
  revision: number
}

/** What a record that belongs to a project says of it. */
export interface OfProject {
  pmProjectId: Id
  pmProjectName: string
  pmProjectType: number
  pmStartDate: string
  pmEndDate: string
  projectStatus: number
  /** How many changes have passed. */
  revision: number
}

export interface ProjectEntry {
  value: number
  name: string
  code?: string
}

export interface PmStage {
  id?: Id
  title: string
  name: string
  orderNumber: number
  /** Percent of the project. */
  projectStage: number
  description: string
  startDate: string
  endDate: string
  isMilestone: number
  /** 0 not begun, 1 under way, 2 done */
  status?: number
}
export interface PmProgress extends Audited, OfProject {
  projectId: Id
  progressDetails: PmStage[]
}
export interface PmProgressReport extends Audited, OfProject {
  progressDetails: PmStage
  progressDetailStatus: number
  content: string
  attachments: Taken[]
  pmAuditProcessVo: Audited['auditProcess']
}

export interface PmGroupPerson {
  id?: Id
  userId: Id
  userName: string
  userAvatar: string
  userOrganizationId: Id | null
  departmentName?: string
  organizationName?: string
}
export interface PmMemberGroup {
  id?: Id
  name: string
  duty: string
  groupLeaders: PmGroupPerson[]
  groupMembers: PmGroupPerson[]
}
export interface PmMemberDeclaration extends Audited, OfProject {
  projectId: Id
  memberGroups: PmMemberGroup[]
  groupCount: number
  memberCount: number
}

export interface PmCopyRecipient {
  id?: Id
  copyRecipientId: Id
  copyRecipientName: string
  copyRecipientAvatar: string
  copyRecipientOrganizationId: Id | null
  /** 1 once it has been told. */
  result?: number
  updateTime?: string
}
export interface PmArchiveFile {
  id: Id
  fileName: string
  url: string
  contentType: string
  /** Spelled as it travels. */
  pmDoucmentType: number
}
export interface PmArchiveBody {
  pmProjectName: string
  pmProjectType: number
  pmProjectId: Id
  projectId: Id
  description?: string
  projectCopyRecipients: PmCopyRecipient[]
  arichivesDetais: { annexId: Id; annexName: string; url: string; contentType: string; pmDoucmentType: number }[]
}
export interface PmArchive extends Audited, OfProject {
  projectId: Id
  description: string
  attachmentCount: number
  projectCopyRecipients: PmCopyRecipient[]
}

/** A proposal to change a record; `content` is the JSON text of all that it proposes. */
export interface PmChangeRecord extends Audited {
  pmProjectId: Id
  name: string
  content: string
  pmAuditProcessVo: Audited['auditProcess']
  /** Who made the version that this entry stands for. */
  changeUserName?: string
  changeUserAvatar?: string
}
