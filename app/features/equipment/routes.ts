import type { DeviceRow } from '~/model/records/equipment'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

interface Shown {
  deviceType: number
  basicDataJSON: { deviceId: number; deviceName?: string; name?: string; isPipeTemp?: number }
}

interface Queries {
  '/pages/EquipmentIntegration/LayOut': NoQuery
  '/pages/EquipmentIntegration/ReviseGear': { data: DeviceRow }
  '/pages/EquipmentIntegration/AddRule': { data: DeviceRow }
  '/pages/EquipmentIntegration/AddArea': NoQuery
  '/pages/EquipmentIntegration/AddPlant': { id: number }
  '/pages/EquipmentIntegration/areaList': { id: number }
  '/pages/EquipmentIntegration/PlantList': { id: number }
  '/pages/EquipmentIntegration/plantdetail': { data: Shown }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/EquipmentIntegration/LayOut': () => import('./setup/NewDevicesAndAreasPage.vue'),
  '/pages/EquipmentIntegration/ReviseGear': () => import('./setup/ChangeDevicePage.vue'),
  '/pages/EquipmentIntegration/AddRule': () => import('./setup/AlarmLimitsPage.vue'),
  '/pages/EquipmentIntegration/AddArea': () => import('./areas/AreaForm.vue'),
  '/pages/EquipmentIntegration/AddPlant': () => import('./areas/AddDevicesPage.vue'),
  '/pages/EquipmentIntegration/areaList': () => import('./areas/AreaPage.vue'),
  '/pages/EquipmentIntegration/PlantList': () => import('./areas/AreaPage.vue'),
  '/pages/EquipmentIntegration/plantdetail': () => import('./history/DevicePage.vue'),
} satisfies PagesOf<Queries>
