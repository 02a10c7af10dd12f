/*
 * Checks how conversation entries of either shape are read, and which differences count when two
 * are compared.
 */
import { expect, test } from 'vitest'
import { ConversationInfo } from '.'

test('conversations are read flat or nested, and compared by what a list shows', () => {
  const read = (json: object) => ConversationInfo.protoConversationToConversationInfo(json as never)
  const flat = read({ conversationType: 1, target: 'g', line: 0 })
  const nested = read({ conversation: { type: 1, target: 'g', line: 0 }, isTop: 1, isSilent: true })
  // The flat entry names none of these fields, so the defaults show.
  expect([flat.top, nested.top, flat.timestamp, flat.lastMessage]).toEqual([0, 1, 0, null])
  expect(JSON.stringify(flat.conversation)).toBe('{"type":1,"conversationType":1,"target":"g","line":0}')
  // Equal although one is pinned and silent: neither is compared.
  expect(ConversationInfo.equals(flat, nested)).toBe(true)
  expect(ConversationInfo.equals(flat, Object.assign(nested, { draft: '稿' }))).toBe(false)
})
