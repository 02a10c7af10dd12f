import type { UserInfo } from '~/model/im'
import { openPage } from '~/app/frame/pages'

/** Lets the user pick one of them; the callback runs at most once. A reload ends it: the next tap asks again. */
export const $pickUser = async (users: () => UserInfo[], picked: (user: UserInfo) => void) => {
  const opened = await openPage('/pages/pick/PickSingleUserPage')
  opened?.channel.on('pickedUser', picked)
  opened?.channel.emit('pickOptions', { users })
}
