import { pmDailyRecordApi } from '~/model/api'
import { dailyBodies } from '~/model/bodies/finance'
import type { Taken } from '~/model/records/files'
import type { UserId } from '~/model/records/ids'
import { monthDay, readMoment } from '~/model/rules/dates'
import { passed, rejected } from '~/model/rules/decisionStates'
import { dailyTypes } from '~/model/rules/projectOptions'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { pageOf } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import { type Kept, managed } from './fileAndChangeRecords'
import { openPerformances, performanceAnalysis, type Told } from './performances'
import { decideWith, midnight, type Projects } from './storedProjects'

export interface Log {
  type: number
  reportDate: string
  description: string
  attachments: Taken[]
  performances: Told[]
}

/** What happened in a project on a day, with its performances. */
export const serveLogs = ({ office, serve }: FeatureContext, projects: Projects) => {
  const { team } = projects
  const { files, staff } = office
  const { nameOf } = staff
  const typeOf = (value: number) => dailyTypes.find(type => type.value === value)?.name ?? ''
  const performances = openPerformances(office.store)
  const logs = managed<Log>(office, projects, {
    name: 'pm daily record',
    title: '日志',
    notice: 'DAILYAPPROVAL',
    mayFile: team.has,
    // It has no changes: a right one is filed in its place.
    regrets: true,
    named: ({ reportDate }, project) => `${project.name}：${monthDay(reportDate)}的日志`,
    about: ({ type, userId, reportDate }) => ({
      dailyTypeName: typeOf(type),
      recordName: nameOf(userId),
      recordTime: readMoment(reportDate).getTime(),
    }),
    // Shows end late.
    told: { canWait: true },
    filed: performances.keep,
    rejected: performances.drop,
  })
  performances.gather(logs.records)
  const shown = (log: Kept<Log>, userId: UserId) => ({
    ...logs.base(log, userId),
    dailyRecordTypeName: typeOf(log.type),
    reportDate: midnight(log.reportDate),
    description: log.description,
    recordName: nameOf(log.userId),
    attachments: log.attachments,
    performDetails: log.performances,
    ...(logs.chain.mayRegret(log, userId) ? { mayRefuse: true, isAuditUser: true } : {}),
  })

  serve(pmDailyRecordApi, dailyBodies, {
    querydailytype: () => dailyTypes,
    checkdaily: asked => team.has(projects.open(asked, asked.params.id), asked.user.id),
    querydailylist: asked => logs.list(asked, log => shown(log, asked.user.id)),
    querydailydetail: asked => shown(logs.open(asked, asked.params.id), asked.user.id),
    adddaily(asked) {
      const {
        pmProjectId,
        pmDailyRecordType: type = 0,
        reportDate,
        description,
        attachmentDtos,
        dailyRecordPerformDetails,
      } = asked.body
      if (!typeOf(type)) refuse('请选择汇报项！')
      const wrongDays = dailyRecordPerformDetails.flatMap(it => (it.corrects ? it.performDate : []))
      const replacedBy = performances.replacing(pmProjectId, wrongDays)
      const told = dailyRecordPerformDetails.map(({ businessType, performType, corrects, ...more }) => {
        const performance = {
          ...more,
          businessType: businessType ?? refuse('业务运营类型不能为空'),
          performType: performType ?? refuse('演出类型不能为空'),
        }
        // Phones with an earlier version ask nobody: there a second log still puts the first one right.
        if (!performance.showTotal && !corrects) return performance
        return { ...performance, replaces: corrects ? replacedBy(performance, corrects) : [] }
      })
      logs.file(asked, pmProjectId, {
        type,
        reportDate,
        description,
        attachments: files.taken(attachmentDtos, asked.user.id),
        performances: told,
      })
      return done('提交成功')
    },
    passdaily: decideWith(logs.chain, passed),
    rejectdaily: decideWith(logs.chain, rejected),
    getPerformList(asked) {
      const { dailyRecordIds, pmProjectIds, startDate, endDate } = asked.query
      if (!dailyRecordIds.length) {
        const pmProjectId = pmProjectIds.map(id => projects.open(asked, id).id)
        return startDate && endDate
          ? pageOf(performances.standing(pmProjectId, startDate, endDate), asked.query)
          : performances.records.page(asked.query, { pmProjectId }, '-performDate')
      }
      // Those of a log that was refused still stand in it.
      const found = dailyRecordIds.flatMap(id => logs.open(asked, id))
      return pageOf(
        found.flatMap(({ id, performances }) =>
          performances.map((performance, at) => ({ id: `${id}-${at}`, ...performance })),
        ),
        asked.query,
      )
    },
    /** A company's own, the same for all who work there: what it shares with another one counts there. */
    getPerformAnalysis({ query, user, here }) {
      const { startDate, endDate } = query
      if (!startDate || !endDate) return refuse('请选择时间区间')
      return office.inReadThread(performanceAnalysis, { organizationId: here(), from: startDate, to: endDate }, user.id)
    },
  })
  return logs
}
