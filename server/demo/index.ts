import type { Office } from '../core/office'
import { functions, hashPassword, nameless, superAdmin } from '../core/staff'
import { departments, fixed, organizations, people } from './people'

/** What a first start creates; answers the text that tells the operator how to log in. */
export const furnish = async (office: Office): Promise<string> => {
  const { settings, staff, store } = office
  const isFirst = !staff.organizations.count()
  if (isFirst) {
    const password = await hashPassword(settings.demoPassword)
    store.atomic(() => (settings.demo ? groupOfCompanies(office, password) : emptyOffice(office, password)))
    office.demo.isFresh = settings.demo
  }
  if (settings.demo && staff.accounts.first({ mobile: fixed[0].mobile }))
    return [
      '',
      ...fixed.map(({ mobile, about }) => `  ${mobile}  ${about}`),
      `  Password of them all: ${settings.demoPassword}`,
      '',
    ].join('\n')
  const heir = isFirst || settings.demo ? '' : await giveManager(office)
  if (heir) return heir
  if (!staff.organizations.count()) return '\n  No administrator yet: start with ADMIN_MOBILE set to a phone number.\n'
  if (!isFirst && settings.adminMobile && !staff.accounts.first({ mobile: settings.adminMobile }))
    return `\n  ${settings.data} holds an office already, which doesn't know ${settings.adminMobile}: for one of your own name an empty folder in DATA_DIR.\n`
  return isFirst ? `\n  Administrator: ${settings.adminMobile}, password ${settings.demoPassword} (shown only now: note it down)\n` : ''
}

const managerRoles = Object.keys(functions)

const emptyOffice = ({ staff, settings }: Office, password: string) => {
  if (!settings.adminMobile) return
  const organization = staff.organizations.add({ name: settings.company || '我的公司', parentId: null })
  const { id } = staff.addAccount({ mobile: settings.adminMobile, name: settings.adminName || nameless, password, isRealName: 1 })
  staff.memberships.add({
    userId: id,
    organizationId: organization.id,
    departmentId: null,
    roles: managerRoles,
    employeeType: 1,
    status: 1,
    joined: Date.now(),
  })
}

/** A company without a manager lets nobody in, and nobody there can name one: the operator does. */
const giveManager = async ({ staff, settings, store }: Office) => {
  const { adminMobile: mobile, demoPassword } = settings
  const lost = staff.organizations.find().filter(({ id }) => !staff.holders(id, 'ROLE_ORGANIZATION_MANAGER').length)
  if (!mobile || !lost.length) return ''
  const known = staff.accounts.first({ mobile })
  const password = known ? undefined : await hashPassword(demoPassword)
  store.atomic(() => {
    const { id: userId } = known ?? staff.addAccount({ mobile, name: settings.adminName || nameless, password, isRealName: 1 })
    for (const { id: organizationId } of lost) {
      const place = staff.membership(userId, organizationId)
      if (place) staff.memberships.change(place.id, { roles: [...new Set([...place.roles, ...managerRoles])] })
      else staff.memberships.add({ userId, organizationId, departmentId: null, roles: managerRoles, employeeType: 1, status: 1, joined: Date.now() })
    }
  })
  const how = known ? '' : `, password ${demoPassword} (shown only now: note it down)`
  return `\n  ${mobile} now manages ${lost.map(({ name }) => name).join(', ')}, which had no manager${how}\n`
}

const groupOfCompanies = ({ staff }: Office, password: string) => {
  const holding = staff.organizations.add({ name: organizations[0], parentId: null })
  const members = organizations.slice(1).map(name => staff.organizations.add({ name, parentId: holding.id }))
  const all = [holding, ...members]

  const rooms = new Map<string, number>()
  const open = (organizationId: number, path: string): number => {
    const key = `${organizationId}/${path}`
    const known = rooms.get(key)
    if (known) return known
    const at = path.lastIndexOf('/')
    const parentId = at < 0 ? organizationId : open(organizationId, path.slice(0, at))
    const { id } = staff.departments.add({ name: path.slice(at + 1), organizationId, parentId })
    rooms.set(key, id)
    return id
  }
  departments.forEach((paths, at) => paths.forEach(path => open(all[at].id, path)))

  const joined = Date.parse('2023-03-01T09:00:00+08:00')
  for (const [at, person] of [...fixed, ...people].entries()) {
    const account = staff.addAccount({
      mobile: person.mobile,
      name: person.name,
      password,
      avatar: person.picture ?? `/static/people/${(at % 40) + 1}.svg`,
      isRealName: person.real === false ? 0 : 1,
      state: person.disabled ? 'disabled' : 'active',
    })
    for (const [place, path, position] of person.places) {
      const departmentId = path ? open(all[place].id, path) : null
      staff.memberships.add({
        userId: account.id,
        organizationId: all[place].id,
        departmentId,
        heads: person.heads && departmentId ? [departmentId] : undefined,
        roles: person.superAdmin ? [superAdmin] : person.manages ? managerRoles : (person.roles ?? []),
        position,
        employeeType: 1,
        status: 1,
        joined: joined + at * 11 * 86_400_000,
      })
    }
  }
}
