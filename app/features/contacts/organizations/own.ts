import { ref } from 'vue'
import { userApi } from '~/model/api'
import type { OrganizationRecord } from '~/model/records/people'
import { useSubmit } from '~/app/common/submit'
import { answerOf, useRetry } from '~/app/common/useRetry'

/** The organizations that the user belongs to, and the choice among them. */
export const useOwnOrganizations = () => {
  const organizations = ref<OrganizationRecord[]>()
  const read = useRetry(async () => {
    organizations.value = answerOf(await userApi.getOrganization())
  })
  return { organizations, ...read, ...useSubmit() }
}
