import { reportApi } from '~/model/api'
import { reportBodies } from '~/model/bodies/reports'
import type { UserId } from '~/model/records/ids'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getDate, getFormattedDate, timestampToDateTimeString } from '~/model/rules/dates'
import { type FieldKind, isFigure, ungrouped } from '~/model/rules/formFields'
import { isJustBegun, type Period } from '~/model/rules/reportPeriods'
import { performance, performanceRows, reportFields, reportKindOf, reportRefusal } from '~/model/rules/reports'
import { areRules, rulesUpon } from '~/model/rules/reportRules'
import { type Param, valuesOf } from '~/model/rules/templateFields'
import type { FeatureContext } from '../../core/featureContext'
import { schemaOf } from '~/model/bodies/fields'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { done } from '../../core/requests/replies'
import { pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { furnishReports } from './demo'
import type { Template } from './templates'
import { openReports, type Report, editors } from './reports'
import { serveLists } from './serveLists'
import { serveStatistics } from './serveStatistics'
import { serveReminders } from './reminders'

export { performanceFigures, salesFigures } from './salesFigures'

/** Days and moments travel in ms. */
const shapes: Partial<Record<FieldKind, RegExp>> = {
  digits: /^\d{1,12}(\.\d+)?$/,
  moment: /^\d{9,14}$/,
  phone: /^\d{1,11}$/,
}

/** Work reports: written for a period to chosen people, counted for those who follow them. */
export default (context: FeatureContext) => {
  const { office, serve } = context
  const { staff, notices, files, calendar } = office
  const book = openReports(office)
  const { templates, reports, shownTemplate, openTemplate, writtenFor, isOn, periodFor } = book

  /** What somebody can write for: the period that runs, or the day off, those that they still owe, and those of which they wrote since yesterday, to put it right. */
  const openPeriods = (template: Stored<Template>, userId: UserId) => {
    const now = Date.now()
    const today = getFormattedDate()
    const running = templates.periodAt(template)
    const lastOff = templates.dayOffAt(template, now - 86_400_000)
    const [current, ...before] = [
      templates.dayOffAt(template) ?? running,
      ...(lastOff ? [lastOff] : []),
      ...templates.periodsIn(template, dayAfter(today, -366), today, { most: 45 }),
    ]
    const mayBeLate = isOn(template, 'allowRepairResult')
    const owing = templates.owing(template, userId)
    const isFirst = ({ to }: Period) => to === running.from && isJustBegun(running, now, calendar)
    const writtenOf = (period: Period) => reports.first({ ...writtenFor(template, period), userId }, '-id')
    const offered = (period: Period, last?: Stored<Report>) => ({
      reportDate: period.text,
      period: period.from,
      ...(last ? { written: last.id } : {}),
    })
    const others = before.flatMap(period => {
      if (period.from >= current.from || (!mayBeLate && now > period.deadline)) return []
      const last = writtenOf(period)
      if (last) return last.reportDate >= dayAfter(today, -1) ? offered(period, last) : []
      return period !== lastOff && owing(period).length
        ? { ...offered(period), ...(isFirst(period) ? { isFirst: true } : {}) }
        : []
    })
    return [offered(current, writtenOf(current)), ...others]
  }

  serve(reportApi, reportBodies, {
    getReportList: ({ user, here }) =>
      templates
        .of(here())
        .filter(template => templates.asks(template)(user.id))
        .map(template => shownTemplate(template, false)),
    getReportListAll: {
      role: editors,
      run({ query, here }) {
        return pageOf(
          templates.of(here()).map(template => shownTemplate(template, false)),
          query.pageSize ? query : { pageSize: -1 },
        )
      },
    },
    /** Who writes or reads a report needs no list of everybody; a reader in another company needs its fields alone. */
    getTemplate(asked) {
      const template = templates.get(asked.params.id) ?? refuse('汇报模板不存在', codes.notFound)
      if (template.organizationId !== asked.here()) return { ...shownTemplate(template, false), templateRules: [] }
      return {
        ...shownTemplate(template, !asked.query.brief && asked.roles.some(role => editors.includes(role))),
        periods: openPeriods(template, asked.user.id),
      }
    },
    putReportRule: {
      role: editors,
      run(asked) {
        const template = openTemplate(asked, asked.params.id)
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
      const template = openTemplate(asked, body.reportTemplateId)
      const { organizationId, reportType } = template
      if (!templates.asks(template)(user.id)) refuse('您无需填写该汇报')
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
          refuse('上一份汇报已有变化，请再次点击提交')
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
        period: timestampToDateTimeString(period.from),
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
              approvalType: noticeTypes.report,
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
  })

  serveLists(context, book)
  serveStatistics(context, book)
  serveReminders(context, book)

  office.demo.scenes.reports = () => furnishReports(office, templates, reports)
}
