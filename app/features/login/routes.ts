import type { Pages } from '~/app/pages'

export default {
  '/pages/login/blank': () => import('./BlankPage.vue'),
} satisfies Pages
