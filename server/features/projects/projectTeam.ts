import type { UserId, OrganizationId } from '~/model/records/ids'
import { passed, pending } from '~/model/rules/decisionStates'
import type { Decided } from '../../core/decisions/whoDecides'
import type { Office } from '../../core/office'
import { type Kind, kind, type Stored } from '../../core/data/records'

export interface Somebody {
  id: number
  userId: UserId
  organizationId: OrganizationId | null
}
/** Who leads a project, and who answers for what. */
export interface Led {
  leaders: Somebody[]
  managers: (Somebody & { managerType: number })[]
}
export interface Group {
  id: number
  name: string
  duty: string
  leader: Somebody
  members: Somebody[]
}
export interface Groups {
  groups: Group[]
}
type Person = Pick<Somebody, 'userId' | 'organizationId'>

/** Who has a part in a project today: its leaders and managers, its groups, and who filed it. */
export const openTeam = (
  { staff, store }: Office,
  projects: Kind<Led & Decided>,
  isThere: (person: Person) => boolean,
) => {
  const groups = kind<Groups & Decided & { pmProjectId: number }>(store, 'pm member', [
    'pmProjectId status',
    'organizationId',
    'groups[].members[].userId',
  ])
  const live = { status: [pending, passed] }

  /** Somebody may take part for two companies, and leave one of them. */
  const parts = ({ id, leaders, managers, userId, organizationId }: Stored<Led & Decided>): Person[] => {
    const members = groups.first({ pmProjectId: id, ...live })?.groups.flatMap(group => group.members) ?? []
    return [...leaders, ...managers, ...members, { userId, organizationId }]
  }
  const it = {
    of: (project: Stored<Led & Decided>): Person[] => [
      ...new Map(
        parts(project)
          .filter(isThere)
          .map(person => [person.userId, person]),
      ).values(),
    ],
    /** Who is only locked out comes back to what they have to do. */
    keeps: (project: Stored<Led & Decided>, userId: UserId) =>
      parts(project).some(
        person =>
          person.userId === userId && (!person.organizationId || !!staff.membership(userId, person.organizationId)),
      ),
    has: (project: Stored<Led & Decided>, userId: UserId) => it.of(project).some(person => person.userId === userId),

    /** Projects of other companies in which somebody has a part for the one where they are. */
    elsewhere(userId: UserId, here: OrganizationId): number[] {
      const organizationId = staff.organizations.find().flatMap(({ id }) => (id === here ? [] : id))
      const has = { has: userId }
      // Colleagues may have named them in any number of this company's: none of those is read.
      const outside = (
        records: Pick<Kind<{ organizationId: OrganizationId | null }>, 'ids'>,
        named: () => number[],
      ) => {
        const theirs = new Set(records.ids({ organizationId }))
        return theirs.size ? named().filter(id => theirs.has(id)) : []
      }
      const teams = groups.some(outside(groups, () => groups.ids({ groups: has })))
      const ids = new Set([
        ...outside(projects, () => [...projects.ids({ leaders: has }), ...projects.ids({ managers: has })]),
        ...teams.flatMap(({ pmProjectId, status }) => (live.status.includes(status) ? pmProjectId : [])),
      ])
      const isFromHere = (person: Person) =>
        person.userId === userId && (person.organizationId ?? here) === here && isThere(person)
      return projects.some([...ids]).flatMap(project => (parts(project).some(isFromHere) ? project.id : []))
    },
  }
  return it
}
