import { computed, shallowRef } from 'vue'
import type { UserInfo } from '~/model/im'
import { isServant } from '~/model/im/wire'
import { openPage } from '~/app/frame/pages'
import { store } from '~/app/im/store'
import { canSpell } from '~/app/im/store/pinyin'
import { useOpener } from '../useOpener'

export interface PickOptions {
  users: UserInfo[]
  initialCheckedUsers?: UserInfo[]
  uncheckableUsers?: UserInfo[]
  showCategoryLabel: boolean
  confirmTitle: string
  /** So many may be picked beside them; `full` says so to whoever picks more. */
  room?: { left: number; full: string }
}
interface Offer extends Omit<PickOptions, 'users'> {
  /** Asked again when somebody comes, or names can be spelled: soon after a start neither is so. */
  users(): UserInfo[]
}
type Given<Result> = Partial<Offer> & { successCB?: (picked: Result) => void }

const colleagues = () => {
  const { favContactList, friendList } = store.state.contact
  return [...favContactList, ...friendList].filter(({ uid }) => !isServant(uid))
}

const pick = async <Result>(
  path: '/pages/pick/PickUserPage' | '/pages/pick/PickSingleUserPage',
  event: string,
  { successCB, users = colleagues, ...given }: Given<Result>,
) => {
  store.needContacts()
  const opened = await openPage(path)
  if (!opened) return
  opened.channel.on<Result>(event, picked => successCB?.(picked))
  opened.channel.emit('pickOptions', {
    ...given,
    users,
    showCategoryLabel: given.showCategoryLabel !== false,
    confirmTitle: given.confirmTitle || '确定',
  } satisfies Offer)
}

/** Lets the user pick several people; the callback runs at most once. */
export const $pickUsers = (options: Given<UserInfo[]>) => void pick('/pages/pick/PickUserPage', 'pickedUsers', options)
export const $pickUser = (options: Given<UserInfo>) =>
  void pick('/pages/pick/PickSingleUserPage', 'pickedUser', options)

/** For the pages that pick: what their opener offers. */
export const usePickOptions = () => {
  const offer = shallowRef<Offer>()
  const opener = useOpener<Offer>('pickOptions', given => (offer.value = given))
  const { contact } = store.state
  const options = computed((): PickOptions | undefined => {
    void [contact.friendList, canSpell()]
    return offer.value && { ...offer.value, users: offer.value.users() }
  })
  return { opener, options }
}
