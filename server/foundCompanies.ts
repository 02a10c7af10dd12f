import type { UserId } from '~/model/records/ids'
import type { Office } from './core/office'
import { kind } from './core/data/records'
import { hashPassword } from './core/people/passwords'
import { nameless } from './core/people/staff'

/** The companies of an office without demo. A later start adds those that are new; answers what the operator must know. */
export const foundCompanies = async ({ staff, settings, store }: Office): Promise<string> => {
  const { adminMobile: mobile, adminName, demoPassword, companies = [] } = settings
  const { organizations } = staff
  // Managers rename companies: the name of the setting is no new one then.
  const founded = kind<{ name: string }>(store, 'founded company', ['name'])
  const isFirst = !organizations.count()
  const names = (isFirst ? [companies[0] ?? '我的公司', ...companies.slice(1)] : companies.slice(1)).filter(
    name => !founded.first({ name }) && !organizations.first({ name }),
  )
  // Whom the operator locks out for some days stays manager.
  const isThere = (userId: UserId) => staff.isActive(userId) || !!staff.accounts.get(userId)?.isLocked
  // Without a manager a company lets nobody in, and nobody there can name one: the operator does.
  const lost = organizations
    .find()
    .filter(
      ({ id }) =>
        !staff.memberships
          .find({ organizationId: id, roles: { has: 'ROLE_ORGANIZATION_MANAGER' } })
          .some(({ userId }) => isThere(userId)),
    )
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
  if (!lost.length && !isFirst && !(known && names.length))
    return known
      ? ''
      : `\n  ${settings.data} already holds an office in which ${mobile} has no account. To start a new office, set DATA_DIR to an empty folder.\n`
  const password = known ? undefined : await hashPassword(demoPassword)
  store.atomic(() => {
    const { id } = known ?? staff.addAccount({ mobile, name: adminName || nameless, password, isRealName: 1 })
    for (const name of names) {
      lost.push(organizations.add({ name, parentId: organizations.first({})?.id ?? null }))
      founded.add({ name })
    }
    staff.manage(
      id,
      lost.map(company => company.id),
    )
  })
  const secret = known ? '' : `, password ${demoPassword} (shown only now: note it down)`
  return isFirst
    ? `\n  Administrator: ${mobile}${secret}\n`
    : `\n  ${mobile} now manages ${lost.map(({ name }) => name).join(', ')}, which had no manager${secret}\n`
}
