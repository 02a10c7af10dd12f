import type { WireUser } from '~/model/im/wire'

const brackets = /[([{<（【［｛《〈「『].*?[)\]}>）】］｝》〉」』]/g
/** What is left of a name without blanks, signs and digits. */
const lettersOf = (name: string) => name.normalize('NFKC').toLowerCase().replace(/\P{L}/gu, '')

interface Known {
  users: ReadonlyMap<string, WireUser>
  friends: readonly string[]
}

/** Whoever calls themselves by a colleague's name in a group could ask for money as them. */
export const createBorrowedNames = (known: Known) => {
  let names: Set<string> | undefined
  let friends: readonly string[] = []
  return {
    forget: () => void (names = undefined),
    /** Whether it is another colleague's whole name, also with something in brackets beside it. */
    isBorrowed(alias: string, { displayName }: Pick<WireUser, 'displayName'>) {
      if (!alias) return false
      if (!names || friends !== known.friends) {
        friends = known.friends
        names = new Set(friends.map(id => lettersOf(known.users.get(id)?.displayName ?? '')))
        names.delete('')
      }
      const own = lettersOf(displayName)
      return [alias, alias.replace(brackets, '')].map(lettersOf).some(name => name !== own && names!.has(name))
    },
  }
}
