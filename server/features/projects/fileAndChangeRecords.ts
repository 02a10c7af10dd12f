import type { GivenId, UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import { pending, passed } from '~/model/rules/decisionStates'
import { roles } from '~/model/rules/projectOptions'
import { targetTypes } from '~/model/rules/noticeTypes'
import type { Chain, Decided } from '../../core/decisions/whoDecides'
import type { Decision } from '../../core/decisions/approvalChains'
import type { Asked } from '../../core/requests/http'
import type { Office } from '../../core/office'
import { pageOf, type Stored, type Where } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Category, Said } from '../../core/notices/notices'
import {
  type Filter,
  type KeptProject,
  type Projects,
  type Proposal,
  type Proposed,
  wantedResults,
} from './storedProjects'

/** What every record of a project has. */
export interface Managed {
  pmProjectId: number
  createTime: string
}
export type Kept<T> = Stored<T & Managed & Decided>

interface Description<T> {
  name: string
  /** As texts call it. */
  title: string
  notice: Category
  /** Who may file it: whoever answers for that part, beside the project's manager, or as `mayFile` says. */
  role?: number
  mayFile?(project: KeptProject, userId: UserId): boolean
  /** A project has one at a time: the flag by which pages ask, and the refusal. */
  only?: [flag: string, text: string]
  /** As whoever filed several hears which one was decided; else by its project and title. */
  named?(record: Kept<T>, project: KeptProject): string
  /** What the notices of the record and of a change say, where not who filed it and when. */
  about?(record: Kept<T>, project: KeptProject): Record<string, unknown>
  aboutChange?(record: Kept<T>, proposal: Stored<Proposed & Decided>, project: KeptProject): Record<string, unknown>
  /** Fields by which pages narrow the list, besides its status. */
  filters?: (keyof T & string)[]
  /** Lists in it by which it is found. */
  indexed?: string[]
  /** Several changes may wait at once. */
  many?: boolean
  /** Projects that have ended still take it. */
  late?: boolean
  /** Only figures hang on it: whoever decides may still refuse it as long as its project runs. */
  regrets?: boolean
  /** What a passed change makes of the record as it stands by then; its own status says so already. */
  applied?(record: Kept<T>, proposed: never, drops?: number[]): Partial<T>
  changed?(record: Kept<T>, by: UserId): void
  filed?(record: Kept<T>): void
  passed?(record: Kept<T>, by: UserId, decision: Decision): void
  rejected?(record: Kept<T>, by: UserId): void
  /** Who reads it elsewhere, besides those who decide or got a copy. */
  alsoFor?(record: Kept<T>, userId: UserId): boolean
  /** What those read who got a copy. */
  copied?(record: Kept<T>, project: KeptProject): Partial<Said> & Pick<Said, 'name' | 'params'>
  /** Of all its notices. */
  told?: Partial<Said>
}

/** A kind of record that belongs to a project: filed by those who answer for it, decided by its leaders, changed by proposals. */
export const managed = <T extends object>({ decisions, staff }: Office, projects: Projects, kind: Description<T>) => {
  const { nameOf } = staff
  const projectOf = (record: Managed) => projects.records.get(record.pmProjectId)!
  const about = (record: Kept<T>, event: string, targetType: number) => {
    const project = projectOf(record)
    const { organizationId } = record
    if (event === 'copied' && kind.copied)
      return { typeCode: kind.notice, targetType, organizationId, ...kind.copied(record, project) }
    if (event === 'decided')
      return {
        typeCode: kind.notice,
        name: `${kind.named?.(record, project) ?? `${project.name}的${kind.title}`}${record.status === passed ? '已通过审批' : '被驳回'}`,
        ifInvite: 1,
        targetType,
        organizationId,
      }
    return {
      ...kind.told,
      typeCode: kind.notice,
      name: `${project.name}的${kind.title}等待您的审批`,
      targetType,
      organizationId,
      params: kind.about?.(record, project) ?? {
        name: project.name,
        creatorUserName: nameOf(record.userId),
        creatorCreatTime: Date.parse(record.createTime),
      },
    }
  }

  const chain = decisions.chain<T & Managed>(
    kind.name,
    [
      'organizationId',
      ...['organizationId pmProjectId', 'pmProjectId'].map(place =>
        [place, 'status', ...(kind.filters ?? [])].join(' '),
      ),
      ...(kind.indexed ?? []),
    ],
    {
      outlives: projects.hearers,
      regrets: record => (kind.regrets ? projects.decidersOf(projectOf(record)) : []),
      says: (record, event) => about(record as Kept<T>, event, 1),
      passed: (record, by, decision) => kind.passed?.(record as Kept<T>, by, decision),
      rejected: (record, by) => kind.rejected?.(record as Kept<T>, by),
    },
  )
  const records = chain.records
  const changes = chain.changes<Proposed>(kind.title, {
    many: kind.many,
    outlives: projects.hearers,
    says(proposal, event) {
      const record = records.get(proposal.objectId) as Kept<T>
      const project = projectOf(record)
      const { organizationId } = proposal
      if (event === 'copied' && kind.copied)
        return {
          typeCode: kind.notice,
          targetType: targetTypes.change,
          organizationId,
          linkId: record.id,
          ...kind.copied(record, project),
        }
      if (event === 'decided')
        return {
          typeCode: kind.notice,
          name: `${project.name}的${kind.title}变更${proposal.status === passed ? '已通过审批' : '被驳回'}`,
          ifInvite: 1,
          targetType: targetTypes.change,
          organizationId,
        }
      return {
        ...kind.told,
        typeCode: kind.notice,
        name: `${project.name}的${kind.title}变更等待您的审批`,
        targetType: targetTypes.change,
        organizationId,
        params: kind.aboutChange?.(record, proposal, project) ?? {
          name: project.name,
          changeUserName: nameOf(proposal.userId),
          changeCreatTime: Date.parse(proposal.createTime),
        },
      }
    },
    passed: ({ objectId, userId }) => kind.changed?.(records.get(objectId) as Kept<T>, userId),
    applied: (record, { proposed, drops }) =>
      (kind.applied?.(record as Kept<T>, proposed as never, drops) ?? proposed) as Partial<T & Managed>,
  })

  projects.decides(chain, ({ id }) => ({ pmProjectId: id }) as Where<T & Managed>)
  projects.decides(changes, ({ id }) => ({ pmProjectId: id }))

  const mayFile =
    kind.mayFile ??
    ((project: KeptProject, userId: UserId) => projects.answersFor(project, userId, kind.role ?? roles.manager))
  const live = (pmProjectId: number) =>
    records.first({ pmProjectId, status: [pending, passed] } as Where<T & Managed & Decided>) as Kept<T> | undefined

  /** Goes with the responsibility, where there is one: whoever hands that over changes nothing more. */
  const mayChange = (record: Kept<T>, userId: UserId) =>
    kind.role ? mayFile(projectOf(record), userId) : record.userId === userId

  /** Who got a copy of a change reads what it changed. */
  const maySee = (record: Kept<T>, userId: UserId) =>
    chain.maySee(record, userId) ||
    changes.records
      .find({ objectId: record.id, copied: { has: userId } })
      .some(proposal => changes.maySee(proposal, userId))
  projects.guard(
    {
      records: records as { get(id: GivenId): Kept<T> | undefined },
      maySee: (record, userId) => maySee(record, userId) || !!kind.alsoFor?.(record, userId),
    },
    changes,
  )
  const open = (asked: Pick<Asked, 'user' | 'here'>, id: GivenId) =>
    projects.reach({ records, maySee }, asked, id, { text: `${kind.title}不存在` }) as Kept<T>

  const it = {
    chain,
    changes,
    records,
    projectOf,
    open,
    live,
    mayFile,
    mayChange,

    /** For the pages that choose a project. */
    check(asked: Pick<Asked, 'user' | 'here'>, pmProjectId: GivenId) {
      const project = projects.open(asked, pmProjectId)
      return {
        isApplicationUser: mayFile(project, asked.user.id),
        ...(kind.only ? { [kind.only[0]]: !!live(project.id) } : {}),
      }
    },

    file(asked: Pick<Asked, 'user' | 'here'>, pmProjectId: GivenId, fields: T, more: Partial<Chain> = {}): Kept<T> {
      const project = projects.open(asked, pmProjectId)
      if (project.status !== passed) refuse('项目尚未通过审批')
      if (!kind.late) projects.needsOpen(project)
      if (!mayFile(project, asked.user.id))
        refuse(kind.role ? '您不是当前项目负责人无权操作' : '您并非该项目的成员，请重新选择项目！', codes.noRight)
      if (kind.only && live(project.id)) refuse(kind.only[1])
      const filed = chain.file(
        {
          ...fields,
          pmProjectId: project.id,
          createTime: nowText(),
          userId: asked.user.id,
          organizationId: project.organizationId,
        },
        { ...projects.approvers(project), ...more },
      ) as Kept<T>
      kind.filed?.(filed)
      return filed
    },

    /** What lists and details say of any of them, with its project. */
    base(record: Kept<T>, userId: UserId) {
      const project = projectOf(record)
      return {
        ...projects.audited(record, userId, chain.trail(record, userId)),
        isApplicationUser: mayChange(record, userId),
        projectId: 1,
        pmProjectId: project.id,
        pmProjectName: project.name,
        pmProjectType: project.projectType,
        projectName: project.name,
        projectType: project.projectType,
        pmStartDate: `${project.startDate} 00:00:00`,
        pmEndDate: `${project.endDate} 00:00:00`,
        projectStatus: project.state,
        revision: record.revision ?? 0,
      }
    },

    list<Row>(
      asked: Pick<Asked, 'user' | 'here'> & {
        query: Filter & Parameters<typeof pageOf>[1]
      },
      shown: (record: Kept<T>) => Row,
      where: Where<T & Managed & Decided> = {},
    ) {
      const { query } = asked
      const { pmProjectName, ...others } = query
      // Some lists are headed by the records' own names: people seek what they read there.
      const isNamed = pmProjectName && kind.filters?.some(field => field === 'name')
      const named = isNamed && {
        either: [...projects.foundIn(records, asked, query), { name: { like: pmProjectName } }],
      }
      const ways = projects.foundIn(records, asked, isNamed ? others : query)
      const { records: found, total } = records.page(
        query,
        ways.map(
          way => ({ ...way, ...named, ...wantedResults(query.auditResult), ...where }) as Where<T & Managed & Decided>,
        ),
        '-id',
      )
      return { records: found.map(record => shown(record as Kept<T>)), total }
    },

    // ——— Changes

    /** `content` is what its approvers and later comparisons read; `proposed` is what the record becomes. */
    propose(
      asked: Pick<Asked, 'user' | 'here'>,
      id: GivenId,
      {
        content,
        proposed,
        revision,
        drops,
        ...more
      }: Partial<Chain> & { content: unknown; proposed: unknown; revision?: number; drops?: number[] },
    ) {
      const record = open(asked, id)
      const project = projectOf(record)
      if (!mayChange(record, asked.user.id)) refuse('权限不足', codes.noRight)
      if (!kind.late) projects.needsOpen(project)
      return changes.propose(
        record,
        {
          content: JSON.stringify(content),
          proposed,
          drops,
          pmProjectId: project.id,
          createTime: nowText(),
          userId: asked.user.id,
          organizationId: record.organizationId,
        },
        { ...projects.approvers(project), ...more },
        { revision },
      )
    },
    changeRow: (proposal: Proposal, userId: UserId) =>
      projects.changed(proposal, userId, changes.trail(proposal as never, userId)),
    changeList(asked: Pick<Asked, 'user' | 'here'> & { query: Parameters<typeof pageOf>[1] }) {
      const { records: found, total } = changes.records.page(
        asked.query,
        projects.foundIn(changes.records, asked),
        '-id',
      )
      return { records: found.map(proposal => it.changeRow(proposal, asked.user.id)), total }
    },
    change: (asked: Pick<Asked, 'user' | 'here'>, id: GivenId) =>
      projects.reach(changes, asked, id, { text: '变更不存在' }) as Proposal,
    /** What the record said before each passed change, the newest first, with who had made that state and when. */
    versions(record: Kept<T>, contentOf: (content: Kept<T>) => unknown) {
      return changes.versions(record.id).map(({ id, content }, at, all) => {
        // Versions keep when they ended: then the next one began.
        const createTime = all[at + 1]?.time ?? record.createTime
        const author = (content as { changedBy?: number }).changedBy ?? (content as Kept<T>).userId
        return {
          id,
          pmProjectId: record.pmProjectId,
          content: JSON.stringify(contentOf(content as Kept<T>)),
          createTime,
          changeUserName: nameOf(author),
          changeUserAvatar: staff.accounts.get(author)?.avatar ?? '',
        }
      })
    },
  }
  return it
}
