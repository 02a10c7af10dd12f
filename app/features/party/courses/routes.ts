/*
 * Declares the addresses for learning resources, courses and trainings, with the query that each
 * takes and the page that it loads. Queries is used twice: merged into the shared Addresses, and
 * as the measure for the exported table. Pages are given as import functions, so their code is
 * fetched only when such a function is called.
 */
import type { Course, CourseResource, CourseSectionLink, Training } from '~/model/records/learning'
import type { PagesOf } from '~/app/pages'
import type { Branch } from '../branch'

/**
 * Only the branch is required. The type of isput allows 1 or nothing, so 0 is refused by the
 * compiler.
 */
interface ResourceQuery {
  partyBuildingType: number | string
  data?: CourseResource
  isput?: 1
}
/**
 * The branch travels as type here, but as partyBuildingType for resources and as modelType for
 * trainings. A link must use the name that its address declares.
 */
interface CourseQuery extends Branch {
  data?: Course
  isput?: 1
  step?: number
}
interface TrainingQuery {
  /** The branch. */
  modelType: number | string
  data?: Training
  isput?: 1
}

/**
 * The chapter page can't be opened without a numeric id, nor the statistics without a training;
 * elsewhere data may be left out.
 */
interface Queries {
  '/subpkg1/pages/Partybuilding/learningResources/index': Branch
  '/subpkg1/pages/Partybuilding/learningResources/addlearningResources': ResourceQuery
  '/subpkg1/pages/Partybuilding/establishCourse/index': Branch
  '/subpkg1/pages/Partybuilding/establishCourse/addEstablishCourse': CourseQuery
  '/subpkg1/pages/Partybuilding/establishCourse/addChapter': Branch & { id: number; data?: CourseSectionLink }
  '/subpkg1/pages/Partybuilding/establishTraining/index': Branch
  '/subpkg1/pages/Partybuilding/establishTraining/addestablishTraining': TrainingQuery
  '/subpkg1/pages/Partybuilding/establishTraining/statistics': { data: Training }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * With satisfies the entries are checked against Queries while the table keeps its own precise
 * type.
 */
export default {
  '/subpkg1/pages/Partybuilding/learningResources/index': ['学习资源', () => import('./ResourcesPage.vue')],
  '/subpkg1/pages/Partybuilding/learningResources/addlearningResources': [
    '学习资源添加',
    () => import('./ResourceForm.vue'),
  ],
  '/subpkg1/pages/Partybuilding/establishCourse/index': ['组建课程', () => import('./CoursesPage.vue')],
  '/subpkg1/pages/Partybuilding/establishCourse/addEstablishCourse': ['课程添加', () => import('./CourseForm.vue')],
  '/subpkg1/pages/Partybuilding/establishCourse/addChapter': ['章节添加', () => import('./SectionForm.vue')],
  '/subpkg1/pages/Partybuilding/establishTraining/index': ['组建培训', () => import('./TrainingsPage.vue')],
  '/subpkg1/pages/Partybuilding/establishTraining/addestablishTraining': [
    '培训添加',
    () => import('./TrainingForm.vue'),
  ],
  '/subpkg1/pages/Partybuilding/establishTraining/statistics': ['统计', () => import('./TrainingStatisticsPage.vue')],
} satisfies PagesOf<Queries>
