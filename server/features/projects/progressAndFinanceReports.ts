/*
 * Handles reports on single rows of a passed baseline, for the stage plan as well as for the money
 * plan. `rowReports` builds the chain: `file` stores a report with a copy of its row, and once it
 * is agreed, `passed` writes the status into the baseline. `changedRows` is the counterpart for
 * changes, which may pass after such reports. Both read the rows as they are at that moment, so
 * neither undoes what the other has finished.
 */
import type { Taken } from '~/model/records/files'
import type { GivenId, UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import { passed } from '~/model/rules/decisionStates'
import { targetTypes } from '~/model/rules/noticeTypes'
import { finished } from '~/model/rules/projectStages'
import type { Decided } from '../../core/decisions/whoDecides'
import type { Asked } from '../../core/requests/http'
import type { Category } from '../../core/notices/notices'
import type { Office } from '../../core/office'
import { pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { managed } from './fileAndChangeRecords'
import { type KeptProject, type Projects } from './storedProjects'

interface Row {
  id: number
  name?: string
  status: number
  /**
   * An id rather than a time: reports with a smaller id are older than the present plan of the
   * row. This needs ids that grow in the order they are drawn.
   */
  since?: number
}
export interface RowReport {
  /**
   * The baseline's id; `rowId` is that of the row within it.
   */
  objectId: number
  rowId: number
  /** As it was: what a change makes of it isn't what this was about. */
  row?: object
  pmProjectId: number
  /** What the row's status becomes. */
  state: number
  content: string
  attachments: Taken[]
  createTime: string
}
export type KeptReport = Stored<RowReport & Decided>

/** What a change makes of the rows: what reports have finished while it waited stays whole, and in its place. */
export const changedRows = <R extends Row>(now: R[], proposed: R[], drops: number[] = []): R[] => {
  const known = new Map(now.map(row => [row.id, row]))
  // The status comes from the present row, whatever the proposal says, and is 0 for a new one. A
  // finished row replaces the proposed one whole.
  const rows = proposed.map(row => {
    const before = known.get(row.id)
    return before?.status === finished ? before : { ...row, status: before?.status ?? 0 }
  })
  // Puts back finished rows that the proposal lacks, except those dropped on purpose. With A, B, C
  // now, B finished, and A, C, N proposed, the last row from before B is A at 0, so B goes in at
  // 1: A, B, C, N. If no earlier row is left, the search gives -1 and the row goes to the front.
  for (const [at, row] of now.entries()) {
    if (row.status !== finished || drops.includes(row.id) || rows.some(({ id }) => id === row.id)) continue
    const earlier = new Set(now.slice(0, at).map(({ id }) => id))
    rows.splice(rows.findLastIndex(({ id }) => earlier.has(id)) + 1, 0, row)
  }
  return rows
}

interface Description<T, R extends Row> {
  name: string
  title: string
  notice: Category
  role: number
  /** The list in the baseline that holds its rows. */
  rows: keyof T & string
  /**
   * `row` can be undefined: a report without a copy may be about a row that has left the baseline.
   */
  about(report: KeptReport, row: R | undefined, project: KeptProject): Record<string, unknown>
  /** Refuses what is finished. */
  whenFinished: string
  /** What a row stands for: a report finishes it as long as that is the same. */
  meaning?(row: R): string
}

/** Reports on one row of a passed baseline: once agreed, they set that row's status. */
export const rowReports = <T extends object, R extends Row>(
  { decisions, files }: Office,
  projects: Projects,
  { records: baselines }: Pick<ReturnType<typeof managed<T>>, 'records'>,
  { name, title, notice, role, about, whenFinished, meaning, rows }: Description<T, R>,
) => {
  const rowsOf = (record: T) => record[rows] as R[]
  const named = (row?: R) => (row?.name ? `“${row.name}”` : '')
  /** Earlier versions kept only its id. */
  const rowOf = ({ row, rowId, objectId }: RowReport) =>
    (row as R | undefined) ?? rowsOf(baselines.get(objectId) as T).find(({ id }) => id === rowId)
  const chain = decisions.chain<RowReport>(name, ['organizationId', 'pmProjectId status'], {
    outlives: projects.hearers,
    says(report, event) {
      const project = projects.records.get(report.pmProjectId)!
      const told = { typeCode: notice, targetType: targetTypes.report, organizationId: report.organizationId }
      if (event === 'decided')
        return {
          ...told,
          name: `${project.name}的${title}${named(rowOf(report))}${report.status === passed ? '已通过审批' : '被驳回'}`,
          ifInvite: 1,
        }
      return { ...told, name: `${project.name}的${title}等待您的审批`, params: about(report, rowOf(report), project) }
    },
    passed(report) {
      const baseline = baselines.get(report.objectId)
      // The newest report counts, whichever passes last; what is finished stays so.
      const { pmProjectId, rowId } = report
      // If report 5 says 2 and report 6 says 1, and 6 passes first, then passing 5 sets the status
      // to 1 and not to 2.
      const { state } = chain.records.first({ pmProjectId, rowId, status: passed }, '-id')!
      // Looked up afresh, since the row may have been changed or taken out while the report
      // waited. `then` is the row as the report saw it.
      const now = baseline && rowsOf(baseline as T).find(({ id }) => id === rowId)
      const then = rowOf(report)
      // Matters where a `meaning` is given and the row isn't finished: it is another one if it is
      // gone or its meaning has changed. This stops a report that would finish the row, but not
      // one with a lesser state.
      const isOther = meaning && then && now?.status !== finished && (!now || meaning(now) !== meaning(then))
      if (report.state === finished && isOther) refuse(`“${then.name}”已变更，请核对后重新汇报`)
      // The report itself still passes here, it just leaves the row as it is. With `since` at 52,
      // report 40 is about the plan before.
      if (!now || now.status === finished || report.id < (now.since ?? 0)) return
      // Whoever has its form open would split, or drop, what is finished by now.
      const revision = (baseline.revision ?? 0) + Number(state === finished)
      baselines.change(baseline.id, {
        [rows]: rowsOf(baseline as T).map(row => (row === now ? { ...row, status: state } : row)),
        revision,
      } as never)
    },
  })
  projects.decides(chain, ({ id }) => ({ pmProjectId: id }))
  projects.guard(chain)

  // Several values go out under two names, such as `pmProjectName` and `projectName`; they have to
  // stay equal.
  const shown = (report: KeptReport, userId: UserId) => {
    const { pmProjectId, content, attachments } = report
    const project = projects.records.get(pmProjectId)!
    const audited = projects.audited(report, userId, chain.trail(report, userId))
    return {
      ...audited,
      pmAuditProcessVo: audited.auditProcess,
      projectId: 1,
      pmProjectId,
      pmProjectName: project.name,
      pmProjectType: project.projectType,
      projectName: project.name,
      projectType: project.projectType,
      projectStatus: project.state,
      content,
      attachments,
    }
  }

  return {
    chain,
    rowOf,
    shown,
    open: (asked: Pick<Asked, 'user' | 'here'>, id: GivenId) =>
      projects.reach(chain, asked, id, { text: `${title}不存在` }),
    file(
      asked: Pick<Asked, 'user' | 'here'>,
      rowId: GivenId,
      fields: { state?: number; content: string; attachments: { id: number; name?: string }[] },
    ) {
      // The row's id alone leads to the baseline, so row ids mustn't repeat between baselines. One
      // that hasn't passed isn't found.
      const baseline =
        baselines.first({ [rows]: { has: Number(rowId) }, status: passed } as never) ??
        refuse('基准不存在或尚未通过审批', codes.notFound)
      const project = projects.records.get(baseline.pmProjectId)!
      if (!projects.answersFor(project, asked.user.id, role)) refuse('权限不足', codes.noRight)
      projects.needsOpen(project)
      const row = rowsOf(baseline as T).find(({ id }) => id === Number(rowId))!
      // Checked here and once more on passing, because several reports can wait on one row and
      // another may finish it first.
      if (row.status === finished) refuse(whenFinished)
      // Just a state that wasn't given is refused; 0 is a value like the others.
      if (fields.state === undefined) refuse('阶段状态不能为空')
      // The row goes in as it is now, so that later changes to its name or price don't alter what
      // was reported.
      return chain.file(
        {
          objectId: baseline.id,
          rowId: row.id,
          row,
          pmProjectId: project.id,
          state: fields.state ?? 0,
          content: fields.content,
          attachments: files.taken(fields.attachments, asked.user.id),
          createTime: nowText(),
          userId: asked.user.id,
          organizationId: project.organizationId,
        },
        projects.approvers(project),
      )
    },
    list<Shown>(
      asked: Pick<Asked, 'user' | 'here'> & { query: Parameters<typeof pageOf>[1] },
      row: (report: KeptReport) => Shown,
    ) {
      // Newest first, by descending id, and narrowed to what `projects.foundIn` lets this user's
      // query find.
      const { records, total } = chain.records.page(asked.query, projects.foundIn(chain.records, asked), '-id')
      return { records: records.map(row), total }
    },
  }
}
