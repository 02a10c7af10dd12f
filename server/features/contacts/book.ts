import { addressBookApi } from '~/model/api'
import type { AddressBookNode, EmployeeRecord } from '~/model/records/people'
import type { Rooms } from '../../app'
import { pageOf, type Stored } from '../../core/records'
import { type Department, type Employee, superAdmin } from '../../core/staff'

/** May do all departments' work without heading them. */
export const managers = ['ROLE_ORGANIZATION_MANAGER', 'ROLE_PERSONNEL_MANAGER', superAdmin]

const flat = (nodes: AddressBookNode[]): AddressBookNode[] => nodes.flatMap(node => [node, ...flat(node.children ?? [])])

export const openBook = ({ office }: Pick<Rooms, 'office'>) => {
  const { departments, people } = office.staff

  const pathOf = (all: Map<number, Stored<Department>>, id: number | null): string => {
    const found = id === null ? undefined : all.get(id)
    if (!found) return ''
    const above = pathOf(all, found.parentId)
    return above ? `${above}/${found.name}` : found.name
  }

  const person = (member: Employee, all: Map<number, Stored<Department>>): AddressBookNode => ({
    id: member.userId,
    type: 4,
    name: member.account.name,
    parentId: member.departmentId ?? member.organizationId,
    imId: member.account.imId,
    mobile: member.account.mobile,
    avatar: member.account.avatar,
    path: pathOf(all, member.departmentId),
    ifDepartmentManager: !!member.departmentId && !!member.heads?.includes(member.departmentId),
    organizationId: member.organizationId,
  })

  const read = (organizationId: number) => ({
    all: new Map(departments.find({ organizationId }).map(department => [department.id, department])),
    staff: people(organizationId),
  })

  return {
    pathOf: (organizationId: number, id: number | null) =>
      pathOf(new Map(departments.find({ organizationId }).map(department => [department.id, department])), id),

    /** Whole and at once; `heads` tells which departments the asking user may manage. */
    tree(organizationId: number, heads: (id: number) => boolean): AddressBookNode[] {
      const { all, staff } = read(organizationId)
      const below = new Map<number, AddressBookNode[]>([[organizationId, []]])
      for (const { id } of all.values()) below.set(id, [])
      for (const { id, name, parentId } of all.values())
        below.get(parentId)?.push({ id, type: 3, name, parentId, organizationId, ifDepartmentManager: heads(id), children: below.get(id) })
      for (const member of staff) {
        const node = person(member, all)
        const place = below.get(Number(node.parentId)) ?? below.get(organizationId)!
        place.push(node)
      }
      return below.get(organizationId)!
    },

    /** Whoever and whatever bears the name, people first; departments with all they hold, as in the tree. */
    search(organizationId: number, name: string, heads: (id: number) => boolean): AddressBookNode[] {
      const found = flat(this.tree(organizationId, heads)).filter(node => node.name.includes(name))
      return [...found.filter(({ type }) => type === 4), ...found.filter(({ type }) => type !== 4)]
    },

    employees(organizationId: number, name = ''): EmployeeRecord[] {
      const { all, staff } = read(organizationId)
      return staff
        .filter(member => member.account.state === 'active' && member.account.name.includes(name))
        .map(({ userId, departmentId, account }) => ({
          userId,
          name: account.name,
          avatar: account.avatar,
          mobile: account.mobile,
          imId: account.imId,
          departmentName: (departmentId && all.get(departmentId)?.name) || '',
        }))
    },
  }
}

export const serveBook = ({ office, serve }: Rooms) => {
  const book = openBook({ office })
  const { people, organizations, organizationsOf, membership } = office.staff

  /** Which departments somebody may run. */
  const runs = (userId: number, organizationId: number) => {
    const heads = membership(userId, organizationId)?.heads
    const manages = office.staff.rolesOf(userId, organizationId).some(role => managers.includes(role))
    return (id: number) => manages || !!heads?.includes(id)
  }

  serve(addressBookApi, {
    getAddressBook({ params, user, belongs }) {
      const organizationId = belongs(params.id)
      return book.tree(organizationId, runs(user.id, organizationId))
    },
    searchPeople({ query, user, here, belongs }) {
      // The book of another organization is searched while the user works for this one.
      const organizationId = query.organizationId ? belongs(query.organizationId) : here()
      return pageOf(book.search(organizationId, query.name ?? '', runs(user.id, organizationId)), query)
    },
    getPeopleAll: ({ query, here }) => pageOf(book.employees(here(), query.name), query),
    belongList: ({ user }) => organizationsOf(user.id),
    getPeopleOrganizationIm() {
      const found = new Map<number, { imId: string; organizations: { name: string }[] }>()
      for (const { id, name } of organizations.find())
        for (const { account } of people(id)) {
          const known = found.get(account.id) ?? { imId: account.imId, organizations: [] }
          known.organizations.push({ name })
          found.set(account.id, known)
        }
      return [...found.values()]
    },
  })
}
