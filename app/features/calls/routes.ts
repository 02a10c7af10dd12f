import type { Pages } from '~/app/pages'

export default {
  '/pages/voip/Single': () => import('./SinglePage.vue'),
  '/pages/voip/Multi': () => import('./GroupPage.vue'),
} satisfies Pages
