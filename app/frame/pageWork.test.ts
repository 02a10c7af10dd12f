import { computed, reactive } from 'vue'
import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'
import { dropWork, pageWork, take } from './pageWork'

declare module './pageWork' {
  interface PageWork {
    tried: string
    listed: string[]
  }
}

test('all who ask for the work of a page have the same value, until one takes it', () => {
  const [editor, above] = [pageWork('tried', 3), pageWork('tried', 3)]
  const shown = computed(() => `${editor.value}!`)
  above.value = 'changed'
  expect([shown.value, take(editor), above.value, shown.value]).toEqual([
    'changed!',
    'changed',
    undefined,
    'undefined!',
  ])
})

test('what a form has in hand seeps into nothing that it has handed over', () => {
  vi.stubGlobal('sessionStorage', phoneStorage())
  const rows = reactive(['one'])
  const work = pageWork('listed', 3)
  work.value = rows
  rows.push('two')
  expect(work.value).toEqual(['one'])
  vi.unstubAllGlobals()
})

test('each page has its own work, also in a full tab, and takes nothing else along when it closes', () => {
  const tab = phoneStorage()
  vi.stubGlobal('sessionStorage', tab)
  const [first, second] = [pageWork('tried', 1), pageWork('tried', 2)]
  first.value = 'mine'
  tab.setItem('draft.left 1', 'half a line')
  tab.setItem = () => {
    throw new Error('full')
  }
  second.value = 'yours'
  expect([first.value, second.value]).toEqual(['mine', 'yours'])
  first.value = 'mine anew'
  expect(first.value).toBe('mine anew')
  dropWork(page => page === 1)
  expect([pageWork('tried', 1).value, second.value, tab.getItem('draft.left 1')]).toEqual([
    undefined,
    'yours',
    'half a line',
  ])
  vi.unstubAllGlobals()
})
