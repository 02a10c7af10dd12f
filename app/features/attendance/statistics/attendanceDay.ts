import { ref, shallowRef } from 'vue'
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { AttendanceDay, AttendanceDetail, ClockRecord, DayApplication } from '~/model/records/attendance'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import { attendanceResults } from '~/model/rules/attendance/lateAndAbsent'
import { readMoment } from '~/model/rules/dates'
import { punched } from '~/model/rules/attendance/attendanceCodes'
import { refusalOf } from '~/app/common/errorCodes'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import { reportFault } from '~/app/frame/appFaults'
import { dayRange } from './totals'

export type Direction = 1 | 0
export const punchOf = (detail: AttendanceDetail, direction: Direction) => {
  const [time, result, scope, id] = direction
    ? [detail.clockInTime, detail.clockInResult, detail.outScopeClockInResult, detail.clockInId]
    : [detail.clockOutTime, detail.clockOutResult, detail.outScopeClockOutResult, detail.clockOutId]
  return { time, result, scope, id, label: attendanceResults[(result || punched.missing) - 1] }
}
/** The office says "missing" only once the window has closed, over midnight too. */
export const isWrong = (detail: AttendanceDetail, direction: Direction) => {
  const { result } = punchOf(detail, direction)
  return !!result && result !== punched.normal && result !== punched.notNeeded
}

export const workedOf = (day: AttendanceDay | undefined) => {
  if (!day?.attendanceDetails.length) return '-'
  const moment = (text: string) => readMoment(text).setSeconds(0)
  const minutes = day.attendanceDetails.reduce(
    (sum, { clockInTime, clockOutTime }) =>
      sum + (clockInTime && clockOutTime ? (moment(clockOutTime) - moment(clockInTime)) / 60_000 : 0),
    0,
  )
  return `${Math.floor(minutes / 60)}小时${minutes % 60}分钟`
}

export const paramOf = ({ params }: Pick<DayApplication, 'params'>, code: string) =>
  params.find(param => param.code === code)?.value

/** A day of one's own, or of somebody else. */
export const useDay = (person?: Id) => {
  const day = shallowRef<AttendanceDay>()
  const outside = shallowRef<ClockRecord[]>([])
  /** Why it isn't there: see `Retry`. */
  const failed = ref<boolean | string>(false)
  const waits = ref(true)
  let again = () => {}
  let latestRequest = 0
  let shown = ''
  const read = async (date: string, clockType?: number) => {
    again = () => void read(date, clockType)
    const request = ++latestRequest
    // The same day again changes in one step.
    if (date !== shown) {
      day.value = undefined
      outside.value = []
      waits.value = true
    }
    shown = date
    const range = dayRange(date)
    const who = { userIds: person }
    const [days, punches] = await Promise.all([
      (person === undefined
        ? attendanceApi.getAttendanceRecordMe({ ...range, clockType })
        : attendanceApi.getAttendanceRecord({ ...who, ...range, clockType })
      ).catch(reportFault),
      (person === undefined
        ? attendanceApi.getAttendanceRecordListMe({ ...range, ...companyOfRequest(), clockType: outOfOffice })
        : attendanceApi.getAttendanceRecordList({ ...who, ...range, clockType: outOfOffice })
      ).catch(reportFault),
    ])
    if (request !== latestRequest) return
    if (days) day.value = days.data?.records?.[0]
    if (punches) outside.value = punches.data?.records ?? []
    failed.value = refusalOf(days)
    waits.value = false
  }
  return { day, outside, waits, failed, again: () => again(), read }
}
export type DayOf = ReturnType<typeof useDay>
