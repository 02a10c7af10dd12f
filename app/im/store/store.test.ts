import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { Config, Conversation } from '~/model/im'
import { breakAll, messages, network, openDevices, send, single, words } from '~/tests/devices'
import qln from '../client'
import { usePlugin } from '../client/operations'
import type { MessagingPlugin } from '../plugin'
import store from '.'
import { DraftUtil, openDraft } from './drafts'

// Pages need a browser.
vi.mock('~/app/frame/pages', () => ({ relaunch: vi.fn(), switchTab: vi.fn() }))

let devices: Awaited<ReturnType<typeof openDevices>>
let mine: MessagingPlugin
let isAway = false
const mobile = '13800000001'
const chats = store.state.conversation
const shown = () =>
  chats.currentConversationMessageList.map(({ messageContent }) => messageContent!.digest(undefined, qln))

beforeAll(async () => {
  Config.platform = 2
  devices = await openDevices()
  mine = devices.make(() => isAway)
  usePlugin(mine)
  qln.init()
  store.init()
  devices.connect(mine, mobile)
  await devices.connected(mine)
})
afterAll(() => devices.close())

test('after an outage both phones show one order, also beyond the newest page', async () => {
  const b = await devices.device('13800000002')
  const [toB, toA] = [single(b.getUserId()), single(mine.getUserId())]
  store.setCurrentConversation(new Conversation(0, b.getUserId(), 0))
  await send(mine, toB, '早')
  await vi.waitFor(() =>
    expect(chats.currentConversationMessageList).toMatchObject([{ content: { searchableContent: '早' }, status: 1 }]),
  )

  const outage = async (count: number) => {
    network.isOffline = true
    breakAll()
    await vi.waitFor(() => expect([mine, b].map(phone => phone.getConnectionStatus())).toEqual([-1, -1]))
    const late = ['甲', '乙', '丙'].map(text => send(mine, toB, text))
    // It would come back by itself while the other still writes.
    isAway = true
    network.isOffline = false
    devices.connect(b, '13800000002')
    await devices.connected(b)
    for (let at = 0; at < count; at++) await send(b, toA, `${at}`)
    isAway = false
    devices.connect(mine, mobile)
    await Promise.all(late)
    await vi.waitFor(() => expect(messages(b, toA)).toHaveLength(messages(mine, toB).length))
  }
  await outage(3)
  await vi.waitFor(() => expect(shown()).toEqual(words(messages(b, toA))))
  expect(shown()).toEqual(['早', '0', '1', '2', '甲', '乙', '丙'])
  await outage(25)
  await vi.waitFor(() => expect(shown().slice(-4)).toEqual(['24', '甲', '乙', '丙']))
  expect(shown()).toEqual(words(messages(b, toA)).slice(-shown().length))
  expect(chats.conversationInfoList[0].lastMessage!.messageContent!.digest(undefined, qln)).toBe('丙')

  qln.setFriendAlias(b.getUserId(), '老搭档')
  await vi.waitFor(() => expect(chats.currentConversationInfo!.conversation._target!._displayName).toBe('老搭档'))
  b.disconnect(false, false)
})

test('an open chat says who has read as soon as it is connected again: another window may have heard of it', async () => {
  const b = await devices.device('13800000002')
  const [toB, toA] = [single(b.getUserId()), single(mine.getUserId())]
  store.setCurrentConversation(new Conversation(0, b.getUserId(), 0))
  chats.currentConversationRead = new Map()
  await send(mine, toB, '看到了吗')
  await vi.waitFor(() => expect(words(messages(b, toA)).at(-1)).toBe('看到了吗'))
  b.clearUnreadStatus(toA)
  await vi.waitFor(() => expect(chats.currentConversationRead?.size).toBe(1))
  chats.currentConversationRead = new Map()
  breakAll()
  await vi.waitFor(() => expect(mine.getConnectionStatus()).toBe(-1))
  devices.connect(mine, mobile)
  await vi.waitFor(() => expect(chats.currentConversationRead?.size).toBe(1))
  b.disconnect(false, false)
})

test('what waits stays in its order when one of them is made ready after the office has taken others', async () => {
  const { imId } = devices.account('13800000005')
  isAway = network.isOffline = true
  breakAll()
  await vi.waitFor(() => expect(mine.getConnectionStatus()).toBe(-1))
  store.setCurrentConversation(new Conversation(0, imId, 0))
  const sent = ['照片', '说明'].map(text => send(mine, single(imId), text))
  await vi.waitFor(() => expect(shown()).toEqual(['照片', '说明']))
  const answer = { type: 1, searchableContent: '到了吗' }
  mine.insertMessage(single(imId), imId, JSON.stringify(answer), 4, false, [], Date.now() + 5000)
  mine.setMessageLocalExtra(chats.currentConversationMessageList[0].messageId, 'ready')
  await vi.waitFor(() => expect(chats.currentConversationMessageList[0].localExtra).toBe('ready'))
  expect(shown()).toEqual(['照片', '说明'])
  isAway = network.isOffline = false
  devices.connect(mine, mobile)
  await Promise.all(sent)
})

test('the first row says when it was written, and so does each one after a pause, wherever a page of the chat begins', async () => {
  const { imId } = devices.account('13800000003')
  const day = 86_400_000
  for (let at = 0; at < 23; at++) {
    const time = Date.now() - 2 * day + at + (at < 3 ? 0 : day)
    mine.insertMessage(single(imId), imId, JSON.stringify({ type: 1, searchableContent: `${at}` }), 4, false, [], time)
  }
  const timed = () =>
    chats.currentConversationMessageList
      .filter(message => message._showTime)
      .map(({ messageContent }) => messageContent!.digest(undefined, qln))
  store.setCurrentConversation(new Conversation(0, imId, 0))
  await vi.waitFor(() => expect(timed()).toEqual(['3']))
  await new Promise<void>(done => store.loadConversationHistoryMessages(done, done))
  expect(timed()).toEqual(['0', '3'])
  qln.deleteMessage(chats.currentConversationMessageList[3].messageId)
  expect(timed()).toEqual(['0', '4'])
})

test('a draft that came from another device outlives a chat that stood open here', () => {
  const chat = new Conversation(0, devices.account('13800000004').imId, 0)
  const kept = () => DraftUtil.getConversationDraftEx(qln.getConversationInfo(chat)).text
  const here = openDraft(chat)
  const elsewhere = (text: string) => DraftUtil.setConversationDraft(chat, text)
  elsewhere('路上写的')
  here.leave('', null)
  here.sent()
  expect(kept()).toBe('路上写的')

  const next = openDraft(chat)
  expect(next.text).toBe('路上写的')
  next.leave('路上写的，接着写', null)
  expect(kept()).toBe('路上写的，接着写')
  next.sent()
  expect(kept()).toBe('')
  // Sent there, it isn't a draft again because it still stands here.
  next.leave('下一句', null)
  elsewhere('')
  next.leave('下一句', null)
  expect(kept()).toBe('')
})

test('a draft that a reload interrupted comes back once', () => {
  const chat = new Conversation(0, devices.account('13800000005').imId, 0)
  const tab = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => tab.get(key) ?? null,
    setItem: (key: string, text: string) => tab.set(key, text),
    removeItem: (key: string) => tab.delete(key),
  })
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  try {
    openDraft(chat).leave('三点彩排', null)
    // The reload ends all timers, and the phone's records know nothing of it.
    vi.clearAllTimers()
    qln.setConversationDraft(chat, '')
    expect(openDraft(chat).text).toBe('三点彩排')
    vi.advanceTimersByTime(1000)
    // Sent from another device.
    qln.setConversationDraft(chat, '')
    expect(openDraft(chat).text).toBe('')
  } finally {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  }
})

test('people are found by what the user calls them and by their own name, and whoever has no spelling hinders nobody', () => {
  const users = [
    { uid: '@all', displayName: '所有人' },
    { uid: 'a', displayName: '李明', _displayName: '张三', _pinyin: 'zhangsan', _firstLetters: 'zs' },
  ] as never[]
  for (const word of ['zhang', '张', '李明']) expect(store.filterUsers(users, word)).toEqual([users[1]])
})

test('a word that is typed while the office still searches for the last one is asked for next', async () => {
  const answers: (() => void)[] = []
  const asked = vi.spyOn(mine, 'searchOfficeBefore').mockImplementation((_chat, _word, _before, found) => {
    answers.push(() => (found as (added: number) => void)(0))
  })
  const words = () => asked.mock.calls.map(([, word]) => word)
  vi.useFakeTimers()
  for (const word of ['彩', '彩排', '彩排时间']) {
    store.searchOffice(word)
    vi.advanceTimersByTime(500)
  }
  vi.useRealTimers()
  expect(words()).toEqual(['彩'])
  answers[0]()
  expect(words()).toEqual(['彩', '彩排时间'])
  answers[1]()
  asked.mockRestore()
})

test('the list of what was found in a chat goes on at its end, also after a lost request', async () => {
  const chat = new Conversation(0, devices.account('13800000003').imId, 0)
  const ways: string[] = []
  const asked = vi.spyOn(mine, 'searchOfficeBefore').mockImplementation((_chat, _word, before, found, failed) => {
    ways.push(before)
    if (ways.length === 2) (failed as () => void)()
    else (found as (added: number, last: string) => void)(0, ways.length === 1 ? '77' : '')
  })
  vi.useFakeTimers()
  store.searchOffice('场地', chat)
  vi.advanceTimersByTime(500)
  vi.useRealTimers()
  for (let at = 0; at < 4; at++) {
    await new Promise(done => setTimeout(done, 20))
    store.searchOlder()
  }
  expect(ways).toEqual(['0', '77', '77'])
  asked.mockRestore()
})
