import type { UserId } from '~/model/records/ids'
import { plainName } from '~/model/rules/nameSearch'
import type { Office } from '../office'
import type { Staff } from './staff'

type Parts = Pick<Office, 'staff' | 'sessions' | 'im'>

/** Whoever holds the phone with somebody's number is out of their account, until they log in again. */
export const shutOut = ({ staff, sessions, im }: Parts, userId: UserId) => {
  sessions.endAll(userId)
  im.end(userId)
  staff.changed(userId)
}

/** Without a number an account is kept, but nobody logs in: the number belongs to whoever gets it next. */
export const changeNumber = (office: Parts, userId: UserId, mobile = '') => {
  const { accounts, memberships } = office.staff
  const { name, mobile: before, formerMobile } = accounts.get(userId)!
  if (!mobile && memberships.first({ userId })) throw new Error(`${name} works here and needs a number`)
  const changed = accounts.change(userId, { mobile, formerMobile: mobile ? undefined : before || formerMobile })
  shutOut(office, userId)
  return changed
}

/** Somebody who comes back after their number was free, as their new entry names them. */
export const formerOwner = ({ accounts }: Staff, mobile: string, name: string) =>
  accounts
    .find({ formerMobile: mobile }, '-id')
    .find(account => account.isRealName && plainName(account.name) === plainName(name))
