import type { Office } from '../../core/office'
import { shutOut } from '../../core/people/phoneNumbers'

/** Keeps the phones of these numbers out, such as a stolen one, and lets in those that it has kept out before. Nobody leaves by it. */
export const lockAccounts = (office: Office, settings: string[] = []) => {
  const mobiles = settings.filter(it => !it.includes('@'))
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
