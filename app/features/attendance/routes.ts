import type { Pages } from '~/app/pages'

export default {
  '/subpkg1/pages/clockIn/clockIn': () => import('./clock/ClockPage.vue'),
  '/subpkg1/pages/faceCheck/index': () => import('./faces/FacePage.vue'),
} satisfies Pages
