import type { ClockRule } from '~/model/records/attendance'
import { readMoment } from '../dates'
import { wholeDay, momentAt } from '../dayMinutes'
import { settingOf } from './clockRuleSettings'

/** Which missed punches may be filed later. */

/** So many minutes after work somebody may have gone home: a night and overtime end on the next day. */
export const longestOvertime = 720

export const reclockWaits = '补卡申请审批中，请勿重复提交'
/** Why a day can't be mended by a re-clock; `filed` counts those of its month that wait or have passed. */
export const reclockRefusal = (
  rule: Pick<ClockRule, 'ruleCommutingParams'> | undefined,
  date: string,
  { filed, now }: { filed: number; now: number },
): string | undefined => {
  const limit = (name: string) => Number(rule ? settingOf(rule, `ALLOW_SPULLY_CLOCK_IN_${name}`) : -1)
  if (!rule || settingOf(rule, 'ALLOW_SPULLY_CLOCK_IN') === '0') return '管理员未设置可补卡功能'
  const times = limit('FREQUENCY_MONTH_LIMIT')
  if (times !== -1 && filed >= times) return '补卡次数已上限'
  const days = limit('TIME_LIMIT')
  if (days !== -1 && now >= momentAt(date, (days + 1) * wholeDay)) return '已超出可补卡时间限制'
  const last = limit('MONTH_END_DATE')
  if (last === -1) return
  const at = readMoment(date)
  const end = new Date(at.getFullYear(), at.getMonth() + 2, 0).getDate()
  if (now >= new Date(at.getFullYear(), at.getMonth() + 1, Math.min(last, end) + 1).getTime())
    return '已超出每月补卡截至日期'
}
