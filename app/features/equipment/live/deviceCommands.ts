import { shallowReactive } from 'vue'
import { deviceApi } from '~/model/api'
import type { DeviceDetail, DeviceRow } from '~/model/records/equipment'
import { byTopics, commands, cooler, door, modes, orders, setPoints, startStop, stepped } from '~/model/rules/devices'
import { officeTime } from '~/app/common/officeTime'
import { pressAs } from '~/app/common/request'
import { showRefusal } from '~/app/common/showReply'
import { toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { isFollowed, lost, refresh, rowOf } from './liveDevices'

/** What was asked of a device, until it says itself how it stands. */
const wishes = shallowReactive(new Map<number, Record<string, unknown>>())

/** As the user wished it, or as it is. */
const stateNow = (device: DeviceRow): DeviceRow => ({ ...device, ...wishes.get(device.deviceId) })

/** With what the user may tell it. */
const detailOf = async ({
  deviceId,
  deviceType,
}: Pick<DeviceRow, 'deviceId' | 'deviceType'>): Promise<DeviceDetail | undefined> => {
  const reply = await deviceApi
    .getdevicesdetail({ deviceTypes: deviceType, agreementType: byTopics })
    .catch(reportFault)
  return reply?.code ? undefined : reply?.data.find(({ basicDataJSON }) => basicDataJSON.deviceId === deviceId)
}

const after = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
/** How long a device may take to do as it is told. */
const patience = 2000
/** Each device hears its commands in the order of the taps. */
const queues = new Map<number, Promise<unknown>>()

interface More {
  figure?: number
  condMode?: number
  /** The command that the user must be allowed, if it isn't this one. */
  right?: number
}
const send = async (device: DeviceRow, type: number, { right = type, ...more }: More) => {
  const { deviceId, deviceType } = device
  const detail = await detailOf(device)
  const may = (wanted: number) => detail?.deviceCommandList?.some(command => Number(command.type) === wanted)
  if (detail && !may(right)) toast('暂无权限，请联系管理员！')
  if (!may(right) || !may(type)) return false
  const body = { deviceId, type, ...more, ...(deviceType === startStop ? { isStartStop: 1 } : {}) }
  // Pressed again it counts again, whatever came of the last press: the door may have closed meanwhile.
  const reply = await pressAs(`device ${deviceId} ${officeTime.moment()}`, () => deviceApi.deviceoperate(body)).catch(
    reportFault,
  )
  return !!reply && !showRefusal(reply)
}
const tell = (device: DeviceRow, type: number, wish: Record<string, unknown>, more: More = {}) => {
  const { deviceId, deviceType } = device
  wishes.set(deviceId, { ...wishes.get(deviceId), ...wish })
  const isSo = () => {
    const now = rowOf(device)
    return !!now && Object.entries(wish).every(([key, value]) => Number(now[key]) === value)
  }
  const obeys = async () => {
    for (const end = performance.now() + patience; performance.now() < end;) {
      await after(patience / 4)
      await Promise.race([refresh(deviceType), after(lost)])
      if (isSo()) return
    }
    if (queues.get(deviceId) === turn && isFollowed(deviceType)) toast('设备尚未响应，请稍后查看状态')
  }
  const settle = () => queues.get(deviceId) === turn && wishes.delete(deviceId)
  const turn = Promise.resolve(queues.get(deviceId)).then(async () => {
    if (!(await send(device, type, more))) {
      // It isn't so: back at once.
      if (settle()) void refresh(deviceType)
      return
    }
    const end = obeys().then(settle)
    // How it stands then decides what it can be told next.
    if (commands[type].while) await end
  })
  queues.set(deviceId, turn)
}

export const unknown = '设备尚未上报当前状态，无法操作'
const switches: Record<number, { state: string; on: number; off: number }> = {
  [cooler]: { state: 'condStatus', on: orders.coolerOn, off: orders.coolerOff },
  [door]: { state: 'accessStatus', on: orders.openDoor, off: orders.closeDoor },
  [startStop]: { state: 'firingStatus', on: orders.start, off: orders.stop },
}
const switchOf = ({ deviceType }: DeviceRow) => switches[deviceType]?.state
export const isOn = (device: DeviceRow) => Number(stateNow(device)[switchOf(device)]) === 1
/** It may not have said yet how it stands. */
export const isKnown = (device: DeviceRow) => [0, 1].includes(Number(device[switchOf(device)] ?? NaN))
/** On its way to the other side: another tap counts for nothing. */
export const isWaiting = (device: DeviceRow) => switchOf(device) in (wishes.get(device.deviceId) ?? {})
export const flip = (device: DeviceRow) => {
  const { state, on, off } = switches[device.deviceType]
  const type = Number(device[state]) ? off : on
  if (!isWaiting(device) && isKnown(device)) tell(device, type, commands[type].wish)
}

/** One of `modes`; 0 as long as it hasn't said so. */
export const modeOf = (device: DeviceRow) => Number(stateNow(device).condMode ?? 0)
export const setMode = (device: DeviceRow, condMode: number) => {
  if (isOn(device)) return toast('空调开启后暂不支持更改模式！', 2000)
  const type = condMode === modes.cool ? orders.cool : orders.heat
  tell(device, type, commands[type].wish)
}

export const setPointOf = (device: DeviceRow) => stateNow(device)[setPoints[modeOf(device)]?.key]
/** By 1 °C; nothing at the limit. */
export const step = (device: DeviceRow, by: 1 | -1) => {
  const condMode = modeOf(device)
  const range = setPoints[condMode]
  const now = Number(setPointOf(device) ?? NaN)
  if (!range || Number.isNaN(now)) return toast(unknown)
  const figure = stepped(range, now, by)
  if (figure !== undefined) tell(device, orders.setTemperature, { [range.key]: figure }, { figure, condMode })
}
export const readTemperature = (device: DeviceRow) =>
  tell(device, orders.readTemperature, {}, { right: orders.setTemperature })
