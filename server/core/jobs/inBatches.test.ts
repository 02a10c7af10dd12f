import { expect, test, vi } from 'vitest'
import { inBatches } from './inBatches'

test('one that fails later ends neither the office nor the others', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  const done: number[] = []
  inBatches([1, 2, 3, 4, 5, 6], 2, one => {
    if (one === 4) throw new Error('disk full')
    done.push(one)
  })
  await expect.poll(() => done).toEqual([1, 2, 3, 5, 6])
  expect(told).toHaveBeenCalledTimes(1)
})
