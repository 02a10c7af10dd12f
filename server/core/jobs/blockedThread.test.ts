import { expect, test, vi } from 'vitest'
import { blockedThread, nowWorkingFor } from './blockedThread'

test('who holds the thread for more than half a second is named once, the others are not', async () => {
  // Other tests of this worker may have turned it off.
  blockedThread.noticeable = 500
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const told = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const turn = () => new Promise(resolve => setImmediate(resolve))
  nowWorkingFor('GET a')
  now += 400
  nowWorkingFor('PUT b')
  now += 700
  nowWorkingFor('GET c')
  now += 400
  await turn()
  // Waiting is not holding.
  now += 5000
  nowWorkingFor('GET d')
  await turn()
  expect(told.mock.calls).toEqual([['PUT b blocked the server for 0.7 s']])
})
