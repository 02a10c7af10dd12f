import type { Pages } from '~/app/pages'

export default {
  '/pages/EquipmentIntegration/components/videobox/index/index': () => import('./CameraPage.vue'),
  '/pages/EquipmentIntegration/components/videobox/videobox': () => import('./ForwardPage.vue'),
} satisfies Pages
