import type { Store } from '../data/database'
import { nextId } from '../data/records'
import type { ResumableWork } from '../jobs/resumableWork'
import type { Notices } from '../notices/notices'
import type { Staff } from '../people/staff'

/** Something that waits for an answer: the name of its kind, which stands in the data, and its id. */
export type Waiting = [name: string, id: number]

/** Others may have to answer by now: what waits is asked anew, the first at once, the rest in turns of their own. */
export const openRenewals = (store: Store, resumableWork: ResumableWork) => {
  const kinds = new Map<string, (id: number) => void>()
  const open = () =>
    resumableWork('questions for others', 10, (some: [at: number, id: number][], names: string[]) => {
      for (const [at, id] of some) store.attempt(`who answers ${names[at]} ${id}`, () => kinds.get(names[at])?.(id))
    })
  let order: ReturnType<typeof open> | undefined
  return {
    add(name: string, renew: (id: number) => void) {
      kinds.set(name, renew)
      // Not before: a restart would go on with it while nobody knows these kinds yet.
      order ??= open()
    },
    ask(waiting: Waiting[]) {
      const names = [...new Set(waiting.map(([name]) => name))]
      if (waiting.length)
        order?.(
          nextId(store),
          waiting.map(([name, id]) => [names.indexOf(name), id]),
          names,
        )
    },
  }
}

export type Renewals = ReturnType<typeof openRenewals>

/** What all that somebody decides needs of the office. */
export interface DecisionParts {
  store: Store
  staff: Staff
  notices: Notices
  renewals: Renewals
}
