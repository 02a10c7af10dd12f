import type { Pages } from '~/app/pages'
import './chat.css'

export default {
  '/pages/index/index': () => import('./MessagesPage.vue'),
  '/pages/conversation/ConversationPage': () => import('./ChatPage.vue'),
  '/pages/conversation/message/CompositeMessagePage': () => import('./RecordPage.vue'),
  '/pages/conversation/SingleConversationInfoPage': () => import('./info/SingleInfoPage.vue'),
  '/pages/conversation/GroupConversationInfoPage': () => import('./info/GroupInfoPage.vue'),
  '/pages/conversation/GroupPeopleAll': () => import('./info/GroupPeoplePage.vue'),
  '/pages/contact/UserDetailPage': () => import('./info/UserPage.vue'),
  '/pages/pick/PickUserPage': () => import('./pick/PickUsersPage.vue'),
  '/pages/pick/PickSingleUserPage': () => import('./pick/PickUserPage.vue'),
  '/pages/search/SearchPortalPage': () => import('./search/SearchPage.vue'),
  '/pages/search/SearchConversationMessagePage': () => import('./search/MessageHitsPage.vue'),
  '/pages/conversation/message/forward/ForwardMessagePage': () => import('./forward/ForwardPage.vue'),
} satisfies Pages
