import { reportApi } from '~/model/api'
import { reportBodies } from '~/model/bodies/reports'
import type { ReportDayGroup, ReportListItem } from '~/model/records/reports'
import { dayAfter } from '~/model/rules/dayMinutes'
import { nowText } from '~/model/rules/dates'
import { reportKindOf } from '~/model/rules/reportForms'
import type { FeatureContext } from '../../core/featureContext'
import { partOf, type Stored, type Where } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { Report, Reports } from './storedReports'

/** Of one day, until it is unfolded. */
const few = 50

/** What was replaced waits for no reader. */
const standing = { period: { from: '0' } }

/** What somebody has written or received, by day, and each report whole. */
export const serveLists = (
  { office, serve }: FeatureContext,
  { reports, personOf, itemOf, mayRead, mayCorrect }: Reports,
) => {
  const { staff, notices } = office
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

  serve(reportApi, reportBodies, {
    myReceive({ query, user, here }) {
      const concerns =
        query.isRead === 0
          ? { unread: { has: user.id }, ...standing }
          : { receivers: { has: user.id }, unread: query.isRead ? { lacks: user.id } : undefined }
      return byDay(query, {
        ...filter(query),
        ...staff.heardIn(user.id, here()),
        ...concerns,
        ...(query.reportUserIds.length ? { userId: query.reportUserIds } : {}),
      })
    },
    mySumbit: ({ query, user, here }) => byDay(query, { ...filter(query), organizationId: here(), userId: user.id }),
    reportDetail({ params, user, organizationId }) {
      const report = reports.get(params.id) ?? refuse('汇报不存在', codes.notFound)
      if (!mayRead(report, user.id)) refuse('权限不足', codes.noRight)
      notices.readElsewhere(user.id, report.id)
      return {
        ...itemOf(report),
        organizationName: staff.companyFor(user.id, report.organizationId),
        reportAttachments: report.reportAttachments,
        // Its form belongs to the company that is open.
        ...(report.organizationId === organizationId && mayCorrect(report, user.id) ? { isCorrectable: true } : {}),
        ...(report.correctedBy ? { corrector: staff.nameOf(report.correctedBy) } : {}),
        reportRecipients: report.receivers.map(id => {
          const { name, avatar } = personOf(id)
          return {
            id,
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
          readTimes: { ...report.readTimes, [user.id]: nowText() },
        })
      return true
    },
  })
}
