/*
 * Declares the three addresses for following a training: the user's trainings, the courses of one,
 * and a single lesson. Each step hands whole records to the next through the query, and the types
 * here fix which ones.
 */
import type { Chapter, Section, Training, TrainingCourse } from '~/model/records/learning'
import type { PagesOf } from '~/app/pages'
import type { Branch } from '../branch'

/**
 * All four are required, so a link to a lesson must already hold the training, course, chapter and
 * section.
 */
interface Lesson {
  taskobj: Training
  data: TrainingCourse
  currentChapter: Chapter
  currentPlayback: Section
}

interface Queries {
  '/subpkg1/pages/Partybuilding/courseStudy/index': Branch & { Index?: number }
  '/subpkg1/pages/Partybuilding/courseStudy/coursesList': { data: Training }
  '/subpkg1/pages/Partybuilding/courseStudy/localCourses': Lesson
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkg1/pages/Partybuilding/courseStudy/index': ['课程学习', () => import('./OwnTrainingsPage.vue')],
  '/subpkg1/pages/Partybuilding/courseStudy/coursesList': ['课程列表', () => import('./TrainingCoursesPage.vue')],
  '/subpkg1/pages/Partybuilding/courseStudy/localCourses': ['本地课程', () => import('./CoursePage.vue')],
} satisfies PagesOf<Queries>
