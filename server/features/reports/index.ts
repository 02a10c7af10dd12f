import { type output, z } from 'zod'
import { reportApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import { reportBodies } from '~/model/bodies/reports'
import type { ReportDayGroup, ReportListItem } from '~/model/records/reports'
import { count, ids, moment } from '~/model/records/wire'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getDate, getFormattedDate, readMoment, timestampToDateTimeString } from '~/model/rules/dates'
import { type FieldKind, isFigure, ungrouped } from '~/model/rules/formFields'
import { isJustBegun, type Period, reminderAt } from '~/model/rules/reportPeriods'
import {
  areRules,
  performance,
  performanceRows,
  reportFields,
  reportKindOf,
  reportRefusal,
  rulesUpon,
  ruleValue,
} from '~/model/rules/reports'
import { type Param, valuesOf } from '~/model/rules/templateFields'
import type { FeatureContext } from '../../core/featureContext'
import { schemaOf } from '../../core/requests/formSchemas'
import type { Asked } from '../../core/requests/http'
import { done, file } from '../../core/requests/replies'
import { peopleAt } from '../../core/people/peopleAt'
import { kind, pageOf, partOf, type Stored, type Where } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { readInBatches } from '../../core/jobs/batches'
import { reportArchive } from './archive'
import { furnishReports } from './demo'
import { openTemplates, type Template } from './templates'

export { performanceFigures, salesFigures } from './figures'

export interface Report {
  organizationId: number
  reportTemplateId: number
  reportType: number
  userId: number
  createTime: string
  /** The day of its writing: lists show them by day. */
  reportDate: string
  /** A moment of the period that it is for, mostly its start: whatever is counted goes by it. "" for one that was replaced. */
  period: string
  reportDateInterval: string
  reportParams: Param[]
  performDetails: { performName: string; rondaName: string; performTime: string }[]
  reportAttachments: { id: number; url: string; fileName: string; contentType: string; size: number }[]
  receivers: number[]
  unread: number[]
  /** When each has read it. */
  readTimes: Record<string, string>
}
export const reportIndexes = [
  'userId organizationId reportType',
  'reportDate',
  'reportTemplateId period userId',
  'userId reportTemplateId period',
  'organizationId reportType',
  'receivers[]',
  'unread[]',
]

/** Of one day, until it is unfolded. */
const few = 50
/** Of which the periods are counted, in ms. */
const longestSpan = 367 * 86_400_000
const editors = ['ROLE_REPORT_MANAGER', 'ROLE_ORGANIZATION_MANAGER']
/** Days and moments travel in ms. */
const shapes: Partial<Record<FieldKind, RegExp>> = {
  digits: /^\d{1,12}(\.\d+)?$/,
  moment: /^\d{9,14}$/,
  phone: /^\d{1,11}$/,
}
const archives = service()({ reports: get('report/export', 'query') })
const archiveQuery = z.object({ startDate: moment, endDate: moment, reportType: count(1, 10), reportUserIds: ids })

/** Work reports: written for a period to chosen people, counted for those who follow them. */
export default ({ office, serve }: FeatureContext) => {
  const { staff, store, notices, files, scheduledJobs, calendar } = office
  const templates = openTemplates(office)
  const reports = kind<Report>(store, 'report', reportIndexes)
  store.steps([
    {
      name: 'reports know their period',
      run: `UPDATE ${reports.table} SET data = json_set(data, '$.period', data ->> 'createTime')`,
    },
  ])

  const personOf = (id: number) => {
    const account = staff.accounts.get(id)
    return { id, name: account?.name ?? '', avatar: account?.avatar ?? '' }
  }
  const shown = (template: Stored<Template>, isWhole = true) => {
    const { code, name, fields } = reportKindOf(template.reportType)!
    const asks = templates.asks(template)
    const members = isWhole
      ? staff
          .people(template.organizationId)
          .filter(({ userId }) => asks(userId))
          .map(({ userId, account }) => ({
            objectId: userId,
            objectType: 4,
            memberType: 1,
            name: account.name,
            avatar: account.avatar,
          }))
      : []
    return {
      id: template.id,
      organizationId: template.organizationId,
      code,
      name,
      reportType: template.reportType,
      templateParams: fields,
      templateRules: templates.rules(template),
      members,
    }
  }
  const open = ({ here }: Pick<Asked, 'here'>, id: unknown) => {
    const template = templates.get(id)
    return template?.organizationId === here() ? template : refuse('汇报模板不存在', codes.notFound)
  }

  const itemOf = (report: Stored<Report>): ReportListItem => {
    const {
      id,
      reportType,
      reportTemplateId,
      organizationId,
      createTime,
      reportDateInterval,
      reportParams,
      performDetails,
      userId,
    } = report
    const { name, avatar } = personOf(userId)
    return {
      id,
      name: reportKindOf(reportType)!.name,
      reportType,
      reportTemplateId,
      organizationId,
      projectId: 1,
      creatorName: name,
      creatorAvatar: avatar,
      createTime,
      reportDateInterval,
      reportParams,
      performDetails,
      ...(report.period ? {} : { isReplaced: true }),
    }
  }
  /** What a card shows of it: hundreds may come in one day. */
  const cardOf = (report: Stored<Report>): ReportListItem => {
    const last = Math.max(...reportKindOf(report.reportType)!.lines.map(([at]) => at))
    return {
      ...itemOf(report),
      reportParams: report.reportParams
        .slice(0, last + 1)
        .map(param => ({ ...param, value: param.value.slice(0, 100) })),
      performDetails: report.performDetails.slice(0, 1),
    }
  }
  /**
   * Pages are days, each with what was written on it: all, or as much as is asked for. They are looked up from the
   * newest on: somebody may have a hundred thousand. How many days there are is told once all have been seen.
   */
  const byDay = (
    query: Parameters<typeof partOf>[0] & { most?: number; startDate?: string; endDate?: string },
    where: Where<Report>,
  ) => {
    const { most = few } = query
    const { size, from } = partOf(query, most > few ? 1 : 20)
    const edge = (reportDate: { from?: string; to?: string }, order: string) =>
      reports.first({ reportDate }, order)?.id ?? 0
    const oldest = query.startDate ? edge({ from: query.startDate.slice(0, 10) }, 'reportDate') || Infinity : 0
    const newest = (to: number) => {
      const found = to >= oldest ? reports.find({ ...where, id: { from: oldest, to } }, '-id', most + 1) : []
      return { found, first: found[0]?.id, isAll: found.length <= most }
    }
    const records: ReportDayGroup[] = []
    let next = newest(query.endDate ? edge({ to: query.endDate.slice(0, 10) }, '-reportDate') : Number.MAX_SAFE_INTEGER)
    for (let day = 0; next.found.length && day < from + size; day++) {
      const [{ id, reportDate }] = next.found
      const before = Math.min(edge({ to: dayAfter(reportDate, -1) }, '-reportDate'), id - 1)
      // Several quiet days came at once, the last of them perhaps not whole.
      const isCut = !next.isAll && next.found.at(-1)!.id > before
      if (isCut && next.first !== id) next = newest(id)
      const written = next.found.filter(report => report.id > before)
      const isWhole = next.isAll || written.length < next.found.length
      if (day >= from)
        records.push({
          reportDate,
          count: isWhole
            ? written.length
            : reports.count({ ...where, id: { from: Math.max(oldest, before + 1), to: id } }),
          reports: written.slice(0, most).map(cardOf),
        })
      next = isWhole ? { ...next, found: next.found.slice(written.length) } : newest(before)
    }
    return { records, total: from || next.found.length ? 1e6 : records.length }
  }
  const filter = ({
    reportType,
    startDate,
    endDate,
  }: {
    reportType?: number
    startDate?: string
    endDate?: string
  }) => ({
    reportType: reportType || undefined,
    ...(startDate || endDate ? { createTime: { from: startDate, to: endDate } } : {}),
  })

  const text = (moment: number) => timestampToDateTimeString(moment)
  const writtenFor = ({ id }: Stored<Template>, { from, to }: Pick<Period, 'from' | 'to'>) => ({
    reportTemplateId: id,
    period: { from: text(from), to: text(to - 1) },
  })
  /** Archives begin with the whole week or month that their first day lies in. */
  const firstOf = (template: Template, day = '0') => {
    if (day === '0') return day
    const start = text(templates.periodAt(template, readMoment(dayAfter(day.slice(0, 10))).getTime() - 1).from)
    return start < day ? start : day
  }
  /** Who wrote for each period, and who owed it. */
  const cyclesOf = (
    template: Stored<Template>,
    periods: Period[],
    follows: (userId: number) => boolean = () => true,
  ) => {
    const owing = templates.owing(template)
    return periods.map(period => {
      const written = writtenFor(template, period)
      const authors = new Map(
        reports
          .sums(['userId'], [], written)
          .flatMap(({ userId, count }) => (follows(userId) ? [[userId, count]] : [])),
      )
      return {
        period,
        written,
        authors,
        missing: owing(period).filter(userId => follows(userId) && !authors.has(userId)),
      }
    })
  }
  const cycleOf = (template: Stored<Template>, period: Period, follows?: (userId: number) => boolean) =>
    cyclesOf(template, [period], follows)[0]
  /** Whoever has left the company reads its papers no more. */
  const isReader = ({ receivers, organizationId }: Pick<Report, 'receivers' | 'organizationId'>, userId: number) =>
    receivers.includes(userId) && !staff.leftBy(userId).includes(organizationId)
  files.readers.push((id, userId) => {
    const report = reports.get(id)
    return report && (isReader(report, userId) || !!staff.membership(userId, report.organizationId))
  })

  /** Whose reports somebody counts and reads, whoever they are written to. */
  const followed = (userId: number, organizationId: number) =>
    staff.follows(userId, organizationId, 'ROLE_GENERAL_MANAGER', ...editors)
  const team = ({ user, here }: Pick<Asked, 'user' | 'here'>) =>
    followed(user.id, here()) ?? refuse('权限不足', codes.noRight)
  const remind = (template: Stored<Template>, period: Period, userIds: number[]) => {
    const { name } = reportKindOf(template.reportType)!
    const about = period.to > Date.now() ? name : `${name}（${period.text}）`
    const params = { createTime: Date.now(), reportTemplateId: template.id, title: name, period: period.from }
    notices.remind(userIds, {
      typeCode: 'NOTICE',
      approvalType: 38,
      name: `请填写${about}`,
      linkId: template.id,
      organizationId: template.organizationId,
      params,
    })
  }
  const isOn = (template: Template, code: string) => Number(ruleValue(templates.rules(template), code, '1')) === 1
  const periodFor = (template: Template, moment = Date.now()) => {
    const period = templates.periodAt(template, Math.min(moment, Date.now()))
    if (Date.now() > period.deadline && !isOn(template, 'allowRepairResult')) refuse('已超过汇报截止时间')
    return period
  }

  /** What somebody can write for: the period that runs, those that they still owe, and those of which they wrote since yesterday, to put it right. */
  const openPeriods = (template: Stored<Template>, userId: number) => {
    const today = getFormattedDate()
    const [running, ...before] = [
      templates.periodAt(template),
      ...templates.periodsIn(template, dayAfter(today, -366), today, 45),
    ]
    const owing = templates.owing(template, userId)
    const isFirst = ({ to }: Period) => to === running.from && isJustBegun(running, Date.now(), calendar)
    const writtenOf = (period: Period) => reports.first({ ...writtenFor(template, period), userId }, '-id')
    const offered = (period: Period, last?: Stored<Report>) => ({
      reportDate: period.text,
      period: period.from,
      ...(last ? { written: last.id } : {}),
    })
    const late = before.flatMap(period => {
      if (period.to > running.from) return []
      const last = writtenOf(period)
      if (last) return last.reportDate >= dayAfter(today, -1) ? offered(period, last) : []
      return owing(period).length ? { ...offered(period), ...(isFirst(period) ? { isFirst: true } : {}) } : []
    })
    return [offered(running, writtenOf(running)), ...(isOn(template, 'allowRepairResult') ? late : [])]
  }

  serve(reportApi, reportBodies, {
    getReportList: ({ user, here }) =>
      templates
        .of(here())
        .filter(template => templates.asks(template)(user.id))
        .map(template => shown(template, false)),
    getReportListAll: {
      role: editors,
      run({ query, here }) {
        return pageOf(
          templates.of(here()).map(template => shown(template, false)),
          query.pageSize ? query : { pageSize: -1 },
        )
      },
    },
    /** Who writes or reads a report needs no list of everybody; a reader in another company needs its fields alone. */
    getTemplate(asked) {
      const template = templates.get(asked.params.id) ?? refuse('汇报模板不存在', codes.notFound)
      if (template.organizationId !== asked.here()) return { ...shown(template, false), templateRules: [] }
      return {
        ...shown(template, !asked.query.brief && asked.roles.some(role => editors.includes(role))),
        periods: openPeriods(template, asked.user.id),
      }
    },
    putReportRule: {
      role: editors,
      run(asked) {
        const template = open(asked, asked.params.id)
        const { reportTemplateRules, members, known, knownRules } = asked.body
        if (!areRules(reportTemplateRules)) refuse('汇报规则填写有误')
        const [asks, now, before] = [templates.asks(template), new Set(members), new Set(known)]
        templates.change(
          template,
          knownRules ? rulesUpon(templates.rules(template), knownRules, reportTemplateRules) : reportTemplateRules,
          id => (known && now.has(id) === before.has(id) ? asks(id) : now.has(id)),
        )
        return done('修改成功')
      },
    },

    reportSumbit(asked) {
      const { body, user } = asked
      const template = open(asked, body.reportTemplateId)
      const { organizationId, reportType } = template
      if (!templates.asks(template)(user.id)) refuse('您不在该汇报的汇报人员中')
      const isColleague = staff.colleagues(user.id)
      const receivers = body.recipientUsers
      if (!receivers.length) refuse('汇报给不能为空')
      const gone = receivers.find(id => !isColleague(id))
      if (gone !== undefined) refuse(`${staff.accounts.get(gone)?.name ?? '所选人员'}已离职，请重新选择`)
      const own = reportKindOf(reportType)!
      const isPerformance = reportType === performance
      let performDetails: Report['performDetails'] = []
      let reportParams: Param[] = []
      if (isPerformance) {
        const read = schemaOf([performanceRows]).safeParse({ performDetails: body.performDetails })
        if (!read.success) refuse('汇报明细不能为空')
        performDetails = read.data!.performDetails as Report['performDetails']
      } else {
        const fields = reportFields(own.fields)
        const values = valuesOf(fields, body.reportParams)
        const refused = reportRefusal(fields, values)
        if (refused) refuse(refused.text)
        // Cards read them by position.
        reportParams = fields.flatMap(({ key, kind, label, options }) => {
          const typed = body.reportParams.find(({ code }) => code === key)?.value
          if (!typed) return []
          const value = isFigure(kind) ? ungrouped(typed) : typed
          const isOff = options
            ? (kind === 'several' ? value.split(',') : [value]).some(one => !options.some(({ code }) => code === one))
            : shapes[kind] && !shapes[kind].test(value)
          return isOff ? refuse(`${label}填写有误`) : [{ code: key, value, name: label }]
        })
      }
      const now = Date.now()
      const period = periodFor(template, body.period)
      if (body.replaces) {
        const last =
          reports.first({ ...writtenFor(template, period), userId: user.id, id: body.replaces }) ??
          refuse('上一份汇报已不能替换，请重新提交')
        reports.change(last.id, { period: '' })
      }
      if (
        !isOn(template, 'allowMutilpeSubmission') &&
        reports.count({ ...writtenFor(template, period), userId: user.id })
      )
        refuse('本周期已提交汇报')
      const made = reports.add({
        organizationId,
        reportTemplateId: template.id,
        reportType,
        userId: user.id,
        createTime: getDate(),
        reportDate: getFormattedDate(),
        period: text(period.from),
        reportDateInterval: period.text,
        reportParams,
        performDetails,
        reportAttachments: files.taken(body.attchments, user.id),
        receivers,
        unread: receivers,
        readTimes: {},
      })
      if (isOn(template, 'ReceiveReportNotifyRecipientimmediately'))
        for (const isHere of [true, false])
          notices.send(
            receivers.filter(id => !!staff.membership(id, organizationId) === isHere),
            {
              typeCode: 'NOTICE',
              approvalType: 40,
              name: `${user.name}提交了${own.name}`,
              linkId: made.id,
              organizationId: isHere ? organizationId : null,
              params: {
                reportId: made.id,
                organizationId,
                projectId: 1,
                reportTemplateId: template.id,
                reportTime: period.text,
                createTime: now,
              },
            },
          )
      return done('提交成功', { id: made.id })
    },

    myReceive({ query, user, here }) {
      const concerns =
        query.isRead === 0
          ? { unread: { has: user.id } }
          : { receivers: { has: user.id }, unread: query.isRead ? { lacks: user.id } : undefined }
      return byDay(query, {
        ...filter(query),
        ...staff.heardIn(user.id, here()),
        ...concerns,
        ...(query.reportUserIds.length ? { userId: query.reportUserIds } : {}),
      })
    },
    mySumbit: ({ query, user, here }) => byDay(query, { ...filter(query), organizationId: here(), userId: user.id }),
    reportDetail({ params, user }) {
      const report = reports.get(params.id) ?? refuse('汇报不存在', codes.notFound)
      if (
        report.userId !== user.id &&
        !isReader(report, user.id) &&
        !followed(user.id, report.organizationId)?.(report.userId)
      )
        refuse('权限不足', codes.noRight)
      return {
        ...itemOf(report),
        reportAttachments: report.reportAttachments,
        reportRecipients: report.receivers.map(id => {
          const { name, avatar } = personOf(id)
          return {
            recipientName: name,
            recipientAvatar: avatar,
            isRead: report.unread.includes(id) ? 0 : 1,
            isMe: Number(id === user.id),
            updateTime: report.readTimes[id] ?? '',
          }
        }),
      }
    },
    isRead({ params, user }) {
      const report = reports.get(params.id)
      if (report?.unread.includes(user.id))
        reports.change(report.id, {
          unread: report.unread.filter(id => id !== user.id),
          readTimes: { ...report.readTimes, [user.id]: getDate() },
        })
      return true
    },

    /** Who follows nobody gets an empty answer: the page says so itself. */
    statistics({ user, here }) {
      const follows = followed(user.id, here())
      if (!follows) return []
      return templates.of(here()).map(template => {
        const { authors, missing } = cycleOf(template, templates.periodAt(template), follows)
        return { reportTemplateVo: shown(template, false), haveReport: authors.size, noReport: missing.length }
      })
    },
    async statisticsList(asked) {
      const follows = team(asked)
      const { startDate, endDate, templateId, brief } = asked.query
      const template = open(asked, templateId)
      const { named } = peopleAt(staff, template.organizationId)
      if (startDate && Date.parse(endDate ?? getDate()) - Date.parse(startDate) > longestSpan) refuse('日期范围过大')
      const periods = startDate
        ? templates.periodsIn(template, startDate, endDate ?? getDate())
        : [templates.periodAt(template)]
      // People are asked for when one is opened; rules may have changed on its first day.
      if (!brief && periods.length > 2) refuse('日期范围过大')
      // What new rules replaced before it was due is of interest only to those who had written.
      const counted = await readInBatches('the statistics of reports', periods, 4, some =>
        cyclesOf(template, some, follows),
      )
      const cycles = counted.filter(({ period, authors }) => period.deadline <= period.to || authors.size)
      return cycles.map(({ period, written, authors, missing }) => {
        const counts = {
          reportDate: period.text,
          period: period.from,
          haveReport: authors.size,
          noReport: missing.length,
        }
        if (brief) return { ...counts, haveReportUsers: [], noReportUsers: [], reports: [] }
        const several = [...authors].filter(([, count]) => count > 1).map(([userId]) => userId)
        const peopleOf = (ids: number[]) =>
          named(ids).map(({ userId: id, name, avatar, departmentName }) => ({ id, name, avatar, departmentName }))
        const again = several.length ? reports.find({ ...written, userId: several }) : []
        return {
          ...counts,
          haveReportUsers: peopleOf([...authors.keys()]),
          noReportUsers: peopleOf(missing),
          reports: again.map(itemOf),
        }
      })
    },
    /** Whose reports an archive may still hold, though no picker of people knows them. */
    getLeavers(asked) {
      const follows = team(asked)
      const organizationId = asked.here()
      const { startDate, endDate: to, reportType = 1 } = asked.query
      const here = new Set(
        staff.memberships.some(staff.memberships.ids({ organizationId })).map(({ userId }) => userId),
      )
      const others = staff.accounts.ids({}).filter(userId => follows(userId) && !here.has(userId))
      const template = templates.ofType(organizationId, reportType)
      const authors = reports.sums(['userId'], [], {
        userId: others,
        reportTemplateId: template.id,
        period: { from: firstOf(template, startDate), to },
      })
      return authors.map(({ userId }) => ({ userId, name: personOf(userId).name }))
    },
    remindReport(asked) {
      const follows = team(asked)
      const template = open(asked, asked.body.reportTemplateId)
      const period = periodFor(template, asked.body.period)
      const asks = templates.asks(template)
      const { here } = peopleAt(staff, template.organizationId)
      // The page may be older than what somebody has written since.
      const owed = new Set(cycleOf(template, period, follows).missing)
      const missing = asked.body.remindUserIds.filter(id => here.has(id) && asks(id) && owed.has(id))
      if (!missing.length) refuse('暂无需要提醒的人员')
      remind(template, period, missing)
      return done('提醒成功')
    },
  })

  serve(
    archives,
    { reports: archiveQuery },
    {
      async reports(asked: Asked<unknown, output<typeof archiveQuery>>) {
        const follows = team(asked)
        const { startDate, endDate, reportType = 1, reportUserIds } = asked.query
        const { name } = reportKindOf(reportType)!
        const template = templates.ofType(asked.here(), reportType)
        const bytes = await office.inReadThread(
          reportArchive,
          {
            organizationId: asked.here(),
            reportTemplateId: template.id,
            reportType,
            userIds: reportUserIds.filter(follows),
            from: firstOf(template, startDate),
            to: endDate ?? getDate(),
          },
          asked.user.id,
        )
        return file(`${name}.zip`, bytes)
      },
    },
  )

  /** Each is told once: how far the clock came is kept with what it sent. */
  scheduledJobs.at('report reminders', {
    late: 60,
    run({ from, to }) {
      for (const template of templates.all()) {
        const period = templates.periodAt(template, to)
        const moment = reminderAt(templates.rules(template), period, calendar)
        if (moment !== undefined && moment > from && moment <= to)
          remind(template, period, cycleOf(template, period).missing)
      }
    },
  })
  scheduledJobs.at('report summaries', {
    late: 600,
    run({ from, to }) {
      for (const template of templates.all()) {
        templates.keepUp(template.organizationId)
        if (!isOn(template, 'sendSummaryNotificationAtReportDeadline')) continue
        const running = templates.periodAt(template, to)
        const period = [running, templates.periodAt(template, running.from - 1)].find(
          ({ deadline }) => deadline > from && deadline <= to,
        )
        if (!period) continue
        const { authors, missing } = cycleOf(template, period)
        const managing = staff.holders(template.organizationId, 'ROLE_REPORT_MANAGER')
        // Most kinds are written seldom or never; that nobody wrote is news only where most did the last time.
        const before =
          !authors.size && missing.length ? cycleOf(template, templates.periodAt(template, period.from - 1)) : undefined
        const isNews = authors.size || (before?.authors.size && before.authors.size >= before.missing.length)
        if (isNews)
          notices.send(managing, {
            typeCode: 'NOTICE',
            approvalType: 64,
            name: `${reportKindOf(template.reportType)!.name}（${period.text}）：已提交${authors.size}人，未提交${missing.length}人`,
            organizationId: template.organizationId,
            params: { createTime: Date.now() },
          })
      }
    },
  })

  office.demo.scenes.reports = () => furnishReports(office, templates, reports)
}
