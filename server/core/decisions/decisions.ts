import type { OrganizationId, UserId } from '~/model/records/ids'
import type { ResumableWork } from '../jobs/resumableWork'
import { openChains, type Subject } from './approvalChains'
import { openProposals, type Proposing } from './changeProposals'
import { openQuestions } from './oneAnswerRequests'
import { type DecisionParts, openRenewals } from './recheckQueue'

/** What one person files and others decide. */
export const openDecisions = ({
  resumableWork,
  ...given
}: Omit<DecisionParts, 'renewals'> & { resumableWork: ResumableWork }) => {
  const { store, staff } = given
  const renewals = openRenewals(store, resumableWork)
  const questions = openQuestions({ ...given, renewals })
  const chains = openChains({ ...given, renewals })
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
      renewals.ask([...chains.waitingFor([...new Set([...before, ...now])]), ...questions.waiting()])
    },

    /** Once all kinds are known. */
    update: () =>
      store.steps([
        {
          // Those of the approver's company were asked: they may decide nothing in the applicant's.
          name: 'managers of the applicant’s company stand in',
          run: () => renewals.ask(chains.waiting()),
        },
      ]),

    /** Asks again what nobody who may decide has before them any more. */
    remind: () => renewals.ask(questions.waiting()),
  }
}

export type Decisions = ReturnType<typeof openDecisions>
