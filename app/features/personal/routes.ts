import type { Pages } from '~/app/pages'

export default {
  '/pages/my/my': () => import('./MyPage.vue'),
  '/subpkg/pages/adminset/adminset': () => import('./SettingsPage.vue'),
  '/subpkg/pages/manage/manage': () => import('./ManagePage.vue'),
  '/subpkg3/pages/agreement/agreement': () => import('./agreement/AgreementPage.vue'),
  '/pages/misc/UpdatePage': () => import('./UpdatePage.vue'),
} satisfies Pages
