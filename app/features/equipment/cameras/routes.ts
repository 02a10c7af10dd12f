import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/EquipmentIntegration/components/videobox/index/index': { playItem: unknown }
  '/pages/EquipmentIntegration/components/videobox/videobox': { dataList: object }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/EquipmentIntegration/components/videobox/index/index': () => import('./CameraPage.vue'),
  '/pages/EquipmentIntegration/components/videobox/videobox': () => import('./OldPlayerLinkPage.vue'),
} satisfies PagesOf<Queries>
