import type { OrganizationId, RecordId, UserId } from '~/model/records/ids'
import type { CourseResource, TrainingUserStat } from '~/model/records/learning'
import { joined, mostSpans, type Span } from '~/model/rules/learnedLessons'
import type { Store } from '../../core/data/database'
import { kind, type Stored } from '../../core/data/records'
import type { ResumableWork } from '../../core/jobs/resumableWork'
import { openParticipants } from './participants'
import { peopleAt } from '../../core/people/whoWorksWhere'

/** For whom it was made, and by whom; what is removed stays readable for those who have learned from it. */
interface Made {
  organizationId: OrganizationId
  partyBuildingType: number
  userId: UserId
  createTime: string
  removed?: 1
}
export type Resource = Made & Omit<CourseResource, 'id'>
export interface Course extends Made {
  name: string
  picture: CourseResource['picture']
  highlights: string
  isRelease: number
}
export interface Section {
  courseId: number
  chapterIndex: number
  sectionIndex: number
  resourceId: number
  createTime: string
}
export interface Training extends Made {
  name: string
  startTime: string
  endTime: string
  courses: number[]
}

/** Courses out of films and documents, trainings out of courses, and who has learned what. */
export const openCourses = (store: Store, staff: Parameters<typeof peopleAt>[0], resumableWork?: ResumableWork) => {
  const resources = kind<Resource>(store, 'learning resource', ['organizationId partyBuildingType'])
  const courses = kind<Course>(store, 'course', ['organizationId partyBuildingType'])
  const sections = kind<Section>(store, 'course section', ['courseId', 'resourceId'])
  const trainings = kind<Training>(store, 'training', ['organizationId partyBuildingType', 'courses[]'])
  // As records of their own, a million of them would take twice the room.
  store.steps([
    {
      name: 'learned sections',
      run: 'CREATE TABLE learned (trainingId INTEGER NOT NULL, userId INTEGER NOT NULL, sectionId INTEGER NOT NULL, at INTEGER NOT NULL, PRIMARY KEY (trainingId, userId, sectionId)) WITHOUT ROWID',
    },
    {
      name: 'films seen in part',
      run: 'CREATE TABLE film_seen (trainingId INTEGER NOT NULL, userId INTEGER NOT NULL, sectionId INTEGER NOT NULL, filmId INTEGER NOT NULL, spans TEXT NOT NULL, PRIMARY KEY (trainingId, userId, sectionId, filmId)) WITHOUT ROWID',
    },
    {
      // A published course keeps its sections: what each of thousands has learned of it needs no counting anew.
      name: 'learned sections of each course',
      run: `CREATE TABLE learned_of (trainingId INTEGER NOT NULL, courseId INTEGER NOT NULL, userId INTEGER NOT NULL, sections INTEGER NOT NULL, PRIMARY KEY (trainingId, courseId, userId)) WITHOUT ROWID;
            INSERT INTO learned_of SELECT l.trainingId, s.data ->> 'courseId', l.userId, count(*) FROM learned l JOIN ${sections.table} s ON s.id = l.sectionId GROUP BY 1, 2, 3`,
    },
    {
      // Only those that no course shows could be removed: their films would lie there for ever.
      name: 'removed learning resources',
      run: () => resources.find({ removed: 1 }).forEach(({ id }) => resources.remove(id)),
    },
  ])
  const learners = openParticipants(store, trainings, 'training', { before: 'users', resumableWork })

  const countOf = (courseIds: number[]) => courseIds.reduce((sum, courseId) => sum + sections.count({ courseId }), 0)
  const sectionsOf = (courseId: number) =>
    sections
      .find({ courseId })
      .sort((one, other) => one.chapterIndex - other.chapterIndex || one.sectionIndex - other.sectionIndex)

  return {
    resources,
    courses,
    sections,
    trainings,
    /** Who is asked to learn. */
    learners,
    sectionsOf,
    countOf,

    hasLearned: (userId: UserId, trainingId: RecordId, sectionId: RecordId) =>
      !!store
        .query('SELECT 1 FROM learned WHERE trainingId = ? AND userId = ? AND sectionId = ?')
        .get(trainingId, userId, sectionId),
    learn(userId: UserId, trainingId: RecordId, { id, courseId }: Stored<Section>) {
      if (
        !store.query('INSERT OR IGNORE INTO learned VALUES (?, ?, ?, ?)').run(trainingId, userId, id, Date.now())
          .changes
      )
        return
      store
        .query('INSERT INTO learned_of VALUES (?, ?, ?, 1) ON CONFLICT DO UPDATE SET sections = sections + 1')
        .run(trainingId, courseId, userId)
    },

    /** Adds what a phone has played of a film to what others have, and answers all of it. */
    watch(
      userId: UserId,
      trainingId: RecordId,
      { sectionId, filmId, spans }: { sectionId: number; filmId: number; spans: Span[] },
    ): Span[] {
      const film = [trainingId, userId, sectionId, filmId]
      const known = store
        .query<{ spans: string }>(
          'SELECT spans FROM film_seen WHERE trainingId = ? AND userId = ? AND sectionId = ? AND filmId = ?',
        )
        .get(...film)
      const all = joined([...spans, ...(known ? (JSON.parse(known.spans) as Span[]) : [])]).slice(0, mostSpans)
      store.query('INSERT OR REPLACE INTO film_seen VALUES (?, ?, ?, ?, ?)').run(...film, JSON.stringify(all))
      return all
    },

    /** What all have learned in this training, who is asked no more among them. */
    learnedIn: (trainingId: number) =>
      store
        .query<{ people: number; sections: number }>(
          'SELECT count(DISTINCT userId) people, coalesce(sum(sections), 0) sections FROM learned_of WHERE trainingId = ?',
        )
        .get(trainingId)!,
    /** Members who have finished something of a course in this training. */
    learnersOf: ({ id }: Stored<Training>, courseId: number) =>
      store
        .query<{ n: number }>(
          'SELECT count(*) n FROM learned_of l WHERE trainingId = ? AND courseId = ? AND EXISTS (SELECT 1 FROM asked a WHERE a.recordId = l.trainingId AND a.userId = l.userId)',
        )
        .get(id, courseId)!.n,

    /** How far each member is, counted by the courses that the training has now. */
    progressOf({ id, courses, organizationId }: Stored<Training>): TrainingUserStat[] {
      const totalSections = countOf(courses)
      const done = new Map(
        store
          .query<{ userId: UserId; n: number }>(
            'SELECT userId, sum(sections) n FROM learned_of WHERE trainingId = ? AND courseId IN (SELECT value FROM json_each(?)) GROUP BY userId',
          )
          .all(id, JSON.stringify(courses))
          .map(({ userId, n }) => [userId, n]),
      )
      return peopleAt(staff, organizationId)
        .named(learners.of(id))
        .map(({ userId, ...person }) => {
          const completedSections = done.get(userId) ?? 0
          return {
            user: { id: userId, ...person },
            completedSections,
            totalSections,
            completionRate: totalSections ? Math.floor((completedSections / totalSections) * 100) : 0,
          }
        })
    },
  }
}
export type Courses = ReturnType<typeof openCourses>
