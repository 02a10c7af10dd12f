/*
 * Tells those who follow others how many of them wrote in a period and how many still owe, and
 * packs written reports into a zip. The handlers first settle whom the asker follows, then pick a
 * template, whose rules turn dates into periods. Both statistics count through openCycles, so the
 * totals and the list follow the same rules. The archive and the list of leavers both begin at
 * firstOf, so a leaver offered for a range is looked up from the same first day as the archive.
 */
import { type output, z } from 'zod'
import { reportApi } from '~/model/api'
import { get, service } from '~/model/api/service'
import { reportBodies } from '~/model/bodies/reports'
import { count, ids, moment } from '~/model/records/wire'
import { dayAfter } from '~/model/rules/dayMinutes'
import { nowText, timestampToDateTimeString, readMoment } from '~/model/rules/dates'
import { reportKindOf } from '~/model/rules/reportForms'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { file } from '../../core/requests/replies'
import { peopleAt } from '../../core/people/whoWorksWhere'
import { codes, refuse } from '../../core/refusal'
import { reportArchive } from './exportedSheets'
import type { Template } from './reportTemplates'
import type { Reports } from './storedReports'

/** Of which the periods are counted, in ms. */
const longestSpan = 367 * 86_400_000
const archives = service()({ reports: get('report/export', 'query') })
const archiveQuery = z.object({ startDate: moment, endDate: moment, reportType: count(1, 10), reportUserIds: ids })

/** Who has written and who owes, counted for those who follow them, and archives of what was written. */
export const serveStatistics = ({ office, serve }: FeatureContext, book: Reports) => {
  const { staff } = office
  const { templates, reports, personOf, shownTemplate, openTemplate, itemOf, openCycles, followed, teamOf } = book
  /** Archives begin with the whole week or month that their first day lies in. */
  const firstOf = (template: Template, day = '0') => {
    // As text, '0' sorts before a date such as '2026-11-02', so without a first day the lower
    // bound cuts nothing off.
    if (day === '0') return day
    // The period is looked up at the last millisecond of the day. With weeks from Monday,
    // 2026-11-04 is read as 23:59:59.999 that day and gives 2026-11-02 00:00:00, which is earlier
    // and so becomes the start.
    const start = timestampToDateTimeString(
      templates.periodAt(template, readMoment(dayAfter(day.slice(0, 10))).getTime() - 1).from,
    )
    return start < day ? start : day
  }

  serve(reportApi, reportBodies, {
    /** Who follows nobody gets an empty answer: the page says so itself. */
    async statistics({ user, here }) {
      const follows = followed(user.id, here())
      if (!follows) return []
      const cyclesOf = openCycles(follows)
      const found = []
      for (const template of templates.of(here())) {
        // One period goes in and the first cycle is taken out; an empty result would throw here.
        const [{ authors, missing }] = await cyclesOf(template, [templates.periodAt(template)])
        found.push({
          reportTemplateVo: shownTemplate(template, false),
          haveReport: authors.size,
          noReport: missing.length,
        })
      }
      return found
    },
    async statisticsList(asked) {
      // The tests expect a plain member to be refused with 403 here, while statistics gives them
      // an empty list.
      const follows = teamOf(asked)
      const { startDate, endDate, templateId, brief } = asked.query
      const template = openTemplate(asked, templateId)
      const { named } = peopleAt(staff, template.organizationId)
      // Checked before the range is split into periods, so that a huge one is not worked through
      // first. From 2026-01-01 to 2027-01-01 is 365 days and passes; to 2027-02-01 is 396 and is
      // refused.
      if (startDate && Date.parse(endDate ?? nowText()) - Date.parse(startDate) > longestSpan)
        refuse('日期范围过大，请减少天数')
      // Without a start date the current period is taken and an end date has no effect.
      const periods = startDate
        ? templates.periodsIn(template, startDate, endDate ?? nowText())
        : [templates.periodAt(template)]
      // People are asked for when one is opened; rules may have changed on its first day.
      if (!brief && periods.length > 2) refuse('日期范围过大，请减少天数')
      // What new rules replaced before it was due is of interest only to those who had written.
      const counted = await openCycles(follows)(template, periods)
      const cycles = counted.filter(({ period, authors }) => !period.isReplaced || authors.size)
      return cycles.map(({ period, written, authors, missing }) => {
        const counts = {
          reportDate: period.text,
          period: period.from,
          haveReport: authors.size,
          noReport: missing.length,
        }
        if (brief) return { ...counts, haveReportUsers: [], noReportUsers: [], reports: [] }
        // The map holds the number of reports by author: 7 with 1 and 9 with 2 gives [9]. Reports
        // are sent along just for such people.
        const several = [...authors].filter(([, count]) => count > 1).map(([userId]) => userId)
        // The fields are picked by hand so that nothing else known of a person gets into the
        // answer.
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
      const follows = teamOf(asked)
      const organizationId = asked.here()
      const { startDate, endDate: to, reportType = 1 } = asked.query
      const here = new Set(
        staff.memberships.some(staff.memberships.ids({ organizationId })).map(({ userId }) => userId),
      )
      // Starts from all accounts, as a leaver has no membership here to be found by; the reports
      // below then keep those who wrote this kind in the range.
      const others = staff.accounts.ids({}).filter(userId => follows(userId) && !here.has(userId))
      const template = templates.ofType(organizationId, reportType)
      const authors = reports.values('userId', {
        userId: others,
        reportTemplateId: template.id,
        period: { from: firstOf(template, startDate), to },
      })
      return authors.map(userId => ({ userId, name: personOf(userId).name }))
    },
  })

  serve(
    archives,
    { reports: archiveQuery },
    {
      async reports(asked: Asked<unknown, output<typeof archiveQuery>>) {
        const follows = teamOf(asked)
        const { startDate, endDate, reportType = 1, reportUserIds } = asked.query
        // People whom the asker does not follow are dropped silently, and the request is refused
        // when nobody is left. Of 3, 8 and 12 with 8 followed, the archive covers 8.
        const userIds = reportUserIds.filter(follows)
        if (!userIds.length) refuse('所选成员不在您管理的部门', codes.noRight)
        const { name } = reportKindOf(reportType)!
        const template = templates.ofType(asked.here(), reportType)
        // The job is not given follows, so the list of people must be cut down before this call.
        const bytes = await office.inReadThread(
          reportArchive,
          {
            organizationId: asked.here(),
            reportTemplateId: template.id,
            reportType,
            userIds,
            from: firstOf(template, startDate),
            to: endDate ?? nowText(),
          },
          asked.user.id,
        )
        return file(`${name}.zip`, bytes)
      },
    },
  )
}
