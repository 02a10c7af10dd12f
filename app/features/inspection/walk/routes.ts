/*
 * Maps the addresses of a patrolman's pages to loaders that import each page only when called. The
 * keys are put together from the shared path, so a change of that moves all ten at once.
 */
import type { Pages } from '~/app/pages'
import { path } from '../names'

export default {
  [`${path}ordinary/index`]: () => import('./TasksPage.vue'),
  [`${path}ordinary/pointList`]: () => import('./PointsPage.vue'),
  [`${path}ordinary/setting`]: () => import('./PointPage.vue'),
  [`${path}ordinary/patrol`]: () => import('./CheckForm.vue'),
  [`${path}ordinary/patrolRecord`]: () => import('./HistoryPage.vue'),
  [`${path}ordinary/patrolDetail`]: () => import('./CheckPage.vue'),
  [`${path}ordinary/malfunction`]: () => import('./FaultForm.vue'),
  [`${path}ordinary/maintenance`]: () => import('./RepairForm.vue'),
  [`${path}ordinary/pointCopyList`]: () => import('./RunPage.vue'),
  [`${path}ordinary/taskRecord`]: () => import('./RunPointPage.vue'),
} satisfies Pages
