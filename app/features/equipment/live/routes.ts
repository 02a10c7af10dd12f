import type { Pages } from '~/app/pages'

export default {
  '/pages/EquipmentIntegration/index': () => import('./HomePage.vue'),
  '/pages/EquipmentIntegration/sameTypeList': () => import('./TypePage.vue'),
} satisfies Pages
