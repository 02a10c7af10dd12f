import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Store } from '../data/database'
import { kind, type Stored } from '../data/records'
import type { Membership } from './membership'

/** A place as it was when somebody left it. */
interface Left extends Membership {
  time: number
  /** What they held and is still to be seen to: it failed. */
  undone?: string[]
  /** Earlier versions closed places, with all that people held there, for as long as this line of the operator's stood. */
  closedBy?: string
}

/** Whoever leaves a company leaves what they held there, too. */
export const openLeaving = (store: Store, worksFor: (userId: UserId, organizationId: OrganizationId) => boolean) => {
  const left = kind<Left>(store, 'left membership', ['userId', 'organizationId', 'undone', 'time', 'closedBy'])
  const fates = new Map<string, (place: Membership) => void>()
  /** Each by itself: what fails keeps nobody in a company that they leave. */
  const seeTo = (place: Stored<Left>, whats: Iterable<string>) => {
    const undone = [...whats].filter(
      what => !store.attempt(`${what} of somebody who has left`, () => fates.get(what)?.(place)),
    )
    if (undone.length || place.undone) left.change(place.id, { undone: undone.length ? undone : undefined })
  }
  return {
    left,
    /** Who never worked there is forgotten: nobody owes them anything. */
    leave(place: Membership, { isRemembered }: { isRemembered: boolean }) {
      const { id } = left.add({ ...place, time: Date.now() })
      seeTo(left.get(id)!, fates.keys())
      if (!isRemembered && !left.get(id)!.undone) left.remove(id)
    },
    /**
     * What becomes of what somebody held in a company that they leave, by what it is called: carried out once, with the
     * end of the membership. Who is only locked out keeps everything.
     */
    whenLeaving(what: string, become: (place: Membership) => void) {
      if (fates.has(what)) throw new Error(`two say what becomes of ${what}`)
      fates.set(what, become)
    },
    /** What failed of it, to be tried again; who has come back has it back. */
    undone: () =>
      left
        .find({ undone: { from: '' } }, 'undone')
        .map(
          place => () =>
            worksFor(place.userId, place.organizationId)
              ? left.change(place.id, { undone: undefined })
              : seeTo(place, place.undone!),
        ),
  }
}
