import type { Office } from '../../core/office'
import { shutOut } from '../../core/people/phoneNumbers'

/** `number@company` closes one place of somebody who works for others, too. */
const closePlaces = ({ staff }: Office, settings: string[]) => {
  staff.reopenPlaces(settings).forEach(staff.changed)
  for (const setting of settings) {
    if (staff.left.first({ closedBy: setting })) continue
    const [mobile, name] = setting.split('@')
    const company = staff.organizations.first({ name })
    const account = staff.accounts.first({ mobile })
    const place = company && account && staff.membership(account.id, company.id)
    if (!place) {
      console.warn(`LOCKED_ACCOUNTS: ${setting} closes nothing, since nobody with this number works for ${name}.`)
      continue
    }
    staff.closePlace(place, setting)
    staff.changed(place.userId)
  }
}

/** Closes the accounts of these numbers, and opens those that it has closed before. */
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
  closePlaces(
    office,
    settings.filter(it => it.includes('@')),
  )
}
