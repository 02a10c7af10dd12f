import type { Device as DeviceRecord, DeviceRow } from '~/model/records/equipment'
import type { OrganizationId } from '~/model/records/ids'
import { climate, door, fire, placeOf, startStop } from '~/model/rules/devices'
import type { Office } from '../../core/office'
import type { FeatureContext } from '../../core/featureContext'
import type { Alarms } from './alarms'
import type { Averages } from './measuredAverages'
import { openDeviceRights } from './deviceRights'
import type { Devices, StoredDevice } from './storedDevices'
import type { openGateway } from './waysToDevices'
import type { Live } from './deviceReadings'
import type { PassersBy } from './passersBy'

interface Parts {
  office: Office
  serve: FeatureContext['serve']
  book: Devices
  live: Live
  alarms: Alarms
  averages: Averages
  passersBy: PassersBy
  gateway: ReturnType<typeof openGateway>
  /** The gateway listens to others from now on. */
  changed: () => void
}

/** What all requests for devices share: who may do what, and how a device is told of. */
export const openDeviceContext = (parts: Parts) => {
  const { office, book, live, alarms } = parts
  const { devices } = book

  const ordered = (found: StoredDevice[]) =>
    [...found].sort((one, other) => placeOf(one.orderNo) - placeOf(other.orderNo) || one.id - other.id)
  const standing = (device: StoredDevice) => ({
    status: live.isOnline(device.id) ? 1 : 0,
    warningStatus: alarms.isOpen(device.id) ? 0 : 1,
  })
  const pipesOf = ({ id, deviceType }: StoredDevice) =>
    deviceType === climate ? { isPipeTemp: live.stateOf(id).isPipeTemp ?? 0 } : {}

  return {
    ...parts,
    ...openDeviceRights(office, book),
    ordered,
    ofTypes: (organizationId: OrganizationId, deviceTypes: number[]) =>
      deviceTypes.length ? ordered(devices.find({ organizationId, deviceType: deviceTypes, removed: null })) : [],
    ofArea: (id: number) => ordered(devices.find({ groups: { has: id } })),

    rowOf(device: StoredDevice): DeviceRow {
      const { loop, isOperable, ...state } = live.stateOf(device.id)
      const now = standing(device)
      const { deviceType } = device
      return {
        deviceId: device.id,
        deviceName: device.name,
        deviceNum: device.number,
        deviceType,
        orderNo: placeOf(device.orderNo),
        ...state,
        ...now,
        ...pipesOf(device),
        // Whatever a fire system counts from or up to: each of its devices stands behind one of the four tabs.
        ...(deviceType === fire ? { deviceLoopNum: Math.min(4, Math.max(1, Math.round(loop ?? 1))) } : {}),
        ...(device.revertType ? { belongValue: device.revertType } : {}),
        content: [fire, door, startStop].includes(deviceType)
          ? JSON.stringify({ ...now, ...(deviceType === startStop ? { isOperable: isOperable ?? 1 } : {}) })
          : '{}',
      }
    },
    /** Logins stay here, and the ways to a device with those who look after it. */
    recordOf(device: StoredDevice, withWays = false): DeviceRecord {
      const {
        username: _,
        password: __,
        organizationId: ___,
        groups: ____,
        limits: _____,
        isSimulated: ______,
        orderNo = null,
        clientId,
        subTopic,
        pubTopic,
        port,
        channelNum,
        extranetIP,
        extranetPort,
        ...record
      } = device
      return {
        ...record,
        ...(withWays ? { clientId, subTopic, pubTopic, port, channelNum, extranetIP, extranetPort } : {}),
        orderNo,
        deviceId: device.id,
        ...standing(device),
        ...pipesOf(device),
      }
    },
  }
}
export type DeviceContext = ReturnType<typeof openDeviceContext>
