import type { Pages } from '~/app/pages'

export default {
  '/pages/index/index': () => import('./MessagesPage.vue'),
  '/pages/pick/PickUserPage': () => import('./pick/PickUsersPage.vue'),
  '/pages/pick/PickSingleUserPage': () => import('./pick/PickUserPage.vue'),
} satisfies Pages
