import type { NoQuery } from '~/app/frame/pages'
import type { ShownUser } from '~/app/im/store'
import type { PagesOf } from '~/app/pages'
import type { PickQuery } from './pick/purposes'
import './chat.css'

/** Whoever comes from elsewhere names the conversation. */
interface Talk {
  type?: string
  target?: string
  line?: string
}

interface ForwardQuery {
  forwardType: number
  /** Their ids on this phone. */
  messages: number[]
}

interface Queries {
  '/pages/index/index': NoQuery
  '/pages/conversation/ConversationPage': Talk
  '/pages/conversation/message/CompositeMessagePage': NoQuery
  '/pages/conversation/SingleConversationInfoPage': Talk
  '/pages/conversation/GroupConversationInfoPage': Talk
  '/pages/conversation/GroupPeopleAll': { groupMemberUserInfos: ShownUser[] }
  '/pages/contact/UserDetailPage': { uid: string }
  '/pages/pick/PickUserPage': PickQuery
  '/pages/pick/PickSingleUserPage': NoQuery
  '/pages/search/SearchPortalPage': NoQuery
  '/pages/search/SearchConversationMessagePage': NoQuery
  '/pages/conversation/message/forward/ForwardMessagePage': ForwardQuery
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}
declare module '~/app/frame/storage' {
  interface LastingKeys {
    /** The stickers take as much room. */
    keyboardHeight: number
  }
}

export default {
  '/pages/index/index': ['消息', () => import('./MessagesPage.vue'), { isQuit: true, isTabBar: true, button: 'add' }],
  '/pages/conversation/ConversationPage': ['', () => import('./ChatPage.vue'), { still: true, button: 'more' }],
  '/pages/conversation/message/CompositeMessagePage': ['组合消息预览', () => import('./ChatRecordPage.vue')],
  '/pages/conversation/SingleConversationInfoPage': ['单人会话信息', () => import('./info/SingleInfoPage.vue')],
  '/pages/conversation/GroupConversationInfoPage': ['群会话信息', () => import('./info/GroupInfoPage.vue')],
  '/pages/conversation/GroupPeopleAll': ['群成员', () => import('./info/GroupPeoplePage.vue')],
  '/pages/contact/UserDetailPage': ['用户信息', () => import('./info/UserPage.vue')],
  '/pages/pick/PickUserPage': ['选择联系人', () => import('./pick/PickUsersPage.vue')],
  '/pages/pick/PickSingleUserPage': ['选择单个联系人', () => import('./pick/PickUserPage.vue')],
  '/pages/search/SearchPortalPage': ['好友搜索', () => import('./search/SearchPage.vue')],
  '/pages/search/SearchConversationMessagePage': ['搜索对话', () => import('./search/FoundMessagesPage.vue')],
  '/pages/conversation/message/forward/ForwardMessagePage': ['消息转发', () => import('./forward/ForwardPage.vue')],
} satisfies PagesOf<Queries>
