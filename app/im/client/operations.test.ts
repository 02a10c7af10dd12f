/*
 * Checks what the client's operations send to the plugin and what becomes of its answers. A table
 * of calls covers the form and order of the arguments. The other tests play the plugin's part:
 * they set `answers` and run the recorded callbacks by hand. `named` gives the recorded calls of
 * one plugin method, each with the method's name as its first element.
 */
import { expect, test, vi } from 'vitest'
import { EventType } from '~/model/im'
import { answers, callbacksOf, conv, entry, events, named, qln, u2, useClients } from '~/tests/imClient'

useClients()

// 9007199254740993 is 2 to the 53rd plus 1, which a number can't hold exactly, so it has to arrive
// as text.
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
  // Callbacks are taken out wherever they stand, as some plugin methods have further arguments
  // behind them, such as the types in getRemoteMessages.
  expect(
    named(name)[0]
      .slice(1)
      .filter(value => typeof value !== 'function'),
  ).toEqual(expected)
})

test('a notice for new members names who invited them', () => {
  qln.addGroupMembers('g', ['u2', 'u3'], null, [0])
  // Index 5 is the fifth argument, as the method's name stands at 0.
  const notice = JSON.parse(named('addMembers')[0][5] as string)
  expect(notice.type).toBe(105)
  expect(JSON.parse(atob(notice.binaryContent))).toMatchObject({ o: 'me', ms: ['u2', 'u3'] })
})

test('a change of a conversation is told once it is made, before its caller goes on', () => {
  qln.setConversationTop(u2, 1, () => events.push(['success']))
  expect(events).toEqual([])
  // Set only after the call, so top: 1 in the event proves that the conversation is read once the
  // plugin reports success.
  answers.getConversationInfo = entry({ isTop: 1 })
  callbacksOf('setConversationTop')[0]()
  expect(events).toMatchObject([[EventType.ConversationInfoUpdate, { top: 1 }], ['success']])

  events.length = 0
  qln.setConversationDraft(u2, '')
  // False from the plugin means that nothing has changed: no event is sent, and the caller gets
  // false.
  answers.setLastReceivedMessageUnRead = false
  expect(qln.markConversationAsUnread(u2)).toBe(false)
  expect([events, named('setConversationDraft')]).toEqual([[], []])
})

test.each<[string, (fail: () => void) => void]>([
  ['searchUser', fail => qln.searchUser('a', 0, 0, undefined, fail)],
  ['getGroupInfoEx', fail => qln.getGroupInfoEx('g', false, undefined, fail)],
])('%s fails only with a code', (name, call) => {
  const fail = vi.fn()
  call(fail)
  // The second callback is the one for failure. Its code 0 is swallowed, while 4 gets through.
  callbacksOf(name)[1](0)
  expect(fail).not.toHaveBeenCalled()
  callbacksOf(name)[1](4)
  expect(fail).toHaveBeenCalledWith(4)
})

test('readers get records of their own, fresh when the plugin has newer ones', () => {
  answers.getGroupMembers = '[{"memberId":"u1","alias":"a"}]'
  // Spoils the returned record only. Were the kept JSON itself handed out, the same text would
  // give 'spoilt' again.
  qln.getGroupMembers('g')[0].alias = 'spoilt'
  expect(qln.getGroupMembers('g')[0].alias).toBe('a')
  answers.getGroupMembers = '[{"memberId":"u1","alias":"b"}]'
  expect(qln.getGroupMembers('g')[0].alias).toBe('b')
})
