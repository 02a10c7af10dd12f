import { ref } from 'vue'
import { userApi } from '~/model/api'
import type { OrganizationRecord } from '~/model/records/people'
import { useSubmit } from '~/app/common/submit'
import { useRetry } from '~/app/common/useRetry'
import { toast } from '~/app/frame/dialogs'

/** The organizations that the user belongs to, and the choice among them. */
export const useOwnOrganizations = () => {
  const organizations = ref<OrganizationRecord[]>()
  const read = useRetry(async () => {
    const { code, data, msg } = await userApi.getOrganization()
    if (code) return toast(msg)
    organizations.value = data
  })
  return { organizations, ...read, ...useSubmit() }
}
