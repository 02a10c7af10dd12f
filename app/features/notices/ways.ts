/*
 * Decides which page a notice opens and with what query, then goes there. The ways table lists,
 * for each typeCode, facts with a path and a query builder, and wayOf picks the first entry that
 * fits. follow then runs the builder, which for some kinds asks the server first, and tries the
 * path as a tab before opening it as a page. A builder that yields undefined stops all this, so
 * nothing opens after a refused lookup.
 */
import { pmProgressApi, pmProjectApi, pmRiskApi } from '~/model/api'
import type { NoticeRecord } from '~/model/records/notices'
import { kindOfNotice } from '~/model/rules/applications'
import { toast } from '~/app/frame/dialogs'
import { openPage, switchTab } from '~/app/frame/pages'
import { type Params, readParams } from './cards'

/**
 * Undefined is a meaningful answer here: it tells follow to stay where it is, while an empty
 * object still opens the page.
 */
type Query = object | undefined
/** The first way whose facts fit is taken; one without a page leads nowhere. */
type Way = [facts: Params, path?: string, query?: (notice: NoticeRecord, params: Params) => Query | Promise<Query>]

/**
 * Makes a builder that sends the notice's linkId as id, with fixed extras beside it: linked({
 * type: 3 }) on linkId 7 gives { id: 7, type: 3 }.
 */
const linked =
  (more: object = {}) =>
  ({ linkId }: NoticeRecord) => ({ id: linkId, ...more })

/**
 * The change is fetched before the page opens, because the page is handed the change's content and
 * audit process and not just a linkId.
 */
const projectChange = async ({ linkId }: NoticeRecord) => {
  const { code, data, msg } = await pmProjectApi.projectchangedetail(linkId!)
  // Any code other than zero counts as a refusal. The message is shown, and void makes the result
  // undefined, which keeps follow from opening the page.
  if (code) return void toast(msg)
  // Spreading into a new object tolerates data that is null: the fields are then undefined and the
  // page still opens.
  const { content, pmAuditProcessVo, id, pmProjectId } = { ...data } as Params
  return { isApprove: 2, detailInfo: content, pmAuditProcessVo, id, pmProjectId }
}
/**
 * The content of a schedule change is JSON text. Only progressDetails is lifted out of it and laid
 * over the record, so the page finds it beside the other fields.
 */
const scheduleChange = async ({ linkId }: NoticeRecord) => {
  const { code, data } = await pmProgressApi.getScheduleChangeDetail(linkId!)
  // A refusal shows no message here, unlike in projectChange; the undefined result merely keeps
  // the page closed.
  if (code) return
  const record = { ...data } as Params
  // The content must be valid JSON that holds an object, otherwise this throws and the promise of
  // follow rejects.
  const { progressDetails } = JSON.parse(record.content as string) as Params
  return { isAuditUser: 2, detailInfo: { ...record, progressDetails } }
}
const riskHandling = async ({ linkId }: NoticeRecord) => {
  const { code, data } = await pmRiskApi.riskassigndetail(linkId!)
  // The type depends on the current state on the server, not on the notice: 2 when isHandle is
  // set, otherwise 4. Missing data counts as not handled.
  return code ? undefined : { type: ({ ...(data as object) } as Params).isHandle ? 2 : 4, id: linkId }
}

/**
 * Empty facts fit every notice, so this entry has to stand after the one for cancelled meetings,
 * or those would open the page as well.
 */
const room: Way = [
  {},
  '/subpkgRoomClient/pages/boardroom/scheduledetail',
  ({ linkId, typeCode }) => ({ id: linkId, typeCode }),
]

/**
 * The order matters, as the later entries are wider. With applicationNoticeType 0 and no audits,
 * status 0 leads to the list and any other status to uploadCard. With applicationNoticeType 1 and
 * no audits, a status other than 0 fits nothing and leads nowhere.
 */
const applications: Way[] = [
  // Whoever decides finds the list of all, also when this one is decided.
  [{ audits: true, applicationNoticeType: 0 }, '/subpkgRoomClient/pages/managerIdcard/IdcardList'],
  [{ audits: true, applicationNoticeType: 1 }, '/subpkgRoomClient/pages/managerOrganize/OrganizeList'],
  [{ applicationNoticeType: 0, status: 0 }, '/subpkgRoomClient/pages/managerIdcard/IdcardList'],
  [{ applicationNoticeType: 0 }, '/subpkg/pages/uploadCard/uploadCard'],
  [{ applicationNoticeType: 1, status: 0 }, '/subpkgRoomClient/pages/managerOrganize/OrganizeList'],
]

/**
 * The search stops at the first fit, also when that entry has no path: under NOTICE the
 * approvalTypes 31 and 38 end there and don't reach the applications. FINANCIALAPPROVAL derives
 * targetType from the position in its list, so FinanceApprove at 0 answers to 1 and FinanceReport
 * at 2 answers to 3.
 */
const ways: Record<string, Way[]> = {
  APPROVAL: [
    [
      {},
      '/subpkgApprove/pages/exaMine/exaMineDetail',
      ({ linkId, approvalType, projectId }, { auditProcessId, jobCategory, organizationId }) => ({
        applicationId: linkId,
        auditId: auditProcessId,
        jobCategory,
        applicationType: kindOfNotice(approvalType)?.type,
        isApprover: 1,
        OrganizingId: organizationId,
        projectId,
      }),
    ],
  ],
  BULLETIN: [[{}, '/subpkg/pages/notice/noticedetail', linked()]],
  MEETINGROOM: [[{ isCancelled: true }], room],
  ITINERARY: [[{ isCancelled: true }], room],
  NOTICE: [
    [{ approvalType: 31 }],
    [{ approvalType: 38 }],
    [
      { approvalType: 40 },
      '/subpkgApprove/pages/report/reportDetail',
      (_, { reportId, organizationId, projectId, reportTemplateId }) => ({
        reportId,
        isReport: 1,
        organizationId,
        projectId,
        reportTemplateId,
      }),
    ],
    ...applications,
  ],
  APPLICATION: applications,
  STAFFASSISTANT: [[{}, '/subpkg/pages/personnel/payrolldetail', ({ id, linkId }) => ({ id: linkId, noticeid: id })]],
  MEETINGINVITATION: [
    [
      {},
      '/subpkgRoomClient/pages/invitmeet/invitmeet',
      (_, { meetingInvitationId }) => ({ isDetail: 1, type: 1, id: meetingInvitationId }),
    ],
  ],
  CONTRACTAPPROVAL: [
    [{ targetType: 1 }, '/subpkgProject2/pages/ContractManagement/ContractApprove', linked({ type: 3, isApprove: 3 })],
    [{ targetType: 2 }, '/subpkgProject2/pages/ContractManagement/ContractHistory', linked({ type: 3 })],
  ],
  PROJECTAPPROVAL: [
    [{ targetType: 1 }, '/subpkgProject/pages/projectManagement/projectAllDetail', linked({ type: 2, isApprove: 3 })],
    [{ targetType: 2 }, '/subpkgProject/pages/projectManagement/projectChangeDetail', projectChange],
  ],
  PROGRESSAPPROVAL: [
    [{ targetType: 1 }, '/subpkgProject/pages/schedule/scheduleFillIn', linked({ type: 3 })],
    [{ targetType: 2 }, '/subpkgProject/pages/schedule/scheduleChangeDetail', scheduleChange],
    [{ targetType: 3 }, '/subpkgProject/pages/schedule/scheduleReport', linked({ isAuditUser: 2, type: 2 })],
  ],
  DAILYAPPROVAL: [[{}, '/subpkgProject2/pages/LogManagement/LogApprove', linked({ type: 3 })]],
  PERSONNELAPPROVAL: [
    [{ targetType: 1 }, '/subpkgProject/pages/personnelManagement/personnelDeclare', linked({ type: 3 })],
    [{ targetType: 2 }, '/subpkgProject/pages/personnelManagement/personnelDeclareDetail', linked({ type: 2 })],
  ],
  FINANCIALAPPROVAL: ['FinanceApprove', 'FinanceChange', 'FinanceReport'].map((page, at) => [
    { targetType: at + 1 },
    `/subpkgProject2/pages/FinanceManagement/${page}`,
    linked({ type: 4 }),
  ]),
  RISKAPPROVAL: [
    [{ ifAssign: 0 }, '/subpkgProject2/pages/RiskManagement/RiskApprove', linked({ type: 3 })],
    [{ ifAssign: 1, ifApproval: 1 }, '/subpkgProject2/pages/RiskManagement/RiskChange', linked({ type: 3 })],
    [{ ifAssign: 1, ifApproval: 0 }, '/subpkgProject2/pages/RiskManagement/RiskChange', riskHandling],
  ],
  ARCHIVESAPPROVAL: [
    [{ targetType: 1, operateType: 1 }, '/subpkgProject/pages/archivesManagement/detail', linked({ type: 4 })],
    [{ targetType: 1, operateType: 2 }, '/subpkgProject/pages/archivesManagement/detail', linked({ type: 3 })],
    [{ targetType: 2, operateType: 2 }, '/subpkgProject/pages/archivesManagement/detail', linked({ type: 3 })],
    [{ targetType: 2, operateType: 1 }, '/subpkgProject/pages/archivesManagement/detailChange', linked({ type: 1 })],
  ],
  SYSTEMNOTICE: [
    [{ applicationNoticeType: 1, ifJoinApply: 1 }, '/subpkgRoomClient/pages/managerOrganize/OrganizeList'],
    [{ applicationNoticeType: 1, ifJoinApply: 0 }, '/pages/my/my'],
  ],
}

/** Where a notice leads, if anywhere. */
export const wayOf = (notice: NoticeRecord): Way | undefined => {
  // This comes before the table, so a notice with ifInvite 1 leads nowhere whatever its typeCode
  // is.
  if (notice.ifInvite === 1) return
  // The three fields of the notice itself are set after the spread and replace params of the same
  // name, even when they are undefined.
  const known: Params = {
    ...readParams(notice),
    approvalType: notice.approvalType,
    targetType: notice.targetType,
    operateType: notice.operateType,
  }
  // An unknown typeCode gives undefined instead of an error. The comparison is strict, so a param
  // '1' doesn't fit a fact of 1.
  return ways[notice.typeCode]?.find(([facts]) => Object.entries(facts).every(([name, value]) => known[name] === value))
}

export const follow = async (notice: NoticeRecord) => {
  // Without a way the empty list leaves both path and query undefined.
  const [, path, query] = wayOf(notice) ?? []
  // Covers a notice without a way as well as a way without a page, and does so before the builder
  // could send a request.
  if (!path) return
  // A way without a builder gets an empty query, which is truthy and so still opens. switchTab is
  // given the path alone, so the query is used only when openPage takes over.
  const asked = query ? await query(notice, readParams(notice)) : {}
  // Only a tab answers to the first.
  if (asked && !(await switchTab(path))) await openPage(path, asked)
}
