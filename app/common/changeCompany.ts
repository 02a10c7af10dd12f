import { userApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import { reportFault } from '~/app/frame/appFaults'
import { ask, toast } from '~/app/frame/dialogs'
import { storage } from '~/app/frame/storage'
import { refreshToken } from './refreshToken'
import { connectMessages, switched } from './session'

/** From now on the user works for this one; without a word of its own a refusal is said as `failed`. */
export const changeCompany = async (
  organizationId: Id,
  { noticeId, failed }: { noticeId?: Id; failed?: string } = {},
): Promise<boolean> => {
  const [own, { code, data, msg }] = await Promise.all([
    userApi.getOrganization().catch(reportFault),
    refreshToken(organizationId, noticeId),
  ])
  if (code) {
    toast(failed ?? msg)
    return false
  }
  const organization = own?.code === 0 ? own.data.find(({ id }) => String(id) === String(organizationId)) : undefined
  await switched(data, organizationId, organization)
  // Whoever belonged nowhere until now had no line yet.
  connectMessages()
  toast('切换成功')
  return true
}

/** Before something of another company opens. */
export const mayChangeCompany = async (organizationId: Id) => {
  const own = await userApi.getOrganization().catch(reportFault)
  const name = own?.data?.find(({ id }) => String(id) === String(organizationId))?.name
  return ask({ title: '组织机构切换', content: ['您是否确定切换当前组织机构', name].filter(Boolean).join('\n') })
}

/** Whether the user works there by now: something that they have tapped lies in that company. */
export const goTo = async (organizationId?: Id | null) =>
  !organizationId ||
  String(organizationId) === String(storage.get('OrganizingId')) ||
  ((await mayChangeCompany(organizationId)) && changeCompany(organizationId))
