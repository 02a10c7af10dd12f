import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/EquipmentIntegration/components/videobox/index/index': { playItem: unknown }
  '/pages/EquipmentIntegration/components/videobox/videobox': { dataList: object }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/EquipmentIntegration/components/videobox/index/index': [
    '监控',
    () => import('./CameraPage.vue'),
    { look: 'gold', bar: 'own' },
  ],
  '/pages/EquipmentIntegration/components/videobox/videobox': [
    '摄像头',
    () => import('./OldPlayerLinkPage.vue'),
    { look: 'gold', bar: 'own' },
  ],
} satisfies PagesOf<Queries>
