import { computed, inject, onUnmounted, shallowReactive, watch } from 'vue'
import { deviceApi } from '~/model/api'
import type { Device, DeviceRow } from '~/model/records/equipment'
import { byAddress, camera, door, fire, placeOf, readContent, startStop } from '~/model/rules/devices'
import { isLoggedIn } from '~/app/common/session'
import { toast } from '~/app/frame/dialogs'
import { failureText } from '~/app/frame/appFaults'
import { type Page, pageKey, topPage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'

// Devices as they stand now: one clock asks for whatever somebody looks at, and switches show what is true.

/** Of these the row itself may lag behind its content. */
const told = [fire, door, startStop]

const paces: Record<number, number> = { [startStop]: 1000, [camera]: 30_000 }
const paceOf = (type: number) => paces[type] ?? 3000
/** What hasn't come by then is lost with the line that it was on. */
export const lost = 5000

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
/** As it was last told. */
export const rowOf = ({ deviceId, deviceType }: DeviceRow) => rows[deviceType]?.find(row => row.deviceId === deviceId)
/** Somebody looks at them, and the line has brought the last answer. */
export const isFollowed = (type: number) => seen().has(type) && !isLost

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
