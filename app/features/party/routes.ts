import type { Pages } from '~/app/pages'

const path = '/subpkg1/pages/Partybuilding/'

export default {
  [`${path}index`]: () => import('./PortalPage.vue'),
  [`${path}laborUnion/index`]: () => import('./EmptyPage.vue'),
  [`${path}disciplineInspection/index`]: () => import('./EmptyPage.vue'),
  [`${path}curriculumManagement/index`]: () => import('./EmptyPage.vue'),
  [`${path}curriculumSystem/index`]: () => import('./SystemPage.vue'),
  [`${path}curriculumSystem/detail`]: () => import('./SystemDetailPage.vue'),
} satisfies Pages
