import type { OrganizationId, UserId } from '~/model/records/ids'
import type { Store } from '../data/database'
import { inBatches } from '../jobs/batches'
import type { Notices } from '../notices/notices'
import type { Staff } from '../people/staff'
import { openChains, type Subject } from './chains'
import { openProposals, type Proposing } from './proposals'
import { openQuestions } from './questions'

/** What one person files and others decide. */
export const openDecisions = (parts: { store: Store; staff: Staff; notices: Notices }) => {
  const { store, staff } = parts
  const questions = openQuestions(parts)
  const chains = openChains(parts)
  return {
    once: questions.once,

    chain<T extends object>(name: string, indexed: string[], subject: Subject<T>) {
      const chain = chains.chain(name, indexed, subject)
      return {
        ...chain,
        changes: <Proposal extends object>(title: string, how: Proposing<T, Proposal>) =>
          openProposals(store, chains, { name, records: chain.records, title, how }),
      }
    },

    /** Others stand in for who has left, or decide as managers, than these did until now. */
    handOver(organizationId: OrganizationId, before: UserId[]) {
      const now = [...staff.deciders(organizationId).userIds, ...staff.overseers(organizationId).userIds]
      const deciders = [...new Set([...before, ...now])]
      inBatches([...chains.renewals(deciders), ...questions.renewals()], 10, renew => renew())
    },

    /** Asks again what nobody who may decide has before them any more. */
    remind: () => inBatches(questions.renewals(), 5, renew => renew()),
  }
}

export type Decisions = ReturnType<typeof openDecisions>
