/*
 * Registers the equipment pages for setup, areas and history, each with its title, a component
 * loaded on demand and its look. `Queries` states what each address must be given; it types the
 * table below through `PagesOf` and is merged into the app-wide `Addresses`, so an address is
 * renamed in both places.
 */
import type { DeviceRow } from '~/model/records/equipment'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

/**
 * Only deviceId is certain within basicDataJSON; readers must cope without either name and without
 * isPipeTemp.
 */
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
/**
 * Interfaces of one name merge, so this adds to `Addresses` and replaces nothing that other
 * modules declare there.
 */
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/EquipmentIntegration/LayOut': [
    '布防设备',
    () => import('./setup/NewDevicesAndAreasPage.vue'),
    { look: 'gold' },
  ],
  '/pages/EquipmentIntegration/ReviseGear': [
    '修改设备',
    () => import('./setup/ChangeDevicePage.vue'),
    { look: 'gold' },
  ],
  '/pages/EquipmentIntegration/AddRule': ['添加规则', () => import('./setup/AlarmLimitsPage.vue'), { look: 'gold' }],
  '/pages/EquipmentIntegration/AddArea': ['新增区域', () => import('./areas/AreaForm.vue'), { look: 'gold' }],
  '/pages/EquipmentIntegration/AddPlant': ['添加设备', () => import('./areas/AddDevicesPage.vue'), { look: 'gold' }],
  '/pages/EquipmentIntegration/areaList': ['区域列表', () => import('./areas/AreaPage.vue'), { look: 'gold' }],
  '/pages/EquipmentIntegration/PlantList': ['设备列表', () => import('./areas/AreaPage.vue'), { look: 'gold' }],
  '/pages/EquipmentIntegration/plantdetail': ['设备列表', () => import('./history/DevicePage.vue'), { look: 'gold' }],
} satisfies PagesOf<Queries>
