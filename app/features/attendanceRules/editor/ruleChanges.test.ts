import { expect, test } from 'vitest'
import type { ClockRule } from '~/model/records/attendance'
import { ruleTemplate } from '~/model/rules/attendance/clockRuleSettings'
import { changesOf, draftFrom, rebased } from './ruleChanges'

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
    draftFrom(rule('乙', '1', '0', '3')),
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

test('who was ticked and unticked here joins the list that a colleague has changed meanwhile', () => {
  const member = (objectId: number, objectType = 4) => ({ objectId, objectType, objectName: `${objectId}` })
  const of = (...ruleMembers: ReturnType<typeof member>[]) =>
    ({ ...ruleTemplate(), id: 1, ruleMembers }) as unknown as ClockRule
  const before = of(member(1), member(2), member(3))
  const team = {
    id: 9,
    type: 3,
    name: '9',
    children: [
      { id: 3, type: 4, name: '3' },
      { id: 4, type: 4, name: '4' },
    ],
  }
  const now = { ...draftFrom(before), members: [...draftFrom(before).members.slice(1), team] }
  const { rule, clashes } = rebased(now, before, of(member(1), member(3), member(5)))
  expect([rule.members.map(({ id }) => id), clashes]).toEqual([[5, 9], []])
  expect(rebased(draftFrom(before), before, of(member(5))).rule.members.map(({ id }) => id)).toEqual([5])
})
