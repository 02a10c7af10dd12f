import type { Id } from '~/model/api/service'
import { inTurn, pending } from '~/model/rules/decisionStates'

/** One person's part in a decision, as the office sends it. */
export interface AuditNode {
  id?: Id
  /** 1 an approver, else somebody who reads along. */
  type?: number
  /** 0 pending, 1 agreed, 2 rejected, 3 may act now */
  result: number
  isMe?: number | boolean
  auditOpinion?: string
  /** The address of a picture. */
  signature?: string
  updateTime?: string
  exectorName?: string
  avatar?: string
  auditName?: string
  auditAvatar?: string
}
export interface AuditProcess {
  id: Id
  isSequence?: number
  auditProcessDetails: AuditNode[]
}

/** Where all act together nobody's turn is awaited. */
const isOpen = ({ isSequence }: AuditProcess, { result }: AuditNode) =>
  result === inTurn || (result === pending && !isSequence)

/** The step that this user acts by: the open one, such as that of somebody who has left, else the last of their own. */
export const ownStep = (process: AuditProcess | undefined) => {
  const own = process?.auditProcessDetails.filter(({ isMe, type }) => isMe && (type ?? 1) === 1) ?? []
  return own.find(step => isOpen(process!, step)) ?? own.at(-1)
}
export const mayAct = (process: AuditProcess | undefined) => {
  const step = ownStep(process)
  return !!step && isOpen(process!, step)
}

/** Without the year: 03-05 10:20:30 */
export const timeOf = ({ updateTime }: AuditNode) => updateTime?.slice(5) ?? ''
