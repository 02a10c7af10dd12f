/*
 * Checks what the `partyCourseApi` requests send about resources, courses, trainings and the
 * progress of a learner. Most bodies name a branch, and the four lists share one search. Resources
 * and trainings have one schema for adding and changing, while a course is added with an optional
 * `id`. Progress comes as pairs of positions in a film, limited in number by the rules for learned
 * lessons.
 */
import { z } from 'zod'
import { mostSpans } from '~/model/rules/learnedLessons'
import { longestWait } from '~/model/rules/offlineDays'
import { count, figure, files, flag, id, many, maybeId, moment, people, text } from '~/model/records/wire'

const branch = { organizationId: maybeId, projectId: maybeId, partyBuildingType: count(1, 3) }
const search = z.object({ ...branch, name: text(100), type: count(1, 2), isRelease: count(0, 1) })

const resource = z.object({
  ...branch,
  name: text(100, '资源名称不能为空'),
  type: count(1, 2),
  description: text(2000),
  picture: files,
  resource: files,
})
/**
 * One end of a pair in `seen`. Fractions pass, as in [0, 12.5]; negative numbers don't.
 */
const second = z.number().min(0).max(1e6)
/**
 * Courses are flattened to their ids, so [{ courseId: 5 }] reaches the handler as [5].
 */
const training = z.object({
  ...branch,
  name: text(100, '培训名称不能为空'),
  startTime: moment,
  endTime: moment,
  users: people,
  courses: many(
    z.object({ courseId: id }).transform(({ courseId }) => courseId),
    200,
  ),
})

/** What the requests of `partyCourseApi` take. */
export const learningBodies = {
  addCourseResources: resource,
  putCourseResources: resource,
  getCourseResourcesList: search,
  addCourse: z.object({
    ...branch,
    id: maybeId,
    name: text(100, '课程名称不能为空'),
    picture: files,
    highlights: text(2000),
    isRelease: flag.optional(),
  }),
  getCourseList: search,
  addCourseRelationship: z.object({
    ...branch,
    sectionId: maybeId,
    chapterIndex: count(1, 9999),
    sectionIndex: count(1, 9999),
    resourceId: id,
  }),
  getCourseRelationshipList: z.object(branch),
  getTrainingList: search,
  addTraining: training,
  putTraining: training,
  getTrainingListMe: search,
  /** `waited`: ms without a network; `seen`: what was played of a film that isn't completed yet. */
  getCourseStudy: z.object({
    organizationId: maybeId,
    projectId: maybeId,
    trainingId: id,
    sectionId: id,
    isCompleted: count(0, 1),
    waited: figure(0, longestWait),
    filmId: maybeId,
    seen: many(z.tuple([second, second]), mostSpans).default([]),
  }),
}
