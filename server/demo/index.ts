import type { OrganizationId } from '~/model/records/ids'
import { formatDate } from '~/model/rules/dates'
import { functions } from '~/model/rules/staffRoles'
import { fullTime, onTrial, permanent } from '~/model/rules/personnelFileFields'
import type { Office } from '../core/office'
import { hashPassword } from '../core/people/passwords'
import { superAdmin } from '../core/people/staff'
import { foundCompanies } from '../foundCompanies'
import { lacksOfFirm } from '../startHints'
import { departments, fixed, organizations, people } from './companiesAndPeople'
import { beginPast, isUnderWay } from './past'

export { playScenes } from './past'

export const isDemo = ({ staff }: Pick<Office, 'staff'>) => !!staff.accounts.first({ mobile: fixed[0].mobile })

/** What a first start creates; answers the text that tells the operator how to log in. */
export const furnish = async (office: Office): Promise<string> => {
  const { settings, staff, store } = office
  if (settings.demo && !staff.organizations.count()) {
    const password = await hashPassword(settings.demoPassword)
    store.atomic(() => {
      groupOfCompanies(office, password)
      beginPast(office)
    })
  }
  office.demo.isFresh = isUnderWay(office)
  if (!settings.demo || !isDemo(office)) return [await foundCompanies(office), lacksOfFirm(office)].join('')
  return [
    '',
    ...fixed.map(({ mobile, about }) => `  ${mobile}  ${about}`),
    `  Password of them all: ${settings.demoPassword}`,
    '',
  ].join('\n')
}

const managerRoles = Object.keys(functions)

const groupOfCompanies = ({ staff }: Office, password: string) => {
  const holding = staff.organizations.add({ name: organizations[0], parentId: null })
  const members = organizations.slice(1).map(name => staff.organizations.add({ name, parentId: holding.id }))
  const all = [holding, ...members]

  const rooms = new Map<string, number>()
  const open = (organizationId: OrganizationId, path: string): number => {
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
    const begins = person.isNew ? Date.now() - 84 * 86_400_000 : joined + at * 11 * 86_400_000
    const account = staff.addAccount({
      mobile: person.mobile,
      name: person.name,
      password,
      avatar: person.picture ?? `/static/people/${(at % 40) + 1}.png`,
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
        employeeType: fullTime,
        status: person.isNew ? onTrial : permanent,
        joined: begins,
        firstDay: formatDate(new Date(begins)),
      })
    }
  }
}
