import type { Store } from '../../core/database'
import { kind, type Stored } from '../../core/records'

export interface Device {
  organizationId: number
  /** 1 speaks MQTT, 2 is a camera */
  agreementType: number
  deviceType: number
  name: string
  number: string
  marking: string
  manufacturer: string
  addressIP: string
  directorName: string
  directorPhone: string
  mountAddress: string
  orderNo?: number
  clientId: string
  subTopic: string
  pubTopic: string
  isHaveRule: number
  revertType: number
  username: string
  /** Sealed. */
  password: string
  port: string
  isPassengerFlow: number
  isThermalLmaging: number
  isReplay: number
  channelNum: string
  extranetIP: string
  extranetPort: string
  /** Areas that it belongs to. */
  groups: number[]
  ruleName?: string
  /** By the keys of `measuredOf`, with `UpperValue` or `LowerValue`. */
  limits?: Record<string, number>
  createTime: string
  removed?: 1
  /** Of the demo: its figures are made up. */
  isSimulated?: 1
}
export interface Area {
  organizationId: number
  name: string
  orderNo: number
  regionX: string
  regionY: string
  regionZ: string
}
export interface Alarm {
  organizationId: number
  deviceId: number
  deviceType: number
  deviceName: string
  deviceMountAddress: string
  type: number
  ruleType: number | null
  content: string
  /** Which measure it is about: one alarm at a time for each. */
  point: string
  isHandle: number
  createTime: string
  /** When it was raised once more before anybody had seen to it. */
  updateTime?: string
  handledBy?: number
  handleTime?: string
}

export const openDevices = (store: Store) => ({
  devices: kind<Device>(store, 'device', ['organizationId deviceType', 'groups[]', 'pubTopic', 'subTopic']),
  areas: kind<Area>(store, 'device area', ['organizationId']),
  alarms: kind<Alarm>(store, 'device alarm', ['deviceId isHandle', 'organizationId isHandle']),
})
export type Devices = ReturnType<typeof openDevices>
export type StoredDevice = Stored<Device>
