/*
 * Checks how played spans of a film become a verdict and a place to go on. Spans are merged first,
 * so order, repeats and empty spans don't alter the sum.
 */
import { expect, test } from 'vitest'
import { isLearned, joined, type Span, unseenOf } from './learnedLessons'

test('a film counts once 70 % of it were played, whatever was jumped over or seen twice', () => {
  expect(
    joined([
      [90, 91.5],
      [0, 1.5],
      [1, 4],
      [4, 5],
      [7, 7],
    ]),
  ).toEqual([
    [0, 5],
    [90, 91.5],
  ])
  // The same 40 seconds twice stay 40, while 50 and 20 apart reach exactly 70, which is enough.
  // Without a finite length above 0 nothing counts.
  const cases: [seen: Span[], duration: number, counts: boolean][] = [
    [[[0, 69.9]], 100, false],
    [[[0, 70]], 100, true],
    [
      [
        [0, 1.5],
        [90, 100],
      ],
      100,
      false,
    ],
    [
      [
        [0, 40],
        [0, 40],
      ],
      100,
      false,
    ],
    [
      [
        [50, 100],
        [0, 20],
      ],
      100,
      true,
    ],
    [[], 0, false],
    [[[0, 70]], NaN, false],
    [[[0, 70]], Infinity, false],
  ]
  for (const [seen, duration, counts] of cases)
    expect(isLearned(seen, duration), JSON.stringify([seen, duration])).toBe(counts)
})

test('a film goes on at the first moment not yet seen', () => {
  // The gap of 0.2 s is bridged, so 900 comes out; 3599.8 lies within the last second and starts
  // over.
  const cases: [Span[], number, number][] = [
    [[], 3600, 0],
    [
      [
        [0, 600],
        [600.2, 900],
        [3000, 3010],
      ],
      3600,
      900,
    ],
    [[[50, 60]], 3600, 0],
    [[[0, 3599.8]], 3600, 0],
    // Nobody can jump within a recording that doesn't tell its length.
    [[[0, 600]], Infinity, 0],
  ]
  for (const [seen, duration, at] of cases) expect(unseenOf(seen, duration), JSON.stringify([seen, duration])).toBe(at)
})
