import { expect, test } from 'vitest'
import { again, names, readAsMe, record } from '~/tests/messageContents'
import { Message, MessageConfig, MessageContents, type MessagePayload, readMessage, UnknownMessageContent } from '.'
import { pack } from './long'

readAsMe()

test('every registered content survives the wire', () => {
  for (const { contentClazz, type, name } of MessageContents) {
    if (!contentClazz || ['articlesMessageContent', 'unknown'].includes(name)) continue
    const content = new contentClazz()
    const read = again<{ type: number }>(content)
    expect([name, read.type, read.constructor], name).toEqual([name, type, contentClazz])
    expect(MessageConfig.getMessageContentClazz(type)).toBe(contentClazz)
  }
})

test('records of other clients are read as they come', () => {
  const read = (type: number, json?: string) =>
    Message.messageContentFromMessagePayload(
      { type, content: 'c', binaryContent: json && btoa(json) } as MessagePayload,
      'a',
    )
  expect(read(400, '{"t":"x"}')).toMatchObject({ targetIds: ['x'], audioOnly: false })
  expect(read(400, '{"ts":[],"t":"x"}')).toMatchObject({ targetIds: [] })
  expect(record(read(410, '{"a":1}'))).toBe('{"a":true}')
  expect(read(408)).toMatchObject({ callId: 'c' })
  expect(() => read(407)).toThrow()
  expect(read(110, '{"g":"g","o":"x"}').digest(undefined, names)).toBe('群x修改群名称为：')
  expect(read(8, '{"u":"https://a.com"}').digest(undefined, names)).toBe('https://a.com')
})

const inRecord = (ctype: number, more = {}) => ({
  binaryContent: pack({ ms: [{ uid: '1', type: 0, target: 'b', from: 'a', serverTime: '1', ctype, ...more }] }),
})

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
  expect(readMessage(json as never)!.messageContent).toBeInstanceOf(UnknownMessageContent)
})
