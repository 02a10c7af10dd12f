/*
 * Checks that spans merge in order and that the merged seconds decide whether a film counts.
 */
import { expect, test } from 'vitest'
import { isLearned, joined, type Span } from './learning'

test('a film counts once 70 % of it were played, whatever was jumped over or seen twice', () => {
  expect(joined([[90, 91.5], [0, 1.5], [1, 4], [4, 5], [7, 7]])).toEqual([[0, 5], [90, 91.5]])
  // Seconds seen twice add nothing: 0 to 40 played two times is 40 of 100, too little. Exactly 70
  // is enough.
  const cases: [seen: Span[], duration: number, counts: boolean][] = [
    [[[0, 69.9]], 100, false],
    [[[0, 70]], 100, true],
    [[[0, 1.5], [90, 100]], 100, false],
    [[[0, 40], [0, 40]], 100, false],
    [[[50, 100], [0, 20]], 100, true],
    [[], 0, false],
    [[[0, 70]], NaN, false],
    [[[0, 70]], Infinity, false],
  ]
  for (const [seen, duration, counts] of cases) expect(isLearned(seen, duration), JSON.stringify([seen, duration])).toBe(counts)
})
