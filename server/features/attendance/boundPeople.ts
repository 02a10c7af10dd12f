import type { MemberBody } from '~/model/bodies/attendance'
import type { RuleMember } from '~/model/records/attendance'
import type { DepartmentId, OrganizationId, UserId } from '~/model/records/ids'
import { flatMembers, type Heir } from '~/model/rules/attendance/ruleOfPerson'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { Office } from '../../core/office'
import { peopleAt } from '../../core/people/whoWorksWhere'

export type Member = RuleMember & Heir
/** What a manager ticked and unticked: the rest may be another manager's work by now. */
export interface MemberChanges {
  came?: MemberBody[] | null
  went?: MemberBody[] | null
}
/** Whom a rule binds. Only who was picked by themselves has an entry: the others come and go with their department. */
export interface Bound {
  ruleMembers: Member[]
  /** People of these departments whom the rule doesn't mean. */
  leftOut: number[]
}

const isPerson = ({ objectType }: RuleMember) => Number(objectType) === nodeTypes.person
export const keyOf = (member: RuleMember) =>
  `${isPerson(member) ? nodeTypes.person : nodeTypes.department}:${member.objectId}`

/** Thousands share a few departments: what holds for each of these is worked out once. */
export const byPlace = <Found>(read: (departmentId: DepartmentId | null) => Found) => {
  const known = new Map<number | null, Found>()
  return (departmentId: DepartmentId | null) => {
    if (!known.has(departmentId)) known.set(departmentId, read(departmentId))
    return known.get(departmentId)!
  }
}

export const openMembers = (staff: Office['staff']) => {
  /** The nearest first, up to the organization itself. */
  const departmentsOf = (organizationId: OrganizationId, departmentId: DepartmentId | null | undefined) => {
    const found: number[] = []
    for (
      let at: DepartmentId | OrganizationId | undefined = departmentId ?? undefined;
      at && at !== organizationId;
      at = staff.departments.get(at)?.parentId
    )
      found.push(at)
    return [...found, organizationId]
  }

  /** Names come from the office's own books; who isn't there can't be bound. */
  const from = (given: MemberBody[] | null | undefined, organizationId: OrganizationId) => {
    const found = new Map<string, Member>()
    const { here } = peopleAt(staff, organizationId)
    for (const member of flatMembers(given as RuleMember[])) {
      const id = Number(member.objectId)
      const name = isPerson(member)
        ? // Who is locked out stays bound.
          (here.get(id)?.account.name ?? (staff.membership(id, organizationId) && staff.accounts.get(id)?.name))
        : id === organizationId
          ? staff.organizations.get(id)?.name
          : staff.departments.first({ organizationId, id })?.name
      const key = keyOf(member)
      if (name)
        found.set(key, {
          objectType: isPerson(member) ? nodeTypes.person : nodeTypes.department,
          objectId: id,
          objectName: name,
        })
    }
    return [...found.values()]
  }

  /** Everybody below the listed departments, with the nearest of these. */
  const below = (members: Member[], organizationId: OrganizationId) => {
    const listed = new Map(members.filter(member => !isPerson(member)).map(member => [Number(member.objectId), member]))
    const found = new Map<UserId, Member>()
    if (!listed.size) return found
    const nearOf = byPlace(departmentId =>
      listed.get(departmentsOf(organizationId, departmentId).find(id => listed.has(id))!),
    )
    for (const { userId, departmentId } of staff.people(organizationId)) {
      const near = nearOf(departmentId)
      if (near) found.set(userId, near)
    }
    return found
  }

  /** The list with everybody whom its departments mean. */
  const whole = (
    { ruleMembers, leftOut = [] }: Partial<Bound> & Pick<Bound, 'ruleMembers'>,
    organizationId: OrganizationId,
  ) => {
    const without = new Set(leftOut)
    const { here } = peopleAt(staff, organizationId)
    const people = [...below(ruleMembers, organizationId).keys()].filter(id => !without.has(id))
    const members = people.map((id): Member => ({
      objectType: nodeTypes.person,
      objectId: id,
      objectName: here.get(id)?.account.name,
    }))
    return [...new Map([...members, ...ruleMembers].map(member => [keyOf(member), member])).values()]
  }

  const settled = (members: Member[], organizationId: OrganizationId): Bound => {
    const inside = below(members, organizationId)
    const named = new Set(members.filter(isPerson).map(({ objectId }) => Number(objectId)))
    return {
      ruleMembers: members.filter(member => !isPerson(member) || !inside.has(Number(member.objectId))),
      leftOut: [...inside.keys()].filter(id => !named.has(id)),
    }
  }

  const changed = (before: Member[], { came, went }: MemberChanges, organizationId: OrganizationId) => {
    const gone = new Set(flatMembers(went as RuleMember[]).map(keyOf))
    const all = new Map(
      [...whole({ ruleMembers: from(came, organizationId) }, organizationId), ...before].map(member => [
        keyOf(member),
        member,
      ]),
    )
    return [...all.values()].filter(member => !gone.has(keyOf(member)))
  }

  return {
    departmentsOf,
    from,
    leftOf({ ruleMembers, leftOut = [] }: Pick<Bound, 'ruleMembers'> & Partial<Bound>, organizationId: OrganizationId) {
      const inside = leftOut.length ? below(ruleMembers, organizationId) : undefined
      return leftOut.filter(id => inside?.has(id) || staff.isAway(id, organizationId))
    },
    whole,
    settled,

    /** A list that names somebody below its departments means just those, one of departments alone everybody. */
    bound(given: MemberBody[] | null | undefined, organizationId: OrganizationId): Bound {
      const members = from(given, organizationId)
      const inside = below(members, organizationId)
      return settled(
        members.some(member => isPerson(member) && inside.has(Number(member.objectId)))
          ? members
          : whole({ ruleMembers: members }, organizationId),
        organizationId,
      )
    },
    rebound(known: Bound, changes: MemberChanges, organizationId: OrganizationId): Bound {
      const bound = settled(changed(whole(known, organizationId), changes, organizationId), organizationId)
      return {
        ...bound,
        leftOut: [...bound.leftOut, ...(known.leftOut ?? []).filter(id => staff.isAway(id, organizationId))],
      }
    },

    /** A white list leaves nobody out: a department that isn't spared whole gives way to those of it who are. */
    spared(before: Member[], changes: MemberChanges, organizationId: OrganizationId) {
      const members = changed(whole({ ruleMembers: before }, organizationId), changes, organizationId)
      const named = new Set(members.filter(isPerson).map(({ objectId }) => Number(objectId)))
      const places = new Set(
        staff.people(organizationId).flatMap(({ userId, departmentId }) => (named.has(userId) ? [] : [departmentId])),
      )
      const broken = new Set([...places].flatMap(departmentId => departmentsOf(organizationId, departmentId)))
      return settled(
        members.filter(member => isPerson(member) || !broken.has(Number(member.objectId))),
        organizationId,
      ).ruleMembers
    },
  }
}
