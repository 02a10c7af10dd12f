import type {
  PmArchive,
  PmArchiveFile,
  PmChangeRecord,
  PmMemberDeclaration,
  PmProgress,
  PmProgressReport,
  PmProject,
  ProjectEntry,
} from '../records/projects'
import { type Page, service } from './service'

interface ProjectReplies {
  getProjectListAll: Page<PmProject>
  getProjectManager: ProjectEntry[]
  getProjectList: ProjectEntry[]
  getProjectDetail: PmProject
  projectChangeList: Page<PmChangeRecord>
  projectchangedetail: PmChangeRecord
}
interface MemberReplies {
  getPersonnelList: Page<PmMemberDeclaration>
  personnelCheck: { isApplicationUser: boolean; isMemberManagementExist: boolean }
  getPersonnelDetail: PmMemberDeclaration
  getPersonnelChangeList: Page<PmChangeRecord>
  getPersonnelChangeDetail: PmChangeRecord
}
interface ArchiveReplies {
  getArchivesTypeList: ProjectEntry[]
  getArchivesList: Page<PmArchive>
  getArchivesChangeList: Page<PmChangeRecord>
  getArchivesListDetail: PmArchive
  getArchivesListChangeDetail: PmChangeRecord
  checkArchives: { isApplicationUser: boolean; isArchviesManagementExist: boolean }
  getFileList: Page<PmArchiveFile>
  changeFileList: Page<PmArchiveFile>
}
interface ProgressReplies {
  checkExsit: { isApplicationUser: boolean; isProgressExist: boolean }
  getScheduleList: Page<PmProgress>
  getScheduleDetail: PmProgress
  getScheduleChangeList: Page<PmChangeRecord>
  getScheduleChangeDetail: PmChangeRecord
  getScheduleInfo: PmProgress | null
  getScheduleReportList: Page<PmProgressReport>
  getScheduleReportDetail: PmProgressReport
  scheduleHistory: PmChangeRecord[]
}

/** Managed projects. */
export const pmProjectApi = service<ProjectReplies>()('O', {
  getProjectListAll: 'GET pm/project/list ?',
  getProjectManager: 'GET pm/project/manager/type/list ?',
  getProjectList: 'GET pm/project/type/list',
  addProject: 'POST pm/project body',
  getProjectDetail: 'GET pm/project/{id}/detail ?',
  ProjectReject: 'PUT pm/project/create/audit:reject body',
  ProjectPass: 'PUT pm/project/create/audit:pass body',
  projectChange: 'POST pm/project/{id}/change body',
  projectChangeList: 'GET pm/project/change/list ?',
  projectChangeReject: 'PUT pm/project/change/audit:reject body',
  projectChangePass: 'PUT pm/project/change/audit:pass body',
  projectchangedetail: 'LO: GET pm/project/change/{id}/detail',
  joinOrganizingId: 'POST organization/project/join ?',
})

/** Progress baselines and stage reports. */
export const pmProgressApi = service<ProgressReplies>()('O', {
  getPmProgress: 'POST pm/progress body',
  checkExsit: 'GET pm/progress/check/{id}',
  getScheduleList: 'GET pm/progress/list ?',
  getScheduleDetail: 'GET pm/progress/{id}/detail',
  schedulePass: 'PUT pm/progress/create/audit:pass body',
  scheduleReject: 'PUT pm/progress/create/audit:reject body',
  scheduleChange: 'POST pm/progress/{id}/change body',
  getScheduleChangeList: 'GET pm/progress/change/list ?',
  getScheduleChangeDetail: 'GET pm/progress/change/{id}/detail',
  scheduleChangePass: 'PUT pm/progress/change/audit:pass body',
  scheduleChangeReject: 'PUT pm/progress/change/audit:reject body',
  getScheduleInfo: 'GET pm/project/{id}/progress',
  getScheduleReportList: 'GET pm/progress/report/list ?',
  getScheduleReportDetail: 'GET pm/progress/report/{id}/detail',
  scheduleReport: 'POST pm/progress/detail/{id}/report body',
  scheduleReportPass: 'PUT pm/progress/report/audit:pass body',
  scheduleReportReject: 'PUT pm/progress/report/audit:reject body',
  scheduleHistory: 'LO: GET pm/progress/{id}/change/version/history',
})

/** Project member groups. */
export const pmMemberApi = service<MemberReplies>()('O', {
  personnelCreate: 'POST pm/member body',
  getPersonnelList: 'GET pm/member/list ?',
  personnelCheck: 'GET pm/member/check/{id}',
  getPersonnelDetail: 'GET pm/member/{id}/detail',
  personnelPass: 'PUT pm/member/create/audit:pass body',
  personnelReject: 'PUT pm/member/create/audit:reject body',
  personnelChangeCreate: 'POST pm/member/{id}/change body',
  getPersonnelChangeList: 'GET pm/member/change/list ?',
  getPersonnelChangeDetail: 'GET pm/member/change/{id}/detail',
  personnelChangePass: 'PUT pm/member/change/audit:pass body',
  personnelChangeReject: 'PUT pm/member/change/audit:reject body',
})

/** Project archives and their files. */
export const pmArchivesApi = service<ArchiveReplies>()('O', {
  getArchivesTypeList: 'GET pm/archives/type/list',
  addArchives: 'POST pm/archives body',
  ChangeArchives: 'POST pm/archives/{id}/change body',
  getArchivesList: 'GET pm/archives/list ?',
  getArchivesChangeList: 'GET pm/archives/change/list ?',
  getArchivesListDetail: 'GET pm/archives/{id}/detail',
  getArchivesListChangeDetail: 'GET pm/archives/change/{id}/detail',
  checkArchives: 'GET pm/archives/check/{id}',
  archivesPass: 'PUT pm/archives/create/audit:pass body',
  archivesReject: 'PUT pm/archives/create/audit:reject body',
  archivesChangePass: 'PUT pm/archives/change/audit:pass body',
  archivesChangeReject: 'PUT pm/archives/change/audit:reject body',
  getFileList: 'GET pm/archives/file/list ?',
  changeFileList: 'GET pm/archives/change/{id}/file ?',
  delFileList: 'DELETE pm/archives/file ?',
})
