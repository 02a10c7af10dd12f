import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/voip/Single': { session: string }
  '/pages/voip/Multi': { session: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/voip/Single': () => import('./SingleCallPage.vue'),
  '/pages/voip/Multi': () => import('./GroupCallPage.vue'),
} satisfies PagesOf<Queries>
