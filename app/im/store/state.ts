import { shallowReactive } from 'vue'
import type { Conversation, ConversationInfo, GroupInfo, Long, Message, UserInfo, UserOnlineState } from '~/model/im'

/** A user as pages show them. */
export interface ShownUser extends UserInfo {
  _displayName: string
  _pinyin: string
  _firstLetters: string
  __sortPinyin: string
  _category: string
  _userOnlineStatusDesc: string
}

export type ShownTarget = (UserInfo | GroupInfo) & { _displayName: string }

export interface ShownConversation extends Pick<
  ConversationInfo,
  'timestamp' | 'clock' | 'draft' | 'top' | 'isSilent'
> {
  conversation: Conversation & { _target?: ShownTarget }
  lastMessage: ShownMessage | null
  unsent: ShownMessage | null
  _timeStr: string
  _unread: number
  /** How many of them name the user. */
  _mentions: number
}

export interface ShownMessage extends Message {
  _from?: ShownUser
  _showTime?: boolean
  _timeStr?: string
  _isPlaying?: boolean
}

/** A part of the state with a way back to its beginning; lists are replaced, never changed in place. */
const part = <T extends object>(initial: () => T, keeps: (keyof T)[] = []) => {
  const fields = shallowReactive(initial()) as T
  const _reset = () => {
    const fresh = initial()
    for (const name of keeps) delete fresh[name]
    Object.assign(fields, fresh)
  }
  return Object.defineProperty(fields as T & { _reset(): void }, '_reset', { value: _reset, enumerable: false })
}

export const state = {
  conversation: part(() => ({
    currentConversationInfo: null as ShownConversation | null,
    conversationInfoList: [] as ShownConversation[],
    currentConversationMessageList: [] as ShownMessage[],
    currentConversationOldestMessageId: 0,
    currentConversationOldestMessageUid: 0 as Long,
    currentConversationRead: null as Map<string, number> | null,
    isMessageReceiptEnable: false,
    shouldAutoScrollToBottom: true,
    enableMessageMultiSelection: false,
    quotedMessage: null as ShownMessage | null,
    currentVoiceMessage: null as ShownMessage | null,
    downloadingMessages: [] as { messageId: number; progress: number; total: number }[],
  })),
  contact: part(() => ({
    friendList: [] as ShownUser[],
    favContactList: [] as ShownUser[],
  })),
  search: part(() => ({
    query: null as string | null,
    conversation: null as Conversation | null,
    /** How many messages the office has added to what is searched here. */
    added: 0,
    /** Only this phone was searched. */
    isHere: false,
    userSearchResult: [] as UserInfo[],
    contactSearchResult: [] as ShownUser[],
    groupSearchResult: [] as GroupInfo[],
    conversationSearchResult: [] as {
      conversation: Conversation
      matchCount: number
      matchMessage?: Message
      timestamp: number
      _conversationInfo: ShownConversation
    }[],
  })),
  pick: part(() => ({ messages: [] as ShownMessage[] })),
  misc: part(
    () => ({
      connectionStatus: -1,
      isAppHidden: false,
      enableNotification: true,
      enableNotificationMessageDetail: true,
      userOnlineStateMap: new Map<string, UserOnlineState>(),
    }),
    ['isAppHidden'],
  ),
}

export const resetState = () => Object.values(state).forEach(part => part._reset())
