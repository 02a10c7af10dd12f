import { expect, it } from 'vitest'
import { scaleOf } from './chartScales'

it.each([
  [
    [37, 29, 39],
    [0, 20, 40],
  ],
  [
    [1, 0],
    [0, 1, 2],
  ],
  [[3], [0, 2, 4]],
  [[], [0, 1, 2]],
  [
    [221.4, 219.8],
    [0, 150, 300],
  ],
  [
    [0.62, 0.95],
    [0, 0.5, 1],
  ],
  [
    [-4.5, 12],
    [-15, 0, 15],
  ],
  [[120_000], [0, 60_000, 120_000]],
])('scales %j to three lines', (values, lines) => expect(scaleOf(values)).toEqual(lines))

it.each([
  [
    [221.4, 219.8],
    [218, 220, 222],
  ],
  [
    [50, 50],
    [50, 50.1, 50.2],
  ],
  [
    [12, 22],
    [0, 15, 30],
  ],
  [[], [0, 1, 2]],
])('draws lines through %j between three lines', (values, lines) => expect(scaleOf(values, true)).toEqual(lines))
