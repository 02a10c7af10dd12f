import { expect, test } from 'vitest'
import { timestampToDateTimeString } from '~/model/rules/dates'
import { openStore } from '../data/database'
import { openResumableWork } from '../jobs/resumableWork'
import { openNotices } from './notices'

test('a reminder to thousands reaches each of them once, whatever happens in between, and goes with its subject', async () => {
  const store = openStore(':memory:')
  const told: number[] = []
  const open = () =>
    openNotices(store, { resumableWork: openResumableWork(store), told: userIds => told.push(...userIds) })
  const people = Array.from({ length: 1000 }, (_, at) => at + 1)
  const about = (linkId: number) => ({ typeCode: 'NOTICE', name: `请填写${linkId}`, asks: false, linkId }) as const
  const held = () => people.map(userId => open().unread(userId, null).n)

  const notices = open()
  notices.send(people, about(7), true)
  notices.send(people, about(8), true)
  expect(told.length, 'nobody waits for all of them').toBeLessThan(people.length)
  // As after a crash: another one goes on with what was written down.
  const after = open()
  await expect.poll(() => told.length).toBe(2000)
  expect(new Set(held())).toEqual(new Set([2]))

  after.send(people, about(7), true)
  after.send(people.slice(0, 3), { ...about(7), ifUrging: 1 }, true)
  after.withdraw(8)
  // Nobody waits until all have lost it, and what they are told since stays.
  after.send(people.slice(-3), about(8))
  await expect.poll(() => held().filter(n => n === 2).length).toBe(6)
  after.withdraw(7)
  after.withdraw(8)
  await expect.poll(() => new Set(held())).toEqual(new Set([0]))
  expect(store.query('SELECT count(*) n FROM notice_text').get()).toEqual({ n: 0 })
})

test('a notice that an earlier version hadn’t handed to everybody goes on after the update', () => {
  const store = openStore(':memory:')
  const said = { typeCode: 'NOTICE', name: '请填写', asks: false, linkId: 7 } as const
  openNotices(store, { resumableWork: openResumableWork(store) }).send([1], said, true)
  const { text } = store.query<{ text: number }>('SELECT text FROM notice').get()!
  store.sql.exec(
    `DELETE FROM step WHERE name LIKE 'notices to many%'; CREATE TABLE notice_due (text INTEGER PRIMARY KEY, delivery TEXT NOT NULL)`,
  )
  store
    .query('INSERT INTO notice_due VALUES (?, ?)')
    .run(text, JSON.stringify({ text, said, replaces: true, userIds: [2, 3] }))
  store.query(`INSERT INTO step VALUES ('notices to many', 0)`).run()
  expect(openNotices(store, { resumableWork: openResumableWork(store) }).holders(7)).toEqual([1, 2, 3])
})

test('what was sent before an update is counted after it', () => {
  const store = openStore(':memory:')
  const open = () => openNotices(store, { resumableWork: openResumableWork(store) })
  const said = { typeCode: 'APPROVAL', name: '等待您的审批', asks: true, organizationId: 5, linkId: 7 } as const
  const long = timestampToDateTimeString(Date.now() - 31 * 86_400_000)
  const { send, settle } = open()
  send([1, 2], said)
  send([1], { ...said, createTime: long })
  send([1], { ...said, linkId: 8, until: Date.now() - 1 })
  send([1], { ...said, typeCode: 'BULLETIN', asks: false, linkId: 9 })
  send([1], { ...said, typeCode: 'NOTICE', asks: false, linkId: 10 })
  settle(7, [2])
  const counted = () => [1, 2].map(userId => open().counted(userId).get(5))
  expect(counted()).toEqual([2, undefined])
  store.sql
    .exec(`DROP INDEX notice_counted; ALTER TABLE notice DROP COLUMN counts; CREATE INDEX notice_waiting ON notice(waits);
                  DELETE FROM step WHERE name = 'notices that count'`)
  expect(counted()).toEqual([2, undefined])
})
