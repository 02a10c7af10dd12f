import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { ReportListItem } from '~/model/records/reports'
import { timestampToDateTimeString } from '~/model/rules/dates'
import type { Period } from '~/model/rules/reportPeriods'
import { reportKindOf } from '~/model/rules/reportForms'
import type { Param } from '~/model/rules/templateFields'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { Asked } from '../../core/requests/http'
import { kind, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { openDeadlines } from './reportDeadlines'
import { openTemplates, type Template } from './reportTemplates'
import type { Office } from '../../core/office'
import { type Staff, superAdmin } from '../../core/people/staff'

export interface Report {
  organizationId: OrganizationId
  reportTemplateId: number
  reportType: number
  userId: UserId
  /** Who put it right in place of its author, who had left. */
  correctedBy?: UserId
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
const reportIndexes = [
  'userId organizationId reportType',
  'reportDate',
  'reportTemplateId period userId',
  'userId reportTemplateId period',
  'organizationId reportType',
  'receivers[]',
  'unread[]',
]

/** Who says who writes what, and reads all of it. */
export const editors = ['ROLE_REPORT_MANAGER', 'ROLE_ORGANIZATION_MANAGER']

const shownPerson = (staff: Staff) => (id: UserId) => ({
  id,
  name: staff.nameOf(id),
  avatar: staff.accounts.get(id)?.avatar ?? '',
})
/** As lists carry it. */
export const shownReport =
  (staff: Staff) =>
  (report: Stored<Report>): ReportListItem => {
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
    const { name, avatar } = shownPerson(staff)(userId)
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

/** Reports, who writes and reads them, and for which periods. */
export const openReports = (office: Office) => {
  const { staff, store, files } = office
  const templates = openTemplates(office)
  const reports = kind<Report>(store, 'report', reportIndexes)
  store.steps([
    {
      name: 'reports know their period',
      run: `UPDATE ${reports.table} SET data = json_set(data, '$.period', data ->> 'createTime')`,
    },
  ])

  const [personOf, itemOf] = [shownPerson(staff), shownReport(staff)]
  const shownTemplate = (template: Stored<Template>, isWhole = true) => {
    const { code, name, fields } = reportKindOf(template.reportType)!
    const asks = templates.asks(template)
    const members = isWhole
      ? staff
          .people(template.organizationId)
          .filter(({ userId }) => asks(userId))
          .map(({ userId, account }) => ({
            objectId: userId,
            objectType: nodeTypes.person,
            memberType: 1,
            name: account.name,
            departmentName: staff.placeOfNamesake(userId, template.organizationId),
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
  const openTemplate = ({ here }: Pick<Asked, 'here'>, id: GivenId) => {
    const template = templates.get(id)
    return template?.organizationId === here() ? template : refuse('汇报模板不存在', codes.notFound)
  }

  const writtenFor = ({ id }: Stored<Template>, { from, to, off = [] }: Period) => ({
    reportTemplateId: id,
    period: {
      from: timestampToDateTimeString(from),
      to: timestampToDateTimeString(to - 1),
      but: off.map(day => timestampToDateTimeString(day)),
    },
  })
  /** Who had no time to write it. */
  const onLeave = ({ organizationId }: Template, { from, to, deadline }: Period) =>
    staff.onLeave(organizationId, { from, to: Math.min(to, deadline) })
  /** Who wrote for each period, and who owed it. */
  const cyclesOf = (
    template: Stored<Template>,
    periods: Period[],
    follows: (userId: UserId) => boolean = () => true,
  ) => {
    const missing = templates.missing(template)
    return periods.map(period => {
      const written = writtenFor(template, period)
      const authors = new Map(
        reports
          .sums(['userId'], [], written)
          .flatMap(({ userId, count }) => (follows(userId) ? [[userId, count]] : [])),
      )
      const owing = missing(period).filter(userId => follows(userId) && !authors.has(userId))
      const away = owing.length ? onLeave(template, period) : undefined
      return { period, written, authors, missing: owing.filter(userId => !away?.has(userId)) }
    })
  }
  const cycleOf = (template: Stored<Template>, period: Period, follows?: (userId: UserId) => boolean) =>
    cyclesOf(template, [period], follows)[0]
  /** Whoever has left the company reads its papers no more. */
  const isReader = ({ receivers, organizationId }: Pick<Report, 'receivers' | 'organizationId'>, userId: UserId) =>
    receivers.includes(userId) && !staff.leftBy(userId).includes(organizationId)
  /** Whose reports somebody counts and reads, whoever they are written to. */
  const followed = (userId: UserId, organizationId: OrganizationId) =>
    staff.follows(userId, organizationId, 'ROLE_GENERAL_MANAGER', ...editors, superAdmin)
  const mayRead = (report: Report, userId: UserId) =>
    report.userId === userId || isReader(report, userId) || !!followed(userId, report.organizationId)?.(report.userId)
  files.readers.push((userId, id) => {
    const report = reports.get(id)
    return report && mayRead(report, userId)
  })
  /** What is summed up its author puts right, and once they have left whoever follows them. */
  const mayCorrect = ({ reportType, organizationId, ...report }: Report, userId: UserId) =>
    !!reportKindOf(reportType)!.isSummedUp &&
    !!report.period &&
    (report.userId === userId ||
      (!(staff.isActive(report.userId) && staff.membership(report.userId, organizationId)) &&
        !!followed(userId, organizationId)?.(report.userId)))
  const teamOf = ({ user, here }: Pick<Asked, 'user' | 'here'>) =>
    followed(user.id, here()) ?? refuse('权限不足', codes.noRight)

  return {
    templates,
    reports,
    personOf,
    shownTemplate,
    openTemplate,
    itemOf,
    writtenFor,
    cyclesOf,
    onLeave,
    cycleOf,
    mayRead,
    followed,
    mayCorrect,
    teamOf,
    ...openDeadlines(templates),
  }
}
export type Reports = ReturnType<typeof openReports>
