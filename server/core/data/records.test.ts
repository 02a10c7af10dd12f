/*
 * Exercises kinds of records on throwaway stores, in memory but for one temporary folder, and
 * checks mostly what readers get back. Handles opened under one name in one store share their
 * records: tests use this to change data behind a reader's cache, or to add records before a list
 * is followed and find them through it afterwards. Others cover links to files, the bounds of
 * pages, speed, and data laid out by earlier versions.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'
import { quickest } from '~/tests/quickest'
import { openStore } from './database'
import { holding, isFileShown } from './whatShowsFiles'
import { kind, pageOf } from './records'

interface Task {
  owner: number
  place: number | null
  title: string
}

test('reads follow every change, also one that was undone and one made from elsewhere', () => {
  const store = openStore(':memory:')
  const tasks = kind<Task>(store, 'task', ['owner'])
  // A second handle on the same records: what it writes must also empty the cache that `tasks`
  // reads from.
  const elsewhere = kind<Task>(store, 'task')
  const titles = () => [
    tasks
      .find({ owner: 1 })
      .map(({ title }) => title)
      .join(' '),
    tasks.count({ owner: 1 }),
  ]

  const { id } = tasks.add({ owner: 1, place: null, title: 'a' })
  expect(titles()).toEqual(['a', 1])
  const version = tasks.version()!
  expect(() =>
    store.atomic(() => {
      expect(titles()).toEqual(['a', 1])
      tasks.change(id, { title: 'b' })
      tasks.add({ owner: 1, place: 2, title: 'c' })
      expect(titles()).toEqual(['b c', 2])
      // No version is given while the change may be undone, so nothing derived from these
      // uncommitted rows is kept.
      expect(tasks.version()).toBeUndefined()
      throw new Error('undone')
    }),
  ).toThrow('undone')
  expect(titles()).toEqual(['a', 1])
  expect(tasks.get(id)?.title).toBe('a')
  // The counter isn't rolled back with the rows. It ends higher although they are as before, which
  // costs at most one more computation of a derived answer.
  expect(tasks.version()).toBeGreaterThan(version)

  // Also within a transaction what nobody changed is read once: some ask for it thousands of times.
  store.atomic(() => expect(tasks.find({ owner: 1 })[0]).toBe(tasks.find({ owner: 1 })[0]))

  elsewhere.change(id, { title: 'd' })
  elsewhere.add({ owner: 1, place: 3, title: 'e' })
  expect(titles()).toEqual(['d e', 2])
  // All readers share a record: none may change it.
  expect(() => (tasks.get(id)!.title = 'mine')).toThrow()
  expect(tasks.get(id)?.title).toBe('d')
  // SQL's IN doesn't match NULL, so a null in the list adds an IS NULL condition. That finds "d",
  // whose place is null, while "e" at place 3 stays out.
  expect(tasks.find({ place: [2, null] }).map(({ title }) => title)).toEqual(['d'])
  elsewhere.remove(id)
  expect(titles()).toEqual(['e', 1])
})

test('what somebody has blown up stays in nobody’s memory, and is refused to whoever asks for all of it', () => {
  const store = openStore(':memory:')
  const tasks = kind<Task>(store, 'task', ['owner'])
  // One record of 10 letters for owner 1, three of 10.1 million for owner 2. Even one of these is
  // beyond the 8 million letters up to which an answer is kept.
  for (const owner of [1, 2, 2, 2]) tasks.add({ owner, place: null, title: 'x'.repeat(owner === 1 ? 10 : 10.1e6) })
  // The same object twice means that the second read came from memory; a fresh read builds a new
  // one.
  const isKept = (owner: number) => tasks.find({ owner })[0] === tasks.find({ owner })[0]
  expect([isKept(1), isKept(2)]).toEqual([true, false])
  // Two records, some 20 million letters, still pass; the three below, some 30 million, are too
  // much for one request.
  expect(store.asked(() => tasks.find({ owner: 2 }, 'id', 2))).toHaveLength(2)
  expect(() => store.asked(() => tasks.find({ owner: 2 }))).toThrow('查询范围过大')
  expect(tasks.find({ owner: 2 }), 'the office itself reads on').toHaveLength(3)
})

test('whatever a list is asked by, no list walks through the whole kind for a few records', () => {
  const store = openStore(':memory:')
  // The index goes on past the owner, so one owner's entries lie in the order of places, not ids.
  // With one of its two fields bound, `isSorted` answers false, and the database sorts the few
  // rows found instead of walking the ids of the whole kind.
  const tasks = kind<Task>(store, 'task', ['owner place'])
  // Owners repeat every 10,000 records, which gives each of them four, far apart by id. One
  // transaction spares a commit for each record.
  store.atomic(() => Array.from({ length: 40_000 }, (_, at) => tasks.add({ owner: at % 10_000, place: at, title: '' })))
  // Moves on with each call, so no timed read is answered from the cache.
  let owner = 0
  const few = quickest(() => expect(tasks.find({ owner: owner++ })).toHaveLength(4))
  const whole = quickest(() => tasks.count({ title: String(owner++) }))
  // Measured against a full walk on the same machine, so the bound doesn't depend on how fast that
  // machine is.
  expect(few).toBeLessThan(whole / 10)
})

test('a list is asked whom it has, in step with every change, also of records older than the question', () => {
  const store = openStore(':memory:')
  interface Patrol {
    organizationId: number
    members: { userId: number | string }[]
    copies?: number[]
    hours: number
  }
  // Opened without lists, so that the first record is stored before anything follows its members.
  const old = kind<Patrol>(store, 'patrol')
  const first = old.add({ organizationId: 1, members: [{ userId: 7 }, { userId: '8' }], hours: 2 })
  // Following a list for the first time goes through the records already stored and links them;
  // without that, `first` would be missing below.
  const patrols = kind<Patrol>(store, 'patrol', ['organizationId', 'members[].userId', 'copies[]'])
  const second = patrols.add({ organizationId: 1, members: [{ userId: 8 }], copies: [7, 9], hours: 3 })
  patrols.add({ organizationId: 2, members: [{ userId: 8 }], hours: 4 })
  const ids = (where: Parameters<typeof patrols.find>[0]) => patrols.find(where, '-id').map(({ id }) => id)

  // Ids that are texts of digits are linked as numbers, and the question is converted alike: "7"
  // finds 7, and 8 finds the "8" of the first record.
  expect(ids({ members: { has: '7' } })).toEqual([first.id])
  expect(ids({ members: { has: 8 }, organizationId: 1 })).toEqual([second.id, first.id])
  expect(ids({ members: { has: [7, 8] }, organizationId: 1 })).toEqual([second.id, first.id])
  // The first list is walked by its links, the second narrows it by a subquery: both must hold.
  expect(ids({ members: { has: 8 }, copies: { has: 9 } })).toEqual([second.id])
  // The total counts all three matches, though the page shows only the one with the most hours.
  expect(patrols.page({ pageSize: 1 }, { members: { has: 8 } }, '-hours')).toMatchObject({
    records: [{ hours: 4 }],
    total: 3,
  })
  expect(patrols.values('organizationId', { members: { has: 8 } })).toEqual([1, 2])
  expect(patrols.sums(['organizationId'], ['hours'], { members: { has: 8 } })).toEqual([
    { organizationId: 1, count: 2, hours: 5 },
    { organizationId: 2, count: 1, hours: 4 },
  ])

  // Changed through the handle that was opened without lists: the links must follow all the same.
  old.change(second.id, { members: [] })
  old.remove(first.id)
  expect(ids({ members: { has: [7, 8] }, organizationId: 1 })).toEqual([])
  // The change named only the members, so the links of `copies` stay.
  expect(ids({ copies: { has: 7 } })).toEqual([second.id])
  expect(() => patrols.find({ hours: { has: 1 } })).toThrow('no list')
  expect(() => old.changeAll({ organizationId: 1 }, { copies: [] }), 'its links would be wrong').toThrow('is a list')
})

test('records are found by what is said of them, in step with every change, also those from before it was asked', () => {
  const store = openStore(':memory:')
  const tasks = kind<Task>(store, 'task')
  const { id } = tasks.add({ owner: 1, place: 2, title: '' })
  // The function says under which texts a record is found. Owner 1 at place 2 gives "1 at 2";
  // equal numbers give none. The record added before this call is linked too.
  const named = tasks.linkedBy('strangers', ({ owner, place }) => (owner === place ? [] : [`${owner} at ${place}`]))
  const other = tasks.add({ owner: 1, place: 2, title: '' })
  tasks.add({ owner: 1, place: 1, title: '' })
  expect([named('1 at 2'), named('1 at 1')]).toEqual([[id, other.id], []])
  // The texts before and after are compared: "1 at 2" loses its link and "1 at 3" gains one.
  tasks.change(id, { place: 3 })
  tasks.remove(other.id)
  expect([named('1 at 2'), named('1 at 3')]).toEqual([[], [id]])
})

test('a list of what several questions find goes by the ids, whichever of them found it', () => {
  const tasks = kind<Task>(openStore(':memory:'), 'task', ['owner', 'owner place title'])
  // Owner 1 has positions 1, 4, 7 and 10; even positions are titled "a", odd ones "b".
  const ids = Array.from({ length: 12 }, (_, at) => tasks.add({ owner: at % 3, place: at, title: 'ab'[at % 2] }).id)
  const page = (pageNumber: number, more = {}) => {
    const found = tasks.page(
      { pageNumber, pageSize: 3 },
      [
        { owner: 1, ...more },
        { id: [ids[0], ids[5]], ...more },
      ],
      '-id',
    )
    return [found.total, ...found.records.map(({ id }) => ids.indexOf(id))]
  }
  // The total comes first, then positions. Both questions together find 10, 7, 5, 4, 1 and 0; the
  // third page lies past the end but still knows the total.
  expect([page(1), page(2), page(3)]).toEqual([[6, 10, 7, 5], [6, 4, 1, 0], [6]])
  expect(page(1, { title: ['a'] })).toEqual([3, 10, 4, 0])
  // Words are compared without regard to case, so "B" finds 7, 5 and 1, and place 4 adds one more:
  // four in all, three on the page.
  expect(page(1, { either: [{ title: { like: 'B' } }, { place: 4 }] })).toEqual([4, 7, 5, 4])
})

test('a file counts as shown while a record names it', () => {
  const store = openStore(':memory:')
  const notes = kind<{ text: string }>(store, 'note')
  const [one, other] = ['k'.repeat(24), 'l'.repeat(24)]
  const { id } = notes.add({ text: `/files/${one}/a.png` })
  expect([isFileShown(store, one), isFileShown(store, other)]).toEqual([true, false])
  notes.change(id, { text: `/files/${other}/b.png` })
  expect([isFileShown(store, one), isFileShown(store, other)]).toEqual([false, true])
  notes.remove(id)
  expect(isFileShown(store, other)).toBe(false)
})

test('a text may keep a file, but only attachments hold it, also those of earlier versions', () => {
  const store = openStore(':memory:')
  // A function, so that the kind can be opened anew further down.
  const notes = () => kind<{ text?: string; rows?: object[] }>(store, 'note')
  const key = 'k'.repeat(24)
  const url = `/files/${key}/a.pdf`
  const { id } = notes().add({ rows: [{ paper: [{ id: 5, url, fileName: 'a.pdf' }] }] })
  // Names the file inside a text and as a row's title. Neither is an attachment, so this note
  // doesn't hold it.
  notes().add({ text: JSON.stringify({ id: 5, url }), rows: [{ id: '5', title: url }] })
  expect(holding(store, key)).toEqual([id])
  // Takes away the links to files and the mark that they were made, so that opening the kind again
  // must rebuild them from the stored records.
  store.sql.exec("DELETE FROM link WHERE list < 0; DELETE FROM step WHERE name = 'files that records hold'")
  notes()
  expect(holding(store, key)).toEqual([id])
  notes().change(id, { rows: [], text: url })
  expect([holding(store, key), isFileShown(store, key)]).toEqual([[], true])
})

test('no request gets thousands of records', () => {
  const notes = kind<{ at: number }>(openStore(':memory:'), 'note')
  for (let at = 0; at < 600; at++) notes.add({ at })
  const sizes = [{ pageSize: -1 }, { pageSize: 1e6 }, { pageSize: 1e6, pageNumber: 2 }].map(
    asked => notes.page(asked).records.length,
  )
  // The second page starts after the capped 500, not after the million asked for, so the last 100
  // can still be reached.
  expect(sizes).toEqual([500, 500, 100])
})

test('pages are whole numbers in bounds, whatever is asked', () => {
  const notes = kind<{ at: number }>(openStore(':memory:'), 'note')
  const all = Array.from({ length: 25 }, (_, at) => notes.add({ at }))
  // What is asked, then where the expected slice starts and ends. A size of -1 puts all 25 on one
  // page whatever its number, 1.5 is cut to 1, and what is no number falls back to ten.
  for (const [asked, from, to] of [
    [{}, 0, 10],
    [{ page: '2' }, 10, 20],
    [{ pageNumber: 2, pageSize: 20 }, 20, 25],
    [{ pageSize: -1, pageNumber: 3 }, 0, 25],
    [{ pageSize: 1.5 }, 0, 1],
    [{ pageSize: '1e999', pageNumber: '1e300' }, 25, 25],
    [{ pageSize: 'x', pageNumber: -4 }, 0, 10],
  ] as const) {
    expect(notes.page(asked).records).toEqual(all.slice(from, to))
    // Paging a plain array must follow the same rules as paging in the database.
    expect(pageOf(all, asked)).toEqual({ records: all.slice(from, to), total: 25 })
  }
})

test('records of a data folder from before each kind had a table are there, ids going on', () => {
  const store = openStore(':memory:')
  store.sql.exec(`CREATE TABLE record (id INTEGER PRIMARY KEY AUTOINCREMENT, kind TEXT NOT NULL, data TEXT NOT NULL);
    CREATE INDEX record_kind ON record(kind, id); CREATE INDEX record_note_at ON record(data ->> 'at') WHERE kind = 'note';
    INSERT INTO record VALUES (3, 'note', '{"at":1,"text":"/files/${'k'.repeat(24)}/a.png"}'), (5, 'old task', '{"title":"a"}'), (9, 'note', '{"at":2}');
    DELETE FROM record WHERE id = 9;`)
  const notes = kind<{ at: number; text?: string }>(store, 'note', ['at'])
  expect(notes.find().map(({ id }) => id)).toEqual([3])
  expect(kind<{ title: string }>(store, 'old task').get(5)?.title).toBe('a')
  // Id 9 was given out once and deleted. Numbering goes on after it, not after the highest id
  // still there, so no old reference leads to a new record.
  expect(notes.add({ at: 4 }).id).toBe(10)
  expect(isFileShown(store, 'k'.repeat(24))).toBe(true)
})

test('the office drops the indexes and links of earlier versions that no list asks by any more', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'records-'))
  const earlier = openStore(folder)
  kind<object>(earlier, 'disk share', ['isCancel', 'userId isCancel', 'readers[]']).add({ readers: [7] })
  // Closed before the office opens the same folder.
  earlier.close()

  const { office, close } = await openTestOffice({
    settings: {
      port: 0,
      data: folder,
      timeZone: 'Asia/Shanghai',
      demo: true,
      demoPassword: 'halvo-demo',
      secret: 'test',
    },
  })
  const names = (text: string) => office.store.sql.prepare(text).pluck().all()
  const indexes = names(`SELECT name FROM sqlite_master WHERE name LIKE 'disk share by %'`)
  expect(indexes).toContain('disk share by userId isCancel')
  expect(indexes).not.toContain('disk share by isCancel')
  const lists = names(`SELECT name FROM list WHERE name LIKE 'disk share.%'`)
  // Keeps the next check from passing merely because nothing was found.
  expect(lists.length).toBeGreaterThan(0)
  expect(lists).not.toContain('disk share.readers[]')
  // Only numbers above 0 belong to rows of `list`; the links to files stand below 0 and are left
  // out.
  expect(names('SELECT count(*) FROM link WHERE list > 0 AND list NOT IN (SELECT number FROM list)')).toEqual([0])
  await close()
  // The folder can go only once nothing has the database in it open.
  office.store.close()
  rmSync(folder, { recursive: true })
})
