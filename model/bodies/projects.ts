import { z } from 'zod'
import { count, day, files, id, ids, json, many, maybeId, text, withOthers } from '~/model/records/wire'

/** Of every list of records that belong to projects. */
export const pmFilter = {
  pmProjectName: text(100),
  auditResult: ids,
  pmProjectIds: ids,
  status: ids,
  pmProjectType: count(),
}
/** Passes or rejects a record, a change or a report; most pages take an opinion of any length. */
export const pmDecision = z.object({ pmAuditObjectId: id, pmAuditProcessId: maybeId, auditOpinion: text(2000) })
/** Which state of a record a change was written over. */
export const written = { revision: count() }
const needed = (what: string) => day.refine(value => !!value, what).transform(String)

const person = (name: string) => ({ id: maybeId, [`${name}UserId`]: id, [`${name}OrganizationId`]: maybeId })
const project = z.object({
  name: text(100, '项目名称不能为空'),
  projectLeaders: many(
    z.object(person('leader') as { id: typeof maybeId; leaderUserId: typeof id; leaderOrganizationId: typeof maybeId }),
    20,
    { least: 1, need: '项目领导不能为空' },
  ),
  projectManagers: many(
    z.object({
      ...(person('manager') as { id: typeof maybeId; managerUserId: typeof id; managerOrganizationId: typeof maybeId }),
      managerType: count(1, 100),
    }),
    40,
  ),
  projectType: count(1, 100),
  businessType: count(1, 2),
  /** -1: none. */
  departmentId: count(-1, Number.MAX_SAFE_INTEGER),
  applicationDate: needed('项目申请时间不能为空'),
  startDate: needed('项目开始时间不能为空'),
  endDate: needed('项目结束时间不能为空'),
  description: text(5000, '项目说明不能为空'),
  attachments: files,
})

const stage = z.object({
  id: maybeId,
  title: text(40),
  name: text(10, '卡片信息不能为空'),
  projectStage: count(0, 100),
  description: text(2000),
  startDate: needed('卡片信息不能为空'),
  endDate: needed('卡片信息不能为空'),
  isMilestone: count(0, 1),
})
const baseline = z.object({
  pmProjectId: id,
  progressDetails: json(many(stage, 60, { least: 1, need: '卡片信息不能为空' })),
})

const groupPerson = z.object({ id: maybeId, userId: id, userOrganizationId: maybeId })
const groups = z.object({
  pmProjectId: id,
  memberGroups: many(
    z.object({
      id: maybeId,
      name: text(40, '小组信息不能有空值'),
      duty: text(50, '小组信息不能有空值'),
      groupLeaders: many(groupPerson, 1),
      groupMembers: many(groupPerson, 500),
    }),
    50,
    { least: 1, need: '小组信息不能有空值' },
  ),
})

/** What the requests of `pmProjectApi` and `pmProgressApi` take. */
export const projectBodies = {
  getProjectListAll: z.object(pmFilter),
  addProject: project,
  projectChange: project.extend({ ...written, status: count(0, 4) }),
  ProjectPass: pmDecision,
  ProjectReject: pmDecision,
  projectChangePass: pmDecision,
  projectChangeReject: pmDecision,
}
export const progressBodies = {
  getScheduleList: z.object(pmFilter),
  getPmProgress: baseline,
  scheduleChange: baseline.extend(written),
  schedulePass: pmDecision,
  scheduleReject: pmDecision,
  scheduleChangePass: pmDecision,
  scheduleChangeReject: pmDecision,
  scheduleReport: withOthers(
    z.object({
      progressDetailStatus: count(0, 2),
      content: text(2000, '项目进度情况不能为空'),
      attachments: files,
    }),
    'pmProgressId',
    'pmProjectId',
    'name',
  ),
  scheduleReportPass: pmDecision,
  scheduleReportReject: pmDecision,
}
export const memberBodies = {
  personnelCreate: groups,
  getPersonnelList: z.object(pmFilter),
  getPersonnelPeople: z.object({ organizationId: id }),
  personnelPass: pmDecision,
  personnelReject: pmDecision,
  personnelChangeCreate: groups.extend(written),
  personnelChangePass: pmDecision,
  personnelChangeReject: pmDecision,
}

const copies = many(z.object({ copyRecipientId: id, copyRecipientOrganizationId: maybeId }), 50, {
  least: 1,
  need: '抄送人不能为空',
})
const archiveFiles = many(z.object({ annexId: id, annexName: text(200), pmDoucmentType: count(1, 100) }), 100, {
  least: 1,
  need: '上传附件不能为空',
})
const archive = z.object({
  pmProjectId: id,
  description: text(2000),
  projectCopyRecipients: copies,
  arichivesDetais: archiveFiles,
})
const archiveQuery = z.object({ fileName: text(100), archivesId: maybeId, pmProjectId: maybeId })
export const archiveBodies = {
  getArchivesList: z.object(pmFilter),
  addArchives: archive,
  ChangeArchives: archive,
  archivesPass: pmDecision,
  archivesReject: pmDecision,
  archivesChangePass: pmDecision,
  archivesChangeReject: pmDecision,
  getFileList: archiveQuery,
  changeFileList: archiveQuery,
}
