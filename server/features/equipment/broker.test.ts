/*
 * Tries the link between devices and an MQTT broker, first the adapter alone and then a whole
 * office behind it. The adapter is told by hear which devices to listen for, hands what they say
 * to a callback, reports silence through away and sends commands by wish. Messages take their
 * time, so the tests ask again until the expected state is there.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { deviceApi } from '~/model/api'
import { openBroker } from '~/tests/broker'
import { boss, deviceOffice } from '~/tests/deviceOffice'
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
  // One topic costs the client its whole connection, the other is merely refused; the adapter has
  // to get past both and still hear the door.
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
  // Messages are said again in each round, as those sent before the adapter has subscribed are
  // lost. left shares its topic with right but must not turn up, since the number names right.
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
  // A message after the list was emptied shows that the connection is up before anything is wished
  // for.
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
  // Only timeouts are faked, so the minute passes at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const missed: string[][] = []
  // No broker is expected at this port, so nothing is ever heard.
  const adapter = overBroker(
    { url: 'mqtt://127.0.0.1:1' },
    { hear: () => true, away: devices => missed.push(devices.map(({ name }) => name)) },
  )
  adapter.hear([device('door')])
  vi.advanceTimersByTime(59_000)
  expect(missed).toEqual([])
  // A whole hour more still gives one report, not one each minute.
  vi.advanceTimersByTime(3_600_000)
  expect(missed).toEqual([['door']])
  adapter.close()
})

describe('an office behind a broker', () => {
  const { office, broker, row, add, says } = deviceOffice()

  test('commands never wait for a broker, old messages are no news, and odd ones harm nobody', async () => {
    const id = await add('侧门', 7)
    await says('侧门', 7, { accessStatus: 0 })
    const open = () => office().ask(boss, () => deviceApi.deviceoperate({ deviceId: id, type: 6 }))
    broker().leave()
    // The answer comes while the broker is away, instead of waiting for its return.
    await expect.poll(async () => (await open()).msg).toBe('设备网关未连接，请稍后再试')
    const before = broker().heard.length
    await broker().comeBack()
    await expect.poll(async () => (await open()).code, { interval: 200 }).toBe(0)
    // Only the command that was answered with 0 arrives. Those refused before weren't kept, or
    // they would act long after somebody asked.
    await expect.poll(() => broker().heard.slice(before)).toEqual([['hear/侧门', { accessStatus: 1 }]])

    // The broker keeps a retained message and hands it to whoever subscribes later, here when the
    // device is added. It may be old, so the status below has to stay 0.
    broker().say('say/旧门', { accessStatus: 1 }, { retain: true })
    await add('旧门', 7)
    // Turning this object into text throws, as its toString is no function.
    const odd = { toString: 1 }
    await add('烟感', 2)
    for (const said of [{ number: odd }, { alarm: { address: odd } }, { alarm: null }, [], 'x'])
      broker().say('say/烟感', said as object)
    // An ordinary message after the odd ones shows that the office still listens.
    await says('烟感', 2, { loop: 2 })
    expect((await row('旧门', 7)).status).toBe(0)
  })
})
