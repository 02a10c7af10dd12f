import type { Pages } from '~/app/pages'

export default {
  '/subpkgApprove/pages/writeOff/index': () => import('./MinePage.vue'),
  '/subpkgApprove/pages/writeOff/detail': () => import('./DetailPage.vue'),
  '/subpkgApprove/pages/writeOff/administratorIndex': () => import('./AdminPage.vue'),
  '/subpkgApprove/pages/writeOff/administratorDetail': () => import('./WriteOffPage.vue'),
  '/subpkgApprove/pages/writeOff/addMaterials': () => import('./MaterialForm.vue'),
  '/subpkgApprove/pages/writeOff/putMaterials': () => import('./MaterialForm.vue'),
  '/subpkgApprove/pages/writeOff/distribution': () => import('./DistributionPage.vue'),
  '/subpkgApprove/pages/writeOff/recordList': () => import('./RecordsPage.vue'),
  '/subpkgApprove/pages/writeOff/InboundAndOutbound': () => import('./StockInPage.vue'),
} satisfies Pages
