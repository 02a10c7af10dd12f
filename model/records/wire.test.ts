import { expect, test } from 'vitest'
import { z } from 'zod'
import * as wire from './wire'

const no = Symbol('refused')
const read = (schema: z.ZodType, value: unknown) => {
  const found = z.object({ it: schema }).safeParse(value === undefined ? {} : { it: value })
  return found.success ? found.data.it : no
}

const fields = (count: number) =>
  JSON.stringify(Object.fromEntries(Array.from({ length: count }, (_, at) => [`field${at}`, 1])))

test('values arrive in the shapes that phones send, and leave in one', () => {
  const table: [z.ZodType, ...[unknown, unknown][]][] = [
    [wire.id, ['12', 12], [12, 12], ['', no], [-1, no], ['9007199254740993', no], [null, no], [1.5, no]],
    [wire.maybeId, ['', undefined], [null, undefined], [undefined, undefined], ['7', 7], ['x', no]],
    [wire.figure(0, 10), ['', undefined], [null, undefined], ['0', 0], ['3.5', 3.5], [11, no], ['x', no], [' ', no]],
    [wire.count(1), ['2', 2], [2.5, no], [0, no]],
    [
      wire.money,
      ['5', '5.00'],
      [0.1, '0.10'],
      ['007.5', '7.50'],
      ['1.234', no],
      ['1e3', no],
      ['', undefined],
      ['-3.10', '-3.10'],
      ['1,200.50', '1200.50'],
      ['12，000', '12000.00'],
      ['1,20', no],
    ],
    [wire.flag, ['0', 0], [true, 1], ['1', 1], [false, 0], ['false', 0], [2, no]],
    [
      wire.day,
      ['2026-1-5', '2026-01-05'],
      ['2026-01-05 00:00:00', '2026-01-05'],
      [Date.UTC(2026, 0, 5), '2026-01-05'],
      ['2026-02-30', no],
      ['soon', no],
      ['', undefined],
      [Date.UTC(1958, 3, 1), '1958-04-01'],
      [-1e20, no],
      [8e15, no],
    ],
    [
      wire.moment,
      ['2026-1-5 9:00', '2026-01-05 09:00:00'],
      [new Date(2026, 0, 5, 9).getTime(), '2026-01-05 09:00:00'],
      ['2026-13-01 00:00:00', no],
      [-1e20, no],
      ['9999999999999999', no],
    ],
    [
      wire.ids,
      ['3,4,3', [3, 4]],
      [
        ['5', 5, 6],
        [5, 6],
      ],
      ['', []],
      [undefined, []],
      [['x'], no],
      ['1,'.repeat(10_001), no],
    ],
    [
      wire.people,
      [
        [{ memberId: '3', id: 9 }, { userId: 4 }, { objectId: 5 }, { id: '3' }],
        [3, 4, 5],
      ],
      [[{}], no],
    ],
    [
      wire.files,
      [
        [
          { annexId: 4, annexName: 'b' },
          { id: '5', name: 'c', url: 'https://elsewhere' },
        ],
        [
          { id: 4, name: 'b' },
          { id: 5, name: 'c' },
        ],
      ],
      [null, []],
      [[{ url: 'x' }], no],
    ],
    [
      wire.many(z.number(), 2, { least: 1 }),
      [
        [1, 2],
        [1, 2],
      ],
      [[1, 2, 3], no],
      [[], no],
      [[1, 'x'], no],
    ],
    [wire.named(z.string(), 1), [{ a: 'b' }, { a: 'b' }], [{ a: 'b', c: 'd' }, no], [{ a: 1 }, no]],
    [wire.json(z.any().transform(value => Object.keys(value).length)), [fields(4000), 4000], [fields(9000), no]],
    [wire.json(z.number()), ['['.repeat(100_000), no], [`"${'a'.repeat(400_000)}"`, no]],
    [wire.json(z.array(z.number())), ['[1,2]', [1, 2]], [[3], [3]], ['[', no]],
    [wire.text(3, '必填'), [' ab ', 'ab'], ['abcd', no], ['  ', no], [12, '12']],
    [wire.text(3), [null, ''], [undefined, '']],
  ]
  for (const [schema, ...cases] of table)
    for (const [sent, kept] of cases) expect(read(schema, sent), `${JSON.stringify(sent)}`).toEqual(kept)
})

test('a long list is counted before anybody looks at it, and left at its first wrong entry', () => {
  let looked = 0
  const wrong = z.unknown().refine(() => (looked++, false))
  const entries = new Array(100_000).fill('')
  expect([read(wire.many(wrong, 99_999), entries), looked]).toEqual([no, 0])
  expect([read(wire.many(wrong, 100_000), entries), looked]).toEqual([no, 1])
})

test('plain entries of a list come out as their schema reads them', () => {
  const entry = z.object({ day: wire.day, id: wire.id })
  const entries: unknown[] = [
    { day: '2026-02-03', id: 7 },
    { id: '7', day: '2026-2-3', more: 1 },
    { day: null, id: 7 },
    { id: 7 },
    { day: 1_770_000_000_000, id: 0 },
    { day: '2026-02-30', id: 7 },
    { day: '2026-02-03', id: -1 },
    { day: '2026-02-03', id: 1.5 },
    { day: '2026-02-03' },
    [],
    null,
    'x',
  ]
  const bySchema = (value: unknown) => read(entry, value)
  // What has been read once is known the second time.
  for (const time of ['first', 'second'])
    for (const value of entries)
      expect(read(wire.many(entry, 9), [value]), `${time} ${JSON.stringify(value)}`).toEqual(
        bySchema(value) === no ? no : [bySchema(value)],
      )
  expect(read(wire.many(wire.day, 9), [1_770_000_000_000, '2026-2-3', 5])).toEqual([
    '2026-02-02',
    '2026-02-03',
    '1970-01-01',
  ])
  const checked = entry.refine(({ id }) => id < 5)
  expect(read(wire.many(checked, 9), [entries[0]])).toBe(no)
})
