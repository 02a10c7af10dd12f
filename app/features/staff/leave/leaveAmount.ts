/*
 * Puts leave quotas and leave taken into short texts. `useLeaveTaken` sends its request as soon as
 * it is called, and `says` builds its text from the data there at that moment, so it gives nothing
 * while there is none.
 */
import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { LeaveQuota } from '~/model/records/staff'
import { currentCompany } from '~/app/common/currentCompany'
import { officeTime } from '~/app/common/officeTime'
import { useReply } from '~/app/common/useReply'

export const units = ['小时', '天']
/**
 * With isLimit 1, leaveUnit 1 and duration 5 this gives '5天'; an unknown unit or limit gives no
 * text.
 */
export const amountOf = ({ isLimit, leaveUnit, duration }: LeaveQuota) =>
  isLimit === 0 ? '不限额' : isLimit === 1 && units[leaveUnit] ? `${duration}${units[leaveUnit]}` : ''

export const thisYear = () => {
  const year = officeTime.today().slice(0, 4)
  return { endDate: `${year}-12-31 23:59:59`, startDate: `${year}-01-01 00:00:00`, ...currentCompany() }
}

/** What has been asked for of each limited kind, and what the last year has left over; nothing where the office doesn't say. */
export const useLeaveTaken = (userId?: Id) => {
  const { data, read } = useReply(() => attendanceApi.getLeaveTaken({ ...thisYear(), userId }))
  void read()
  return {
    read,
    says(kind: number) {
      const year = Number(thisYear().startDate.slice(0, 4))
      const own = (data.value ?? []).filter(({ leaveType }) => leaveType === kind)
      // A taken amount of 0 is still told, a remainder of 0 is not. With 3 days taken in 2025 and
      // 2 left from 2024, the text is '已申请3天，2024年剩余2天'.
      const [now, before] = [year, year - 1].map(wanted => own.find(it => it.year === wanted))
      return [
        now && `已申请${now.taken}${units[now.leaveUnit]}`,
        before?.left && `${before.year}年剩余${before.left}${units[before.leaveUnit]}`,
      ]
        .filter(Boolean)
        .join('，')
    },
  }
}
