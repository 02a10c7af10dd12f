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
  '/pages/index/index': () => import('./MessagesPage.vue'),
  '/pages/conversation/ConversationPage': () => import('./ChatPage.vue'),
  '/pages/conversation/message/CompositeMessagePage': () => import('./ChatRecordPage.vue'),
  '/pages/conversation/SingleConversationInfoPage': () => import('./info/SingleInfoPage.vue'),
  '/pages/conversation/GroupConversationInfoPage': () => import('./info/GroupInfoPage.vue'),
  '/pages/conversation/GroupPeopleAll': () => import('./info/GroupPeoplePage.vue'),
  '/pages/contact/UserDetailPage': () => import('./info/UserPage.vue'),
  '/pages/pick/PickUserPage': () => import('./pick/PickUsersPage.vue'),
  '/pages/pick/PickSingleUserPage': () => import('./pick/PickUserPage.vue'),
  '/pages/search/SearchPortalPage': () => import('./search/SearchPage.vue'),
  '/pages/search/SearchConversationMessagePage': () => import('./search/FoundMessagesPage.vue'),
  '/pages/conversation/message/forward/ForwardMessagePage': () => import('./forward/ForwardPage.vue'),
} satisfies PagesOf<Queries>
