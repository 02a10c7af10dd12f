/*
 * Registers the page for links opened from outside, and declares the types of two queries and one
 * stored key. The login page's own route stands in index.ts.
 */
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/pages/login/blank': { paths: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {
    '/pages/login/login': { type?: 'goback' }
  }
}
declare module '~/app/frame/storage' {
  interface LastingKeys {
    /** The code that is on its way by SMS. */
    'login.asked': { mobile: string; ticket: string; at: number }
  }
}

export default {
  '/pages/login/blank': ['', () => import('./OpenFromOutsidePage.vue'), { look: 'gold', bar: 'own' }],
} satisfies PagesOf<Queries>
