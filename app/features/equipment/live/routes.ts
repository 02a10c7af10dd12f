import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/EquipmentIntegration/index': { data: unknown }
  '/pages/EquipmentIntegration/sameTypeList': { sameTypeList: unknown }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/EquipmentIntegration/index': () => import('./EquipmentPage.vue'),
  '/pages/EquipmentIntegration/sameTypeList': () => import('./DeviceListPage.vue'),
} satisfies PagesOf<Queries>
