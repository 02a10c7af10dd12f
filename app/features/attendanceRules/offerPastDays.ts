import { attendanceApi } from '~/model/api'
import type { Envelope, Id } from '~/model/api/service'
import { isOwnOffice } from '~/app/common/request'
import { reportFault } from '~/app/frame/appFaults'
import { ask, toast } from '~/app/frame/dialogs'

/**
 * A slip in a rule stays in the days that it has judged, unless somebody has them judged anew. Whoever saves a rule
 * without changing it has thought it over: they are asked once more.
 */
export const offerPastDays = async <T>(
  ruleId: Id | undefined,
  saving: Promise<Envelope<T>>,
  { isUnchanged = false } = {},
) => {
  const reply = await saving
  if (reply.code || !ruleId || !isOwnOffice()) return reply
  const found = await attendanceApi.getMendable(ruleId).catch(reportFault)
  const { days, since, isNew } = found?.code === 0 ? found.data : { days: 0 }
  const question = {
    content: `${since}以来已有${days}天按原规则考勤，是否重新计算？`,
    confirm: '重新计算',
    cancel: '仅对以后生效',
  }
  if (days && (isNew || isUnchanged) && (await ask(question))) {
    const { code, msg } = await attendanceApi.mendDays(ruleId)
    if (code) toast(msg)
  }
  return reply
}
