import { expect, test, vi } from 'vitest'
import { heldBy } from './slowWork'

test('who holds the thread for more than half a second is named once, the others are not', async () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const told = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const turn = () => new Promise(resolve => setImmediate(resolve))
  heldBy('GET a')
  now += 400
  heldBy('PUT b')
  now += 700
  heldBy('GET c')
  now += 400
  await turn()
  // Waiting is not holding.
  now += 5000
  heldBy('GET d')
  await turn()
  expect(told.mock.calls).toEqual([['PUT b kept everybody waiting for 0.7 s']])
})
