import { climate, columnsOf, commands, cooler, fire, measuredOf, setPoints, startStop } from '~/model/rules/devices'
import { awayAfter } from '~/model/rules/deviceStates'
import type { Store } from '../../core/data/database'
import type { Averages } from './measuredAverages'
import type { StoredDevice } from './storedDevices'

export type State = Record<string, number>
export interface Reading {
  at: number
  state: State
}
interface Own {
  heard: number
  state: State
  readings: Reading[]
  sum: { at: number; count: number; points: State }
}

/** What the last minutes keep, and how close together: who speaks every 3 s is now and then a little early. */
const remembered = 10 * 60_000
const apart = 2500

/** No figures, but how a device stands and what it is: it may not say so again for months. */
const lasting = new Set([
  ...Object.values(commands).flatMap(command => Object.keys({ ...command.while, ...command.wish })),
  ...Object.values(setPoints).map(({ key }) => key),
  'isPipeTemp',
  'isOperable',
  'loop',
])
lasting.delete('read')

const notMeasured = new Set(['status', 'warningStatus', 'deviceNum', 'setPoint'])
const known = new Map<number, Set<string>>()
/** What a kind of device may report. */
const fieldsOf = (deviceType: number) => {
  const found =
    known.get(deviceType) ??
    new Set([
      ...(['table', 'popup', 'card', 'history'] as const)
        .flatMap(place => columnsOf(deviceType, place).map(({ key }) => key))
        .filter(key => !notMeasured.has(key)),
      ...[0, 1].flatMap(isPipeTemp => measuredOf(deviceType, isPipeTemp).flatMap(measured => measured?.reading ?? [])),
      ...Object.values(commands).flatMap(command =>
        command.deviceType === deviceType ? Object.keys({ ...command.while, ...command.wish }) : [],
      ),
      ...(deviceType === cooler ? [...Object.values(setPoints).map(({ key }) => key), 'getCondTemp'] : []),
      ...(deviceType === climate ? ['isPipeTemp', 'inletTemp', 'outletTemp'] : []),
      ...(deviceType === startStop ? ['isOperable'] : []),
      ...(deviceType === fire ? ['loop'] : []),
    ])
  found.delete('read')
  known.set(deviceType, found)
  return found
}

/** Many write their figures as texts, and what is on as true. */
export const figureIn = (value: unknown) => {
  const figure = typeof value === 'boolean' || (typeof value === 'string' && value.trim()) ? Number(value) : value
  return typeof figure === 'number' && Number.isFinite(figure) ? figure : undefined
}
const short = (figure: number) => Math.round(figure * 100) / 100

/** How all devices stand now, with the averages on their way to the disk. `judge` hears each news, and says whether all is well. */
export const openLive = (
  store: Store,
  averages: Averages,
  judge: (device: StoredDevice, state: State, news: State) => boolean,
) => {
  store.steps([
    {
      name: 'last states of devices',
      run: 'CREATE TABLE device_state (deviceId INTEGER PRIMARY KEY, state TEXT NOT NULL)',
    },
  ])
  const nothing = (state: State = {}): Own => ({
    heard: -Infinity,
    state,
    readings: [],
    sum: { at: 0, count: 0, points: {} },
  })
  const states = new Map(
    store
      .query<{ deviceId: number; state: string }>('SELECT deviceId, state FROM device_state')
      .all()
      .map(({ deviceId, state }) => [deviceId, nothing(JSON.parse(state) as State)]),
  )
  let version = 0

  /** Devices whose state the disk doesn't know. */
  const changed = new Set<number>()
  let saving: NodeJS.Timeout | undefined
  const save = () => {
    clearTimeout(saving)
    saving = undefined
    store.atomic(() => {
      for (const deviceId of changed)
        store
          .query('INSERT OR REPLACE INTO device_state VALUES (?, ?)')
          .run(deviceId, JSON.stringify(states.get(deviceId)!.state))
    })
    changed.clear()
  }
  const saveSoon = () => {
    saving ??= setTimeout(() => {
      try {
        save()
      } catch (error) {
        console.error('states of devices:', error)
      }
    }, 1000).unref()
  }

  const flush = (deviceId: number) => {
    const own = states.get(deviceId)!
    const { at, count, points } = own.sum
    if (count)
      averages.add(deviceId, at, {
        count,
        points: Object.fromEntries(Object.entries(points).map(([key, sum]) => [key, sum / count])),
      })
    own.sum = { at: 0, count: 0, points: {} }
  }
  const hourOf = (at: number) => Math.floor(at / 3_600_000)

  return {
    /** Another number after each news. */
    version: () => version,

    /** What a device says of itself; whatever its kind doesn't measure is not heard. Says whether there was something to hear. */
    hear(device: StoredDevice, said: Record<string, unknown>, now = Date.now()) {
      const own = states.get(device.id) ?? nothing()
      states.set(device.id, own)
      version++
      // Its last will: the line has broken.
      if (figureIn(said.status) === 0) {
        own.heard = -Infinity
        return true
      }
      own.heard = now
      const fields = fieldsOf(device.deviceType)
      const news: State = {}
      let isRead = true
      for (const [key, value] of Object.entries(said)) {
        if (!fields.has(key)) continue
        const figure = figureIn(value)
        if (figure === undefined) isRead &&= value === null
        else news[key] = figure
      }
      for (const [key, figure] of Object.entries(news)) {
        const value = short(figure)
        if (own.state[key] === value) continue
        own.state[key] = value
        changed.add(device.id)
        if (lasting.has(key)) saveSoon()
      }
      const warningStatus = judge(device, own.state, news) ? 1 : 0
      // The machine's clock was ahead.
      while (own.readings.length && own.readings.at(-1)!.at > now) own.readings.pop()
      const last = own.readings.at(-1)
      const state = { ...own.state, warningStatus }
      // Its last word stays, also when it has spoken twice at once.
      if (last && now - last.at < apart) last.state = state
      else {
        while (own.readings.length && own.readings[0].at < now - remembered) own.readings.shift()
        own.readings.push({ at: now, state })
        if (own.sum.count && hourOf(own.sum.at) !== hourOf(now)) flush(device.id)
        own.sum.at = now
        // What it hasn't named before counts as if it had been so.
        for (const [key, value] of Object.entries(own.state))
          own.sum.points[key] = (own.sum.points[key] ?? value * own.sum.count) + value
        own.sum.count++
      }
      const others = Object.keys(said).filter(key => !['number', 'status', 'alarm', 'enter', 'leave'].includes(key))
      return isRead && (!others.length || others.some(key => fields.has(key)))
    },

    isOnline: (deviceId: number) => Math.abs(Date.now() - (states.get(deviceId)?.heard ?? -Infinity)) < awayAfter,
    stateOf: (deviceId: number): State => states.get(deviceId)?.state ?? {},
    readingsOf: (deviceId: number) => states.get(deviceId)?.readings ?? [],
    forget(deviceId: number) {
      if (states.has(deviceId)) flush(deviceId)
      states.delete(deviceId)
      changed.delete(deviceId)
      store.query('DELETE FROM device_state WHERE deviceId = ?').run(deviceId)
    },
    /** What these have measured in the running hour is for their charts already. */
    sumUp(deviceIds: number[]) {
      const running = deviceIds.filter(id => states.get(id)?.sum.count)
      if (running.length) store.atomic(() => running.forEach(flush))
    },
    /** The running hour outlives a restart. */
    flush() {
      for (const [deviceId, { sum }] of states) if (sum.count) flush(deviceId)
      save()
    },
  }
}
export type Live = ReturnType<typeof openLive>
