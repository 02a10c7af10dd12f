import type { Office } from '../../core/office'
import { kind, type Stored } from '../../core/data/records'
import type { Membership } from '../../core/people/membership'

const ending = 'LOCKED_ACCOUNTS'
const carriedOut = ({ store }: Pick<Office, 'store'>) =>
  kind<{ move: string; setting?: string }>(store, 'moved account', ['move'])

/** Lines of a setting that tell what is to be done: each is carried out once, as long as it stands there. `carryOut` answers what hinders it. */
export const carryOutOnce = (
  office: Office,
  setting: string,
  lines: string[],
  carryOut: (line: string) => string | undefined,
) => {
  const orders = carriedOut(office)
  // Earlier versions knew one setting.
  const done = orders.find().filter(it => (it.setting ?? 'MOVED_ACCOUNTS') === setting)
  for (const { id, move } of done) if (!lines.includes(move)) orders.remove(id)
  for (const line of lines) {
    if (done.some(({ move }) => move === line)) continue
    const hindrance = carryOut(line)
    if (hindrance) console.warn(`${setting}: ${line} changes nothing, since ${hindrance}.`)
    else orders.add({ move: line, setting })
  }
}

/** `number@company`. */
const placeIn = ({ staff }: Pick<Office, 'staff'>, line: string) => {
  const [mobile, company] = line.split('@')
  const [account, organizationId] = [staff.accounts.first({ mobile }), staff.companyNamed(company)]
  return { account, company, place: account && organizationId && staff.membership(account.id, organizationId) }
}

/** Whether this start is going to end somebody's place. */
export const isToEnd = (office: Pick<Office, 'staff' | 'store' | 'settings'>, { id }: Stored<Membership>) =>
  (office.settings.locked ?? []).some(
    line =>
      line.includes('@') &&
      (placeIn(office, line).place || undefined)?.id === id &&
      !carriedOut(office).first({ move: line, setting: ending }),
  )

/** Those lines of LOCKED_ACCOUNTS that name a company, too: they work there no more. */
export const endPlaces = (office: Office, settings: string[] = []) => {
  const { left, endPlace, reopen } = office.staff
  const lines = settings.filter(line => line.includes('@'))
  const closed = left.find({ closedBy: { from: '' } }, 'closedBy')
  for (const { userId, organizationId, closedBy = '' } of closed)
    if (!lines.includes(closedBy)) reopen(userId, organizationId)
    else
      console.log(
        `${ending}: ${closedBy} was written for an earlier version, and closes that place only until you remove it.`,
      )

  carryOutOnce(office, ending, lines, line => {
    if (closed.some(({ closedBy }) => closedBy === line)) return
    const { account, company, place } = placeIn(office, line)
    if (!place) return `nobody with this number works for ${company}`
    endPlace(place)
    console.log(`${account!.name} works for ${company} no more.`)
  })
}
