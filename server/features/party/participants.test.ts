/*
 * Checks how participants are kept beside their records, on stores in memory. One test builds the
 * old layout by hand and opens the courses on top of it; the other replaces a long list while part
 * of it still waits to be written.
 */
import { expect, test } from 'vitest'
import { openStore } from '../../core/data/database'
import { kind } from '../../core/data/records'
import { openResumableWork } from '../../core/jobs/resumableWork'
import { openStaff } from '../../core/people/staff'
import { openCourses } from './storedCourses'
import { openParticipants } from './participants'

test('an earlier office keeps its learners, and what they have learned of each course', () => {
  const store = openStore(':memory:')
  const before = kind<{ users: number[]; courses: number[]; organizationId: number }>(store, 'training', ['users[]'])
  const sections = kind<{ courseId: number }>(store, 'course section').table
  // Out of numerical order on purpose: the move to the table has to keep the order of naming.
  const { id } = before.add({ users: [9, 7, 8], courses: [5], organizationId: 1 })
  // The step is entered as done along with its table, so that opening the courses doesn't create
  // the table again.
  store.sql.exec(`INSERT INTO ${sections} VALUES (51, '{"courseId":5}'), (52, '{"courseId":5}');
    CREATE TABLE learned (trainingId INTEGER, userId INTEGER, sectionId INTEGER, at INTEGER, PRIMARY KEY (trainingId, userId, sectionId)) WITHOUT ROWID;
    INSERT INTO learned VALUES (${id}, 7, 51, 1), (${id}, 7, 52, 1), (${id}, 9, 52, 1); INSERT INTO step VALUES ('learned sections', 1)`)

  const { trainings, learners, learnersOf, learn } = openCourses(store, openStaff(store))
  expect([learners.of(id), learners.recordsOf(8)]).toEqual([[9, 7, 8], [id]])
  expect(store.query('SELECT data FROM "training records"').all()).toEqual([
    { data: '{"courses":[5],"organizationId":1}' },
  ])
  // User 9 has learned section 52 already, so their count must stay at 1.
  learn(9, id, { id: 52, courseId: 5, chapterIndex: 1, sectionIndex: 2, resourceId: 1, createTime: '' })
  expect([learnersOf(trainings.get(id)!, 5), store.query('SELECT userId, sections FROM learned_of').all()]).toEqual([
    2,
    [
      { userId: 7, sections: 2 },
      { userId: 9, sections: 1 },
    ],
  ])
})

test('thousands are entered in parts, and all of them count at once, whatever changes meanwhile', async () => {
  const store = openStore(':memory:')
  const resumableWork = openResumableWork(store)
  const members = openParticipants(store, kind(store, 'training'), 'training', { before: 'users', resumableWork })
  // More than the 500 that are written in one part, so some must still be waiting when set
  // returns.
  const people = Array.from({ length: 1800 }, (_, at) => at + 1)
  const entered = () => store.query<number>('SELECT count(*) FROM asked').pluck().get()
  expect(members.set(1, people).came).toHaveLength(1800)
  expect(entered()).toBeLessThan(1800)
  expect([members.count(1), members.of(1), members.has(1800, 1)]).toEqual([1800, people, true])
  // One who was entered and one who wasn't yet.
  const others = [...people.filter(id => ![1, 1800].includes(id)), 2000]
  // User 1 was in the table and 1800 still waiting; both have to be reported as gone.
  expect(members.set(1, others)).toEqual({ came: [2000], gone: [1, 1800] })
  expect([members.of(1), members.has(1800, 1)]).toEqual([others, false])
  await expect.poll(entered).toBe(others.length)
  expect(members.of(1)).toEqual(others)
})
