/*
 * Lets the phone whose store is under test, `mine`, exchange messages with others and checks what
 * the open chat shows: the order of its rows, read marks, names and times. Typically a test opens
 * a chat through the store, acts on a phone or the network, and polls with `vi.waitFor` until the
 * change has reached `chats`. The store, `mine` and the network switches are shared by the tests,
 * so one that cuts the connection has to restore it before it ends.
 */
import { expect, test, vi } from 'vitest'
import { ConnectionStatus, Conversation, EventType } from '~/model/im'
import { relaunch } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { breakAll, messages, network, send, single, words } from '~/tests/devices'
import { devices, mine, mobile, openPhone, phone } from '~/tests/storePhone'
import qln from '../client'
import store from '.'

// Pages need a browser.
vi.mock('~/app/frame/pages', () => ({ relaunch: vi.fn(), switchTab: vi.fn() }))
openPhone()
/**
 * Hold on to this object and not to its message list: the store puts a new array in place when
 * rows change, so a saved list would go stale.
 */
const chats = store.state.conversation
const shown = () =>
  chats.currentConversationMessageList.map(({ messageContent }) => messageContent!.digest(undefined, qln))

test('after an outage both phones show one order, also beyond the newest page', async () => {
  const b = await devices.device('13800000002')
  const [toB, toA] = [single(b.getUserId()), single(mine.getUserId())]
  store.setCurrentConversation(new Conversation(0, b.getUserId(), 0))
  await send(mine, toB, '早')
  await vi.waitFor(() =>
    expect(chats.currentConversationMessageList).toMatchObject([{ content: { searchableContent: '早' }, status: 1 }]),
  )

  // Both phones drop out, `mine` writes three messages that cannot leave, and `b` comes back first
  // to write `count` of its own. Only then does `mine` connect, so its three arrive last: after
  // '早', `outage(3)` gives 0, 1, 2, 甲, 乙, 丙.
  const outage = async (count: number) => {
    network.isOffline = true
    breakAll()
    await vi.waitFor(() => expect([mine, b].map(phone => phone.getConnectionStatus())).toEqual([-1, -1]))
    // Not awaited here, since these sends settle only after `mine` is connected again; awaiting
    // them now would block the reconnection below.
    const late = ['甲', '乙', '丙'].map(text => send(mine, toB, text))
    // It would come back by itself while the other still writes.
    phone.isAway = true
    network.isOffline = false
    devices.connect(b, '13800000002')
    await devices.connected(b)
    for (let at = 0; at < count; at++) await send(b, toA, `${at}`)
    phone.isAway = false
    devices.connect(mine, mobile)
    await Promise.all(late)
    await vi.waitFor(() => expect(messages(b, toA)).toHaveLength(messages(mine, toB).length))
  }
  await outage(3)
  await vi.waitFor(() => expect(shown()).toEqual(words(messages(b, toA))))
  expect(shown()).toEqual(['早', '0', '1', '2', '甲', '乙', '丙'])
  // 25 messages and the three late ones make 28, more than the 20 that the store reads as its
  // newest page. The list may therefore begin later than the chat does, and the check below
  // compares only as many messages from the end as there are rows.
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
  // Emptied a second time, while `b` reads nothing more: an entry that turns up now can only come
  // from connecting again.
  chats.currentConversationRead = new Map()
  breakAll()
  await vi.waitFor(() => expect(mine.getConnectionStatus()).toBe(-1))
  devices.connect(mine, mobile)
  await vi.waitFor(() => expect(chats.currentConversationRead?.size).toBe(1))
  b.disconnect(false, false)
})

test('who writes into a group counts among its readers', async () => {
  const b = await devices.device('13800000002')
  const group = await new Promise<string>((done, fail) =>
    mine.createGroup('', 1, '两人行', '', '', [b.getUserId()], '', [0], '""', done, fail),
  )
  const chat = JSON.stringify({ type: 1, target: group, line: 0 })
  await vi.waitFor(() => expect(messages(b, chat)).toHaveLength(1))
  store.setCurrentConversation(new Conversation(1, group, 0))
  // A reader counts when their read time is at or after the last row's timestamp: for a row at
  // 100, a time of 99 is left out and 100 counts. The ids are sorted because a Map keeps the order
  // of insertion, which depends on who read first.
  const readers = () => {
    const { timestamp, status } = chats.currentConversationMessageList.at(-1)!
    const reads = [...chats.currentConversationRead!].filter(([, time]) => time >= timestamp)
    return { status, readers: reads.map(([reader]) => reader).sort() }
  }
  await send(mine, chat, '都看到了吗')
  await vi.waitFor(() => expect(readers()).toEqual({ status: 1, readers: [mine.getUserId()] }))
  await vi.waitFor(() => expect(messages(b, chat)).toHaveLength(2))
  b.clearUnreadStatus(chat)
  await vi.waitFor(() => expect(readers().readers).toEqual([mine, b].map(it => it.getUserId()).sort()))
  b.disconnect(false, false)
})

test('whoever calls themselves otherwise in a group is called so above what they wrote there', async () => {
  const b = await devices.device('13800000003')
  const group = await new Promise<string>((done, fail) =>
    mine.createGroup('', 1, '两人行', '', '', [b.getUserId()], '', [0], '""', done, fail),
  )
  const chat = JSON.stringify({ type: 1, target: group, line: 0 })
  await vi.waitFor(() => expect(messages(b, chat)).toHaveLength(1))
  store.setCurrentConversation(new Conversation(1, group, 0))
  await send(b, chat, '大家好')
  await vi.waitFor(() => expect(shown().at(-1)).toBe('大家好'))
  // Looks the row up again on every call, because the store may set a new `_from` on it when names
  // change.
  const writer = () =>
    chats.currentConversationMessageList.find(({ content }) => content.searchableContent === '大家好')!._from!
  await new Promise<void>((done, fail) => b.modifyGroupAlias(group, '灯光老王', [0], '""', done, fail))
  await vi.waitFor(() => expect(writer()._displayName).toBe('灯光老王'), 5000)
  b.disconnect(false, false)
})

test('what comes into an open chat leaves the rows above it as they are: phones are slow to draw them', async () => {
  const b = await devices.device('13800000002')
  store.setCurrentConversation(new Conversation(0, b.getUserId(), 0))
  for (const text of ['早', '早上好']) await send(mine, single(b.getUserId()), text)
  await vi.waitFor(() => expect(shown().at(-1)).toBe('早上好'))
  // Collects the content objects themselves. `includes` below compares by identity, so a row whose
  // content was parsed anew counts as redrawn even if its text is the same.
  const contents = () => chats.currentConversationMessageList.map(({ messageContent }) => messageContent)
  const before = contents()
  await send(b, single(mine.getUserId()), '新来的')
  await vi.waitFor(() => expect(shown().at(-1)).toBe('新来的'))
  const { conversation } = chats.currentConversationInfo!
  qln.clearConversationUnreadStatus(conversation)
  // The store has read them by then, too.
  await new Promise(read => qln.getMessagesV2(conversation, 0, true, 20, '', read))
  expect(contents().filter(content => before.includes(content))).toHaveLength(before.length)
  b.disconnect(false, false)
})

test('what waits stays in its order when one of them is made ready after the office has taken others', async () => {
  const { imId } = devices.account('13800000005')
  phone.isAway = network.isOffline = true
  breakAll()
  await vi.waitFor(() => expect(mine.getConnectionStatus()).toBe(-1))
  store.setCurrentConversation(new Conversation(0, imId, 0))
  const sent = ['照片', '说明'].map(text => send(mine, single(imId), text))
  await vi.waitFor(() => expect(shown()).toEqual(['照片', '说明']))
  const answer = { type: 1, searchableContent: '到了吗' }
  // The answer is stamped five seconds ahead, later than both waiting messages. Should 照片 be read
  // again with a time moved past it, its row must still keep the old timestamp while it waits;
  // otherwise it would sort below 说明.
  mine.insertMessage(single(imId), imId, JSON.stringify(answer), 4, false, [], Date.now() + 5000)
  mine.setMessageLocalExtra(chats.currentConversationMessageList[0].messageId, 'ready')
  // Shows that the store has handled the change. Without this wait the order below would be
  // checked on the untouched list and prove nothing.
  await vi.waitFor(() => expect(chats.currentConversationMessageList[0].localExtra).toBe('ready'))
  expect(shown()).toEqual(['照片', '说明'])
  phone.isAway = network.isOffline = false
  devices.connect(mine, mobile)
  await Promise.all(sent)
})

test('the first row says when it was written, and so does each one after a pause, wherever a page of the chat begins', async () => {
  const { imId } = devices.account('13800000003')
  const day = 86_400_000
  // Rows 0 to 2 lie two days back and 3 to 22 one day, each a millisecond after the one before.
  // The newest page of 20 thus begins exactly at 3, and the older page holds the other three.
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
  // Index 3 is row '3', now that the older page is loaded. With it gone, 4 follows 2 after a whole
  // day, far beyond the limit of 300,000 ms, so 4 has to take over the time. No wait follows: the
  // rows must be right when the call returns.
  qln.deleteMessage(chats.currentConversationMessageList[3].messageId)
  expect(timed()).toEqual(['0', '4'])
})

test('a session that ended elsewhere leads to the login once: nobody loses the form that they are filling in', () => {
  // Returns the total of `relaunch` calls so far, which is not reset in between. The case without
  // a token therefore has to come first, expecting 0, before the one with a token raises it to 1.
  const out = () => {
    qln.eventEmitter.emit(EventType.ConnectionStatusChanged, ConnectionStatus.ConnectionStatusKickedOff)
    return vi.mocked(relaunch).mock.calls.length
  }
  storage.remove('token')
  expect(out()).toBe(0)
  storage.set('token', 'of before')
  expect(out()).toBe(1)
})
