import { expect, test } from 'vitest'
import type { StoredDevice } from './devices'
import { openLive } from './live'

test('a reading keeps how its device stood then, and a mean counts what it knows', () => {
  const kept: object[] = []
  const live = openLive({ add: (...one: unknown[]) => void kept.push(one[2] as object) } as never, (_, { temperature }) => temperature < 30)
  const device = { id: 1, deviceType: 4 } as StoredDevice
  const start = new Date(2026, 4, 14, 9).getTime()
  const said = [{ temperature: 20 }, { temperature: 20 }, { temperature: 50, humidity: 40 }]
  for (const [at, now] of said.entries()) live.hear(device, now, start + at * 3000)
  expect(live.readingsOf(1).map(({ state }) => state.warningStatus)).toEqual([1, 1, 0])
  // The clock was set back: what was said in its future gives way.
  live.hear(device, { temperature: 20 }, start + 4000)
  expect(live.readingsOf(1).map(({ at }) => at - start)).toEqual([0, 3000])
  live.forget(1)
  expect(kept).toEqual([{ count: 3, points: { temperature: 30, humidity: 40 } }])
})
