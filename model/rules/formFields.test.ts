/*
 * Checks the form field rules by round trips and small worked cases. Form values go through toWire
 * and come back through fromWire, refusals come from refusalOf, and the remaining helpers decide
 * what is empty, what is the same and how a value reads. The tests share two fixtures and change
 * neither of them.
 */
import { expect, test } from 'vitest'
import { type Field, fromWire, isMissing, isSame, refusalOf, textOf, totalOf, toWire, type Values } from './formFields'

/**
 * The order matters: code 0 stands second, so its position from 1 is 2, while code 1 has position
 * 0 when counted from 0. Sorting the options by code would change the expected positions below.
 */
const gender = [
  { code: 1, name: '男' },
  { code: 0, name: '女' },
]
const file = { id: 4, attachmentId: 4, url: '/files/x/a.pdf', name: 'a.pdf' }

test('values travel as each field says, and come back the same', () => {
  // The third column is both what toWire must give and what fromWire starts from, so a row fits
  // only where nothing is lost on the way. Joined '0,1' comes back as the numbers 0 and 1 because
  // options are matched as text and their own code is returned.
  const table: [Partial<Field>, held: unknown, sent: unknown][] = [
    [{ kind: 'text' }, ' a ', ' a '],
    [{ kind: 'digits', sent: 'number' }, '12', 12],
    [{ kind: 'day' }, '2026-12-23', '2026-12-23'],
    [{ kind: 'day', sent: 'midnight' }, '2026-12-23', '2026-12-23 00:00:00'],
    [{ kind: 'day', sent: 'utc' }, '2026-12-23', Date.UTC(2026, 11, 23)],
    [{ kind: 'moment', sent: 'ms' }, '2026-12-23 09:00:00', new Date(2026, 11, 23, 9).getTime()],
    [{ kind: 'days' }, ['2026-12-23', '2026-12-24'], '2026-12-23,2026-12-24'],
    [{ kind: 'choice', options: gender }, 0, 0],
    [{ kind: 'choice', options: gender, sent: 'position' }, 0, 2],
    [{ kind: 'choice', options: gender, sent: 'position0' }, 1, 0],
    [{ kind: 'choice', options: gender, sent: 'name' }, 0, '女'],
    [{ kind: 'several', options: gender, sent: 'joined' }, [0, 1], '0,1'],
    [{ kind: 'several', options: gender, sent: 'position' }, [0, 1], [2, 1]],
    [{ kind: 'switch' }, true, 1],
    [
      { kind: 'rows', columns: [{ key: 'day', label: '', kind: 'day', sent: 'midnight' }] },
      [{ day: '2026-01-02' }],
      [{ day: '2026-01-02 00:00:00' }],
    ],
  ]
  for (const [about, held, sent] of table) {
    const field = { key: 'it', label: '', ...about } as Field
    expect(toWire([field], { it: held }), JSON.stringify(about)).toEqual({ it: sent })
    expect(fromWire([field], { it: sent }), JSON.stringify(about)).toEqual({ it: held })
  }
  // Files are tested one way only, since fromWire leaves annex entries as they are. The second
  // file has neither id nor attachmentId yet, so it is dropped.
  const files: Field = { key: 'it', label: '', kind: 'files', sent: 'annex' }
  expect(toWire([files], { it: [file, { name: 'on its way', url: '', uuid: '1' }] })).toEqual({
    it: [{ annexId: 4, annexName: 'a.pdf' }],
  })
})

test('a record keeps what its form does not know; two days have keys of their own', () => {
  const fields: Field[] = [
    { key: 'name', label: '', kind: 'text' },
    { key: 'note', label: '', kind: 'text', spare: true },
    { key: 'span', label: '', kind: 'days', keys: ['startDate', 'endDate'] },
  ]
  // Frozen, so toWire has to work on a copy: a write to the record itself would throw.
  const record = Object.freeze({
    id: 3,
    type: 'odd',
    name: 'a',
    note: 'b',
    startDate: '2026-01-02 00:00:00',
    endDate: '2026-01-03 00:00:00',
  })
  const values = fromWire(fields, record)
  expect(values).toEqual({ name: 'a', note: 'b', span: ['2026-01-02', '2026-01-03'] })
  // The id and type are absent from the values and come from the third argument. The emptied spare
  // note is deleted from the body, although the record held 'b'.
  expect(toWire(fields, { ...values, name: 'c', note: '' }, record)).toEqual({
    id: 3,
    type: 'odd',
    name: 'c',
    startDate: '2026-01-02',
    endDate: '2026-01-03',
  })
})

test('the first refusal in the stated order counts; hidden fields are not asked', () => {
  const fields: Field[] = [
    { key: 'a', label: '', kind: 'text', need: 'A' },
    { key: 'b', label: '', kind: 'choice', need: 'B', when: ({ a }) => a === 'x' },
    { key: 'rows', label: '', kind: 'rows', columns: [{ key: 'sum', label: '', kind: 'money', need: '金额' }] },
  ]
  const refusal = (values: Values, checks?: Parameters<typeof refusalOf>[2]) => refusalOf(fields, values, checks)?.text
  expect(refusal({ a: '' })).toBe('A')
  expect(refusal({ a: 'y' })).toBeUndefined()
  expect(refusal({ a: 'x' })).toBe('B')
  // With a empty, b is hidden and skipped; the function then refuses before the check of a is
  // reached.
  expect(refusal({ a: '' }, ['b', () => ({ key: 'a', text: '先' }), 'a'])).toBe('先')
  // The key leads to the cell: row 1 counted from 0, then its column. The rows field has no need
  // of its own, so the column's text stands.
  expect(refusalOf(fields, { a: 'y', rows: [{ sum: '1' }, { sum: '' }] })).toEqual({ key: 'rows.1.sum', text: '金额' })
})

test('what counts as empty, as the same, and how it reads', () => {
  expect([' ', '0', false].map(value => isMissing({ kind: 'text' }, value))).toEqual([false, false, false])
  expect(['', [], null, undefined, 0].map(value => isMissing({ kind: 'text' }, value))).toEqual([
    true,
    true,
    true,
    true,
    true,
  ])
  expect(isMissing({ kind: 'choice' }, 0)).toBe(false)
  // Files compare as "4 a.pdf", so a changed url makes no difference.
  expect(isSame({ a: 100, files: [file] }, { a: '100', files: [{ ...file, url: 'signed anew' }] })).toBe(true)
  expect(isSame(['a'], ['b'])).toBe(false)
  const text = (about: Partial<Field>, value: unknown) => textOf({ key: 'it', label: '', ...about } as Field, value)
  expect(text({ kind: 'choice', options: gender }, 0)).toBe('女')
  expect(text({ kind: 'several', options: gender }, [1, 0])).toBe('男、女')
  expect(text({ kind: 'digits', unit: '人' }, '0')).toBe('0人')
  expect(text({ kind: 'day' }, null)).toBe('')
  const money = { key: 'sum', label: '', kind: 'money', unit: '元' } as const
  expect(['1234567.5', 460000, '1，200', '待定', ''].map(value => textOf(money, value))).toEqual([
    '1,234,567.50元',
    '460,000.00元',
    '1,200.00元',
    '待定',
    '',
  ])
  const total = (...sums: unknown[]) =>
    totalOf(
      [money],
      sums.map(sum => ({ sum })),
    )
  // Sums are made in whole cents: 10 + 20 gives 0.30, and 43800 + 0 + 87600 gives 1,314.00. A
  // single row has no total.
  expect([total('0.1', '0.2'), total('438.00', '', 876), total('5.', 0, undefined), total('438.00')]).toEqual([
    '0.30元',
    '1,314.00元',
    '5.00元',
    '',
  ])
  // None says a sum that can't be sent.
  expect(['待定', ' ', '1e5', '1.005'].map(sum => total('1', sum))).toEqual(['', '', '', ''])
})
