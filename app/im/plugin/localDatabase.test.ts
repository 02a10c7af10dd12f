/*
 * Simulates windows and reloads over one fake IndexedDB and checks what `createLocalDatabase`
 * brings back. `openWindow` builds fresh records and a database for a user, so opening the same
 * letter twice stands for a reload. The databases last for the whole run of this file; each test
 * therefore has its own users. `otherWindow.isActive` pretends that another window has the
 * messages, and is shared too, so it is reset after each test.
 */
import 'fake-indexeddb/auto'
import { afterEach, expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'
import { otherWindow } from './activeWindow'
import { createLocalDatabase } from './localDatabase'
import { createLocalRecords, type KeptMessage } from './localRecords'
import { packMessages, unpackMessages } from './messageColumns'

vi.stubGlobal('localStorage', phoneStorage())
const key = { type: 0, target: 'them', line: 0 }
/** Each message is later than the last, as on the phone, though a whole test may fit in a millisecond. */
let time = Date.now()
const openWindow = (userId: string) => {
  const local = createLocalRecords()
  const database = createLocalDatabase(local, () => {})
  // No `uid`, status 0 and a `key` make a message that hasn't left. The key equals the text, so
  // `waiting` can be compared with `texts`.
  const write = (text: string) => {
    const id = local.newId()
    const content = { type: 1, searchableContent: text }
    local.addMessage({
      id,
      uid: '',
      chatId: local.chat(key).id,
      from: userId,
      content,
      time: ++time,
      status: 0,
      direction: 0,
      key: text,
    })
  }
  return {
    local,
    database,
    write,
    opened: database.open(userId),
    // Gives undefined, not an empty list, when the conversation doesn't exist.
    texts: () => local.findChat(key)?.list.map(({ content }) => content.searchableContent),
    waiting: () => [...local.unsent.keys()],
  }
}
afterEach(() => {
  otherWindow.isActive = false
})

test('what was written just before the messages came to this window survives a reload at once', async () => {
  const before = openWindow('a')
  await before.opened
  before.write('早')
  await before.database.write()

  otherWindow.isActive = true
  before.write('这里也是')
  otherWindow.isActive = false
  // Not awaited, as a reload wouldn't wait either: `open` starts `write` before it empties the
  // records, so the last message must already be on its way.
  void before.database.reopen()

  const after = openWindow('a')
  await after.opened
  expect(after.texts()).toEqual(['早', '这里也是'])
  expect(after.waiting()).toEqual(['早', '这里也是'])
})

test('what is written while the messages are still being read stays, here and on the device', async () => {
  const before = openWindow('b')
  await before.opened
  before.write('早')
  await before.database.write()

  const now = openWindow('b')
  // `fill` clears the records before it puts the saved ones in, so this message has to be set
  // aside and added again.
  now.write('一上来就写')
  await now.opened
  expect(now.texts()).toEqual(['早', '一上来就写'])
  await now.database.write()
  const reopened = now.database.reopen()
  // `reopen` has emptied the records by now, so this text is written into nothing and must end up
  // behind the two that are read back.
  now.write('又写')
  await reopened
  expect(now.texts()).toEqual(['早', '一上来就写', '又写'])
  expect(now.waiting()).toEqual(now.texts())
  await now.database.write()
  const after = openWindow('b')
  await after.opened
  expect(after.texts()).toEqual(now.texts())
})

test('what was read and deleted beside the window that has the messages stays so when they come', async () => {
  const before = openWindow('d')
  await before.opened
  const { local } = before
  const conversation = { type: 1, target: 'group', line: 0 }
  for (const [at, uid] of ['1', '2', '3'].entries())
    local.addMessage(
      local.keptOf({ uid, conversation, from: 'them', content: { type: 1, searchableContent: uid }, time: at + 1 }),
    )
  const removed = { type: 0, target: 'removed', line: 0 }
  // Saved with timestamp 9 first, so the database holds an older state that the later hiding must
  // win over.
  local.updateChat(local.chat(removed), { timestamp: 9 })
  before.write('发错了')
  await before.database.write()

  otherWindow.isActive = true
  local.updateChat(local.chat(removed), { timestamp: 0, hidden: 1, untold: true })
  const chat = local.chat(conversation)
  local.deleteHere(chat.list[1])
  local.deleteHere(local.findChat(key)!.list[0])
  local.updateChat(chat, { readTime: 3, untold: true })
  otherWindow.isActive = false
  await before.database.reopen()
  const now = local.chat(conversation)
  expect(now.list.map(({ uid }) => uid)).toEqual(['1', '3'])
  expect(now).toMatchObject({ readTime: 3, untold: true })
  expect(local.isListed(local.chat(removed))).toBe(false)
  expect(before.waiting()).toEqual([])
  await before.database.write()
  const after = openWindow('d')
  await after.opened
  expect(after.waiting()).toEqual([])
})

test('what was deleted just before a logout stays away after the next login', async () => {
  const before = openWindow('c')
  await before.opened
  // The logout comes before the 50 ms of the write timer are over, so `erase` must write this mark
  // itself before it clears the rest.
  before.local.clearChat(before.local.chat(key), 5)
  await before.database.erase()
  const after = openWindow('c')
  await after.opened
  expect(after.local.gone.talks.get(before.local.chat(key).id)).toBe(5)
})

test('what hasn’t left yet outlives a logout and an emptied database; what has been sent doesn’t', async () => {
  const before = openWindow('e')
  await before.opened
  for (const text of ['早', '在吗', '收到']) before.write(text)
  await before.database.write()
  const [first, second] = before.local.findChat(key)!.list
  // Of the three texts the first is sent and the second deleted, so only '收到' still waits.
  before.local.confirmSent(first, { uid: '1', time: 1 })
  before.local.deleteHere(second)
  await before.database.erase()
  // Somebody else uses the phone.
  const other = openWindow('f')
  await other.opened
  expect(other.texts()).toBeUndefined()
  await other.database.erase()

  const after = openWindow('e')
  await after.opened
  expect([after.texts(), after.waiting()]).toEqual([['收到'], ['收到']])
  // An answer that waits with it names it by its id: nothing else may have that.
  for (const text of ['一', '二', '三', '四']) after.write(text)
  // '收到' was the third message and gets its id 3 back; the new ones take 1 and 2, skip 3 and go on
  // with 4 and 5.
  expect(after.local.findChat(key)!.list.map(({ id }) => id)).toEqual([3, 1, 2, 4, 5])
})

test('the database gives each message back as it was, also with what most have not', () => {
  const content = { type: 1, searchableContent: '你好', mentionedType: 0, mentionedTargets: [] }
  const plain: KeptMessage = {
    id: 1,
    uid: '1',
    chatId: '0-0-b',
    from: 'b',
    content,
    time: 9,
    status: 0,
    direction: 1,
  }
  // One message has only the usual fields, one a `clock`, one a `to`; `toEqual` doesn't tell a
  // missing field from an undefined one.
  const all = [plain, { ...plain, id: 2, uid: '2', clock: 5 }, { ...plain, id: 3, uid: '3', to: ['a'] }]
  expect(unpackMessages(packMessages(all))).toEqual(all)
})
