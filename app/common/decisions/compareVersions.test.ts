import { expect, test } from 'vitest'
import { compare } from './compareVersions'

test('versions differ in what somebody would call different', () => {
  const file = { id: 1, fileName: 'a.pdf' }
  const now = {
    name: 'a',
    note: '',
    attachments: [file, { id: 2, fileName: 'b' }],
    rows: [
      { id: 1, fund: 100, text: null },
      { id: 3, fund: 1 },
    ],
  }
  const then = {
    name: 'b',
    note: null,
    attachments: [{ id: '2', fileName: 'b' }, file],
    rows: [
      { id: '1', fund: '100' },
      { id: 2, fund: 5 },
    ],
  }
  const how = { fields: ['name', 'note'], files: true, rows: { key: 'rows', fields: ['fund', 'text'] } }
  const found = compare(now, then, how)
  expect(found.changed).toEqual(['name', 'note'])
  expect(found.counts).toEqual({ changed: 2, add: 1, del: 1 })
  expect(found.rows.map(({ now, then }) => [now?.id, then?.id])).toEqual([
    [1, '1'],
    [3, undefined],
    [undefined, 2],
  ])
  expect(compare(now, { ...then, attachments: [file] }, how).changed).toContain('attachments')
})
