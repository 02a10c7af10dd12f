import type { Id } from '~/model/api/service'
import type { DateType } from '~/model/rules/attendance/clockTypes'
import type { Range } from '~/model/rules/attendance/minuteRanges'

export type Flag = number | boolean

/** One work interval of a shift; a next-day flag of 1 puts a time on the day after. */
export interface ClockInterval {
  id: Id
  shiftId?: Id
  clockInTime: string
  clockOutTime: string
  clockInLimitStart: string
  clockInLimitEnd: string
  clockOutLimitStart: string
  clockOutLimitEnd: string
  clockInLimitStartNextDay?: number
  clockInLimitEndNextDay?: number
  clockOutLimitStartNextDay?: number
  clockOutLimitEndNextDay?: number
  clockInTimeNextDay?: number
  clockOutTimeNextDay?: number
  clockInNextDay?: number
  clockOutNextDay?: number
  startWorkName?: string
  endWorkName?: string
  isClockInMust?: Flag
  isClockOutMust?: Flag
}

/** A set of times: on some days of the week, as a named shift, or the work days of free hours. */
export interface ClockShift {
  id: Id
  ruleId?: Id
  name?: string
  code?: string
  /** Days of the week, 0 Sunday, joined by commas. */
  week?: string
  /** Holds on this day alone, whatever its rule usually says. */
  date?: string
  isWorkday: number
  clockShiftTimeIntervals?: ClockInterval[]
  enableRestTime?: number
  restLimitStart?: string
  restLimitEnd?: string
  enableElastic?: number
  mapClockShiftElastic?: Record<string, string>
  enablePostpone?: number
  clockTimePostpone?: null
  /** What the office says of its times. */
  clockTime?: string
  /** Free hours: minutes of a work day, -1 without a limit; when a new day begins. */
  workDuration?: number
  startNewDayClockTime?: string
}

export interface RuleMember {
  /** 4 a person, else a department */
  objectType: number
  objectId: Id
  objectName?: string
  /** Of somebody whose name others bear, too. */
  departmentName?: string
  ruleId?: Id
  children?: RuleMember[]
}

export interface SpecialDate {
  id?: Id
  isNeedClock: number
  /** 1: two dates, joined by a comma */
  isTimeInterval: number
  specialDate: string
  specialDateClockTimes: { clockInTime: string; clockOutTime: string }[]
  isRepeat: number
  reason: string
}

export interface OvertimeRule {
  /** 1 workday, 2 rest day, 3 public holiday */
  dateType: number
  allowOvertime: number
  /** 1 by the approval, 2 by the punches, 3 by the punches within the approval */
  calculationType: number
  isDeductRestTime: number
  isAccounting: number
  deductRestTimeDurations: { overtimeDuration: number; deductDuration: number }[]
  deductRestTimeIntervals: { startTime: string; endTime: string }[]
  overtimeParams: { code: string; value: string }[]
}

/** Where a punch counts as inside, in BD-09; old records hold texts. */
export interface ClockPosition {
  id?: Id
  name: string
  address: string
  lat: number | string
  lon: number | string
  /** metres */
  rangeLimit: number | string
}

export interface ClockShiftCycle {
  id: Id
  ruleId: Id
  name: string
  clockShiftCycleDays: { name: string; shiftId: Id; shiftName: string; serialNumber: number }[]
  clockShiftCycleDaysName?: string
}

export interface ScheduledDay {
  userId: Id
  shiftId: Id
  shiftName: string
  shiftDate: string
  clockShiftTimeIntervals: ClockInterval[]
}

export interface ClockRule {
  id: Id
  organizationId: Id
  name: string
  projectId?: Id
  description?: string
  /** 1 fixed hours, 2 out of office, 3 by shifts, 4 free hours */
  clockType: number
  selfChooseShift?: number
  festivalHolidayNoClock?: number
  ruleCommutingParams: { code: string; value: string; name?: string; description?: string }[]
  ruleMembers: RuleMember[] | null
  ruleWhiteList: RuleMember[] | null
  clockPositions: ClockPosition[]
  clockShifts: ClockShift[]
  clockShiftCycles: ClockShiftCycle[]
  specialDates: SpecialDate[]
  overtimes: OvertimeRule[]
}

/** What a rule says, without whom it binds. */
export type RuleTerms = Omit<ClockRule, 'ruleMembers' | 'ruleWhiteList' | 'clockShiftCycles'>

/** From when to when somebody works, and when they may clock it. */
export interface Span {
  id: Id
  shiftId: Id
  in: number
  out: number
  inWindow: Range
  outWindow: Range
  mustIn: boolean
  mustOut: boolean
}

/** What a day asks of a person. */
export interface Duty {
  date: string
  ruleId: Id
  clockType: number
  dateType: DateType
  spans: Span[]
  rest: Range[]
  elastic?: { kind: string; early: number; late: number }
  /** Free hours: minutes of the day, -1 without a limit. */
  workDuration?: number
  /** By shifts, without one: whoever wants to may clock. */
  isOpen?: boolean
  /** Of a day that is over: no clock told whether it was worked, as nobody had planned it or they needn't clock. */
  isUntold?: boolean
  /** People have called it off, or it didn't concern this person: whatever the calendar says. */
  isOff?: boolean
  /** Time before this minute counts like leave. */
  since?: number
  /** They came under the rule on this day, or were called in on it: what they didn't clock wasn't needed. */
  isFirst?: boolean
  /** They were there for another company, or it had asked for these minutes: counts like leave. */
  elsewhere?: Range[]
  /** It didn't ask for these minutes yet when they wrote that they are away, or they had gone home ill: the absence that begins at that moment takes them, too. */
  moved?: (readonly [from: number, to: number, absence?: number])[]
  /** The clock refused them then. */
  shut?: Range[]
  /** What a punch outside all places comes to, by `scopes`; where only those inside count it is refused. */
  outside: number
  /** Leave excuses only intervals that it covers whole. */
  leaveNeedsPunches?: boolean
}

/** The first of many, and how many they are. */
export interface PeopleNamed {
  records: { userId: Id; name: string; place: string }[]
  total: number
}

/** As it holds for who asks. */
export interface OwnRule extends ClockRule {
  /** What yesterday and today ask, and tomorrow where its work is clocked this evening; or the days that were asked for, with the one before. */
  days?: Duty[]
  /** Their own choice for today, as long as they haven't clocked. */
  chosenShiftId?: Id
  /** The evening before a shift of midnight: tomorrow's may be chosen, too. */
  nextShift?: { date: string; shiftId?: Id }
}

export interface CalendarDay {
  exactDate: string
  /** 1 a public holiday, 0 a working day that would else be free */
  isHoliday: number
  /** One of the days that the law names. */
  isLegal?: boolean
}

// ——— What people made of their days

/** Several keys are misspelt on the wire. */
export interface CommutingTotals {
  /** Days of one person, people of a team. */
  normal: number
  abnormal: number
  lateCLock: number
  eralyClock: number
  lackClock: number
  absenteeism: number
  others: number
  /** Of a running day: how many of the abnormal should have come by now. */
  notClocked?: number
}
export interface LeaveTotal {
  /** 11 leave, 12 trip, 13 outing, 51 re-clock */
  attandanceType: number
  time?: number
  popleNumber?: number
}

export interface ClockRecord {
  id: Id
  userId?: Id
  result: number
  /** 1 in, 0 out; none out of office */
  clockDirection?: number
  outScopeResult: number
  inScopeResult: number
  createTime: string
  clockDate: string
  address: string
}

/** An application that touches a day. */
export interface DayApplication {
  id: Id
  auditId: Id
  name: string
  status: number
  createTime: string
  jobCategory: number
  applicationType: number
  organizationId: Id
  projectId: Id
  params: { code: string; value: string }[]
}

export interface AttendanceDetail {
  timeIntervalId: Id
  standardDate: string
  standardClockInTime: string
  standardClockOutTime: string
  clockInTime?: string
  clockOutTime?: string
  clockInResult?: number
  clockOutResult?: number
  outScopeClockInResult?: number
  outScopeClockOutResult?: number
  clockInId?: Id
  clockOutId?: Id
  applicationVos?: DayApplication[]
}
export interface AttendanceDay {
  attendanceDate?: string
  clockType: number
  ruleId?: Id
  ruleName: string
  attendanceDetails: AttendanceDetail[]
  applicationVos: DayApplication[]
  detail?: DayFault[]
}

/** `result`: one of `dayFaults`. */
export interface DayFault {
  result: number
  time: number
  duration: number
}
interface ClockUser {
  clockUserId: Id
  clockUserName: string
  clockUserAvatar: string
  /** In lists of a team: tells people of one name apart. */
  departmentName?: string
}
/** One interval of somebody's day, or all that somebody made of a range. */
export interface CommutingDayRecord extends ClockUser {
  clockDate: string
  standardDate: string
  standardClockInTime: string
  standardClockOutTime: string
  clockInTime?: string
  clockOutTime?: string
  curClockInTime?: string
  clockTimeIntervalId?: Id
  /** Of an absent day with several: where its clock-out belongs. */
  lastTimeIntervalId?: Id
  /** 1 normal, 0 not, 2 still being settled */
  isNormal: number
  /** Should have come by now. */
  notClocked?: boolean
  clockType?: number
  ruleId?: Id
  ruleCommutingVo?: { name: string }
  detail: DayFault[]
}
export interface LeaveRow {
  attandanceDate: string
  attandanceType: number
  duration?: number
  time?: number
}
export interface OvertimeRow {
  attandanceDate: string
  dateType: number
  duration: number
  checkComputation: number
}
/** A person in a team's list, whichever it is. */
export interface PersonRow extends Partial<ClockUser> {
  applicationUserId?: Id
  applicationUserName?: string
  applicationUserAvatar?: string
  attendanceType?: number
  totalDuration?: number
  totalTime?: number
  dateType?: number
  duration?: number
  time?: number
}
