import { applicationApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { AttendanceDetail, ClockRule, CommutingDayRecord } from '~/model/records/attendance'
import { reclockRefusal } from '~/model/rules/attendance'
import { kindOf } from '~/model/rules/applications'
import { getMonthStartAndEndDates } from '~/model/rules/days'
import { officeTime } from '~/app/common/officeTime'
import { toast } from '~/app/frame/messages'
import { openPage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'

/** What a wrong day is mended by; a re-clock only as far as the rule allows. */
const reclock = 51
export const ways = [reclock, 11, 12, 13, 14].map(type => kindOf(type)!)

type Day = Partial<Omit<CommutingDayRecord, 'detail'> & AttendanceDetail> & { detail?: { result: number }[] }

export const fileFor = async (type: number, day: Day, side?: Id) => {
  const { category: jobCategory, name } = kindOf(type)!
  const date = (day.clockDate ?? day.standardDate)!
  if (type === reclock) {
    const asked = applicationApi.myApplication({ ...getMonthStartAndEndDates(date), status: '0,1', jobCategory, organizationId: storage.get('OrganizingId') })
    const { data } = await asked
    const filed = (data?.records ?? []).filter(({ applicationType }) => applicationType === reclock).length
    const rule = storage.get<ClockRule>('currentRule')
    // Whose rule is gone may still mend its days: the office knows them.
    const refused = rule && reclockRefusal(rule, date, filed, officeTime.now())
    if (refused) return toast(refused)
  }
  const selectItem = { ...day, clockTimeIntervalId: day.clockTimeIntervalId ?? day.timeIntervalId }
  await openPage('/subpkg1/pages/applyFor/applyFor', { item: { jobCategory, applicationType: type, name }, selectItem, ...(side === undefined ? {} : { id: side }) })
}
