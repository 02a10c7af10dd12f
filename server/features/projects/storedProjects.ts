import type { Taken } from '~/model/records/files'
import type { DepartmentId, GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { ended, passed, pending, rejected, withdrawn } from '~/model/rules/decisionStates'
import { roles, states } from '~/model/rules/projectOptions'
import { operateTypes, targetTypes } from '~/model/rules/noticeTypes'
import { type Decided, isNext } from '../../core/decisions/whoDecides'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import type { Office } from '../../core/office'
import type { Kind, Stored, Where } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { type Led, openTeam, type Somebody } from './projectTeam'

export interface Project extends Led {
  name: string
  projectType: number
  businessType?: number
  departmentId: DepartmentId
  applicationDate: string
  startDate: string
  endDate: string
  description: string
  /** 0 set up, 1 running, 2 paused, 3 stopped, 4 closed; `status` is that of its approval. */
  state: number
  attachments: Taken[]
  createTime: string
}
export type KeptProject = Stored<Project & Decided>

export interface Proposed<T = unknown> {
  /** JSON text of all that is proposed, as pages read it. */
  content: string
  /** What the record becomes. */
  proposed: T
  /** Finished rows that it takes away; others are finished while it waits, and stay. */
  drops?: number[]
  pmProjectId: number
  createTime: string
}
export type Proposal = Stored<Proposed & Decided & { objectId: number }>

interface Waiting<T> {
  records: Kind<T & Decided>
  appoint(record: Stored<T & Decided>, people: { id: number; organizationId: OrganizationId | null }[]): unknown
}
interface Reached {
  id: number
  organizationId: OrganizationId | null
  pmProjectId?: number
}
interface Seen<T> {
  records: { get(id: GivenId): T | undefined }
  maySee(record: NoInfer<T>, userId: UserId): boolean
}

interface Deciding {
  decide(
    userId: UserId,
    id: GivenId,
    answer: typeof passed | typeof rejected,
    decision: { auditProcessId?: number; auditOpinion?: string },
  ): unknown
}
export const decideWith =
  ({ decide }: Deciding, answer: typeof passed | typeof rejected) =>
  ({ body, user }: Asked<{ pmAuditObjectId: number; pmAuditProcessId?: number; auditOpinion: string }>) => {
    const { pmAuditObjectId, pmAuditProcessId, auditOpinion } = body
    if (answer === rejected && !auditOpinion) refuse('请填写驳回意见')
    decide(user.id, pmAuditObjectId, answer, { auditProcessId: pmAuditProcessId, auditOpinion })
    return done(answer === passed ? '审批通过' : '审批驳回')
  }

export const midnight = (date: string | undefined) => (date ? `${date} 00:00:00` : '')
/** Days as bodies carry them. */
export const asMs = <Key extends string>(record: Record<Key, string>, ...keys: Key[]) =>
  Object.fromEntries(keys.map(key => [key, Date.parse(record[key])])) as Record<Key, number>
/** Withdrawn and ended ones read as rejected. */
export const resultOf = ({ status }: Pick<Decided, 'status'>) => Math.min(status, rejected)
export const wantedResults = (results: number[] = []) =>
  results.length
    ? { status: results.flatMap(result => (result === rejected ? [rejected, withdrawn, ended] : [result])) }
    : {}

/** What has become of a record since somebody was asked to decide on it; nothing while it waits for them. */
export const stateFor = (record: Pick<Decided, 'status' | 'turn'>, userId: UserId) =>
  record.status !== pending
    ? ['', '审批通过', '审批驳回', '已撤回', '已结束'][record.status]
    : isNext(record, userId)
      ? undefined
      : '审批中'

/** What a proposal says, with its project as that is called by now. */
const renamed = (content: string, name: string) => {
  const keys = ['projectName', 'pmProjectName']
  if (!keys.some(key => content.includes(`"${key}":`) && !content.includes(`"${key}":${JSON.stringify(name)}`)))
    return content
  const said = JSON.parse(content) as Record<string, unknown>
  for (const key of keys) if (key in said) said[key] = name
  return JSON.stringify(said)
}

/** What narrows a list of projects, or of their records. */
export interface Filter {
  pmProjectName?: string
  pmProjectIds?: number[]
  status?: number[]
  pmProjectType?: number
  auditResult?: number[]
}
const listed = <T>(wanted: T[] = []) => (wanted.length ? wanted : undefined)
const wantedProjects = ({ pmProjectName, status, pmProjectType }: Filter) => ({
  ...(pmProjectName ? { name: { like: pmProjectName } } : {}),
  state: listed(status),
  projectType: pmProjectType || undefined,
})

/** Projects, with who leads them and who answers for what. */
export const openProjects = (office: Office) => {
  const { staff, decisions, notices } = office
  const projectNotice = (record: KeptProject, event: string) =>
    event === 'decided'
      ? {
          typeCode: 'PROJECTAPPROVAL' as const,
          name: `项目${record.name}${record.status === passed ? '已通过审批' : '被驳回'}`,
          ifInvite: 1,
          targetType: targetTypes.record,
          organizationId: record.organizationId,
        }
      : {
          typeCode: 'PROJECTAPPROVAL' as const,
          name: `项目${record.name}等待您的审批`,
          targetType: targetTypes.record,
          organizationId: record.organizationId,
          params: { name: record.name, startDate: Date.parse(record.startDate), endDate: Date.parse(record.endDate) },
        }

  const chain = decisions.chain<Project>(
    'pm project',
    ['organizationId', 'organizationId status state projectType name'],
    {
      outlives: record => hearers(record),
      says: projectNotice,
    },
  )
  /** What waits for a project's leaders, by the table in which it stands. */
  const waiting = new Map<
    string,
    { ids(project: KeptProject): number[]; ask(id: number, project: KeptProject): void }
  >()
  const askAnew = office.resumableWork(
    'decisions for new leaders',
    10,
    (some: [table: string, id: number][], projectId: number) => {
      const project = chain.records.get(projectId)
      if (project) for (const [table, id] of some) waiting.get(table)?.ask(id, project)
    },
  )
  const listeners: ((project: KeptProject, by: UserId) => void)[] = []
  const decided: { get(id: GivenId): Stored<Decided> | undefined }[] = []
  const changes = chain.changes<Proposed<Partial<Project>>>('项目', {
    outlives: record => hearers(record),
    says(proposal, event) {
      const project = chain.records.get(proposal.objectId)
      const name = project?.name ?? ''
      if (event === 'decided')
        return {
          typeCode: 'PROJECTAPPROVAL',
          name: `项目${name}的变更${proposal.status === passed ? '已通过审批' : '被驳回'}`,
          ifInvite: 1,
          targetType: targetTypes.change,
          organizationId: proposal.organizationId,
        }
      return {
        typeCode: 'PROJECTAPPROVAL',
        name: `项目${name}的变更等待您的审批`,
        targetType: targetTypes.change,
        organizationId: proposal.organizationId,
        params: {
          name,
          changeUserName: staff.nameOf(proposal.userId),
          changeCreatTime: Date.parse(proposal.createTime),
        },
      }
    },
    applied: (_, { proposed }) => proposed,
    passed(proposal) {
      const project = chain.records.get(proposal.objectId)!
      const before = changes.versions(project.id, 1)[0].content.leaders
      const namesOf = (leaders: Somebody[]) => leaders.map(({ userId }) => userId).join()
      if (namesOf(before) !== namesOf(project.leaders))
        askAnew(
          project.id,
          [...waiting].flatMap(([table, { ids }]) => ids(project).map((id): [string, number] => [table, id])),
          project.id,
        )
      it.regrouped(project, proposal.userId)
    },
  })

  const { isThere } = staff
  /** Who goes on with what somebody has left behind: the project's manager, or else its leaders, or else whoever decides. */
  const heirs = ({ managers, leaders, organizationId }: KeptProject): Pick<Somebody, 'userId' | 'organizationId'>[] =>
    [managers.filter(({ managerType }) => managerType === roles.manager), leaders]
      .map(people => people.filter(isThere))
      .find(people => people.length) ??
    staff.deciders(organizationId!).userIds.map(userId => ({ userId, organizationId: null }))

  const team = openTeam(office, chain.records)
  /** Who filed something of a project, as long as they work there or have a part in it; then whoever goes on with it. */
  const hearers = ({ id, userId, organizationId, pmProjectId = id }: Somebody & { pmProjectId?: number }): number[] => {
    const project = chain.records.get(pmProjectId)!
    return isThere({ userId, organizationId }) || team.has(project, userId)
      ? [userId]
      : heirs(project).map(person => person.userId)
  }
  /** Wherever they work: who decides, reads along or has a part in the project. */
  const isTheirs = <T extends Reached>({ maySee }: Seen<T>, record: T, userId: UserId) => {
    const project = chain.records.get(record.pmProjectId ?? record.id)
    return maySee(record, userId) || (!!project && team.has(project, userId))
  }
  /** Everybody reads what their organization has; those who have a part in a project may work elsewhere. */
  const reach = <T extends Reached>(
    seen: Seen<T>,
    { user, here }: Pick<Asked, 'user' | 'here'>,
    id: GivenId,
    { text }: { text: string },
  ) => {
    const record = seen.records.get(id) ?? refuse(text, codes.notFound)
    return isTheirs(seen, record, user.id) || record.organizationId === here() ? record : refuse(text, codes.notFound)
  }
  /** The same holds for its files, and those of its changes and earlier versions. */
  const guard = <T extends Reached, P extends object>(
    seen: Seen<T>,
    proposals?: Seen<P> & Pick<typeof changes, 'subjectOf'>,
  ) =>
    office.files.readers.push((userId, id) => {
      const proposal = proposals?.records.get(id)
      const record = seen.records.get(id) ?? (proposals && seen.records.get(proposals.subjectOf(id)))
      return (
        record &&
        (isTheirs(seen, record, userId) ||
          (!!proposal && proposals!.maySee(proposal, userId)) ||
          !!staff.membership(userId, record.organizationId!))
      )
    })
  guard(chain, changes)
  /** The same for lists: the company's projects, and those elsewhere; of both those of `pmProjectIds`, where it names any. */
  const reached = ({ user, here }: Pick<Asked, 'user' | 'here'>, pmProjectIds?: number[]) => {
    const organizationId = here()
    const ids = listed(pmProjectIds)
    const among = new Set(ids)
    const others = team.elsewhere(user.id, organizationId)
    return { organizationId, ids, others: ids ? others.filter(id => among.has(id)) : others }
  }

  const approvers = ({ leaders }: Pick<Project, 'leaders'>) =>
    leaders.filter(isThere).map(({ userId, organizationId }) => ({ id: userId, organizationId }))

  decided.push(chain.records, changes.records)
  // Cards say whether it still waits for who reads them.
  notices.withState(({ typeCode, ifInvite, operateType, linkId, userId }) => {
    if (!/^.+APPROVAL$/.test(typeCode) || ifInvite || operateType === operateTypes.copies) return
    for (const records of decided) {
      const record = records.get(linkId)
      if (record) return { state: stateFor(record, userId) }
    }
  })

  const nameOfProject = (id: number) => chain.records.get(id)?.name ?? ''
  const it = {
    chain,
    changes,
    records: chain.records,
    team,
    reach,
    guard,
    found(asked: Pick<Asked, 'user' | 'here'>, filter: Filter): Where<Project & Decided>[] {
      const { organizationId, ids, others } = reached(asked, filter.pmProjectIds)
      const wanted = { ...wantedProjects(filter), ...wantedResults(filter.auditResult) }
      return [
        { organizationId, id: ids, ...wanted },
        { id: others, ...wanted },
      ]
    },
    /** What belongs to them. */
    foundIn(
      records: Pick<Kind<{ organizationId: OrganizationId | null; pmProjectId: number }>, 'values'>,
      asked: Pick<Asked, 'user' | 'here'>,
      filter: Filter = {},
    ): { organizationId?: OrganizationId; pmProjectId?: number[] }[] {
      const { organizationId, ids, others } = reached(asked, filter.pmProjectIds)
      const ways = [{ organizationId, pmProjectId: ids }, { pmProjectId: others }]
      const wanted = wantedProjects(filter)
      if (Object.values(wanted).every(value => value === undefined)) return ways
      // Of any number of projects only those that have some are looked at.
      const id = ways.flatMap(where => records.values('pmProjectId', where))
      return [{ pmProjectId: chain.records.ids({ id, ...wanted }) }]
    },
    open: (asked: Pick<Asked, 'user' | 'here'>, id: GivenId): KeptProject =>
      reach(chain, asked, id, { text: '项目不存在' }),
    /** Those who have left decide nothing more: without any left, the managers of the organization step in. */
    approvers: (project: Pick<Project, 'leaders'>) => ({ approvers: approvers(project), appointed: true }),
    /** New leaders find there what the old ones haven't decided. */
    decides<T extends object>({ records, appoint }: Waiting<T>, of: (project: KeptProject) => Where<T>) {
      decided.push(records)
      waiting.set(records.table, {
        ids: project => records.ids({ ...of(project), status: pending } as Where<T & Decided>),
        ask(id, project) {
          const record = records.get(id)
          if (record) appoint(record, approvers(project))
        },
      })
    },
    /** Who has a part in a project has changed. */
    onRegroup: (listener: (typeof listeners)[number]) => void listeners.push(listener),
    regrouped: (project: KeptProject, by: UserId) => listeners.forEach(tell => tell(project, by)),
    /** The manager, and whoever answers for that part. */
    answersFor: ({ managers }: Project, userId: UserId, role: number) =>
      managers.some(
        manager =>
          manager.userId === userId &&
          isThere(manager) &&
          (manager.managerType === roles.manager || manager.managerType === role),
      ),
    /** Refuses what a project takes only while it runs; its own changes end a pause. */
    needsOpen({ state }: Project, isOwn = false) {
      if (state > 2) refuse('项目已终止或结项')
      if (state === states.paused && !isOwn) refuse('项目已暂停')
    },
    isThere,
    /** Who decides now on what belongs to a project, as long as that runs. */
    decidersOf: (project: KeptProject): UserId[] => {
      if (project.state > states.running) return []
      const leaders = approvers(project)
      return leaders.length ? leaders.map(({ id }) => id) : staff.deciders(project.organizationId!).userIds
    },
    heirs,
    hearers,
    /** Those that take part: its own, and those of whoever leads it or answers for something. */
    companies({ organizationId, leaders, managers }: KeptProject): OrganizationId[] {
      const places = [...leaders, ...managers].filter(isThere).map(person => person.organizationId)
      return [...new Set([organizationId, ...places])].filter(id => id !== null)
    },
    /** Names all at once who take part for none of these companies. Whoever changes a record may not know those whom its filer chose from a sister company. */
    needsThere(userIds: UserId[], by: UserId, standing: Somebody[], companies: OrganizationId[] = []) {
      const isColleague = staff.colleagues(by)
      const guests = new Set(companies.flatMap(id => staff.people(id).map(({ userId }) => userId)))
      const others = new Set(userIds.filter(userId => !guests.has(userId) && !isColleague(userId)))
      const known = standing.filter(({ userId }) => others.has(userId))
      for (const row of known) if (isThere(row)) others.delete(row.userId)
      if (!others.size) return
      const own = staff.organizationsOf(by).map(({ id }) => id)
      const places = [...new Set([...companies, ...own, ...known.flatMap(row => row.organizationId ?? [])])]
      const names = [...new Set([...others].map(userId => staff.nameIn(userId, ...places)))]
      const rest = names.length > 10 ? `等${names.length}人` : ''
      refuse(`${names.slice(0, 10).join('、')}${rest}不在参与项目的组织机构中，请重新选择`)
    },
    mayChange: (project: KeptProject, userId: UserId) =>
      (isThere(project) ? [project] : heirs(project)).some(person => person.userId === userId),

    /** Of any record that leaders decide on. */
    audited(record: Stored<Decided & { createTime: string }>, userId: UserId, trail: ReturnType<typeof chain.trail>) {
      return {
        id: record.id,
        auditResult: resultOf(record),
        isAuditUser: record.steps.some(step => !step.isCopy && step.userId === userId) || isNext(record, userId),
        isApplicationUser: record.userId === userId,
        creatorId: record.userId,
        creatorName: staff.nameOf(record.userId),
        creatorAvatar: staff.accounts.get(record.userId)?.avatar ?? '',
        createTime: record.createTime,
        organizationName: staff.companyFor(userId, record.organizationId),
        auditProcess: trail,
      }
    },
    /** A proposal to change a record. */
    changed(proposal: Proposal, userId: UserId, trail: ReturnType<typeof chain.trail>) {
      const { pmProjectId, objectId, content } = proposal
      const name = nameOfProject(pmProjectId)
      return {
        ...it.audited(proposal, userId, trail),
        pmAuditProcessVo: trail,
        pmProjectId,
        objectId,
        projectId: 1,
        name,
        projectName: name,
        pmProjectName: name,
        content: renamed(content, name),
      }
    },
  }
  return it
}
export type Projects = ReturnType<typeof openProjects>
