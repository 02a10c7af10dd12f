import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Office } from './core/office'
import { kind } from './core/data/records'
import { hashPassword } from './core/people/passwords'
import { nameless } from './core/people/staff'
import { openNaming } from './features/login/operatorsOrders'

/** The first name is the holding's, also where it came later than the companies below. */
const putOnTop = ({ organizations }: Office['staff'], id: OrganizationId, named: Set<OrganizationId | undefined>) => {
  const before = organizations.first({ parentId: null })
  if (!before || before.id === id) return ''
  organizations.change(id, { parentId: null })
  const below = organizations.find({ parentId: before.id }).filter(company => named.has(company.id))
  for (const company of [before, ...below]) organizations.change(company.id, { parentId: id })
  const { name } = organizations.get(id)!
  return `\n  ${name} now stands above ${before.name} and the other companies: it comes first in COMPANY_NAME.\n`
}

/** A name that stands in COMPANY_NAME, or stood there. */
interface Founded {
  name: string
  /** Earlier versions didn't say whose it was. */
  organizationId?: OrganizationId
  isHolding?: boolean
  isDropped?: boolean
}

/** The companies of an office without demo. A later start adds those that are new; answers what the operator must know. */
export const foundCompanies = async (office: Office): Promise<string> => {
  const { staff, settings, store } = office
  const { adminMobile: mobile, adminName, demoPassword, companies = [] } = settings
  const { organizations } = staff
  const founded = kind<Founded>(store, 'founded company', ['name'])
  const earlier = founded.find()
  const isFirst = !organizations.count()
  const { isToEnd, hasLeft } = openNaming(office)
  const wanted = isFirst && !companies.length ? ['我的公司'] : [...new Set(companies)]
  // Managers rename companies: the name of the setting is no new one then.
  const idOf = staff.companyNamed
  const names = wanted.filter(name => !idOf(name) && !founded.first({ name }))
  // Whom the operator locks out for some days stays manager.
  const isThere = (userId: UserId) => staff.isActive(userId) || !!staff.accounts.get(userId)?.isLocked
  const managed = (organizationId?: OrganizationId) =>
    staff.memberships.find({ organizationId, roles: { has: 'ROLE_ORGANIZATION_MANAGER' } })
  // Without a manager a company lets nobody in, and nobody there can name one: the operator does.
  const without = organizations
    .find()
    .filter(({ id }) => !managed(id).some(place => isThere(place.userId) && !isToEnd(place)))
  if (!mobile) {
    if (isFirst) return '\n  No administrator yet: start with ADMIN_MOBILE set to a phone number.\n'
    return names.length
      ? `\n  ${names.join(', ')} from COMPANY_NAME: start with ADMIN_MOBILE set to their manager's phone number.\n`
      : ''
  }

  // They may be about to get this number.
  const moved = settings.moved?.find(({ to }) => to === mobile)
  const known = staff.accounts.first({ mobile }) ?? (moved && staff.accounts.first({ mobile: moved.from }))
  const closed = without.filter(({ id }) => known && hasLeft(known.id, id))
  const lost = without.filter(company => !closed.includes(company))
  const alone = closed.length
    ? `\n  ${closed.map(({ name }) => name).join(', ')} has no manager, and ${mobile} from ADMIN_MOBILE has left: name somebody else's number there. If they are to come back as manager, start once without it.\n`
    : ''
  // A wrong number mustn't get companies.
  if (!known && !isFirst && !lost.length)
    return `\n  ${settings.data} already holds an office in which ${mobile} has no account. To start a new office, set DATA_DIR to an empty folder.\n`
  // A slip that is put right in the setting must not become a second company.
  const named = new Set(wanted.map(idOf))
  const isGone = ({ name, isDropped }: Founded) => !isDropped && !!idOf(name) && !named.has(idOf(name))
  if (!isFirst && names.length && (earlier.some(isGone) || wanted.length < 2))
    return `\n  ${names.join(', ')} from COMPANY_NAME is no company here. To rename one, do so in the address book; to add one, name the others, too.\n`
  const password = known ? undefined : await hashPassword(demoPassword)
  const isNew = !!lost.length || isFirst || !!names.length
  let onTop = ''
  store.atomic(() => {
    for (const name of names)
      lost.push(organizations.add({ name, parentId: organizations.first({ parentId: null })?.id ?? null }))
    const before = earlier.find(({ isHolding }) => isHolding) ?? earlier[0]
    const holding = idOf(wanted[0] ?? '')
    if (holding && before && holding !== idOf(before.name)) onTop = putOnTop(staff, holding, new Set(wanted.map(idOf)))
    for (const name of wanted) if (!founded.first({ name })) founded.add({ name })
    for (const { id, name } of wanted.length ? founded.find() : [])
      founded.change(id, {
        organizationId: idOf(name),
        isHolding: name === wanted[0],
        isDropped: !wanted.includes(name),
      })
    if (!isNew) return
    const { id } = known ?? staff.addAccount({ mobile, name: adminName || nameless, password, isRealName: 1 })
    staff.manage(
      id,
      lost.map(company => company.id),
    )
  })
  if (!isNew && alone) return `${onTop}${alone}`
  if (!isNew)
    return managed().some(({ userId }) => userId === known!.id)
      ? onTop
      : `${onTop}\n  ${mobile} from ADMIN_MOBILE already has an account, and manages no company: each company's managers give it functions, see "Who may do what" in docs/company.md.\n`
  const secret = known ? '' : `, password ${demoPassword} (shown only now: note it down)`
  return isFirst
    ? `\n  Administrator: ${mobile}${secret}\n`
    : `${onTop}${alone}\n  ${mobile} now manages ${lost.map(({ name }) => name).join(', ')}, which had no manager${secret}\n`
}
