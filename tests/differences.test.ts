import { expect, test } from 'vitest'
import { differences } from './years/differences'

const [first, second, third] = [
  { id: 1, name: '甲', rank: 1 },
  { id: 2, name: '乙', rank: 1 },
  { id: 3, name: '丙', rank: 2 },
]

test.each<[string, unknown, unknown, unknown[]]>([
  ['rows of equal rank may change places', [first, second, third], [second, first, third], []],
  [
    'others may not',
    [first, second, third],
    [third, first, second],
    [{ field: '[] in another order', then: [first, second, third], now: [third, first, second] }],
  ],
  [
    'a field is compared in its own row, wherever that stands',
    [first, second],
    [second, { ...first, name: '丁' }],
    [{ field: '[].name', then: '甲', now: '丁', row: first }],
  ],
  [
    'what is told of another day is another row',
    { days: [{ 日期: '2026-01-05', 请假: 4 }] },
    { days: [{ 日期: '2026-01-06', 请假: 4 }] },
    [
      { field: 'days[]', then: { 日期: '2026-01-05', 请假: 4 } },
      { field: 'days[]', now: { 日期: '2026-01-06', 请假: 4 } },
    ],
  ],
  ['a row that comes twice is missed when it comes once', [1, 1], [1], [{ field: '[]', then: 1 }]],
  ['a list that is gone is missed row by row', { all: [first] }, {}, [{ field: 'all[]', then: first }]],
])('%s', (_, then, now, found) => expect(differences(then, now)).toEqual(found))
