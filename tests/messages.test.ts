import 'fake-indexeddb/auto'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { MessagingPlugin } from '~/app/im/plugin'
import type { Say, WirePayload } from '~/model/im/wire'
import { openLine } from './line'
import { openTestOffice } from './office'

let office: Awaited<ReturnType<typeof openTestOffice>>
const events = new Map<string, [string, ...unknown[]][]>()

beforeAll(async () => {
  const store = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => store.get(key) ?? null,
    setItem: (key: string, value: string) => void store.set(key, value),
    removeItem: (key: string) => void store.delete(key),
  })
  vi.stubGlobal('WebSocket', WebSocket)
  vi.stubGlobal('BroadcastChannel', undefined)
  delete (globalThis as { BroadcastChannel?: unknown }).BroadcastChannel
  office = await openTestOffice()
})
afterAll(() => office.close())

const devices = new Map<string, MessagingPlugin>()
/** A device on which this account is connected; the one before would take its place back after a second. */
const device = async (mobile: string): Promise<MessagingPlugin> => {
  const { createPlugin } = await import('~/app/im/plugin')
  devices.get(mobile)?.disconnect(false, false)
  const plugin = createPlugin(() => office.address)
  devices.set(mobile, plugin)
  const heard: [string, ...unknown[]][] = []
  events.set(mobile, heard)
  plugin.listen(({ args }) => heard.push(args as [string]))
  const { id, imId } = office.account(mobile)
  plugin.connect('', imId, office.office.im.tokens.issue(id, plugin.getClientId(), 2))
  await vi.waitFor(() => expect(plugin.getConnectionStatus()).toBe(1))
  return plugin
}
const single = (target: string) => JSON.stringify({ type: 0, conversationType: 0, target, line: 0 })
const groupChat = (target: string) => JSON.stringify({ type: 1, conversationType: 1, target, line: 0 })
const send = (plugin: MessagingPlugin, conversation: string, text: string) =>
  new Promise<string>((resolve, reject) =>
    plugin.sendMessage(
      conversation,
      JSON.stringify({ type: 1, searchableContent: text }),
      [],
      0,
      undefined,
      undefined,
      ([uid]: [string]) => resolve(uid),
      reject,
    ),
  )
const texts = (plugin: MessagingPlugin, conversation: string) =>
  JSON.parse(plugin.getMessages(conversation, [], 0, true, 100, '')).map(
    (message: { content: { type: number; searchableContent?: string } }) =>
      message.content.searchableContent ?? message.content.type,
  )
const entry = (plugin: MessagingPlugin, conversation: string) => JSON.parse(plugin.getConversationInfo(conversation))
const done = (act: (success: () => void, fail: (code: number) => void) => void) =>
  new Promise<void>((resolve, reject) => act(resolve, reject))

test('two people talk: order, unread, read marks and recall agree on both sides', async () => {
  const [a, b] = [await device('13800000001'), await device('13800000002')]
  const [toB, toA] = [single(b.getUserId()), single(a.getUserId())]
  for (const text of ['一', '二', '三']) await send(a, toB, text)
  await vi.waitFor(() => expect(texts(b, toA)).toEqual(['一', '二', '三']))
  expect(texts(a, toB)).toEqual(['一', '二', '三'])
  expect(entry(b, toA).unreadCount.unread).toBe(3)

  b.clearUnreadStatus(toA)
  await vi.waitFor(() => expect(JSON.parse(a.getConversationRead(toB))[0]?.key).toBe(b.getUserId()))

  const uid = await send(a, toB, '说错了')
  await vi.waitFor(() => expect(entry(b, toA).unreadCount.unread).toBe(1))
  await done((success, fail) => a.recall(uid, success, fail))
  await vi.waitFor(() => expect(texts(b, toA).at(-1)).toBe(80))
  expect(entry(b, toA).unreadCount.unread).toBe(0)
  const extra = (plugin: MessagingPlugin) => JSON.parse(JSON.parse(plugin.getMessageByUid(uid)).content.extra)
  expect([extra(a).sc, extra(b).sc]).toEqual(['说错了', undefined])
  const refused = await done((success, fail) => b.recall(uid, success, fail)).catch(code => code)
  expect(refused).toBeGreaterThan(0)

  expect(
    events
      .get('13800000001')!
      .map(([name]) => name)
      .filter(name => /Send/.test(name))
      .slice(0, 2),
  ).toEqual(['onSendPrepare', 'onSendSuccess'])
})

test('who was away finds everything once, in order', async () => {
  const [a, c] = [await device('13800000001'), await device('13800000003')]
  const [toC, toA] = [single(c.getUserId()), single(a.getUserId())]
  await send(a, toC, '早')
  await vi.waitFor(() => expect(texts(c, toA)).toEqual(['早']))
  c.disconnect(false, false)
  const sent = Array.from({ length: 25 }, (_, at) => `第${at}条`)
  for (const text of sent) await send(a, toC, text)

  const again = await device('13800000003')
  expect(texts(again, toA)).toEqual(['早', ...sent])
  expect(entry(again, toA).unreadCount.unread).toBe(26)
})

test('a group: rights, notices and the way out', async () => {
  const [a, b, c] = [await device('13800000001'), await device('13800000002'), await device('13800000004')]
  const id = await new Promise<string>((resolve, reject) =>
    a.createGroup('', 1, '三人行', '', '', [b.getUserId(), c.getUserId()], '', [0], '""', resolve, reject),
  )
  const chat = groupChat(id)
  await vi.waitFor(() => expect(texts(b, chat)).toEqual([104]))
  expect(JSON.parse(b.getGroupMembers(id, false))).toHaveLength(3)

  const denied = await done((success, fail) => b.kickoffMembers(id, [c.getUserId()], [0], '""', success, fail)).catch(
    code => code,
  )
  expect(denied).toBe(3)
  await done((success, fail) => a.kickoffMembers(id, [c.getUserId()], [0], '""', success, fail))
  await vi.waitFor(() => expect(texts(c, chat)).toEqual([104, 106]))
  expect(await send(c, chat, '还在吗').catch(code => code)).toBe(7)
  await send(a, chat, '继续')
  await vi.waitFor(() => expect(texts(b, chat)).toEqual([104, 106, '继续']))
  expect(texts(c, chat)).toContain(106)
  expect(texts(c, chat)).not.toContain('继续')

  await done((success, fail) => a.dismissGroup(id, [0], '""', success, fail))
  await vi.waitFor(() => expect(texts(b, chat).at(-1)).toBe(108))
})

test('whoever calls themselves by the name of somebody else in a group is known as who they are', async () => {
  const [a, b] = [await device('13900000011'), await device('13900000012')]
  const id = await new Promise<string>((resolve, reject) =>
    b.createGroup('', 1, '财务付款群', '', '', [a.getUserId()], '', [0], '""', resolve, reject),
  )
  const callMyself = (alias: string) => done((success, fail) => b.modifyGroupAlias(id, alias, [0], '""', success, fail))
  const seen = (by = a) => JSON.parse(by.getUserInfo(b.getUserId(), false, id))
  // Nobody there has ever written with them.
  const { name, imId } = office.account('13800000007')
  await vi.waitFor(() => expect(a.isMyFriend(imId)).toBe(true))
  for (const [alias, borrowsName] of [
    [`${name}（总经理）`, true],
    ['小二', undefined],
    [`${name}董事长`, true],
  ] as const) {
    await callMyself(alias)
    await vi.waitFor(() => expect(seen()).toMatchObject({ groupAlias: alias }))
    expect(seen().borrowsName).toBe(borrowsName)
  }
  // Also to who comes later.
  const later = await device('13900000013')
  await done((success, fail) => b.addMembers(id, [later.getUserId()], '', [0], '""', success, fail))
  await vi.waitFor(() => expect(seen(later)).toMatchObject({ groupAlias: `${name}董事长`, borrowsName: true }))
})

test('another phone of the same kind ends the first; an unknown token connects nobody', async () => {
  const first = await device('13800000005')
  const { id, imId } = office.account('13800000005')
  const { createPlugin } = await import('~/app/im/plugin')
  const socket = new WebSocket(`${office.address.replace('http', 'ws')}/im`)
  await new Promise(resolve => (socket.onopen = resolve))
  socket.send(
    JSON.stringify({
      n: 1,
      ask: 'hello',
      token: office.office.im.tokens.issue(id, 'other phone', 1),
      clientId: 'other phone',
      platform: 1,
      position: 0,
      records: 0,
    }),
  )
  await vi.waitFor(() => expect(first.getConnectionStatus()).toBe(-7))
  socket.close()

  const stranger = createPlugin(() => office.address)
  const statuses: unknown[] = []
  stranger.listen(({ args: [name, status] }) => name === 'onConnectionStatusChange' && statuses.push(status))
  stranger.connect('', imId, 'made up')
  await vi.waitFor(() => expect(statuses).toEqual([0, -1]))
})

/** A bare device of this account: what it was told, batch by batch. */
const bare = async (mobile: string, position: number) => {
  const { id, imId } = office.account(mobile)
  const said: Say[] = []
  const batches: Extract<Say, { say: 'batch' }>[] = []
  const line = await openLine(office.address, it => {
    said.push(it)
    if (it.say === 'batch') batches.push(it)
  })
  const clientId = `bare ${mobile}`
  const welcome = await line.ask('hello', {
    token: office.office.im.tokens.issue(id, clientId, 2),
    clientId,
    platform: 2,
    position,
    records: 0,
  })
  return { ...line, imId, said, batches, welcome }
}
const words = (searchableContent: string): WirePayload => ({ type: 1, searchableContent })

test('who is still catching up hears of recalls after what they missed', async () => {
  const a = await bare('13900000001', 1)
  const conversation = { type: 0, target: office.account('13900000002').imId, line: 0 }
  const sent = await Promise.all(
    Array.from({ length: 4500 }, (_, at) =>
      a.ask('send', { key: `away ${at}`, conversation, content: words(`${at}`) }),
    ),
  )
  const newest = sent.slice(-200).map(({ uid }) => uid)
  const arrives = bare('13900000002', 1)
  for (const uid of newest) await a.ask('recall', { uid })
  const { batches, ask } = await arrives
  // Its answer comes after all that was said before.
  await ask('ping', {})

  const held = new Map<string, WirePayload>()
  const positions: number[] = []
  for (const { messages, changes, position } of batches) {
    positions.push(position)
    for (const { uid, content } of messages) held.set(uid, content)
    for (const change of changes) if (change.kind === 'recalled') held.set(change.message.uid, change.message.content)
  }
  expect(batches.filter(({ more }) => more).length).toBeGreaterThan(5)
  expect(positions).toEqual([...positions].sort((one, other) => one - other))
  expect(held.size).toBe(sent.length)
  expect(newest.map(uid => held.get(uid)!.type)).toEqual(newest.map(() => 80))
})

test('many messages for others alone hide none of those for everybody', async () => {
  const a = await bare('13900000001', 1)
  const [b, c] = ['13900000003', '13900000004'].map(mobile => office.account(mobile).imId)
  const { groupId } = await a.ask('createGroup', { name: '舞台', portrait: '', extra: '', type: 1, members: [b, c] })
  const conversation = { type: 1, target: groupId, line: 0 }
  const say = (text: string, to?: string[]) => a.ask('send', { key: text, conversation, content: words(text), to })
  await say('给大家')
  await Promise.all(Array.from({ length: 1100 }, (_, at) => say(`悄悄话 ${at}`, [b])))
  const { uid } = await say('也给大家')

  const away = await bare('13900000004', 1)
  await vi.waitFor(() => expect(away.batches.at(-1)?.more).toBe(false))
  const texts = (messages: { content: WirePayload }[]) =>
    messages.map(({ content }) => content.searchableContent).filter(Boolean)
  expect(texts(away.batches.flatMap(({ messages }) => messages))).toEqual(['给大家', '也给大家'])
  expect(texts((await away.ask('history', { conversation, before: uid, count: 20 })).messages)).toEqual(['给大家'])
  const anew = await bare('13900000004', 0)
  const chat = () =>
    anew.said.flatMap(it => (it.say === 'chats' ? it.chats : [])).find(it => it.conversation.target === groupId)
  await vi.waitFor(() => expect(chat()?.unread.unread).toBe(2))
})
