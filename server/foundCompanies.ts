import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Office } from './core/office'
import { kind } from './core/data/records'
import { hashPassword } from './core/people/passwords'
import { nameless } from './core/people/staff'

/** The first name is the holding's, also where it came later than the companies below. */
const putOnTop = ({ organizations }: Office['staff'], id: OrganizationId, named: string[]) => {
  const before = organizations.first({ parentId: null })
  if (!before || before.id === id) return
  organizations.change(id, { parentId: null })
  const below = organizations.find({ parentId: before.id }).filter(({ name }) => named.includes(name))
  for (const company of [before, ...below]) organizations.change(company.id, { parentId: id })
}

/** The companies of an office without demo. A later start adds those that are new; answers what the operator must know. */
export const foundCompanies = async ({ staff, settings, store }: Office): Promise<string> => {
  const { adminMobile: mobile, adminName, demoPassword, companies = [] } = settings
  const { organizations } = staff
  // Managers rename companies: the name of the setting is no new one then.
  const founded = kind<{ name: string; isHolding?: boolean; isDropped?: boolean }>(store, 'founded company', ['name'])
  const earlier = founded.find()
  const isFirst = !organizations.count()
  const wanted = isFirst && !companies.length ? ['我的公司'] : companies
  const names = wanted.filter(name => !founded.first({ name }) && !organizations.first({ name }))
  // Whom the operator locks out for some days stays manager.
  const isThere = (userId: UserId) => staff.isActive(userId) || !!staff.accounts.get(userId)?.isLocked
  const managed = (organizationId?: OrganizationId) =>
    staff.memberships.find({ organizationId, roles: { has: 'ROLE_ORGANIZATION_MANAGER' } })
  // Without a manager a company lets nobody in, and nobody there can name one: the operator does.
  const lost = organizations.find().filter(({ id }) => !managed(id).some(({ userId }) => isThere(userId)))
  if (!mobile) {
    if (isFirst) return '\n  No administrator yet: start with ADMIN_MOBILE set to a phone number.\n'
    return names.length
      ? `\n  ${names.join(', ')} from COMPANY_NAME: start with ADMIN_MOBILE set to their manager's phone number.\n`
      : ''
  }

  // They may be about to get this number.
  const moved = settings.moved?.find(({ to }) => to === mobile)
  const known = staff.accounts.first({ mobile }) ?? (moved && staff.accounts.first({ mobile: moved.from }))
  // A wrong number mustn't get companies.
  if (!known && !isFirst && !lost.length)
    return `\n  ${settings.data} already holds an office in which ${mobile} has no account. To start a new office, set DATA_DIR to an empty folder.\n`
  // A slip that is put right in the setting must not become a second company.
  const dropped = earlier.filter(({ name, isDropped }) => !isDropped && !wanted.includes(name))
  // Whoever names a company as it is called by now has renamed it before, as they should.
  const renamed = wanted.filter(name => !founded.first({ name }) && organizations.first({ name }))
  if (!isFirst && names.length && (dropped.length > renamed.length || companies.length < 2))
    return `\n  ${names.join(', ')} from COMPANY_NAME is no company here. To rename one, do so in the address book; to add one, name the others, too.\n`
  const password = known ? undefined : await hashPassword(demoPassword)
  const isNew = !!lost.length || isFirst || !!names.length
  store.atomic(() => {
    for (const { id } of dropped) founded.change(id, { isDropped: true })
    for (const name of renamed) founded.add({ name })
    for (const name of names) {
      lost.push(organizations.add({ name, parentId: organizations.first({ parentId: null })?.id ?? null }))
      founded.add({ name })
    }
    const before = earlier.find(({ isHolding }) => isHolding) ?? founded.first({})
    const first = founded.first({ name: wanted[0] ?? '' })
    const holding = first && organizations.first({ name: first.name })
    if (holding && first.id !== before?.id) {
      putOnTop(staff, holding.id, wanted)
      founded.change(before!.id, { isHolding: false })
      founded.change(first.id, { isHolding: true })
    }
    if (!isNew) return
    const { id } = known ?? staff.addAccount({ mobile, name: adminName || nameless, password, isRealName: 1 })
    staff.manage(
      id,
      lost.map(company => company.id),
    )
  })
  if (!isNew)
    return managed().some(({ userId }) => userId === known!.id)
      ? ''
      : `\n  ${mobile} from ADMIN_MOBILE already has an account, and manages no company: each company's managers give it functions, see "Who may do what" in docs/company.md.\n`
  const secret = known ? '' : `, password ${demoPassword} (shown only now: note it down)`
  return isFirst
    ? `\n  Administrator: ${mobile}${secret}\n`
    : `\n  ${mobile} now manages ${lost.map(({ name }) => name).join(', ')}, which had no manager${secret}\n`
}
