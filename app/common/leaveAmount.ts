import type { LeaveQuota } from '~/model/records/staff'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import { officeTime } from '~/app/common/officeTime'

export const units = ['小时', '天']
export const amountOf = ({ isLimit, leaveUnit, duration }: LeaveQuota) =>
  isLimit === 0 ? '不限额' : isLimit === 1 && units[leaveUnit] ? `${duration}${units[leaveUnit]}` : ''

export const takenOf = ({ isLimit, leaveUnit, taken }: LeaveQuota) =>
  isLimit && taken ? `已用${taken}${units[leaveUnit]}` : ''
export const amountAndTaken = (quota: LeaveQuota) => [amountOf(quota), takenOf(quota)].filter(Boolean).join('，')

export const wholeYear = (year = officeTime.today().slice(0, 4)) => {
  return { endDate: `${year}-12-31 23:59:59`, startDate: `${year}-01-01 00:00:00`, ...companyOfRequest() }
}
