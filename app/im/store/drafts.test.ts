/*
 * Checks how an opened draft is kept, wiped and restored when the stored one changes behind its
 * back. `openDraft` remembers what it last read or wrote; the tests alter the stored draft
 * directly, as another device or a reload would, and then call `leave` or `sent` on the handle
 * that is still open.
 */
import { expect, test, vi } from 'vitest'
import { Conversation, TextMessageContent } from '~/model/im'
import { devices, openPhone } from '~/tests/storePhone'
import qln from '../client'
import store from '.'
import { DraftUtil, openDraft } from './drafts'

// Pages need a browser.
vi.mock('~/app/frame/pages', () => ({ relaunch: vi.fn(), switchTab: vi.fn() }))
openPhone()

test('a draft that came from another device outlives a chat that stood open here', () => {
  const chat = new Conversation(0, devices.account('13800000004').imId, 0)
  const kept = () => DraftUtil.getConversationDraftEx(qln.getConversationInfo(chat)).text
  const here = openDraft(chat)
  const elsewhere = (text: string) => DraftUtil.setConversationDraft(chat, text)
  elsewhere('路上写的')
  // Nothing was typed since opening, so `leave` writes nothing. `sent` then finds a stored draft
  // other than the one it knows and leaves it alone.
  here.leave('', null)
  here.sent()
  expect(kept()).toBe('路上写的')

  const next = openDraft(chat)
  expect(next.text).toBe('路上写的')
  next.leave('路上写的，接着写', null)
  expect(kept()).toBe('路上写的，接着写')
  next.sent()
  expect(kept()).toBe('')
  // Sent there, it isn't a draft again because it still stands here.
  next.leave('下一句', null)
  // The stored draft is now empty, yet the handle still remembers 下一句 as last left; leaving the
  // same text again is no change and writes nothing.
  elsewhere('')
  next.leave('下一句', null)
  expect(kept()).toBe('')
})

test('whom a draft mentions is known wherever it is finished', () => {
  const chat = new Conversation(1, 'group', 0)
  // Same name, different uid: only the uids tell the two drafts below apart.
  const [li, namesake] = ['li', 'li2'].map(uid => ({ uid, displayName: '李雷' }))
  openDraft(chat).leave('@李雷 三点彩排', null, [li])
  expect(openDraft(chat).mentions).toEqual([li])
  // The text is the same, whom it means isn't.
  const other = openDraft(chat)
  other.leave('@李雷 三点彩排', null, [namesake])
  expect(openDraft(chat)).toMatchObject({ text: '@李雷 三点彩排', mentions: [namesake] })
  other.sent()
  expect(openDraft(chat)).toMatchObject({ text: '', mentions: [] })
})

test('what hasn’t left yet stays quoted while somebody looks elsewhere, but means nothing on another device', async () => {
  const chat = new Conversation(0, devices.account('13800000003').imId, 0)
  qln.sendConversationMessage(chat, new TextMessageContent('六点装台'))
  const [waiting] = qln.getMessages(chat)
  const quote = store.quoteOf(waiting)
  openDraft(chat).leave('改到七点', quote)
  expect(openDraft(chat).quotedMessage).toMatchObject({ messageId: waiting.messageId })
  // An unsent message is quoted under -1 minus its local id, so id 7 becomes -8. Another device
  // may use that id for something else, hence the digest must match too; here it doesn't, and only
  // the text survives.
  DraftUtil.setConversationDraft(chat, '改到七点', Object.assign(quote, { messageDigest: '那里写的' }))
  expect(openDraft(chat)).toMatchObject({ text: '改到七点', quotedMessage: null })
})

test('a draft that a reload interrupted comes back once', () => {
  const chat = new Conversation(0, devices.account('13800000005').imId, 0)
  const tab = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => tab.get(key) ?? null,
    setItem: (key: string, text: string) => tab.set(key, text),
    removeItem: (key: string) => tab.delete(key),
  })
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  try {
    openDraft(chat).leave('三点彩排', null)
    // The reload ends all timers, and the phone's records know nothing of it.
    vi.clearAllTimers()
    // Puts the stored draft back to what it was before `leave`, which is the condition for
    // `openDraft` to restore the copy from the tab.
    qln.setConversationDraft(chat, '')
    expect(openDraft(chat).text).toBe('三点彩排')
    // Opening started a new timer of 1000 ms that removes the tab's copy. Once it has run, an
    // empty draft stays empty.
    vi.advanceTimersByTime(1000)
    // Sent from another device.
    qln.setConversationDraft(chat, '')
    expect(openDraft(chat).text).toBe('')
  } finally {
    vi.useRealTimers()
    vi.stubGlobal('sessionStorage', undefined)
  }
})
