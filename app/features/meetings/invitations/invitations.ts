import type { InvitationDetail, InvitationRecord } from '~/model/records/meetings'
import { readMoment } from '~/model/rules/dates'
import { invitationStates } from '~/model/rules/meetingStates'
import { officeTime } from '~/app/common/officeTime'

export const page = '/subpkgRoomClient/pages/invitmeet/invitmeet'

/** Whose list it is; the detail offers what fits. */
export const [joined, sent, all] = [1, 2, 3]
/** Whoever copied an address may have had another part in the meeting than who opens it. */
export const listFor = (
  asked: number,
  { invitationUserStatus, isInviter }: Pick<InvitationDetail, 'invitationUserStatus' | 'isInviter'>,
) => {
  const isInvited = invitationUserStatus !== undefined
  if (asked === joined && !isInvited) return isInviter ? sent : all
  return asked === sent && isInviter === false ? (isInvited ? joined : all) : asked
}
/** What a new invitation tells the list behind it. */
export const invited = 'invited'

export const isOver = ({ endTime }: Pick<InvitationRecord, 'endTime'>) =>
  officeTime.now() > readMoment(endTime).getTime()

const own = [
  { text: '待处理', look: 'wait' },
  { text: '已同意前往会议', look: 'good' },
  { text: '已拒绝前往会议', look: 'bad' },
  { text: '会议已撤销', look: '' },
]
export const stateOf = (list: number, record: InvitationRecord) => {
  if (list === joined) return own[record.invitationUserStatus ?? -1]
  if (record.status === invitationStates.revoked) return own[3]
  return record.status === invitationStates.valid
    ? { text: isOver(record) ? '会议已结束' : '会议正常', look: '' }
    : undefined
}

/** 1小时30分 */
export const durationOf = ({ startTime, endTime }: Pick<InvitationRecord, 'startTime' | 'endTime'>) => {
  const minutes = Math.trunc((readMoment(endTime).getTime() - readMoment(startTime).getTime()) / 60_000)
  return `${Math.trunc(minutes / 60)}小时${minutes % 60}分`
}
/** 2026年12月23日 */
export const dateOf = (moment: string) => `${moment.slice(0, 4)}年${moment.slice(5, 7)}月${moment.slice(8, 10)}日`
