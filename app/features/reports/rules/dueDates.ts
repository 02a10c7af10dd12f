/*
 * Turns the rules of a report kind into form values and back. `wayOf` fills the form that
 * `wayFields` describes, and `rulesFrom` builds the rules from the edited values and the earlier
 * ones. The form keeps the end of a cycle under three keys, endDay, endWeek and endMonth, while
 * the rules have the single code reportEndCurrent; `ends` maps between them by cycle.
 */
import type { ReportRule } from '~/model/records/reports'
import type { Field, Values } from '~/model/rules/formFields'
import { ruleValue, wayCodes } from '~/model/rules/reportRules'

declare module '~/app/frame/pageWork' {
  interface PageWork {
    /** How often a kind of report is due, and when, on its way back to the rules of that kind. */
    reportRule: ReportRule[]
  }
}

/**
 * Codes are text and count from `first`: 当日 and 次日 get '0' and '1', while 按日, 按周 and 按月 start at 1
 * and get '1' to '3'.
 */
const choice = (key: string, label: string, names: string[], first = 0): Field => ({
  key,
  label,
  kind: 'choice',
  options: names.map((name, at) => ({ code: String(at + first), name })),
})
const during = (cycle: string) => (values: Values) => values.repeatInterval === cycle
/**
 * Must agree with the codes of repeatInterval and the keys of `ends`, or fields are shown for the
 * wrong cycle.
 */
const [daily, weekly, monthly] = ['1', '2', '3']

/** How a report comes round: each cycle asks for its own day. */
export const wayFields: Field[] = [
  choice('repeatInterval', '重复周期', ['按日', '按周', '按月'], 1),
  { ...choice('endDay', '汇报截止日期', ['当日', '次日']), when: during(daily) },
  { ...choice('endWeek', '汇报截止日期', ['本周', '下周']), when: during(weekly) },
  { ...choice('endMonth', '汇报截止日期', ['本月', '下月']), when: during(monthly) },
  { ...choice('reportEndWeek', '截止星期', ['日', '一', '二', '三', '四', '五', '六']), when: during(weekly) },
  {
    ...choice(
      'reportEndDay',
      '截止日',
      Array.from({ length: 31 }, (_, at) => `${at + 1}日`),
      1,
    ),
    when: during(monthly),
  },
  { key: 'reportEndTime', label: '截止时间', kind: 'time' },
  { key: 'reminderWrite', label: '提醒填写', kind: 'switch', apart: true },
  { key: 'reminderTime', label: '提醒时间', kind: 'time', when: values => !!values.reminderWrite },
  { key: 'skipWeekend', label: '跳过周末', kind: 'switch', apart: true, when: during(daily) },
  { key: 'skipFestivalAndHoliday', label: '跳过节假日', kind: 'switch', when: during(daily) },
]
const ends: Record<string, string> = { 1: 'endDay', 2: 'endWeek', 3: 'endMonth' }
/**
 * Holds values for the cycles not in use as well, so that switching the cycle finds a choice
 * ready; '1' for endDay is 次日.
 */
export const fresh = {
  endDay: '1',
  endWeek: '1',
  endMonth: '1',
  reportEndWeek: '1',
  reportEndDay: '1',
  reportEndTime: '10:00',
  reminderTime: '10:00',
}

/** In whatever order they stand. */
export const wayOf = (rules: ReportRule[]): Values => {
  // Option codes are text, so a rule value of 2 becomes '2' and finds its option.
  const value = (code: string, otherwise: string) => String(ruleValue(rules, code, otherwise))
  // The cycle comes first because it decides which key takes reportEndCurrent: with cycle '2' and
  // an end of '0', endWeek becomes '0' and endDay keeps the '1' of `fresh`.
  const cycle = value('repeatInterval', '1')
  const isOn = (code: string, otherwise: string) => Number(value(code, otherwise)) === 1
  return {
    ...fresh,
    repeatInterval: cycle,
    [ends[cycle] ?? 'endDay']: value('reportEndCurrent', '1'),
    reportEndWeek: value('reportEndWeek', '1'),
    reportEndDay: value('reportEndDay', '1'),
    reportEndTime: value('reportEndTime', '10:00'),
    reminderWrite: isOn('reminderWrite', '0'),
    reminderTime: value('reminderTime', '10:00'),
    skipWeekend: isOn('skipWeekend', '1'),
    skipFestivalAndHoliday: isOn('skipFestivalAndHoliday', '1'),
  }
}

/** All rules of the cycle, also those that the list lacked; what this page doesn't know stays. */
export const rulesFrom = (values: Values, before: ReportRule[]): ReportRule[] => {
  const cycle = String(values.repeatInterval)
  const flag = (value: unknown) => (value ? '1' : '0')
  // Only rules that fit the cycle are built: weekly adds reportEndWeek, monthly reportEndDay,
  // daily the two skips, and reminderTime needs the reminder switched on.
  const own: [code: string, name: string, value: unknown][] = [
    ['repeatInterval', '重复周期', cycle],
    ['reportEndCurrent', '汇报截止日期', values[ends[cycle]]],
    ...((cycle === weekly
      ? [['reportEndWeek', '汇报截止周', values.reportEndWeek]]
      : cycle === monthly
        ? [['reportEndDay', '汇报截止时间', values.reportEndDay]]
        : []) as [string, string, unknown][]),
    ['reportEndTime', '汇报截止时刻', values.reportEndTime],
    ...((cycle === daily
      ? [
          ['skipWeekend', '跳过周末', flag(values.skipWeekend)],
          ['skipFestivalAndHoliday', '跳过节假日', flag(values.skipFestivalAndHoliday)],
        ]
      : []) as [string, string, unknown][]),
    ['reminderWrite', '提醒填写', flag(values.reminderWrite)],
    ...((values.reminderWrite ? [['reminderTime', '提醒时间', values.reminderTime]] : []) as [
      string,
      string,
      unknown,
    ][]),
  ]
  // A known rule keeps its further fields and its name and gets the new value. Earlier rules whose
  // code is in `wayCodes` survive only through `own`.
  return [
    ...own.map(([code, name, value]) => ({
      ...before.find(rule => rule.code === code),
      code,
      name: before.find(rule => rule.code === code)?.name ?? name,
      value: String(value),
    })),
    ...before.filter(({ code }) => !wayCodes.has(code)),
  ]
}
