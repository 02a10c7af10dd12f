import { expect, test } from 'vitest'
import { openStore } from '../../core/data/database'
import type { StoredDevice } from './storedDevices'
import { openLive } from './deviceReadings'

test('a reading keeps how its device stood then, and a mean counts what it knows', () => {
  const kept: object[] = []
  const live = openLive(
    openStore(':memory:'),
    { add: (...one: unknown[]) => void kept.push(one[2] as object) } as never,
    (_, { temperature }) => temperature < 30,
  )
  const device = { id: 1, deviceType: 4 } as StoredDevice
  const start = new Date(2026, 4, 14, 9).getTime()
  const said = [{ temperature: 20 }, { temperature: 20 }, { temperature: 50, humidity: 40 }]
  for (const [at, now] of said.entries()) live.hear(device, now, start + at * 3000)
  expect(live.readingsOf(1).map(({ state }) => state.warningStatus)).toEqual([1, 1, 0])
  // What it says right after that is how it stands.
  live.hear(device, { temperature: 25 }, start + 6300)
  expect(live.readingsOf(1).map(({ state }) => state.temperature)).toEqual([20, 20, 25])
  // The clock was set back: what was said in its future gives way.
  live.hear(device, { temperature: 20 }, start + 4000)
  expect(live.readingsOf(1).map(({ at }) => at - start)).toEqual([0, 3000])
  live.forget(1)
  expect(kept).toEqual([{ count: 3, points: { temperature: 30, humidity: 40 } }])
})

test('a device that repeats only what has changed stands after a restart as before', () => {
  const store = openStore(':memory:')
  const open = () => openLive(store, { add: () => {} } as never, () => true)
  const [door, sensor] = [
    { id: 1, deviceType: 7 },
    { id: 2, deviceType: 4 },
  ] as StoredDevice[]
  const before = open()
  before.hear(door, { accessStatus: 1 })
  before.hear(sensor, { isPipeTemp: 1, temperature: '60.128', twoWayTemp: 41 })
  before.flush()
  before.hear(door, { status: '0' })

  const after = open()
  expect(after.isOnline(1)).toBe(false)
  after.hear(door, {})
  expect([after.isOnline(1), after.stateOf(1), after.stateOf(2)]).toEqual([
    true,
    { accessStatus: 1 },
    { isPipeTemp: 1, temperature: 60.13, twoWayTemp: 41 },
  ])
  after.forget(1)
  expect(open().stateOf(1)).toEqual({})
})

test.each([
  [true, { temperature: '22.4' }],
  [true, { temperature: 22.4, colour: 'red' }],
  [true, {}],
  [true, { number: '7', status: 1 }],
  [true, { isPipeTemp: true }],
  [false, { temperature: 'warm', humidity: 46 }],
  [false, { temp: 22.4 }],
])('whoever connects a device learns whether it can be read: %s %j', (isRead, said) => {
  const live = openLive(openStore(':memory:'), { add: () => {} } as never, () => true)
  expect(live.hear({ id: 1, deviceType: 4 } as StoredDevice, said)).toBe(isRead)
})
