import { userApi } from '~/model/api'
import { refreshToken } from '~/app/common/refreshToken'
import { forgetOrganization, refreshed } from '~/app/common/session'
import { toast } from '~/app/frame/dialogs'
import { storage } from '~/app/frame/storage'

export const home = '/pages/index/index'
export const choice = '/subpkg/pages/institutional/selectCompany'

/** Whoever belongs to companies says first for which one they are here. */
export const mustChoose = () => storage.get('ifBelongToEnterprise') && !storage.get('OrganizingId')

/** The one organization is taken at once; several are a choice. Pages of an earlier user or organization must not come back to life. */
export const takeOnlyCompany = async () => {
  forgetOrganization()
  const { code, data, msg } = await userApi.getOrganization()
  if (code) return toast(msg)
  if (data.length !== 1) return
  const [organization] = data
  const renewed = await refreshToken(organization.id)
  if (renewed.code) toast(renewed.msg)
  else refreshed(renewed.data, organization)
}
