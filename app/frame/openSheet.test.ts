import { afterEach, expect, test, vi } from 'vitest'
import { loadSheet, openSheets } from './openSheet'

let page = {}
vi.mock('./pages', () => ({ topPage: () => page }))
afterEach(() => void openSheets.splice(0))

test('a sheet whose code comes late opens where it was asked for last, and once', async () => {
  let come = (_: { default: object }) => {}
  const code = new Promise<{ default: object }>(resolve => (come = resolve))
  const tap = (title: string) => void loadSheet(() => code, { title })
  tap('乙文件')
  page = {}
  tap('甲文件')
  tap('甲文件')
  come({ default: {} })
  await vi.waitFor(() => expect(openSheets).not.toEqual([]))
  expect(openSheets.map(({ props }) => props)).toEqual([{ title: '甲文件' }])
})
