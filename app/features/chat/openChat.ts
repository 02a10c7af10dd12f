import { computed, shallowRef, watch } from 'vue'
import { Conversation, ConversationType, type Message, type UserInfo } from '~/model/im'
import type { ConversationKey } from '~/model/im/wire'
import { $go2ConversationPage } from '~/app/common/pageHelpers'
import { onPageShow } from '~/app/frame/pageEvents'
import { openPage, switchTab, topPage, usePage, usePageQuery } from '~/app/frame/pages'
import { tabStorage } from '~/app/frame/storage'
import { qln } from '~/app/im'
import { type ShownTarget, store } from '~/app/im/store'

const chats = store.state.conversation

/** The message that the chat is to show when it opens. */
export const wanted = shallowRef<Message>()

export const openChat = (conversation: Conversation, message?: Message) => {
  store.setCurrentConversation(conversation)
  wanted.value = message
  $go2ConversationPage()
}
export const chatWith = (userId: string) => openChat(new Conversation(ConversationType.Single, userId, 0))

export const openKnown = ({ type, target, line }: ConversationKey) => openChat(new Conversation(type, target, line))

export const showUser = ({ uid }: UserInfo) => void openPage('/pages/contact/UserDetailPage', { uid })

declare module '~/app/frame/storage' {
  interface TabKeys {
    /** Type, target and line, each in a line. */
    conversation: string
  }
}
const kept = 'conversation'
export const keepConversation = ({ type, target, line }: Conversation) =>
  tabStorage.set(kept, [type, target, line].join('\n'))

/**
 * The conversation that the page is about. After a reload nobody has chosen one: the address names it.
 * The chat itself may have gone on to another one since it was opened, which this browser tab remembers.
 */
export const useConversation = (goesOn = false) => {
  if (!chats.currentConversationInfo) {
    const { type, target, line } = usePageQuery<'/pages/conversation/ConversationPage'>()
    const named = target && [type, target, line]
    const last = tabStorage.get(kept)?.split('\n')
    const found = goesOn ? last || named : named || last
    if (found) store.setCurrentConversation(new Conversation(Number(found[0]), found[1]!, Number(found[2])))
  }
  const info = computed(() => chats.currentConversationInfo)
  const page = usePage()
  const own = info.value?.conversation
  // The group is gone, or the user is out of it: so is everything that shows it. Whoever is elsewhere meanwhile goes on there.
  const leave = () => {
    if (topPage() !== page || info.value) return
    // A notice had opened another chat above this page.
    if (own && !goesOn && !isOutOf(own)) store.setCurrentConversation(own)
    else void switchTab('/pages/index/index')
  }
  watch(info, leave)
  onPageShow(() => setTimeout(leave))
  return info
}

/** Tells a colleague from another one of the same name. */
export const placeOf = (target: ShownTarget | undefined) => (target && 'uid' in target ? target.extra : '')

/** Somebody who was removed from a group, or whose group was dissolved, can only read there. */
export const isOutOf = ({ type, target }: Conversation) =>
  type === ConversationType.Group && !qln.getGroupMember(target, qln.getUserId()).memberId
