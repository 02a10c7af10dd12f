import type { Id } from '~/model/api/service'

export interface OrganizationRecord {
  id: Id
  name: string
  parentId?: Id | null
}

export interface LoginReply {
  token: string
  roles: string[]
  userId: Id
  isRealName: number
  ifBelongToEnterprise: boolean
  imLoginResponse: { userId: string; token: string }
}

/** The user as the personal centre shows them; stored whole under `userdata`. */
export interface PersonRecord {
  id: Id
  name: string
  avatar: string
  mobile: string
  departmentName: string
  /** 1: the ID card was checked. */
  isRealName: number
}

export interface AddressBookNode {
  id: Id
  /** 3 a department, 4 a person */
  type: number
  name: string
  parentId?: Id
  children?: AddressBookNode[]
  imId?: string
  mobile?: string
  avatar?: string
}
