import { computed, inject, onUnmounted, shallowReactive, watch } from 'vue'
import { deviceApi } from '~/model/api'
import type { Device, DeviceDetail, DeviceRow } from '~/model/records/equipment'
import {
  byAddress,
  byTopics,
  camera,
  commands,
  cooler,
  door,
  fire,
  modes,
  orders,
  placeOf,
  readContent,
  setPoints,
  startStop,
  stepped,
} from '~/model/rules/devices'
import { officeTime } from '~/app/common/officeTime'
import { pressAs } from '~/app/common/request'
import { isLoggedIn } from '~/app/common/session'
import { showRefusal } from '~/app/common/showReply'
import { toast } from '~/app/frame/dialogs'
import { failureText, reportFault } from '~/app/frame/appFaults'
import { type Page, pageKey, topPage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'

// Devices as they stand now: one clock asks for whatever somebody looks at, and switches show what is true.

/** Of these the row itself may lag behind its content. */
const told = [fire, door, startStop]

const paces: Record<number, number> = { [startStop]: 1000, [camera]: 30_000 }
const paceOf = (type: number) => paces[type] ?? 3000
/** What hasn't come by then is lost with the line that it was on. */
const lost = 5000

interface Kind {
  asked: number
  onTheWay: number
  /** Of the request whose answer is shown: a later one may arrive before an earlier one. */
  turn: number
}
const kinds = new Map<number, Kind>()
const kindOf = (type: number) => {
  const kind = kinds.get(type) ?? { asked: -Infinity, onTheWay: 0, turn: 0 }
  kinds.set(type, kind)
  return kind
}
const rows = shallowReactive<Record<number, DeviceRow[]>>({})

/** Parts that show devices, on pages and on sheets above them. */
const lookers = new Set<{ types: number[]; page: Page | undefined }>()
const seen = () => new Set([...lookers].flatMap(({ types, page }) => (page === topPage() ? types : [])))

/** What was asked of a device, until it says itself how it stands. */
const wishes = shallowReactive(new Map<number, Record<string, unknown>>())

const isSame = (one: DeviceRow, other: DeviceRow) =>
  Object.keys({ ...one, ...other }).every(key => one[key] === other[key])
/** Rows in which nothing has changed stay the same, and aren't drawn again. */
const put = (type: number, now: DeviceRow[]) => {
  const before = new Map(rows[type]?.map(row => [row.deviceId, row]))
  rows[type] = now.map(row => {
    const known = before.get(row.deviceId)
    return known && isSame(known, row) ? known : row
  })
}

const arrived = (type: number, found: DeviceRow[] | string | undefined) => {
  const list = typeof found === 'string' ? readContent<DeviceRow[]>(found) : (found ?? [])
  const now = list.map((row): DeviceRow => ({
    ...row,
    deviceType: type,
    ...(told.includes(type) ? readContent<object>(row.content) : {}),
  }))
  put(
    type,
    now.sort((one, other) => one.orderNo - other.orderNo),
  )
}

/** Cameras are known by their records. */
export const rowOfCamera = (record: Device) => ({
  ...record,
  deviceName: record.name,
  deviceNum: record.number,
  orderNo: placeOf(record.orderNo),
  content: '',
})
const ask = async (types: number[]): Promise<Record<string, DeviceRow[]> | undefined> => {
  if (types[0] !== camera) {
    const { code, data } = await deviceApi.getdevicelist({ deviceTypes: types })
    return code ? undefined : data
  }
  const { code, data } = await deviceApi.getjklist({ pageSize: -1, agreementType: byAddress, deviceTypeValues: camera })
  return code ? undefined : { [camera]: data.records.map(rowOfCamera) }
}

/** Of what nothing has been heard for so long, nobody knows how it stands. */
const silence = 60_000
let heard = 0
let turns = 0
let answered = 0
let isLost = false
let place: unknown
const read = async (types: number[]) => {
  if (!types.length) return
  const turn = ++turns
  const from = place
  for (const kind of types.map(kindOf)) {
    kind.asked = performance.now()
    kind.onTheWay++
  }
  try {
    const data = await ask(types)
    answered = Math.max(answered, turn)
    if (data) heard = performance.now()
    isLost = false
    for (const type of data && from === place ? types : []) {
      const kind = kindOf(type)
      if (kind.turn > turn) continue
      kind.turn = turn
      arrived(type, data![type])
    }
  } catch (error) {
    // Later ones have come through.
    if (turn < answered) return
    // Every second again, but said once.
    if (!isLost) toast(failureText(error), 2000)
    isLost = true
  } finally {
    for (const type of types) {
      kindOf(type).onTheWay--
      if (performance.now() - heard > silence && rows[type])
        put(
          type,
          rows[type].map(row => ({ ...row, status: 0 })),
        )
    }
  }
}

let clock: ReturnType<typeof setInterval> | undefined
const tick = () => {
  if (document.hidden || !isLoggedIn()) return
  const now = performance.now()
  const due = [...seen()].filter(type => {
    const { onTheWay, asked } = kindOf(type)
    return now - asked > (onTheWay ? lost : paceOf(type) - 100)
  })
  void read(due.filter(type => type !== camera))
  void read(due.filter(type => type === camera))
}

/** At once, as after a change. */
export const refresh = (type: number) => read([type])

/** Devices of these kinds, kept fresh while the asking part has the screen; undefined until they are known. */
export const useDevices = (types: number[]) => {
  const now = storage.get('OrganizingId')
  if (place !== now) {
    place = now
    for (const type of kinds.keys()) delete rows[type]
  }
  const looker = { types, page: inject(pageKey, topPage()) }
  lookers.add(looker)
  watch(topPage, tick)
  clock ??= setInterval(tick, 1000)
  // All tables of a page ask together.
  queueMicrotask(tick)
  onUnmounted(() => {
    lookers.delete(looker)
    if (lookers.size) return
    clearInterval(clock)
    clock = undefined
  })
  return computed(() =>
    types.some(type => rows[type])
      ? types.flatMap(type => rows[type] ?? []).sort((one, other) => one.orderNo - other.orderNo)
      : types.length
        ? undefined
        : [],
  )
}

/** An alarm that nobody has reset. */
export const raises = ({ warningStatus }: DeviceRow) => Number(warningStatus) !== 1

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
  const isSo = () =>
    rows[deviceType]?.some(
      row => row.deviceId === deviceId && Object.entries(wish).every(([key, value]) => Number(row[key]) === value),
    )
  const obeys = async () => {
    for (const end = performance.now() + patience; performance.now() < end;) {
      await after(patience / 4)
      await Promise.race([read([deviceType]), after(lost)])
      if (isSo()) return
    }
    if (queues.get(deviceId) === turn && seen().has(deviceType) && !isLost) toast('设备尚未响应，请稍后查看状态')
  }
  const settle = () => queues.get(deviceId) === turn && wishes.delete(deviceId)
  const turn = Promise.resolve(queues.get(deviceId)).then(async () => {
    if (!(await send(device, type, more))) {
      // It isn't so: back at once.
      if (settle()) void read([deviceType])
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
