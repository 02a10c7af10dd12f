import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/index/noticeDetails': NoQuery
  '/subpkg2/pages/notify/notifyList': { typeCode: string; name: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/index/noticeDetails': () => import('./CategoriesPage.vue'),
  '/subpkg2/pages/notify/notifyList': () => import('./NoticesPage.vue'),
} satisfies PagesOf<Queries>
