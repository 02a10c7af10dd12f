import { expect, test } from 'vitest'
import { again } from '~/tests/messageContents'
import { b64_to_utf8, FileMessageContent, QuoteInfo, TextMessageContent } from '.'

test('a quote keeps all digits of its uid', () => {
  const text = new TextMessageContent('好', 1, ['b'])
  text.setQuoteInfo(
    Object.assign(new QuoteInfo(), {
      messageUid: 9007199254740993n,
      userId: 'b',
      userDisplayName: '乙',
      messageDigest: '"u":"12"',
    }),
  )
  expect(b64_to_utf8(text.encode().binaryContent!)).toContain('{"quote":{"u":9007199254740993,"i":"b"')
  const read = again<TextMessageContent>(text)
  expect(read.quoteInfo).toEqual(text.quoteInfo)
  expect(read.mentionedTargets).toEqual(['b'])
})

test('files are named by what was picked or where they lie', () => {
  const picked = new FileMessageContent({ path: 'local://1/表.xlsx', name: '表.xlsx', size: 12 })
  expect(again<FileMessageContent>(picked)).toMatchObject({ name: '表.xlsx', size: 12 })
  expect(new FileMessageContent(undefined, 'https://x/a/b.pdf')).toMatchObject({ name: 'b.pdf', size: 0 })
})
