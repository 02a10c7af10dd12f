import {
  _patchToJavaLong,
  _reverseToJsLongString,
  type Conversation,
  type ConversationInfo,
  type Long,
  longValue,
  type QuoteInfo,
  stringValue,
  type UserInfo,
} from '~/model/im'
import { tabStorage } from '~/app/frame/storage'
import qln from '../client'
import store, { conversationKey, type ShownMessage } from '.'

declare module '~/app/frame/storage' {
  interface TabKeys {
    [each: `draft.left ${string}`]: { before: string; now: string }
  }
}

/** A text holds names alone, which occur twice: whom they mean stands beside it. */
export type Mention = Pick<UserInfo, 'uid' | 'displayName'>

/** What somebody has begun to write, with the message that they quote. */
export class DraftUtil {
  static setConversationDraft(
    conversation: Conversation,
    text: string,
    quote?: QuoteInfo | null,
    mentions: Mention[] | null = null,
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
    mentions: Mention[]
    quotedMessage: ShownMessage | null
  } {
    const draft = info?.draft ?? ''
    if (!draft.startsWith('{')) return { text: draft, mentions: [], quotedMessage: null }
    const { content, mentions, quoteInfo } = JSON.parse(_reverseToJsLongString(draft, 'messageUid'))
    const quoted = quoteInfo && store.getMessageByUid(longValue(quoteInfo.messageUid))
    // What hadn't left yet another device knows nothing of, and has something else under that id.
    const isSame =
      quoted && (quoteInfo.messageUid > 0 || store.quoteOf(quoted).messageDigest === quoteInfo.messageDigest)
    return {
      text: content ?? '',
      mentions: mentions ?? [],
      quotedMessage: isSame ? quoted : null,
    }
  }
}

const said = (text: string, quote?: { messageUid: Long } | null, mentions: Mention[] = []) =>
  [quote && stringValue(quote.messageUid), ...mentions.map(({ uid }) => uid), text.trim()].join(' ')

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
  let last = said(opened.text, opened.quotedMessage && store.quoteOf(opened.quotedMessage), opened.mentions)
  const put = (text: string, quote?: QuoteInfo | null, mentions: Mention[] = []) => {
    const before = stored()
    const people = mentions.map(({ uid, displayName }) => ({ uid, displayName }))
    DraftUtil.setConversationDraft(conversation, text, quote, people.length ? people : null)
    known = stored()
    tabStorage.set(place, { before, now: known })
    dropSoon()
  }
  return {
    ...opened,
    leave(text: string, quote: QuoteInfo | null, picked: Mention[] = []) {
      const mentions = text.trim() ? picked : []
      const now = said(text, quote, mentions)
      if (now === last) return
      last = now
      put(text.trim(), quote, mentions)
    },
    sent() {
      last = said('')
      if (stored() === known) put('')
    },
  }
}
