import type { Id } from '~/model/api/service'
import type { UserId } from './ids'

export interface OrganizationRecord {
  id: Id
  name: string
  parentId?: Id | null
  projectId?: Id
  /** The user works for others, too: pages say which one they show. */
  isOneOfSeveral?: boolean
  /** How many unread notices there concern the user. */
  waits?: number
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
  position?: string
  /** 1 full-time, 2 intern, 3 other */
  employeeType?: number
  /** 0 on trial, 1 regular */
  employeeStatus?: number
  /** 1: the ID card was checked. */
  isRealName: number
  /** Only where people state it themselves. */
  idNo?: string
  /** Says when and where somebody begins who works nowhere yet. */
  joins?: string
}

export interface AddressBookNode {
  /** Of a person: the user id. */
  id: Id
  /** One of `nodeTypes`. */
  type: number
  name: string
  /** Top-level nodes share one: the organization's root. */
  parentId?: Id
  children?: AddressBookNode[]
  imId?: string
  mobile?: string
  avatar?: string
  /** The departments that it belongs to, from the top. */
  path?: string
  /** Others bear the name, too: wherever it stands alone it needs the place. */
  isNamesake?: boolean
  /** On a person: heads the department. On a department: the user who asks heads it. */
  ifDepartmentManager?: boolean
  organizationId?: Id
}

/** Somebody who can't be chosen any more. */
export interface Gone {
  id: UserId
  name: string
}

export interface EmployeeRecord {
  userId: Id
  name: string
  avatar: string
  mobile: string
  imId: string
  departmentName: string
  isNamesake?: boolean
  organizationName?: string
  /** 1 full-time, 2 intern, 3 other */
  type?: number
}

/** Somebody's ID card; status 0 under review, 1 passed, 2 refused. */
export interface RealNameRecord {
  id: Id
  name: string
  idNo: string
  status: number
  reason?: string
  /** Whose name it would change. */
  formerName?: string
  /** The company that somebody who works nowhere yet wants to join. */
  organizationId?: Id
  organizationName?: string
  /** Its managers haven't answered them yet. */
  hasAsked?: boolean
  attachments: { id: Id; url: string }[]
}

export interface JoinRequest {
  /** The id that a decision names. */
  organizationUserId: Id
  userName: string
  organizationName: string
  status: number
  /** They were let in by mistake: a manager may still put them out. */
  mayReject?: boolean
}
