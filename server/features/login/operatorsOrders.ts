import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Office } from '../../core/office'
import { kind, type Stored } from '../../core/data/records'
import type { Membership } from '../../core/people/membership'

const ending = 'LOCKED_ACCOUNTS'
const naming = 'ADMIN_MOBILE'

/** A line that stands in a setting, and since when: it concerns nobody who has come, or gone, later. */
interface Order {
  move: string
  /** Earlier versions knew one setting, and wrote down only what was done. */
  setting?: string
  read?: number
  isDone?: boolean
}

type Parts = Pick<Office, 'staff' | 'store' | 'settings'>
const endings = (settings: string[] = []) => settings.filter(line => line.includes('@'))

export const openOrders = ({ store, staff, settings }: Parts) => {
  const orders = kind<Order>(store, 'moved account', ['move'])
  store.steps([
    {
      name: 'since when the operator’s lines stand',
      run() {
        // Those that found nobody weren't written down: they were meant for whoever had left by then.
        for (const line of endings(settings.locked).filter(move => !orders.first({ move }))) {
          const [mobile, company] = line.split('@')
          const owners = [...staff.accounts.find({ mobile }), ...staff.accounts.find({ formerMobile: mobile })]
          const where = { userId: owners.map(({ id }) => id), organizationId: staff.companyNamed(company) ?? 0 }
          const gone = staff.left.first({ ...where, closedBy: null }, '-time')
          if (gone) orders.add({ move: line, setting: ending, read: gone.time, isDone: false })
        }
        // An office that was founded before has been started with it.
        if (settings.adminMobile && staff.organizations.count())
          orders.add({ move: settings.adminMobile, setting: naming, read: 0, isDone: true })
      },
    },
  ])
  return orders
}

/** What the operator has written; a line that is taken out is forgotten. */
const readOrders = (office: Parts, setting: string, lines: string[]) => {
  const orders = openOrders(office)
  const known = orders.find().filter(it => (it.setting ?? 'MOVED_ACCOUNTS') === setting)
  for (const { id, move } of known) if (!lines.includes(move)) orders.remove(id)
  return [...new Set(lines)].map(line => {
    const { id, read, isDone } =
      known.find(({ move }) => move === line) ?? orders.add({ move: line, setting, read: Date.now(), isDone: false })
    return { line, read: read ?? 0, isDone: isDone ?? true, done: () => void orders.change(id, { isDone: true }) }
  })
}

/** Lines of a setting that tell what is to be done: each is carried out once, as long as it stands there. `carryOut` answers what hinders it. */
export const carryOutOnce = (
  office: Office,
  setting: string,
  lines: string[],
  carryOut: (line: string, read: number) => string | undefined,
) => {
  for (const { line, read, isDone, done } of readOrders(office, setting, lines)) {
    if (isDone) continue
    const hindrance = carryOut(line, read)
    if (hindrance) console.warn(`${setting}: ${line} changes nothing, since ${hindrance}.`)
    else done()
  }
}

const ownerAndCompany = ({ staff }: Pick<Office, 'staff'>, line: string) => {
  const [mobile, company] = line.split('@')
  return { company, account: staff.accounts.first({ mobile }), organizationId: staff.companyNamed(company) }
}
/** `number@company`: whoever has come since it was written isn't meant. */
const placeIn = (office: Pick<Office, 'staff'>, line: string, read: number) => {
  const { account, organizationId, company } = ownerAndCompany(office, line)
  const isMeant = ({ joined }: Membership) => joined <= read
  const place = account && organizationId ? office.staff.membership(account.id, organizationId) : undefined
  const held = account && organizationId ? office.staff.held(account.id, organizationId) : []
  return {
    account,
    company,
    place: place && isMeant(place) ? place : undefined,
    /** They have left today, and a slip would give it back. */
    gone: place ? undefined : held.find(it => it.heldUntil && isMeant(it)),
  }
}

/** For which companies the operator has ended what the owner of this number had there. */
export const endedWith = (office: Parts, mobile: string) =>
  openOrders(office)
    .find()
    .filter(({ move, setting, isDone }) => setting === ending && isDone && move.startsWith(`${mobile}@`))
    .flatMap(({ move }) => ownerAndCompany(office, move).organizationId ?? [])

/** Whether this start is going to end somebody's place. */
const isToEnd = (office: Parts, { id }: Stored<Membership>) =>
  readOrders(office, ending, endings(office.settings.locked)).some(
    ({ line, read, isDone }) => !isDone && placeIn(office, line, read).place?.id === id,
  )

/** Whom a company has let go doesn't get it because their number still stands in ADMIN_MOBILE, nor does who has the number by now. Written anew it counts again. */
export const openNaming = (office: Parts) => {
  const { accounts, membership, left } = office.staff
  const mobile = office.settings.adminMobile
  const [{ read } = { read: 0 }] = readOrders(office, naming, mobile ? [mobile] : [])
  return {
    isToEnd: (place: Stored<Membership>) => isToEnd(office, place),
    hasLeft(userId: UserId, organizationId: OrganizationId) {
      const place = membership(userId, organizationId)
      const former = accounts.ids({ formerMobile: mobile })
      const owners = place ? former : [userId, ...former]
      return (
        !!left.first({ userId: owners, organizationId, time: { from: read } }) || (!!place && isToEnd(office, place))
      )
    },
  }
}

/** Those lines of LOCKED_ACCOUNTS that name a company, too: they work there no more. */
export const endPlaces = (office: Office, settings: string[] = []) => {
  const { left, endPlace, reopen } = office.staff
  const lines = endings(settings)
  const closed = left.find({ closedBy: { from: '' } }, 'closedBy')
  for (const place of closed) {
    const { closedBy = '' } = place
    if (!lines.includes(closedBy)) reopen(place)
    else
      console.log(
        `${ending}: ${closedBy} was written for an earlier version, and closes that place only until you remove it.`,
      )
  }

  carryOutOnce(office, ending, lines, (line, read) => {
    if (closed.some(({ closedBy }) => closedBy === line)) return
    const { account, company, gone, place = gone && reopen(gone) } = placeIn(office, line, read)
    if (!place) return `nobody with this number worked for ${company} when it was written`
    endPlace(place)
    console.log(`${account!.name} works for ${company} no more.`)
  })
}
