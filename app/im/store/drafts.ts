import {
  _patchToJavaLong,
  _reverseToJsLongString,
  type Conversation,
  type ConversationInfo,
  type Long,
  longValue,
  type QuoteInfo,
  stringValue,
} from '~/model/im'
import { tabStorage } from '~/app/frame/storage'
import qln from '../client'
import store, { conversationKey, type ShownMessage } from '.'

declare module '~/app/frame/storage' {
  interface TabKeys {
    [each: `draft.left ${string}`]: { before: string; now: string }
  }
}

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

const said = (text: string, quote?: { messageUid: Long } | null) =>
  `${quote ? stringValue(quote.messageUid) : ''} ${text.trim()}`

/** The draft of a chat that somebody opens. They may go on with it on another device meanwhile: what they write there isn't wiped out here. */
export const openDraft = (conversation: Conversation) => {
  const stored = () => qln.getConversationInfo(conversation).draft ?? ''
  // Safari's databases forget what a reload interrupts: for a moment each draft lies in a second place.
  const place = `draft.left ${conversationKey(conversation)}` as const
  const dropSoon = () => setTimeout(() => tabStorage.remove(place), 1000)
  const left = tabStorage.get(place)
  if (left) {
    if (left.before === stored()) qln.setConversationDraft(conversation, left.now)
    dropSoon()
  }
  let known = stored()
  const opened = DraftUtil.getConversationDraftEx({ draft: known })
  let last = said(opened.text, opened.quotedMessage)
  const put = (text: string, quote?: QuoteInfo | null) => {
    const before = stored()
    DraftUtil.setConversationDraft(conversation, text, quote)
    known = stored()
    tabStorage.set(place, { before, now: known })
    dropSoon()
  }
  return {
    ...opened,
    leave(text: string, quote: QuoteInfo | null) {
      const now = said(text, quote)
      if (now === last) return
      last = now
      put(text.trim(), quote)
    },
    sent() {
      last = said('')
      if (stored() === known) put('')
    },
  }
}
