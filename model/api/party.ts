import type { learningBodies } from '~/model/bodies/learning'
import type {
  Chapter,
  Course,
  CourseResource,
  CourseSectionLink,
  Training,
  TrainingCourse,
  TrainingDetail,
  TrainingUserStat,
} from '~/model/records/learning'
import type { Span } from '~/model/rules/learning'
import { type Page, service } from './service'

interface Replies {
  getCourseResourcesList: Page<CourseResource>
  getCourseList: Page<Course>
  addCourse: { id: number }
  getCourseRelationshipList: Page<CourseSectionLink>
  getTrainingList: Page<Training>
  getTrainingStats: { userDetails: TrainingUserStat[] }
  getTrainingDetail: TrainingDetail
  getTrainingListMe: Page<Training>
  getTrainingCourse: Page<TrainingCourse>
  getTrainingCourseAll: Page<Chapter>
  getCourseStudy: { seen: Span[] } | null
}

/** Learning resources, courses and trainings. */
export const partyCourseApi = service<Replies, typeof learningBodies>()('LO', {
  addCourseResources: 'POST py/resources/admin body',
  putCourseResources: 'PUT py/resources/admin/{id} body',
  delCourseResources: 'DELETE py/resources/admin/{id}',
  getCourseResourcesList: 'GET py/resources/admin ?',
  getCourseResourcesDetail: 'GET py/resources/admin/{id}',
  addCourse: 'POST py/courses/admin/courses/upsert body',
  delCourse: 'DELETE py/courses/admin/courses/{id}',
  getCourseDetail: 'GET py/courses/admin/courses/{id}',
  getCourseList: 'GET py/courses/admin/courses ?',
  addCourseRelationship: 'POST py/courses/admin/courses/{id}/chapter-section-resource body',
  getCourseRelationshipList: 'GET py/courses/admin/courses/{id}/structure ?',
  delCourseRelationship: 'DELETE py/courses/admin/sections/{id}',
  getTrainingList: 'GET py/trainings/admin ?',
  getTrainingStats: 'GET py/trainings/admin/{id}/stats',
  getTrainingDetail: 'GET py/trainings/admin/{id}',
  addTraining: 'POST py/trainings/admin body',
  putTraining: 'PUT py/trainings/admin/{id} body',
  delTraining: 'DELETE py/trainings/admin/{id}',
  getTrainingListMe: 'GET py/trainings/user ?',
  getTrainingCourse: 'GET py/trainings/user/{id}/courses',
  getTrainingCourseAll: 'GET py/trainings/user/courses/{id}/chapters',
  // Sent by itself: it says nothing.
  getCourseStudy: 'LOT: POST py/trainings/user/progress body',
})
