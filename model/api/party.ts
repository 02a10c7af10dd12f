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
import type { Span } from '~/model/rules/learnedLessons'
import { get, type Page, post, put, remove, service } from './service'

interface Replies {
  getCourseResourcesList: Page<CourseResource>
  getCourseList: Page<Course>
  addCourse: { id: number }
  getCourseRelationshipList: Page<CourseSectionLink>
  getTrainingList: Page<Training>
  getTrainingStats: { userDetails: TrainingUserStat[] }
  getTrainingDetail: TrainingDetail
  getTrainingListMe: Page<Training>
  /** With its times: they may have changed since its page was opened. */
  getTrainingCourse: Page<TrainingCourse> & Partial<Pick<Training, 'startTime' | 'endTime'>>
  getTrainingCourseAll: Page<Chapter>
  getCourseStudy: { seen: Span[] } | null
}

/** Learning resources, courses and trainings. */
export const partyCourseApi = service<Replies, typeof learningBodies>({ loading: false, organization: false })({
  addCourseResources: post('py/resources/admin', 'body'),
  putCourseResources: put('py/resources/admin/{id}', 'body'),
  delCourseResources: remove('py/resources/admin/{id}'),
  getCourseResourcesList: get('py/resources/admin', 'query'),
  getCourseResourcesDetail: get('py/resources/admin/{id}'),
  addCourse: post('py/courses/admin/courses/upsert', 'body'),
  delCourse: remove('py/courses/admin/courses/{id}'),
  getCourseDetail: get('py/courses/admin/courses/{id}'),
  getCourseList: get('py/courses/admin/courses', 'query'),
  addCourseRelationship: post('py/courses/admin/courses/{id}/chapter-section-resource', 'body'),
  getCourseRelationshipList: get('py/courses/admin/courses/{id}/structure', 'query'),
  delCourseRelationship: remove('py/courses/admin/sections/{id}'),
  getTrainingList: get('py/trainings/admin', 'query'),
  getTrainingStats: get('py/trainings/admin/{id}/stats'),
  getTrainingDetail: get('py/trainings/admin/{id}'),
  addTraining: post('py/trainings/admin', 'body'),
  putTraining: put('py/trainings/admin/{id}', 'body'),
  delTraining: remove('py/trainings/admin/{id}'),
  getTrainingListMe: get('py/trainings/user', 'query'),
  getTrainingCourse: get('py/trainings/user/{id}/courses'),
  getTrainingCourseAll: get('py/trainings/user/courses/{id}/chapters'),
  // Sent by itself: it says nothing.
  getCourseStudy: post('py/trainings/user/progress', 'body', { toast: false }),
})
