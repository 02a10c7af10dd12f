import {
  Message,
  MessageConfig,
  messageContentFromMessagePayload,
  type MessagePayload,
  QuoteInfo,
  TextMessageContent,
} from '~/model/im'
import { MessageContentType as Type } from '~/model/im/constants'
import type { WirePayload } from '~/model/im/wire'
import type { NamesOf } from '../people/names'
import type { MessageStore, StoredMessage } from './messageStore'

interface Parts {
  messageStore: MessageStore
  names: NamesOf
}

/** An answer only says which message it means: who wrote that, and what it says, the office puts there. */
export const openQuotes = ({ messageStore, names }: Parts) => {
  const quoteOf = ({ uid, sender, content }: StoredMessage) => {
    const said = messageContentFromMessagePayload(content as MessagePayload, sender)
    const message = Object.assign(new Message(undefined, said), { from: sender, messageUid: BigInt(uid) })
    return QuoteInfo.initWithMessage(message, names())
  }

  /** The content with the quoted message as it reads now; with none where the writer can't read it in this chat. */
  return (writer: string, chatId: string, content: WirePayload): WirePayload => {
    if (!content.binaryContent) return content
    const answer = new (MessageConfig.getMessageContentClazz(content.type))()
    if (!(answer instanceof TextMessageContent)) return content
    try {
      answer.decode(content as MessagePayload)
      const quoted = messageStore.find(answer.quoteInfo!.messageUid)
      // No phone offers to quote a chat record, and everybody would wait while a large one is read.
      const isQuotable =
        quoted?.chatId === chatId && quoted.content.type !== Type.Composite_Message && messageStore.sees(writer, quoted)
      answer.quoteInfo = isQuotable ? quoteOf(quoted) : undefined
      const { binaryContent } = answer.encode()
      // As a rule its phone wrote the same, and needn't be told.
      return binaryContent === content.binaryContent ? content : { ...content, binaryContent }
    } catch {
      return { ...content, binaryContent: undefined }
    }
  }
}
