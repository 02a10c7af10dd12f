import type { attendanceBodies } from '~/model/bodies/attendance'
import type {
  AttendanceDay,
  CalendarDay,
  ClockPosition,
  ClockRecord,
  ClockRule,
  ClockShift,
  ClockShiftCycle,
  CommutingDayRecord,
  CommutingTotals,
  LeaveRow,
  LeaveTotal,
  OvertimeRow,
  OvertimeRule,
  OwnRule,
  PeopleNamed,
  PersonRow,
  RuleMember,
  ScheduledDay,
  SpecialDate,
} from '~/model/records/attendance'
import type { OrganizationRecord } from '~/model/records/people'
import { type Elsewhere, get, type Id, type Page, post, put, remove, service } from './service'

interface Replies {
  addRule: { id: number }
  getCommuting: OwnRule[]
  getRulesElsewhere: OrganizationRecord[]
  getClockList: Page<ClockRule>
  getClockMember: RuleMember[]
  getOvertimeRule: OvertimeRule[]
  inquireTime: Page<ClockShift>
  inquireLocation: Page<ClockPosition>
  inquireSpecialDates: Page<SpecialDate>
  shiftCycleList: Page<ClockShiftCycle>
  getShiftSchedule: {
    userClockShiftChedules: {
      userId: Id
      name?: string
      departmentName?: string
      clockShiftSchedules: ScheduledDay[]
      isOpenToday?: boolean
      openDays?: string[]
      /** With agreed leave. */
      leaveDays?: string[]
    }[]
    coming?: { userId: Id; name: string }[]
    /** Called off by a special date. */
    offDays?: string[]
  }
  clockCheck: boolean
  clockIn: ClockRecord
  getRecord: ClockRecord
  getCalendar: CalendarDay[]
  getAttendanceRecord: Page<AttendanceDay>
  getAttendanceRecordMe: Page<AttendanceDay>
  getAttendanceRecordList: Page<ClockRecord>
  getAttendanceRecordListMe: Page<ClockRecord>
  getAbnormal: CommutingTotals
  getAbnormalAll: CommutingTotals
  getStatisticStaff: CommutingDayRecord[]
  getStatisticStaffAll: CommutingDayRecord[]
  getAttendanceList: LeaveTotal[]
  getAttendanceListAll: LeaveTotal[]
  getAttendance: LeaveRow[]
  getAttendanceAll: PersonRow[]
  getOvertimeTotal: { duration: number }
  getOvertimeTotalAll: { popleNumber: number }
  getOvertimeDetail: OvertimeRow[]
  getOvertimeDetailAll: PersonRow[]
  getEgressTotal: { pepoleNumber: number }
  getEgressDetail: PersonRow[]
  getLeavers: { userId: Id; name: string }[]
  /** Who has no rule, and beside them who has no shift today. */
  getUnruled: PeopleNamed & { unplanned?: PeopleNamed }
  getlocationToAddress: { showapi_res_body?: { formatted_address?: string } } | null
  faceCheck: boolean
  /** Of its last change that says something of days; `isNew` where that was the last one of all. */
  getMendable: { days: number; since?: string; isNew?: boolean }
}

/** Clock-in, rules, shifts, schedules, records, statistics and face enrolment. */
export const attendanceApi = service<Replies, typeof attendanceBodies & Elsewhere<'getAttendanceExl'>>()({
  getCommuting: get('clock/rule/match/me', 'query'),
  /** The user's other companies, as far as they have a clock rule there. */
  getRulesElsewhere: get('clock/rule/match/elsewhere', { loading: false, toast: false }),
  getEgress: get('rule/clock/egress/me'),
  clockCheck: post('clock/check', 'body'),
  clockIn: post('clock/in', 'body'),
  attendance: get('clock/record/area', 'query'),
  putLeaveClock: put('rule/clock/egress/{id}', 'body'),
  addRule: post('clock/rule/', 'body'),
  delRule: remove('clock/rule/{id}', 'body'),
  getOvertimeRule: get('rule/overtime/{ruleId}'),
  getClockList: get('clock/rule/list', 'query', { loading: 'onDemand' }),
  putClockAll: put('clock/rule/{id}', 'body', { loading: false }),
  getClockMember: get('rule/clock/member', 'query', { loading: false }),
  addLocation: post('rule/{ruleId}/clock/position', 'body'),
  putLocation: put('rule/{ruleId}/clock/position/{positionId}', 'body'),
  deLocation: remove('rule/{ruleId}/clock/position/{positionId}'),
  inquireLocation: get('rule/clock/position/list', 'query'),
  addTime: post('rule/clock/shift', 'body'),
  putTime: put('rule/clock/shift/{id}', 'body'),
  delTime: remove('rule/clock/shift/{id}'),
  inquireTime: get('rule/clock/shift/list', 'query'),
  addshiftCycle: post('rule/clock/shift/cycle', 'body'),
  putshiftCycle: put('rule/clock/shift/cycle/{id}', 'body'),
  chooseShiftMe: post('rule/clock/shift/schedule/choose/me', 'body'),
  delshiftCycle: remove('rule/clock/shift/cycle/{id}'),
  shiftCycleList: get('rule/clock/shift/cycle/list', 'query'),
  getShiftSchedule: get('rule/clock/shift/schedule/all', 'query'),
  getShiftScheduleMe: get('rule/clock/shift/schedule/me', 'query'),
  saveShiftSchedule: post('rule/clock/shift/schedule', 'body'),
  addSpecialDates: post('rule/{ruleId}/clock/date/special', 'body'),
  putSpecialDates: put('rule/{ruleId}/clock/date/special/{dateId}', 'body'),
  delSpecialDates: remove('rule/{ruleId}/clock/date/special/{dateId}'),
  inquireSpecialDates: get('rule/clock/date/special/list', 'query'),
  putOverTime: put('rule/{ruleId}/overtime', 'body'),
  putHolidays: put('rule/clock/{ruleId}/holiday', 'query'),
  getMendable: get('clock/rule/{id}/gone'),
  mendDays: put('clock/rule/{id}/gone'),
  getAttendanceRecord: get('attendance/list', 'query', { loading: false }),
  getAttendanceRecordMe: get('attendance/area/me', 'query', { loading: false }),
  getAttendanceRecordListMe: get('clock/record/list/me', 'query', { loading: false }),
  getRecord: get('clock/record/{id}', 'query', { loading: false }),
  getAttendanceRecordList: get('clock/record/list', 'query'),
  getStatisticsAll: get('clock/monthly/detail/count', 'query', { loading: false }),
  getClock: get('clock/monthly/magazine', 'query', { loading: false }),
  getStatisticsDetail: get('clock/monthly/magazine/detail', 'query', { loading: false }),
  getStatisticStaffAll: get('statistics/commuting/detail', 'query'),
  getStatisticStaff: get('statistics/commuting/detail/me', 'query'),
  getAbnormalAll: get('statistics/commuting/total', 'query'),
  getAbnormal: get('statistics/commuting/total/me', 'query'),
  getAttendanceAll: get('statistics/attendance/detail/group', 'query'),
  getAttendance: get('statistics/attendance/detail/me', 'query'),
  getAttendanceListAll: get('statistics/attendance/total/group', 'query', { loading: false }),
  getAttendanceList: get('statistics/attendance/total/me', 'query'),
  getOvertimeDetailAll: get('statistics/overtime/detail/group', 'query'),
  getOvertimeDetail: get('statistics/overtime/detail/me', 'query'),
  getOvertimeTotalAll: get('statistics/overtime/total/group', 'query'),
  getOvertimeTotal: get('statistics/overtime/total/me', 'query'),
  getEgressTotal: get('statistics/egress/total/group', 'query'),
  getEgressDetail: get('statistics/egress/detail/group', 'query'),
  getCalendar: get('calendar/range', 'query'),
  getAttendanceExl: post('attendance/export', 'body'),
  getLeavers: get('attendance/export/left', 'query'),
  getUnruled: get('clock/rule/none', 'query'),
  getlocationToAddress: get('location/location-to-address', 'query', { loading: false }),
  faceCheck: get('face/check', { loading: false }),
  addFaceInfo: post('face/add', 'body', { loading: false }),
})
