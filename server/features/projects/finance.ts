/*
 * Plans a project's money in rows that lie along stages of its progress, has plans, changes and
 * reports approved, and shows them. A form goes through `planOf`, which checks it against the
 * passed progress baseline, and is then filed as a new plan or proposed as a change; `applied`
 * later merges such a change into the stored rows. Progress and money are tied both ways: a change
 * of progress renames the stages kept here, and progress can ask here whether a stage is paid. The
 * status of a row steers all of this, since a finished row keeps its stages, name and fund.
 */
import { pmFinancialApi } from '~/model/api'
import { financeBodies } from '~/model/bodies/finance'
import type { Taken } from '~/model/records/files'
import type { UserId } from '~/model/records/ids'
import { passed, rejected } from '~/model/rules/decisionStates'
import { roles } from '~/model/rules/projectOptions'
import { areStagesInOrder, finished, payTwice, stageLabel, type StageOf } from '~/model/rules/projectStages'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { nextId } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { type Kept, managed } from './fileAndChangeRecords'
import type { serveProgress } from './progress'
import { decideWith, type KeptProject, type Projects } from './storedProjects'
import { changedRows, type KeptReport, rowReports } from './progressAndFinanceReports'

interface Row {
  id: number
  /** After its stages. */
  name: string
  stages: StageOf[]
  projectFund: number
  description: string
  /** 0 not begun, 1 under way, 2 done: set by agreed reports alone. */
  status: number
}
interface Plan {
  name: string
  rows: Row[]
  attachments: Taken[]
}
/**
 * A key for the set of stages a row covers, whatever order they came in. The sort is by text,
 * which is enough to compare for equality: 9 and 10 give "10,9" either way. A missing row gives an
 * empty key.
 */
const along = (row?: Row) =>
  row?.stages
    .map(({ id }) => id)
    .sort()
    .join() ?? ''
type Sent = (typeof financeBodies)['addfinance']['_output']

/** Stages may be called something else by now; what is paid stays as it was. */
const renamed = (rows: Row[], today: StageOf[] = []) =>
  rows.map(row => {
    if (row.status === finished) return row
    const stages = row.stages.map(stage => {
      // A stage that is gone from today's progress keeps the name and number stored with the row.
      // Just three fields are copied, so other details of a progress stage don't end up in the
      // plan.
      const { id, name, orderNumber } = today.find(({ id }) => id === stage.id) ?? stage
      return { id, name, orderNumber }
    })
    // The row's name is made from its stage names, so both have to be replaced together.
    return { ...row, stages, name: stageLabel(stages) }
  })

/** The money of a project, planned along the stages of its progress, and reports on what it came to. */
export const serveFinance = (
  { office, serve }: FeatureContext,
  projects: Projects,
  { baselines, onChange, askWhetherPaid }: ReturnType<typeof serveProgress>,
) => {
  const { files, staff, store } = office
  const { nameOf } = staff
  const plans = managed<Plan>(office, projects, {
    name: 'pm financial',
    title: '财务基准',
    notice: 'FINANCIALAPPROVAL',
    role: roles.finance,
    indexed: ['rows[].id'],
    filters: ['name'],
    only: ['isFinancialExist', '当前项目中已有财务基准！'],
    about: record => ({
      name: record.name,
      creatorName: nameOf(record.userId),
      createDate: Date.parse(record.createTime),
    }),
    aboutChange: ({ name }, proposal) => ({
      name,
      changeUserName: nameOf(proposal.userId),
      changeCreateTime: Date.parse(proposal.createTime),
    }),
    applied(record, { rows, ...more }: Plan) {
      const progress = baselines.records.first({ pmProjectId: record.pmProjectId, status: passed })
      // Rows that are new or cover other stages than the stored row with the same id. A new fund
      // or description alone doesn't put a row in here.
      const anew = rows.filter(row => along(record.rows.find(({ id }) => id === row.id)) !== along(row))
      // Paid as it stood: split, merged or planned once more, some of it would count twice or never.
      for (const row of record.rows) {
        const own = rows.find(({ id }) => id === row.id)
        // A finished row that is still in the proposal must cover the same stages. One that was
        // dropped is fine until a new or moved row would pay for its stages again.
        const isPlannedAgain = own
          ? anew.includes(own)
          : anew.some(other => payTwice(row, other, progress?.stages ?? []))
        if (row.status === finished && isPlannedAgain) refuse(`“${row.name}”已完成，请核对后重新提交变更`)
      }
      // Names are refreshed after the merge, so rows that the proposal left out get today's stage
      // names too, unless they are finished.
      return { ...more, rows: renamed(changedRows(record.rows, rows), progress?.stages) }
    },
  })
  // Rows hold copies of stage names, so they go stale when progress changes. A project without a
  // live plan has nothing to refresh.
  onChange(pmProjectId => {
    const plan = plans.live(pmProjectId)
    const progress = baselines.records.first({ pmProjectId, status: passed })
    if (plan) plans.records.change(plan.id, { rows: renamed(plan.rows, progress?.stages) })
  })
  // Without a live plan the answer is false, as it is for a stage whose row is merely under way.
  askWhetherPaid(
    (pmProjectId, stageId) =>
      !!plans
        .live(pmProjectId)
        ?.rows.some(row => row.status === finished && row.stages.some(({ id }) => id === stageId)),
  )
  // A row means its set of stages here: another price leaves that the same, splitting or merging
  // the row doesn't.
  const reports = rowReports<Plan, Row>(office, projects, plans, {
    name: 'pm financial report',
    title: '财务汇报',
    notice: 'FINANCIALAPPROVAL',
    role: roles.finance,
    rows: 'rows',
    about: (report, row) => ({
      name: row?.name ?? '',
      creatorName: nameOf(report.userId),
      createDate: Date.parse(report.createTime),
    }),
    whenFinished: '当前财务基准阶段已完成，请重新选择！',
    meaning: along,
  })

  const detailOf = ({ id, stages, projectFund, description, status }: Row) => ({
    id,
    projectDatum: JSON.stringify(stages),
    projectFund,
    description,
    status,
  })
  const wordsOf = ({ name, attachments, rows }: Plan) => ({ name, attachments, financialDetails: rows.map(detailOf) })
  const shown = (record: Kept<Plan>, userId: UserId) => ({
    ...plans.base(record, userId),
    ...wordsOf(record),
    stageNumber: record.rows.length,
  })

  // Serves new plans and changes alike; `known` is the stored plan when there is one. It stores
  // nothing itself, and the first thing wrong with the form ends the request.
  const planOf = (
    { name, attachmentDtos, financialDetailDtos }: Sent,
    userId: UserId,
    project: KeptProject,
    known?: Plan,
  ): Plan => {
    const progress = baselines.records.first({ pmProjectId: project.id, status: passed })
    // Today's stages come first, so `find` prefers their current names. Those of the known rows
    // follow, which lets a row keep a stage that progress has dropped since.
    const stages: StageOf[] = [...(progress?.stages ?? []), ...(known?.rows.flatMap(row => row.stages) ?? [])]
    if (!stages.length) refuse('请重新选择，当前项目下暂无进度基准！')
    const rows = financialDetailDtos.map(({ id, projectFund, progressDetails, description }, at): Row => {
      const before = known?.rows.find(row => row.id === id)
      // The stored object itself is returned and the form's values for it are ignored. The check
      // for deleted rows below compares by identity and relies on that.
      if (before?.status === finished) return before
      const covered = progressDetails.map(wanted => {
        const {
          id: stageId,
          name: title,
          orderNumber,
        } = stages.find(stage => stage.id === wanted.id) ?? refuse(`请选择财务基准信息.${at + 1}的项目阶段！`)
        return { id: stageId, name: title, orderNumber }
      })
      // An id counts only if the known plan has it; otherwise the row gets a fresh one and begins
      // at status 0.
      return {
        id: before?.id ?? nextId(store),
        name: stageLabel(covered),
        stages: covered,
        description,
        projectFund: projectFund ?? refuse(`请输入财务基准信息.${at + 1}的项目资金！`),
        status: before?.status ?? 0,
      }
    })
    if (known?.rows.some(row => row.status === finished && !rows.includes(row))) refuse('已完成的财务基准信息不能删除')
    if (!areStagesInOrder(rows, progress?.stages ?? [])) refuse('选择项目阶段应依次递增且不可重复！')
    return { name, rows, attachments: files.taken(attachmentDtos, userId, known?.attachments) }
  }
  // The report's `state` goes out as `status`, set after the spread so that it wins over a field
  // of that name. Without a row the name is empty and so are the details.
  const reportShown = (report: KeptReport, userId: UserId) => {
    const row = reports.rowOf(report)
    return {
      ...reports.shown(report, userId),
      status: report.state,
      financialName: row?.name ?? '',
      reportUserName: nameOf(report.userId),
      financialDetails: row ? [{ ...detailOf(row), name: row.name }] : [],
    }
  }

  serve(pmFinancialApi, financeBodies, {
    financecheck: asked => plans.check(asked, asked.params.id),
    queryfinancelist: asked => plans.list(asked, record => shown(record, asked.user.id)),
    financedetail: asked => shown(plans.open(asked, asked.params.id), asked.user.id),
    addfinance(asked) {
      const project = projects.open(asked, asked.body.pmProjectId)
      plans.file(asked, project.id, planOf(asked.body, asked.user.id, project))
      return done('提交成功')
    },
    passfinance: decideWith(plans.chain, passed),
    rejectfinance: decideWith(plans.chain, rejected),

    addfinancechange(asked) {
      const record = plans.open(asked, asked.params.id)
      const project = plans.projectOf(record)
      const plan = planOf(asked.body, asked.user.id, project, record)
      // The same plan twice: `content` in the field names of the form, numbered from 1, and
      // `proposed` as the `Plan` that `applied` works with.
      const content = {
        name: plan.name,
        pmProjectId: project.id,
        projectId: 1,
        projectType: project.projectType,
        projectName: project.name,
        attachmentDtos: plan.attachments,
        financialDetailDtos: plan.rows.map(({ id, name, stages, projectFund, description, status }, at) => ({
          id,
          financialDetailName: name,
          orderNumber: at + 1,
          projectFund,
          progressDetails: stages,
          description,
          status,
        })),
      }
      plans.propose(asked, record.id, { content, proposed: plan, revision: asked.body.revision })
      return done('提交成功')
    },
    queryfinancechangelist: plans.changeList,
    financechangedetail: asked => plans.changeRow(plans.change(asked, asked.params.id), asked.user.id),
    passfinancechange: decideWith(plans.changes, passed),
    rejectfinancechange: decideWith(plans.changes, rejected),
    financechangehistory: asked => plans.versions(plans.open(asked, asked.params.id), wordsOf),

    searchfinancial(asked) {
      const project = projects.open(asked, asked.params.id)
      // Plans that haven't passed are left out, and the answer is then null rather than an empty
      // list.
      const record = plans.records.first({ pmProjectId: project.id, status: passed })
      return (
        record?.rows.map(({ id, name, status, projectFund, description }) => ({
          id,
          name,
          status,
          projectFund,
          description,
        })) ?? null
      )
    },
    addfinancereport(asked) {
      const { status, content, attachmentDtos } = asked.body
      reports.file(asked, asked.params.id, { state: status, content, attachments: attachmentDtos })
      return done('提交成功')
    },
    financereportlist: asked => reports.list(asked, report => reportShown(report, asked.user.id)),
    financereportdetail: asked => reportShown(reports.open(asked, asked.params.id), asked.user.id),
    passfinancereport: decideWith(reports.chain, passed),
    rejectfinancereport: decideWith(reports.chain, rejected),
  })
  return plans
}
