import type { ClockRule } from '~/model/records/attendance'
import { distance, type Point } from '../coordinates'
import { scopes } from './attendanceCodes'
import { settingOf } from './clockRuleSettings'

/** One of the rule's places reaches as far; perhaps, where the position may be so many metres off. */
export const isInArea = ({ clockPositions }: Pick<ClockRule, 'clockPositions'>, at: Point, accuracy = 0) =>
  clockPositions.some(
    ({ lon, lat, rangeLimit }) => distance(at, [Number(lon), Number(lat)]) - accuracy <= Number(rangeLimit),
  )

const notAllowed = 3
/** What a punch outside all places counts as; undefined where the rule allows none. Whoever is on a trip does field work. */
export const scopeOutside = (rule: Pick<ClockRule, 'ruleCommutingParams'>, { isAway }: { isAway: boolean }) => {
  if (isAway) return scopes.fieldWork
  const result = Number(settingOf(rule, 'OUT_CIRCLE_AREA_CLOCK_RESULT'))
  return result === notAllowed ? undefined : result
}
