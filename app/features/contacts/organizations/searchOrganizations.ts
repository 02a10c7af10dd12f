import { ref } from 'vue'
import { userApi } from '~/model/api'
import type { OrganizationRecord } from '~/model/records/people'
import { toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'

/** Organizations by name; an empty box leaves the list as it is. */
export const useSearch = (query: object) => {
  const name = ref('')
  const found = ref<OrganizationRecord[]>()
  let turn = 0
  let asked = ''

  const read = async () => {
    if (!name.value) return
    asked = name.value
    const mine = ++turn
    const reply = await userApi.searchOrganization({ ...query, name: name.value }).catch(reportFault)
    if (mine !== turn) return
    if (reply?.code === 0) found.value = reply.data.records
    else {
      asked = ''
      toast(reply?.msg)
    }
  }
  return {
    name,
    found,
    read,
    /** When the box loses focus or the keyboard's search key is pressed, whichever comes first. */
    search: () => (name.value === asked ? undefined : read()),
  }
}
