import type { Id } from '~/model/api/service'

export interface Material {
  id: Id
  code: string
  name: string
  unit: string
  specification: string
  brand: string
  price: string
  startDate: string
  endDate: string
  shelves: string
  url: string
  attachments: { id: Id; url: string; name: string; size?: number }[]
  stockQuantity: number
  /** Handed out, not yet collected. */
  waitOutQuantity: number
}

export interface MaterialDistribution {
  id: Id
  /** For whoever works for several companies. */
  organizationName?: string
  /** Stands in its QR code. */
  code: string
  name: string
  content: string
  /** 0 to collect, 1 collected */
  status: number
  /** 1 by an administrator, 2 applied for */
  distributeType: number
  ownerName: string
  ownerAvatar: string
  creatorName: string
  createTime: string
  updateTime?: string
  materialDistributeDetails: { materialId: Id; name: string; url: string; quantity: number }[]
}

export interface StockMovement {
  id: Id
  name: string
  code: string
  quantity: number
  creatorName: string
  createTime: string
  /** It came in, and may never have: then it is taken out again. */
  mayCancel?: boolean
}
