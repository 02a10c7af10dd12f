import type { DepartmentId, Given, GivenId, OrganizationId, UserId } from '~/model/records/ids'
import { companyWithoutDevices } from '~/model/rules/companyWithoutDevices'
import { timestampToDateTimeString } from '~/model/rules/dates'
import { madeUpName } from '~/model/rules/madeUpNames'
import { functions } from '~/model/rules/staffRoles'
import { fullTime, permanent } from '~/model/rules/personnelFileFields'
import type { Store } from '../data/database'
import { derivedCache } from '../data/derivedCache'
import { kind, type Stored } from '../data/records'
import { refuse } from '../refusal'
import type { Account } from './account'
import { type Left, openLeaving } from './leaving'
import type { Membership } from './membership'
import { openNamesakes } from './namesakes'

export type { Account } from './account'

export interface Organization {
  id?: OrganizationId
  name: string
  parentId: OrganizationId | null
  /** Not shown to people who look for an organization to join. */
  unlisted?: boolean
}

export interface Department {
  id?: DepartmentId
  name: string
  organizationId: OrganizationId
  /** The organization itself for a department of the top level. */
  parentId: DepartmentId | OrganizationId
}

/** What people tell of themselves, wherever they work. */
export interface PersonFile extends Record<string, unknown> {
  userId: UserId
}

/** Moments are 0 where there is none. */
export interface LastAtWork {
  /** Of the clock in this company. */
  press: number
  /** Until when a leave, trip or the like had them there. */
  paper: number
  /** The working days since then, in any company, on which they were absent. */
  missed: number
  mustClock?: boolean
}

/** Of records with a company and the time at which they were written. */
interface Heard {
  organizationId?: (OrganizationId | null)[]
  either?: { organizationId?: OrganizationId | (OrganizationId | null)[]; createTime?: { from: string } }[]
}

export type Employee = Stored<Membership> & { account: Stored<Account> }
export type { Placed } from './namesakes'

/** Until the first administrator has another name. */
export const nameless = '管理员'
export const superAdmin = 'ROLE_SUPPER_ADMIN'
/** May do all departments' work without heading them. */
export const peopleManagers = ['ROLE_ORGANIZATION_MANAGER', 'ROLE_PERSONNEL_MANAGER', superAdmin]

/** A sheet opens the staff alone: "nobody" would be a wrong answer. */
const untold = (what: string): never => {
  throw new Error(`no feature has told staff.${what} here`)
}

interface Chosen {
  id: UserId
  organizationId?: OrganizationId | null
}

export const openStaff = (store: Store) => {
  const named = kind<Account, Given<UserId>>(store, 'account', ['mobile', 'imId', 'name', 'formerMobile'])
  const accounts = {
    ...named,
    change(id: Given<UserId>, fields: Partial<Account>) {
      const former = named.get(id)
      const changed = named.change(
        id,
        fields.name && fields.name !== former?.name ? { ...fields, formerName: former?.name } : fields,
      )
      if (changed.state !== former?.state) for (const place of places.find({ userId: changed.id })) followed(place)
      return changed
    },
  }
  const companies = kind<Organization, Given<OrganizationId>>(store, 'organization', ['parentId'])
  const organizations = {
    ...companies,
    add(record: Organization): Stored<Organization> {
      const added = companies.add(record)
      if (added.id !== companyWithoutDevices) return added
      companies.remove(added.id)
      return companies.add(record)
    },
  }
  const existing = kind<Department, Given<DepartmentId | OrganizationId>>(store, 'department', [
    'organizationId',
    'parentId',
  ])
  /** What was filed in their name still says so. */
  const dissolved = kind<Pick<Department, 'name'> & Partial<Department> & { departmentId: DepartmentId }>(
    store,
    'dissolved department',
    ['departmentId'],
  )
  const dissolutions: ((gone: Stored<Department>[]) => void)[] = []
  const departments = {
    ...existing,
    remove(id: Given<DepartmentId>) {
      const gone = existing.get(id)
      if (gone) dissolved.add({ departmentId: gone.id, name: gone.name, parentId: gone.parentId })
      existing.remove(id)
      if (gone) followed({ organizationId: gone.organizationId })
    },
    change(id: Given<DepartmentId>, fields: Partial<Department>) {
      const changed = existing.change(id, fields)
      if (fields.parentId) followed({ organizationId: changed.organizationId })
      return changed
    },
    nameOf: (id: DepartmentId | null | undefined) =>
      id ? ((existing.get(id) ?? dissolved.first({ departmentId: id }))?.name ?? '') : '',
  }
  const places = kind<Membership>(store, 'membership', [
    'userId organizationId',
    'organizationId',
    'departmentId',
    'roles[]',
    'heads[]',
    'status',
  ])
  const { left, leave, whenLeaving, whenPostEnds, undone } = openLeaving(
    store,
    (userId, organizationId) => !!membership(userId, organizationId),
  )
  /** Whose place in a company has changed; nobody's means that of all its people. Of a slip it says since when they seemed to be gone, or to have begun. */
  const followers: ((organizationId: OrganizationId, userId?: UserId, slip?: { since: number }) => void)[] = []
  const followed = <T extends { organizationId: OrganizationId; userId?: UserId }>(
    place: T,
    slip?: { since: number },
  ) => {
    for (const follow of followers) follow(place.organizationId, place.userId, slip)
    return place
  }
  const memberships = {
    ...places,
    add: (record: Membership) => followed(places.add(record)),
    change(id: GivenId, fields: Partial<Membership>) {
      const { departmentId = null, firstDay } = places.get(id) ?? {}
      const hasMoved = fields.departmentId !== undefined && fields.departmentId !== departmentId
      const place = places.change(id, hasMoved ? { ...fields, before: { departmentId, until: Date.now() } } : fields)
      // An entry says where they have worked since their first day, a transfer where they do from now on.
      const isEntry = !!fields.firstDay && (hasMoved || fields.firstDay !== firstDay)
      return followed(place, isEntry ? { since: place.joined } : undefined)
    },
    remove(id: GivenId) {
      const place = places.get(id)
      if (place) endPlace(place)
    },
  }
  const files = kind<PersonFile>(store, 'person file', ['userId'])
  const founded = kind<{ name: string; organizationId?: OrganizationId }>(store, 'founded company', ['name'])
  store.steps([
    {
      name: 'leavers keep their accounts',
      run: `UPDATE ${accounts.table} SET data = json_set(data, '$.state', 'active') WHERE data ->> 'state' = 'left'`,
    },
  ])
  const [listeners, movers]: ((userId: UserId) => void)[][] = [[], []]
  const renamed = (userId: UserId) => listeners.forEach(follow => follow(userId))
  const changed = (userId: UserId) => {
    movers.forEach(follow => follow(userId))
    renamed(userId)
  }
  /** Who works where is read by many lists. */
  const keep = derivedCache(accounts, memberships)
  const placeIds = new Map<OrganizationId, Map<UserId, number>>()

  const membership = (userId: UserId, organizationId: OrganizationId) => {
    const id = placeIds.get(organizationId)?.get(userId)
    const place = id === undefined ? undefined : memberships.get(id)
    // The id of a place that was undone goes to the next record, perhaps to somebody else's place.
    return place?.userId === userId && place.organizationId === organizationId
      ? place
      : memberships.first({ userId, organizationId })
  }
  const isActive = (userId: UserId) => accounts.get(userId)?.state === 'active'

  /** The roles that hold in this organization; those of a super administrator hold everywhere. */
  const rolesOf = (userId: UserId, organizationId?: OrganizationId, own = memberships.find({ userId })): string[] => {
    const everywhere = own.some(member => member.roles.includes(superAdmin)) ? [superAdmin] : []
    const here = own.find(member => member.organizationId === organizationId)
    const heads = here?.heads?.length ? ['ROLE_DEPARTMENT_MANAGER'] : []
    return [...new Set([...(here ? ['ROLE_EMPLOYEE', ...here.roles] : []), ...heads, ...everywhere])]
  }

  /** Holders of one of these roles, in the organization or anywhere. */
  const holders = (organizationId: OrganizationId | undefined, ...roles: string[]): UserId[] => {
    const found = memberships.find({ organizationId, roles: { has: roles } })
    return [...new Set(found.map(({ userId }) => userId))].filter(isActive)
  }

  interface Deciders {
    userIds: UserId[]
    organizationId: OrganizationId | null
  }
  /** Who decides for a company without managers: those of the one above, or else the super administrators, who work elsewhere. */
  const overseers = (organizationId: OrganizationId): Deciders => {
    const parentId = organizations.get(organizationId)?.parentId
    return parentId ? deciders(parentId) : { userIds: holders(undefined, superAdmin), organizationId: null }
  }
  /** Who decides on what is asked of an organization, and where they read of it. */
  const deciders = (organizationId: OrganizationId): Deciders => {
    const own = holders(organizationId, ...peopleManagers)
    return own.length ? { userIds: own, organizationId } : overseers(organizationId)
  }

  /** The managers of a holding may do for the companies below what a super administrator may do for all. */
  const leads = (userId: UserId, organizationId: OrganizationId): boolean => {
    const parentId = organizations.get(organizationId)?.parentId
    return parentId
      ? leads(userId, parentId)
      : rolesOf(userId, organizationId).some(role => role === 'ROLE_ORGANIZATION_MANAGER' || role === superAdmin)
  }

  /** Companies where somebody has worked and does no more. */
  const leftBy = (userId: UserId) => {
    const own = memberships.find({ userId })
    const all = left.find({ userId }).map(place => place.organizationId)
    return rolesOf(userId, undefined, own).includes(superAdmin)
      ? []
      : [...new Set(all)].filter(id => !own.some(place => place.organizationId === id))
  }

  /** Of what comes from companies that somebody has left, only that of colleagues elsewhere is theirs, who have written it since. */
  const heardSince = (userId: UserId) =>
    leftBy(userId).map(organizationId => {
      const times = left.find({ userId, organizationId }).map(({ time }) => time)
      return { organizationId, createTime: { from: timestampToDateTimeString(Math.max(...times) + 999) } }
    })

  /** The only way out of a company: they are gone at once, and all that they held there goes its way, at once or later. */
  const endPlace = (place: Stored<Membership>, how: Pick<Left, 'heldUntil' | 'neverCame'> = {}) =>
    store.atomic(() => {
      places.remove(place.id)
      followed(place)
      leave(place, how)
      changed(place.userId)
    })

  /**
   * Whether what belongs to a company is there for somebody: never once they have left it. Guests from a sister company
   * name their host, and go with their last tie to them.
   */
  const isOpenTo = (userId: UserId, organizationId: OrganizationId | null, hostId?: UserId) => {
    const own = memberships.find({ userId }).map(place => place.organizationId)
    if (own.some(id => id === organizationId) || rolesOf(userId).includes(superAdmin)) return true
    if (!own.length || !organizationId) return !!own.length
    if (hostId === undefined) return !leftBy(userId).includes(organizationId)
    // Whoever had left long ago may have been asked in again, as a guest.
    const isLeaving = left.find({ userId, organizationId }).some(({ undone, closedBy }) => undone || closedBy)
    return !isLeaving && (hostId === userId || own.some(id => membership(hostId, id)))
  }

  /** Places that somebody has left, and that a slip would still give back with all that they held there. */
  const held = (userId: UserId, organizationId?: OrganizationId) =>
    left.find({ userId, organizationId }).filter(({ heldUntil, closedBy }) => heldUntil || closedBy)

  /** Everybody who works in the organization, with their account. */
  const people = keep((organizationId: OrganizationId): readonly Employee[] => {
    const places = memberships.some(memberships.ids({ organizationId }).sort((one, other) => one - other))
    placeIds.set(organizationId, new Map(places.map(({ userId, id }) => [userId, id])))
    const persons = new Map(accounts.some(places.map(({ userId }) => userId)).map(account => [account.id, account]))
    return places.flatMap((place): Employee[] => {
      const account = persons.get(place.userId)
      return account?.state === 'active' ? [{ ...place, account }] : []
    })
  })

  /** The departments that somebody heads, with all below, also those that are gone: their days were. */
  const headed = (userId: UserId, organizationId: OrganizationId) => {
    const heads = membership(userId, organizationId)?.heads ?? []
    const isBelow = (id: number): boolean => {
      const found = heads.length ? (departments.get(id) ?? dissolved.first({ departmentId: id })) : undefined
      return !!found?.parentId && (heads.includes(id) || isBelow(found.parentId))
    }
    return isBelow
  }

  const namesakes = openNamesakes({ store, accounts, organizations, departments, memberships, left })
  /** Of somebody who can't be chosen: by an id nobody learns who has never worked in these places. */
  const nameIn = (userId: UserId, ...places: OrganizationId[]) => {
    const own = [...memberships.find({ userId }), ...left.find({ userId })]
    return (own.some(({ organizationId }) => places.includes(organizationId)) && namesakes.nameOf(userId)) || '所选人员'
  }

  /** Whom somebody may name as approver, reader or guest: who works where they do, and there if a place is named. */
  const colleagues = (userId: UserId) => {
    const own = new Set(memberships.find({ userId }).map(place => place.organizationId))
    const everywhere = rolesOf(userId).includes(superAdmin)
    let asked = 0
    let all: Set<UserId> | undefined
    return (id: UserId, at?: OrganizationId | null) => {
      // Of thousands each would be a question of its own.
      if (!at && !everywhere && ++asked > 100)
        return (all ??= new Set([...own].flatMap(place => people(place).map(({ userId }) => userId)))).has(id)
      return (
        isActive(id) &&
        memberships
          .find({ userId: id })
          .some(({ organizationId }) => (everywhere || own.has(organizationId)) && (!at || at === organizationId))
      )
    }
  }

  /** Whom of these they can't name any more. */
  const goneFor = (userId: UserId, chosen: Chosen[]) => {
    const isColleague = colleagues(userId)
    const places = [...memberships.find({ userId }), ...left.find({ userId })].map(place => place.organizationId)
    return chosen
      .filter(({ id, organizationId }) => !isColleague(id, organizationId))
      .map(({ id }) => ({ id, name: nameIn(id, ...places) }))
  }

  return {
    accounts,
    organizations,
    departments,
    memberships,
    ...namesakes,

    /** One's own file; changes add to what stands there. */
    fileOf: (userId: UserId): PersonFile => files.first({ userId }) ?? { userId },
    changeFile(userId: UserId, changes: Record<string, unknown>) {
      const known = files.first({ userId })
      if (known) files.change(known.id, changes)
      else files.add({ userId, ...changes })
    },

    /** A new account; its message account is named after it. */
    addAccount(fields: Partial<Account> & { mobile: string }): Stored<Account> {
      const account = accounts.add({
        name: madeUpName(fields.mobile),
        avatar: '',
        isRealName: 0,
        state: 'active',
        imId: '',
        ...fields,
      })
      return account.imId ? account : accounts.change(account.id, { imId: `u${account.id}` })
    },

    /** Name, picture, state or place of somebody has changed: the message service keeps in step. */
    onChange: (listener: (userId: UserId) => void) => void listeners.push(listener),
    /** What follows from their new state or place belongs to the same transaction. */
    onMove: (listener: (userId: UserId) => void) => void movers.push(listener),
    changed,
    /** Only how they are shown: what they may do, and what waits for them, is as before. */
    renamed,
    /** Whose agreed entry or transfer is still to come; told by the feature that keeps them. */
    coming: (_organizationId: OrganizationId): { userId: UserId; departmentId: DepartmentId | null; date: string }[] =>
      untold('coming'),
    /** Who is on leave for the whole of this time, or whether one person is; told by the feature that keeps it. */
    onLeave: (
      _organizationId: OrganizationId,
      _period: { from: number; to: number },
      _only?: UserId,
    ): { has(userId: UserId): boolean } => untold('onLeave'),
    /** How much leave of a kind each of these people has filed for a year, in days or hours, but for what was refused or taken back; told by the feature that counts it. */
    leaveTaken: (
      _userIds: UserId[],
      _organizationId: OrganizationId,
      _year: number,
    ): ((userId: UserId, of: { leaveType: number; inDays: boolean }) => number) => untold('leaveTaken'),
    /** Departments of one company go, and their people are still in them. */
    onDissolve: (listener: (gone: Stored<Department>[]) => void) => void dissolutions.push(listener),
    dissolve: (gone: Stored<Department>[]) => dissolutions.forEach(tell => tell(gone)),

    /** Somebody came, moved, left, was locked out or is back: what follows belongs to the same transaction. */
    onPlace: (follow: (typeof followers)[number]) => void followers.push(follow),
    whenLeaving,
    whenPostEnds,
    undone,
    /** Who else has gone from there, and is still to be seen to: what concerned them all is told with the last one. */
    othersLeaving: (userId: UserId, organizationId: OrganizationId) =>
      left.find({ organizationId, undone: { from: '' } }).filter(place => place.userId !== userId),
    endPlace,
    held,
    /** Gives back a place that is held for them. */
    reopen({ id, time, undone: _undone, closedBy: _closedBy, heldUntil, ...place }: Stored<Left>) {
      const { userId, organizationId, superiorId } = place
      const isHead = (it: DepartmentId) => !!departments.get(it) && !memberships.first({ heads: { has: it } })
      const isSuperior = !!superiorId && (membership(superiorId, organizationId) ?? held(superiorId, organizationId)[0])
      const known =
        membership(userId, organizationId) ??
        // What others have changed meanwhile stays.
        places.add({
          ...place,
          departmentId: departments.get(place.departmentId)?.id ?? null,
          heads: place.heads?.filter(isHead),
          superiorId: isSuperior ? superiorId : undefined,
        })
      // While a line of the operator's had closed it nobody expected them.
      followed(known, heldUntil ? { since: time } : undefined)
      // What others do in their place is looked for only of who has been away: the record goes last.
      changed(userId)
      left.remove(id)
      return known
    },
    isOpenTo,
    /** Managers rename companies; the operator's settings go on naming them as they were founded. */
    companyNamed: (name: string) => organizations.first({ name })?.id ?? founded.first({ name })?.organizationId,
    /** When somebody was last at work for a company; told by the feature that keeps it. */
    lastAtWork: (_userId: UserId, _organizationId: OrganizationId): LastAtWork => ({ press: 0, paper: 0, missed: 0 }),

    /** What a second account of somebody has clocked there was the first one's; told by the feature that keeps it. */
    joinDays: (_second: UserId, _first: UserId, _organizationId: OrganizationId): void => untold('joinDays'),

    /** Whether they work there now, and as what. */
    membership,
    /** Still in the company for which they act, or at all where none is named; another one may employ them, too. */
    isThere: ({ userId, organizationId }: { userId: UserId; organizationId: OrganizationId | null }) =>
      isActive(userId) && !!(organizationId ? membership(userId, organizationId) : memberships.first({ userId })),
    /** On no list, and perhaps back soon: who is locked out, or has left today by what may be a slip. Forms leave them where they are. */
    isAway: (userId: UserId, organizationId: OrganizationId) =>
      membership(userId, organizationId) ? !isActive(userId) : held(userId, organizationId).length > 0,
    /** Anybody can get an account; whoever works nowhere is a stranger. */
    worksHere: (userId: UserId) => !!memberships.first({ userId }),
    isActive,
    rolesOf,
    holders,

    organizationsOf: (userId: UserId): Stored<Organization>[] =>
      memberships
        .find({ userId })
        .map(member => organizations.get(member.organizationId))
        .filter(found => found !== undefined),

    /** The company of a record, for a reader who couldn't tell: they work for several, or for another one. */
    companyFor(userId: UserId, organizationId: OrganizationId | null | undefined) {
      const own = memberships.find({ userId })
      const isClear = own.length === 1 && own[0].organizationId === organizationId
      return organizationId && !isClear ? organizations.get(organizationId)?.name : undefined
    },

    people,

    /** Who isn't among the organization's people, though it may still owe them something: who is locked out, or has left since then. */
    absent(organizationId: OrganizationId, since: number): (Employee & { time?: number })[] {
      const locked = memberships.some(memberships.ids({ organizationId })).filter(({ userId }) => !isActive(userId))
      const gone = new Map(left.find({ organizationId, time: { from: since } }).map(place => [place.userId, place]))
      return [...locked, ...[...gone.values()].filter(({ userId }) => !membership(userId, organizationId))].flatMap(
        place => {
          const account = accounts.get(place.userId)
          return account ? [{ ...place, account }] : []
        },
      )
    },

    colleagues,
    goneFor,
    refuseGone(userId: UserId, chosen: Chosen[]) {
      const [gone] = goneFor(userId, chosen)
      if (gone) refuse(`${gone.name}已不在组织机构中，请重新选择`)
    },

    left,
    leftBy,

    nameIn,
    /** What whoever has named them reads. */
    goneText: (userIds: UserId[], ...places: OrganizationId[]) =>
      `${userIds.map(userId => nameIn(userId, ...places)).join('、')}已不在组织机构中，请重新选择`,

    heardSince,
    /**
     * Approvers and readers may work elsewhere: a company's list leaves out only what concerns somebody in another one of
     * theirs, and what is over in one that they have left.
     */
    heardIn(userId: UserId, organizationId: OrganizationId | undefined, isOver = true): Heard {
      const but = (out: OrganizationId[]): Heard =>
        out.length ? { organizationId: [...organizations.ids({}).filter(id => !out.includes(id)), null] } : {}
      const own = organizationId ? memberships.find({ userId }).map(place => place.organizationId) : []
      const former = isOver ? leftBy(userId) : []
      return {
        ...but(own.filter(id => id !== organizationId)),
        ...(former.length ? { either: [but(former), ...heardSince(userId)] } : {}),
      }
    },

    headed,
    deciders,
    overseers,
    /** Who looks after something in a company: the holders of that function, or while nobody has it the managers. */
    inCharge(organizationId: OrganizationId, ...roles: string[]): UserId[] {
      const own = holders(organizationId, ...roles)
      return own.length ? own : deciders(organizationId).userIds
    },

    leads,

    /** Makes somebody a manager of these companies, with every function. */
    manage(userId: UserId, organizationIds: OrganizationId[]) {
      for (const organizationId of organizationIds) {
        const place = membership(userId, organizationId)
        const roles = [...new Set([...(place?.roles ?? []), ...Object.keys(functions)])]
        if (place) memberships.change(place.id, { roles })
        else
          memberships.add({
            userId,
            organizationId,
            departmentId: null,
            roles,
            employeeType: fullTime,
            status: permanent,
            joined: Date.now(),
          })
      }
    },

    /** Which departments somebody may run: those that they head, or as a manager every one. */
    runs(userId: UserId, organizationId: OrganizationId) {
      // Asked for thousands: their places are at hand, all that one of them holds elsewhere would be a question for each.
      const manages =
        membership(userId, organizationId)?.roles.some(role => peopleManagers.includes(role)) ||
        memberships.find({ roles: { has: superAdmin } }).some(place => place.userId === userId) ||
        deciders(organizationId).userIds.includes(userId)
      const heads = headed(userId, organizationId)
      return (id: DepartmentId | OrganizationId) => manages || heads(id)
    },

    /**
     * Whose reports somebody follows: everybody's in one of these roles, else those of the departments that they head; who
     * has left from there still has past ones.
     */
    follows(userId: UserId, organizationId: OrganizationId, ...roles: string[]): ((id: UserId) => boolean) | undefined {
      if (rolesOf(userId, organizationId).some(role => roles.includes(role))) return () => true
      const heads = headed(userId, organizationId)
      const places = new Map(
        [...left.find({ organizationId }), ...people(organizationId)].map(place => [place.userId, place.departmentId]),
      )
      const ids = new Set(
        [...places].flatMap(([userId, departmentId]) => (departmentId !== null && heads(departmentId) ? [userId] : [])),
      )
      return ids.size ? id => ids.has(id) : undefined
    },
  }
}

export type Staff = ReturnType<typeof openStaff>
