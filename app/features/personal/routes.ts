/*
 * Gives each address of these pages its title, a loader that imports the page when called, and
 * options for how it shows. The keys of Queries are both merged into the app's Addresses and used
 * to check the table, so an address is added in both places.
 */
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/my/my': NoQuery
  '/subpkg/pages/adminset/adminset': NoQuery
  '/subpkg/pages/manage/manage': NoQuery
  '/subpkg3/pages/agreement/agreement': NoQuery
  '/pages/misc/UpdatePage': NoQuery
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/my/my': ['个人中心', () => import('./MyPage.vue'), { look: 'themed', isQuit: true, isTabBar: true }],
  '/subpkg/pages/adminset/adminset': ['', () => import('./SettingsPage.vue'), { look: 'themed' }],
  '/subpkg/pages/manage/manage': ['管理设置', () => import('./LogOutPage.vue')],
  '/subpkg3/pages/agreement/agreement': ['', () => import('./agreement/AgreementPage.vue'), { look: 'themed' }],
  '/pages/misc/UpdatePage': ['', () => import('./UpdatePage.vue'), { bar: 'none', still: true, isWindow: true }],
} satisfies PagesOf<Queries>
