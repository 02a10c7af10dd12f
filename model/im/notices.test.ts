/*
 * Sends a recall notice and an unread mark through `again`, to see that text and uid come back
 * whole.
 */
import { expect, test } from 'vitest'
import { again, message, names } from '~/tests/messageContents'
import { MarkUnreadMessageContent, RecallMessageNotification } from '.'

test('a recall notice gives the text back, line breaks too', () => {
  const notice = new RecallMessageNotification('x', 5n)
  // A raw line break within a JSON string, which the decoder must escape before it parses.
  notice.extra = '{"s":"x","t":1,"sc":"一\n二","ts":1700000000000}'
  const read = again<RecallMessageNotification>(notice)
  expect(read.originalSearchableContent).toBe('一\n二')
  expect(read.formatNotification(message(1n, ''), names)).toBe('名x撤回了一条消息')
  expect(again<MarkUnreadMessageContent>(new MarkUnreadMessageContent(9223372036854775807n)).messageUid).toBe(
    9223372036854775807n,
  )
})
