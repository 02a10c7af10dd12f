import { type ConversationKey, fileTransferId } from '~/model/im/wire'

/** The office names a chat by its group, or by both people in one order: the same id for both sides. */
export const groupChatId = (groupId: string) => `g ${groupId}`
export const chatIdOf = (person: string, { type, target, line }: ConversationKey) =>
  type === 1 ? groupChatId(target) : `${type} ${[person, target].sort().join(' ')}${line ? ` ${line}` : ''}`

/** undefined for a chat of two. */
export const groupIdOf = (chatId: string) => (chatId.startsWith('g ') ? chatId.slice(2) : undefined)

/** The chat as one of its people names it. */
export const conversationOf = (person: string, chatId: string): ConversationKey => {
  const [type, ...rest] = chatId.split(' ')
  if (type === 'g') return { type: 1, target: rest[0], line: 0 }
  return { type: Number(type), target: rest[0] === person ? rest[1] : rest[0], line: Number(rest[2] ?? 0) }
}

/** Everybody in a chat of two; what somebody sends to the file transfer stays with them. */
export const partnersOf = (chatId: string) =>
  chatId
    .split(' ')
    .slice(1, 3)
    .filter(person => person !== fileTransferId)
