/*
 * Supplies the starting values of attendance rules, the texts for their coded choices, and checks
 * on edited overtime and special dates. One table of settings feeds both the list in a new rule
 * and the fallback that settingOf reads, so a value changed there changes both. A draft keeps its
 * overtime settings under their codes until listOfParams turns them into a list. Rest periods have
 * to go through sortedRests before overtimeRefusal, whose overlap test compares neighbours only.
 */
import type { ClockRule, OvertimeRule, RuleMember, SpecialDate } from '~/model/records/attendance'
import {
  byApproval,
  byApprovedPunches,
  byPunches,
  byShifts,
  fixedHours,
  freeHours,
  publicHoliday,
  restDay,
  workday,
} from './clockTypes'

/** What a new rule starts with; whoever names no value gets these. */
const params: [code: string, name: string, value: string, description: string][] = [
  ['CLOCK_IN_TAKE_PHOTOS', '上下班拍照打卡', '0', '上下班是否拍照打卡:  0-不需要   1-必须'],
  ['FESTIVAL_AND_HOLIDAY_NEED_CLOCK_SWITCH', '节假日需要打卡', '0', '节假日打卡开关：0-不需要打卡，1-需要打卡'],
  ['OUT_CIRCLE_AREA_CLOCK_RESULT', '范围外打卡结果', '1', '1-记录为地点异常，2-记录为外勤，3-不允许'],
  [
    'CLOCK_IN_REMINDER',
    '上班打卡提醒',
    '0',
    '0表示打卡时间准时提醒;-5表示打卡时间前5分钟提醒，5表示打卡时间后；5分钟提醒',
  ],
  [
    'CLOCK_OUT_REMINDER',
    '下班打卡提醒',
    '0',
    '0表示打卡时间准时提醒;-5表示打卡时间前5分钟提醒，5表示打卡时间后；5分钟提醒',
  ],
  ['ALLOW_SPULLY_CLOCK_IN', '允许提交补卡申请', '0', '0-不允许，1-允许'],
  ['ALLOW_SPULLY_CLOCK_IN_TIME_LIMIT', '允许补卡时间限制', '-1', '-1，不限制，1-1天，2-两天，依次类推'],
  ['ALLOW_SPULLY_CLOCK_IN_FREQUENCY_MONTH_LIMIT', '每月允许补卡次数', '-1', '-1-无限制，1-1次，2-2次，依次类推'],
  ['ALLOW_SPULLY_CLOCK_IN_MONTH_END_DATE', '每月补卡截止日期', '-1', '-1,无限制；1,1-下月1号，1,2，下月2号'],
  ['SPULLY_CLOCK_IN_REMINDER', '补卡提醒开关', '0', '0-未开启，1-已开启'],
  ['SPULLY_CLOCK_IN_REMINDER_DATE', '补卡提醒日期', '0,30', '0,1-当月1日；0,2-当月2日；1,1-下月1日，1,2-下月2日'],
  [
    'LEAVE_BACK_NEED_CLOCK_IN',
    '请假离岗返岗需打卡',
    '0',
    '0-未开启，1-已开启，非全天请假需要按时打卡，否则将记录异常。',
  ],
  ['LEAVE_CLOCK_IN_EARLY_TIME', '离岗打卡最早可提前时间', '-1', '-1，不限制，1-1分钟，2-2分钟，以此类推'],
  ['BACK_CLOCK_IN_DELAY_TIME', '返岗打卡最晚可延迟时间', '-1', '-1，不限制，1-1分钟，2-2分钟，以此类推'],
  ['SPULLY_CLOCK_IN_TYPE', '补卡类型', '1,2,3,4', '1-缺卡，旷工 ；2-迟到；3-早退；4-其他异常'],
]

/**
 * Copied by spread for each kind of day, so an edit to one draft reaches neither the others nor
 * these starting values.
 */
const overtimeParams = {
  ACCOUNTING_TYPE: '1',
  CALCULATION_RATIO_COMPENSATORY_LEAVE_DURATION: '1.2',
  DEDUCT_REST_TIME_TYPE: '1',
  MIN_OVERTIME_DURATION: '30',
  MAX_OVERTIME_DUTRATION: '240',
  CALCULATE_OVERTIME_AFTER_OFF_WORK: '30',
}
/** While a new rule is made, these lie under their codes; everywhere else they are a list. */
export type DraftOvertime = Omit<OvertimeRule, 'overtimeParams'> & { overtimeParams: Record<string, string> }

/**
 * The list follows the order in which the codes were put into the record, and an empty record
 * gives an empty list. String() also turns a number that slipped in at run time into text.
 */
export const listOfParams = (params: Record<string, string>) =>
  Object.entries(params).map(([code, value]) => ({ code, value: String(value) }))

/**
 * The order has to match dateTypes, because overtimeRefusal names a kind of day by its position.
 * The starting deductions pass its tests: 300 is more than 60, and hour 12 comes before hour 13.
 */
const overtimeTemplate = (): DraftOvertime[] =>
  [workday, restDay, publicHoliday].map(dateType => ({
    dateType,
    allowOvertime: 1,
    calculationType: byApproval,
    isDeductRestTime: 1,
    isAccounting: 1,
    deductRestTimeDurations: [{ deductDuration: 60, overtimeDuration: 300 }],
    deductRestTimeIntervals: [{ startTime: '12:00', endTime: '13:00' }],
    overtimeParams: { ...overtimeParams },
  }))

/**
 * Its overtimes fit OvertimeRule only after listOfParams has converted their settings.
 */
export type DraftRule = Omit<ClockRule, 'id' | 'overtimes'> & {
  overtimes: DraftOvertime[]
  mapRuleCommutingParams: null
  festivalAndHolidays: unknown[]
}

/** Another one each time: editors change it. */
export const ruleTemplate = (): DraftRule => ({
  organizationId: '',
  projectId: '1',
  name: '上下班打卡',
  description: '',
  clockType: fixedHours,
  selfChooseShift: 0,
  festivalHolidayNoClock: 1,
  ruleCommutingParams: params.map(([code, name, value, description], at) => ({
    name,
    code,
    value,
    description,
    ...(at < 4 ? {} : { rule_commuting_id: null }),
  })),
  ruleMembers: null,
  ruleWhiteList: null,
  mapRuleCommutingParams: null,
  clockPositions: [{ rangeLimit: '0', address: '', name: '', lon: '', lat: '' }],
  clockShifts: [],
  clockShiftCycles: [],
  specialDates: [],
  overtimes: overtimeTemplate(),
  festivalAndHolidays: [],
})

/** The office has one rule for punches elsewhere, from its first day on. */
export const outsideParams = [
  { code: 'OUT_CLOCK_NEED_APPROVAL', name: '外出打卡需审批', value: '0' },
  { code: 'SUMMARY_REMINDER_TIME', name: '汇总提醒时间', value: '9:10' },
  { code: 'CLOCK_MUST_PHOTO_GRAPH', name: '打卡必须拍照', value: '0' },
  { code: 'REMARK_MUST_PHOTO', name: '备注必须拍照', value: '0' },
]

/**
 * outOfOffice has no entry, so ruleTypeOf gives an empty name for it, as for an unknown type.
 */
export const ruleTypes = [
  {
    clockType: fixedHours,
    name: '固定上下班',
    description: '所有人按照相同时间打卡',
    hint: '适用于办公室坐班，例如朝九晚五',
    badge: '支持弹性打卡',
  },
  {
    clockType: byShifts,
    name: '按班次上下班',
    description: '不同人员按照各自排班打卡',
    hint: '适用于工厂、门店等，例如三班倒',
    badge: '支持弹性打卡',
  },
  {
    clockType: freeHours,
    name: '自由上下班',
    description: '无时间限制，可随时打卡，只统计旷工',
    hint: '适用于销售、计时工种等',
    badge: '',
  },
]
export const ruleTypeOf = (clockType: number) => ruleTypes.find(type => type.clockType === clockType)?.name ?? ''

/**
 * The codes are strings because they are values of the setting OUT_CIRCLE_AREA_CLOCK_RESULT, which
 * starts as '1'.
 */
export const outsideChoices = [
  { code: '1', name: '允许范围外打卡,记录为异常', short: '记录为地点异常' },
  { code: '2', name: '允许范围外打卡,记录为正常外勤', short: '记录为正常外勤' },
  { code: '3', name: '不允许范围外打卡', short: '不允许' },
]

/**
 * Indexed from 0 while the dateType codes start at 1: restDay is 2 and its name is at index 1.
 */
export const dateTypes = ['工作日', '休息日', '节假日']
/** How overtime is made good, from code 1 on. */
export const overtimeAccounts = ['调休', '加班费', '无']
export const overtimeWays = [
  { code: byApproval, name: '按审批时长计算', short: '按审批时长计算', hint: '加班申请通过后，按审批时长记录加班时长' },
  { code: byPunches, name: '按打卡时长计算', short: '按打卡时长计算', hint: '无需审批，根据打卡时间计算' },
  {
    code: byApprovedPunches,
    name: '按审批和打卡时间计算',
    short: '按审批和打卡时间和算',
    hint: '在审批时段内，按打卡时间核算加班时长',
  },
]
export const overtimeWayOf = (calculationType: number) =>
  overtimeWays.find(({ code }) => code === calculationType)?.short ?? ''

/**
 * Built once on loading, so both tables must be declared above. settingOf falls back to it only
 * when the rule has no such entry; an empty string stored in the rule stays as it is.
 */
const values = new Map([
  ...params.map(([code, , value]) => [code, value] as const),
  ...outsideParams.map(({ code, value }) => [code, value] as const),
])
/** A rule that doesn't know a setting yet is taken as a new one. */
export const settingOf = ({ ruleCommutingParams }: Pick<ClockRule, 'ruleCommutingParams'>, code: string) =>
  ruleCommutingParams.find(param => param.code === code)?.value ?? values.get(code) ?? ''
/** The settings with these changed; those that it lacks aren't added. */
export const withSettings = <T extends { code: string; value: string }>(params: T[], changed: Record<string, string>) =>
  params.map(param => (param.code in changed ? { ...param, value: changed[param.code] } : param))

/**
 * With several members only the first and the last are named: A, B and C become "A,C...", while A
 * and B become "A,B...". Null, undefined and an empty list all give the text for none.
 */
export const memberText = (members: RuleMember[] | null | undefined, none: string) => {
  // A member without a name becomes an empty string and still counts, which is why the next step
  // tests for undefined and not for an empty text.
  const [first, ...others] = (members ?? []).map(({ objectName }) => objectName ?? '')
  return first === undefined ? none : others.length ? `${first},${others.at(-1)}...` : first
}

/** Rest periods in their order, as they are tested and saved. */
export const sortedRests = (rule: OvertimeRule): OvertimeRule => ({
  ...rule,
  deductRestTimeIntervals: [...rule.deductRestTimeIntervals].sort((one, other) =>
    one.startTime.localeCompare(other.startTime),
  ),
})

/** The first kind of day whose deductions can't be; hours alone count within a period. */
export const overtimeRefusal = (rules: OvertimeRule[]): { at: number; text: string } | undefined => {
  // Minutes are dropped, so 12:00 to 12:45 is refused as 12 against 12, while 12:45 to 13:00
  // passes.
  const hour = (time: string) => Number(time.slice(0, 2))
  // Periods that merely touch count as overlapping: an end at 13:00 and a next start at 13:00 are
  // refused. Deduction steps must not fall in overtimeDuration, though equal ones pass, and each
  // must exceed its own deduction, so 60 off 60 is refused.
  const tests: [text: string, isWrong: (rule: OvertimeRule) => boolean][] = [
    [
      '时间格式错误',
      rule => rule.deductRestTimeIntervals.some(({ startTime, endTime }) => hour(startTime) >= hour(endTime)),
    ],
    [
      '休息时间有重叠',
      rule =>
        rule.deductRestTimeIntervals.some(
          ({ endTime }, at, all) => at < all.length - 1 && endTime >= all[at + 1].startTime,
        ),
    ],
    [
      '加班时长设置错误',
      rule =>
        rule.deductRestTimeDurations.some(
          (it, at, all) =>
            it.overtimeDuration <= it.deductDuration ||
            (at < all.length - 1 && it.overtimeDuration > all[at + 1].overtimeDuration),
        ),
    ],
  ]
  // The kind of fault comes before the kind of day: a wrong period on holidays is reported ahead
  // of an overlap on workdays, with at 2. If every test passes, the result is undefined.
  for (const [text, isWrong] of tests) {
    const at = rules.findIndex(isWrong)
    if (at >= 0) return { at, text: dateTypes[at] + text }
  }
}

/** The single date that stands in the way of this date or range; an entry's own date before the change doesn't. */
export const takenDate = (dates: Pick<SpecialDate, 'specialDate'>[], wanted: string[], own?: string) => {
  // One date alone serves as both ends of the range.
  const [first, last = first] = wanted
  // Both ends count as taken. The dates are compared as text, so they must share one zero-padded,
  // year-first format. Entries with a comma are passed over.
  return dates.find(({ specialDate: date }) => !date.includes(',') && date !== own && first <= date && date <= last)
    ?.specialDate
}
