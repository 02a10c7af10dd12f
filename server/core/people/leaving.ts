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
  /** yyyy-MM-dd: until this day is over, all that they held waits, and a slip gives it back with the place. */
  heldUntil?: string
  /** They were let in by a slip. Once what they held is seen to the office forgets it: nobody owes them anything. */
  neverCame?: true
  /** Earlier versions closed places, with all that people held there, for as long as this line of the operator's stood. */
  closedBy?: string
}

/** What somebody deletes waits so long, in ms: if they leave by then, their colleagues have it back. */
export const deletionsWait = 30 * 86_400_000
/** Also what only a later version knows of. */
const everything = 'everything'

/** Whoever leaves a company leaves what they held there, too. */
export const openLeaving = (store: Store, worksFor: (userId: UserId, organizationId: OrganizationId) => boolean) => {
  const left = kind<Left>(store, 'left membership', ['userId', 'organizationId', 'undone', 'time', 'closedBy'])
  const fates = new Map<string, { become: (place: Left) => void; isOfPost: boolean }>()
  const tell = (isOfPost: boolean) => (what: string, become: (place: Left) => void) => {
    if (fates.has(what)) throw new Error(`two say what becomes of ${what}`)
    fates.set(what, { become, isOfPost })
  }
  /** Each by itself: what fails keeps nobody in a company that they leave. */
  const seeTo = (place: Stored<Left>) => {
    const { id, userId, organizationId, undone = [], neverCame } = place
    const isBack = worksFor(userId, organizationId)
    const failed = (undone.includes(everything) ? [...fates.keys()] : undone).filter(what => {
      const fate = fates.get(what)
      const isDue = fate && (fate.isOfPost || !isBack)
      return isDue && !store.attempt(`${what} of somebody who has left`, () => fate.become(place))
    })
    if (neverCame && !failed.length) left.remove(id)
    else left.change(id, { undone: failed.length ? failed : undefined, heldUntil: undefined })
  }
  return {
    left,
    leave(place: Membership, how: Pick<Left, 'heldUntil' | 'neverCame'>) {
      const { id } = left.add({ ...place, ...how, time: Date.now(), undone: [everything] })
      if (!how.heldUntil) seeTo(left.get(id)!)
    },
    /**
     * What becomes of what somebody held in a company that they leave, by what it is called: carried out once, after the
     * end of the membership, unless they are back by then. Who is only locked out keeps everything.
     */
    whenLeaving: tell(false),
    /** The same for what goes with their post: whoever comes back gets another one. */
    whenPostEnds: tell(true),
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
