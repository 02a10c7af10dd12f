import { pmMemberApi } from '~/model/api'
import { memberBodies } from '~/model/bodies/projects'
import type { GivenId, UserId } from '~/model/records/ids'
import { passed, rejected } from '~/model/rules/decisionStates'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import { roles } from '~/model/rules/projectOptions'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { peopleAt, workplaces } from '../../core/people/whoWorksWhere'
import { nextId } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { type Kept, managed } from './fileAndChangeRecords'
import { decideWith, type KeptProject, type Projects } from './storedProjects'
import type { Group, Groups, Somebody } from './projectTeam'

type Sent = (typeof memberBodies)['personnelCreate']['_output']['memberGroups']

/** Who works on a project, in groups with a leader each. */
export const serveMembers = ({ office, serve }: FeatureContext, projects: Projects) => {
  const { staff, store } = office
  const groups = managed<Groups>(office, projects, {
    name: 'pm member',
    title: '人员申报',
    notice: 'PERSONNELAPPROVAL',
    role: roles.members,
    only: ['isMemberManagementExist', '当前项目已创建小组'],
    applied: (_, proposed: Group[]) => ({ groups: proposed }),
    // Until then it counted already.
    rejected: ({ pmProjectId }, by) => projects.regrouped(projects.records.get(pmProjectId)!, by),
    changed: ({ pmProjectId }, by) => projects.regrouped(projects.records.get(pmProjectId)!, by),
  })

  const wordsOf = (project: KeptProject, list: Group[]) => {
    const placeOf = workplaces(
      staff,
      project.organizationId,
      list.flatMap(({ members }) => members.map(({ userId }) => userId)),
    )
    const person = ({ id, userId, organizationId }: Somebody) => {
      const account = staff.accounts.get(userId)
      return {
        id,
        userId,
        userName: account?.name ?? '',
        userAvatar: account?.avatar ?? '',
        userOrganizationId: organizationId,
        ...placeOf(userId),
      }
    }
    return {
      projectId: 1,
      pmProjectId: project.id,
      pmProjectName: project.name,
      pmProjectType: project.projectType,
      memberGroups: list.map(({ id, name, duty, leader, members }) => ({
        id,
        name,
        duty,
        groupLeaders: [person(leader)],
        groupMembers: members.map(person),
      })),
      groupCount: list.length,
      memberCount: list.reduce((sum, { members }) => sum + members.length, 0),
    }
  }
  const shown = (record: Kept<Groups>, userId: UserId) => ({
    ...groups.base(record, userId),
    ...wordsOf(groups.projectOf(record), record.groups),
  })

  const groupsOf = (sent: Sent, project: KeptProject, by: UserId, known: Group[] = []): Group[] => {
    const { organizationId } = project
    const userIds = sent.flatMap(({ groupMembers }) => groupMembers.map(({ userId }) => userId))
    projects.needsThere(
      userIds,
      by,
      known.flatMap(({ members }) => members),
      projects.companies(project),
    )
    const seen = new Set<number>()
    const repeated = userIds
      .filter(userId => seen.has(userId) || !seen.add(userId))
      .map(userId => staff.accounts.get(userId)?.name ?? '')
    if (repeated.length)
      refuse(repeated.length > 2 ? `${repeated[0]}、${repeated[1]}等人已重复存在` : `${repeated[0]}已重复存在`)
    return sent.map(({ id, name, duty, groupLeaders, groupMembers }) => {
      const before = known.find(group => group.id === id)
      const rowOf = (
        { userId, userOrganizationId }: Sent[number]['groupMembers'][number],
        rows: Somebody[] = [],
      ): Somebody => ({
        id: rows.find(row => row.userId === userId)?.id ?? nextId(store),
        userId,
        organizationId:
          [userOrganizationId, organizationId].find(place => place && staff.membership(userId, place)) ?? null,
      })
      const [leader] = groupLeaders
      if (!groupMembers.some(({ userId }) => userId === leader?.userId)) refuse('小组信息不能有空值')
      return {
        id: before?.id ?? nextId(store),
        name,
        duty,
        leader: rowOf(leader, before && [before.leader]),
        members: groupMembers.map(member => rowOf(member, before?.members)),
      }
    })
  }

  /** Whom the groups of a project may come from. */
  const companiesFor = (asked: Pick<Asked, 'user' | 'here'>, id: GivenId) => {
    const project = projects.open(asked, id)
    // Its leaders have agreed then to who takes part: nobody reads the staff of another company by naming it.
    if (project.status !== passed) refuse('项目尚未通过审批')
    if (!groups.mayFile(project, asked.user.id)) refuse('您不是当前项目负责人无权操作', codes.noRight)
    const own = staff.organizationsOf(asked.user.id).map(({ id }) => id)
    return staff.organizations.some([...new Set([...own, ...projects.companies(project)])])
  }
  serve(pmMemberApi, memberBodies, {
    getPersonnelCompanies: asked => companiesFor(asked, asked.params.id).map(({ id, name }) => ({ id, name })),
    getPersonnelPeople(asked) {
      const company = companiesFor(asked, asked.params.id).find(({ id }) => id === asked.query.organizationId)
      if (!company) return refuse('权限不足', codes.noRight)
      const { here, named } = peopleAt(staff, company.id)
      return named(here.keys()).map(({ userId, name, avatar, departmentName }) => ({
        id: userId,
        type: nodeTypes.person,
        name,
        avatar,
        path: departmentName,
        isNamesake: staff.isNamesake(userId, company.id),
        organizationId: company.id,
      }))
    },
    personnelCheck: asked => groups.check(asked, asked.params.id),
    personnelCreate(asked) {
      const project = projects.open(asked, asked.body.pmProjectId)
      groups.file(asked, project.id, { groups: groupsOf(asked.body.memberGroups, project, asked.user.id) })
      return done('提交成功')
    },
    getPersonnelList: asked => groups.list(asked, record => shown(record, asked.user.id)),
    getPersonnelDetail: asked => shown(groups.open(asked, asked.params.id), asked.user.id),
    personnelPass: decideWith(groups.chain, passed),
    personnelReject: decideWith(groups.chain, rejected),
    personnelChangeCreate(asked) {
      const record = groups.open(asked, asked.params.id)
      const project = groups.projectOf(record)
      const proposed = groupsOf(asked.body.memberGroups, project, asked.user.id, record.groups)
      groups.propose(asked, record.id, { content: wordsOf(project, proposed), proposed, revision: asked.body.revision })
      return done('提交成功')
    },
    getPersonnelChangeList: groups.changeList,
    getPersonnelChangeDetail: asked => groups.changeRow(groups.change(asked, asked.params.id), asked.user.id),
    personnelChangePass: decideWith(groups.changes, passed),
    personnelChangeReject: decideWith(groups.changes, rejected),
  })
  return groups
}
