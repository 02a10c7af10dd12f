/*
 * Runs two connected devices against each other and checks what the second one shows after it has
 * logged out and in again. It then holds only the newest messages, so older ones must come through
 * remote history or an office search. The tests compare the texts in order, which reveals both
 * gaps and messages that should have stayed away.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { messages, openDevices, send, single, words } from '~/tests/devices'
import type { MessagingPlugin } from '.'

let devices: Awaited<ReturnType<typeof openDevices>>
beforeAll(async () => {
  devices = await openDevices()
})
afterAll(() => devices.close())

/**
 * Turns the callbacks into a promise and parses the JSON text that the plugin hands over.
 */
const remote = (plugin: MessagingPlugin, conversation: string, before: string, count: number) =>
  new Promise<ReturnType<typeof messages>>((resolve, reject) =>
    plugin.getRemoteMessages(conversation, before, count, (found: string) => resolve(JSON.parse(found)), reject),
  )

test('what is deleted here stays away, and history has neither holes nor a false end', async () => {
  const [a, b] = [await devices.device('13800000003'), await devices.device('13800000004')]
  const [toB, toA] = [single(b.getUserId()), single(a.getUserId())]
  // Each send is awaited, so the texts 0 to 69 stand in the order of their numbers.
  for (let at = 0; at < 70; at++) await send(a, toB, `${at}`)
  await vi.waitFor(() => expect(messages(b, toA)).toHaveLength(70))

  // A new device knows the newest 20 only.
  await devices.logOut(b)
  devices.connect(b, '13800000004')
  await devices.connected(b)
  expect(words(messages(b, toA))[0]).toBe('50')
  // Deletes 50 to 54, which leaves 55 as the oldest.
  for (const { messageId } of messages(b, toA).slice(0, 5)) b.deleteMessage(messageId)
  const [oldest] = messages(b, toA)
  // The five deleted ones lie directly before 55. They must be passed over without counting
  // towards the five asked for, or the answer would come back empty and look like the beginning.
  expect(words(await remote(b, toA, oldest.messageUid, 5))).toEqual(['45', '46', '47', '48', '49'])
  expect(words(messages(b, toA)).slice(0, 7)).toEqual(['45', '46', '47', '48', '49', '55', '56'])

  // Found far away, it is shown, but leaves no hole behind it.
  const [far] = await remote(b, toA, messages(a, toB)[5].messageUid, 1)
  expect(words([far])).toEqual(['4'])
  expect(far.messageId).toBeGreaterThan(0)
  expect(words(messages(b, toA))[0]).toBe('45')

  b.clearMessages(toA)
  await send(a, toB, 'neu')
  await vi.waitFor(() => expect(words(messages(b, toA))).toEqual(['neu']))
  await devices.logOut(b)
  devices.connect(b, '13800000004')
  await devices.connected(b)
  expect(words(messages(b, toA))).toEqual(['neu'])
  // Clearing also covers what this device had never loaded: asking for 20 older ones brings none
  // of them back.
  expect(await remote(b, toA, messages(b, toA)[0].messageUid, 20)).toEqual([])
  a.disconnect(false, false)
  b.disconnect(false, false)
})

test('a search finds what only the office has, and leads there without leaving a hole', async () => {
  const [a, b] = [await devices.device('13900000007'), await devices.device('13900000008')]
  const [toB, toA] = [single(b.getUserId()), single(a.getUserId())]
  const all = Array.from({ length: 45 }, (_, at) => `第${at}句`)
  for (const text of all) await send(a, toB, text)
  await devices.logOut(b)
  devices.connect(b, '13900000008')
  await devices.connected(b)

  // A function, so that each call searches again after more has been fetched. Of 0 to 44 only 7
  // matches, since in 17 or 27 another digit follows the first character.
  const hits = () => JSON.parse(b.searchMessage(toA, '第7', '')) as ReturnType<typeof messages>
  expect(hits()).toEqual([])
  await new Promise((found, fail) => b.searchOffice('', '第7', found, fail))
  expect(words(hits())).toEqual(['第7句'])
  expect(JSON.parse(b.searchConversation('第7', [0], [0]))).toMatchObject([{ marchedCount: 1 }])
  await new Promise((found, fail) => b.searchOffice('', '第1', found, fail))
  // Eleven texts match: 1 and 10 to 19.
  const [many] = JSON.parse(b.searchConversation('第1', [0], [0])) as object[]
  expect(many, 'of which one has come').toMatchObject({ marchedCount: 11 })
  expect(many).not.toHaveProperty('marchedMessage')
  const before = words(messages(b, toA))
  // The hit can be found by now, yet it stays out of the conversation, where 8 to 24 would be
  // missing after it.
  expect(before).not.toContain('第7句')
  await new Promise<void>((reached, fail) => b.reachMessage(hits()[0].messageId, reached, fail))
  // Reaching the hit has loaded everything between it and the newest run, so the list is whole.
  expect(words(messages(b, toA))).toEqual(all)
})
