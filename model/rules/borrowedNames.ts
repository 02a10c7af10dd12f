const brackets = /[([{<（【［｛《〈「『].*?[)\]}>）】］｝》〉」』]/g
/** What is left of a name without blanks, signs and digits. */
const lettersOf = (name: string) => name.normalize('NFKC').toLowerCase().replace(/\P{L}/gu, '')

export const lettersOfAll = (names: Iterable<string>): ReadonlySet<string> => {
  const all = new Set([...names].map(lettersOf))
  all.delete('')
  return all
}

/** Whoever calls themselves by a colleague's name could ask for money as them: whether it is another one's whole name, also with something in brackets beside it. */
export const isBorrowedName = (name: string, { own, others }: { own: string; others: ReadonlySet<string> }) => {
  const letters = lettersOf(own)
  return [name, name.replace(brackets, '')].map(lettersOf).some(it => it !== letters && others.has(it))
}

/**
 * The same of what they are called in a group, where titles stand beside names: whether it holds another one's whole name,
 * and not their own beside it.
 */
export const isBorrowedAlias = (alias: string, names: { own: string; others: ReadonlySet<string> }) => {
  if (isBorrowedName(alias, names)) return true
  const [letters, own] = [alias, names.own].map(lettersOf)
  const holdsOwn = letters.includes(own)
  const isAnothers = (part: string) => names.others.has(part) && part !== own && (!holdsOwn || part.includes(own))
  // Asked of each member of a large group: its parts are few, the colleagues thousands. One sign may stand for many letters.
  for (let from = 0; from < letters.length; from++)
    for (let to = from + 2; to <= Math.min(letters.length, from + alias.length); to++)
      if (isAnothers(letters.slice(from, to))) return true
  return false
}
