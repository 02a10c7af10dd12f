import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openStore } from '../data/database'
import { openResumableWork } from './resumableWork'

test('work for many goes on in turns, after a restart too, and gives way to a newer order', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'portions-'))
  const done: string[] = []
  const open = () => {
    const store = openStore(folder)
    const order = openResumableWork(store)(
      'work',
      2,
      (items: number[], by: string, isLast) => void done.push(`${by} ${items}${isLast ? '.' : ''}`),
    )
    return { store, order }
  }
  const first = open()
  first.order('here', [1, 2, 3, 4, 5], 'one')
  first.order('there', [6, 7, 8], 'two')
  first.order('there', [9], 'three')
  expect(done, 'the first at once').toEqual(['one 1,2', 'two 6,7', 'three 9.'])
  first.store.close()

  const again = open()
  await expect.poll(() => done.slice(3)).toEqual(['one 3,4', 'one 5.'])
  again.store.close()
  rmSync(folder, { recursive: true })
})

test('what fails holds up nothing else, and is tried again', async () => {
  const store = openStore(':memory:')
  const done: string[] = []
  let isBroken = true
  const order = openResumableWork(store)('work', 1, ([item]: string[]) => {
    if (item === 'odd' && isBroken) throw new Error('odd')
    done.push(item)
  })
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.useFakeTimers({ toFake: ['setTimeout', 'setImmediate'] })
  order('a', ['first', 'odd'], {})
  order('b', ['second', 'third'], {})
  await vi.advanceTimersByTimeAsync(1000)
  expect([done, told.mock.calls.length]).toEqual([['first', 'second', 'third'], 1])
  isBroken = false
  await vi.advanceTimersByTimeAsync(60_000)
  expect(done.at(-1)).toBe('odd')
  vi.useRealTimers()
  told.mockRestore()
})

test('whoever orders without end waits behind those who order once, and rests for what follows', async () => {
  const store = openStore(':memory:')
  let asker = 0
  const rests: number[] = []
  const order = openResumableWork(store, { asker: () => asker, orders: ms => void rests.push(ms) })
  const done: string[] = []
  const tell = order('tell', 1, ([item]: string[]) => {
    done.push(item)
    for (const end = performance.now() + 2; performance.now() < end;);
  })
  asker = 1
  for (const subject of ['a1', 'a2', 'a3']) tell(subject, [subject, subject, subject], undefined)
  asker = 2
  tell('b', ['b', 'b', 'b'], undefined)
  await vi.waitFor(() => expect(done).toHaveLength(12))
  expect(done.slice(4)).toEqual(['a1', 'a1', 'b', 'b', 'a2', 'a2', 'a3', 'a3'])
  expect(rests.every(ms => ms >= 4)).toBe(true)
  store.close()
})

test('a turn holds as many as it has room for', async () => {
  const store = openStore(':memory:')
  const portions: number[] = []
  const order = openResumableWork(store)('slow', 10, (items: number[]) => {
    portions.push(items.length)
    for (const end = performance.now() + 8 * items.length; performance.now() < end;);
  })
  order('here', [...Array(16).keys()], undefined)
  await expect.poll(() => portions.reduce((all, one) => all + one, 0)).toBe(16)
  expect(Math.max(...portions.slice(1))).toBeLessThanOrEqual(2)
  store.close()
})
