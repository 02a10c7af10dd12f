import type { ApplicationRecord } from '~/model/records/applications'
import { signedDocument } from '~/model/rules/applicationTypes'
import type { Filed } from '../../core/decisions/applicationEffects'
import type { Asked } from '../../core/requests/http'
import type { Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import type { GivenId, UserId } from '~/model/records/ids'
import type { Office } from '../../core/office'
import type { Applications } from './applicationChains'

/** An application as its readers have it. */
export const openShownApplications = ({ staff, applicationEffects }: Office, chain: Applications) => {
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
    return {
      ...fields,
      organizationId: record.organizationId ?? 0,
      organizationName: staff.companyFor(userId, record.organizationId),
      creatorName: applicant?.name ?? '',
      creatorPlace: staff.placeOfNamesake(record.userId, record.organizationId),
      creatorAvatar: applicant?.avatar ?? '',
      creatorImId: applicant?.imId ?? '',
      auditProcess: chain.trail(record, userId),
      ...(record.applicationType === signedDocument ? { ifSign: !!chain.stepOf(record, userId)?.proof } : {}),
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
