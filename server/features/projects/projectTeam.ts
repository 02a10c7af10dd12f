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
export const openTeam = ({ staff, store }: Office, projects: Kind<Led & Decided>) => {
  const { isThere } = staff
  const groups = kind<Groups & Decided & { pmProjectId: number }>(store, 'pm member', ['pmProjectId status'])
  const live = { status: [pending, passed] }

  /** Who takes part for another company than the project's own: anybody may be named in any number of their own company's. */
  const guestFor = ({ userId, organizationId }: Person) => `${userId} for ${organizationId}`
  const guestsOf = (organizationId: OrganizationId | null, people: Person[]) =>
    people.filter(person => person.organizationId !== organizationId).map(guestFor)
  const invited = projects.linkedBy('guests', ({ organizationId, leaders, managers }) =>
    guestsOf(organizationId, [...leaders, ...managers]),
  )
  const grouped = groups.linkedBy('guests', record =>
    guestsOf(
      record.organizationId,
      record.groups.flatMap(({ members }) => members),
    ),
  )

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
    /** Who may do something in it. */
    has: (project: Stored<Led & Decided>, userId: UserId) =>
      parts(project).some(person => person.userId === userId && isThere(person)),

    /** Projects of other companies in which somebody has a part for the one where they are. */
    elsewhere(userId: UserId, here: OrganizationId): number[] {
      const named = (organizationId: OrganizationId | null) => {
        const guest = guestFor({ userId, organizationId })
        return invited(guest).concat(groups.values('pmProjectId', { id: grouped(guest), ...live }))
      }
      // Named for no company, they have it wherever they are: here's own among them.
      const anywhere = projects.ids({ id: named(null), organizationId: { but: [here] } })
      return staff.membership(userId, here) ? named(here).concat(anywhere) : anywhere
    },
  }
  return it
}
