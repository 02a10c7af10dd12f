import { expect, test } from 'vitest'
import { type AuditProcess, mayAct, ownStep } from './ownStep'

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
