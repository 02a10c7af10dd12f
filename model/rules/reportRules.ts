import type { ReportRule } from '~/model/records/reports'
import { cycles, type ReportKind } from './reportForms'

/** By which rules reports are owed. */

const weekdays = ['周日', '周一', '周二', '周三', '周四', '周五', '周六']
export const isWeek = (value: unknown) => weekdays[Number(value)]

const rule = (code: string, value: string | number, name: string): ReportRule => ({ code, value: String(value), name })
/** The pages read them from top to bottom. */
export const rulesOf = ({ every, skips, dueNextDay }: ReportKind): ReportRule[] => [
  rule('repeatInterval', every, '重复周期'),
  rule('reportEndCurrent', every === cycles.month || dueNextDay ? 1 : 0, '汇报截止日期'),
  ...(every === cycles.week
    ? [rule('reportEndWeek', 0, '汇报截止周')]
    : every === cycles.month
      ? [rule('reportEndDay', 1, '汇报截止时间')]
      : []),
  rule('reportEndTime', dueNextDay ?? (every === cycles.month ? '00:00' : '23:59'), '汇报截止时刻'),
  ...(every === cycles.day
    ? [rule('skipWeekend', skips ? 1 : 0, '跳过周末'), rule('skipFestivalAndHoliday', skips ? 1 : 0, '跳过节假日')]
    : []),
  rule('reminderWrite', 0, '提醒填写'),
  rule('allowMutilpeSubmission', 1, '允许提交多份'),
  rule('allowRepairResult', 1, '允许补交'),
  rule('sendSummaryNotificationAtReportDeadline', 1, '截止时发送汇总通知'),
  rule('ReceiveReportNotifyRecipientimmediately', 1, '收到汇报时立即通知'),
]
const time = /^([01]?\d|2[0-3]):[0-5]\d$/
const flag = /^[01]$/
const shapes: Record<string, RegExp> = {
  repeatInterval: /^[123]$/,
  reportEndCurrent: flag,
  reportEndWeek: /^[0-6]$/,
  reportEndDay: /^([1-9]|[12]\d|3[01])$/,
  reportEndTime: time,
  reminderWrite: flag,
  reminderTime: time,
  skipWeekend: flag,
  skipFestivalAndHoliday: flag,
  allowMutilpeSubmission: flag,
  allowRepairResult: flag,
  sendSummaryNotificationAtReportDeadline: flag,
  ReceiveReportNotifyRecipientimmediately: flag,
}
export const ruleValue = (rules: ReportRule[], code: string, otherwise = '') =>
  rules.findLast(it => it.code === code)?.value ?? otherwise
export const isOn = (rules: ReportRule[], code: string) => Number(ruleValue(rules, code, '0')) === 1
const needed = ['repeatInterval', 'reportEndCurrent', 'reportEndTime']
const dayOfCycle: Record<string, string[]> = { 2: ['reportEndWeek'], 3: ['reportEndDay'] }
/** Periods are counted by them: a time that no day has would never end, and without a cycle there are none. */
export const areRules = (rules: ReportRule[]) =>
  rules.every(({ code, value }) => Object.hasOwn(shapes, code) && shapes[code].test(value)) &&
  [...needed, ...(dayOfCycle[ruleValue(rules, 'repeatInterval')] ?? [])].every(code =>
    rules.some(rule => rule.code === code),
  )

/** How often a report is due, and when: changed as one. */
export const wayCodes = new Set([
  'repeatInterval',
  'reportEndCurrent',
  'reportEndWeek',
  'reportEndDay',
  'reportEndTime',
  'skipWeekend',
  'skipFestivalAndHoliday',
  'reminderWrite',
  'reminderTime',
])
/** What somebody changed of the rules that they knew, upon what others have made of these since. */
export const rulesUpon = (current: ReportRule[], known: ReportRule[], sent: ReportRule[]): ReportRule[] => {
  const wayText = (rules: ReportRule[]) =>
    rules
      .flatMap(({ code, value }) => (wayCodes.has(code) ? [`${code} ${value}`] : []))
      .sort()
      .join()
  const hasNewWay = wayText(known) !== wayText(sent)
  const changed = sent.filter(({ code, value }) => (wayCodes.has(code) ? hasNewWay : ruleValue(known, code) !== value))
  return [
    ...current.filter(({ code }) => (wayCodes.has(code) ? !hasNewWay : !changed.some(rule => rule.code === code))),
    ...changed,
  ]
}

/** When a report is due, in words. */
export const getTime = (rules: ReportRule[]): string => {
  const [cycle, choice, time] = ['repeatInterval', 'reportEndCurrent', 'reportEndTime'].map(code =>
    ruleValue(rules, code),
  )
  const day = rules.findLast(({ code }) => code === 'reportEndWeek' || code === 'reportEndDay')?.value
  if (cycle === '' || choice === '') return ''
  const texts: Record<string, string> = {
    '1 0': `今日 00:00 - 今日${time}`,
    '1 1': `今日 ${time} - 明日${time}`,
    '2 0': `周一00:00 - 每${isWeek(day)} ${time}`,
    '2 1': `${isWeek(day)} ${time} - 下${isWeek(day)} ${time}`,
    '3 0': `每月${day}日 ${time} - 每月${day}日 ${time}`,
    '3 1': `每月${day}日 ${time} - 下月${day}日 ${time}`,
  }
  return texts[`${Number(cycle)} ${Number(choice)}`] ?? ''
}
