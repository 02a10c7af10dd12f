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
import { type Elsewhere, get, type Page, post, put, remove, service } from './service'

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
export const deviceApi = service<Replies, typeof equipmentBodies & Elsewhere<'cameraPreviewUrl'>>({
  organization: false,
})({
  getdevicetypelist: get('device/type/list', 'query'),
  getdevicelist: get('device/screen/list', 'query', { loading: false, toast: false }),
  adddevice: post('device', 'body'),
  getdevicegrouplist: get('device/group/list', 'query'),
  adddevicegroup: post('device/group', 'body'),
  getdeviceregion: get('device/region/{id}', 'query'),
  getdevicegroupoptioned: get('device/group/optioned/{id}'),
  joindevicegroup: put('device/join/{id}', 'query'),
  detachdevicegroup: put('device/detach/{id}', 'query'),
  deldevice: remove('device/{id}'),
  putdevice: put('device/{id}', 'body'),
  getdevicedetail: get('device/detail/{id}'),
  getstatisticsregion: get('device/statistics/region/specifics', 'query'),
  getpassengerflow: get('device/passenger/flow/list', 'query'),
  getdeviceIdrule: get('device/rule/{id}'),
  adddeviceIdrule: post('device/rule', 'body'),
  getdeviceIdDetail: get('device/statistics/detail', 'query'),
  getdeviceIdPolice: get('device/police/list', 'query'),
  getjklist: get('device/list', 'query', { loading: false, toast: false }),
  cameraPreviewUrl: post('api/video/v2/cameras/previewURLs', 'body'),
  getdevicesdetail: get('device/screen/list/detail', 'query', { loading: false }),
  deviceoperate: post('device/operate', 'body'),
  getDevicesHistory: get('device/history/list', 'query'),
  warningReset: put('device/police/handle', 'query'),
})
