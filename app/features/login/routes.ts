import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/login/blank': { paths: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {
    '/pages/login/login': { type?: 'goback' }
  }
}

export default {
  '/pages/login/blank': () => import('./BlankPage.vue'),
} satisfies PagesOf<Queries>
