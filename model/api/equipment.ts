import type { equipmentBodies } from '~/model/bodies/equipment'
import type {
  Device,
  DeviceAlarmRecord,
  DeviceDetail,
  DeviceGroup,
  DeviceOptions,
  DeviceRow,
  DeviceRule,
  DeviceStatistics,
  DeviceStatisticsEntry,
  DeviceType,
  PassengerFlow,
} from '~/model/records/equipment'
import { type Page, service } from './service'

interface Replies {
  getdevicetypelist: Page<DeviceType>
  /** By type. */
  getdevicelist: Record<string, DeviceRow[]>
  getdevicesdetail: DeviceDetail[]
  getjklist: Page<Device>
  getdevicedetail: Device
  getdevicegrouplist: Page<DeviceGroup>
  getdeviceregion: Device[]
  getdevicegroupoptioned: DeviceOptions[]
  getstatisticsregion: DeviceStatisticsEntry[]
  getdeviceIdDetail: DeviceStatistics
  getDevicesHistory: (DeviceRow & { createTime: string })[]
  getdeviceIdPolice: Page<DeviceAlarmRecord>
  getpassengerflow: Page<PassengerFlow>
  getdeviceIdrule: DeviceRule
}

/** Devices, groups, regions, rules, alarms, operations and cameras. */
export const deviceApi = service<Replies, typeof equipmentBodies>()('O', {
  getdevicetypelist: 'GET device/type/list ?',
  getdevicelist: 'LOT: GET device/screen/list ?',
  adddevice: 'POST device body',
  getdevicegrouplist: 'GET device/group/list ?',
  adddevicegroup: 'POST device/group body',
  getdeviceregion: 'GET device/region/{id} ?',
  getdevicegroupoptioned: 'GET device/group/optioned/{id}',
  joindevicegroup: 'PUT device/join/{id} ?',
  detachdevicegroup: 'PUT device/detach/{id} ?',
  deldevice: 'DELETE device/{id}',
  putdevice: 'PUT device/{id} body',
  getdevicedetail: 'GET device/detail/{id}',
  getstatisticsregion: 'GET device/statistics/region/specifics ?',
  getpassengerflow: 'GET device/passenger/flow/list ?',
  getdeviceIdrule: 'GET device/rule/{id}',
  adddeviceIdrule: 'POST device/rule body',
  getdeviceIdDetail: 'GET device/statistics/detail ?',
  getdeviceIdPolice: 'GET device/police/list ?',
  getjklist: 'LOT: GET device/list ?',
  cameraPreviewUrl: 'POST api/video/v2/cameras/previewURLs body',
  getdevicesdetail: 'LO: GET device/screen/list/detail ?',
  deviceoperate: 'POST device/operate body',
  getDevicesHistory: 'GET device/history/list ?',
  warningReset: 'PUT device/police/handle ?',
})
