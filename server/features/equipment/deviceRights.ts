import type { Device as DeviceRecord, DeviceRow } from '~/model/records/equipment'
import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { climate, door, fire, placeOf, startStop } from '~/model/rules/devices'
import type { Asked } from '../../core/requests/http'
import type { Office } from '../../core/office'
import { codes, refuse } from '../../core/refusal'
import type { FeatureContext } from '../../core/featureContext'
import type { Alarms } from './alarms'
import type { Averages } from './measuredAverages'
import type { Devices, StoredDevice } from './storedDevices'
import type { openGateway } from './waysToDevices'
import type { Live } from './deviceReadings'
import type { PassersBy } from './passersBy'

const manager = 'ROLE_OPERATION_MANAGER'

type Who = Pick<Asked, 'user' | 'here' | 'belongs'>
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
  const { devices, areas } = book

  const runs = (userId: UserId, organizationId: OrganizationId) =>
    office.staff.rolesOf(userId, organizationId).includes(manager)
  const managed = ({ user, here, belongs }: Who, named?: number) => {
    const organizationId = named ? belongs(named) : here()
    return runs(user.id, organizationId) ? organizationId : refuse('权限不足', codes.noRight)
  }
  /** One that the asker may look at, or with `changes` change. */
  const seen = ({ user, belongs }: Who, id: GivenId, changes = false) => {
    const device = devices.get(id)
    if (!device || device.removed) return refuse('设备不存在或已删除')
    belongs(device.organizationId)
    return changes && !runs(user.id, device.organizationId) ? refuse('权限不足', codes.noRight) : device
  }
  const areaOf = ({ user, belongs }: Who, id: GivenId, changes = false) => {
    const area = areas.get(id) ?? refuse('区域不存在')
    belongs(area.organizationId)
    return changes && !runs(user.id, area.organizationId) ? refuse('权限不足', codes.noRight) : area
  }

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
    runs,
    managed,
    seen,
    areaOf,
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
        ...(deviceType === fire ? { deviceLoopNum: loop ?? 1 } : {}),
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
