import type { UserId } from '~/model/records/ids'
import { plainName } from '~/model/rules/nameSearch'
import type { Office } from '../../core/office'
import { kind, type Stored } from '../../core/data/records'
import { changeNumber } from '../../core/people/phoneNumbers'
import type { Settings } from '../../core/settings'
import type { Account } from '../../core/people/staff'
import { carryOutOnce, endedWith } from './operatorsOrders'

type Move = NonNullable<Settings['moved']>[number]
const recently = 90 * 86_400_000

/** Gives accounts the numbers that the operator has written down for them. */
export const moveAccounts = (office: Office, moves: Move[] = []) => {
  const { accounts, memberships, membership, endPlace, held, left, lastAtWork, joinDays } = office.staff
  const traces = ['application', 'payslip'].map(name => kind<{ userId: UserId }>(office.store, name))

  /** Who joined with their new number before anybody wrote it down: with that account they have done nothing yet. */
  const isSecondOf = (meant: Stored<Account>, { id, name }: Stored<Account>) =>
    plainName(name) === plainName(meant.name) &&
    !traces.some(records => records.first({ userId: id })) &&
    memberships
      .find({ userId: id })
      .every(
        ({ organizationId, joined, roles, heads }) =>
          joined > Date.now() - recently && !roles.length && !heads?.length && !lastAtWork(id, organizationId).press,
      )

  /** They have worked with it for some days, and the operator says so by ending that: it goes on with the account that stays. */
  const takeOver = (meant: Stored<Account>, taken: Stored<Account>) => {
    const ended = plainName(taken.name) === plainName(meant.name) ? endedWith(office, taken.mobile) : []
    for (const organizationId of ended)
      for (const { id, time: _, ...place } of left.find({ userId: taken.id, organizationId })) {
        joinDays(taken.id, meant.id, organizationId)
        left.remove(id)
        if (!membership(meant.id, organizationId)) memberships.add({ ...place, userId: meant.id, roles: [], heads: [] })
      }
    return ended.length > 0
  }

  // Also whose place may still come back.
  const worksHere = (userId: UserId) => !!memberships.first({ userId }) || !!held(userId).length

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
    if (!to && worksHere(meant.id))
      return `${meant.name} works here with it: write ${from}@<company> in LOCKED_ACCOUNTS, too, for each company that they have left`
    const isSecond = !!taken && isSecondOf(meant, taken)
    if (taken && worksHere(taken.id) && !isSecond)
      return `${taken.name} works here with the number ${to}, and ${meant.name} has had ${from}: if they are one person, write ${to}@<company> in LOCKED_ACCOUNTS, too`
    if (taken) {
      for (const place of memberships.find({ userId: taken.id })) {
        endPlace(place, { neverCame: true })
        // They may have left it before, and come back.
        if (!membership(meant.id, place.organizationId)) memberships.add({ ...place, userId: meant.id })
      }
      const isTakenOver = takeOver(meant, taken)
      changeNumber(office, taken.id)
      // Nobody comes back to it.
      if (isSecond || isTakenOver) accounts.change(taken.id, { formerMobile: undefined })
    }
    changeNumber(office, meant.id, to)
    console.log(
      to ? `${meant.name} now logs in with ${to}, no more with ${from}.` : `${from} is free: ${meant.name} had it.`,
    )
  }

  const lines = new Map(moves.map(move => [`${move.from}:${move.to ?? ''}`, move]))
  carryOutOnce(office, 'MOVED_ACCOUNTS', [...lines.keys()], line => hindrance(lines.get(line)!))
}
