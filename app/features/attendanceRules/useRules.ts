import { shallowRef } from 'vue'
import { attendanceApi } from '~/model/api'
import { currentCompany } from '~/app/common/currentCompany'
import { isOwnOffice } from '~/app/common/request'
import { reportFault } from '~/app/frame/appFaults'

/** All rules, and who clocks by none of them: nobody counts their days. */
export const useRules = () => {
  const unruled = shallowRef<Awaited<ReturnType<typeof attendanceApi.getUnruled>>['data']>()
  return {
    unruled,
    async read() {
      const asked = isOwnOffice() ? attendanceApi.getUnruled(currentCompany()).catch(reportFault) : undefined
      const [reply, left] = await Promise.all([attendanceApi.getClockList(currentCompany()), asked])
      if (left?.code === 0) unruled.value = left.data
      return reply
    },
  }
}
