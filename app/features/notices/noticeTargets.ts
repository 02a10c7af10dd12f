/*
 * Decides which page a notice opens and goes there. targetOf joins the notice's own codes with its
 * params and takes the first fitting entry for its typeCode from `ways`; follow runs that entry's
 * lead and opens the result. Most leads build their target at once, while three first fetch a
 * record and may end without one. Since the first match wins, the order within a list is part of
 * its meaning.
 */
import { pmProgressApi, pmProjectApi, pmRiskApi } from '~/model/api'
import type { NoticeRecord } from '~/model/records/notices'
import { kindOfNotice } from '~/model/rules/applicationForms'
import { pending } from '~/model/rules/decisionStates'
import { noticeTypes, operateTypes, requestTypes, targetTypes } from '~/model/rules/noticeTypes'
import { codes } from '~/app/features/projects'
import { here } from '~/app/frame/whilePageShows'
import { toast } from '~/app/frame/dialogs'
import { openFromOutside } from '~/app/frame/pages'
import { type Params, readParams, type Target, to } from './noticeCards'

/** The first way whose facts fit is taken; one without a page leads nowhere. */
type Way = [facts: Params, lead?: (notice: NoticeRecord, params: Params) => Target | void | Promise<Target | void>]

/**
 * The page gets the change itself rather than just its id, so it is fetched first. A code other
 * than 0 means failure: the message is shown and undefined is returned, so follow opens nothing.
 */
const projectChange = async ({ linkId }: NoticeRecord) => {
  const { code, data, msg } = await pmProjectApi.projectchangedetail(linkId!)
  if (code) return void toast(msg)
  const { content, pmAuditProcessVo, id, pmProjectId } = { ...data } as Params
  return to('/subpkgProject/pages/projectManagement/projectChangeDetail', {
    isApprove: codes.projectChange.audit,
    detailInfo: content,
    pmAuditProcessVo,
    id,
    pmProjectId,
  })
}
/**
 * Fetches the change as projectChange does, but a failure ends here without a message.
 */
const scheduleChange = async ({ linkId }: NoticeRecord) => {
  const { code, data } = await pmProgressApi.getScheduleChangeDetail(linkId!)
  if (code) return
  const record = { ...data } as Params
  // `content` is JSON text within the record. Its progressDetails are lifted out and set beside
  // the other fields, over any field of that name.
  const { progressDetails } = JSON.parse(record.content as string) as Params
  return to('/subpkgProject/pages/schedule/scheduleChangeDetail', {
    isAuditUser: codes.baselineChange.audit,
    detailInfo: { ...record, progressDetails },
  })
}
/**
 * Whether the risk has been handled is not in the notice, so it is asked for before the page is
 * chosen to be viewed or changed.
 */
const riskHandling = async ({ linkId: id }: NoticeRecord) => {
  const { code, data } = await pmRiskApi.riskassigndetail(id!)
  if (code) return
  // The spread turns missing data into an empty object, which counts as not handled.
  const type = ({ ...(data as object) } as Params).isHandle ? codes.assignment.view : codes.assignment.change
  return to('/subpkgProject2/pages/RiskManagement/RiskChange', { type, id })
}

/**
 * Empty facts fit any notice, so this has to stand last in a list. The typeCode goes along because
 * the page tells a booking from an itinerary by it.
 */
const room: Way = [
  {},
  ({ linkId: id, typeCode }) => to('/subpkgRoomClient/pages/boardroom/scheduledetail', { id, typeCode }),
]
const realNames = () => to('/subpkgRoomClient/pages/managerIdcard/IdcardList')
const joinRequests = () => to('/subpkgRoomClient/pages/managerOrganize/OrganizeList')

/**
 * Someone without `audits` passes the first two. Their real-name request leads to the list while
 * it is pending and to the upload of the card once decided; a decided company request fits nothing
 * and leads nowhere.
 */
const applications: Way[] = [
  // Whoever decides finds the list of all, also when this one is decided.
  [{ audits: true, applicationNoticeType: requestTypes.realName }, realNames],
  [{ audits: true, applicationNoticeType: requestTypes.company }, joinRequests],
  [{ applicationNoticeType: requestTypes.realName, status: pending }, realNames],
  [{ applicationNoticeType: requestTypes.realName }, () => to('/subpkg/pages/uploadCard/uploadCard')],
  [{ applicationNoticeType: requestTypes.company, status: pending }, joinRequests],
]

/**
 * Facts are compared with the params and with the notice's approvalType, targetType and
 * operateType. An entry without a lead ends the search on purpose: a cancelled booking stops
 * before `room`, which would fit it too, and the clock and report reminders stop before the
 * requests. Where the targetType alone is not enough, as with archives, the operateType tells
 * whether the receiver is asked to decide or just gets a copy. The audit and view codes tell the
 * page which of these it is opened for.
 */
const ways: Record<string, Way[]> = {
  APPROVAL: [
    [
      {},
      ({ linkId, approvalType, projectId }, { auditProcessId, jobCategory, organizationId }) =>
        to('/subpkgApprove/pages/exaMine/exaMineDetail', {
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
  BULLETIN: [[{}, ({ linkId: id }) => to('/subpkg/pages/notice/noticedetail', { id })]],
  MEETINGROOM: [[{ isCancelled: true }], room],
  ITINERARY: [[{ isCancelled: true }], room],
  NOTICE: [
    [{ approvalType: noticeTypes.clock }],
    [{ approvalType: noticeTypes.reportDue }],
    [
      { approvalType: noticeTypes.report },
      (_, { reportId, organizationId, projectId, reportTemplateId }) =>
        to('/subpkgApprove/pages/report/reportDetail', {
          reportId,
          isReport: 1,
          organizationId,
          projectId,
          reportTemplateId,
        }),
    ],
    [{ isOffer: true }, (_, { companyName: name }) => to('/subpkg/pages/institutional/institutional', { name })],
    ...applications,
  ],
  APPLICATION: applications,
  STAFFASSISTANT: [
    [{}, ({ id: noticeid, linkId: id }) => to('/subpkg/pages/personnel/payrolldetail', { id, noticeid })],
  ],
  MEETINGINVITATION: [
    [
      {},
      (_, { meetingInvitationId: id }) =>
        to('/subpkgRoomClient/pages/invitmeet/invitmeet', { isDetail: 1, type: 1, id }),
    ],
  ],
  CONTRACTAPPROVAL: [
    [
      { targetType: targetTypes.record },
      ({ linkId: id }) =>
        to('/subpkgProject2/pages/ContractManagement/ContractApprove', {
          id,
          type: 3,
          isApprove: codes.contract.audit,
        }),
    ],
    [
      { targetType: targetTypes.change },
      ({ linkId: id }) =>
        to('/subpkgProject2/pages/ContractManagement/ContractHistory', { id, type: codes.contractChange.audit }),
    ],
  ],
  PROJECTAPPROVAL: [
    [
      { targetType: targetTypes.record },
      ({ linkId: id }) =>
        to('/subpkgProject/pages/projectManagement/projectAllDetail', { id, type: 2, isApprove: codes.project.audit }),
    ],
    [{ targetType: targetTypes.change }, projectChange],
  ],
  PROGRESSAPPROVAL: [
    [
      { targetType: targetTypes.record },
      ({ linkId: id }) => to('/subpkgProject/pages/schedule/scheduleFillIn', { id, type: codes.baseline.audit }),
    ],
    [{ targetType: targetTypes.change }, scheduleChange],
    [
      { targetType: targetTypes.report },
      ({ linkId: id }) =>
        to('/subpkgProject/pages/schedule/scheduleReport', { id, isAuditUser: codes.progressReport.audit, type: 2 }),
    ],
  ],
  DAILYAPPROVAL: [
    [{}, ({ linkId: id }) => to('/subpkgProject2/pages/LogManagement/LogApprove', { id, type: codes.log.audit })],
  ],
  PERSONNELAPPROVAL: [
    [
      { targetType: targetTypes.record },
      ({ linkId: id }) =>
        to('/subpkgProject/pages/personnelManagement/personnelDeclare', { id, type: codes.members.audit }),
    ],
    [
      { targetType: targetTypes.change },
      ({ linkId: id }) =>
        to('/subpkgProject/pages/personnelManagement/personnelDeclareDetail', { id, type: codes.membersChange.audit }),
    ],
  ],
  FINANCIALAPPROVAL: [
    [
      { targetType: targetTypes.record },
      ({ linkId: id }) => to('/subpkgProject2/pages/FinanceManagement/FinanceApprove', { id, type: codes.plan.audit }),
    ],
    [
      { targetType: targetTypes.change },
      ({ linkId: id }) =>
        to('/subpkgProject2/pages/FinanceManagement/FinanceChange', { id, type: codes.planChange.audit }),
    ],
    [
      { targetType: targetTypes.report },
      ({ linkId: id }) =>
        to('/subpkgProject2/pages/FinanceManagement/FinanceReport', { id, type: codes.moneyReport.audit }),
    ],
  ],
  RISKAPPROVAL: [
    [
      { ifAssign: 0 },
      ({ linkId: id }) => to('/subpkgProject2/pages/RiskManagement/RiskApprove', { id, type: codes.risk.audit }),
    ],
    [
      { ifAssign: 1, ifApproval: 1 },
      ({ linkId: id }) => to('/subpkgProject2/pages/RiskManagement/RiskChange', { id, type: codes.assignment.audit }),
    ],
    [{ ifAssign: 1, ifApproval: 0 }, riskHandling],
  ],
  ARCHIVESAPPROVAL: [
    [
      { targetType: targetTypes.record, operateType: operateTypes.asks },
      ({ linkId: id }) => to('/subpkgProject/pages/archivesManagement/detail', { id, type: codes.archive.audit }),
    ],
    [
      { targetType: targetTypes.record, operateType: operateTypes.copies },
      ({ linkId: id }) => to('/subpkgProject/pages/archivesManagement/detail', { id, type: codes.archive.view }),
    ],
    [
      { targetType: targetTypes.change, operateType: operateTypes.copies },
      ({ linkId: id }) => to('/subpkgProject/pages/archivesManagement/detail', { id, type: codes.archive.view }),
    ],
    [
      { targetType: targetTypes.change, operateType: operateTypes.asks },
      ({ linkId: id }) =>
        to('/subpkgProject/pages/archivesManagement/detailChange', { id, type: codes.archiveChange.audit }),
    ],
  ],
  SYSTEMNOTICE: [
    [{ applicationNoticeType: requestTypes.company, ifJoinApply: 1 }, joinRequests],
    [{ applicationNoticeType: requestTypes.company, ifJoinApply: 0 }, () => to('/pages/my/my')],
  ],
}

/** Where a notice leads, if anywhere. */
export const targetOf = (notice: NoticeRecord): Way | undefined => {
  // Notices with ifInvite 1 lead nowhere, whatever their type.
  if (notice.ifInvite === 1) return
  // The notice's own three codes are written after the params and so win over params of the same
  // name.
  const known: Params = {
    ...readParams(notice),
    approvalType: notice.approvalType,
    targetType: notice.targetType,
    operateType: notice.operateType,
  }
  // Every fact must be strictly equal, so `audits: true` does not fit a 1. For a MEETINGROOM
  // notice without isCancelled, undefined is not true, the first entry fails and `room` is taken.
  // An unknown typeCode gives undefined.
  return ways[notice.typeCode]?.find(([facts]) => Object.entries(facts).every(([name, value]) => known[name] === value))
}

/**
 * Safe to call for a notice that leads nowhere: a missing way, a way without a lead and a failed
 * fetch all end with no page opened.
 */
export const follow = async (notice: NoticeRecord) => {
  // A lead may return its target directly or as a promise; awaiting covers both.
  const target = await here(targetOf(notice)?.[1]?.(notice, readParams(notice)))
  if (target) await openFromOutside(...target)
}
