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
  PersonRow,
  RuleMember,
  ScheduledDay,
  SpecialDate,
} from '~/model/records/attendance'
import { type Id, type Page, service } from './service'

interface Replies {
  getCommuting: OwnRule[]
  getClockList: Page<ClockRule>
  getClockMember: RuleMember[]
  getOvertimeRule: OvertimeRule[]
  inquireTime: Page<ClockShift>
  inquireLocation: Page<ClockPosition>
  inquireSpecialDates: Page<SpecialDate>
  shiftCycleList: Page<ClockShiftCycle>
  getShiftSchedule: {
    userClockShiftChedules: { userId: Id; clockShiftSchedules: ScheduledDay[]; isOpenToday?: boolean }[]
    coming?: { userId: Id; name: string }[]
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
  getUnruled: Page<{ userId: Id; name: string; place: string }>
  getlocationToAddress: { showapi_res_body?: { formatted_address?: string } } | null
  faceCheck: boolean
}

/** Clock-in, rules, shifts, schedules, records, statistics and face enrolment. */
export const attendanceApi = service<Replies>()('', {
  getCommuting: 'GET clock/rule/match/me ?',
  getEgress: 'GET rule/clock/egress/me',
  clockCheck: 'POST clock/check body',
  clockIn: 'POST clock/in body',
  attendance: 'GET clock/record/area ?',
  putLeaveClock: 'PUT rule/clock/egress/{id} body',
  addRule: 'POST clock/rule/ body',
  delRule: 'DELETE clock/rule/{id} body',
  getOvertimeRule: 'GET rule/overtime/{ruleId}',
  getClockList: 'l: GET clock/rule/list ?',
  putClockAll: 'L: PUT clock/rule/{id} body',
  getClockMember: 'L: GET rule/clock/member ?',
  addLocation: 'POST rule/{ruleId}/clock/position body',
  putLocation: 'PUT rule/{ruleId}/clock/position/{positionId} body',
  deLocation: 'DELETE rule/{ruleId}/clock/position/{positionId}',
  inquireLocation: 'GET rule/clock/position/list ?',
  addTime: 'POST rule/clock/shift body',
  putTime: 'PUT rule/clock/shift/{id} body',
  delTime: 'DELETE rule/clock/shift/{id}',
  inquireTime: 'GET rule/clock/shift/list ?',
  addshiftCycle: 'POST rule/clock/shift/cycle body',
  putshiftCycle: 'PUT rule/clock/shift/cycle/{id} body',
  chooseShiftMe: 'POST rule/clock/shift/schedule/choose/me body',
  delshiftCycle: 'DELETE rule/clock/shift/cycle/{id}',
  shiftCycleList: 'GET rule/clock/shift/cycle/list ?',
  getShiftSchedule: 'GET rule/clock/shift/schedule/all ?',
  getShiftScheduleMe: 'GET rule/clock/shift/schedule/me ?',
  saveShiftSchedule: 'POST rule/clock/shift/schedule body',
  addSpecialDates: 'POST rule/{ruleId}/clock/date/special body',
  putSpecialDates: 'PUT rule/{ruleId}/clock/date/special/{dateId} body',
  delSpecialDates: 'DELETE rule/{ruleId}/clock/date/special/{dateId}',
  inquireSpecialDates: 'GET rule/clock/date/special/list ?',
  putOverTime: 'PUT rule/{ruleId}/overtime body',
  putHolidays: 'PUT rule/clock/{ruleId}/holiday ?',
  getAttendanceRecord: 'L: GET attendance/list ?',
  getAttendanceRecordMe: 'L: GET attendance/area/me ?',
  getAttendanceRecordListMe: 'L: GET clock/record/list/me ?',
  getRecord: 'L: GET clock/record/{id} ?',
  getAttendanceRecordList: 'GET clock/record/list ?',
  getStatisticsAll: 'L: GET clock/monthly/detail/count ?',
  getClock: 'L: GET clock/monthly/magazine ?',
  getStatisticsDetail: 'L: GET clock/monthly/magazine/detail ?',
  getStatisticStaffAll: 'GET statistics/commuting/detail ?',
  getStatisticStaff: 'GET statistics/commuting/detail/me ?',
  getAbnormalAll: 'GET statistics/commuting/total ?',
  getAbnormal: 'GET statistics/commuting/total/me ?',
  getAttendanceAll: 'GET statistics/attendance/detail/group ?',
  getAttendance: 'GET statistics/attendance/detail/me ?',
  getAttendanceListAll: 'L: GET statistics/attendance/total/group ?',
  getAttendanceList: 'GET statistics/attendance/total/me ?',
  getOvertimeDetailAll: 'GET statistics/overtime/detail/group ?',
  getOvertimeDetail: 'GET statistics/overtime/detail/me ?',
  getOvertimeTotalAll: 'GET statistics/overtime/total/group ?',
  getOvertimeTotal: 'GET statistics/overtime/total/me ?',
  getEgressTotal: 'GET statistics/egress/total/group ?',
  getEgressDetail: 'GET statistics/egress/detail/group ?',
  getCalendar: 'GET calendar/range ?',
  getAttendanceExl: 'POST attendance/export body',
  getLeavers: 'GET attendance/export/left ?',
  getUnruled: 'GET clock/rule/none ?',
  getlocationToAddress: 'L: GET location/location-to-address ?',
  faceCheck: 'L: GET face/check',
  addFaceInfo: 'L: POST face/add body',
})
