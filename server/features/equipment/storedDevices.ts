import type { OrganizationId } from '~/model/records/ids'
import { byAddress, fire } from '~/model/rules/devices'
import type { Store } from '../../core/data/database'
import { kind, type Stored } from '../../core/data/records'

export interface Device {
  organizationId: OrganizationId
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
  /** Those in which it comes back. */
  formerGroups?: number[]
  /** Of the demo: its figures are made up. */
  isSimulated?: 1
}
export interface Area {
  organizationId: OrganizationId
  name: string
  orderNo: number
  regionX: string
  regionY: string
  regionZ: string
}
export interface Alarm {
  organizationId: OrganizationId
  deviceId: number
  deviceType: number
  deviceName: string
  deviceMountAddress: string
  type: number
  ruleType: number | null
  content: string
  /** Place and what it is, or measure and side: the same once more goes on with this alarm. */
  point: string
  isHandle: number
  createTime: string
  /** Of earlier versions. */
  updateTime?: string
  /** 0 waits for the end of the minute. */
  told: number
  /** When it was so last, or reset; to some minutes. */
  heard: number
  /** The figure is good again. */
  isOver?: 1
  handledBy?: number
  handleTime?: string
}

export const openDevices = (store: Store) => {
  const book = {
    devices: kind<Device>(store, 'device', ['organizationId deviceType', 'groups[]', 'pubTopic', 'subTopic']),
    areas: kind<Area>(store, 'device area', ['organizationId']),
    alarms: kind<Alarm>(store, 'device alarm', ['deviceId isHandle', 'deviceId point', 'told']),
  }
  store.steps([
    {
      name: 'alarms know whether they were told',
      // Of a fire nobody knows whether it is the old one.
      run: `UPDATE "device alarm records" SET data = json_set(data, '$.told', 1, '$.heard', iif(data ->> 'deviceType' = ${fire}, 0, ${Date.now()}),
              '$.point', data ->> 'point' || ' ' || coalesce(data ->> 'ruleType', json_extract(data ->> 'content', '$.command'), json_extract(data ->> 'content', '$.tempLevel'), ''));
            UPDATE "device alarm records" SET data = json_set(data, '$.isHandle', 1)
              WHERE id IN (SELECT id FROM (SELECT id, row_number() OVER (PARTITION BY data ->> 'deviceId' ORDER BY id DESC) place FROM "device alarm records" WHERE data ->> 'isHandle' = 0) WHERE place > 100);`,
    },
  ])
  return book
}
export type Devices = ReturnType<typeof openDevices>
export type StoredDevice = Stored<Device>

/** What devices say, in the words of their records. */
export interface Said extends Record<string, unknown> {
  /** `AlarmContent`, or a word. */
  alarm?: unknown
  /** Of cameras that count people. */
  enter?: number
  leave?: number
}
export interface Ears {
  /** Says whether it could be read. */
  hear(device: StoredDevice, said: Said): boolean
  /** The broker of these has been out of reach for a minute. */
  away(devices: readonly StoredDevice[]): void
}

/** Cameras have no topics on their form, and only some have something to say. */
export const topicOf = ({
  agreementType,
  pubTopic,
  number,
  isPassengerFlow,
  isThermalLmaging,
}: Pick<Device, 'agreementType' | 'pubTopic' | 'number' | 'isPassengerFlow' | 'isThermalLmaging'>): string =>
  agreementType === byAddress ? (isPassengerFlow || isThermalLmaging ? `office/camera/${number}` : '') : pubTopic

/** A device that is said to have no rule keeps its limits, but they don't count. */
export const limitsOf = ({ isHaveRule, limits }: Pick<Device, 'isHaveRule' | 'limits'>): Record<string, number> =>
  (isHaveRule && limits) || {}
