import type { DepartmentId, Given, OrganizationId, UserId } from '~/model/records/ids'
import { placedName, shortPlace } from '~/model/rules/placedNames'
import type { Store } from '../data/database'
import { derivedCache } from '../data/derivedCache'
import type { Kind } from '../data/records'
import type { Membership } from './membership'
import type { Account } from './account'

/** What a person's place is named by. */
export type Placed = Pick<Membership, 'departmentId'> & { account: Pick<Account, 'name' | 'mobile' | 'formerMobile'> }

interface Parts {
  store: Store
  accounts: Kind<Account, Given<UserId>>
  departments: { nameOf(id: DepartmentId | null): string }
  memberships: Pick<Kind<Membership>, 'find' | 'first'>
  left: Pick<Kind<Membership>, 'find' | 'first'>
}

const tailOf = ({ mobile, formerMobile = '' }: Placed['account']) => `尾号${(mobile || formerMobile).slice(-4)}`

/** How people of one name are told apart. */
export const openNamesakes = ({ store, accounts, departments, memberships, left }: Parts) => {
  const keep = derivedCache(accounts)
  const sharedNames = () =>
    keep('shared', () => {
      const names = store.query<string>(
        `SELECT data ->> 'name' FROM ${accounts.table} GROUP BY data ->> 'name' HAVING count(*) > 1`,
      )
      return new Set(names.pluck().all())
    })

  /** Names the departments of these people; of two who share a name and that of their department, the phone number tells who is who. */
  const placeNames = (people: readonly Placed[], nameOf: (id: DepartmentId | null) => string = departments.nameOf) => {
    // Where there is little room, the last one of a path stands alone.
    const keyOf = ({ departmentId, account }: Placed) => `${shortPlace(nameOf(departmentId))} ${account.name}`
    const [once, twice] = [new Set<string>(), new Set<string>()]
    for (const key of people.map(keyOf)) (once.has(key) ? twice : once).add(key)
    return (person: Placed) => {
      const number = twice.has(keyOf(person)) && tailOf(person.account)
      return [nameOf(person.departmentId), number].filter(Boolean).join(' · ')
    }
  }

  /** Where somebody works, if others there bear their name, too; of who has never worked here, the phone number. */
  const placeOfNamesake = (userId: UserId, at?: OrganizationId | null) => {
    const account = accounts.get(userId)
    if (!account || !sharedNames().has(account.name)) return
    const others = accounts.find({ name: account.name }).filter(({ id }) => id !== userId)
    const places = [...memberships.find({ userId }), ...left.find({ userId }, '-id')]
    for (const place of places.filter(({ organizationId }) => !at || at === organizationId)) {
      const there = others.flatMap(other => {
        const theirs = { userId: other.id, organizationId: place.organizationId }
        const found = memberships.first(theirs) ?? left.first(theirs, '-id')
        return found ? { ...found, account: other } : []
      })
      const person = { ...place, account }
      if (there.length) return placeNames([person, ...there])(person)
    }
    return places.length ? undefined : tailOf(account)
  }

  return {
    placeNames,
    placeOfNamesake,
    /** For where a name stands alone. */
    nameOf: (userId: UserId) => placedName(accounts.get(userId)?.name ?? '', placeOfNamesake(userId)),
  }
}
