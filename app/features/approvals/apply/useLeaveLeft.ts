import { shallowRef, watch } from 'vue'
import { personnelProfileApi } from '~/model/api'
import type { LeaveQuota } from '~/model/records/staff'
import type { Values } from '~/model/rules/formFields'
import { amountAndTaken, wholeYear } from '~/app/common/leaveAmount'
import { officeTime } from '~/app/common/officeTime'
import { reportFault } from '~/app/frame/appFaults'

/** What somebody is granted of the kind that they ask for, in the year in which it begins. */
export const useLeaveLeft = (values: Values) => {
  const found = shallowRef<{ year: string; quotas: LeaveQuota[] }>()
  const yearOf = ({ startDate }: Values) => String(startDate || officeTime.today()).slice(0, 4)
  watch(
    () => yearOf(values),
    async year => {
      const reply = await personnelProfileApi.getLeaveMemberMe(wholeYear(year)).catch(reportFault)
      if (reply?.code === 0 && year === yearOf(values)) found.value = { year, quotas: reply.data }
    },
    { immediate: true },
  )
  return (chosen: Values) => {
    const { year, quotas } = found.value ?? {}
    const quota = year === yearOf(chosen) ? quotas?.[Number(chosen.leaveType) - 1] : undefined
    return quota?.isLimit ? `${year}年共${amountAndTaken(quota)}` : ''
  }
}
