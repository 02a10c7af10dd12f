/*
 * Drives a QlnManager against a fake plugin and checks both directions: what a call hands to the
 * plugin, and which events follow when the plugin speaks. The fake is a Proxy that notes its calls
 * in calls and replies from answers, while listen keeps the client's handler so that tell can
 * raise plugin events. beforeEach builds all this anew under fake timers, and the tests fire the
 * plugin's callbacks by hand through callbacksOf, which makes order and timing exact. The fake
 * IndexedDB is imported first so that modules loaded after it find it in place.
 */
import 'fake-indexeddb/auto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  CompositeMessageContent,
  Config,
  Conversation,
  EventType,
  ImageMessageContent,
  MarkUnreadMessageContent,
  Message,
  type MessageContent,
  NullUserInfo,
  TextMessageContent,
  type UserInfo,
} from '~/model/im'
import { fileAtHand } from '~/app/frame/files'
import { QlnManager } from '.'
import { usePlugin } from './operations'
import type { MessagingPlugin } from './pluginInterface'

/**
 * An entry is the method's name followed by its arguments, so argument n stands at index n when
 * counting from 1.
 */
type Calls = [name: string, ...values: unknown[]][]
type Callbacks = ((...values: unknown[]) => void)[]

let calls: Calls = []
/** What the plugin answers; a function gets the arguments. */
let answers: Record<string, unknown> = {}
/**
 * Assigned when the client calls listen, so it can be used only after init.
 */
let tell: (name: string, ...values: unknown[]) => void
let qln: QlnManager
/** Events of the client, with their values. */
let events: unknown[][] = []

const u2 = new Conversation(0, 'u2', 0)
/**
 * Compared as text with what the plugin gets, so the order of the keys matters as much as their
 * values.
 */
const conv = '{"type":0,"conversationType":0,"target":"u2","line":0}'
const entry = (more = {}) =>
  JSON.stringify({ conversation: JSON.parse(conv), timestamp: 5, draft: '', isTop: 0, isSilent: false, ...more })
/**
 * A message as the plugin writes it, still an object so that tests can put several in one list.
 * The uid is 2^53 + 1, the first whole number a double can't hold: read as a number it would end
 * in 2, not 3, and the tests would notice.
 */
const wire = (content: MessageContent, more = {}) => ({
  conversation: JSON.parse(conv),
  from: 'u2',
  to: [],
  content: content.encode(),
  messageId: 17,
  direction: 1,
  status: 1,
  messageUid: '9007199254740993',
  timestamp: 7,
  localExtra: '',
  ...more,
})
/**
 * Reads the fake clock, so an absence measured from it is exact to the second.
 */
const seconds = () => Date.now() / 1000
const named = (...names: string[]) => calls.filter(([name]) => names.includes(name))
/**
 * The functions of the latest call of that name, in argument order; for sendMessage these are
 * prepared, progress, success and fail. It throws if the plugin was not called.
 */
const callbacksOf = (name: string) =>
  named(name)
    .at(-1)!
    .filter(value => typeof value === 'function') as Callbacks

beforeEach(() => {
  vi.useFakeTimers()
  Config.platform = 2
  calls = []
  events = []
  // connect answers with the present moment, so a client counts as recently connected unless a
  // test sets an earlier time. Status 0 means that it starts without being logged in.
  answers = {
    getConnectionStatus: 0,
    getUserId: 'me',
    connect: seconds(),
    getConversationInfo: entry(),
    getConversationInfos: '[]',
    getIncommingFriendRequest: '[]',
    getOutgoingFriendRequest: '[]',
  }
  const listen = (handler: (event: { args: unknown[] }) => void) => void (tell = (...args) => handler({ args }))
  usePlugin(
    new Proxy({ listen } as MessagingPlugin, {
      // listen is found on the target and really runs; another name becomes a method that records
      // its call. An answer that is a function is computed from the arguments, and a name without
      // an answer gives an empty text.
      get: (own, name: string) =>
        name in own
          ? own[name as 'listen']
          : (...values: unknown[]) => {
              calls.push([name, ...values])
              const answer = answers[name]
              return typeof answer === 'function' ? answer(...values) : (answer ?? '')
            },
    }),
  )
  qln = new QlnManager()
  // Hooked up before init, so that events raised while starting would be recorded too.
  for (const name of Object.values(EventType))
    qln.eventEmitter.on(name, (...values: unknown[]) => void events.push([name, ...values]))
  qln.init()
  // Forgets what init asked of the plugin; from here on calls holds just what the test itself
  // causes.
  calls = []
})
afterEach(() => vi.useRealTimers())

// A row gives the plugin method, the client call and the arguments expected, without callbacks. It
// pins changes of form and place: 'data:image/png;base64,AAEC' arrives as 'AAEC', a bigint uid as
// text, and createGroup turns ['u2'] into ['u2', 'me']. Where no notice is given the text '""'
// arrives.
test.each<[string, () => unknown, unknown[]]>([
  ['getMessages', () => qln.getMessages(u2, 9), [conv, [], 9, true, 20, '']],
  ['getMessagesEx', () => qln.getMessagesEx([0], [0], 3, false, 5, 'u2', [1]), [[0], [0], [1], 3, false, 5, 'u2']],
  ['getMessagesExV2', () => qln.getMessagesExV2([0], [0], 3, false, 5, 'u2', [1]), [[0], [0], [1], 3, false, 5, 'u2']],
  ['getMessageByUid', () => qln.getMessageByUid(9007199254740993n), ['9007199254740993']],
  ['getRemoteMessages', () => qln.loadRemoteConversationMessages(u2, undefined, 8n, 20), [conv, '8', 20, []]],
  ['searchConversation', () => qln.searchConversation('a'), ['a', [0, 1, 2], [0, 1, 2]]],
  ['getUnreadCount', () => qln.getUnreadCount(), [[0, 1, 2], [0]]],
  ['searchFiles', () => qln.searchFiles('a', null, '', 0, 20), ['a', '', '', '0', 20]],
  ['searchChannel', () => qln.searchChannel('a', false), ['a']],
  ['uploadMedia', () => qln.uploadMedia('a.png', 'data:image/png;base64,AAEC', 1), ['a.png', 'AAEC', 1]],
  ['handleFriendRequest', () => qln.handleFriendRequest('u2', true, 'x'), ['u2', true, 'x']],
  [
    'modifyMyInfo',
    () =>
      qln.modifyMyInfo([
        { type: 0, value: 'a' },
        { type: 1, value: 'b' },
      ]),
    [0, 'a'],
  ],
  [
    'createGroup',
    () => qln.createGroup(null, 2, 'g', null, null, ['u2']),
    ['', 2, 'g', '', '', ['u2', 'me'], '', [0], '""'],
  ],
  ['kickoffMembers', () => qln.kickoffGroupMembers('g', ['u2'], [0]), ['g', ['u2'], [0], '""']],
  ['allowGroupMember', () => qln.allowGroupMembers('g', true, ['u2']), ['g', true, ['u2'], [], '""']],
  ['sendConferenceRequest', () => qln.sendConferenceRequestEx(5n, 'r', 'join', '', 1), ['5', 'r', 'join', '', false]],
])('%s reaches the plugin in its form and order', async (name, call, expected) => {
  await call()
  // Callbacks are filtered out wherever they stand, since some plugin methods take further values
  // after them.
  expect(
    named(name)[0]
      .slice(1)
      .filter(value => typeof value !== 'function'),
  ).toEqual(expected)
})

test('a notice for new members names who invited them', () => {
  qln.addGroupMembers('g', ['u2', 'u3'], null, [0])
  // Index 5 is the fifth argument, the notice. No content was given, so it has to be made from the
  // user's own id, which the fake answers as 'me', and the new members.
  const notice = JSON.parse(named('addMembers')[0][5] as string)
  expect(notice.type).toBe(105)
  expect(JSON.parse(atob(notice.binaryContent))).toMatchObject({ o: 'me', ms: ['u2', 'u3'] })
})

test('a sent message learns its id, state and uid, whether or not its sender listens', () => {
  const message = new Message(u2, new TextMessageContent('hi'))
  qln.connect('me', 'token')
  qln.sendMessage(message)
  // No callbacks were passed to sendMessage, yet these functions must exist and fill in the
  // message.
  const [prepared, , success, fail] = callbacksOf('sendMessage')
  prepared([17, '6'])
  expect(message).toMatchObject({ from: 'me', messageId: 17, timestamp: 6, status: 0 })
  // The uid comes as text and has to end up as a bigint with its last digit intact.
  success(['9007199254740993', 7])
  expect(message).toMatchObject({ status: 1, messageUid: 9007199254740993n, timestamp: 7 })
  // Fired on the same message to cover the failure as well: the status goes from 1 to 2.
  fail(3)
  expect(message.status).toBe(2)
})

test('a sent picture has its address before the sender hears of it', () => {
  const stored = Object.assign(new ImageMessageContent(), { remotePath: '/files/1' })
  // After a success the client reads the message back by its id, and this stored copy is the one
  // with the address. seen is taken inside the success callback, so the test fails if the content
  // is replaced only afterwards.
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
  // Three texts of 9000 characters are too much to go inline. The message then names a local file,
  // and that file must still hold the whole list of three.
  record.setMessages(
    [1n, 2n, 3n].map(messageUid =>
      Object.assign(new Message(u2, new TextMessageContent('x'.repeat(9000))), { messageUid }),
    ),
  )
  qln.sendConversationMessage(u2, record)
  const { localMediaPath } = JSON.parse(named('sendMessage')[0][2] as string)
  expect(JSON.parse(await fileAtHand(localMediaPath)!.text()).ms).toHaveLength(3)
})

test('a change of a conversation is told once it is made, before its caller goes on', () => {
  qln.setConversationTop(u2, 1, () => events.push(['success']))
  // The plugin hasn't confirmed yet, so nothing may be told.
  expect(events).toEqual([])
  // Has to be set before the success callback fires, because the event carries a record read back
  // from the plugin at that moment.
  answers.getConversationInfo = entry({ isTop: 1 })
  callbacksOf('setConversationTop')[0]()
  expect(events).toMatchObject([[EventType.ConversationInfoUpdate, { top: 1 }], ['success']])

  events = []
  // The plugin's record already has an empty draft, so there is neither a write nor an event. A
  // mark that the plugin refuses raises no event either.
  qln.setConversationDraft(u2, '')
  answers.setLastReceivedMessageUnRead = false
  expect(qln.markConversationAsUnread(u2)).toBe(false)
  expect([events, named('setConversationDraft')]).toEqual([[], []])
})

test('until the first connection only what concerns sending, status and presence comes through', () => {
  const image = JSON.stringify(wire(new TextMessageContent('hi')))
  const all = () => {
    events = []
    // The middle entry can't be read as a message and is skipped: three entries give two
    // receiveMsg events further down.
    tell('onReceiveMessage', `[${image},{"content":{}},${image}]`, true)
    tell('onUserInfoUpdate', '[{"uid":"u2"}]')
    tell('onChannelInfoUpdate', '["c"]')
    tell('onFriendRequestUpdate')
    tell('onClearMessage', conv)
    tell('onSendSuccess', image)
    tell('onUserOnlineEvent', '[{"userId":"u2","customState":0,"customText":"","states":[]}]')
    return events.map(([name]) => name)
  }
  expect(all()).toEqual(['msgStatusUpdate', 'onlineEvent'])
  // Held-off events don't even reach the plugin; otherwise onChannelInfoUpdate would have looked
  // up channel 'c'.
  expect(calls).toEqual([])
  tell('onConnectionStatusChange', 1)
  // The same events after status 1. onClearMessage shows up in neither list, as the client makes
  // nothing of it.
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
  // Two marks, the first from the user and the second from u2. Only the first may mark the
  // conversation as unread; both count as received messages.
  const batch = JSON.stringify([wire(mark, { from: 'me' }), wire(mark)])
  qln.connect('me', 'token')
  // Status 1 followed by 2 with no batch in between: the first catching up is still going on, so
  // the batch is passed over.
  tell('onConnectionStatusChange', 1)
  tell('onConnectionStatusChange', 2)
  tell('onReceiveMessage', batch, false)
  expect(named('setLastReceivedMessageUnRead')).toEqual([])
  // This batch arrives while connected, which ends the first catching up. The empty one after it
  // adds nothing, so one mark and two received messages remain.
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

// A week is 604800 seconds, and exactly a week is not yet too long: undefined means told at once.
// The wait is 4 s per 2000 people plus 2 s per ten groups, each rounded. 999 people and 4 groups
// round to 0; 1000 and 5 round up to one each, 6000 ms; 4001 people make two, 8000 ms.
test.each([
  [604_800, 1000, 5, undefined],
  [604_801, 999, 4, 0],
  [604_801, 1000, 5, 6000],
  [604_801, 4001, 0, 8000],
])('%i s after the last connection %i people and %i groups are asked for first', (ago, people, groups, wait) => {
  answers.connect = seconds() - ago
  answers.getMyFriendList = JSON.stringify(Array.from({ length: people }, (_, at) => `f${at}`))
  // An array inside a template literal is joined with commas, so the brackets around it complete a
  // JSON list.
  answers.getConversationInfos = `[${Array.from({ length: groups }, (_, at) => entry({ conversation: { type: 1, target: `g${at}`, line: 0 } }))}]`
  qln.connect('me', 'token')
  tell('onConnectionStatusChange', 1)
  expect(statuses()).toEqual(wait === undefined ? [1] : [])
  // The ids may be spread over several calls, 4001 of them over three, so they are joined before
  // counting.
  expect(named('getUserInfos').flatMap(([, ids]) => ids)).toHaveLength(wait === undefined ? 0 : people)
  // One millisecond short of the wait there must still be silence. A wait of 0 also takes a timer,
  // so it too is told only after the clock moves.
  if (wait) vi.advanceTimersByTime(wait - 1)
  expect(statuses()).toEqual(wait === undefined ? [1] : [])
  vi.advanceTimersByTime(1)
  expect(statuses()).toEqual([1])
})

test('a connection that is lost again before it is reported is never reported', () => {
  // A last connection at 0 is long ago. With 1000 friends the connection is held back for 4 s, and
  // the loss arrives within that time.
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
  // The connection would be told at 4000 ms. The disconnect at 3500 starts a silence until 4500,
  // so the timer runs out inside it and its report joins the queue behind status -1.
  vi.advanceTimersByTime(3500)
  qln.disconnect()
  tell('onConnectionStatusChange', -1)
  // Now at 4499 ms, still silent. At 4500 the queue runs: -1 is told first, and the older report
  // finds itself outdated.
  await vi.advanceTimersByTimeAsync(999)
  expect(statuses()).toEqual([])
  await vi.advanceTimersByTimeAsync(5000)
  expect(statuses()).toEqual([-1])
})

test('a rejected user is disconnected; for a second nothing comes through, then everything in its order', async () => {
  // Without a login before it, a rejection leads to no disconnect.
  tell('onConnectionStatusChange', -3)
  expect(named('disconnect')).toEqual([])
  answers.connect = 0
  answers.getMyFriendList = JSON.stringify(Array.from({ length: 1000 }, (_, at) => `f${at}`))
  qln.connect('me', 'token')
  tell('onConnectionStatusChange', 1)
  vi.advanceTimersByTime(3500)
  // Started before the silence but answered during it, to show that callbacks wait in the same
  // queue as events.
  qln.recallMessage(5n, () => events.push(['recalled']))
  tell('onConnectionStatusChange', -3)
  expect(named('disconnect')).toEqual([['disconnect', false, false]])

  events = []
  tell('onConferenceEvent', 'first')
  // Moves past 4000 ms, when the held-back connection falls due; it is outdated by the rejection
  // and must leave no trace in the list below.
  vi.advanceTimersByTime(600)
  callbacksOf('recall')[0]()
  vi.advanceTimersByTime(399)
  tell('onConferenceEvent', 'last')
  // Lets pending microtasks run, so that anything let through too early would show.
  await Promise.resolve()
  expect(events).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(events).toEqual([
    ['conferenceEvent', 'first'],
    ['recalled'],
    ['recallMsg', 'me', 5n],
    ['conferenceEvent', 'last'],
  ])
})

test('what waits for the end of the second survives one failing reader', async () => {
  const failed: unknown[] = []
  const note = (error: unknown) => void failed.push(error)
  // The test runner listens for uncaught errors and would fail the run. Its listeners are put
  // aside for the one error expected here and put back afterwards.
  const others = process.listeners('uncaughtException')
  process.removeAllListeners('uncaughtException').on('uncaughtException', note)
  qln.eventEmitter.on(EventType.ConnectToServer, () => {
    throw new Error('reader')
  })
  qln.disconnect()
  tell('onConnectToServer', 'host')
  tell('onConferenceEvent', 'later')
  await vi.advanceTimersByTimeAsync(1000)
  // The error is reported outside the test's own call chain. A real timer gives it a turn to
  // arrive before the listeners are restored; a faked one would not fire by itself.
  vi.useRealTimers()
  await new Promise(resolve => setTimeout(resolve))
  process.removeListener('uncaughtException', note)
  for (const other of others) process.on('uncaughtException', other)
  expect(failed).toHaveLength(1)
  expect(events.at(-1)).toEqual(['conferenceEvent', 'later'])
})

test.each<[string, (fail: () => void) => void]>([
  ['searchUser', fail => qln.searchUser('a', 0, 0, undefined, fail)],
  ['getGroupInfoEx', fail => qln.getGroupInfoEx('g', false, undefined, fail)],
])('%s fails only with a code', (name, call) => {
  const fail = vi.fn()
  call(fail)
  // Index 1 is the fail callback. A code of 0 doesn't count as a failure, while 4 is passed on.
  callbacksOf(name)[1](0)
  expect(fail).not.toHaveBeenCalled()
  callbacksOf(name)[1](4)
  expect(fail).toHaveBeenCalledWith(4)
})

test('whom the plugin lacks has a stand-in', () => {
  // An unknown user still has a name and a portrait, whose address carries that name in UTF-8
  // percent encoding.
  expect(qln.getUserInfo('u9')).toMatchObject({
    uid: 'u9',
    displayName: '用户',
    portrait: `${Config.APP_SERVER}/avatar?name=%E7%94%A8%E6%88%B7`,
  })
  expect(qln.getGroupInfo('g9')).toMatchObject({ target: 'g9', portrait: undefined })
  expect(qln.getMessageById(9)).toBeUndefined()
  calls = []
  // An empty id or an empty list is answered without asking the plugin, as the empty calls show.
  expect(qln.getUserInfo('')).toBeInstanceOf(NullUserInfo)
  expect(qln.getUserInfos([])).toEqual([])
  expect(calls).toEqual([])
})

test('portraits without a picture follow the name', () => {
  const made = (displayName: string, portrait: string) => {
    answers.getUserInfo = JSON.stringify({ uid: 'u2', displayName, portrait })
    return qln.getUserInfo('u2').portrait
  }
  expect(made('Li Si', '')).toBe(`${Config.APP_SERVER}/avatar?name=Li%20Si`)
  // A made address that carries an old name is made again for the present one, whereas a real
  // picture stays as it is.
  expect(made('Wu', `${Config.APP_SERVER}/avatar?name=Li`)).toBe(`${Config.APP_SERVER}/avatar?name=Wu`)
  expect(made('Wu', '/files/1')).toBe('/files/1')
})

test('a group without a picture shows its first nine members', () => {
  answers.getGroupInfo = '{"target":"g","portrait":""}'
  answers.getGroupMembers = JSON.stringify(
    Array.from({ length: 12 }, (_, at) => ({ groupId: 'g', memberId: `u${at}` })),
  )
  // Only the first member has a picture. Of the twelve the group shows nine: one by its picture
  // address, then u1 to u8 by name.
  answers.getUserInfos = (ids: string[]) =>
    JSON.stringify(ids.map((uid, at) => ({ uid, displayName: uid, portrait: at ? '' : '/files/1' })))
  const [address, request] = qln.getGroupInfo('g').portrait!.split('?request=')
  expect(address).toBe(`${Config.APP_SERVER}/avatar/group`)
  expect(JSON.parse(decodeURIComponent(request)).members).toEqual([
    { avatarUrl: '/files/1' },
    ...Array.from({ length: 8 }, (_, at) => ({ name: `u${at + 1}` })),
  ])
  answers.getGroupMembers = '[]'
  expect(qln.getGroupInfo('g').portrait).toBeUndefined()
})

test('readers get records of their own, fresh when the plugin has newer ones', () => {
  answers.getGroupMembers = '[{"memberId":"u1","alias":"a"}]'
  // Spoils the record that was handed out. The plugin's text is unchanged for the next read, so a
  // shared record would show the damage.
  qln.getGroupMembers('g')[0].alias = 'spoilt'
  expect(qln.getGroupMembers('g')[0].alias).toBe('a')
  answers.getGroupMembers = '[{"memberId":"u1","alias":"b"}]'
  expect(qln.getGroupMembers('g')[0].alias).toBe('b')
})

// Alone, the friend's alias comes before the display name; in a group the group alias goes first.
// With borrowsName the person's own name is added in brackets, and without any name the id stands
// in angle brackets.
test.each([
  [{ groupAlias: 'in group', friendAlias: 'friend', displayName: 'name' }, 'friend', 'in group'],
  [{ groupAlias: '王总', borrowsName: true, friendAlias: 'friend', displayName: '李明' }, 'friend', '王总（李明）'],
  [{ displayName: 'name' }, 'name', 'name'],
  [{}, '<u2>', '<u2>'],
])('%o is called %s, in a group %s', (names, alone, inGroup) => {
  answers.getUserInfo = JSON.stringify({ uid: 'u2', ...names })
  expect([qln.getUserDisplayName('u2'), qln.getGroupMemberDisplayName('g', 'u2')]).toEqual([alone, inGroup])
  expect(qln.getUserDisplayNameEx({ uid: 'u2', ...names } as UserInfo)).toBe(alone)
})

test('base64 goes through an address and back', () => {
  // '??>>' is 'Pz8+Pg==' in base64, so both + and = have to disappear on the way into an address
  // and come back. The Chinese character and the emoji need UTF-8, since btoa takes no characters
  // above 255.
  for (const text of ['', 'a', '你', '??>>', 'e\u{1F600}']) {
    const base64 = qln.utf8_to_b64(text)
    expect(qln.escape(base64)).toMatch(/^[\w-]*$/)
    expect(qln.b64_to_utf8(qln.unescape(qln.escape(base64)))).toBe(text)
  }
})
