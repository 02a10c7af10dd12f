/*
 * Turns a conversation of the store into the plain data of its row in the list. conversationRowOf
 * gathers the fields, and asks draftOf and lastOf for the two texts that may stand under the name.
 * Which conversation is open is kept as a key, and that one shows no draft.
 */
import { computed } from 'vue'
import { ConversationType, writtenAt } from '~/model/im'
import { summaryOf } from '~/model/im/summary'
import qln from '~/app/im/client'
import { conversationKey, type ShownConversation, store } from '~/app/im/store'
import { DraftUtil } from '~/app/im/store/drafts'
import { t } from '~/app/im/chatTexts'
import { isMissedCall } from './callOutcome'
import type { ConversationRowData } from './savedConversationRows'
import { isOutOf, placeOf } from './openChat'

/** What is written under the name while a draft waits; the open conversation shows its last message. */
const draftOf = (info: ShownConversation) => {
  // The draft is HTML: pictures become a word, hard blanks plain ones, and line breaks vanish. A
  // quote adds dots, so a draft of nothing but a quote still shows as "...".
  const { text, quotedMessage } = DraftUtil.getConversationDraftEx(info)
  if ((!text.trim() && !quotedMessage) || isOutOf(info.conversation)) return
  const plain = text
    .replace(/<img [a-zA-Z0-9:_+;,\-=/." ]*>/g, '[图片]')
    .replaceAll('&nbsp;', ' ')
    .replace(/<br\s*\/?>/g, '')
  return plain + (quotedMessage ? '...' : '')
}

/**
 * A missed call is told before summaryOf gets to word it. The sender's name is looked up only if
 * summaryOf asks: first on the message, then by patching it, and at last the bare id in angle
 * brackets.
 */
const lastOf = ({ lastMessage }: ShownConversation) => {
  if (!lastMessage?.messageContent) return ''
  if (isMissedCall(lastMessage)) return t('voip.missed')
  return summaryOf(
    lastMessage,
    qln,
    () => (lastMessage._from ?? store._patchMessage(lastMessage)._from)?._displayName ?? `<${lastMessage.from}>`,
  )
}

/** Each of its messages makes its entry anew: rows follow only which one it is. */
const open = computed(() => {
  const { currentConversationInfo } = store.state.conversation
  return currentConversationInfo && conversationKey(currentConversationInfo.conversation)
})

/**
 * A mention outranks a draft, which is then left out. An unsent message counts as 'last' only if
 * it is the very message the row shows, otherwise as 'earlier'. The text is cut to 100 characters,
 * the draft isn't. A group without a name gets a general title, a person without one an empty
 * title.
 */
export const conversationRowOf = (info: ShownConversation): ConversationRowData => {
  const { conversation, isSilent, _unread, _mentions, _timeStr, top, unsent, lastMessage } = info
  const { type, target, line, _target: shown } = conversation
  const isMentioned = _mentions > 0
  return {
    conversation: { type, target, line },
    title:
      (type === ConversationType.Single ? shown?._displayName : shown?.name) ||
      (type === ConversationType.Single ? '' : '群聊'),
    place: placeOf(shown),
    portrait: shown?.portrait,
    timestamp: writtenAt(info),
    time: _timeStr,
    isTop: !!top,
    isSilent,
    unread: _unread,
    isMentioned,
    draft: isMentioned || open.value === conversationKey(conversation) ? undefined : draftOf(info),
    unsent: unsent ? (unsent.messageId === lastMessage?.messageId ? 'last' : 'earlier') : undefined,
    text: lastOf(info).slice(0, 100),
  }
}
