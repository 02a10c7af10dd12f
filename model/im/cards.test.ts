import { expect, test } from 'vitest'
import { again, message, names } from '~/tests/messageContents'
import { CompositeMessageContent } from '.'

test('a long chat record travels cut, and gives the whole list for a file', () => {
  const record = new CompositeMessageContent()
  record.title = '记录'
  record.setMessages([message(3n, 'c'.repeat(9000)), message(1n, 'a'.repeat(9000)), message(2n, 'b'.repeat(9000))])
  const read = again<CompositeMessageContent>(record)
  expect(read.messages.map(it => it.messageUid)).toEqual([1n, 2n])
  read._decodeMessages(record.wholeList()!)
  expect(read.messages.map(it => it.messageContent!.digest(undefined, names)[0])).toEqual(['a', 'b', 'c'])
  expect(read.digest()).toBe('[聊天记录]记录')
})
