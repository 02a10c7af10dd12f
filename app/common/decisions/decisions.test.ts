import { expect, test } from 'vitest'
import { actionsOf } from './projectRowActions'
import { compare } from './compareVersions'
import { type AuditProcess, mayAct, ownStep } from './ownStep'

test('what a row offers: by role, state and project', () => {
  const applicant = { isApplicationUser: true, isAuditUser: false }
  const approver = { isApplicationUser: false, isAuditUser: true }
  const both = { isApplicationUser: true, isAuditUser: true }
  const neither = { isApplicationUser: false, isAuditUser: false }
  const offers = (kind: Parameters<typeof actionsOf>[0], who: typeof both, auditResult: number, projectStatus = 1) =>
    actionsOf(kind, { ...who, auditResult, projectStatus })
      .map(({ label }) => label)
      .join(' ')
  for (const [kind, who, result, status, labels] of [
    ['project', applicant, 1, 1, '查看详情 项目变更'],
    ['project', applicant, 1, 3, '查看详情'],
    ['project', approver, 0, 3, '查看详情 项目审批'],
    ['project', approver, 2, 1, '查看详情'],
    ['project', both, 1, 1, '查看详情 项目变更 项目审批'],
    ['project', both, 0, 1, '查看详情 项目审批'],
    ['project', both, 0, 4, '查看详情'],
    ['project', neither, 1, 1, ''],
    ['progress', approver, 0, 2, '查看详情'],
    ['archives', both, 1, 4, '查看详情 档案审批 附件管理'],
    ['archives', neither, 1, 1, '查看详情'],
    ['archives', neither, 0, 1, ''],
    ['project', both, 2, 1, '查看详情'],
    ['contract', both, 1, 1, '查看详情 合同变更'],
    ['contract', both, 2, 1, '查看详情 合同审批'],
    ['contract', approver, 1, 3, '查看详情'],
    ['risk', neither, 0, 1, '查看详情'],
    ['daily', neither, 0, 1, ''],
  ] as const)
    expect(offers(kind, who, result, status), `${kind} ${JSON.stringify(who)} ${result} ${status}`).toBe(labels)
})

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
  expect(ownStep(trail(1, [1, 1], [1, 3]))?.result).toBe(3)
})
