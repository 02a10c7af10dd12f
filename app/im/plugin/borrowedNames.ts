import type { WireUser } from '~/model/im/wire'
import { isBorrowedAlias, lettersOfAll } from '~/model/rules/borrowedNames'

interface Known {
  users: ReadonlyMap<string, WireUser>
  friends: readonly string[]
}

/** The names of all colleagues, worked out once: each message in a group asks for them. */
export const createBorrowedNames = (known: Known) => {
  let names: ReadonlySet<string> | undefined
  let friends: readonly string[] = []
  return {
    forget: () => void (names = undefined),
    isBorrowed(alias: string, { displayName }: Pick<WireUser, 'displayName'>) {
      if (!alias) return false
      if (!names || friends !== known.friends) {
        friends = known.friends
        names = lettersOfAll(friends.map(id => known.users.get(id)?.displayName ?? ''))
      }
      return isBorrowedAlias(alias, { own: displayName, others: names })
    },
  }
}
