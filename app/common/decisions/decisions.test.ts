import { expect, test } from 'vitest'
import { compare } from './compareVersions'
import { type AuditProcess, mayAct, ownStep } from './ownStep'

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

test('who may act reads it from the trail', () => {
  const trail = (isSequence: number, ...steps: [isMe: number, result: number][]): AuditProcess => ({
    id: 1,
    isSequence,
    auditProcessDetails: steps.map(([isMe, result]) => ({ isMe, result, type: 1 })),
  })
  expect(mayAct(trail(1, [0, 3], [1, 0]))).toBe(false)
  expect(mayAct(trail(1, [0, 1], [1, 3]))).toBe(true)
  expect(mayAct(trail(0, [0, 0], [1, 0]))).toBe(true)
  expect(mayAct(trail(0, [1, 1]))).toBe(false)
  expect(mayAct(trail(0, [1, 0], [1, 1])), 'for somebody who has left, after their own').toBe(true)
  expect(ownStep(trail(1, [1, 1], [1, 3]))?.result).toBe(3)
})
