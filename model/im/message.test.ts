/*
 * Feeds `readMessage` the two JSON shapes it tells apart by platform code and checks the messages
 * that come out. The first test uses the shape with `messageUid` and a store id; the second sets
 * the code to 5 for the shape where `fromUser` and the mentions decide direction, conversation and
 * status.
 */
import { expect, test } from 'vitest'
import { names, readAsMe } from '~/tests/messageContents'
import { Config, MessageStatus, readMessage, UnknownMessageContent } from '.'

readAsMe()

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
  // Ids arrive as texts and become a number and a bigint; a `timestamp` of 0 gives way to the
  // `serverTime` of 9.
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
    expect(read('a')).toMatchObject({
      conversation: { target: 'a' },
      messageUid: 512n,
      timestamp: 9,
      direction: 1,
      status: MessageStatus.Unread,
    })
    // One's own message stays `Sent`, even when it mentions everybody.
    expect(read('me', { mentionedType: 2 })).toMatchObject({
      conversation: { target: 'b' },
      direction: 0,
      status: MessageStatus.Sent,
    })
    expect(read('a', { mentionedType: 1, mentionedTarget: ['x', 'me'] }, 1)).toMatchObject({
      conversation: { target: 'b' },
      status: MessageStatus.Mentioned,
    })
    // The bytes 255 and 1 become the base64 text `/wE=`, which the picture takes as its thumbnail.
    expect(read('a', { type: 3, data: [255, 1] }).messageContent).toMatchObject({ thumbnail: '/wE=' })
  } finally {
    // Put back even when an expectation fails, since `Config` is shared.
    Config.platform = -1
  }
})
