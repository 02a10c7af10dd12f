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
import { inTurns, nextTurn } from '../../core/jobs/inTurns'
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
  const membersOf = (template: Stored<Template>) => {
    const asks = templates.asks(template)
    const places = staff.placesOfNamesakes(template.organizationId)
    return staff
      .people(template.organizationId)
      .filter(({ userId }) => asks(userId))
      .map(({ userId, account }) => ({
        objectId: userId,
        objectType: nodeTypes.person,
        memberType: 1,
        name: account.name,
        departmentName: places.get(userId),
        avatar: account.avatar,
      }))
  }
  const shownTemplate = (template: Stored<Template>, isWhole = true) => {
    const { code, name, fields } = reportKindOf(template.reportType)!
    return {
      id: template.id,
      organizationId: template.organizationId,
      code,
      name,
      reportType: template.reportType,
      templateParams: fields,
      templateRules: templates.rules(template),
      members: isWhole ? membersOf(template) : [],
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
  const spanOf = ({ from, to, deadline, midnight = to }: Period) => ({ from, to: Math.min(to, deadline, midnight) })
  /** Who had no time to write it. */
  const onLeave = ({ organizationId }: Template, period: Period, only?: UserId) =>
    staff.onLeave(organizationId, spanOf(period), only)
  /** Who wrote for each period, and who didn't though they are among its writers. */
  const writtenIn = (template: Stored<Template>, follows: (userId: UserId) => boolean = () => true) => {
    const missing = templates.missing(template)
    return (period: Period) => {
      const written = writtenFor(template, period)
      const authors = new Map(
        reports
          .sums(['userId'], [], written)
          .flatMap(({ userId, count }) => (follows(userId) ? [[userId, count]] : [])),
      )
      const silent = missing(period).filter(userId => follows(userId) && !authors.has(userId))
      return { period, written, authors, silent }
    }
  }
  /** Who wrote for a period, and who owed it: in parts, since thousands do. Nothing comes of it once one has failed. */
  function* cycleInParts(template: Stored<Template>, period: Period, follows?: (userId: UserId) => boolean) {
    const found: { written?: ReturnType<ReturnType<typeof writtenIn>>; away?: ReturnType<typeof onLeave> } = {}
    yield () => void (found.written = writtenIn(template, follows)(period))
    if (!found.written) return
    const { silent, ...written } = found.written
    const missing: UserId[] = []
    let looked = 0
    for (let at = 0; at < silent.length; at += 50)
      yield () => {
        const some = silent.slice(at, at + 50)
        const away = (found.away ??= onLeave(template, period))
        missing.push(...some.filter(userId => !away.has(userId)))
        looked += some.length
      }
    if (looked === silent.length) return { ...written, missing }
  }
  const cycleOf = (...asked: Parameters<typeof cycleInParts>) => {
    const parts = cycleInParts(...asked)
    let part = parts.next()
    for (; !part.done; part = parts.next()) part.value()
    return part.value!
  }
  /** The same for pages that show many: some people at a time, and the leave of a period once for all kinds. */
  const openCycles = (follows: (userId: UserId) => boolean) => {
    const leaves = new Map<string, ReturnType<typeof onLeave>>()
    return async (template: Stored<Template>, periods: Period[]) => {
      const read = writtenIn(template, follows)
      const cycles = []
      for (const period of periods) {
        await nextTurn('who has written reports')
        const { silent, ...found } = read(period)
        const { from, to } = spanOf(period)
        const key = `${from} ${to}`
        if (silent.length && !leaves.has(key)) leaves.set(key, onLeave(template, period))
        const owes = (userId: UserId) => !leaves.get(key)!.has(userId)
        const missing = await inTurns('who owes reports', silent, 50, some => some.filter(owes))
        cycles.push({ ...found, missing })
      }
      return cycles
    }
  }
  const isReader = ({ receivers, organizationId, createTime }: Report, userId: UserId) =>
    receivers.includes(userId) &&
    (staff.isOpenTo(userId, organizationId) ||
      (staff.worksHere(userId) &&
        staff.heardSince(userId).some(it => it.organizationId === organizationId && it.createTime.from <= createTime)))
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
    openCycles,
    onLeave,
    cycleInParts,
    cycleOf,
    mayRead,
    followed,
    mayCorrect,
    teamOf,
    ...openDeadlines(templates),
  }
}
export type Reports = ReturnType<typeof openReports>
