import { Conversation, ConversationType } from '~/model/im'
import { $go2ConversationPage } from '~/app/common/functions'
import { store } from '~/app/im/store'

export const openChat = (conversation: Conversation) => {
  store.setCurrentConversation(conversation)
  $go2ConversationPage()
}
export const chatWith = (userId: string) => openChat(new Conversation(ConversationType.Single, userId, 0))
