import { kindOf, noticeParamsOf } from '~/model/rules/applicationForms'
import {
  car,
  carAccess,
  departure,
  entry,
  meetingRoom,
  regular,
  requisition,
  signedDocument,
  supplies,
  transfer,
} from '~/model/rules/applicationTypes'
import { getFormattedDate } from '~/model/rules/dates'
import { ended, passed, rejected, withdrawn } from '~/model/rules/decisionStates'
import { type Application, type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { ChainEvent } from '../../core/decisions/approvalChains'
import type { Step } from '../../core/decisions/whoDecides'
import type { Stored } from '../../core/data/records'
import type { Office } from '../../core/office'
import type { UserId } from '~/model/records/ids'

/** What is asked of a post: whoever comes back has another one. */
const ofPost = [regular, transfer, departure]
/** Rooms, cars, goods and places of one's own; absences and money are owed to who has left, too. */
const forOneself = [meetingRoom, requisition, car, supplies, carAccess, ...ofPost]

const personnel = 4

/** The chains of all applications. */
export const openApplications = ({ staff, decisions, applicationEffects, notices, files }: Office) => {
  const { nameOf } = staff
  const results: Record<number, string> = {
    [passed]: '已通过',
    [rejected]: '被驳回',
    [ended]: '未能及时审批，已自动撤销',
  }
  const says = (record: Stored<Filed>, event: ChainEvent, together = 1) => {
    const kind = kindOf(record.applicationType)
    // HR files many of them.
    const newcomer = record.applicationType === entry && paramOf(record, 'employeeName')
    const what = newcomer ? `${record.name}（${newcomer}）` : record.name
    const whose = `${nameOf(record.userId)}的${what}`
    const titles = {
      asked: `${whose}等待您的审批`,
      urged: `${nameOf(record.userId)}催办：${what}`,
      decided: `您的${what}${results[record.status]}`,
      copied: `${whose}抄送给您`,
      ended: `${nameOf(record.userId)}已离职，其${what}${together > 1 ? `等${together}项申请` : ''}已自动撤销`,
    }
    return {
      typeCode: 'APPROVAL' as const,
      name: titles[event],
      approvalType: kind?.notice ?? 0,
      ifUrging: event === 'urged' ? 1 : 0,
      organizationId: record.organizationId,
      projectId: record.projectId,
      params: {
        ...noticeParamsOf(record),
        personType: event === 'asked' || event === 'urged' || event === 'ended' ? 1 : event === 'decided' ? 2 : 3,
        auditProcessId: record.auditProcessId,
        jobCategory: record.jobCategory,
        organizationId: record.organizationId,
      },
    }
  }
  /** Their own: whoever takes the step of somebody who has left signs anew. */
  const signatureOf = (step: Step | undefined, userId: UserId) => {
    const picture = step?.proof ? files.attachments.get(step.proof) : undefined
    return picture?.userId === userId ? picture : undefined
  }
  const chain = decisions.chain<Application>(
    'application',
    ['organizationId applicationType', 'applicationType status', 'createTime', 'userId organizationId'],
    {
      byOthers: true,
      endsWithPlace: ({ applicationType }, isBack) => (isBack ? ofPost : forOneself).includes(applicationType),
      says,
      check: applicationEffects.check,
      awaits: applicationEffects.awaits,
      passed: applicationEffects.apply,
      lacks: (record, step, by) =>
        record.applicationType === signedDocument && !signatureOf(step, by) ? '请先进行签名确认！' : undefined,
    },
  )
  /** Who has read that it holds hears what became of it, and who filed it if that was somebody else. */
  const change = (record: Stored<Filed>, by: UserId, { fields, title }: { fields: Partial<Filed>; title: string }) => {
    const { id, userId, organizationId, steps, copied, jobCategory, name } = record
    const agreed = steps.filter(step => !step.isCopy && step.result === passed).map(step => step.userId)
    const managers = jobCategory === personnel && organizationId ? staff.deciders(organizationId).userIds : []
    const isThere = !!organizationId && !!staff.membership(userId, organizationId)
    const readers = new Set([...agreed, ...copied, ...managers].filter(it => it !== by && it !== userId))
    chain.records.change(id, fields)
    notices.touch(id, userId)
    const said = { linkId: id, ...says(record, 'copied'), name: `${nameOf(userId)}的${name}${title}`, asks: false }
    notices.send(readers, said)
    if (isThere && userId !== by) notices.send([userId], { ...said, isAnswer: true })
  }
  return {
    ...chain,
    signatureOf,
    /** Numbers count anew each day. */
    nextCode() {
      const today = getFormattedDate()
      const filed = chain.records.count({ createTime: { from: `${today} 00:00:00` } })
      return `${today.replaceAll('-', '')}${String(filed + 1).padStart(4, '0')}`
    },
    /** What was agreed to is taken back. */
    recalled: (record: Stored<Filed>, by: UserId) =>
      change(record, by, { fields: { status: withdrawn }, title: '已撤回' }),
    /** The rest of what was under way is taken back: what lies before stays. */
    ended: (record: Stored<Filed>, by: UserId, fields: Partial<Filed>) =>
      change(record, by, { fields, title: '已提前结束' }),
    /** Nobody decided while it could still be granted. */
    expire: (record: Stored<Filed>) =>
      notices.send([record.userId], {
        linkId: record.id,
        ...says(chain.end(record), 'decided'),
        asks: false,
        isAnswer: true,
      }),
  }
}

export type Applications = ReturnType<typeof openApplications>
