import type { UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import { passed, pending } from '~/model/rules/decisionStates'
import type { Store } from '../data/database'
import { type Kind, kind, type Stored, type Where } from '../data/records'
import { refuse, codes } from '../refusal'
import type { Chains, Subject } from './approvalChains'
import type { Chain, Decided } from './whoDecides'

export interface Proposing<T, Proposal> extends Subject<Proposal & { objectId: number }> {
  /** Several may wait at once. */
  many?: boolean
  /** What the record becomes; by then it may have moved on. */
  applied(record: Stored<T & Decided>, proposal: Stored<Proposal & { objectId: number } & Decided>): Partial<T>
}

/**
 * Proposals to change records that have passed, each decided by a chain of its own. What stood before stays as a
 * version.
 */
export const openProposals = <T extends object, Proposal extends object>(
  store: Store,
  { chain }: Pick<Chains, 'chain'>,
  {
    name,
    records,
    title,
    how,
  }: { name: string; records: Kind<T & Decided>; title: string; how: Proposing<T, Proposal> },
) => {
  type Change = Proposal & { objectId: number }
  const versions = kind<{ objectId: number; userId: UserId; time: string; content: T }>(store, `${name} version`, [
    'objectId',
  ])
  const proposals = chain<Change>(`${name} change`, ['objectId status', 'organizationId', 'pmProjectId status'], {
    ...how,
    passed(proposal, by, decision) {
      const record = records.get(proposal.objectId) ?? refuse('记录不存在', codes.notFound)
      versions.add({ objectId: record.id, userId: record.userId, time: nowText(), content: record })
      records.change(record.id, {
        ...how.applied(record, proposal),
        changedBy: proposal.userId,
        revision: (record.revision ?? 0) + 1,
      } as Partial<T & Decided>)
      how.passed?.(proposal, by, decision)
    },
  })
  const waiting = (objectId: number) =>
    proposals.records.first({ objectId, status: pending } as Where<Change & Decided>)
  return {
    ...proposals,
    waiting,
    /** `revision` is the one that the proposal was written over: it mustn't undo what has passed since. */
    propose(
      record: Stored<T & Decided>,
      proposal: Proposal & Pick<Decided, 'userId' | 'organizationId'>,
      approvers: Chain,
      { revision = record.revision ?? 0 }: { revision?: number } = {},
    ) {
      if (record.status !== passed) refuse('尚未通过审批，无法变更')
      if (!how.many && waiting(record.id)) refuse(`当前${title}变更处于审批中状态！`)
      if (revision !== (record.revision ?? 0)) refuse(`${title}已有新变更，请核对后提交`)
      return proposals.file({ ...proposal, objectId: record.id }, approvers)
    },
    /** What the record said before each change, the newest first. */
    versions: (objectId: number, most?: number) => versions.find({ objectId }, '-id', most),
    /** Whose change or earlier version it is. */
    subjectOf: (id: number) => (proposals.records.get(id) ?? versions.get(id))?.objectId,
  }
}
