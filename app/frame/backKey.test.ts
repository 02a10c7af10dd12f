import { expect, test, vi } from 'vitest'
import { closeOnBackKey, notesPages, passScreen, pressBackKey } from './backKey'

interface Watcher {
  onclose(): void
}
/** Those that a phone's back key would close. */
const watchers = vi.hoisted(() => {
  const active = new Set<Watcher>()
  Object.assign(globalThis, {
    CloseWatcher: class {
      onclose() {}
      constructor() {
        active.add(this)
      }
      destroy() {
        active.delete(this)
      }
    },
  })
  return active
})
/** Those that no tap has opened close together. */
const pressPhonesKey = () => {
  const all = [...watchers]
  watchers.clear()
  for (const watcher of all) watcher.onclose()
}

test('the back key answers what belongs to the page on the screen; the rest waits with its own', () => {
  const stack = ['album']
  notesPages({ onScreen: () => stack.at(-1), ofComponent: () => stack.at(-1) })
  const ended: string[] = []
  const open = (name: string, how?: { isFleeting: boolean }) => closeOnBackKey(() => void ended.push(name), how)
  const show = (...pages: string[]) => {
    stack.splice(0, stack.length, ...pages)
    passScreen(page => stack.includes(page as string))
  }
  open('sheet')
  open('question')
  open('menu', { isFleeting: true })
  show('album', 'call')
  expect(ended).toEqual(['menu'])
  expect([pressBackKey(), watchers.size]).toEqual([false, 0])
  open('choice of the call')

  show('album')
  expect(ended.splice(0)).toEqual(['menu', 'choice of the call'])
  pressPhonesKey()
  expect(ended).toEqual(['question'])
  pressPhonesKey()
  expect([ended, watchers.size]).toEqual([['question', 'sheet'], 0])

  // Whoever gives it up by the key is asked first.
  closeOnBackKey(() => open('question about a page that closes'))
  open('sheet of a page that closes')
  ended.length = 0
  show('home')
  expect(ended).toEqual(['sheet of a page that closes', 'question about a page that closes'])
})
