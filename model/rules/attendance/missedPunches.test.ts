import { expect, test } from 'vitest'
import { moment, monday, office } from '~/tests/judgedDays'
import { momentAt } from '../dayMinutes'
import { reclockRefusal } from './missedPunches'
import { ruleFor } from './ruleOfPerson'

test('whose rule counts, and when a day can still be mended', () => {
  const rule = (id: number, members: [number, number][], more = {}) => ({
    ...office({ shift: 'A' }).rule,
    id,
    ruleMembers: members.map(([objectType, objectId]) => ({ objectType, objectId })),
    ...more,
  })
  const rules = [rule(1, [[3, 100]]), rule(2, [[3, 10]], { leftOut: [8] }), rule(3, [[4, 7]])]
  const mine = (id: number, departments = [10, 100]) => ruleFor({ id, departments }, rules).commute?.id
  expect([mine(7), mine(9), mine(8), mine(9, [11, 100]), mine(9, [11])]).toEqual([3, 2, 1, 1, undefined])

  const now = momentAt('2026-11-10', 600)
  const refusal = (params: Record<string, string>, date = monday, filed = 0) =>
    reclockRefusal(
      {
        ruleCommutingParams: Object.entries(params).map(([code, value]) => ({
          code: `ALLOW_SPULLY_CLOCK_IN${code}`,
          value,
        })),
      },
      date,
      { filed, now },
    )
  expect(refusal({})).toBe('管理员未设置可补卡功能')
  expect(refusal({ '': '1' })).toBeUndefined()
  expect(refusal({ '': '1', _FREQUENCY_MONTH_LIMIT: '2' }, monday, 2)).toBe('补卡次数已上限')
  expect(refusal({ '': '1', _TIME_LIMIT: '3' })).toBe('已超出可补卡时间限制')
  const within = (days: string, at: string) =>
    reclockRefusal(
      {
        ruleCommutingParams: [
          { code: 'ALLOW_SPULLY_CLOCK_IN', value: '1' },
          { code: 'ALLOW_SPULLY_CLOCK_IN_TIME_LIMIT', value: days },
        ],
      },
      monday,
      { filed: 0, now: moment(monday, at) },
    )
  expect(
    ['23:59', '2026-11-03 00:00'].map(at => !within('0', at)),
    'on the day itself',
  ).toEqual([true, false])
  expect(
    ['2026-11-03 23:59', '2026-11-04 00:00'].map(at => !within('1', at)),
    'the whole day after',
  ).toEqual([true, false])
  expect([
    refusal({ '': '1', _MONTH_END_DATE: '5' }, '2026-10-30'),
    refusal({ '': '1', _MONTH_END_DATE: '10' }, '2026-10-30'),
  ]).toEqual(['已超出每月补卡截至日期', undefined])
})
