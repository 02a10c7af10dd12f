import { shallowRef, watch } from 'vue'
import type { UserInfo } from '~/model/im'
import { isServant } from '~/model/im/wire'
import { openPage } from '~/app/frame/pages'
import { type ShownUser, store } from '~/app/im/store'
import { canSpell } from '~/app/im/store/pinyin'
import { useOpener } from '../useOpener'

export interface PickOptions {
  users: UserInfo[]
  initialCheckedUsers?: UserInfo[]
  uncheckableUsers?: UserInfo[]
  showCategoryLabel: boolean
  confirmTitle: string
}
interface Offer extends PickOptions {
  /** Soon after a start people still come: it is asked again. */
  current?: () => UserInfo[]
}
type Given<Result> = Partial<Omit<PickOptions, 'users'>> & {
  users?: UserInfo[] | (() => UserInfo[])
  successCB?: (picked: Result) => void
}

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
    ...(typeof users === 'function' ? { users: users(), current: users } : { users }),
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
  const options = shallowRef<Offer>()
  const opener = useOpener<Offer>('pickOptions', given => {
    options.value = given
  })
  const { contact } = store.state
  watch([() => contact.favContactList, () => contact.friendList], () => {
    const given = options.value
    if (given?.current) options.value = { ...given, users: given.current() }
  })
  watch(canSpell, () => {
    const given = options.value
    if (given)
      options.value = { ...given, users: store.spellAgain(given.users as ShownUser[], given.showCategoryLabel) }
  })
  return { opener, options }
}
