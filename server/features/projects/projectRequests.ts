import { pmProjectApi } from '~/model/api'
import { projectBodies } from '~/model/bodies/projects'
import type { OrganizationId, UserId } from '~/model/records/ids'
import type { PmProject } from '~/model/records/projects'
import { nowText } from '~/model/rules/dates'
import { passed, rejected } from '~/model/rules/decisionStates'
import { managerTypes, performanceType, projectTypes, roles, states } from '~/model/rules/projectOptions'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { codes, refuse } from '../../core/refusal'
import {
  asMs,
  decideWith,
  type KeptProject,
  midnight,
  type Project,
  type Proposal,
  type Projects,
} from './storedProjects'
import type { Somebody } from './projectTeam'

type Sent = (typeof projectBodies)['addProject']['_output']

/** Chosen as "无". */
const noDepartment = -1

/** New projects and their changes: what they say, and who leads them. */
export const serveProjects = ({ office: { staff, files }, serve }: FeatureContext, projects: Projects) => {
  const { records, chain, changes } = projects

  const personOf = (userId: UserId) => [staff.nameOf(userId), staff.accounts.get(userId)?.avatar ?? '']
  /** As pages read projects, their changes and their versions. */
  const wordsOf = ({
    leaders,
    managers,
    departmentId,
    name,
    projectType,
    businessType,
    description,
    state,
    attachments,
  }: Omit<Project, 'createTime'>) => ({
    name,
    projectId: 1,
    projectLeaders: leaders.map(({ id, userId, organizationId }) => {
      const [leaderName, leaderAvatar] = personOf(userId)
      return { id, leaderUserId: userId, leaderName, leaderAvatar, leaderOrganizationId: organizationId }
    }),
    projectManagers: managers.map(({ id, userId, organizationId, managerType }) => {
      const [managerName, managerAvatar] = personOf(userId)
      return {
        id,
        managerUserId: userId,
        managerName,
        managerAvatar,
        managerOrganizationId: organizationId,
        managerType,
      }
    }),
    projectType,
    ...(businessType ? { businessType } : {}),
    departmentId,
    departmentName: staff.departments.nameOf(departmentId),
    description,
    status: state,
    attachments,
  })
  const shown = (project: KeptProject, userId: UserId): PmProject => ({
    ...projects.audited(project, userId, chain.trail(project, userId)),
    ...wordsOf(project),
    isApplicationUser: projects.mayChange(project, userId),
    organizationId: project.organizationId ?? 0,
    revision: project.revision ?? 0,
    applicationDate: midnight(project.applicationDate),
    startDate: midnight(project.startDate),
    endDate: midnight(project.endDate),
  })

  const fieldsOf = (
    body: Sent,
    asked: Pick<Asked, 'user'>,
    organizationId: OrganizationId,
    known?: KeptProject,
  ): Omit<Project, 'state' | 'createTime'> => {
    const {
      name,
      projectLeaders,
      projectManagers,
      projectType = 0,
      departmentId = 0,
      applicationDate,
      startDate,
      endDate,
      description,
    } = body
    const businessType = body.businessType || known?.businessType
    if (projectManagers.filter(({ managerType }) => managerType === roles.manager).length !== 1)
      refuse('项目经理不能为空')
    for (const { value, name: title } of managerTypes)
      if (projectManagers.filter(({ managerType }) => managerType === value).length > 1) refuse(`${title}不能重复添加`)
    if (!projectTypes.some(({ value }) => value === projectType)) refuse('项目类型不能为空')
    if (projectType === performanceType && !businessType) refuse('运营类型不能为空')
    if (projectManagers.some(({ managerType }) => !managerTypes.some(({ value }) => value === managerType)))
      refuse('请重新选择项目负责人')
    // One that was dissolved since may stay.
    if (
      ![noDepartment, known?.departmentId].includes(departmentId) &&
      staff.departments.get(departmentId)?.organizationId !== organizationId
    )
      refuse('项目申请部门不能为空')
    if (startDate > endDate) refuse('项目结束时间不能小于开始时间')
    // Rows keep their ids: versions are compared by them.
    const standing = [...(known?.leaders ?? []), ...(known?.managers ?? [])]
    let last = Math.max(0, ...standing.map(({ id }) => id))
    const named = [
      ...projectLeaders.map(({ leaderUserId }) => leaderUserId),
      ...projectManagers.map(({ managerUserId }) => managerUserId),
    ]
    projects.needsThere(named, asked.user.id, standing, known && projects.companies(known))
    const rowOf = (rows: Somebody[] = [], userId: UserId, home?: number) => {
      const place = [
        home,
        standing.find(row => row.userId === userId && projects.isThere(row))?.organizationId,
        organizationId,
        staff.organizationsOf(userId)[0]?.id,
      ].find(id => id && staff.membership(userId, id))
      return { id: rows.find(row => row.userId === userId)?.id ?? ++last, userId, organizationId: place ?? null }
    }
    const leaderIds = new Map(projectLeaders.map(row => [row.leaderUserId, row]))
    return {
      name,
      projectType,
      departmentId,
      applicationDate,
      startDate,
      endDate,
      description,
      ...(businessType ? { businessType } : {}),
      leaders: [...leaderIds.values()].map(row => rowOf(known?.leaders, row.leaderUserId, row.leaderOrganizationId)),
      managers: projectManagers.map(row => ({
        ...rowOf(
          known?.managers.filter(({ managerType }) => managerType === row.managerType),
          row.managerUserId,
          row.managerOrganizationId,
        ),
        managerType: row.managerType ?? 0,
      })),
      attachments: files.taken(body.attachments, asked.user.id, known?.attachments),
    }
  }

  const changeRow = (proposal: Proposal, userId: UserId) => ({
    ...projects.changed(proposal, userId, changes.trail(proposal as never, userId)),
    name: (JSON.parse(proposal.content) as { name: string }).name,
  })

  serve(pmProjectApi, projectBodies, {
    getProjectList: () => projectTypes,
    getProjectManager: () => managerTypes,
    getProjectListAll(asked) {
      const { query, user } = asked
      const page = records.page(query, projects.found(asked, query), '-id')
      return { ...page, records: page.records.map(project => shown(project, user.id)) }
    },
    getProjectDetail: asked => shown(projects.open(asked, asked.params.id), asked.user.id),
    addProject(asked) {
      const organizationId = asked.here()
      const fields = fieldsOf(asked.body, asked, organizationId)
      chain.file(
        { ...fields, state: states.begun, createTime: nowText(), userId: asked.user.id, organizationId },
        projects.approvers(fields),
      )
      return done('提交成功')
    },
    ProjectPass: decideWith(chain, passed),
    ProjectReject: decideWith(chain, rejected),

    projectChange(asked) {
      const { body, user } = asked
      const project = projects.open(asked, asked.params.id)
      if (!projects.mayChange(project, user.id)) refuse('权限不足', codes.noRight)
      projects.needsOpen(project, true)
      const fields = {
        ...fieldsOf(body, asked, project.organizationId ?? 0, project),
        state: body.status ?? project.state,
      }
      const content = {
        ...wordsOf(fields),
        organizationId: project.organizationId,
        ...asMs(fields, 'applicationDate', 'startDate', 'endDate'),
      }
      changes.propose(
        project,
        {
          content: JSON.stringify(content),
          proposed: fields,
          pmProjectId: project.id,
          createTime: nowText(),
          userId: user.id,
          organizationId: project.organizationId,
        },
        projects.approvers(project),
        { revision: body.revision },
      )
      return done('提交成功')
    },
    projectChangeList(asked) {
      const page = changes.records.page(asked.query, projects.foundIn(changes.records, asked), '-id')
      return { ...page, records: page.records.map(proposal => changeRow(proposal, asked.user.id)) }
    },
    projectchangedetail: asked =>
      changeRow(projects.reach(changes, asked, asked.params.id, { text: '变更不存在' }), asked.user.id),
    projectChangePass: decideWith(changes, passed),
    projectChangeReject: decideWith(changes, rejected),
  })
}
