import { reportApi } from '~/model/api'
import { reportBodies } from '~/model/bodies/reports'
import type { UserId } from '~/model/records/ids'
import { nowText, timestampToDateTimeString, getFormattedDate } from '~/model/rules/dates'
import { type FieldKind, isFigure } from '~/model/rules/formFields'
import { ungrouped } from '~/model/rules/moneyText'
import { performance, performanceRows, reportFields, reportKindOf, reportRefusal } from '~/model/rules/reportForms'
import { type Param, valuesOf } from '~/model/rules/templateFields'
import type { FeatureContext } from '../../core/featureContext'
import { schemaOf } from '~/model/bodies/fields'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import type { Report, Reports } from './storedReports'

/** Days and moments travel in ms. */
const shapes: Partial<Record<FieldKind, RegExp>> = {
  digits: /^\d{1,12}(\.\d+)?$/,
  moment: /^\d{9,14}$/,
  phone: /^\d{1,11}$/,
}

/** What somebody fills in for a period, and sends to their readers. */
export const serveWriting = (
  { office, serve }: FeatureContext,
  { templates, reports, openTemplate, writtenFor, mayCorrect, isOn, periodFor }: Reports,
) => {
  const { staff, notices, files } = office
  serve(reportApi, reportBodies, {
    reportSumbit(asked) {
      const { body, user } = asked
      const template = openTemplate(asked, body.reportTemplateId)
      const { organizationId, reportType } = template
      const former = body.replaces ? reports.get(body.replaces) : undefined
      const isCorrection = !!former && mayCorrect(former, user.id)
      if (!isCorrection && !templates.asks(template)(user.id)) refuse('您无需填写该汇报')
      const receivers = body.recipientUsers
      if (!receivers.length) refuse('汇报给不能为空')
      staff.refuseGone(
        user.id,
        receivers.map(id => ({ id })),
      )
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
      const period = periodFor(template, body.period, { isCorrection })
      const userId = isCorrection ? former.userId : user.id
      if (body.replaces) {
        const last =
          reports.first({ ...writtenFor(template, period), userId, id: body.replaces }) ??
          refuse('上一份汇报已有变化，请再次点击提交')
        // Sent to the wrong one, it is theirs no more.
        const isMeant = (userId: UserId) => receivers.includes(userId)
        notices.withdraw(
          last.id,
          last.receivers.filter(userId => !isMeant(userId)),
        )
        for (const reader of last.unread) notices.readElsewhere(reader, last.id)
        reports.change(last.id, {
          period: '',
          receivers: last.receivers.filter(isMeant),
          unread: last.unread.filter(isMeant),
        })
      }
      if (!isOn(template, 'allowMutilpeSubmission') && reports.count({ ...writtenFor(template, period), userId }))
        refuse('本周期已提交汇报')
      const others = receivers.filter(id => id !== user.id)
      const made = reports.add({
        organizationId,
        reportTemplateId: template.id,
        reportType,
        userId,
        ...(userId === user.id ? {} : { correctedBy: user.id }),
        createTime: nowText(),
        reportDate: getFormattedDate(),
        period: timestampToDateTimeString(period.from),
        reportDateInterval: period.text,
        reportParams,
        performDetails,
        reportAttachments: files.taken(body.attchments, user.id),
        receivers,
        // Who puts right what was written to them has read it.
        unread: others,
        readTimes: receivers.includes(user.id) ? { [user.id]: nowText() } : {},
      })
      // Where there is time until the next evening, a reminder may be of the day before.
      const [, last] = templates.latest(template, now)
      const isOwed = now < last.deadline && templates.owing(template, userId)(last).length > 0
      if (!isOwed || reports.count({ ...writtenFor(template, last), userId })) notices.settle(template.id, [userId])
      if (isOn(template, 'ReceiveReportNotifyRecipientimmediately'))
        notices.send(others, {
          typeCode: 'NOTICE',
          approvalType: noticeTypes.report,
          name: `${user.name}提交了${own.name}`,
          asks: false,
          linkId: made.id,
          organizationId,
          params: {
            reportId: made.id,
            organizationId,
            projectId: 1,
            reportTemplateId: template.id,
            reportTime: period.text,
            createTime: now,
          },
        })
      return done('提交成功', { id: made.id })
    },
  })
}
