import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'
import { dropWork, pageWork } from './pageWork'

declare module './pageWork' {
  interface PageWork {
    tried: string
  }
}

test('each page has its own work, also in a full tab, and takes nothing else along when it closes', () => {
  const tab = phoneStorage()
  vi.stubGlobal('sessionStorage', tab)
  const [first, second] = [pageWork('tried', 1), pageWork('tried', 2)]
  first.set('mine')
  tab.setItem('draft.left 1', 'half a line')
  tab.setItem = () => {
    throw new Error('full')
  }
  second.set('yours')
  expect([first.get(), second.get()]).toEqual(['mine', 'yours'])
  first.set('mine anew')
  expect(first.get()).toBe('mine anew')
  dropWork(page => page === 1)
  expect([first.get(), second.get(), tab.getItem('draft.left 1')]).toEqual([undefined, 'yours', 'half a line'])
  vi.unstubAllGlobals()
})
