import type { Office } from '../../core/office'
import { shutOut } from '../../core/people/phoneNumbers'

/** Closes the accounts of these numbers, and opens those that it has closed before. */
export const lockAccounts = (office: Office, mobiles: string[] = []) => {
  const { accounts } = office.staff
  const lock = (id: number, isLocked: boolean) => {
    accounts.change(id, { state: isLocked ? 'disabled' : 'active', isLocked })
    // A stolen phone stays out, too, when its owner comes back.
    if (isLocked) shutOut(office, id)
    else office.staff.changed(id)
  }
  for (const { id, mobile, formerMobile, isLocked } of accounts.find({ state: 'disabled' }))
    if (isLocked && !mobiles.includes(mobile || formerMobile!)) lock(id, false)
  for (const { id } of accounts.find({ mobile: mobiles, state: 'active' })) lock(id, true)
}
