import type { OrganizationId, UserId } from '~/model/records/ids'
import { getFormattedDate } from '~/model/rules/dates'
import type { Store } from '../data/database'
import { kind, type Stored } from '../data/records'
import type { Membership } from './membership'

/** A place as it was when somebody left it. */
export interface Left extends Membership {
  time: number
  /** What they held and is still to be seen to: it waits, or it failed. */
  undone?: string[]
  /** yyyy-MM-dd: all that they held waits until this day is over, and a slip gives it back with the place. */
  heldUntil?: string
  /** Earlier versions closed places, with all that people held there, for as long as this line of the operator's stood. */
  closedBy?: string
}

/** Also what only a later version knows. */
const everything = 'everything'

/** Whoever leaves a company leaves what they held there, too. */
export const openLeaving = (store: Store, worksFor: (userId: UserId, organizationId: OrganizationId) => boolean) => {
  const left = kind<Left>(store, 'left membership', ['userId', 'organizationId', 'undone', 'time', 'closedBy'])
  const fates = new Map<string, (place: Membership) => void>()
  const ofPost = new Set<string>()
  /** Each by itself: what fails keeps nobody in a company that they leave. */
  const seeTo = (place: Stored<Left>) => {
    const isBack = worksFor(place.userId, place.organizationId)
    const whats = place.undone!.includes(everything) ? [...fates.keys()] : place.undone!
    const undone = whats
      .filter(what => !isBack || ofPost.has(what))
      .filter(what => !store.attempt(`${what} of somebody who has left`, () => fates.get(what)?.(place)))
    left.change(place.id, { undone: undone.length ? undone : undefined, heldUntil: undefined })
  }
  const whenLeaving = (what: string, become: (place: Membership) => void) => {
    if (fates.has(what)) throw new Error(`two say what becomes of ${what}`)
    fates.set(what, become)
  }
  return {
    left,
    /** Who never worked there is forgotten: nobody owes them anything. */
    leave(place: Membership, { isRemembered, heldUntil }: { isRemembered: boolean; heldUntil?: string }) {
      const { id } = left.add({ ...place, time: Date.now(), undone: [everything], heldUntil })
      if (heldUntil) return
      seeTo(left.get(id)!)
      if (!isRemembered && !left.get(id)!.undone) left.remove(id)
    },
    /**
     * What becomes of what somebody held in a company that they leave, by what it is called: carried out once, after the
     * end of the membership. Who is only locked out keeps everything.
     */
    whenLeaving,
    /** The same for what goes with the post: also from whoever comes back to another one on the next day. */
    whenPostEnds(what: string, become: (place: Membership) => void) {
      ofPost.add(what)
      whenLeaving(what, become)
    },
    /** What has waited long enough, or failed. */
    undone: (today = getFormattedDate()) =>
      left
        .find({ undone: { from: '' } }, 'undone')
        .filter(({ heldUntil = '' }) => heldUntil < today)
        .map(({ id }) => () => {
          const place = left.get(id)
          if (place?.undone) seeTo(place)
        }),
  }
}
