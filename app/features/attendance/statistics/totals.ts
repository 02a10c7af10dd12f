import { ref, shallowRef } from 'vue'
import { attendanceApi } from '~/model/api'
import type { Envelope, Id } from '~/model/api/service'
import type { CommutingTotals, LeaveTotal } from '~/model/records/attendance'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import { leave, outing, reclock, trip } from '~/model/rules/applicationTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getMonthStartAndEndDates } from '~/model/rules/dates'
import { refusalOf } from '~/app/common/errorCodes'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import { officeTime } from '~/app/common/officeTime'
import { showRefusal } from '~/app/common/showReply'
import { reportFault } from '~/app/frame/appFaults'

export type Range = Record<'startDate' | 'endDate', string>
const faults = [
  ['迟到', 'lateCLock'],
  ['早退', 'eralyClock'],
  ['缺卡', 'lackClock'],
  ['旷工', 'absenteeism'],
  ['其他异常', 'others'],
] as const
const leaves = [
  ['请假', leave],
  ['补卡', reclock],
  ['出差', trip],
  ['外出', outing],
] as const

export const dayRange = (day: string): Range => ({ startDate: `${day} 00:00:00`, endDate: `${day} 23:59:59` })
/** Of the text above a calendar, such as 2026年12月; without one the running month. */
export const monthSaid = (text = '') =>
  text ? `${text.slice(0, 4)}-${text.slice(5, 7)}` : officeTime.today().slice(0, 7)
/** A running month counts up to yesterday. */
export const monthRange = (month: string): Range => {
  const whole = getMonthStartAndEndDates(month) as Range
  const yesterday = dayAfter(officeTime.today(), -1)
  return yesterday.startsWith(month) ? { ...whole, endDate: dayRange(yesterday).endDate } : whole
}
/** On a month's first day there is nothing to count yet. */
export const isEmptyMonth = (month: string) => officeTime.today() === `${month}-01`
/** The lists behind the figures have today, too. */
export const monthCaption = (caption: string, month: string) =>
  officeTime.today().startsWith(month) ? `${caption} · ${isEmptyMonth(month) ? '明天起统计' : '截至昨天'}` : caption

/** Four figures of a day or a month: one's own with `person`, else those of one's people. A later question wins. */
export const useTotals = (isTeam: boolean) => {
  const commuting = shallowRef<CommutingTotals>()
  const leave = shallowRef<LeaveTotal[]>([])
  const overtime = ref<number>()
  const outside = ref<number>()
  /** Why they aren't there: see `Retry`. */
  const failed = ref<boolean | string>(false)
  let again = () => {}
  let latestRequest = 0

  const clear = () => {
    latestRequest++
    failed.value = false
    commuting.value = undefined
    leave.value = []
    overtime.value = outside.value = undefined
  }
  /** `outsideRange`: out of office today counts, too. */
  const read = async (range: Range, { person, outsideRange = range }: { person?: Id; outsideRange?: Range } = {}) => {
    again = () => void read(range, { person, outsideRange })
    const request = ++latestRequest
    const take = async <T>(asked: Promise<Envelope<T>>, apply: (data: T) => void) => {
      const reply = await asked.catch(reportFault)
      if (request === latestRequest && reply && !showRefusal(reply)) apply(reply.data)
      return refusalOf(reply)
    }
    const wanted = { ...range, ...companyOfRequest() }
    const who = person === undefined ? {} : { userId: person }
    const refusals = await Promise.all(
      isTeam
        ? [
            take(attendanceApi.getAbnormalAll(range), data => (commuting.value = data)),
            take(attendanceApi.getAttendanceListAll(wanted), data => (leave.value = data)),
            take(attendanceApi.getOvertimeTotalAll(wanted), data => (overtime.value = data.popleNumber)),
            take(
              attendanceApi.getEgressTotal({ ...wanted, clockType: outOfOffice }),
              data => (outside.value = data.pepoleNumber),
            ),
          ]
        : [
            take(attendanceApi.getAbnormal({ ...range, ...who }), data => (commuting.value = data)),
            take(attendanceApi.getAttendanceList({ ...wanted, ...who }), data => (leave.value = data)),
            take(attendanceApi.getOvertimeTotal({ ...wanted, ...who }), data => (overtime.value = data.duration)),
            take(
              attendanceApi.getAttendanceRecordListMe({
                ...outsideRange,
                ...companyOfRequest(),
                clockType: outOfOffice,
                ...who,
              }),
              data => (outside.value = data.total),
            ),
          ],
    )
    if (request === latestRequest) failed.value = refusals.find(why => why) ?? false
  }
  return {
    commuting,
    overtime,
    outside,
    failed,
    again: () => again(),
    clear,
    read,
    faults: () => faults.map(([label, key]) => ({ label, value: commuting.value?.[key] || '-' })),
    leaves: () =>
      leaves.map(([label, type]) => {
        const found = leave.value.find(({ attandanceType }) => Number(attandanceType) === type)
        return { label, value: found?.popleNumber ?? found?.time ?? '-' }
      }),
  }
}
export type Totals = ReturnType<typeof useTotals>
