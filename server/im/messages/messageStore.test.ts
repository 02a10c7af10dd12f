import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openStore, type Store } from '../../core/data/database'
import { openMessageStore } from './messageStore'
import { openUserSettings } from '../people/userSettings'

let store: Store
let mail: ReturnType<typeof openMessageStore>
beforeEach(() => {
  store = openStore(':memory:')
  openUserSettings(store)
  mail = openMessageStore(store)
})
afterEach(() => store.close())

const talk = 'g team'
const write = (text: string, length = 0) => {
  const uid = mail.nextUid()
  mail.write({
    uid,
    talk,
    sender: 'a',
    time: mail.timeOf(uid),
    content: { type: 1, searchableContent: text, extra: 'x'.repeat(length) },
    flag: 3,
  })
  return uid
}
const words = (letters: { content: { searchableContent?: string } }[]) =>
  letters.map(({ content }) => content.searchableContent)

/** Everything after a position, as a device that comes back gets it. */
const catchUp = (person: string, position: number) => {
  const batches = []
  for (let more = true; more;) {
    const batch = mail.missed(person, position)
    batches.push(batch)
    ;({ more, position } = batch)
  }
  return batches
}

test('who was removed and added again has what was written during both stays, and nothing of the time between', () => {
  mail.enter('b', talk)
  const position = mail.last()
  write('前一')
  write('前二')
  mail.leave('b', talk)
  const between = write('不给你看')
  mail.enter('b', talk, mail.last())
  write('后一')

  const all = ['前一', '前二', '后一']
  expect(words(mail.history('b', talk, 0, 20))).toEqual([...all].reverse())
  expect(words(mail.history('b', talk, 0, 2))).toEqual(['后一', '前二'])
  expect(words(catchUp('b', position).flatMap(({ messages }) => messages))).toEqual(all)
  expect(mail.conversation('b', talk, 20)).toMatchObject({ unread: { unread: 3 } })
  expect(mail.sees('b', mail.find(between)!)).toBe(false)
})

test('heavy messages come in more pages, without a hole', () => {
  mail.enter('b', talk)
  const position = mail.last()
  const all = Array.from({ length: 9 }, (_, at) => `${at}`)
  const uids = all.map(text => write(text, 100_000))
  const id = mail.change(mail.find(uids[0])!, 'updated', 'a', { type: 1, searchableContent: '改了' })

  const batches = catchUp('b', position)
  expect(Math.max(...batches.map(batch => JSON.stringify(batch).length))).toBeLessThan(400_000)
  expect(words(batches.flatMap(({ messages }) => messages))).toEqual(['改了', ...all.slice(1)])
  expect(batches.flatMap(({ changes }) => changes)).toHaveLength(1)
  expect(batches.at(-1)!.position).toBe(id)

  const read: string[] = []
  for (let before = 0; ;) {
    const page = mail.history('b', talk, before, 20)
    if (!page.length) break
    read.push(...(words(page) as string[]))
    before = page.at(-1)!.uid
  }
  expect(read).toEqual([...all.slice(1).reverse(), '改了'])
})

test('after a clock that was ahead, what it dated can be read away', () => {
  mail.enter('b', talk)
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 86_400_000)
  write('明天')
  now.mockRestore()
  write('今天')
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
  mail.markRead('b', talk, mail.now())
  expect(mail.conversation('b', talk, 20)).toMatchObject({ unread: { unread: 0 } })
})

test('a data folder from before there were several stays opens with all that people saw', () => {
  const old = openStore(':memory:')
  openUserSettings(old)
  old.sql.exec(`
    CREATE TABLE im_message (uid INTEGER PRIMARY KEY, talk TEXT NOT NULL, sender TEXT NOT NULL, time INTEGER NOT NULL, content TEXT NOT NULL, receivers TEXT, key TEXT, flag INTEGER NOT NULL);
    CREATE TABLE im_change (id INTEGER PRIMARY KEY, talk TEXT NOT NULL, uid INTEGER NOT NULL, kind TEXT NOT NULL, operator TEXT NOT NULL);
    CREATE TABLE im_place (person TEXT NOT NULL, talk TEXT NOT NULL, since INTEGER NOT NULL, until INTEGER, readTime INTEGER NOT NULL DEFAULT 0,
      touched INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (person, talk)) WITHOUT ROWID;
    CREATE INDEX im_place_talk ON im_place(talk, person);
    INSERT INTO im_place VALUES ('b', 'g team', 1000, 3000, 2, 5);
    INSERT INTO step VALUES ('im mail', 1);`)
  const insert = old.sql.prepare(`INSERT INTO im_message VALUES (?, 'g team', 'a', ?, ?, NULL, NULL, 3)`)
  for (const uid of [1000, 2000, 3000, 4000])
    insert.run(uid, uid / 1000, JSON.stringify({ type: 1, searchableContent: `${uid}` }))
  const opened = openMessageStore(old)
  expect(words(opened.history('b', talk, 0, 20))).toEqual(['3000', '2000'])
  expect(opened.conversation('b', talk, 20)).toMatchObject({ readTime: 2, unread: { unread: 1 } })
  old.close()
})
