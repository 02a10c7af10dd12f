import type { ReportRule } from '~/model/records/reports'
import { at, type Calendar, dayText, isSkipped, type Period } from './reportPeriods'
import { isOn, ruleValue } from './reportRules'

export const isReminding = (rules: ReportRule[]) => isOn(rules, 'reminderWrite')
/** When people are reminded: at their time of day, the last working one before the deadline; else an hour before it. */
export const reminderAt = (rules: ReportRule[], { from, deadline }: Period, calendar: Calendar): number => {
  const [sameDay, dayBefore] = [0, -1].map(days =>
    at(new Date(deadline), days, ruleValue(rules, 'reminderTime', '10:00')),
  )
  let moment = sameDay < deadline ? sameDay : dayBefore
  const isDayEarly = deadline - moment >= 86_400_000
  while (isSkipped(rules, dayText(moment), calendar))
    moment = at(new Date(moment), -1, ruleValue(rules, 'reminderTime', '10:00'))
  return isDayEarly || moment <= from ? deadline - 3_600_000 : moment
}
