import type { Pages } from '~/app/pages'

const path = '/subpkg1/pages/Partybuilding/courseStudy/'

export default {
  [`${path}index`]: () => import('./LearnerPage.vue'),
  [`${path}coursesList`]: () => import('./CoursesPage.vue'),
  [`${path}localCourses`]: () => import('./PlayerPage.vue'),
} satisfies Pages
