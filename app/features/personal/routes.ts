import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/my/my': NoQuery
  '/subpkg/pages/adminset/adminset': NoQuery
  '/subpkg/pages/manage/manage': NoQuery
  '/subpkg3/pages/agreement/agreement': NoQuery
  /** The version as JSON. */
  '/pages/misc/UpdatePage': { obj: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/my/my': () => import('./MyPage.vue'),
  '/subpkg/pages/adminset/adminset': () => import('./SettingsPage.vue'),
  '/subpkg/pages/manage/manage': () => import('./LogOutPage.vue'),
  '/subpkg3/pages/agreement/agreement': () => import('./agreement/AgreementPage.vue'),
  '/pages/misc/UpdatePage': () => import('./UpdatePage.vue'),
} satisfies PagesOf<Queries>
