/*
 * Describes ten kinds of work report as data and works out from their rules when each period runs,
 * is due and is reminded of. A kind's fields become a form through `reportFields` and, once filled
 * in, the lines of a card through `reportLines`. `rulesOf` gives a kind its starting rules as
 * coded texts, and the period functions read these back with `ruleValue`. `periodAt` finds one
 * period from a moment; `periodsIn` steps back from it, and `reminderAt` and `isSkipped` judge a
 * single period. Times are local, and only `periodsIn` reads the clock.
 */
import type { CalendarDay } from '~/model/records/attendance'
import type { ReportRule } from '~/model/records/reports'
import { formatDate, readMoment } from './days'
import { type Field, refusalOf, type Values } from './fields'
import { fieldOf, type Param, type TemplateField } from './templates'

/** Work reports: what each kind asks, and when its periods begin and end. Page, server and timer read them here. */

interface ReportKind {
  type: number
  code: string
  name: string
  picture: string
  /**
   * Their order counts: `lines` and the params of a card refer to them by position.
   */
  fields: TemplateField[]
  /** The lines of a card below its period: places among the fields, with labels of their own. */
  lines: [at: number, label?: string, unit?: string][]
  /** 1 days, 2 weeks, 3 months */
  every: 1 | 2 | 3
  /**
   * Turns on both `skipWeekend` and `skipFestivalAndHoliday` in the starting rules; read only
   * where `every` is 1.
   */
  skips?: boolean
}

const field = (code: string, type: number, name: string, options?: string[]): TemplateField => ({ code, type, name, ...(options ? { options } : {}) })
const pictures = field('pictures', 13, '图片')
/**
 * `reportFields` knows this one by its code and lets it stay empty, so the code has to be the same
 * in both places.
 */
const other = field('otherMatter', 2, '其他事项')
const progress = field('progress', 8, '完成情况', ['全部完成', '大部分完成', '部分完成', '未完成'])
const both: ReportKind['lines'] = [[0], [1]]

/**
 * Types run from 1 without gaps, in the order of the list, and `reportNames` relies on that. A
 * field put in before others shifts the positions in `lines`: [2, '拜访内容'] of type 6 means its
 * third field, `visitContent`.
 */
export const reportKinds: ReportKind[] = [
  { type: 1, code: 'dailyReport', name: '日报', picture: 'report/baogao', every: 1, skips: true, lines: both, fields: [field('doneWork', 2, '今日完成工作'), field('nextPlan', 2, '明日工作计划'), other, pictures] },
  { type: 2, code: 'weeklyReport', name: '周报', picture: 'report/baogao', every: 2, lines: both, fields: [field('doneWork', 2, '本周完成工作'), field('nextPlan', 2, '下周工作计划'), progress, other, pictures] },
  { type: 3, code: 'monthlyReport', name: '月报', picture: 'report/baogao', every: 3, lines: both, fields: [field('doneWork', 2, '本月完成工作'), field('nextPlan', 2, '下月工作计划'), progress, other, pictures] },
  { type: 4, code: 'freeReport', name: '自主汇报', picture: 'report/caigou', every: 1, lines: [[0, '汇报内容']], fields: [field('content', 2, '汇报内容'), pictures] },
  { type: 5, code: 'businessReport', name: '营业报告', picture: 'report/yybg', every: 1, lines: [[0, '今日销售额', '(元)'], [1, '今日销量']], fields: [field('daySales', 4, '今日销售额'), field('dayVolume', 3, '今日销量'), other, pictures] },
  {
    type: 6, code: 'visitRecord', name: '拜访记录', picture: 'report/baifang', every: 1, lines: [[0, '拜访客户名称'], [2, '拜访内容']],
    fields: [
      field('customerName', 1, '拜访客户名称'), field('visitWay', 8, '拜访方式', ['上门', '电话', '视频', '来访']), field('visitContent', 2, '拜访内容'),
      field('visitGoal', 9, '拜访目的', ['建立联系', '了解需求', '方案沟通', '签约回款', '售后回访']), pictures,
    ],
  },
  {
    type: 7, code: 'visitorApply', name: '访客申请', picture: 'report/dengluxingxi', every: 1, lines: [[0, '客户名称'], [2, '到访时间']],
    fields: [
      field('customerName', 1, '客户名称'), field('visitReason', 8, '来访事由', ['商务洽谈', '参观考察', '面试', '设备维护', '其他']), field('arriveTime', 6, '到访时间'),
      field('visitorCount', 3, '来访人数'), field('mobile', 15, '手机号'),
    ],
  },
  { type: 8, code: 'salesReport', name: '销售业绩', picture: 'report/xiaoshouqushi', every: 1, lines: [[0, '今日销售(元)'], [1, '月累计销售']], fields: [field('daySales', 4, '今日销售(元)'), field('monthSales', 4, '月累计销售'), other, pictures] },
  { type: 9, code: 'performWeeklyReport', name: '演出周报', picture: 'report/yanchu', every: 2, lines: [], fields: [field('performName', 1, '演出名称'), field('rondaName', 1, '场次名称'), field('performTime', 6, '演出时间')] },
  { type: 10, code: 'boxOfficeReport', name: '票房日报', picture: 'report/piaofang', every: 1, lines: [[0, '今日增加订单'], [1, '今日销售额'], [2, '今日总结']], fields: [field('newOrders', 3, '今日增加订单'), field('daySales', 4, '今日销售额'), field('summary', 2, '今日总结')] },
]
/**
 * With the entry for all in front, a name's place equals its type: place 3 is 月报, type 3.
 */
export const reportNames = ['全部模板', ...reportKinds.map(({ name }) => name)]
/**
 * Takes the number as text too, such as '3'; undefined for a type that isn't listed.
 */
export const reportKindOf = (type: number) => reportKinds.find(kind => kind.type === Number(type))
/**
 * The type of 演出周报, whose content is rows in `performDetails` instead of params.
 */
export const performance = 9

/** Only the last matter may stay empty; an empty one isn't sent. */
export const reportFields = (template: TemplateField[]): Field[] =>
  template.map(it => fieldOf(it, { ...(it.code === 'otherMatter' ? { need: undefined, spare: true } : {}), ...(it.type === 13 ? { label: '', hint: it.name } : {}) }))
/**
 * The whole table and its columns share one message, so a missing row and an empty cell are
 * refused in the same words.
 */
export const performanceRows: Field = {
  key: 'performDetails', label: '演出', kind: 'rows', heading: '明细', need: '汇报明细不能为空', adds: '添加明细',
  columns: [
    { key: 'performName', label: '演出名称', kind: 'text', hint: '请填写', need: '汇报明细不能为空', max: 100 },
    { key: 'rondaName', label: '场次名称', kind: 'text', hint: '请填写', need: '汇报明细不能为空', max: 100 },
    { key: 'performTime', label: '演出时间', kind: 'moment', need: '汇报明细不能为空' },
  ],
}
/** Of a form or of what was sent. */
export const reportRefusal = (fields: Field[], values: Values) => refusalOf(fields, values)

export interface ReportCard {
  reportType: number
  reportDateInterval: string
  /**
   * Read by position, so they must come in the order of the kind's fields.
   */
  reportParams: Param[]
  performDetails?: { performName: string; rondaName: string; performTime: string }[]
}
/**
 * Twelve digits or more are taken for milliseconds and shown as local day and HH:MM; any other
 * text, such as one already formatted, is returned as it is.
 */
const momentText = (value: string) => (/^\d{12,}$/.test(value) ? `${formatDate(new Date(Number(value)))} ${new Date(Number(value)).toTimeString().slice(0, 5)}` : value)
/** What a card says of a report. */
export const reportLines = ({ reportType, reportDateInterval, reportParams, performDetails = [] }: ReportCard): [label: string, value: string][] => {
  const kind = reportKindOf(reportType)
  if (!kind) return []
  if (reportType === performance) {
    const [first] = performDetails
    // Only the first performance is shown; without one the three labels stay, with empty values.
    return [['演出名称', first?.performName ?? ''], ['场次名称', first?.rondaName ?? ''], ['演出时间', first?.performTime ?? '']]
  }
  const lines = kind.lines.map(([at, label, unit = '']): [string, string] => {
    const value = reportParams[at]?.value ?? ''
    // The label comes from the kind's line, else from the param, else from the field. The unit
    // goes only with a value: '1200' of type 5 becomes '1200(元)', while an empty one stays empty.
    return [label ?? reportParams[at]?.name ?? kind.fields[at].name, value && `${kind.fields[at].type === 6 ? momentText(value) : value}${unit}`]
  })
  return reportType === 10 ? lines : [['汇报周期', reportDateInterval], ...lines]
}

// ——— Rules

const weekdays = ['周日', '周一', '周二', '周三', '周四', '周五', '周六']
/**
 * Counts as `getDay` does, 0 for Sunday. A number outside 0 to 6 gives undefined, so the result
 * also serves as a check.
 */
export const isWeek = (value: unknown) => weekdays[Number(value)]

/**
 * Values are kept as text, since the patterns of `areRules` and the readers below work on texts.
 */
const rule = (code: string, value: string | number, name: string): ReportRule => ({ code, value: String(value), name })
/** The pages read them from top to bottom. */
export const rulesOf = ({ every, skips }: ReportKind): ReportRule[] => [
  rule('repeatInterval', every, '重复周期'),
  rule('reportEndCurrent', every === 3 ? 1 : 0, '汇报截止日期'),
  ...(every === 2 ? [rule('reportEndWeek', 0, '汇报截止周')] : every === 3 ? [rule('reportEndDay', 1, '汇报截止时间')] : []),
  rule('reportEndTime', every === 3 ? '00:00' : '23:59', '汇报截止时刻'),
  ...(every === 1 ? [rule('skipWeekend', skips ? 1 : 0, '跳过周末'), rule('skipFestivalAndHoliday', skips ? 1 : 0, '跳过节假日')] : []),
  rule('reminderWrite', 0, '提醒填写'),
  rule('allowMutilpeSubmission', 1, '允许提交多份'),
  rule('allowRepairResult', 1, '允许补交'),
  rule('sendSummaryNotificationAtReportDeadline', 1, '截止时发送汇总通知'),
  rule('ReceiveReportNotifyRecipientimmediately', 1, '收到汇报时立即通知'),
]
/**
 * The hour may have one digit, the minutes need two: 9:05 passes, 24:00 doesn't.
 */
const time = /^([01]?\d|2[0-3]):[0-5]\d$/
const flag = /^[01]$/
/**
 * A code that isn't listed here passes `areRules` with any value, so a new rule needs its pattern
 * here to be checked.
 */
const shapes: Record<string, RegExp> = {
  repeatInterval: /^[123]$/, reportEndCurrent: flag, reportEndWeek: /^[0-6]$/, reportEndDay: /^([1-9]|[12]\d|3[01])$/, reportEndTime: time,
  reminderWrite: flag, reminderTime: time, skipWeekend: flag, skipFestivalAndHoliday: flag,
  allowMutilpeSubmission: flag, allowRepairResult: flag, sendSummaryNotificationAtReportDeadline: flag, ReceiveReportNotifyRecipientimmediately: flag,
}
/** Periods are counted by them: a time that no day has would never end. */
export const areRules = (rules: ReportRule[]) => rules.every(({ code, value }) => shapes[code]?.test(value) ?? true)
/**
 * Of several rules with one code the last counts. `otherwise` stands in for a missing rule, not
 * for an empty value.
 */
export const ruleValue = (rules: ReportRule[], code: string, otherwise = '') => rules.findLast(it => it.code === code)?.value ?? otherwise
const isOn = (rules: ReportRule[], code: string) => Number(ruleValue(rules, code, '0')) === 1

/** When a report is due, in words. */
export const getTime = (rules: ReportRule[]): string => {
  const [cycle, choice, time] = ['repeatInterval', 'reportEndCurrent', 'reportEndTime'].map(code => ruleValue(rules, code))
  // Weekly rules have `reportEndWeek` and monthly ones `reportEndDay`; whichever comes last is
  // taken, and the cycle decides how it is read.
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
  // Cycle and choice form the key: '1' and '0' with 23:59 give 今日 00:00 - 今日23:59. Other pairs
  // give an empty text.
  return texts[`${Number(cycle)} ${Number(choice)}`] ?? ''
}

export interface Period {
  /** Names it, and tells it apart from the others of its template. */
  text: string
  /** In ms: what is written from its start up to its end counts for it. */
  from: number
  to: number
  /**
   * Equals `to` when periods run from one due time to the next. Otherwise it may come earlier: a
   * day due at 18:00 still lasts until midnight.
   */
  deadline: number
}

const at = (date: Date, days: number, time = '00:00') => {
  const [hours, minutes] = time.split(':').map(Number)
  // Counts calendar days and not 24 hours, so the hour holds when clocks change, and days beyond
  // the month roll over. A time without minutes gets 0 for them, as the date would else be
  // invalid.
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days, hours, minutes || 0).getTime()
}
const monthDay = (date: Date, months: number, day: number, time: string) => {
  // Day 0 of the following month is the last of this one. So day 31 becomes 29 in February 2024
  // instead of rolling into March.
  const last = new Date(date.getFullYear(), date.getMonth() + months + 1, 0).getDate()
  return at(new Date(date.getFullYear(), date.getMonth() + months, Math.min(day, last)), 0, time)
}
const dayText = (moment: number) => formatDate(new Date(moment))

/** The period that a moment belongs to; by rules of the next day, week or month one begins when the one before is due. */
export const periodAt = (rules: ReportRule[], moment: number): Period => {
  const cycle = Number(ruleValue(rules, 'repeatInterval', '1'))
  const isNext = isOn(rules, 'reportEndCurrent')
  // The defaults here and below apply only where a rule is missing altogether.
  const time = ruleValue(rules, 'reportEndTime', '10:00')
  const now = new Date(moment)

  if (cycle === 2) {
    // Weeks begin on Monday: from Sunday, 0, it goes back six days, from Monday, 1, none.
    const monday = new Date(at(now, -((now.getDay() + 6) % 7)))
    // The due day as days after Monday: 0, Sunday, becomes 6 and 5, Friday, becomes 4.
    const due = (Number(ruleValue(rules, 'reportEndWeek', '1')) + 6) % 7
    if (!isNext) {
      // The text ends with the due day, while the period itself lasts until the next Monday.
      const deadline = at(monday, due, time)
      return { text: `${dayText(monday.getTime())}至${dayText(deadline)}`, from: monday.getTime(), to: at(monday, 7), deadline }
    }
    // Due Fridays at 18:00, Wednesday 13 March 2024 comes before this week's due time, so its
    // period began on Friday the 8th and ends on the 15th.
    const begun = at(monday, due, time) <= moment ? 0 : -7
    const [from, to] = [at(monday, due + begun, time), at(monday, due + begun + 7, time)]
    return { text: `${dayText(from)}至${dayText(to)}`, from, to, deadline: to }
  }
  if (cycle === 3) {
    const day = Number(ruleValue(rules, 'reportEndDay', '1'))
    const month = (by: number) => at(new Date(now.getFullYear(), now.getMonth() + by, 1), 0)
    if (!isNext) return { text: dayText(month(0)).slice(0, 7), from: month(0), to: month(1), deadline: monthDay(now, 0, day, time) }
    // Both ends are shortened to their own month: with day 31, 10 March 2024 lies between 29
    // February and 31 March.
    const begun = monthDay(now, 0, day, time) <= moment ? 0 : -1
    const [from, to] = [monthDay(now, begun, day, time), monthDay(now, begun + 1, day, time)]
    // A period from the very start of a month is named by the month alone, such as 2024-03; any
    // other needs both its days.
    return { text: from === month(begun) ? dayText(from).slice(0, 7) : `${dayText(from)}至${dayText(to)}`, from, to, deadline: to }
  }
  if (!isNext) return { text: dayText(moment), from: at(now, 0), to: at(now, 1), deadline: at(now, 0, time) }
  // Due at 10:00, a report written at 09:00 on the 14th belongs to the period begun on the 13th,
  // and bears that date.
  const begun = at(now, 0, time) <= moment ? 0 : -1
  return { text: dayText(at(now, begun)), from: at(now, begun, time), to: at(now, begun + 1, time), deadline: at(now, begun + 1, time) }
}

/** Nobody owes a report of a day off. */
export const isSkipped = (rules: ReportRule[], { text }: Period, calendar: (date: string) => CalendarDay | undefined) => {
  // Only the text of a daily period is a single date that the calendar and `readMoment` can take.
  if (Number(ruleValue(rules, 'repeatInterval', '1')) !== 1) return false
  const festival = calendar(text)?.isHoliday
  // A day the calendar marks 0 is owed even on a weekend. One it doesn't know goes on to the
  // weekend rule.
  if (festival === 0) return false
  return (isOn(rules, 'skipFestivalAndHoliday') && festival === 1) || (isOn(rules, 'skipWeekend') && [0, 6].includes(readMoment(text).getDay()))
}

/** The periods that begin between two days, the latest first, without those of days off. */
export const periodsIn = (rules: ReportRule[], from: string, to: string, calendar: (date: string) => CalendarDay | undefined): Period[] => {
  const found: Period[] = []
  const first = readMoment(from).getTime()
  // Starts at the end of `to`, or now if that is earlier, so no future period appears. The moment
  // just before a period's start belongs to the one before it. A period that reaches past the
  // start of `from` still counts.
  for (let period = periodAt(rules, Math.min(Date.now(), at(readMoment(to), 1) - 1)); period.to > first; period = periodAt(rules, period.from - 1)) {
    if (!isSkipped(rules, period, calendar)) found.push(period)
    // Checked after adding, so a list ends with 501 at most.
    if (found.length > 500) break
  }
  return found
}
/** When people are reminded: before the deadline, on its day or the day before; late if the period has no such moment. */
export const reminderAt = (rules: ReportRule[], { from, deadline }: Period): number | undefined => {
  if (!isOn(rules, 'reminderWrite')) return
  const [sameDay, dayBefore] = [0, -1].map(days => at(new Date(deadline), days, ruleValue(rules, 'reminderTime', '10:00')))
  // Due at 23:59 with a reminder at 10:00, it is the same day. Due at 00:00 on 1 April for March,
  // it is 31 March at 10:00. A day due at 09:00 has no 10:00 before that, so the reminder comes an
  // hour late.
  return sameDay < deadline || dayBefore < from ? sameDay : dayBefore
}
