import { addressBookApi } from '~/model/api'
import type { OrganizationId } from '~/model/records/ids'
import { addressBookBodies } from '~/model/bodies/people'
import type { AddressBookNode, EmployeeRecord } from '~/model/records/people'
import { mostOfPage } from '~/model/rules/listLimits'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import { isFound } from '~/model/rules/nameSearch'
import type { FeatureContext } from '../../core/featureContext'
import { derivedCache } from '../../core/data/derivedCache'
import { pageOf, type Stored } from '../../core/data/records'
import type { Department, Employee } from '../../core/people/staff'

const flat = (nodes: AddressBookNode[]): AddressBookNode[] =>
  nodes.flatMap(node => [node, ...flat(node.children ?? [])])

const pathOf = (all: Map<number, Stored<Department>>, id: number | null): string => {
  const found = id === null ? undefined : all.get(id)
  if (!found) return ''
  const above = pathOf(all, found.parentId)
  return above ? `${above}/${found.name}` : found.name
}

const person = ({ account, ...member }: Employee, path: string, isNamesake?: true): AddressBookNode => ({
  id: member.userId,
  type: nodeTypes.person,
  name: account.name,
  parentId: member.departmentId ?? member.organizationId,
  imId: account.imId,
  mobile: account.mobile,
  avatar: account.avatar,
  path,
  isNamesake,
  ifDepartmentManager: !!member.departmentId && !!member.heads?.includes(member.departmentId),
  organizationId: member.organizationId,
})

const openBook = ({ office }: Pick<FeatureContext, 'office'>) => {
  const { accounts, departments, memberships, organizations, people, placeNames, isNamesake } = office.staff

  /** The book is read far more often than it changes. */
  const keep = derivedCache(accounts, departments, memberships, organizations)

  const read = keep((organizationId: OrganizationId) => {
    const all = new Map(departments.find({ organizationId }).map(department => [department.id, department]))
    const staff = people(organizationId)
    const placeName = placeNames(staff, id => pathOf(all, id))
    return {
      all,
      staff: staff.map(member => person(member, placeName(member), isNamesake(member.userId, organizationId))),
    }
  })
  /** As whoever runs these departments sees it. */
  const treeFor = keep((organizationId: OrganizationId, run: number[]): readonly AddressBookNode[] => {
    const { all, staff } = read(organizationId)
    const own = new Set(run)
    const below = new Map<number, AddressBookNode[]>([[organizationId, []]])
    for (const { id } of all.values()) below.set(id, [])
    for (const { id, name, parentId } of all.values())
      below.get(parentId)?.push({
        id,
        type: nodeTypes.department,
        name,
        parentId,
        path: pathOf(all, parentId),
        organizationId,
        ifDepartmentManager: own.has(id),
        children: below.get(id),
      })
    for (const node of staff) (below.get(Number(node.parentId)) ?? below.get(organizationId)!).push(node)
    return Object.freeze(below.get(organizationId)!)
  })
  const everybody = keep((organizationId: OrganizationId) => {
    const staff = people(organizationId)
    const [placeName, organizationName] = [placeNames(staff), organizations.get(organizationId)?.name ?? '']
    return staff.map(member => {
      const {
        userId,
        employeeType: type,
        account: { name, avatar, mobile, imId },
      } = member
      return Object.freeze({
        userId,
        name,
        avatar,
        mobile,
        imId,
        departmentName: placeName(member),
        isNamesake: isNamesake(member.userId, organizationId),
        organizationName,
        type,
      })
    })
  })

  return {
    /** Whole and at once; `runs` tells which departments the asking user may manage. */
    tree: (organizationId: OrganizationId, runs: (id: number) => boolean) =>
      treeFor(organizationId, [...read(organizationId).all.keys()].filter(runs)),

    /** Whoever and whatever bears the name, people first; departments with all they hold, as in the tree. */
    search(organizationId: OrganizationId, name: string, runs: (id: number) => boolean): AddressBookNode[] {
      const found = flat([...this.tree(organizationId, runs)]).filter(node => isFound(node.name, name))
      return [
        ...found.filter(({ type }) => type === nodeTypes.person),
        ...found.filter(({ type }) => type !== nodeTypes.person),
      ]
    },

    employees: (organizationId: OrganizationId, name = '', type?: number): EmployeeRecord[] =>
      everybody(organizationId).filter(it => isFound(it.name, name) && (!type || it.type === type)),
  }
}

export const serveAddressBook = ({ office, serve }: FeatureContext) => {
  const book = openBook({ office })
  const { organizations, organizationsOf, goneFor, runs } = office.staff

  serve(addressBookApi, addressBookBodies, {
    getAddressBook({ params, user, belongs }) {
      const organizationId = belongs(params.id)
      return book.tree(organizationId, runs(user.id, organizationId))
    },
    searchPeople({ query, user, here, belongs }) {
      // The book of another organization is searched while the user works for this one.
      const organizationId = query.organizationId ? belongs(query.organizationId) : here()
      return pageOf(book.search(organizationId, query.name ?? '', runs(user.id, organizationId)), query, mostOfPage)
    },
    getPeopleAll: ({ query, here }) =>
      pageOf(book.employees(here(), query.name, Number(query.type) || undefined), query),
    getGone: ({ query, user }) => goneFor(user.id, query.people),
    belongList: ({ user }) => organizationsOf(user.id),
    getPeopleOrganizationIm() {
      const found = new Map<string, { imId: string; organizations: { name: string }[] }>()
      for (const { id, name } of organizations.find())
        for (const { imId } of book.employees(id)) {
          const known = found.get(imId) ?? { imId, organizations: [] }
          known.organizations.push({ name })
          found.set(imId, known)
        }
      return [...found.values()]
    },
  })
}
