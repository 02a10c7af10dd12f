import type { OrganizationId, UserId } from '~/model/records/ids'

/** The record of an uploaded file. */
export interface Attachment {
  /** Part of the address: long enough that nobody guesses it. */
  key: string
  fileName: string
  contentType: string
  size: number
  bizCode: string
  bizId: string
  organizationId: OrganizationId | null
  userId: UserId
  /** Opens only by a signed address that expires. */
  secret?: boolean
  /** By which a phone asks for it again when the answer to its upload was lost. */
  upload?: string
}
