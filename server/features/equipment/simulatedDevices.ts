import {
  camera,
  climate,
  columnsOf,
  cooler,
  door,
  electricity,
  fire,
  measuredOf,
  modes,
  startStop,
} from '~/model/rules/devices'
import type { StoredDevice, Ears } from './storedDevices'

type State = Record<string, number>

const isHeated = (at: number) => [10, 11, 0, 1, 2].includes(new Date(at).getMonth())
/** Around which figure a measure moves, how far, and around which other one while the house is heated. */
const around: [word: RegExp, middle: number, swing: number, heated?: number][] = [
  [/^(os|ts|tsHotWater)Temp/, 68, 6],
  [/^(noce|bis|bisHotWater)Temp/, 46, 4],
  [/^(noce|bis|bisHotWater)Pressure/, 0.41, 0.04],
  [/Pressure|pressureValue/, 0.62, 0.05],
  [/Feedback/, 55, 12],
  [/instant/, 12.5, 3],
  [/inWaterTemp/, 11.5, 1, 40.2],
  [/outWaterTemp/, 7.4, 1, 45.1],
  [/getCondTemp/, 23, 2],
  [/^temperature/, 22.5, 2.5],
  [/twoWayTemp|inletTemp/, 20.5, 2],
  [/outletTemp/, 24, 2],
  [/humidity/, 46, 8],
  [/waterLevelValue/, 182, 9],
  [/Voltage/, 223, 3],
  [/ElectricCurrent|currentValue/, 34, 14],
  [/PowerFactor/, 0.94, 0.02],
  [/gridFrequency/, 50, 0.03],
  [/ReactivePower/, 2.7, 1],
  [/Power/, 7.6, 3],
]
/** What counts up never goes back: so much an hour since they were put in. */
const counted: [word: RegExp, hourly: number][] = [
  [/accrue/, 0.7],
  [/ReactiveElectricity/, 2.7],
  [/Electricity/, 7.6],
]
const putIn = Date.parse('2024-01-01T00:00:00+08:00')
/** What is counted of all three phases. */
const summed: Record<string, string> = {
  meterPower: 'PhaseActivePower',
  meritoriousPower: 'PhaseActivePower',
  reactivePower: 'PhaseReactivePower',
  meritoriousTotalElectricity: 'PhaseMeritoriousElectricity',
  activeTotalElectricity: 'PhaseReactiveElectricity',
}
/** Looked up once for each measure: a year of figures asks for them. */
const rules = new Map<string, { hourly?: number; about: (typeof around)[number]; hash: number }>()
const ruleOf = (key: string) => {
  const known = rules.get(key) ?? {
    hourly: counted.find(([word]) => word.test(key))?.[1],
    about: around.find(([word]) => word.test(key)) ?? [/./, 1, 0],
    hash: [...key].reduce((hash, sign) => (hash * 31 + sign.charCodeAt(0)) % 1700, 0),
  }
  rules.set(key, known)
  return known
}
const sum = (figures: number[]) => Math.round(figures.reduce((all, one) => all + one) * 100) / 100
type Measuring = Pick<StoredDevice, 'id'> & Partial<Pick<StoredDevice, 'deviceType' | 'revertType'>>
/** Figures follow the day: nights are calm. */
export const figureAt = (key: string, device: Measuring, at: number): number => {
  if (summed[key]) return sum(['A', 'B', 'C'].map(phase => figureAt(phase + summed[key], device, at)))
  // The main cabinet carries what its two transformers do.
  if (device.deviceType === electricity && /current|electric|active/i.test(key))
    return sum([1, 2].map(id => figureAt(key, { id }, at)))
  const phase = Math.max(0, 'ABC'.indexOf(key[0]))
  const { hourly, about, hash } = ruleOf(key)
  // Neighbours lie far apart.
  const seed = (((device.revertType || device.id) * 1051 + hash) % 1700) / 100
  if (hourly) return Math.round(((at - putIn) / 3_600_000) * hourly * (1 + (seed + phase * 3) / 40) * 100) / 100
  const [, usual, swing, heated] = about
  const middle = heated && isHeated(at) ? heated : usual
  const hours = (at / 3_600_000 + 8) % 24
  const wave = Math.sin(((hours - 9) / 24) * 2 * Math.PI) * 0.7 + Math.sin(at / 97_000 + seed + phase * 2) * 0.3
  return Math.round((middle + (((seed + phase * 5) % 17) - 8) * swing * 0.04 + wave * swing) * 100) / 100
}

const control: Record<number, State> = {
  [cooler]: {
    condStatus: 1,
    condMode: isHeated(Date.now()) ? modes.heat : modes.cool,
    coolCondTemp: 20,
    hotCondTemp: 26,
  },
  [door]: { accessStatus: 0 },
  [startStop]: { firingStatus: 0, isOperable: 1 },
}
export const measuresOf = (deviceType: number) =>
  [
    ...new Set([
      ...(deviceType === climate ? [] : measuredOf(deviceType).flatMap(measured => measured?.reading ?? [])),
      ...columnsOf(deviceType, 'table').map(({ key }) => key),
      ...columnsOf(deviceType, 'card').map(({ key }) => key),
      ...(deviceType === cooler ? ['getCondTemp'] : []),
    ]),
  ].filter(key => [...counted, ...around].some(([word]) => word.test(key)) && !(key in (control[deviceType] ?? {})))

const beat = 3000
/** A device takes a moment to do as it is told. */
const delay = 300

/** Devices of the demo: their figures follow the day, they obey, and one in 17 is away. */
export const simulated = (heard: Ears['hear']) => {
  let devices: readonly StoredDevice[] = []
  const states = new Map<number, State>()
  const timers = new Set<NodeJS.Timeout>()
  let clock: NodeJS.Timeout | undefined
  /** Nobody leaves who hasn't come. */
  let inside = 0

  const stateOf = (device: StoredDevice) => {
    const known = states.get(device.id) ?? {
      ...control[device.deviceType],
      ...(device.deviceType === fire
        ? { loop: (devices.filter(({ deviceType }) => deviceType === fire).indexOf(device) % 4) + 1 }
        : {}),
    }
    states.set(device.id, known)
    return known
  }
  const isAway = (device: StoredDevice) => devices.indexOf(device) % 17 === 16
  /** Of two pumps only one may run. */
  const isOperable = (device: StoredDevice) => {
    const pumps = devices.filter(({ deviceType }) => deviceType === startStop)
    const at = pumps.indexOf(device)
    const partner = pumps[at % 2 ? at - 1 : at + 1]
    return partner && states.get(partner.id)?.firingStatus === 1 ? 0 : 1
  }
  const speak = (device: StoredDevice, now = Date.now()) => {
    const state = stateOf(device)
    if (device.deviceType === startStop) state.isOperable = isOperable(device)
    const figures = Object.fromEntries(measuresOf(device.deviceType).map(key => [key, figureAt(key, device, now)]))
    const isCounting = device.deviceType === camera && device.isPassengerFlow
    const passing = isCounting
      ? { enter: Number(Math.random() < 0.01), leave: Number(inside > 0 && Math.random() < 0.01) }
      : undefined
    if (passing) inside += passing.enter - passing.leave
    heard(device, { ...figures, ...state, ...passing })
  }
  const beatAll = () => {
    for (const device of devices) if (!isAway(device)) speak(device)
  }

  return {
    hear(now: readonly StoredDevice[]) {
      devices = now
      if (!devices.length) return clearInterval(clock)
      clearInterval(clock)
      beatAll()
      clock = setInterval(beatAll, beat).unref()
    },
    wish(device: StoredDevice, wish: Record<string, unknown>) {
      const timer = setTimeout(() => {
        timers.delete(timer)
        const { read: _, ...state } = wish
        // Two may have been started in the same moment.
        if (state.firingStatus === 1 && !isOperable(device)) return
        Object.assign(stateOf(device), state)
        for (const other of devices)
          if (other.id === device.id || (device.deviceType === startStop && other.deviceType === startStop))
            speak(other)
      }, delay).unref()
      timers.add(timer)
      return true
    },
    close() {
      clearInterval(clock)
      for (const timer of timers) clearTimeout(timer)
    },
  }
}
