/*
 * Checks that a push service which gives no answer doesn't hold up the others, and that what
 * matters most goes first once it answers again. The first test runs the whole delivery over real
 * connections, with a store in memory and two local servers. The second drives a single push line
 * on a fake clock, where `isThere` decides whether a try is answered.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { generateVAPIDKeys } from 'web-push'
import { openPushService } from '~/tests/push'
import { openStore } from '../data/database'
import { openPush } from './pushDelivery'
import { type Notice, openPushLine } from './pushLine'

afterEach(() => void vi.useRealTimers())

test('a phone rings at once while a service that says nothing holds the notices of two hundred others', async () => {
  const service = await openPushService()
  // Accepts connections and never writes, so the TLS handshake doesn't finish and each request
  // hangs until its timeout of ten seconds.
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  await once(silent, 'listening')
  const push = openPush(openStore(':memory:'), service.settings(generateVAPIDKeys()))
  const subscribe = (userId: number, port?: number) => {
    const subscription = JSON.parse(service.subscribe(`${userId}`))
    // Another port is another origin, which puts these phones on a line of their own.
    const endpoint = port ? `https://127.0.0.1:${port}/${userId}` : subscription.endpoint
    push.put({ clientId: `${userId}`, userId, kind: 'phone', inTab: 0 }, JSON.stringify({ ...subscription, endpoint }))
  }
  const { port } = silent.address() as AddressInfo
  for (let userId = 1; userId <= 200; userId++) subscribe(userId, port)
  subscribe(201)
  const notice = { title: '林晓雯', text: '都来', tag: 'group', opens: '/' }
  for (let userId = 1; userId <= 201; userId++) push.tell(userId, notice)
  push.tell(201, { ...notice, tag: 'call', until: Date.now() + 60_000 })
  // Three seconds are less than the ten after which a try is given up, so phone 201 can't have
  // waited for the others.
  await vi.waitFor(() => expect(service.pushed.map(({ notice }) => notice.tag)).toEqual(['group', 'call']), 3000)
  service.close()
  silent.close()
})

test('what a silent service has not taken waits for it: of each chat the newest, calls and alarms first', async () => {
  vi.useFakeTimers()
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  let isThere = false
  let tries = 0
  const arrived: string[] = []
  const line = openPushLine('https://push.example', async (phone: string, { notice }) => {
    tries++
    if (isThere) arrived.push(`${phone} ${notice.text}`)
    else await new Promise(resolve => setTimeout(resolve, 10_000))
    return isThere
  })
  const tell = (phone: string, text: string, more: Partial<Notice> = {}) =>
    line.add(phone, phone, { title: '', text, tag: 'chat', opens: '/', ...more })
  const phones = Array.from({ length: 100 }, (_, at) => `phone ${at}`)
  for (const text of ['早', '在吗', '算了']) {
    for (const phone of phones) tell(phone, text)
    // The first fifty tries start at once; once the line rests, one follows about every 70
    // seconds: ten in vain, sixty at rest.
    await vi.advanceTimersByTimeAsync(600_000)
  }
  tell('phone 70', '火警', { tag: 'fire', isUrgent: true })
  // Thirty notices may wait for one phone, and urgent ones are dropped last: the alarm stays
  // beside 第71条 to 第99条, while 算了 goes.
  for (let at = 0; at < 100; at++) tell('phone 70', `第${at}条`, { tag: `${at}` })
  expect(tries).toBeLessThan(100)
  expect(line.isSilent()).toBe(true)
  expect(warned.mock.calls.flat().filter(text => text.includes('push.example'))).toHaveLength(1)

  isThere = true
  await vi.advanceTimersByTimeAsync(70_000)
  expect(arrived.slice(0, 2)).toContain('phone 70 火警')
  const chats = arrived.filter(text => !/第|火警/.test(text))
  expect(chats.sort()).toEqual(
    phones
      .filter(phone => phone !== 'phone 70')
      .map(phone => `${phone} 算了`)
      .sort(),
  )
  expect(arrived).toContain('phone 70 第99条')
  // One chat each for 99 phones and 30 notices for phone 70 make 129.
  expect(arrived.length).toBeLessThan(140)
  expect(line.isIdle()).toBe(true)
})
