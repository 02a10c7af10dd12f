import type { Pages } from '~/app/pages'

export default {
  '/pages/index/noticeDetails': () => import('./CategoriesPage.vue'),
  '/subpkg2/pages/notify/notifyList': () => import('./NoticesPage.vue'),
} satisfies Pages
