import type { Pages } from '~/app/pages'

export default {
  '/subpkgApprove/pages/exaMine/exaMine': () => import('./home/HomePage.vue'),
  '/subpkgApprove/pages/exaMine/exaMineDetail': () => import('./detail/DetailPage.vue'),
  '/subpkg1/pages/applyFor/applyFor': () => import('./apply/ApplyPage.vue'),
  '/subpkg1/pages/clockIn/applyFor': () => import('./apply/AttendanceGrid.vue'),
  '/subpkg1/pages/applyFor/contacts': () => import('./apply/ContactsPage.vue'),
} satisfies Pages
