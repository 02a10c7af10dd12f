import { commands, columnsOf, fire, measuredOf, setPoints } from '~/model/rules/devices'
import type { Averages } from './averages'
import type { StoredDevice } from './devices'

export type State = Record<string, number>
export interface Reading {
  at: number
  state: State
}

/** A device that says nothing for so long is away. */
const silence = 60_000
/** What the last minutes keep, and how close together: who speaks every 3 s is now and then a little early. */
const remembered = 10 * 60_000
const apart = 2500

const notMeasured = new Set(['status', 'warningStatus', 'deviceNum', 'setPoint'])
const known = new Map<number, Set<string>>()
/** What a kind of device may report. */
const fieldsOf = (deviceType: number) => {
  const found = known.get(deviceType) ?? new Set([
    ...(['table', 'popup', 'card', 'history'] as const).flatMap(place => columnsOf(deviceType, place).map(({ key }) => key)).filter(key => !notMeasured.has(key)),
    ...[0, 1].flatMap(isPipeTemp => measuredOf(deviceType, isPipeTemp).flatMap(measured => measured?.reading ?? [])),
    ...Object.values(commands).flatMap(command => (command.deviceType === deviceType ? Object.keys({ ...command.while, ...command.wish }) : [])),
    ...(deviceType === 5 ? [...Object.values(setPoints).map(({ key }) => key), 'getCondTemp'] : []),
    ...(deviceType === 4 ? ['isPipeTemp', 'inletTemp', 'outletTemp'] : []),
    ...(deviceType === 13 ? ['isOperable'] : []),
    ...(deviceType === fire ? ['loop'] : []),
  ])
  found.delete('read')
  known.set(deviceType, found)
  return found
}

/** How all devices stand now: in memory alone, with the averages on their way to the disk. `judge` hears each news, and says whether all is well. */
export const openLive = (averages: Averages, judge: (device: StoredDevice, state: State, news: State) => boolean) => {
  const states = new Map<number, { heard: number; state: State; readings: Reading[]; sum: { at: number; count: number; points: State } }>()
  let turn = 0

  const flush = (deviceId: number) => {
    const own = states.get(deviceId)!
    const { at, count, points } = own.sum
    if (count) averages.add(deviceId, at, { count, points: Object.fromEntries(Object.entries(points).map(([key, sum]) => [key, sum / count])) })
    own.sum = { at: 0, count: 0, points: {} }
  }
  const hourOf = (at: number) => Math.floor(at / 3_600_000)

  return {
    /** Another number after each news. */
    turn: () => turn,

    /** What a device says of itself; whatever its kind doesn't measure is not heard. */
    hear(device: StoredDevice, said: Record<string, unknown>, now = Date.now()) {
      const own = states.get(device.id) ?? { heard: -Infinity, state: {}, readings: [], sum: { at: 0, count: 0, points: {} } }
      states.set(device.id, own)
      turn++
      // Its last will: the line has broken.
      if (said.status === 0) return void (own.heard = -Infinity)
      own.heard = performance.now()
      const fields = fieldsOf(device.deviceType)
      const news = Object.fromEntries(Object.entries(said).filter((fact): fact is [string, number] => fields.has(fact[0]) && Number.isFinite(fact[1])))
      Object.assign(own.state, news)
      const warningStatus = judge(device, own.state, news) ? 1 : 0
      // The machine's clock was ahead.
      while (own.readings.length && own.readings.at(-1)!.at > now) own.readings.pop()
      if (now - (own.readings.at(-1)?.at ?? 0) >= apart) {
        while (own.readings.length && own.readings[0].at < now - remembered) own.readings.shift()
        own.readings.push({ at: now, state: { ...own.state, warningStatus } })
        if (own.sum.count && hourOf(own.sum.at) !== hourOf(now)) flush(device.id)
        own.sum.at = now
        // What it hasn't named before counts as if it had been so.
        for (const [key, value] of Object.entries(own.state)) own.sum.points[key] = (own.sum.points[key] ?? value * own.sum.count) + value
        own.sum.count++
      }
    },

    isOnline: (deviceId: number) => performance.now() - (states.get(deviceId)?.heard ?? -Infinity) < silence,
    stateOf: (deviceId: number): State => states.get(deviceId)?.state ?? {},
    readingsOf: (deviceId: number) => states.get(deviceId)?.readings ?? [],
    forget(deviceId: number) {
      if (states.has(deviceId)) flush(deviceId)
      states.delete(deviceId)
    },
    /** The running hour is for today's chart, and outlives a restart. */
    flush() {
      for (const [deviceId, { sum }] of states) if (sum.count) flush(deviceId)
    },
  }
}
export type Live = ReturnType<typeof openLive>
