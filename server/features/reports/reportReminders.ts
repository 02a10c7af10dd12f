import { reportApi } from '~/model/api'
import { reportBodies } from '~/model/bodies/reports'
import type { UserId } from '~/model/records/ids'
import type { Period } from '~/model/rules/reportPeriods'
import { isReminding, reminderAt } from '~/model/rules/reportReminderTime'
import { reportKindOf } from '~/model/rules/reportForms'
import { noticeTypes } from '~/model/rules/noticeTypes'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { peopleAt } from '../../core/people/whoWorksWhere'
import type { Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import type { Template } from './reportTemplates'
import type { Reports } from './storedReports'

/** Who owes a report is reminded, by the clock or by whoever follows them; managers read how many wrote. */
export const serveReminders = (
  { office, serve }: FeatureContext,
  { templates, openTemplate, cycleInParts, cycleOf, teamOf, isOn, periodFor }: Reports,
) => {
  const { staff, notices, scheduledJobs, calendar } = office
  const remind = (template: Stored<Template>, period: Period, userIds: UserId[]) => {
    const { name } = reportKindOf(template.reportType)!
    const about = period.to > Date.now() ? name : `${name}（${period.text}）`
    const params = { createTime: Date.now(), reportTemplateId: template.id, title: name, period: period.from }
    notices.remind(userIds, {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.reportDue,
      name: `请填写${about}`,
      asks: true,
      until: Math.max(period.to, Date.now() + 86_400_000),
      linkId: template.id,
      organizationId: template.organizationId,
      params,
    })
  }

  serve(reportApi, reportBodies, {
    remindReport(asked) {
      const follows = teamOf(asked)
      const template = openTemplate(asked, asked.body.reportTemplateId)
      const period = periodFor(template, asked.body.period)
      const asks = templates.asks(template)
      const { here } = peopleAt(staff, template.organizationId)
      // The page may be older than what somebody has written since.
      const chosen = new Set(asked.body.remindUserIds)
      const { missing: owed } = cycleOf(template, period, id => chosen.has(id) && follows(id))
      const missing = owed.filter(id => here.has(id) && asks(id))
      if (!missing.length) refuse('暂无需要提醒的人员')
      remind(template, period, missing)
      return done('提醒成功')
    },
  })

  /** Each is told once: how far the clock came is kept with what it sent. */
  scheduledJobs.at('report reminders', {
    late: 60,
    *run({ from, to }) {
      for (const template of templates.all())
        yield () => {
          const rules = templates.rules(template)
          if (!isReminding(rules)) return
          for (const period of templates.latest(template, to)) {
            const moment = reminderAt(rules, period, calendar)
            if (moment > from && moment <= to) remind(template, period, cycleOf(template, period).missing)
          }
        }
    },
  })
  scheduledJobs.at('report summaries', {
    late: 600,
    *run({ from, to }) {
      for (const template of templates.all()) {
        const due: Period[] = []
        yield () => {
          templates.keepUp(template.organizationId)
          if (isOn(template, 'sendSummaryNotificationAtReportDeadline'))
            due.push(...templates.latest(template, to).filter(({ deadline }) => deadline > from && deadline <= to))
        }
        const [period] = due
        const cycle = due.length ? yield* cycleInParts(template, period) : undefined
        if (!cycle) continue
        const { authors, missing } = cycle
        // Most kinds are written seldom or never; that nobody wrote is news only where most did the last time.
        const before =
          !authors.size && missing.length
            ? yield* cycleInParts(template, templates.periodAt(template, period.from - 1))
            : undefined
        if (authors.size || (before?.authors.size && before.authors.size >= before.missing.length))
          yield () =>
            notices.send(staff.holders(template.organizationId, 'ROLE_REPORT_MANAGER'), {
              typeCode: 'NOTICE',
              approvalType: noticeTypes.news,
              name: `${reportKindOf(template.reportType)!.name}（${period.text}）：已提交${authors.size}人，未提交${missing.length}人`,
              asks: false,
              organizationId: template.organizationId,
              params: { createTime: Date.now() },
            })
      }
    },
  })
}
