/*
 * Reads a company's clock rules and, in the own office, the people they leave out. A read returns
 * the rules' reply to its caller and puts those people into lacking, as titled groups.
 */
import { shallowRef } from 'vue'
import { attendanceApi } from '~/model/api'
import type { PeopleNamed } from '~/model/records/attendance'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import { isOwnOffice } from '~/app/common/request'
import { reportFault } from '~/app/frame/appFaults'

/** All rules, and whose days nobody counts: who clocks by none of them, and who has no shift today. */
export const useRules = () => {
  const lacking = shallowRef<[title: string, people: PeopleNamed][]>([])
  return {
    lacking,
    async read() {
      // A failure goes to reportFault instead of straight into Promise.all, which would reject the
      // rule list with it.
      const asked = isOwnOffice() ? attendanceApi.getUnruled(companyOfRequest()).catch(reportFault) : undefined
      const [reply, left] = await Promise.all([attendanceApi.getClockList(companyOfRequest()), asked])
      // Without a good answer the groups of the last read stay. A total of 0 gives no group: 3
      // unruled and 0 unplanned make one entry.
      if (left?.code === 0) {
        const { unplanned, ...unruled } = left.data
        lacking.value = [
          ...(unruled.total ? [[`${unruled.total}人没有打卡规则`, unruled] satisfies [string, PeopleNamed]] : []),
          ...(unplanned?.total ? [[`${unplanned.total}人今日未排班`, unplanned] satisfies [string, PeopleNamed]] : []),
        ]
      }
      return reply
    },
  }
}
