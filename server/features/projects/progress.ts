/*
 * Keeps the stage plan of a project and serves its API. Sent stages pass through `stagesOf`, which
 * checks them against each other, the project and what is already known, and then wait for a
 * decision as a new baseline or as a change. When a change passes, `applied` merges it with what
 * has happened since, gives stages that come back their old ids and numbers the result. Reports
 * come from `rowReports` and write a stage's status into the same baseline. The money plan is tied
 * in through two hooks that are returned at the end.
 */
import { pmProgressApi } from '~/model/api'
import { progressBodies } from '~/model/bodies/projects'
import type { UserId } from '~/model/records/ids'
import type { PmStage } from '~/model/records/projects'
import { passed, rejected } from '~/model/rules/decisionStates'
import { roles } from '~/model/rules/projectOptions'
import { areDone } from '~/model/rules/projectStages'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { nextId } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { type Kept, managed } from './fileAndChangeRecords'
import { asMs, decideWith, type KeptProject, midnight, type Projects } from './storedProjects'
import { changedRows, rowReports } from './progressAndFinanceReports'

/**
 * A stage as it is kept. An id of 0 means that it is new and gets its real id later: at once when
 * a baseline is filed, on passing when it is part of a change.
 */
export type Stage = PmStage & {
  id: number
  status: number
  /** It was taken out and planned anew: reports from before that were about the old one. */
  since?: number
}
export interface Baseline {
  stages: Stage[]
}
type Sent = (typeof progressBodies)['getPmProgress']['_output']['progressDetails']

/**
 * Counts from 0, while people count from 1: the stage at 0 becomes “进度基准1” with order number 1. It
 * has to be worked out again whenever the order changes.
 */
const placeOf = (at: number) => ({ title: `进度基准${at + 1}`, orderNumber: at + 1 })

/** Baselines of a project's progress, and reports on their stages. */
export const serveProgress = ({ office, serve }: FeatureContext, projects: Projects) => {
  const { store, staff } = office
  const { nameOf } = staff
  const followers: ((pmProjectId: number) => void)[] = []
  // Says that nothing is paid until the money plan hands in its own answer. `backAgain` reads the
  // variable when it runs, so a later replacement takes effect.
  let isPaid = (_pmProjectId: number, _stageId: number) => false
  const baselines = managed<Baseline>(office, projects, {
    name: 'pm progress',
    title: '进度基准',
    notice: 'PROGRESSAPPROVAL',
    role: roles.progress,
    indexed: ['stages[].id'],
    only: ['isProgressExist', '当前项目已有进度基准'],
    // The order matters. New stages get an id first, as several with 0 couldn't be told apart;
    // then finished ones are put back, then old ids are restored. Sorting and numbering come last,
    // since the steps before may add stages in between.
    applied: (record, proposed: Stage[], drops) => ({
      stages: backAgain(
        record,
        changedRows(
          record.stages,
          proposed.map(stage => ({ ...stage, id: stage.id || nextId(store) })),
          drops,
        ),
      )
        .toSorted((one, other) => one.startDate.localeCompare(other.startDate))
        .map((stage, at) => ({ ...stage, ...placeOf(at) })),
    }),
    changed: ({ pmProjectId }) => followers.forEach(follow => follow(pmProjectId)),
  })
  /**
   * Whoever takes a stage out and plans it anew means the same one: so does the money that is planned along it. One that
   * was paid, and comes again later, is another one.
   */
  function backAgain({ id, pmProjectId, stages: before }: Kept<Baseline>, stages: Stage[]) {
    // `gone` gathers stages from earlier versions that aren't in the new plan, with the first copy
    // found for an id.
    const today = new Set(stages.map(({ id }) => id))
    const gone = new Map<number, Stage>()
    // Being new is judged by the stages before the change, not by an id of 0: fresh ids have been
    // drawn by now.
    const isNew = (stage: Stage) => !before.some(({ id }) => id === stage.id)
    if (stages.some(isNew))
      for (const { content } of baselines.changes.versions(id))
        for (const stage of content.stages) if (!today.has(stage.id) && !gone.has(stage.id)) gone.set(stage.id, stage)
    return stages.map(stage => {
      // A proposal doesn't carry `since`, so it is taken over from the stored stage. Without it,
      // reports from before a new plan would count again after the next change.
      if (!isNew(stage)) return { ...stage, since: before.find(({ id }) => id === stage.id)!.since }
      // Say the old stage was paid and ended on 2027-04-30: one of the same name from 2027-05-01
      // on is another stage, one from 2027-04-20 on takes its place. If it wasn't paid, the name
      // is enough.
      const old = [...gone.values()].find(
        it => it.name === stage.name && !(stage.startDate > it.endDate && isPaid(pmProjectId, it.id)),
      )
      if (!old) return stage
      // Once taken, an old id is gone, so two new stages of one name can't both get it. The fresh
      // id stays as `since`, the mark that earlier reports are measured against.
      gone.delete(old.id)
      return { ...stage, id: old.id, since: stage.id }
    })
  }
  const reports = rowReports<Baseline, Stage>(office, projects, baselines, {
    name: 'pm progress report',
    title: '进度汇报',
    notice: 'PROGRESSAPPROVAL',
    role: roles.progress,
    rows: 'stages',
    about: (report, _, { name }) => ({
      name,
      reportUserName: nameOf(report.userId),
      reportCreatTime: Date.parse(report.createTime),
    }),
    whenFinished: '当前阶段已完成无需汇报',
  })

  const shownStage = ({ since: _, ...stage }: Stage) => ({
    ...stage,
    startDate: midnight(stage.startDate),
    endDate: midnight(stage.endDate),
  })
  const shown = (record: Kept<Baseline>, userId: UserId) => ({
    ...baselines.base(record, userId),
    progressDetails: record.stages.map(shownStage),
  })
  // The form that a change and a version show: dates in milliseconds, no `since`, and no id for a
  // stage that hasn't got one yet.
  const contentOf = (project: KeptProject, stages: Stage[]) => ({
    projectId: 1,
    pmProjectId: project.id,
    pmProjectName: project.name,
    pmProjectType: project.projectType,
    progressDetails: stages.map(({ id, since: _, ...stage }) => ({
      ...(id ? { id } : {}),
      ...stage,
      ...asMs(stage, 'startDate', 'endDate'),
    })),
  })
  /** Stages in an order that holds; those that are known keep their status, and finished ones all that they say. */
  const stagesOf = (sent: Sent, project: KeptProject, known: Stage[] = []): Stage[] => {
    // A finished stage is replaced by the stored one before the checks, so whatever was sent for
    // it is ignored.
    const stages: (Sent[number] & { status?: number })[] = sent.map(
      stage => known.find(before => before.id === stage.id && areDone(before)) ?? stage,
    )
    // A stage may end on the day the next one starts, but not later. Two finished neighbours may
    // overlap, as a change can bring that about and it can't be planned away any more.
    stages.forEach((stage, at) => {
      const next = stages[at + 1]
      if (stage.startDate > stage.endDate || (next && !areDone(stage, next) && stage.endDate > next.startDate))
        refuse('基准时间格式错误')
    })
    stages.forEach((stage, at) => {
      // The project may have been moved since a stage was finished.
      if (!areDone(stage) && (stage.startDate < project.startDate || stage.endDate > project.endDate))
        refuse(`第${at + 1}阶段时间未在项目规定时间内`)
    })
    // Values may stay equal but not fall, so 50 before 50 holds and 50 before 5 doesn't. The last
    // stage is compared with 100.
    stages.forEach((stage, at) => {
      if (!areDone(stage, stages[at + 1]) && (stage.projectStage ?? 0) > (stages[at + 1]?.projectStage ?? 100))
        refuse('基准项目进度格式错误')
    })
    return stages.map((stage, at) => {
      // If two rows are sent with id 7, the first keeps it and the second becomes new with 0. An
      // id that the baseline doesn't know becomes 0 too.
      const before = known.find(({ id }) => id === stage.id && stages.findIndex(other => other.id === id) === at)
      return {
        ...stage,
        id: before?.id ?? 0,
        ...placeOf(at),
        projectStage: stage.projectStage ?? 0,
        isMilestone: stage.isMilestone ?? 0,
        status: before?.status ?? 0,
      }
    })
  }
  const reportShown = (report: Parameters<typeof reports.shown>[0], userId: UserId) => {
    // Falls back to the bare id with an empty name if the stage can't be found any more.
    const stage = reports.rowOf(report)
    return {
      ...reports.shown(report, userId),
      progressDetailStatus: report.state,
      progressDetails: stage ? shownStage(stage) : { id: report.rowId, name: '' },
    }
  }

  serve(pmProgressApi, progressBodies, {
    checkExsit: asked => baselines.check(asked, asked.params.id),
    // Files a new baseline. Nothing is known yet, so sent ids are ignored, and the stages start
    // with status 0 and an id from the store.
    getPmProgress(asked) {
      const project = projects.open(asked, asked.body.pmProjectId)
      const stages = stagesOf(asked.body.progressDetails, project).map(stage => ({ ...stage, id: nextId(store) }))
      baselines.file(asked, project.id, { stages })
      return done('提交成功')
    },
    getScheduleList: asked => baselines.list(asked, record => shown(record, asked.user.id)),
    getScheduleDetail: asked => shown(baselines.open(asked, asked.params.id), asked.user.id),
    schedulePass: decideWith(baselines.chain, passed),
    scheduleReject: decideWith(baselines.chain, rejected),

    scheduleChange(asked) {
      const record = baselines.open(asked, asked.params.id)
      const project = baselines.projectOf(record)
      const stages = stagesOf(asked.body.progressDetails, project, record.stages)
      // Finished stages that the sender left out knowingly. They must be noted now: on passing, a
      // finished stage that isn't proposed is put back unless it is listed here.
      const drops = record.stages
        .filter(stage => areDone(stage) && !stages.some(({ id }) => id === stage.id))
        .map(({ id }) => id)
      baselines.propose(asked, record.id, {
        content: contentOf(project, stages),
        proposed: stages,
        revision: asked.body.revision,
        drops,
      })
      return done('提交成功')
    },
    getScheduleChangeList: baselines.changeList,
    getScheduleChangeDetail: asked => baselines.changeRow(baselines.change(asked, asked.params.id), asked.user.id),
    scheduleChangePass: decideWith(baselines.changes, passed),
    scheduleChangeReject: decideWith(baselines.changes, rejected),
    // The stages are those of the version, but the project's name and type are the present ones.
    scheduleHistory(asked) {
      const record = baselines.open(asked, asked.params.id)
      return baselines.versions(record, ({ stages }) => contentOf(baselines.projectOf(record), stages))
    },

    // Takes the project's id, where `getScheduleDetail` takes the baseline's. A baseline that is
    // still waiting gives null.
    getScheduleInfo(asked) {
      const project = projects.open(asked, asked.params.id)
      const record = baselines.records.first({ pmProjectId: project.id, status: passed }) as Kept<Baseline> | undefined
      return record
        ? { ...shown(record, asked.user.id), isApplicationUser: baselines.mayFile(project, asked.user.id) }
        : null
    },
    getScheduleReportList: asked => reports.list(asked, report => reportShown(report, asked.user.id)),
    getScheduleReportDetail: asked => reportShown(reports.open(asked, asked.params.id), asked.user.id),
    // The id is that of a stage; `reports.file` finds the baseline that holds it.
    scheduleReport(asked) {
      const { progressDetailStatus, content, attachments } = asked.body
      reports.file(asked, asked.params.id, { state: progressDetailStatus, content, attachments })
      return done('提交成功')
    },
    scheduleReportPass: decideWith(reports.chain, passed),
    scheduleReportReject: decideWith(reports.chain, rejected),
  })
  // `onChange` adds a follower to those there are, while `askWhetherPaid` replaces the answer
  // given before.
  return {
    baselines,
    reports,
    /** What is planned along the stages follows them. */
    onChange: (follow: (typeof followers)[number]) => void followers.push(follow),
    /** The money plan knows which stages are paid for. */
    askWhetherPaid: (known: typeof isPaid) => void (isPaid = known),
  }
}
