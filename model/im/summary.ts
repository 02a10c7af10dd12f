import { ConversationType } from './constants'
import { NotificationMessageContent } from './content'
import type { Message } from './message'
import type { Names } from './people'

/** What lists and notices show of a message: in a group, who said it. */
export const summaryOf = (
  message: Pick<Message, 'conversation' | 'direction' | 'from' | 'messageContent'>,
  names: Names,
  sender: () => string,
) => {
  const { conversation, direction, messageContent: content } = message
  const isNamed =
    conversation.type === ConversationType.Group && direction === 1 && !(content instanceof NotificationMessageContent)
  return (isNamed ? `${sender()}: ` : '') + content!.digest(message, names)
}
