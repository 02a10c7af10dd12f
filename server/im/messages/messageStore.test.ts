import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openStore, type Store } from '../../core/data/database'
import { openUserSettings } from '../people/userSettings'
import { openMessageStore } from './messageStore'

let store: Store
let messageStore: ReturnType<typeof openMessageStore>
beforeEach(() => {
  store = openStore(':memory:')
  openUserSettings(store)
  messageStore = openMessageStore(store)
})
afterEach(() => store.close())

const chatId = 'g team'
const write = (text: string, length = 0) => {
  const place = messageStore.place()
  messageStore.write({
    ...place,
    chatId,
    sender: 'a',
    content: { type: 1, searchableContent: text, extra: 'x'.repeat(length) },
    flag: 3,
  })
  return place.uid
}
const words = (messages: { content: { searchableContent?: string } }[]) =>
  messages.map(({ content }) => content.searchableContent)

/** Everything after a position, as a device that comes back gets it. */
const catchUp = (person: string, position: number) => {
  const batches = []
  for (let more = true; more;) {
    const batch = messageStore.missed(person, position)
    batches.push(batch)
    ;({ more, position } = batch)
  }
  return batches
}

test('who was removed and added again has what was written during both stays, and nothing of the time between', () => {
  messageStore.enter(['b'], chatId)
  const position = messageStore.last()
  write('前一')
  write('前二')
  messageStore.leave(['b'], chatId)
  const between = write('不给你看')
  messageStore.enter(['b'], chatId, messageStore.last())
  write('后一')

  const all = ['前一', '前二', '后一']
  expect(words(messageStore.history('b', chatId, { before: 0, count: 20 }))).toEqual([...all].reverse())
  expect(words(messageStore.history('b', chatId, { before: 0, count: 2 }))).toEqual(['后一', '前二'])
  expect(words(catchUp('b', position).flatMap(({ messages }) => messages))).toEqual(all)
  expect(messageStore.chatWithNewest('b', chatId, 20)).toMatchObject({ unread: { unread: 3 } })
  expect(messageStore.sees('b', messageStore.find(between)!)).toBe(false)
})

test('heavy messages come in more pages, without a hole', () => {
  messageStore.enter(['b'], chatId)
  const position = messageStore.last()
  const all = Array.from({ length: 9 }, (_, at) => `${at}`)
  const uids = all.map(text => write(text, 100_000))
  const id = messageStore.change(messageStore.find(uids[0])!, 'updated', 'a', { type: 1, searchableContent: '改了' })

  const batches = catchUp('b', position)
  expect(Math.max(...batches.map(batch => JSON.stringify(batch).length))).toBeLessThan(400_000)
  expect(words(batches.flatMap(({ messages }) => messages))).toEqual(['改了', ...all.slice(1)])
  expect(batches.flatMap(({ changes }) => changes)).toHaveLength(1)
  expect(batches.at(-1)!.position).toBe(id)

  const read: string[] = []
  for (let before = 0; ;) {
    const page = messageStore.history('b', chatId, { before, count: 20 })
    if (!page.length) break
    read.push(...(words(page) as string[]))
    before = page.at(-1)!.uid
  }
  expect(read).toEqual([...all.slice(1).reverse(), '改了'])
})

test('whoever comes back hears of each change once, and begins anew where too much was written', () => {
  messageStore.enter(['b'], chatId)
  const uid = write('错了')
  const position = messageStore.last()
  for (const text of ['改一', '改二', '改三'])
    messageStore.change(messageStore.find(uid)!, 'updated', 'a', { type: 1, searchableContent: text })
  const changes = catchUp('b', position).flatMap(batch => batch.changes)
  expect(changes).toMatchObject([{ kind: 'updated', message: { content: { searchableContent: '改三' } } }])

  for (let at = 0; at < 49; at++) write('长', 100_000)
  expect(messageStore.missedTooMuch('b', position)).toBe(false)
  for (let at = 0; at < 2; at++) write('长', 100_000)
  expect(messageStore.missedTooMuch('b', position)).toBe(true)
})

test('after a clock that was ahead, what is written next has its own time, and what that dated can be read away', () => {
  messageStore.enter(['b'], chatId)
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 86_400_000)
  write('明天')
  now.mockRestore()
  const today = Date.now()
  write('今天')
  const [last, before] = messageStore
    .history('b', chatId, { before: 0, count: 2 })
    .map(message => messageStore.shownTo('b', message))
  expect(last.time).toBeGreaterThanOrEqual(before.time)
  expect([before.clock, last.clock! - today < 1000, last.clock! >= today]).toEqual([undefined, true, true])
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
  messageStore.markRead('b', chatId, messageStore.now())
  expect(messageStore.chatWithNewest('b', chatId, 20)).toMatchObject({ unread: { unread: 0 } })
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
  expect(words(opened.history('b', chatId, { before: 0, count: 20 }))).toEqual(['3000', '2000'])
  expect(opened.chatWithNewest('b', chatId, 20)).toMatchObject({ readTime: 2, unread: { unread: 1 } })
  old.close()
})
