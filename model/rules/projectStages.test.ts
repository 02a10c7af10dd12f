/*
 * Checks `payTwice` over five stages, with the rows given both ways round.
 */
import { expect, test } from 'vitest'
import { payTwice } from './projectStages'

const today = [1, 2, 3, 4, 5].map(id => ({ id }))
test.each([
  { one: [4], other: [3, 4], twice: true },
  { one: [2], other: [1, 3], twice: true },
  { one: [3, 4], other: [4, 5], twice: false },
  { one: [3], other: [4], twice: false },
  // Dropped from the progress since.
  { one: [9], other: [9], twice: true },
])('rows along $one and $other pay for the same: $twice', ({ one, other, twice }) => {
  // Stage 4 alone clashes with the span 3 to 4, while the spans 3 to 4 and 4 to 5 merely touch.
  const [first, second] = [one, other].map(ids => ({ stages: ids.map(id => ({ id })) }))
  expect([payTwice(first, second, today), payTwice(second, first, today)]).toEqual([twice, twice])
})
