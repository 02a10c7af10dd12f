import type { OrganizationId, UserId } from '~/model/records/ids'
import { fullTime, permanent } from '~/model/rules/personnelFileFields'
import type { Employee, Staff } from './staff'

export interface Named {
  userId: UserId
  name: string
  avatar: string
  departmentName: string
  hasLeft: boolean
}

type Book = Pick<Staff, 'accounts' | 'people' | 'membership' | 'isAway' | 'left' | 'placeNames'>

/** Worked out once for the same people: the staff hands out the same list until one of them changes. */
const known = new WeakMap<
  readonly Employee[],
  { here: Map<UserId, Employee>; placeName?: ReturnType<Staff['placeNames']> }
>()

/** Who works somewhere today, and how people are told apart there: two may share a name, and one of them may have left. */
export const peopleAt = (staff: Book, organizationId: OrganizationId) => {
  const people = staff.people(organizationId)
  const company = known.get(people) ?? { here: new Map(people.map(person => [person.userId, person])) }
  known.set(people, company)
  const { here } = company
  const absent = (userId: UserId): Employee | undefined => {
    const account = staff.accounts.get(userId)
    const place = staff.membership(userId, organizationId) ?? staff.left.first({ userId, organizationId }, '-id')
    return (
      account && {
        id: 0,
        organizationId,
        departmentId: null,
        roles: [],
        employeeType: fullTime,
        status: permanent,
        joined: 0,
        ...place,
        userId,
        account,
      }
    )
  }
  return {
    here,
    /** Whom a form means: who has left drops out, unless they were asked before; who is away can't be seen there, and stays. */
    meant(chosen: UserId[], before: UserId[]) {
      const [now, old] = [new Set(chosen), new Set(before)]
      const hidden = before.filter(id => !now.has(id) && !here.has(id) && staff.isAway(id, organizationId))
      return [...chosen.filter(id => here.has(id) || old.has(id)), ...hidden]
    },
    named(userIds: Iterable<UserId>): Named[] {
      const found = [...userIds].flatMap(userId => here.get(userId) ?? absent(userId) ?? [])
      const others = found.filter(({ userId }) => !here.has(userId))
      const placeName = others.length
        ? staff.placeNames([...people, ...others])
        : (company.placeName ??= staff.placeNames(people))
      return found.map(person => {
        const { userId, account } = person
        return {
          userId,
          name: account.name,
          avatar: account.avatar,
          departmentName: placeName(person),
          hasLeft: !here.has(userId) && !staff.membership(userId, organizationId),
        }
      })
    },
  }
}

/** What tells people of one list apart, by their ids: their department, and the company of guests from elsewhere in the group. */
export const workplaces = (
  staff: Book & Pick<Staff, 'memberships' | 'organizations'>,
  organizationId: OrganizationId | null,
  userIds: UserId[],
) => {
  const { here, named } = peopleAt(staff, organizationId ?? 0)
  const guests = userIds.flatMap(userId => {
    const place = here.has(userId) ? undefined : staff.memberships.first({ userId })
    const account = place && staff.accounts.get(userId)
    return account ? [{ ...place, account }] : []
  })
  const nameOf = staff.placeNames(guests)
  const places = new Map<UserId, { departmentName: string; organizationName?: string }>()
  for (const { userId, departmentName } of named(userIds.filter(id => here.has(id))))
    places.set(userId, { departmentName })
  for (const guest of guests)
    places.set(guest.userId, {
      departmentName: nameOf(guest),
      organizationName: staff.organizations.get(guest.organizationId)?.name,
    })
  return (userId: UserId) => places.get(userId)
}
