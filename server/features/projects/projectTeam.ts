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

    /** Projects of companies for which somebody doesn't work, but has a part in them: they find them wherever they are. */
    elsewhere(userId: UserId): number[] {
      const has = { has: userId }
      const outside = { organizationId: { but: staff.organizationsOf(userId).map(({ id }) => id) } }
      const ids = new Set([
        ...projects.ids({ leaders: has, ...outside }),
        ...projects.ids({ managers: has, ...outside }),
        ...groups.sums(['pmProjectId'], [], { groups: has, ...live, ...outside }).map(({ pmProjectId }) => pmProjectId),
      ])
      return projects.some([...ids]).flatMap(project => (it.has(project, userId) ? project.id : []))
    },
  }
  return it
}
