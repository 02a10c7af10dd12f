/*
 * Feeds frames of the office into a real inbox on real records in memory, and checks what the
 * records then hold and which events were raised. Most tests send batches to one group in which
 * 'me' is the user, and read back unread counts, message times or members. Records, inbox and
 * event list are made anew before each test, so no test depends on another.
 */
import { beforeEach, expect, test } from 'vitest'
import { CallStartMessageContent } from '~/model/im/callContents'
import { UserSettingScope } from '~/model/im/constants'
import { KickoffGroupMemberNotification } from '~/model/im/groupNotices'
import { readCall, withOutcome } from '~/model/im/callMembers'
import type { Say, Welcome, WireMessage, WirePayload } from '~/model/im/wire'
import { createInbox, type Inbox } from './inbox'
import { createLocalRecords, type LocalRecords } from './localRecords'

let local: LocalRecords
let inbox: Inbox
let events: string[]

beforeEach(() => {
  events = []
  local = createLocalRecords()
  local.clear('me')
  // Only names of events are kept, so the tests see which were raised and in what order, not what
  // they carried.
  inbox = createInbox(local, name => events.push(name))
})

const group = { type: 1, target: 'g', line: 0 }
/**
 * The time is also the uid and the text, so '7' in a change means the message sent at 7.
 */
const message = (time: number, content: Partial<WirePayload> = {}, from = 'a'): WireMessage => ({
  uid: String(time),
  time,
  from,
  conversation: group,
  content: { type: 1, searchableContent: `${time}`, ...content },
})
/**
 * Sent as if the device had caught up; otherwise new messages would raise no event.
 */
const batch = (messages: WireMessage[], changes: Extract<Say, { say: 'batch' }>['changes'] = []) =>
  inbox.said({ say: 'batch', messages, changes, position: messages.at(-1)?.time ?? 0, more: false }, false)
/**
 * The order is plain unread, mentions of the user, mentions of everybody.
 */
const unread = () => Object.values(local.unread(local.chat(group)))
const times = () => local.chat(group).list.map(({ time }) => time)
/**
 * The list of settings counts as whole, so a test that leaves it empty takes back all settings
 * that the office has heard of.
 */
const welcome = (more: Partial<Welcome>): Welcome => ({
  userId: 'me',
  serverTime: 1000,
  position: 1000,
  receipts: true,
  ice: [],
  users: [],
  groups: [],
  members: {},
  friends: [],
  settings: [],
  reads: [],
  calls: [],
  pushKey: '',
  more: false,
  ...more,
})

test('an unread message counts once, and no longer when it is recalled, deleted or read elsewhere', () => {
  batch([
    message(1),
    message(2, { mentionedType: 1, mentionedTargets: ['me'] }),
    message(3, { mentionedType: 1, mentionedTargets: ['b'] }),
    message(4, { mentionedType: 2 }),
    message(5, { type: 110 }),
    message(6, {}, 'me'),
    message(7),
  ])
  // Each message counts in one place: 1, 3 and 7 are plain, as 3 mentions somebody else, 2
  // mentions the user and 4 everybody. Number 5 has a type that doesn't count, and 6 is the user's
  // own.
  expect(unread()).toEqual([3, 1, 1])
  batch(
    [],
    [
      { kind: 'recalled', operator: 'a', message: message(2, { type: 80 }) },
      { kind: 'deleted', uid: '7' },
    ],
  )
  expect(unread()).toEqual([2, 0, 1])
  inbox.said({ say: 'reads', conversation: group, reads: [['me', 3]] }, false)
  expect(unread()).toEqual([0, 0, 1])
  // The mark may also go back: at 0, messages 1 and 3 are unread again, while the recalled and the
  // deleted one stay out.
  inbox.said({ say: 'reads', conversation: group, reads: [['me', 0]] }, false)
  expect(unread()).toEqual([2, 0, 1])
})

test('after a long absence the newest messages replace the old ones; unsent ones and what was deleted here keep their say', () => {
  batch([message(1), message(2)])
  local.deleteHere(local.uids().get('2')!)
  local.addMessage({ ...local.keptOf(message(3, {}, 'me')), uid: '', key: 'k', status: 0 })
  local.addMessage({ ...local.keptOf(message(4, {}, 'me')), uid: '', key: 'lost answer', status: 2 })
  const messages = [message(2), message(90), { ...message(91, {}, 'me'), key: 'lost answer' }, message(92)]
  const chat = {
    conversation: group,
    readTime: 50,
    messages,
    unread: { unread: 70, unreadMention: 1, unreadMentionAll: 0 },
    reads: [],
  }
  inbox.said({ say: 'chats', chats: [chat], users: [], groups: [], members: {} }, false)
  // Message 1 had a uid and made way; 2 comes again but was deleted here. The one with the key
  // 'lost answer' is recognised as sent and takes its place at 91 with status 1. The one still
  // unsent moves from 3 to 92, behind the newest.
  expect(times()).toEqual([90, 91, 92, 92])
  expect(local.chat(group).list.map(({ status }) => status)).toEqual([5, 1, 5, 0])
  // More than the device holds are unread.
  expect(unread()).toEqual([70, 1, 0])
  // Only 90 and 92 are unread among those held here, yet the office's 70 stands, and a new message
  // adds to it.
  batch([message(93)])
  expect(unread()).toEqual([71, 1, 0])
})

test('records raise an event only when they change, so that reads behind it end', () => {
  const user = {
    uid: 'a',
    name: 'a',
    displayName: '甲',
    portrait: '',
    gender: 0,
    mobile: '',
    email: '',
    extra: '',
    type: 0,
    deleted: 0,
    updateDt: 1,
  }
  const frames: Parameters<Inbox['said']>[0][] = [
    { say: 'users', users: [user] },
    {
      say: 'members',
      groupId: 'g',
      members: [{ groupId: 'g', memberId: 'a', alias: '', extra: '', type: 0, createDt: 1, updateDt: 1 }],
    },
    { say: 'friends', friends: ['a'] },
    { say: 'setting', settings: [{ scope: 3, key: '1-0-g', value: '1' }] },
    { say: 'reads', conversation: group, reads: [['a', 5]] },
  ]
  for (const frame of frames) {
    // Copies, so that the second round brings equal values in other objects: a comparison by
    // identity would take them for changes and raise each event twice.
    inbox.said(structuredClone(frame), false)
    inbox.said(structuredClone(frame), false)
  }
  expect(events).toEqual([
    'onUserInfoUpdate',
    'onGroupMembersUpdate',
    'onFriendListUpdate',
    'onSettingUpdate',
    'onMessageRead',
  ])
})

test('settings taken back on another device are gone; what the office has not heard of yet stays', () => {
  local.putSetting({ scope: 3, key: '1-0-g', value: '1' })
  local.putSetting({ scope: 19, key: '1-0-g', value: 'neu', untold: true })
  // The welcome lacks scope 3, so the pin is emptied. For scope 19 it brings 'alt', which is
  // passed over because the local value is still untold.
  inbox.welcome(welcome({ settings: [{ scope: 19, key: '1-0-g', value: 'alt' }] }))
  expect(local.entryOf(local.chat(group))).toMatchObject({ isTop: 0, draft: 'neu' })
})

test('a group that the user left is gone from the list until somebody adds them again', () => {
  // Somebody else's leaving doesn't touch the conversation; only the same notice from the user
  // ends it.
  batch([message(1), message(2, { type: 107 }, 'b')])
  expect(local.chatsOf([], []).filter(local.isListed)).toHaveLength(1)
  local.putSetting({ scope: UserSettingScope.ConversationDraft, key: '1-0-g', value: '没说完' })
  batch([message(3, { type: 107 }, 'me')])
  // Neither asking for the chat again nor the draft left in the settings may put it back on the
  // list.
  local.chat(group)
  expect(local.chatsOf([], []).filter(local.isListed)).toHaveLength(0)
  batch([message(4, { type: 105 })])
  expect(times()).toEqual([4])
})

const member = (memberId: string, createDt: number) => ({
  groupId: 'g',
  memberId,
  alias: '',
  extra: '',
  type: 0,
  createDt,
  updateDt: createDt,
})
const removal = (time: number, who: string) => message(time, new KickoffGroupMemberNotification('b', [who]).encode())
// The number is how many members remain: once the user is out, the whole list goes. They joined at
// 2, so a removal at 5 counts, while one at 1 is older than their membership and is passed over.
test.each([
  ['the user was removed', removal(5, 'me'), 0],
  ['the group was dissolved', message(5, { type: 108 }), 0],
  ['somebody else was removed', removal(5, 'c'), 2],
  ['the user was removed, and added again since', removal(1, 'me'), 2],
])('members on this device when %s', (_, notice, left) => {
  local.putMembers('g', [member('me', 2), member('b', 2)])
  batch([notice])
  expect(local.membersOf('g')).toHaveLength(left)
})

test('a call that goes on without the user has ended for them', () => {
  const opened = withOutcome(
    Object.assign(new CallStartMessageContent(), { callId: 'call', targetIds: ['me'] }).encode(),
    1000,
  )
  local.putMembers('g', [member('me', 1), member('b', 1)])
  batch([message(900, opened)])
  batch([removal(4700, 'me')])
  // The end is taken from the last message of the chat, here the removal: its 4700 comes out as
  // 4000. The connect time stays as it was.
  expect(readCall(local.chat(group).list[0])).toMatchObject({ status: 2, connectTime: 1000, endTime: 4000 })
})

test('a group hears of its changed members alone', () => {
  // The members must be known first, since a change to a group without any is ignored. Changes are
  // merged by id: 'b' is replaced in its place, 'c' is added and 'me' is taken out.
  local.putMembers('g', [member('me', 1), member('b', 1)])
  inbox.said(
    { say: 'membership', groupId: 'g', members: [{ ...member('b', 1), alias: '老王' }, member('c', 2)], gone: [] },
    false,
  )
  inbox.said({ say: 'membership', groupId: 'g', members: [], gone: ['me'] }, false)
  expect(local.membersOf('g').map(({ memberId, alias }) => memberId + alias)).toEqual(['b老王', 'c'])
})

test('the call engine hears of all call messages, the app of the stored ones', () => {
  const heard: number[] = []
  inbox.listenToCalls(call => heard.push(call.content.type))
  batch([message(1, { type: 403 })])
  expect(events).toEqual([])
  batch([message(2, { type: 400 }), message(3, { type: 91 })])
  // Type 403 is not stored and reaches the call engine alone; 400 is stored and reaches both. Type
  // 91 is no call, and shares one event with 400 because they came in one batch.
  expect([heard, events]).toEqual([[403, 400], ['onReceiveMessage']])
})
