import type { Material, MaterialDistribution } from '~/model/records/materials'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/subpkgApprove/pages/writeOff/index': NoQuery
  '/subpkgApprove/pages/writeOff/detail': { data: MaterialDistribution }
  '/subpkgApprove/pages/writeOff/administratorIndex': NoQuery
  '/subpkgApprove/pages/writeOff/administratorDetail': { code: string }
  '/subpkgApprove/pages/writeOff/addMaterials': NoQuery
  '/subpkgApprove/pages/writeOff/putMaterials': { data: Material }
  '/subpkgApprove/pages/writeOff/distribution': NoQuery
  /** What came in, what went out, or what was handed out. */
  '/subpkgApprove/pages/writeOff/recordList': { type: 1 | 2 | 3 }
  '/subpkgApprove/pages/writeOff/InboundAndOutbound': { type: 1 }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkgApprove/pages/writeOff/index': () => import('./ToCollectPage.vue'),
  '/subpkgApprove/pages/writeOff/detail': () => import('./CollectionCodePage.vue'),
  '/subpkgApprove/pages/writeOff/administratorIndex': () => import('./WarehousePage.vue'),
  '/subpkgApprove/pages/writeOff/administratorDetail': () => import('./ConfirmCollectionPage.vue'),
  '/subpkgApprove/pages/writeOff/addMaterials': () => import('./MaterialForm.vue'),
  '/subpkgApprove/pages/writeOff/putMaterials': () => import('./MaterialForm.vue'),
  '/subpkgApprove/pages/writeOff/distribution': () => import('./DistributePage.vue'),
  '/subpkgApprove/pages/writeOff/recordList': () => import('./StockRecordsPage.vue'),
  '/subpkgApprove/pages/writeOff/InboundAndOutbound': () => import('./StockInPage.vue'),
} satisfies PagesOf<Queries>
