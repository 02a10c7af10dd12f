import { reportApi } from '~/model/api'
import { reportBodies } from '~/model/bodies/reports'
import type { UserId } from '~/model/records/ids'
import { dayAfter } from '~/model/rules/dayMinutes'
import { dayToTell, getFormattedDate, readMoment } from '~/model/rules/dates'
import { at, eveningOf, isJustBegun, type Period, periodAt } from '~/model/rules/reportPeriods'
import { reportKindOf } from '~/model/rules/reportForms'
import { areRules, rulesUpon } from '~/model/rules/reportRules'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { pageOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Template } from './reportTemplates'
import { type Report, editors, type Reports } from './storedReports'

/** Which kinds of reports there are, who writes them, by which rules, and for which periods. */
export const serveReportRules = (
  { office: { calendar, staff }, serve }: FeatureContext,
  { templates, reports, shownTemplate, openTemplate, writtenFor, onLeave, mayCorrect, isOn }: Reports,
) => {
  /**
   * What somebody can write for: the period that runs, or the day off, those that they still owe, and those of which they
   * wrote since yesterday, to put it right; of what is summed up all that they wrote for.
   */
  const openPeriods = (template: Stored<Template>, userId: UserId) => {
    const now = Date.now()
    const today = getFormattedDate()
    const running = templates.periodAt(template)
    const current = templates.dayOffAt(template) ?? running
    const daysOff = new Set<Period>()
    const before = templates.periodsIn(template, dayAfter(today, -366), today, { most: 45 }).flatMap(period => {
      const off = (period.off ?? []).flatMap(day => templates.dayOffAt(template, day) ?? [])
      off.forEach(day => daysOff.add(day))
      return [...off.reverse(), period]
    })
    const isSummedUp = reportKindOf(template.reportType)!.isSummedUp
    const mayBeLate = isOn(template, 'allowRepairResult')
    const owing = templates.owing(template, userId)
    /** At night people tell of the evening before, also of a day off on which they worked. */
    const evening = dayToTell() < today ? eveningOf(dayToTell()) : undefined
    const told = evening && (templates.dayOffAt(template, evening) ?? templates.periodAt(template, evening)).from
    /** By other rules the one before isn't the last of the same kind. */
    const hasJustEnded = (period: Period) =>
      period.to === running.from &&
      periodAt(templates.rules(template), period.from).text === period.text &&
      isJustBegun(running, now, calendar)
    /** On a day off, and in the morning after it, people write of the last working day: only in the evening of what they did that day. */
    const isStillDue = ({ from, deadline }: Period) =>
      current !== running && from === running.from && !evening && now <= deadline && now < eveningOf(today)
    /** Who has time until the next evening mostly writes in the morning. */
    const isOfYesterday = ({ to, deadline }: Period) =>
      to === running.from && now <= deadline && now < at(new Date(now), 0, '12:00')
    /** Who was on leave then has nothing to tell of it: what people write now isn't for it. */
    const isFirst = (period: Period) =>
      (period.from === told || hasJustEnded(period) || isStillDue(period) || isOfYesterday(period)) &&
      !onLeave(template, period, userId).has(userId)
    const writtenOf = (period: Period) => reports.first({ ...writtenFor(template, period), userId }, '-id')
    const offered = (period: Period, last?: Stored<Report>) => ({
      reportDate: period.text,
      period: period.from,
      ...(last ? { written: last.id } : {}),
    })
    const others = before.flatMap(period => {
      const isOpen = mayBeLate || now <= period.deadline
      if (period.from >= current.from || !(isOpen || isSummedUp)) return []
      const last = writtenOf(period)
      if (last) return isSummedUp || last.reportDate >= dayAfter(today, -1) ? offered(period, last) : []
      const isOffered = daysOff.has(period) ? period.from === told : owing(period).length
      if (!isOpen || !isOffered) return []
      const isInTime = now <= period.deadline
      return { ...offered(period), ...(isFirst(period) && { isFirst: true }), ...(isInTime && { isInTime }) }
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
      const corrected = asked.query.corrects ? reports.get(asked.query.corrects) : undefined
      if (corrected && !mayCorrect(corrected, asked.user.id)) refuse('该汇报已被替换')
      return {
        ...shownTemplate(template, !asked.query.brief && asked.roles.some(role => editors.includes(role))),
        organizationName: staff.companyFor(asked.user.id, template.organizationId),
        periods: corrected
          ? [
              {
                reportDate: corrected.reportDateInterval,
                period: readMoment(corrected.period).getTime(),
                written: corrected.id,
              },
            ]
          : openPeriods(template, asked.user.id),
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
  })
}
