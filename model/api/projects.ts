/*
 * Declares the requests for managed projects, progress, member groups and archives as four tables
 * that `service` turns into functions. They follow one pattern: a record is created, listed, read
 * by id and changed, and both creation and change have their own pass and reject rows. Those audit
 * rows have no id in the path, so what they decide on must be in the body, while details and new
 * changes take the id as first argument. All four tables switch `organization` off; where a row
 * sends a query or body, its type lets the caller add `organizationId` or `projectId` there.
 */
import type { archiveBodies, memberBodies, progressBodies, projectBodies } from '~/model/bodies/projects'
import type { AddressBookNode, OrganizationRecord } from '../records/people'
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
import { get, type Page, post, put, remove, service } from './service'

/**
 * Reads alone are typed. Rows that create, change, join or audit answer `unknown`, so their
 * callers can build on the envelope's `code` and `msg` but not on `data`.
 */
interface ProjectReplies {
  getProjectListAll: Page<PmProject>
  /**
   * Same entries as `getProjectList`, but this row sends a query; `getProjectList` takes no
   * argument, so a filter can be given only here.
   */
  getProjectManager: ProjectEntry[]
  getProjectList: ProjectEntry[]
  /**
   * Takes an id and then a query: `getProjectDetail(3, { organizationId: 5 })` asks for
   * `api/v1/pm/project/3/detail` with the organization as query. Data passed first would be
   * written into the path as the id.
   */
  getProjectDetail: PmProject
  projectChangeList: Page<PmChangeRecord>
  /**
   * Has the same record type as the entries of `projectChangeList`, and is the one row of its
   * table that runs without the loading indicator.
   */
  projectchangedetail: PmChangeRecord
}
interface MemberReplies {
  getPersonnelList: Page<PmMemberDeclaration>
  /**
   * The type allows all four combinations of the two flags, so neither may be read as the opposite
   * of the other.
   */
  personnelCheck: { isApplicationUser: boolean; isMemberManagementExist: boolean }
  getPersonnelDetail: PmMemberDeclaration
  getPersonnelChangeList: Page<PmChangeRecord>
  getPersonnelChangeDetail: PmChangeRecord
  /**
   * A bare array, as is `getPersonnelPeople`: there is no `records` to unwrap and no `total`,
   * unlike in the two paged lists above.
   */
  getPersonnelCompanies: OrganizationRecord[]
  getPersonnelPeople: AddressBookNode[]
}
interface ArchiveReplies {
  getArchivesTypeList: ProjectEntry[]
  getArchivesList: Page<PmArchive>
  getArchivesChangeList: Page<PmChangeRecord>
  getArchivesListDetail: PmArchive
  getArchivesListChangeDetail: PmChangeRecord
  /**
   * Field names reach the caller just as the sender answers them; nothing maps them in between.
   * Renaming one in this type alone would compile and then read `undefined`.
   */
  checkArchives: { isApplicationUser: boolean; isArchviesManagementExist: boolean }
  getFileList: Page<PmArchiveFile>
  /**
   * Reads in spite of its name: the row is a GET that takes an id and a query. `changeFileList(4,
   * { page: 1 })` asks for `api/v1/pm/archives/change/4/file`, while `getFileList` takes the query
   * alone.
   */
  changeFileList: Page<PmArchiveFile>
}
/**
 * `getPmProgress` has no key here. It is a POST with a body, unlike the other rows that begin with
 * `get`, and its `data` is `unknown`.
 */
interface ProgressReplies {
  checkExsit: { isApplicationUser: boolean; isProgressExist: boolean }
  getScheduleList: Page<PmProgress>
  getScheduleDetail: PmProgress
  getScheduleChangeList: Page<PmChangeRecord>
  getScheduleChangeDetail: PmChangeRecord
  /**
   * The id belongs to a project, as the path `pm/project/{id}/progress` shows, whereas
   * `getScheduleDetail` puts its id under `pm/progress`. Ids are plain numbers or texts, so the
   * compiler can't tell the two apart. Null has to be handled before a field is read.
   */
  getScheduleInfo: PmProgress | null
  getScheduleReportList: Page<PmProgressReport>
  getScheduleReportDetail: PmProgressReport
  /**
   * The whole list in one array, without paging, and read without the loading indicator.
   */
  scheduleHistory: PmChangeRecord[]
}

/** Managed projects. */
export const pmProjectApi = service<ProjectReplies, typeof projectBodies>({ organization: false })({
  getProjectListAll: get('pm/project/list', 'query'),
  getProjectManager: get('pm/project/manager/type/list', 'query'),
  getProjectList: get('pm/project/type/list'),
  addProject: post('pm/project', 'body'),
  getProjectDetail: get('pm/project/{id}/detail', 'query'),
  ProjectReject: put('pm/project/create/audit:reject', 'body'),
  ProjectPass: put('pm/project/create/audit:pass', 'body'),
  projectChange: post('pm/project/{id}/change', 'body'),
  projectChangeList: get('pm/project/change/list', 'query'),
  projectChangeReject: put('pm/project/change/audit:reject', 'body'),
  projectChangePass: put('pm/project/change/audit:pass', 'body'),
  projectchangedetail: get('pm/project/change/{id}/detail', { loading: false }),
  joinOrganizingId: post('organization/project/join', 'query'),
})

/** Progress baselines and stage reports. */
export const pmProgressApi = service<ProgressReplies, typeof progressBodies>({ organization: false })({
  getPmProgress: post('pm/progress', 'body'),
  checkExsit: get('pm/progress/check/{id}'),
  getScheduleList: get('pm/progress/list', 'query'),
  getScheduleDetail: get('pm/progress/{id}/detail'),
  schedulePass: put('pm/progress/create/audit:pass', 'body'),
  scheduleReject: put('pm/progress/create/audit:reject', 'body'),
  scheduleChange: post('pm/progress/{id}/change', 'body'),
  getScheduleChangeList: get('pm/progress/change/list', 'query'),
  getScheduleChangeDetail: get('pm/progress/change/{id}/detail'),
  scheduleChangePass: put('pm/progress/change/audit:pass', 'body'),
  scheduleChangeReject: put('pm/progress/change/audit:reject', 'body'),
  getScheduleInfo: get('pm/project/{id}/progress'),
  getScheduleReportList: get('pm/progress/report/list', 'query'),
  getScheduleReportDetail: get('pm/progress/report/{id}/detail'),
  scheduleReport: post('pm/progress/detail/{id}/report', 'body'),
  scheduleReportPass: put('pm/progress/report/audit:pass', 'body'),
  scheduleReportReject: put('pm/progress/report/audit:reject', 'body'),
  scheduleHistory: get('pm/progress/{id}/change/version/history', { loading: false }),
})

/** Project member groups. */
export const pmMemberApi = service<MemberReplies, typeof memberBodies>({ organization: false })({
  personnelCreate: post('pm/member', 'body'),
  getPersonnelList: get('pm/member/list', 'query'),
  personnelCheck: get('pm/member/check/{id}'),
  getPersonnelCompanies: get('pm/member/{id}/organization/list'),
  getPersonnelPeople: get('pm/member/{id}/people/list', 'query'),
  getPersonnelDetail: get('pm/member/{id}/detail'),
  personnelPass: put('pm/member/create/audit:pass', 'body'),
  personnelReject: put('pm/member/create/audit:reject', 'body'),
  personnelChangeCreate: post('pm/member/{id}/change', 'body'),
  getPersonnelChangeList: get('pm/member/change/list', 'query'),
  getPersonnelChangeDetail: get('pm/member/change/{id}/detail'),
  personnelChangePass: put('pm/member/change/audit:pass', 'body'),
  personnelChangeReject: put('pm/member/change/audit:reject', 'body'),
})

/** Project archives and their files. */
export const pmArchivesApi = service<ArchiveReplies, typeof archiveBodies>({ organization: false })({
  getArchivesTypeList: get('pm/archives/type/list'),
  addArchives: post('pm/archives', 'body'),
  ChangeArchives: post('pm/archives/{id}/change', 'body'),
  getArchivesList: get('pm/archives/list', 'query'),
  getArchivesChangeList: get('pm/archives/change/list', 'query'),
  getArchivesListDetail: get('pm/archives/{id}/detail'),
  getArchivesListChangeDetail: get('pm/archives/change/{id}/detail'),
  checkArchives: get('pm/archives/check/{id}'),
  archivesPass: put('pm/archives/create/audit:pass', 'body'),
  archivesReject: put('pm/archives/create/audit:reject', 'body'),
  archivesChangePass: put('pm/archives/change/audit:pass', 'body'),
  archivesChangeReject: put('pm/archives/change/audit:reject', 'body'),
  getFileList: get('pm/archives/file/list', 'query'),
  changeFileList: get('pm/archives/change/{id}/file', 'query'),
  delFileList: remove('pm/archives/file', 'query'),
})
