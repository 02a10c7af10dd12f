/*
 * Gives the work page's address a loader, which imports the component when called.
 */
import type { Pages } from '~/app/pages'

export default {
  '/pages/work/work': () => import('./WorkPage.vue'),
} satisfies Pages
