import { computed, ref, shallowRef, watch } from 'vue'
import { addressBookApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { AddressBookNode } from '~/model/records/people'
import { findDataById } from '~/model/rules/departmentTree'
import { refusalOf } from '~/app/common/errorCodes'
import { usePagedList } from '~/app/common/lists/pagedList'
import { reportFault } from '~/app/frame/appFaults'
import { storage } from '~/app/frame/storage'

/** Of one's own company, as the phone knows it. */
export const departmentOf = (id: Id) => findDataById(storage.get('addressListAll') ?? [], Number(id))

/** An organization's address book: its tree, or what a search has found in it. */
export const useBook = (organizationId: () => Id) => {
  const tree = shallowRef<AddressBookNode[]>()
  const failed = ref<boolean | string>(false)
  const name = ref('')
  const searched = ref('')
  let shown: Id | undefined
  let turn = 0

  const found = usePagedList(page =>
    addressBookApi.searchPeople({ ...page, organizationId: organizationId(), name: searched.value }),
  )
  watch(name, now => now || (searched.value = ''))

  const load = async () => {
    const mine = ++turn
    const reply = await addressBookApi.getAddressBook({ id: organizationId() }).catch(reportFault)
    if (mine !== turn) return
    // What couldn't be had isn't empty.
    failed.value = !tree.value && refusalOf(reply)
    if (reply?.code !== 0) return
    tree.value = reply.data
    return reply.data
  }
  return {
    tree,
    failed,
    name,
    /** Shows what the phone holds until the book has come. Nothing of another organization stays, not even its search. */
    show(known: AddressBookNode[] = []) {
      if (shown === organizationId()) return
      shown = organizationId()
      name.value = searched.value = ''
      failed.value = false
      tree.value = known[0]?.organizationId === shown ? known : undefined
    },
    load,
    found,
    rows: computed(() => (searched.value ? found.items.value : tree.value)),
    isSearching: computed(() => !!searched.value),
    search() {
      if (!name.value.trim()) return
      searched.value = name.value.trim()
      void found.restart()
    },
  }
}
