import type { Pages } from '~/app/pages'

export default {
  '/subpkgApprove/pages/exaMine/exaMineDetail': () => import('./detail/DetailPage.vue'),
} satisfies Pages
