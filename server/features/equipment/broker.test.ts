import { afterEach, expect, test, vi } from 'vitest'
import { openBroker } from '~/tests/broker'
import { overBroker } from './broker'
import type { Said, StoredDevice } from './storedDevices'

const device = (name: string, more: Partial<StoredDevice> = {}) =>
  ({
    id: 1,
    agreementType: 1,
    name,
    number: name,
    subTopic: `hear/${name}`,
    pubTopic: `say/${name}`,
    ...more,
  }) as StoredDevice
afterEach(() => vi.useRealTimers())

test('a topic that the broker doesn’t like keeps no other device away', async () => {
  const lines = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { broker, url, say, heard: wishes, close } = await openBroker()
  broker.authorizeSubscribe = (client, subscription, answer) => {
    if (subscription.topic === 'say/odd') return client!.close()
    answer(null, subscription.topic === 'say/forbidden' ? null : subscription)
  }
  const heard: [name: string, said: Said][] = []
  const adapter = overBroker({ url }, { hear: ({ name }, said) => !!heard.push([name, said]), away: () => {} })
  // The last one's number was taken by an earlier version.
  adapter.hear([
    device('odd'),
    device('forbidden'),
    device('door'),
    device('left', { pubTopic: 'say/gates', subTopic: 'hear/gates' }),
    device('right', { pubTopic: 'say/gates', subTopic: 'hear/gates' }),
    device('1#', { agreementType: 2, isPassengerFlow: 1 }),
  ])
  await expect
    .poll(
      () => {
        say('say/door', { accessStatus: 1 })
        say('say/gates', { number: 'right', accessStatus: 1 })
        return [...new Set(heard.map(([name]) => name))].sort()
      },
      { interval: 200 },
    )
    .toEqual(['door', 'right'])
  await expect
    .poll(() => lines.mock.calls.map(([text]) => String(text)))
    .toEqual(expect.arrayContaining([expect.stringContaining('"say/odd"'), expect.stringContaining('"say/forbidden"')]))
  heard.length = 0
  await expect.poll(() => (say('say/door', {}), heard.length)).toBeGreaterThan(0)
  for (const one of [device('door'), device('left', { pubTopic: 'say/gates', subTopic: 'hear/gates' })])
    expect(adapter.wish(one, { accessStatus: 0 })).toBe(true)
  // A number says whom it is for, where several hear.
  await expect
    .poll(() => wishes)
    .toEqual([
      ['hear/door', { accessStatus: 0 }],
      ['hear/gates', { accessStatus: 0, number: 'left' }],
    ])
  adapter.close()
  await close()
})

test('who looks after devices learns that nothing has been heard for a minute', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const missed: string[][] = []
  const adapter = overBroker(
    { url: 'mqtt://127.0.0.1:1' },
    { hear: () => true, away: devices => missed.push(devices.map(({ name }) => name)) },
  )
  adapter.hear([device('door')])
  vi.advanceTimersByTime(59_000)
  expect(missed).toEqual([])
  vi.advanceTimersByTime(3_600_000)
  expect(missed).toEqual([['door']])
  adapter.close()
})
