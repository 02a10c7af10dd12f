import type { Office } from '../../core/office'

/** Closes the accounts of these numbers, and opens those that it has closed before. */
export const lockAccounts = ({ staff, sessions, im }: Office, mobiles: string[] = []) => {
  const { accounts } = staff
  const lock = (id: number, isLocked: boolean) => {
    accounts.change(id, { state: isLocked ? 'disabled' : 'active', isLocked })
    // A stolen phone stays out, too, when its owner comes back.
    if (isLocked) sessions.endAll(id)
    if (isLocked) im.end(id)
    staff.changed(id)
  }
  for (const { id, mobile, isLocked } of accounts.find({ state: 'disabled' }))
    if (isLocked && !mobiles.includes(mobile)) lock(id, false)
  for (const { id } of accounts.find({ mobile: mobiles, state: 'active' })) lock(id, true)
}
