import type { OwnRule } from '~/model/records/attendance'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf, Tool } from '~/app/pages'

interface Queries {
  '/subpkg1/pages/clockIn/clockIn': Tool
  '/subpkg1/pages/faceCheck/index': NoQuery
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}
declare module '~/app/frame/storage' {
  interface StorageKeys {
    /** By which its user clocked last. */
    currentRule: OwnRule
  }
}

export default {
  '/subpkg1/pages/clockIn/clockIn': ['打卡', () => import('./clock/ClockPage.vue'), { hasLowToasts: true }],
  '/subpkg1/pages/faceCheck/index': ['人脸识别', () => import('./faces/FacePage.vue')],
} satisfies PagesOf<Queries>
