import {
  _patchToJavaLong,
  _reverseToJsLongString,
  type Conversation,
  type ConversationInfo,
  longValue,
  type QuoteInfo,
  stringValue,
} from '~/model/im'
import qln from '../client'
import store, { type ShownMessage } from '.'

/** What somebody has begun to write, with the message that they quote. */
export class DraftUtil {
  static setConversationDraft(
    conversation: Conversation,
    text: string,
    quote?: QuoteInfo | null,
    mentions: unknown = null,
  ) {
    if (!text && !quote) return qln.setConversationDraft(conversation, '')
    const quoteInfo = quote
      ? {
          messageUid: stringValue(quote.messageUid),
          userId: quote.userId,
          userDisplayName: quote.userDisplayName,
          messageDigest: quote.messageDigest,
        }
      : null
    qln.setConversationDraft(
      conversation,
      _patchToJavaLong(JSON.stringify({ content: text, mentions, quoteInfo }), 'messageUid'),
    )
  }

  static getConversationDraftEx(info?: Pick<ConversationInfo, 'draft'> | null): {
    text: string
    quotedMessage: ShownMessage | null
  } {
    const draft = info?.draft ?? ''
    if (!draft.startsWith('{')) return { text: draft, quotedMessage: null }
    const { content, quoteInfo } = JSON.parse(_reverseToJsLongString(draft, 'messageUid'))
    return {
      text: content ?? '',
      quotedMessage: quoteInfo ? store.getMessageByUid(longValue(quoteInfo.messageUid)) : null,
    }
  }
}
