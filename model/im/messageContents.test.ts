/*
 * Sends message contents through their wire form and back, and checks the texts, records and uids
 * that come out. Further tests read whole messages and conversations from JSON, feed in malformed
 * records, and cover platform codes, file names, online states and the markup made from text and
 * emoji. `names` and `again` serve most content tests, while `beforeAll` makes `me` the current
 * user. `Config` is shared by the whole run, so a test that sets a platform code has to mind the
 * ones after it.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import {
  CompositeMessageContent,
  Config,
  Conversation,
  ConversationInfo,
  FileMessageContent,
  MarkUnreadMessageContent,
  Message,
  MessageConfig,
  MessageContents,
  type MessagePayload,
  MessageStatus,
  type Names,
  NullGroupInfo,
  QuoteInfo,
  RecallMessageNotification,
  TextMessageContent,
  UnknownMessageContent,
  UserInfo,
  UserOnlineState,
  b64_to_utf8,
  readMessage,
} from '.'
import * as calls from './callContents'
import { normalize, parser } from './emoji'
import * as groups from './groupNotices'
import { pack } from './long'

const user = (uid: string) => Object.assign(new UserInfo(), { uid, displayName: `名${uid}` })
/**
 * The prefix shows which lookup a text used: 名 for a user's own name, 群 for the name within a
 * group.
 */
const names: Names = {
  getUserId: () => 'me',
  getUserInfo: user,
  getUserInfos: uids => uids.map(user),
  getUserDisplayName: uid => `名${uid}`,
  getGroupMemberDisplayName: (_, uid) => `群${uid}`,
  getGroupInfo: id => new NullGroupInfo(id),
}

beforeAll(() => {
  // `readMessage` logs the JSON of each unknown content, which would fill the output here.
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  Config.device = () => ({ platform: 'android', deviceType: 'phone' })
  Config.getUserId = names.getUserId
})

/**
 * The trip through JSON text matters: it drops unset keys and throws on a bigint left in the
 * payload, as a real transport would. `from` is the sender the decoder is told about.
 */
const again = <T>(content: { encode(): MessagePayload }, from = 'a') =>
  Message.messageContentFromMessagePayload(JSON.parse(JSON.stringify(content.encode())), from) as T

test('a quote keeps all digits of its uid', () => {
  const text = new TextMessageContent('好', 1, ['b'])
  // The uid is 2^53 + 1, which a double would round to 9007199254740992. The digest looks like a
  // quoted uid member; inside JSON its quotes are escaped, so the patterns that add and remove
  // quotes around digits must pass it by.
  text.setQuoteInfo(
    Object.assign(new QuoteInfo(), {
      messageUid: 9007199254740993n,
      userId: 'b',
      userDisplayName: '乙',
      messageDigest: '"u":"12"',
    }),
  )
  // The uid has to stand as a bare integer in the record, without quotes.
  expect(b64_to_utf8(text.encode().binaryContent!)).toContain('{"quote":{"u":9007199254740993,"i":"b"')
  const read = again<TextMessageContent>(text)
  expect(read.quoteInfo).toEqual(text.quoteInfo)
  expect(read.mentionedTargets).toEqual(['b'])
})

test('every registered content survives the wire', () => {
  for (const { contentClazz, type, name } of MessageContents) {
    if (!contentClazz || ['articlesMessageContent', 'unknown'].includes(name)) continue
    const content = new contentClazz()
    // Made without arguments, so the defaults of each class must be enough to encode and decode.
    const read = again<{ type: number }>(content)
    // The name is part of the comparison, so that a failure tells which entry of the table broke.
    expect([name, read.type, read.constructor], name).toEqual([name, type, contentClazz])
    expect(MessageConfig.getMessageContentClazz(type)).toBe(contentClazz)
  }
})

const record = (content: { encode(): MessagePayload }) => b64_to_utf8(content.encode().binaryContent!)

test('each call message says yes in its own way', () => {
  const start = Object.assign(new calls.CallStartMessageContent(), {
    callId: 'c',
    connectTime: 5,
    audioOnly: true,
    targetIds: ['x', 'y'],
  })
  // `audioOnly` travels as 1 here, and `t` repeats the first of the targets in `ts`.
  expect(record(start)).toBe('{"c":5,"s":0,"a":1,"ts":["x","y"],"t":"x"}')
  expect(start.encode().pushData).toBe('{"callId":"c","audioOnly":true,"participants":["x","y"]}')
  expect(again(start)).toMatchObject({ callId: 'c', connectTime: 5, audioOnly: true, targetIds: ['x', 'y'], status: 0 })

  const command = new calls.ConferenceCommandMessageContent('c', 2, '77', false)
  // A false `boolValue` is left out of the record and read back as false. The conference id isn't
  // in the record either, yet it must survive the trip.
  expect(record(command)).toBe('{"t":2,"u":"77"}')
  expect(again(command)).toMatchObject({ conferenceId: 'c', targetUserId: '77', boolValue: false })

  expect(record(new calls.MultiCallOngoingMessageContent('c', 'x', true, ['y']))).toBe(
    '{"initiator":"x","audioOnly":true,"targets":["y"]}',
  )
  expect(again(new calls.ConferenceInviteMessageContent('c', 'x', '例会', '', 9, true, false))).toMatchObject({
    host: 'x',
    startTime: 9,
    audioOnly: true,
    audience: false,
  })
})

test('records of other clients are read as they come', () => {
  // Builds the payload by hand instead of encoding a content, so records can lack keys. `btoa`
  // takes Latin-1 letters alone, which is enough for these; without `json` there is no
  // `binaryContent`.
  const read = (type: number, json?: string) =>
    Message.messageContentFromMessagePayload(
      { type, content: 'c', binaryContent: json && btoa(json) } as MessagePayload,
      'a',
    )
  // Without a list the single `t` becomes the one target; an empty `ts` is still a list and wins
  // over `t`.
  expect(read(400, '{"t":"x"}')).toMatchObject({ targetIds: ['x'], audioOnly: false })
  expect(read(400, '{"ts":[],"t":"x"}')).toMatchObject({ targetIds: [] })
  // A 1 is accepted for yes, but written again as `true`.
  expect(record(read(410, '{"a":1}'))).toBe('{"a":true}')
  // Type 408 can do without a record and takes the call id from `content`; type 407 can't and
  // throws.
  expect(read(408)).toMatchObject({ callId: 'c' })
  expect(() => read(407)).toThrow()
  // A missing name leaves the notice with nothing after its colon, and a link without a title is
  // shown by its address.
  expect(read(110, '{"g":"g","o":"x"}').digest(undefined, names)).toBe('群x修改群名称为：')
  expect(read(8, '{"u":"https://a.com"}').digest(undefined, names)).toBe('https://a.com')
})

test('answers and hang-ups keep all digits of the invitation', () => {
  const uid = 9007199254740993n
  const yes = Object.assign(new calls.CallAnswerMessageContent(), { audioOnly: true, inviteMessageUid: uid })
  // The record of an answer is the bare text `1`, not an object; the invitation's uid goes into
  // `extra`, as an integer with all its digits.
  expect([record(yes), yes.encode().extra]).toEqual(['1', '{"u":9007199254740993}'])
  expect(again(yes)).toMatchObject({ audioOnly: true, inviteMessageUid: uid })
  const bye = Object.assign(new calls.CallByeMessageContent(), { reason: 3 })
  // With no invitation uid set, the push data holds the reason alone.
  expect(bye.encode().pushData).toBe('{"r":3}')
  expect(again(Object.assign(bye, { inviteMsgUid: uid }))).toMatchObject({ reason: 3, inviteMsgUid: uid })
})

test('who was added to a call', () => {
  const added = Object.assign(new calls.CallAddParticipantNotification(), {
    callId: 'c',
    initiator: 'x',
    participants: ['y', 'me'],
  })
  expect(added.encode().pushData).toBe(
    '{"callId":"c","audioOnly":false,"participants":["y","me"],"existParticipants":[]}',
  )
  // The initiator in the record is `x` both times; that the sender is `me` is what turns the
  // inviter into 您. Among the participants `me` becomes 您 in either case.
  const read = (from: string) => again<typeof added>(added, from).digest(new Message(new Conversation(1, 'g')), names)
  expect([read('x'), read('me')]).toEqual(['群x邀请 群y 您 加入了通话', '您邀请 群y 您 加入了通话'])
})

/**
 * All get the same timestamp, so the uid is what tells them apart and orders them.
 */
const message = (uid: bigint, text: string) =>
  Object.assign(new Message(new Conversation(0, 'b'), new TextMessageContent(text)), {
    messageUid: uid,
    from: 'a',
    timestamp: 1_700_000_000_000,
  })

test('a long chat record travels cut, and gives the whole list for a file', () => {
  const record = new CompositeMessageContent()
  record.title = '记录'
  // Given in the order 3, 1, 2, with 27,000 letters of text in all, which is more than the record
  // carries: it keeps uids 1 and 2, in rising order.
  record.setMessages([message(3n, 'c'.repeat(9000)), message(1n, 'a'.repeat(9000)), message(2n, 'b'.repeat(9000))])
  const read = again<CompositeMessageContent>(record)
  expect(read.messages.map(it => it.messageUid)).toEqual([1n, 2n])
  // Decoding the whole list replaces the cut one, and the first letters then show all three
  // messages in order of their uids.
  read._decodeMessages(record.wholeList()!)
  expect(read.messages.map(it => it.messageContent!.digest(undefined, names)[0])).toEqual(['a', 'b', 'c'])
  expect(read.digest()).toBe('[聊天记录]记录')
})

// Each row has a notice by operator `x`, its text when `x` sent it, and its text when the current
// user did. Spaces count, doubled ones too. In the first row the operator is the only one added,
// which reads as joining, not as an invitation.
test.each([
  [new groups.AddGroupMemberNotification('x', ['x']), '群x 加入了群组', '您加入了群组'],
  [new groups.AddGroupMemberNotification('x', ['x', 'y']), '群x邀请: 名x 名y加入了群组', '您邀请: 名x 名y加入了群组'],
  [new groups.KickoffGroupMemberNotification('x', ['y', 'me']), '群x把  名y 您 移除了群组', '您把  名y 您 移除了群组'],
  [new groups.GroupMuteNotificationContent('x', 0), '群x 关闭了全员禁言', '您 关闭了全员禁言'],
  [new groups.GroupJoinTypeNotificationContent('x', 3), '群x', '您'],
  [
    new groups.GroupSetManagerNotificationContent('x', 1, ['y']),
    '群x把  群y 设置为了管理员',
    '您把  群y 设置为了管理员',
  ],
  [
    new groups.AllowGroupMemberNotificationContent('x', 0, ['y']),
    '群x把 群y取消群禁言时发言权限',
    '您把 群y取消群禁言时发言权限',
  ],
  [new groups.ModifyGroupAliasNotification('x', '小x'), '名x修改群昵称为小x', '你修改群昵称为小x'],
])('group notices read as they should', (content, others, self) => {
  // The names within the group are looked up by this id, as `digest` gets no message here.
  content.groupId = 'g'
  expect([
    again<typeof content>(content, 'x').digest(undefined, names),
    again<typeof content>(content, 'me').digest(undefined, names),
  ]).toEqual([others, self])
})

test('a recall notice gives the text back, line breaks too', () => {
  const notice = new RecallMessageNotification('x', 5n)
  // The line break is a real one inside a JSON string, which `JSON.parse` refuses unless it is
  // escaped first.
  notice.extra = '{"s":"x","t":1,"sc":"一\n二","ts":1700000000000}'
  const read = again<RecallMessageNotification>(notice)
  expect(read.originalSearchableContent).toBe('一\n二')
  expect(read.formatNotification(message(1n, ''), names)).toBe('名x撤回了一条消息')
  // 2^63 - 1, the greatest signed 64-bit integer, must come back digit for digit.
  expect(again<MarkUnreadMessageContent>(new MarkUnreadMessageContent(9223372036854775807n)).messageUid).toBe(
    9223372036854775807n,
  )
})

test('messages of the plugin are read, unreadable ones kept when they are stored', () => {
  const json = (type: number, content = {}) =>
    ({
      conversation: { type: 0, conversationType: 0, target: 'b', line: 0 },
      from: 'b',
      content: { type, ...content },
      messageId: '17',
      direction: 1,
      status: 5,
      messageUid: '512',
      timestamp: 0,
      serverTime: 9,
    }) as never
  const text = readMessage(json(1, { searchableContent: '你好' }))!
  // The timestamp of 0 gives way to the `serverTime` of 9.
  expect([text.messageId, text.messageUid, text.timestamp, text.messageContent!.digest(undefined, names)]).toEqual([
    17,
    512n,
    9,
    '你好',
  ])
  expect(readMessage(json(2))!.messageContent).toBeInstanceOf(UnknownMessageContent)
  expect(readMessage(json(31, { binaryContent: '!' }))).toBeUndefined()
  expect(readMessage(undefined)).toBeUndefined()
})

/**
 * A chat record with a single message, whose content type is `ctype` and whose other content keys
 * come from `more`.
 */
const inRecord = (ctype: number, more = {}) => ({
  binaryContent: pack({ ms: [{ uid: '1', type: 0, target: 'b', from: 'a', serverTime: '1', ctype, ...more }] }),
})

// Every row is valid JSON with a value of the wrong kind: a number or an object with a `length`
// where a list belongs, a text where a number does. Such values must be turned down before they
// are used as a size or shown as a text. In the last row the bad record lies inside another one.
test.each<[string, number, Partial<MessagePayload>]>([
  ['a link with numbers for texts', 8, { binaryContent: pack({ d: 1, u: 2 }) }],
  ['a notice with millions of rows', 12, { binaryContent: pack({ datas: 30_000_000 }) }],
  ['a notice whose rows are no records', 12, { binaryContent: pack({ datas: ['a'] }) }],
  ['an article whose title is a list', 13, { binaryContent: pack({ top: { title: ['a'] } }) }],
  ['articles that are a text', 13, { binaryContent: pack({ top: {}, subArticles: 'abc' }) }],
  ['a card with a record for its name', 10, { binaryContent: pack({ t: 0, d: { a: 1 } }) }],
  ['a quote that is a number', 1, { searchableContent: '好', binaryContent: pack({ quote: { u: '5', d: 7 } }) }],
  ['a picture as wide as a text', 3, { content: '{"w":"1e9","h":1}' }],
  ['a film as long as a list', 6, { content: '{"d":[1]}' }],
  ['a place nowhere', 4, { content: '{"lat":{}}' }],
  ['a sticker of no size', 7, { binaryContent: pack({ x: 'a' }) }],
  ['a call record with a text for its times', 400, { binaryContent: pack({ c: 'a' }) }],
  ['a chat record without a list', 11, { binaryContent: pack({ ms: { length: 1e9 } }) }],
  ['a chat record whose text is a number', 11, inRecord(1, { csc: 5 })],
  ['a chat record with a crafted group notice', 11, inRecord(106, { cbc: pack({ ms: 5 }) })],
])('%s is an unknown message', (_, type, content) => {
  const json = {
    conversation: { type: 0, target: 'b', line: 0 },
    from: 'b',
    content: { type, ...content },
    messageId: 1,
    messageUid: '1',
    timestamp: 1,
  }
  // The message itself stays readable, with an unknown content in place of the bad one; an
  // exception or undefined would fail here.
  expect(readMessage(json as never)!.messageContent).toBeInstanceOf(UnknownMessageContent)
})

test('messages of the protocol say by themselves whose they are and whom they mention', () => {
  const read = (fromUser: string, content = {}, type = 0) =>
    readMessage({
      conversation: { type, target: 'b', line: 0 },
      fromUser,
      content: { type: 1, searchableContent: '好', ...content },
      messageId: '512',
      serverTimestamp: '9',
    } as never)!
  Config.platform = 5
  try {
    // In a conversation of type 0 the target becomes the sender `a`, although the JSON names `b`.
    expect(read('a')).toMatchObject({
      conversation: { target: 'a' },
      messageUid: 512n,
      timestamp: 9,
      direction: 1,
      status: MessageStatus.Unread,
    })
    // One's own message keeps its target and isn't counted as a mention.
    expect(read('me', { mentionedType: 2 })).toMatchObject({
      conversation: { target: 'b' },
      direction: 0,
      status: MessageStatus.Sent,
    })
    // For type 1 the target stays `b` whoever writes, and `me` among the mentioned sets the
    // status.
    expect(read('a', { mentionedType: 1, mentionedTarget: ['x', 'me'] }, 1)).toMatchObject({
      conversation: { target: 'b' },
      status: MessageStatus.Mentioned,
    })
    expect(read('a', { type: 3, data: [255, 1] }).messageContent).toMatchObject({ thumbnail: '/wE=' })
  } finally {
    // Put back even after a failed expectation, or later tests would read with platform code 5.
    Config.platform = -1
  }
})

test('conversations are read flat or nested, and compared by what a list shows', () => {
  const read = (json: object) => ConversationInfo.protoConversationToConversationInfo(json as never)
  const flat = read({ conversationType: 1, target: 'g', line: 0 })
  const nested = read({ conversation: { type: 1, target: 'g', line: 0 }, isTop: 1, isSilent: true })
  // What the JSON lacks gets a plain default: 0 for `top` and the timestamp, null for the last
  // message.
  expect([flat.top, nested.top, flat.timestamp, flat.lastMessage]).toEqual([0, 1, 0, null])
  expect(JSON.stringify(flat.conversation)).toBe('{"type":1,"conversationType":1,"target":"g","line":0}')
  // They count as equal although `top` is 0 in one and 1 in the other; a draft makes them differ.
  expect(ConversationInfo.equals(flat, nested)).toBe(true)
  expect(ConversationInfo.equals(flat, Object.assign(nested, { draft: '稿' }))).toBe(false)
})

test('the platform code is asked of the device once it is known', () => {
  const code = (platform: string, deviceType: string) => {
    // Back to -1 before each call, so that the device is asked again and no earlier code stands.
    Config.platform = -1
    Config.device = () => ({ platform, deviceType })
    return Config.getQLNPlatform()
  }
  // A pad has a code of its own on iOS and Android, while Windows stays 3 with either kind; an
  // empty platform gives 0.
  expect([
    code('ios', 'phone'),
    code('ios', 'pad'),
    code('android', 'pad'),
    code('', 'phone'),
    code('windows', 'pad'),
    code('android', 'phone'),
  ]).toEqual([1, 8, 9, 0, 3, 2])
})

test('files are named by what was picked or where they lie', () => {
  const picked = new FileMessageContent({ path: 'local://1/表.xlsx', name: '表.xlsx', size: 12 })
  expect(again<FileMessageContent>(picked)).toMatchObject({ name: '表.xlsx', size: 12 })
  // With an address alone the name is the last part of its path, and the size is 0.
  expect(new FileMessageContent(undefined, 'https://x/a/b.pdf')).toMatchObject({ name: 'b.pdf', size: 0 })
})

const link = (href: string, shown = href) => `<a href="${href}" target="_blank" rel="noopener noreferrer">${shown}</a>`
/**
 * The picture is named by the hex code points of the emoji, joined with hyphens.
 */
const emoji = (text: string, file: string) =>
  `<img class="emoji" draggable="false" alt="${text}" src="/emoji/${file}.svg">`

// Addresses end where Chinese text or punctuation begins, and their `&` is escaped in both the
// `href` and the shown text. File names such as `a.zip` and schemes such as `ftp:` stay text. For
// pictures the variation selector is dropped from the name, so ❤️ is `2764`, while the joiner
// `200d` stays in a family. Signs like © and → remain characters.
test.each([
  ['<b>1 & 2</b>', '&lt;b&gt;1 &amp; 2&lt;/b&gt;'],
  ['见https://a.com/x?a=1&b=2，好', `见${link('https://a.com/x?a=1&amp;b=2')}，好`],
  ['会议链接https://a.com/j/123请准时参加', `会议链接${link('https://a.com/j/123')}请准时参加`],
  [
    '请看www.a.com或写信到a@b.com谢谢',
    `请看${link('http://www.a.com', 'www.a.com')}或写信到${link('mailto:a@b.com', 'a@b.com')}谢谢`,
  ],
  ['附件.zip 会议录像.mov a.zip readme.md', '附件.zip 会议录像.mov a.zip readme.md'],
  [
    '{"u":"https://a.com/x","onclick=":1}',
    `{&quot;u&quot;:&quot;${link('https://a.com/x')}&quot;,&quot;onclick=&quot;:1}`,
  ],
  ['javascript:alert(1) ftp://a.com/x', 'javascript:alert(1) ftp://a.com/x'],
  ['好😁✅', `好${emoji('😁', '1f601')}${emoji('✅', '2705')}`],
  ['❤️👍🏽', emoji('❤️', '2764') + emoji('👍🏽', '1f44d-1f3fd')],
  ['👨‍👩‍👧🇨🇳1️⃣', emoji('👨‍👩‍👧', '1f468-200d-1f469-200d-1f467') + emoji('🇨🇳', '1f1e8-1f1f3') + emoji('1️⃣', '31-20e3')],
  ['©2024 → 1#', '©2024 → 1#'],
])('%s becomes safe markup', (text, markup) => expect(parser(text)).toBe(markup))

// After 200 pictures the rest stay characters, which bounds the markup one text can produce.
test('of thousands of emoji some become pictures', () =>
  expect(parser('好😁'.repeat(15_000)).match(/<img/g)).toHaveLength(200))

test('emoji of older clients become characters', () => {
  expect(normalize('<span class="emoji emoji1f600"></span>!<span class="emoji emoji1f6001"></span>')).toBe('😀!😀')
  // A class with two spaces doesn't match, and d800 is half a surrogate pair and no character, so
  // both spans stay as they were.
  expect(normalize('<span class="emoji  emoji1f600"></span><span class="emoji emojid800"></span>')).toBe(
    '<span class="emoji  emoji1f600"></span><span class="emoji emojid800"></span>',
  )
  expect(normalize()).toBe('')
})

test('online states read as a text', () => {
  const state = (...clients: [platform: number, state: number][]) =>
    new UserOnlineState(
      'a',
      undefined,
      clients.map(([platform, state]) => ({ platform, state, lastSeen: 0 })),
    ).desc()
  // State 0 reads as online, and those platforms are listed together. State 1 gives a text for
  // Android alone but none for Windows, and is passed over when another client is online.
  expect([state([1, 0], [3, 0]), state([3, 1]), state([2, 1]), state([1, 1], [5, 0])]).toEqual([
    'iOS Windows 在线',
    '',
    'Android 不久前在线',
    'Web 在线',
  ])
})
