/*
 * Checks that message contents survive being encoded, turned into JSON and decoded, and that the
 * texts made from them read as expected. The setup replaces the device and the name lookups with
 * fixed ones, so expected strings can be spelled out. Most tests send a content through one
 * round-trip helper and compare what comes back. Files written during encoding land in a shared
 * array, which the chat record test reads.
 */
import { beforeAll, expect, test } from 'vitest'
import {
  CompositeMessageContent,
  Config,
  Conversation,
  type Directory,
  FileMessageContent,
  MarkUnreadMessageContent,
  Message,
  MessageConfig,
  MessageContents,
  type MessagePayload,
  QuoteInfo,
  RecallMessageNotification,
  TextMessageContent,
  UnknownMessageContent,
  useDirectory,
  UserInfo,
  UserOnlineState,
  b64_to_utf8,
  readMessage,
} from '.'
import { normalize, parser } from './emoji'
import * as groups from './groupNotices'

/**
 * Filled by writeFile below and never emptied, so a test that counts its entries also counts files
 * written by earlier tests.
 */
const files: { name: string; text: string }[] = []
const user = (uid: string) => Object.assign(new UserInfo(), { uid, displayName: `名${uid}` })

beforeAll(() => {
  Config.device = () => ({ platform: 'android', deviceType: 'phone' })
  // Only the lookups these tests need are given, hence the cast. A content that asks for another
  // one, such as getGroupInfo, would fail with a call on undefined.
  useDirectory({
    getUserId: () => 'me',
    getUserInfo: (uid: string) => user(uid),
    getUserInfos: (uids: string[]) => uids.map(user),
    // The prefix tells which lookup made a text: 名 stands before a user's own name, 群 before the
    // name in a group.
    getUserDisplayName: (uid: string) => `名${uid}`,
    getGroupMemberDisplayName: (_: string, uid: string) => `群${uid}`,
    writeFile(name: string, text: string) {
      files.push({ name, text })
      return { path: `local://1/${name}`, name, size: text.length }
    },
  } as unknown as Directory)
})

/**
 * Encodes, passes the payload through JSON and decodes it as sent by `from`. The JSON step
 * matters: it drops undefined fields and throws on a bigint, as a real transfer would. The default
 * sender differs from the user id 'me'.
 */
const again = <T>(content: { encode(): MessagePayload }, from = 'a') =>
  Message.messageContentFromMessagePayload(JSON.parse(JSON.stringify(content.encode())), from) as T

test('a quote keeps all digits of its uid', () => {
  const text = new TextMessageContent('好', 1, ['b'])
  // The uid is 2^53 + 1, the first whole number a double can't hold: as a Number it would become
  // 9007199254740992. The digest holds text that looks like a quoted uid and has to stay text.
  text.setQuoteInfo(Object.assign(new QuoteInfo(), { messageUid: 9007199254740993n, userId: 'b', userDisplayName: '乙', messageDigest: '"u":"12"' }))
  // The uid must stand in the JSON as bare digits, without quotes.
  expect(b64_to_utf8(text.encode().binaryContent!)).toContain('{"quote":{"u":9007199254740993,"i":"b"')
  const read = again<TextMessageContent>(text)
  expect(read.quoteInfo).toEqual(text.quoteInfo)
  expect(read.mentionedTargets).toEqual(['b'])
})

test('every registered content survives the wire', () => {
  for (const { contentClazz, type, name } of MessageContents) {
    if (!contentClazz || ['articlesMessageContent', 'unknown'].includes(name)) continue
    // Built without arguments, so each registered class that isn't skipped needs a constructor
    // that works with none.
    const content = new contentClazz()
    const read = again<{ type: number }>(content)
    // The name stands on both sides only so that a failure shows which content broke.
    expect([name, read.type, read.constructor], name).toEqual([name, type, contentClazz])
    expect(MessageConfig.getMessageContentClazz(type)).toBe(contentClazz)
  }
})

const message = (uid: bigint, text: string) =>
  Object.assign(new Message(new Conversation(0, 'b'), new TextMessageContent(text)), { messageUid: uid, from: 'a', timestamp: 1_700_000_000_000 })

test('a long chat record travels cut, with the whole list in a file', () => {
  const record = new CompositeMessageContent()
  record.title = '记录'
  // Given in the order 3, 1, 2 to show that the uid decides the order. At 9000 letters each, two
  // messages fit into the payload and the third is left out.
  record.setMessages([message(3n, 'c'.repeat(9000)), message(1n, 'a'.repeat(9000)), message(2n, 'b'.repeat(9000))])
  const read = again<CompositeMessageContent>(record)
  expect(read.messages.map(it => it.messageUid)).toEqual([1n, 2n])
  record.encode()
  // The record has been encoded twice by now, once in the round trip and once above, yet only one
  // file may exist.
  expect(files).toHaveLength(1)
  // Decoding the file's text replaces the cut list with the whole one; the first letter of each
  // digest identifies its message.
  read._decodeMessages(files[0].text)
  expect(read.messages.map(it => it.messageContent!.digest()[0])).toEqual(['a', 'b', 'c'])
  expect(read.digest()).toBe('[聊天记录]记录')
})

test.each([
  [new groups.AddGroupMemberNotification('x', ['x']), '群x 加入了群组', '您加入了群组'],
  [new groups.AddGroupMemberNotification('x', ['x', 'y']), '群x邀请: 名x 名y加入了群组', '您邀请: 名x 名y加入了群组'],
  [new groups.KickoffGroupMemberNotification('x', ['y', 'me']), '群x把  名y 您 移除了群组', '您把  名y 您 移除了群组'],
  [new groups.GroupMuteNotificationContent('x', 0), '群x 关闭了全员禁言', '您 关闭了全员禁言'],
  [new groups.GroupJoinTypeNotificationContent('x', 3), '群x', '您'],
  [new groups.GroupSetManagerNotificationContent('x', 1, ['y']), '群x把  群y 设置为了管理员', '您把  群y 设置为了管理员'],
  [new groups.AllowGroupMemberNotificationContent('x', 0, ['y']), '群x把 群y取消群禁言时发言权限', '您把 群y取消群禁言时发言权限'],
  [new groups.ModifyGroupAliasNotification('x', '小x'), '名x修改群昵称为小x', '你修改群昵称为小x'],
])('group notices read as they should', (content, others, self) => {
  // The constructors take no group id, and names in a group are looked up by it.
  content.groupId = 'g'
  expect([again<typeof content>(content, 'x').digest(), again<typeof content>(content, 'me').digest()]).toEqual([others, self])
})

test('a recall notice gives the text back, line breaks too', () => {
  const notice = new RecallMessageNotification('x', 5n)
  // The line break is a real one inside a JSON string, which JSON.parse refuses, so the reader has
  // to cope with it.
  notice.extra = '{"s":"x","t":1,"sc":"一\n二","ts":1700000000000}'
  const read = again<RecallMessageNotification>(notice)
  expect(read.originalSearchableContent).toBe('一\n二')
  expect(read.formatNotification(message(1n, ''))).toBe('名x撤回了一条消息')
  // The largest signed 64-bit integer, far beyond what a Number holds exactly.
  expect(again<MarkUnreadMessageContent>(new MarkUnreadMessageContent(9223372036854775807n)).messageUid).toBe(9223372036854775807n)
})

test('messages of the plugin are read, unreadable ones kept when they are stored', () => {
  // Ids come as decimal strings, and the timestamp is 0, so the expected 9 can only come from
  // serverTime.
  const json = (type: number, content = {}) =>
    ({ conversation: { type: 0, conversationType: 0, target: 'b', line: 0 }, from: 'b', content: { type, ...content }, messageId: '17', direction: 1, status: 5, messageUid: '512', timestamp: 0, serverTime: 9 }) as never
  const text = readMessage(json(1, { searchableContent: '你好' }))!
  expect([text.messageId, text.messageUid, text.timestamp, text.messageContent!.digest()]).toEqual([17, 512n, 9, '你好'])
  // Without a usable payload the message itself stays and only its content becomes unknown; in the
  // next case the whole message is dropped.
  expect(readMessage(json(2))!.messageContent).toBeInstanceOf(UnknownMessageContent)
  expect(readMessage(json(31, { binaryContent: '!' }))).toBeUndefined()
  expect(readMessage(undefined)).toBeUndefined()
})

test('files are named by what was picked or where they lie', () => {
  const picked = new FileMessageContent({ path: 'local://1/表.xlsx', name: '表.xlsx', size: 12 })
  expect(again<FileMessageContent>(picked)).toMatchObject({ name: '表.xlsx', size: 12 })
  // With only a remote address, the name is its last path segment and the size is 0.
  expect(new FileMessageContent(undefined, 'https://x/a/b.pdf')).toMatchObject({ name: 'b.pdf', size: 0 })
})

test('texts become safe markup', () => {
  expect(parser('<b>1 & 2</b>')).toBe('&lt;b&gt;1 &amp; 2&lt;/b&gt;')
  expect(parser('看 https://a.com/x?a=1&b="2 好')).toContain('<a href="https://a.com/x?a=1&amp;b=&quot;2" target="_blank"')
  expect(parser('javascript:alert(1)')).not.toContain('<a')
  expect(parser('😁')).toBe('<img class="emoji" draggable="false" alt="😁" src="/emoji/1f601.svg">')
  expect(parser('©2024')).toBe('©2024')
  expect(normalize('<span class="emoji emoji1f600"></span>!')).toBe('😀!')
})

test('online states read as a text', () => {
  // Each pair is a platform and its state. Clients in state 0 are listed as online and win over
  // those in state 1; state 1 alone gives a text for platform 2 but none for platform 3.
  const state = (...clients: [platform: number, state: number][]) =>
    new UserOnlineState('a', undefined, clients.map(([platform, state]) => ({ platform, state, lastSeen: 0 }))).desc()
  expect([state([1, 0], [3, 0]), state([3, 1]), state([2, 1]), state([1, 1], [5, 0])]).toEqual(['iOS Windows 在线', '', 'Android 不久前在线', 'Web 在线'])
})
