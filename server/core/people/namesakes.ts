import type { DepartmentId, Given, OrganizationId, UserId } from '~/model/records/ids'
import { placedName, shortPlace } from '~/model/rules/placedNames'
import type { Store } from '../data/database'
import { derivedCache } from '../data/derivedCache'
import type { Kind, Stored } from '../data/records'
import type { Membership } from './membership'
import type { Account } from './account'

/** What a person's place is named by. */
export type Placed = Pick<Membership, 'departmentId'> & { account: Pick<Account, 'name' | 'mobile' | 'formerMobile'> }

interface Parts {
  store: Store
  accounts: Kind<Account, Given<UserId>>
  organizations: { get(id: OrganizationId): { name: string } | undefined }
  departments: Pick<Kind<object>, 'version'> & { nameOf(id: DepartmentId | null): string }
  memberships: Pick<Kind<Membership>, 'find' | 'values' | 'version'>
  left: Pick<Kind<Membership>, 'find' | 'values' | 'version'>
}

const repeated = (texts: readonly string[]): ReadonlySet<string> => {
  const [once, twice] = [new Set<string>(), new Set<string>()]
  for (const text of texts) (once.has(text) ? twice : once).add(text)
  return twice
}
const tailOf = ({ mobile, formerMobile = '' }: Placed['account']) => `尾号${(mobile || formerMobile).slice(-4)}`

/** How people of one name are told apart. */
export const openNamesakes = ({ store, accounts, organizations, departments, memberships, left }: Parts) => {
  const keep = derivedCache(accounts, departments, memberships, left)
  const sharedNames = derivedCache(accounts)(() => {
    const names = store.query<string>(
      `SELECT data ->> 'name' FROM ${accounts.table} GROUP BY data ->> 'name' HAVING count(*) > 1`,
    )
    return new Set(names.pluck().all())
  })

  /**
   * Names the departments of these people; of two who share a name and that of their department, the phone number tells who
   * is who, as it does of who has none.
   */
  const placeNames = (people: readonly Placed[], nameOf: (id: DepartmentId | null) => string = departments.nameOf) => {
    // Where there is little room, the last one of a path stands alone.
    const keyOf = ({ departmentId, account }: Placed) => `${shortPlace(nameOf(departmentId))} ${account.name}`
    const [places, names] = [repeated(people.map(keyOf)), repeated(people.map(({ account }) => account.name))]
    return (person: Placed) => {
      const place = nameOf(person.departmentId)
      const areAlike = place ? places.has(keyOf(person)) : names.has(person.account.name)
      return [place, areAlike && tailOf(person.account)].filter(Boolean).join(' · ')
    }
  }

  /** All of this name, with the places where they work and then those that they have left. */
  const bearersOf = keep((name: string) => {
    const found = accounts.find({ name })
    const userId = found.map(({ id }) => id)
    const all = [...memberships.find({ userId }), ...left.find({ userId }, '-id')]
    return new Map(
      found.map(account => [account.id, { account, places: all.filter(place => place.userId === account.id) }]),
    )
  })
  /** What each of them is told apart by in one company; nothing where only one of them has worked. */
  const toldApart = keep((name: string, organizationId: OrganizationId) => {
    const there = [...bearersOf(name).values()].flatMap(({ account, places }) => {
      const place = places.find(it => it.organizationId === organizationId)
      return place ? [{ ...place, account }] : []
    })
    const placeName = placeNames(there)
    return there.length > 1 ? new Map(there.map(person => [person.account.id, placeName(person)])) : undefined
  })
  const placesOf = ({ id, name }: Stored<Account>) =>
    sharedNames().has(name) ? bearersOf(name).get(id)?.places : undefined

  const placeOf = (account: Stored<Account>, at?: OrganizationId | null) => {
    const places = placesOf(account)
    for (const { organizationId } of places ?? []) {
      const told = !at || at === organizationId ? toldApart(account.name, organizationId) : undefined
      if (told) return told.get(account.id)
    }
    return places?.length === 0 ? tailOf(account) : undefined
  }
  /** Where somebody works, if others there bear their name, too; of who has never worked here, the phone number. */
  const placeOfNamesake = (userId: UserId, at?: OrganizationId | null) => {
    const account = accounts.get(userId)
    return account && placeOf(account, at)
  }

  /** What `placeOfNamesake` tells of everybody who has ever worked in a company; lists of thousands ask for each of their rows. */
  const placesOfNamesakes = keep((organizationId: OrganizationId) => {
    const bearers = new Map(accounts.find({ name: [...sharedNames()] }).map(account => [account.id, account]))
    const where = { userId: [...bearers.keys()], organizationId }
    const there = new Map<UserId, Placed>()
    for (const place of [...memberships.find(where), ...left.find(where, '-id')])
      if (!there.has(place.userId)) there.set(place.userId, { ...place, account: bearers.get(place.userId)! })
    const names = repeated([...there.values()].map(({ account }) => account.name))
    const namesakes = [...there].filter(([, { account }]) => names.has(account.name))
    const placeName = placeNames(namesakes.map(([, person]) => person))
    return new Map(namesakes.map(([userId, person]) => [userId, placeName(person)]))
  })

  /** The same for lists of all companies: who bears the name of somebody elsewhere is told apart by their company. */
  const placeAmongAll = (account: Stored<Account>) => {
    const told = placeOf(account)
    const [place] = (!told && placesOf(account)) || []
    if (!place) return told
    const areOthers = [...bearersOf(account.name)].some(([id, { places }]) => id !== account.id && places.length)
    return areOthers ? organizations.get(place.organizationId)?.name : undefined
  }

  return {
    placeNames,
    placeOfNamesake,
    placesOfNamesakes,
    isNamesake: (userId: UserId, at: OrganizationId): true | undefined =>
      placesOfNamesakes(at).has(userId) || undefined,
    placeAmongAll,
    /** For where a name stands alone. */
    nameOf: (userId: UserId) => placedName(accounts.get(userId)?.name ?? '', placeOfNamesake(userId)),
    /** The same for readers who don't work with them. */
    nameAmongAll(userId: UserId) {
      const account = accounts.get(userId)
      return account ? placedName(account.name, placeAmongAll(account)) : ''
    },
  }
}
