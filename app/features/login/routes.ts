import type { Pages } from '~/app/pages'

export default {
  '/pages/login/login': () => import('./LoginPage.vue'),
  '/pages/login/blank': () => import('./BlankPage.vue'),
} satisfies Pages
