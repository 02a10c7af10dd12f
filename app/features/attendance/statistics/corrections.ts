import { applicationApi, attendanceApi } from '~/model/api'
import type { ApplicationRecord } from '~/model/records/applications'
import type { AttendanceDetail, CommutingDayRecord } from '~/model/records/attendance'
import { reclockRefusal, reclockWaits } from '~/model/rules/attendance/missedPunches'
import { absences, overtime, reclock } from '~/model/rules/applicationTypes'
import { kindOf } from '~/model/rules/applicationForms'
import { getMonthStartAndEndDates, timestampToDateTimeString } from '~/model/rules/dates'
import { dayFaults } from '~/model/rules/attendance/attendanceCodes'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import { passed, pending } from '~/model/rules/decisionStates'
import { applyFor } from '~/app/common/applyFor'
import { officeTime } from '~/app/common/officeTime'
import { here } from '~/app/frame/whilePageShows'
import { toast } from '~/app/frame/dialogs'
import { storage } from '~/app/frame/storage'
import { type Direction, paramOf } from './attendanceDay'

const whole = { pageSize: -1 }
/** What a wrong day is mended by; a re-clock only as far as the rule allows. */
export const ways = [reclock, ...absences, overtime].map(type => kindOf(type)!)

type Day = Partial<Omit<CommutingDayRecord, 'detail'> & AttendanceDetail> & { detail?: { result: number }[] }

export const fileFor = async (type: number, day: Day, side?: Direction) => {
  const date = (day.clockDate ?? day.standardDate)!
  const intervalOf = (direction?: Direction) =>
    (direction === 0 ? day.lastTimeIntervalId : undefined) ?? day.clockTimeIntervalId ?? day.timeIntervalId
  if (type === reclock) {
    // The last days of a month are often mended in the next one.
    const { startDate } = getMonthStartAndEndDates(date)
    const [{ data }, { data: rules }] = await here(
      Promise.all([
        applicationApi.myApplication({
          ...whole,
          startDate,
          status: [pending, passed],
          jobCategory: kindOf(type)!.category,
          organizationId: storage.get('OrganizingId'),
        }),
        // Whoever was refused has asked for another one.
        attendanceApi.getCommuting(),
      ]),
    )
    const dayOf = (filed: ApplicationRecord) =>
      filed.clockDate ??
      timestampToDateTimeString(officeTime.shown(Number(paramOf(filed, 'clockAgainDate')))).slice(0, 10)
    const filed = (data?.records ?? []).filter(
      it => it.applicationType === reclock && dayOf(it).startsWith(date.slice(0, 7)),
    )
    const rule = rules?.find(({ clockType }) => Number(clockType) !== outOfOffice)
    // Days of another rule, or of one that is gone, may still be mended: the office knows them.
    const refused =
      rule &&
      String(rule.id) === String(day.ruleId ?? rule.id) &&
      reclockRefusal(rule, date, { filed: filed.length, now: officeTime.now() })
    if (refused) return toast(refused)
    const waits = (direction: Direction) =>
      filed.some(
        it =>
          !it.status &&
          dayOf(it) === date &&
          paramOf(it, 'repairType') === String(direction) &&
          String(it.clockTimeIntervalId) === String(intervalOf(direction)),
      )
    const { result } = day.detail?.[0] ?? {}
    side =
      result === dayFaults.late
        ? 1
        : result === dayFaults.early
          ? 0
          : (side ?? (day.curClockInTime || waits(1) ? 0 : 1))
    if (waits(side)) return toast(reclockWaits)
  }
  await applyFor(type, {
    selectItem: { ...(day as Day & AttendanceDetail), clockTimeIntervalId: intervalOf(side) },
    ...(side === undefined ? {} : { id: side }),
  })
}
