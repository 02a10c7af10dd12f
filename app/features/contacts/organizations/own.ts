import { ref } from 'vue'
import { userApi } from '~/model/api'
import type { OrganizationRecord } from '~/model/records/people'
import { useSubmit } from '~/app/common/submit'
import { toast } from '~/app/frame/messages'

/** The organizations that the user belongs to; a choice among them waits until they are there. */
export const useOwnOrganizations = () => {
  const organizations = ref<OrganizationRecord[]>([])
  const submit = useSubmit()
  void submit.press(async () => {
    const { code, data, msg } = await userApi.getOrganization()
    if (code) return toast(msg)
    organizations.value = data
  })
  return { organizations, ...submit }
}
