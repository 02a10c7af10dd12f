/*
 * Drives simulated devices through the whole plugin and checks that messages, drafts, read marks
 * and logins survive lost answers, missing connections, reloads and a change of user. The tests
 * share one `devices` set-up and one global `network`, whose switches go on before the fault and
 * off again before the recovery. Results that travel over the socket are polled with `vi.waitFor`,
 * while a plain `expect` marks what must hold at that moment already.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { breakAll, closeAll, messages, network, openDevices, pause, send, single, words } from '~/tests/devices'
import type { MessagingPlugin } from '.'

let devices: Awaited<ReturnType<typeof openDevices>>
beforeAll(async () => {
  devices = await openDevices()
})
afterAll(() => devices.close())

test('a send whose answer is lost arrives once, also when the page is reloaded in between', async () => {
  const [a, b] = [await devices.device('13800000001'), await devices.device('13800000002')]
  const [toB, toA] = [single(b.getUserId()), single(a.getUserId())]
  await send(a, toB, '一')
  closeAll()
  await send(a, toB, '二')

  network.isDeaf = true
  // Not awaited yet: the answer gets lost, so the promise is awaited only after the network hears
  // again and the old sockets are broken.
  const third = send(a, toB, '三')
  await pause()
  network.isDeaf = false
  breakAll()
  await third
  expect(words(messages(a, toB))).toEqual(['一', '二', '三'])

  network.isDeaf = true
  // The page of this send goes away; without the catch a rejection would count as an unhandled
  // error and fail the run.
  void send(a, toB, '四').catch(() => {})
  const again = await devices.reload(a)
  network.isDeaf = false
  breakAll()
  // Status 0 is still waiting and 1 has been sent; the reloaded page shows the fourth message
  // before it connects.
  expect(messages(again, toB).at(-1)).toMatchObject({ status: 0 })
  devices.connect(again, '13800000001')
  await vi.waitFor(() => expect(messages(again, toB).map(({ status }) => status)).toEqual([1, 1, 1, 1]))
  await vi.waitFor(() => expect(words(messages(b, toA))).toEqual(['一', '二', '三', '四']))
  again.disconnect(false, false)
  b.disconnect(false, false)
})

test('what the user changes without a connection holds, and the office hears of it later', async () => {
  const [a, b] = [await devices.device('13900000005'), await devices.device('13900000006')]
  const [toB, toA] = [single(b.getUserId()), single(a.getUserId())]
  await send(b, toA, '在吗')
  a.setConversationDraft(toB, '旧')
  a.setConversationTop(toB, 1)
  await vi.waitFor(() => expect(JSON.parse(a.getConversationInfo(toB)).unreadCount.unread).toBe(1))

  network.isOffline = true
  breakAll()
  await vi.waitFor(() => expect(a.getConnectionStatus()).toBe(-1))
  a.setConversationDraft(toB, '新')
  a.clearUnreadStatus(toB)
  const offline = await devices.reload(a)
  // The pin was set online, the draft and the unread count offline; the same entry must show after
  // a reload and again on another device.
  const entry = { draft: '新', isTop: 1, unreadCount: { unread: 0 } }
  expect(JSON.parse(offline.getConversationInfos([0], [0]))).toMatchObject([entry])

  network.isOffline = false
  devices.connect(offline, '13900000005')
  devices.connect(b, '13900000006')
  await Promise.all([devices.connected(offline), devices.connected(b)])
  await vi.waitFor(() => expect(JSON.parse(b.getConversationRead(toA))).toMatchObject([{ key: offline.getUserId() }]))
  await devices.logOut(offline)
  const elsewhere = await devices.device('13900000005')
  expect(JSON.parse(elsewhere.getConversationInfo(toB))).toMatchObject(entry)
  elsewhere.disconnect(false, false)
  b.disconnect(false, false)
})

test('nothing of one user leaves under the name of the next', async () => {
  const [a, b] = [await devices.device('13800000007'), await devices.device('13800000002')]
  const [toB, mine] = [single(b.getUserId()), a.getUserId()]
  network.isOffline = true
  breakAll()
  await vi.waitFor(() => expect(a.getConnectionStatus()).toBe(-1))
  // The catch turns the refusal into a plain value, so `late` can be awaited for its code after
  // the next user has come.
  const late = send(a, toB, '只属于我').catch(code => code)
  a.disconnect(true, true)
  await pause()
  network.isOffline = false
  // The same plugin object now serves another user, and the list is expected to be empty at once,
  // without any waiting.
  devices.connect(a, '13800000004')
  expect(a.getUserId()).not.toBe(mine)
  expect(a.getConversationInfos([], [])).toBe('[]')
  expect(await late).toBe(1)
  devices.connect(b, '13800000002')
  await devices.connected(b)
  await send(a, toB, '我是另一个')
  await vi.waitFor(() => expect(words(messages(b, single(a.getUserId())))).toEqual(['我是另一个']))
  expect(words(messages(b, single(mine)))).not.toContain('只属于我')
})

test('who is not among the colleagues any more has a name, also after the next login', async () => {
  const a = await devices.device('13800000003')
  const { imId } = devices.account('13800000009')
  const name = () => JSON.parse(a.getUserInfo(imId, false, '') || '{}').displayName
  await vi.waitFor(() => expect(name()).toBe('许静怡'))
  await devices.logOut(a)
  devices.connect(a, '13800000003')
  await vi.waitFor(() => expect(a.getConnectionStatus()).toBe(1))
  await vi.waitFor(() => expect(name()).toBe('许静怡'))
  a.disconnect(false, false)
})

test('whose token has ended meanwhile goes on with a fresh one', async () => {
  // The type is written out because `a` occurs in its own initializer; the function runs later,
  // when `a` exists.
  const a: MessagingPlugin = devices.make(undefined, async () => devices.token('13900000009', a.getClientId()))
  devices.connect(a, '13900000009', 'ended')
  await devices.connected(a)
})
