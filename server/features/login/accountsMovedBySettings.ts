import type { Office } from '../../core/office'
import { kind } from '../../core/data/records'
import { changeNumber } from '../../core/people/phoneNumbers'
import type { Settings } from '../../core/settings'

type Move = NonNullable<Settings['moved']>[number]

/** Gives accounts the numbers that the operator has written down for them: each line once, as long as it stands there. */
export const moveAccounts = (office: Office, moves: Move[] = []) => {
  const { accounts, worksHere } = office.staff
  const carriedOut = kind<{ move: string }>(office.store, 'moved account', ['move'])

  /** What keeps it from being done. */
  const hindrance = ({ from, to }: Move) => {
    const taken = to ? accounts.first({ mobile: to }) : undefined
    const all = [...accounts.find({ mobile: from }), ...(to ? accounts.find({ formerMobile: from }) : [])]
    const others = all.filter(({ id }) => id !== taken?.id)
    // Of several who had the number one after the other, the name that was checked for the new one says who is meant.
    const [meant, ...more] = others.length > 1 ? others.filter(({ name }) => name === taken?.name) : others
    if (!others.length) return `no account has the number ${from}`
    if (!meant || more.length)
      return `several people have had ${from}. Let whoever is meant log in with ${to} and verify their identity, then restart`
    if (taken && worksHere(taken.id)) return `${taken.name} works here with the number ${to}`
    if (taken) changeNumber(office, taken.id)
    changeNumber(office, meant.id, to)
    console.log(
      to ? `${meant.name} now logs in with ${to}, no more with ${from}.` : `${from} is free: ${meant.name} had it.`,
    )
  }

  const written = moves.map(({ from, to = '' }) => `${from}:${to}`)
  for (const { id, move } of carriedOut.find()) if (!written.includes(move)) carriedOut.remove(id)
  for (const [at, move] of written.entries()) {
    if (carriedOut.first({ move })) continue
    const text = hindrance(moves[at])
    if (text) console.warn(`MOVED_ACCOUNTS: ${move} changes nothing, since ${text}.`)
    else carriedOut.add({ move })
  }
}
