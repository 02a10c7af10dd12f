import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Period } from '~/model/rules/reportPeriods'
import { readMoment } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import { laterFirstDayOf, type Membership } from '../../core/people/membership'
import { versionOf } from '../../core/data/derivedCache'
import { kind } from '../../core/data/records'

/** Who writes a kind of report, since when: those who are named, or everybody but some; colleagues who join later are among everybody. */
export interface Members {
  since: number
  named?: number[]
  leftOut?: number[]
}
/** Whoever has left still owes what was due before. */
interface Stay {
  organizationId: OrganizationId
  userId: UserId
  from: number
  to: number | null
}

export const openWriters = ({ staff, store, after }: Office) => {
  const stays = kind<Stay>(store, 'report member', ['organizationId', 'userId'])
  const seen = new Map<number, number>()

  /** Notes who has come and gone. */
  const keepUp = (organizationId: OrganizationId) => {
    const version = versionOf(staff.accounts, staff.memberships)
    if (version !== undefined && seen.get(organizationId) === version) return
    store.atomic(() => {
      const now = Date.now()
      const before = stays.find({ organizationId })
      const begun = (place: Membership) => {
        const firstDay = laterFirstDayOf(place)
        return firstDay ? readMoment(firstDay).getTime() : place.joined
      }
      const there = new Map(staff.people(organizationId).map(place => [place.userId, begun(place)]))
      for (const { id, userId, from, to } of before) {
        if (to !== null) continue
        const since = there.get(userId)
        if (since === undefined) stays.change(id, { to: now })
        else if (since > from) stays.change(id, { from: since })
        there.delete(userId)
      }
      const known = new Set(before.map(({ userId }) => userId))
      for (const [userId, joined] of there)
        stays.add({ organizationId, userId, from: known.has(userId) ? now : joined, to: null })
    })
    if (version !== undefined) after(() => seen.set(organizationId, version))
  }

  /** Until somebody chooses, everybody may write. */
  const isChoice = ({ named, leftOut }: Members) => !!named || !!leftOut?.length
  const among = ({ named, leftOut }: Members) => {
    const [wanted, spared] = [named && new Set(named), new Set(leftOut)]
    return (userId: UserId) => (wanted ? wanted.has(userId) : !spared.has(userId))
  }

  return {
    keepUp,
    asked: (lists: Members[]) => among(lists.at(-1)!),
    /** Who owes a period, of all or of one: those who were asked when it was due, or are while it runs. */
    owing(
      organizationId: OrganizationId,
      lists: Members[],
      { userId, onlyChosen = false }: { userId?: UserId; onlyChosen?: boolean } = {},
    ) {
      keepUp(organizationId)
      const all = stays.find({ organizationId, userId })
      const rules = lists.map(list => (onlyChosen && !isChoice(list) ? () => false : among(list)))
      return ({ deadline, midnight = Infinity, isReplaced }: Period) => {
        if (isReplaced) return []
        const time = Math.min(deadline, Date.now())
        const thereAt = (moment: number) =>
          all.flatMap(({ userId, from, to }) => (from <= moment && (to === null || to > moment) ? [userId] : []))
        // What may still be written in the morning is of the day before: whoever begins then wasn't there, who has left can't.
        const still = new Set(thereAt(time))
        const isAsked =
          rules[
            Math.max(
              0,
              lists.findLastIndex(({ since }) => since <= time),
            )
          ]
        return thereAt(Math.min(time, midnight - 1)).filter(id => still.has(id) && isAsked(id))
      }
    },
  }
}
