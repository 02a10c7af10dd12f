/*
 * Registers two equipment pages with title, lazily imported component and look, and merges their
 * queries into the shared `Addresses`, so both lists of addresses must change together.
 */
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/EquipmentIntegration/index': { data: unknown }
  '/pages/EquipmentIntegration/sameTypeList': { sameTypeList: unknown }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/EquipmentIntegration/index': [
    '设备综合',
    () => import('./EquipmentPage.vue'),
    { look: 'gold', button: 'layout' },
  ],
  '/pages/EquipmentIntegration/sameTypeList': ['设备列表', () => import('./DeviceListPage.vue'), { look: 'gold' }],
} satisfies PagesOf<Queries>
