import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/work/work': NoQuery
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/work/work': ['工作台', () => import('./WorkbenchPage.vue'), { look: 'gold', isQuit: true, isTabBar: true }],
} satisfies PagesOf<Queries>
