import type { Id } from '~/model/api/service'

/** Amounts are texts with two places, by the keys of `wageFields`. */
export type Amounts = Record<string, string | undefined>

/** One employee as HR pays them. */
export interface WageUser {
  userId: Id
  name: string
  avatar: string
  organizationName: string
  departmentName: string
  organizationId: Id
  projectId: Id
  /** Has left lately, and still gets their last pay. */
  hasLeft?: boolean
  /** The figures are those of the last payslip. */
  isSame?: boolean
  /** Their last payslip. */
  last?: { id: Id; title: string; /** 0: not confirmed. */ ifSigned: number }
  /** The titles of all that they still have to sign, the oldest first. */
  unsigned?: string[]
  /** Those of them whose place the next ones of the same title take. */
  replaceable?: { title: string; releaseTime: string }[]
  /** What the next payslip will say; null: not filled in. */
  personWages:
    (Amounts & { id: Id; /** Goes back with changes: two who fill it in hear of each other. */ turn?: unknown }) | null
}

interface PayslipHead {
  id: Id
  title: string
  releaseTime: string
  /** 0: not confirmed. */ ifSigned: number
}
export type PayslipEntry = PayslipHead & { organizationName: string }
export type Payslip = PayslipEntry & { userName: string; departmentName: string } & Record<string, unknown>

export interface RosterCounts {
  totalNumber: number
  officeNumber: number
  practiceNumber: number
  otherNumber: number
}

/** An entry, regularisation or departure that waits for its approval. */
export interface StaffApplication {
  id: Id
  creatorName: string
  creatorAvatar: string
  createTime: string
  /** On which it happens. */
  day?: string
  organizationName: string
}

/** How much leave of one kind somebody has in a year. */
export interface LeaveQuota {
  name: string
  /** 0 without limit */
  isLimit: number
  /** 0 hours, 1 days */
  leaveUnit: number
  /** Text once it was typed. */
  duration: number | string
  /** Of a limit, what was filed for this year and not refused; in the same unit. */
  taken?: number
}
export interface EmployeeLeaveQuotas {
  employeeVo: { id: Id; name: string; avatar: string; departmentName?: string }
  year: number
  leaveMembers: LeaveQuota[]
}

export interface BulletinRecord {
  id: Id
  title: string
  content: string
  authorName: string
  createTime: string
  readNumber: number
  likeNumber: number
  /** 1: the reader likes it. */
  ifLike: number
  attachments: { id: Id; url: string; fileName: string; contentType: string; size: number }[]
}
