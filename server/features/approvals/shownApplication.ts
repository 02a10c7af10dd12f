import type { ApplicationRecord } from '~/model/records/applications'
import { signedDocument } from '~/model/rules/applicationTypes'
import { passed, rejected } from '~/model/rules/decisionStates'
import type { Filed } from '../../core/decisions/applicationEffects'
import type { Asked } from '../../core/requests/http'
import type { Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { GivenId, UserId } from '~/model/records/ids'
import type { Office } from '../../core/office'
import type { Applications } from './applicationChains'

/** An application as its readers have it. */
export const openShownApplications = ({ staff, applicationEffects, files }: Office, chain: Applications) => {
  /** Under a circulated paper stands what each has signed with. */
  const signed = ({ steps }: Stored<Filed>, trail: ApplicationRecord['auditProcess']) => ({
    ...trail,
    auditProcessDetails: trail.auditProcessDetails.map((node, at) => {
      const { userId, result } = steps[at]
      const picture = result === passed || result === rejected ? chain.signatureOf(steps[at], userId) : undefined
      return picture ? { ...node, signature: files.address(picture) } : node
    }),
  })
  const shown = (record: Stored<Filed>, userId: UserId): ApplicationRecord => {
    const {
      turn: _,
      acted: __,
      copied: ___,
      steps: ____,
      auditProcessId: _____,
      isSequence: ______,
      ...fields
    } = record
    const applicant = staff.accounts.get(record.userId)
    const isSigned = record.applicationType === signedDocument
    const trail = chain.trail(record, userId)
    return {
      ...fields,
      organizationId: record.organizationId ?? 0,
      organizationName: staff.companyFor(userId, record.organizationId),
      creatorName: applicant?.name ?? '',
      creatorPlace: staff.placeOfNamesake(record.userId, record.organizationId),
      creatorAvatar: applicant?.avatar ?? '',
      creatorImId: applicant?.imId ?? '',
      auditProcess: isSigned ? signed(record, trail) : trail,
      ...(isSigned ? { ifSign: !!chain.signatureOf(chain.stepOf(record, userId), userId) } : {}),
    }
  }

  /** Who may take it back has to read it first. */
  const mayRead = (record: Stored<Filed>, userId: UserId) =>
    chain.maySee(record, userId) || applicationEffects.mayRecall(record, userId)
  const open = ({ user }: Pick<Asked, 'user'>, id: GivenId) => {
    const record = chain.records.get(id) ?? refuse('申请不存在', codes.notFound)
    return mayRead(record, user.id) ? record : refuse('权限不足', codes.noRight)
  }

  return { shown, mayRead, open }
}
export type ShownApplications = ReturnType<typeof openShownApplications>
