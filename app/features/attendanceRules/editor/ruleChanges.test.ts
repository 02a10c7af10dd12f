import { expect, test } from 'vitest'
import type { ClockRule } from '~/model/records/attendance'
import { ruleTemplate } from '~/model/rules/attendance/clockRuleSettings'
import { changesOf, rebased } from './ruleChanges'

test('only what was changed is sent of a saved rule', () => {
  const [ann, ben] = [
    { objectType: 4, objectId: 7, objectName: 'Ann' },
    { objectType: 4, objectId: '8', objectName: 'Ben' },
  ]
  const before = {
    ...ruleTemplate(),
    id: 1,
    ruleMembers: [ann, ben],
    clockShifts: [{ id: 3, week: '1' }],
  } as unknown as ClockRule
  const same = { ...before, ruleMembers: [{ ...ben, objectId: 8 }, ann], ruleWhiteList: [] }
  expect(changesOf(before, same)).toEqual({ clockType: 1, changed: {}, ruleCommutingParams: [] })

  const [photo, ...others] = before.ruleCommutingParams
  const changed = {
    ...same,
    clockType: 4,
    name: '新',
    ruleMembers: [ann],
    changed: { ruleMembers: { came: [], went: [ben] } },
    clockShifts: [{ id: 3, week: '2', clockShiftTimeIntervals: [] }],
    ruleCommutingParams: [{ ...photo, value: '1' }, ...others],
  }
  expect(changesOf(before, changed as never)).toEqual({
    clockType: 4,
    name: '新',
    ruleMembers: [ann],
    changed: { ruleMembers: { came: [], went: [ben] } },
    clockShifts: changed.clockShifts,
    ruleCommutingParams: [{ ...photo, value: '1' }],
  })
})

test('where a colleague was quicker, theirs stands and is named; what only one of both changed stays', () => {
  const [photo, holidays, outside] = ruleTemplate().ruleCommutingParams
  const rule = (name: string, ...values: string[]) =>
    ({
      ...ruleTemplate(),
      id: 1,
      name,
      ruleCommutingParams: [photo, holidays, outside].map((param, at) => ({ ...param, value: values[at] })),
    }) as unknown as ClockRule
  const { rule: both, clashes } = rebased(
    rule('乙', '1', '0', '3'),
    rule('甲', '0', '0', '1'),
    rule('甲', '0', '1', '2'),
  )
  expect([both.name, ...both.ruleCommutingParams.map(({ value }) => value), clashes]).toEqual([
    '乙',
    '1',
    '1',
    '2',
    ['范围外打卡结果'],
  ])
})
