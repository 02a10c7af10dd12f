/*
 * Keeps learning material and works out how far people have come with it. A section ties a course
 * to one resource, and a training lists its courses and users by id. Learned sections and the
 * played parts of films go into two plain tables keyed by training, user and section, so the same
 * section counts separately in each training. Progress is counted against the sections that the
 * courses have at that moment, so a changed course changes the figures without touching the
 * learned rows.
 */
import type { CourseResource, TrainingUserStat } from '~/model/records/learning'
import { joined, mostSpans, type Span } from '~/model/rules/learning'
import type { Store } from '../../core/database'
import { kind, type Stored } from '../../core/records'
import type { Staff } from '../../core/staff'
import type { Turned } from '../../core/turns'

/** For whom it was made, and by whom; what is removed stays readable for those who have learned from it. */
interface Made {
  organizationId: number
  partyBuildingType: number
  userId: number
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
export interface Training extends Made, Turned {
  name: string
  startTime: string
  endTime: string
  users: number[]
  courses: number[]
}

/** Courses out of films and documents, trainings out of courses, and who has learned what. */
export const openCourses = (store: Store, staff: Pick<Staff, 'accounts' | 'membership' | 'departments'>) => {
  const resources = kind<Resource>(store, 'learning resource', ['organizationId partyBuildingType'])
  const courses = kind<Course>(store, 'course', ['organizationId partyBuildingType'])
  const sections = kind<Section>(store, 'course section', ['courseId', 'resourceId'])
  const trainings = kind<Training>(store, 'training', ['organizationId partyBuildingType', 'users[]', 'courses[]'])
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
  ])

  // By chapter first; the section index decides only within one chapter, so chapter 1 section 2
  // stands before chapter 2 section 1.
  const sectionsOf = (courseId: number) => sections.find({ courseId }).sort((one, other) => one.chapterIndex - other.chapterIndex || one.sectionIndex - other.sectionIndex)
  // JSON text, since the queries bind it as a single parameter and unpack it with json_each,
  // however many ids there are. No courses give an empty array, which matches nothing.
  const idsOf = (courseIds: number[]) => JSON.stringify(courseIds.flatMap(courseId => sections.find({ courseId }).map(({ id }) => id)))

  return {
    resources,
    courses,
    sections,
    trainings,
    sectionsOf,
    countOf: (courseIds: number[]) => courseIds.reduce((sum, courseId) => sum + sections.count({ courseId }), 0),

    // The key is training, user and section, so a section learned again is ignored and the time of
    // the first stays.
    learn: (trainingId: number, userId: number, sectionId: number) => void store.query('INSERT OR IGNORE INTO learned VALUES (?, ?, ?, ?)').run(trainingId, userId, sectionId, Date.now()),

    /** Adds what a phone has played of a film to what others have, and answers all of it. */
    watch(trainingId: number, userId: number, sectionId: number, filmId: number, spans: Span[]): Span[] {
      // In the order of the key columns: the same four values fill the WHERE of the read and the
      // first four places of the write.
      const film = [trainingId, userId, sectionId, filmId]
      const known = store.query<{ spans: string }>('SELECT spans FROM film_seen WHERE trainingId = ? AND userId = ? AND sectionId = ? AND filmId = ?').get(...film)
      // Old and new are joined before the cut, so the row holds at most mostSpans entries;
      // whatever lies beyond is dropped from the answer too.
      const all = joined([...spans, ...(known ? (JSON.parse(known.spans) as Span[]) : [])]).slice(0, mostSpans)
      store.query('INSERT OR REPLACE INTO film_seen VALUES (?, ?, ?, ?, ?)').run(...film, JSON.stringify(all))
      return all
    },

    /** Members who have finished something of a course in this training. */
    learnersOf: ({ id, users }: Stored<Training>, courseId: number) =>
      store
        .query<{ n: number }>('SELECT count(DISTINCT userId) n FROM learned WHERE trainingId = ? AND sectionId IN (SELECT value FROM json_each(?)) AND userId IN (SELECT value FROM json_each(?))')
        .get(id, idsOf([courseId]), JSON.stringify(users))!.n,

    /** How far each member is, counted by the courses that the training has now. */
    progressOf({ id, users, courses, organizationId }: Stored<Training>): TrainingUserStat[] {
      const ids = idsOf(courses)
      const totalSections = (JSON.parse(ids) as number[]).length
      // One query for everybody instead of one for each user. Whoever has learned nothing yet has
      // no row here and gets 0 below.
      const done = new Map(
        store
          .query<{ userId: number; n: number }>('SELECT userId, count(*) n FROM learned WHERE trainingId = ? AND sectionId IN (SELECT value FROM json_each(?)) GROUP BY userId')
          .all(id, ids)
          .map(({ userId, n }) => [userId, n]),
      )
      // Goes by the training's users, so rows of somebody who isn't listed are left out.
      return users.map(userId => {
        const { name = '', avatar = '' } = staff.accounts.get(userId) ?? {}
        const place = staff.membership(userId, organizationId)
        const user = { id: userId, name, avatar, departmentName: staff.departments.get(place?.departmentId)?.name, hasLeft: !place }
        const completedSections = done.get(userId) ?? 0
        // Rounded down, so 199 of 200 gives 99 and not 100. Without sections it is 0, where the
        // division would give NaN.
        return { user, completedSections, totalSections, completionRate: totalSections ? Math.floor((completedSections / totalSections) * 100) : 0 }
      })
    },
  }
}
export type Courses = ReturnType<typeof openCourses>
