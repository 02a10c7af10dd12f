/*
 * Drives `qln`, the client under test, through a scripted plugin and checks what the app gets to
 * see. `answers` sets what the plugin returns, `tell` raises one of its events, and `calls` and
 * `named` show what the client asked of it. `callbacksOf` hands over the callbacks of a call so
 * that a test can answer it, and `events` collects what the client emits. The later tests move
 * fake time forward, because a connection after a long absence is reported late.
 */
import { expect, test, vi } from 'vitest'
import { fileAtHand } from '~/app/frame/files'
import {
  CompositeMessageContent,
  EventType,
  ImageMessageContent,
  MarkUnreadMessageContent,
  Message,
  TextMessageContent,
} from '~/model/im'
import {
  answers,
  callbacksOf,
  calls,
  conv,
  entry,
  events,
  named,
  qln,
  seconds,
  tell,
  u2,
  useClients,
  wire,
} from '~/tests/imClient'

useClients()

// No callbacks are passed to `sendMessage`, so the changes can only come from the client's own
// wrappers. Those take one list each, while `fail` takes a bare code. The uid is 2^53 + 1, which a
// plain number would round to 9007199254740992, so the check fails if it is ever read as one.
test('a sent message learns its id, state and uid, whether or not its sender listens', () => {
  const message = new Message(u2, new TextMessageContent('hi'))
  qln.connect('me', 'token')
  qln.sendMessage(message)
  const [prepared, , success, fail] = callbacksOf('sendMessage')
  prepared([17, '6'])
  expect(message).toMatchObject({ from: 'me', messageId: 17, timestamp: 6, status: 0 })
  success(['9007199254740993', 7])
  expect(message).toMatchObject({ status: 1, messageUid: 9007199254740993n, timestamp: 7 })
  fail(3)
  expect(message.status).toBe(2)
})

test('a sent picture has its address before the sender hears of it', () => {
  // The message is sent without an address; only the copy that the plugin answers for `getMessage`
  // has one. `seen` is read inside the success callback, so the content must be replaced before
  // that callback runs.
  const stored = Object.assign(new ImageMessageContent(), { remotePath: '/files/1' })
  answers.getMessage = JSON.stringify(wire(stored))
  const message = new Message(u2, new ImageMessageContent())
  let seen: unknown
  qln.sendMessage(
    message,
    undefined,
    undefined,
    () => (seen = (message.messageContent as ImageMessageContent).remotePath),
  )
  callbacksOf('sendMessage')[2](['5', 7])
  expect(seen).toBe('/files/1')
})

test('a chat record too long for a message takes its whole list along as a file', async () => {
  const record = new CompositeMessageContent()
  // Three texts of 9000 characters are too much for the message itself. All three must be found
  // again in the kept file that the payload's `localMediaPath` points to.
  record.setMessages(
    [1n, 2n, 3n].map(messageUid =>
      Object.assign(new Message(u2, new TextMessageContent('x'.repeat(9000))), { messageUid }),
    ),
  )
  qln.sendConversationMessage(u2, record)
  const { localMediaPath } = JSON.parse(named('sendMessage')[0][2] as string)
  expect(JSON.parse(await fileAtHand(localMediaPath)!.text()).ms).toHaveLength(3)
})

test('until the first connection only what concerns sending, status and presence comes through', () => {
  const image = JSON.stringify(wire(new TextMessageContent('hi')))
  const all = () => {
    events.length = 0
    // The middle entry has no usable content and is dropped without losing its neighbours, hence
    // two `receiveMsg` further down and not three.
    tell('onReceiveMessage', `[${image},{"content":{}},${image}]`, true)
    tell('onUserInfoUpdate', '[{"uid":"u2"}]')
    tell('onChannelInfoUpdate', '["c"]')
    tell('onFriendRequestUpdate')
    // This event has no handler, so it yields nothing even after the connection.
    tell('onClearMessage', conv)
    tell('onSendSuccess', image)
    tell('onUserOnlineEvent', '[{"userId":"u2","customState":0,"customText":"","states":[]}]')
    return events.map(([name]) => name)
  }
  expect(all()).toEqual(['msgStatusUpdate', 'onlineEvent'])
  expect(calls).toEqual([])
  tell('onConnectionStatusChange', 1)
  expect(all()).toEqual([
    'receiveMsg',
    'receiveMsg',
    'userInfosUpdate',
    'channelInfosUpdate',
    'friendRequestUpdate',
    'msgStatusUpdate',
    'onlineEvent',
  ])
  expect(events[0]).toMatchObject(['receiveMsg', { messageUid: 9007199254740993n }, true])
})

test('the first catching up is not shown message by message; a conversation marked unread elsewhere is so here', () => {
  const mark = Object.assign(new MarkUnreadMessageContent(), { messageUid: 9007199254740993n, timestamp: 5 })
  // Both marks are alike except for the sender. Only the one from the user's own id may change the
  // unread state here.
  const batch = JSON.stringify([wire(mark, { from: 'me' }), wire(mark)])
  qln.connect('me', 'token')
  tell('onConnectionStatusChange', 1)
  tell('onConnectionStatusChange', 2)
  // Dropped whole, as status 2 was reported before any batch had come in under status 1. The same
  // batch is taken below, after status 1, and ends the first catching up.
  tell('onReceiveMessage', batch, false)
  expect(named('setLastReceivedMessageUnRead')).toEqual([])
  tell('onConnectionStatusChange', 1)
  tell('onReceiveMessage', batch, false)
  tell('onConnectionStatusChange', 2)
  tell('onReceiveMessage', '[]', false)
  expect(named('setLastReceivedMessageUnRead')).toEqual([
    ['setLastReceivedMessageUnRead', conv, '9007199254740993', '5'],
  ])
  expect(events.filter(([name]) => name === 'receiveMsg')).toHaveLength(2)
})
const statuses = () => events.filter(([name]) => name === EventType.ConnectionStatusChanged).map(([, status]) => status)

// The columns are seconds since the last connection, friends, group conversations and the expected
// delay in milliseconds; `undefined` means nothing is fetched or held back. The rows sit on the
// edges: exactly a week is not yet long, 999 people and 4 groups round down to no delay, and 1000
// and 5 round up to 4000 + 2000.
test.each([
  [604_800, 1000, 5, undefined],
  [604_801, 999, 4, 0],
  [604_801, 1000, 5, 6000],
  [604_801, 4001, 0, 8000],
])('%i s after the last connection %i people and %i groups are asked for first', (ago, people, groups, wait) => {
  answers.connect = seconds() - ago
  answers.getMyFriendList = JSON.stringify(Array.from({ length: people }, (_, at) => `f${at}`))
  answers.getConversationInfos = `[${Array.from({ length: groups }, (_, at) => entry({ conversation: { type: 1, target: `g${at}`, line: 0 } }))}]`
  qln.connect('me', 'token')
  tell('onConnectionStatusChange', 1)
  expect(statuses()).toEqual(wait === undefined ? [1] : [])
  // 4001 ids go out in three calls, so the lists are joined before counting.
  expect(named('getUserInfos').flatMap(([, ids]) => ids)).toHaveLength(wait === undefined ? 0 : people)
  if (wait) vi.advanceTimersByTime(wait - 1)
  expect(statuses()).toEqual(wait === undefined ? [1] : [])
  // A delay of 0 still goes through a timer, so that row too reports nothing until time moves.
  vi.advanceTimersByTime(1)
  expect(statuses()).toEqual([1])
})

test('a connection that is lost again before it is reported is never reported', () => {
  // A last connection at second 0 counts as a long absence, and 1000 friends give a delay of 4000
  // ms, long enough for the loss to come first.
  answers.connect = 0
  answers.getMyFriendList = JSON.stringify(Array.from({ length: 1000 }, (_, at) => `f${at}`))
  qln.connect('me', 'token')
  tell('onConnectionStatusChange', 1)
  tell('onConnectionStatusChange', -1)
  vi.advanceTimersByTime(10_000)
  expect(statuses()).toEqual([-1])
  expect(qln.connectionStatus).toBe(-1)
})

test('a held-back connection that a disconnect ends is not reported afterwards', async () => {
  answers.connect = 0
  answers.getMyFriendList = JSON.stringify(Array.from({ length: 1000 }, (_, at) => `f${at}`))
  qln.connect('me', 'token')
  tell('onConnectionStatusChange', 1)
  // The timer is due at 4000 ms, so it fires after the disconnect, while events are being held.
  // Both statuses are then waiting, and the older one must find itself outdated.
  vi.advanceTimersByTime(3500)
  qln.disconnect()
  tell('onConnectionStatusChange', -1)
  await vi.advanceTimersByTimeAsync(999)
  expect(statuses()).toEqual([])
  await vi.advanceTimersByTimeAsync(5000)
  expect(statuses()).toEqual([-1])
})
