import { expect, test } from 'vitest'
import { clockText, openGesture, stepped } from './playerGestures'

test.each([
  [
    '10 px choose nothing',
    [
      [100, 100],
      [110, 100],
      [110, 100],
    ],
    [],
  ],
  [
    '11 px sideways seek',
    [
      [100, 100],
      [111, 130],
      [120, 130],
      [120, 130],
    ],
    ['seek +', 'seek -'],
  ],
  [
    'from the middle the left half begins',
    [
      [195, 100],
      [195, 80],
      [195, 70],
    ],
    ['light +'],
  ],
  [
    'the right half is for the sound',
    [
      [196, 100],
      [196, 120],
      [196, 130],
    ],
    ['sound -'],
  ],
] as const)('%s', (_, points, expected) => {
  const steps: string[] = []
  const gesture = openGesture(
    () => 390,
    (kind, isUp) => steps.push(`${kind} ${isUp ? '+' : '-'}`),
  )
  const [[x, y], ...moves] = points
  gesture.start({ x, y })
  for (const [x, y] of moves) gesture.move({ x, y })
  expect(steps).toEqual(expected)
})

test('levels and times', () => {
  expect([
    stepped(0.99, true),
    stepped(0.01, false),
    Array.from({ length: 10 }).reduce<number>(level => stepped(level, true), 0.3),
  ]).toEqual([1, 0, 0.5])
  expect([clockText(0), clockText(3_600_000), clockText(86_400_000 + 61_000)]).toEqual([
    '00:00:00',
    '01:00:00',
    '00:01:01',
  ])
})
