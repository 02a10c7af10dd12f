/*
 * Gives each of the two call addresses its title, its page, loaded on demand, and its options, and
 * merges their queries into the frame's Addresses.
 */
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/voip/Single': { session: string }
  '/pages/voip/Multi': { session: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/pages/voip/Single': ['单人音视频通话', () => import('./SingleCallPage.vue'), { bar: 'none', still: true }],
  '/pages/voip/Multi': ['多人音视频通话', () => import('./GroupCallPage.vue'), { bar: 'none', still: true }],
} satisfies PagesOf<Queries>
