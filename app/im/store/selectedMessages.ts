/*
 * Holds what the user has picked among the messages: the multi-selection, the quoted message and
 * the voice message being played, along with lookups among the downloads. Selection compares
 * messageId rather than objects, so a message that was fetched again still counts as the same one.
 * A flag tells whether selecting is on, and toggling it always starts the selection anew.
 */
import { type Message, MessageContentType as Type, NotificationMessageContent } from '~/model/im'
import qln from '../client'
import { byPlace } from './currentChat'
import { type ShownMessage, state } from './state'

// What the user has selected, quotes or plays.

const { conversation: chats, pick } = state
/**
 * Switching on begins with the given message, if there is one; switching off empties the
 * selection. What was picked before is gone either way.
 */
export const toggleMessageMultiSelection = (message?: ShownMessage) => {
  chats.enableMessageMultiSelection = !chats.enableMessageMultiSelection
  pick.messages = chats.enableMessageMultiSelection && message ? [message] : []
}

export const endMessageMultiSelection = () => {
  if (chats.enableMessageMultiSelection) toggleMessageMultiSelection()
}

/** What happened in a chat is no message, nor is one that was taken back. */
export const isNotice = ({ messageContent }: Message) =>
  messageContent instanceof NotificationMessageContent &&
  messageContent.type !== Type.Rich_Notification &&
  messageContent.type !== Type.Articles

/** In the order of the chat, however they were tapped. */
export const selectedMessages = () => pick.messages.filter(message => !isNotice(message)).sort(byPlace)

/**
 * If the filter removed something, the message was selected and the shorter list stays; otherwise
 * it is appended. The order is thus that of tapping.
 */
export const selectOrDeselectMessage = (message: ShownMessage) => {
  const others = pick.messages.filter(({ messageId }) => messageId !== message.messageId)
  pick.messages = others.length < pick.messages.length ? others : [...others, message]
}

export const deselectMessages = () => void (pick.messages = [])

export const deleteSelectedMessages = () => {
  chats.enableMessageMultiSelection = false
  // Goes through a sorted copy, so neither the sorting nor a change of the selection during the
  // loop disturbs it. Notices are deleted too, as the whole selection is used, not
  // selectedMessages().
  for (const { messageId } of [...pick.messages].sort((a, b) => a.messageId - b.messageId)) qln.deleteMessage(messageId)
  deselectMessages()
}

export const quoteMessage = (message: ShownMessage | null) => {
  chats.quotedMessage = message
}

/**
 * The mark has to come off the previous message before the reference to it is replaced. The new
 * message isn't marked here, and null just ends the old one.
 */
export const playVoice = (message: ShownMessage | null) => {
  if (chats.currentVoiceMessage) chats.currentVoiceMessage._isPlaying = false
  chats.currentVoiceMessage = message
}

export const isDownloadingMessage = (id: number) => chats.downloadingMessages.some(({ messageId }) => messageId === id)

export const getDownloadingMessageStatus = (id: number) =>
  chats.downloadingMessages.find(({ messageId }) => messageId === id)
