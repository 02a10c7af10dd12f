import type { PagesOf } from '~/app/pages'

interface Queries {
  /** A push about another company names it, and the category of its matter. */
  '/pages/index/noticeDetails': { organizationId?: string; typeCode?: string }
  '/subpkg2/pages/notify/notifyList': { typeCode: string; name?: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/index/noticeDetails': ['通知', () => import('./CategoriesPage.vue')],
  '/subpkg2/pages/notify/notifyList': ['消息', () => import('./NoticesPage.vue'), { look: 'themed' }],
} satisfies PagesOf<Queries>
