/*
 * Runs whole messaging plugins against a test office over real sockets and checks what survives
 * lost answers, reloads, offline changes and a change of user. `device` gives a test a connected
 * plugin, which the test then disturbs through `isDeaf`, `isOffline` and `breakAll`. Flags,
 * sockets, browser storage and office are shared by all tests and devices, so a disturbance
 * strikes both sides of a chat, and a flag must be put back before anybody can connect or hear
 * again. The receiving side is read inside `vi.waitFor`, because an answered `send` says nothing
 * about the other device.
 */
import 'fake-indexeddb/auto'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { lasting } from '~/app/frame/storage'
import { openTestOffice } from '~/tests/office'
import { createPlugin, type MessagingPlugin } from '.'

let office: Awaited<ReturnType<typeof openTestOffice>>
/** Sockets of this process; a test may break them or swallow what the office answers. */
let sockets: BrittleSocket[] = []
/**
 * While true, what arrives is swallowed but sending still works: the office acts on a question
 * whose answer nobody hears.
 */
let isDeaf = false
/**
 * Read only when a socket is made. Open ones live on, so a test sets this first and then calls
 * `breakAll`.
 */
let isOffline = false

class BrittleSocket extends WebSocket {
  constructor(address: string) {
    super(isOffline ? 'ws://127.0.0.1:1' : address)
    sockets.push(this)
  }
  /**
   * Swallows `message` alone. Opening, closing and errors still come through, so the plugin
   * notices a broken socket even while deaf.
   */
  override emit(name: string, ...values: unknown[]) {
    return name === 'message' && isDeaf ? true : super.emit(name, ...values)
  }
}
/**
 * `terminate` cuts the connection without a closing handshake. It strikes the sockets of every
 * device, and the emptied list then gathers those of the reconnects.
 */
const breakAll = () => {
  for (const socket of sockets) socket.terminate()
  sockets = []
}

beforeAll(async () => {
  const drawer = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    // A missing key must read as null, as in a browser, not as undefined.
    getItem: (key: string) => drawer.get(key) ?? null,
    setItem: (key: string, value: string) => void drawer.set(key, value),
    removeItem: (key: string) => void drawer.delete(key),
  })
  vi.stubGlobal('WebSocket', BrittleSocket)
  office = await openTestOffice()
})
afterAll(() => office.close())

/**
 * The token is issued for this plugin's client id, so each device needs its own. The call doesn't
 * wait: use `connected` for that.
 */
const connect = (plugin: MessagingPlugin, mobile: string) => {
  const { id, imId } = office.account(mobile)
  plugin.connect('', imId, office.office.im.tokens.issue(id, plugin.getClientId(), 2))
}
const connected = (plugin: MessagingPlugin) => vi.waitFor(() => expect(plugin.getConnectionStatus()).toBe(1), 5000)
const device = async (mobile: string) => {
  const plugin = createPlugin(() => office.address)
  const heard: unknown[][] = []
  plugin.listen(({ args }) => heard.push(args))
  connect(plugin, mobile)
  await connected(plugin)
  return Object.assign(plugin, { heard })
}
/** The page goes away and comes back: another engine over the same database. */
const reload = async (plugin: MessagingPlugin) => {
  await pause()
  plugin.disconnect(false, false)
  // All devices of this file share one browser storage.
  lasting.set('imUser', plugin.getUserId())
  const next = createPlugin(() => office.address)
  // Opens what is stored without connecting, so a test can look at it first and call `connect`
  // when it wants the line back.
  await next.openLast()
  return next
}

const pause = (ms = 100) => new Promise(resolve => setTimeout(resolve, ms))
/** The goodbye ends the tokens of this device, so the next one comes after it. */
const logOut = async (plugin: MessagingPlugin) => {
  plugin.disconnect(true, true)
  await pause()
}

const single = (target: string) => JSON.stringify({ type: 0, conversationType: 0, target, line: 0 })
const text = (words: string) => JSON.stringify({ type: 1, searchableContent: words })
/**
 * Resolves with the uid from the success callback and rejects with whatever the plugin hands to
 * the failure callback.
 */
const send = (plugin: MessagingPlugin, conversation: string, words: string) =>
  new Promise<string>((resolve, reject) => plugin.sendMessage(conversation, text(words), [], 0, undefined, undefined, ([uid]: [string]) => resolve(uid), reject))
interface Read {
  messageId: number
  messageUid: string
  status: number
  content: { searchableContent: string }
}
/**
 * Answers at once, so it shows only what this plugin already holds. `remote` is the one that may
 * reach further back.
 */
const messages = (plugin: MessagingPlugin, conversation: string): Read[] => JSON.parse(plugin.getMessages(conversation, [], 0, true, 1000, ''))
const words = (list: Read[]) => list.map(({ content }) => content.searchableContent)
const remote = (plugin: MessagingPlugin, conversation: string, before: string, count: number) =>
  new Promise<Read[]>((resolve, reject) => plugin.getRemoteMessages(conversation, before, count, (found: string) => resolve(JSON.parse(found)), reject))

test('a send whose answer is lost arrives once, also when the page is reloaded in between', async () => {
  const [a, b] = [await device('13800000001'), await device('13800000002')]
  const [toB, toA] = [single(b.getUserId()), single(a.getUserId())]
  await send(a, toB, '一')
  // A polite close, unlike `breakAll`: the next send starts while the line is already going down
  // and has to get out over a new one.
  for (const socket of sockets) socket.close()
  await send(a, toB, '二')

  isDeaf = true
  const third = send(a, toB, '三')
  // Time for the office to take the message while its answer is swallowed. Without it the break
  // could come first, and no repeat would be tested.
  await pause()
  isDeaf = false
  breakAll()
  await third
  expect(words(messages(a, toB))).toEqual(['一', '二', '三'])

  isDeaf = true
  // This promise belongs to the plugin that `reload` disconnects, so a rejection must not fail the
  // test.
  void send(a, toB, '四').catch(() => {})
  const again = await reload(a)
  isDeaf = false
  breakAll()
  // Status 0 is a message without an answer yet. It has outlived the reload, and after `connect`
  // all four must read 1.
  expect(messages(again, toB).at(-1)).toMatchObject({ status: 0 })
  connect(again, '13800000001')
  await vi.waitFor(() => expect(messages(again, toB).map(({ status }) => status)).toEqual([1, 1, 1, 1]), 5000)
  // The other device was deaf and cut off too, so it must catch up by itself, with '四' once and in
  // its place.
  await vi.waitFor(() => expect(words(messages(b, toA))).toEqual(['一', '二', '三', '四']), 5000)
  again.disconnect(false, false)
  b.disconnect(false, false)
}, 15_000)

test('what is deleted here stays away, and history has neither holes nor a false end', async () => {
  const [a, b] = [await device('13800000003'), await device('13800000004')]
  const [toB, toA] = [single(b.getUserId()), single(a.getUserId())]
  // One after another, so that the words 0 to 69 are also the positions.
  for (let at = 0; at < 70; at++) await send(a, toB, `${at}`)
  await vi.waitFor(() => expect(messages(b, toA)).toHaveLength(70))

  // A new device knows the newest 50 only.
  await logOut(b)
  connect(b, '13800000004')
  await connected(b)
  // 70 sent less the newest 50 leaves 20 as the first one known.
  expect(words(messages(b, toA))[0]).toBe('20')
  for (const { messageId } of messages(b, toA).slice(0, 5)) b.deleteMessage(messageId)
  const [oldest] = messages(b, toA)
  // With 20 to 24 deleted the oldest is 25. The five before it must be 15 to 19: the deleted ones
  // neither return nor use up the count.
  expect(words(await remote(b, toA, oldest.messageUid, 5))).toEqual(['15', '16', '17', '18', '19'])
  expect(words(messages(b, toA)).slice(0, 7)).toEqual(['15', '16', '17', '18', '19', '25', '26'])

  // Found far away, it is shown, but leaves no hole behind it.
  const [far] = await remote(b, toA, messages(a, toB)[5].messageUid, 1)
  // Position 5 in the sender's list is '5', so the one before it is '4'.
  expect(words([far])).toEqual(['4'])
  expect(far.messageId).toBeGreaterThan(0)
  // Showing '4' in the list would hide that 5 to 14 aren't loaded, so the list still begins at 15.
  expect(words(messages(b, toA))[0]).toBe('15')

  b.clearMessages(toA)
  await send(a, toB, 'neu')
  await vi.waitFor(() => expect(words(messages(b, toA))).toEqual(['neu']))
  await logOut(b)
  connect(b, '13800000004')
  await connected(b)
  expect(words(messages(b, toA))).toEqual(['neu'])
  // Clearing holds for the history too: after a new login nothing older than 'neu' may come back.
  expect(await remote(b, toA, messages(b, toA)[0].messageUid, 20)).toEqual([])
  a.disconnect(false, false)
  b.disconnect(false, false)
})

test('what the user changes without a connection holds, and the office hears of it later', async () => {
  const [a, b] = [await device('13800000005'), await device('13800000006')]
  const [toB, toA] = [single(b.getUserId()), single(a.getUserId())]
  await send(b, toA, '在吗')
  a.setConversationDraft(toB, '旧')
  a.setConversationTop(toB, 1)
  await vi.waitFor(() => expect(JSON.parse(a.getConversationInfo(toB)).unreadCount.unread).toBe(1))

  isOffline = true
  breakAll()
  await vi.waitFor(() => expect(a.getConnectionStatus()).toBe(-1))
  // Draft and unread count change without a line, while the pin was set with one. The reload must
  // find all three.
  a.setConversationDraft(toB, '新')
  a.clearUnreadStatus(toB)
  const offline = await reload(a)
  const entry = { draft: '新', isTop: 1, unreadCount: { unread: 0 } }
  expect(JSON.parse(offline.getConversationInfos([0], [0]))).toMatchObject([entry])

  isOffline = false
  connect(offline, '13800000005')
  connect(b, '13800000006')
  await Promise.all([connected(offline), connected(b)])
  // The other side sees the read mark only if the office has heard of the offline
  // `clearUnreadStatus`.
  await vi.waitFor(() => expect(JSON.parse(b.getConversationRead(toA))).toMatchObject([{ key: offline.getUserId() }]))
  await logOut(offline)
  const elsewhere = await device('13800000005')
  expect(JSON.parse(elsewhere.getConversationInfo(toB))).toMatchObject(entry)
  elsewhere.disconnect(false, false)
  b.disconnect(false, false)
}, 15_000)

test('nothing of one user leaves under the name of the next', async () => {
  const [a, b] = [await device('13800000007'), await device('13800000002')]
  const [toB, mine] = [single(b.getUserId()), a.getUserId()]
  isOffline = true
  breakAll()
  await vi.waitFor(() => expect(a.getConnectionStatus()).toBe(-1))
  // Turns a rejection into a value, so it can come during the logout and be looked at later.
  const late = send(a, toB, '只属于我').catch(code => code)
  await logOut(a)
  isOffline = false
  connect(a, '13800000009')
  expect(a.getUserId()).not.toBe(mine)
  expect(a.getConversationInfos([], [])).toBe('[]')
  // The waiting send ends with code 1, not with a uid: it was given up at the change of user, not
  // sent.
  expect(await late).toBe(1)
  connect(b, '13800000002')
  await connected(b)
  await send(a, toB, '我是另一个')
  await vi.waitFor(() => expect(words(messages(b, single(a.getUserId())))).toEqual(['我是另一个']))
  // Looked at only after the second user's message has arrived, so a stray one had time to show
  // up.
  expect(words(messages(b, single(mine)))).not.toContain('只属于我')
}, 15_000)
