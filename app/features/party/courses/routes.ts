import type { Pages } from '~/app/pages'

const path = '/subpkg1/pages/Partybuilding/'

export default {
  [`${path}learningResources/index`]: () => import('./ResourcesPage.vue'),
  [`${path}learningResources/addlearningResources`]: () => import('./ResourceForm.vue'),
  [`${path}establishCourse/index`]: () => import('./CoursesPage.vue'),
  [`${path}establishCourse/addEstablishCourse`]: () => import('./CourseForm.vue'),
  [`${path}establishCourse/addChapter`]: () => import('./SectionForm.vue'),
  [`${path}establishTraining/index`]: () => import('./TrainingsPage.vue'),
  [`${path}establishTraining/addestablishTraining`]: () => import('./TrainingForm.vue'),
  [`${path}establishTraining/statistics`]: () => import('./StatisticsPage.vue'),
} satisfies Pages
