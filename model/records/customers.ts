import type { UserId } from './ids'

/** Somebody outside the company whom one of its people looks after. */
export interface OwnCustom {
  id: number
  name: string
  phone: string
  /** 0 female, 1 male */
  gender?: number
  belongCompany: string
  position: string
  comment: string
  /** Who looks after them, or did before leaving. */
  ownerName: string
  /** Of whom they were taken over. */
  originalUserName?: string
  /** Who took them over, has changed nothing since, and may have been the wrong one. */
  heir?: { id: UserId; name: string; departmentName: string; givenOn?: string }
}

/** A hand-over as it was: later changes of the customer don't show here. */
export interface CustomInheritance {
  id: number
  inheritUserId: number
  inheritName: string
  originalUserName: string
  name: string
  phone: string
  gender?: number
}

export interface DataCenterReport {
  orderTotal: number
  /** Yuan. */
  incomeTotal: number
  /** Of which reports; other offices don't say. */
  reportTotal?: number
}

export interface DataCenterPerformance {
  performName: string
  rondaName: string
  performTime: string
}
