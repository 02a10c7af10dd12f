/*
 * Registers the pages for materials: what each address expects in its query, and which title and
 * component it opens with. Queries ties addresses to query types, the module augmentation adds
 * them to the app's common Addresses, and the default export maps the same addresses to
 * components. Code elsewhere that names such an address through Addresses is then checked against
 * the query given here. An address therefore has to be spelled alike in Queries and in the table.
 */
import type { Material, MaterialDistribution } from '~/model/records/materials'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

/**
 * NoQuery marks a page that is opened without parameters. Adding and changing share one form
 * component, and only the address for changing carries the material in `data`.
 */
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
/**
 * The imports above make this file a module, so the block extends the existing module's types
 * instead of declaring a new one.
 */
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * `satisfies` checks the table against Queries and still keeps its own exact type. The components
 * sit behind import functions, so a page's code is loaded when its function is called.
 */
export default {
  '/subpkgApprove/pages/writeOff/index': ['物品核销', () => import('./ToCollectPage.vue')],
  '/subpkgApprove/pages/writeOff/detail': ['物品详情', () => import('./CollectionCodePage.vue')],
  '/subpkgApprove/pages/writeOff/administratorIndex': [
    '物资票证',
    () => import('./WarehousePage.vue'),
    { button: 'records' },
  ],
  '/subpkgApprove/pages/writeOff/administratorDetail': ['物品核销详情', () => import('./ConfirmCollectionPage.vue')],
  '/subpkgApprove/pages/writeOff/addMaterials': ['添加物品', () => import('./MaterialForm.vue')],
  '/subpkgApprove/pages/writeOff/putMaterials': ['修改物品', () => import('./MaterialForm.vue')],
  '/subpkgApprove/pages/writeOff/distribution': ['分发', () => import('./DistributePage.vue'), { button: 'records' }],
  '/subpkgApprove/pages/writeOff/recordList': ['记录', () => import('./StockRecordsPage.vue')],
  '/subpkgApprove/pages/writeOff/InboundAndOutbound': [
    '入库',
    () => import('./StockInPage.vue'),
    { button: 'records' },
  ],
} satisfies PagesOf<Queries>
