import type { UserId } from '~/model/records/ids'

export interface Account {
  id?: UserId
  /** Also the account name; 11 characters, or none once it is free for somebody else. */
  mobile: string
  /** The one that they had until then. */
  formerMobile?: string
  password?: string
  name: string
  /** The one before. */
  formerName?: string
  avatar: string
  /** 1 once the ID card was checked, or somebody who lets people in named them. */
  isRealName: number
  /** Named by others alone: their ID card may still correct it. */
  isVouched?: boolean
  /** Only where people state it themselves; else it lies with the submission. */
  idNo?: string
  imId: string
  state: 'active' | 'disabled'
  /** Disabled by the operator's list, and only as long as it stands there. */
  isLocked?: boolean
}
