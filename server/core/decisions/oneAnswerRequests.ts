import type { GivenId, UserId } from '~/model/records/ids'
import { type Answer, ended, passed, pending } from '~/model/rules/decisionStates'
import type { Kind, Stored, Where } from '../data/records'
import type { Saying } from '../notices/notices'
import { codes, refuse } from '../refusal'
import type { DecisionParts, Waiting } from './recheckQueue'

interface Question<T> {
  /** The same that is asked again: it waits once. */
  same(record: T): Where<T>
  /** Whom it is asked now, and how; they may have changed since the last time. */
  asks(record: Stored<T>): { userIds: UserId[]; says: Saying }
  nobody?: string
  mayDecide(record: Stored<T>, userId: UserId): boolean
  passed(record: Stored<T>, userId: UserId): void
  /** What who asked for it reads. */
  tells?(record: Stored<T>, status: Answer): { userIds: UserId[]; says: Saying } | undefined
  /** Who asked these waits for the answer, even if the notice was deleted or its reader has left. */
  waits?: Where<T>
}

/** Questions with one answer, by whoever may give it at that moment. `status` is kept in the record. */
export const openQuestions = ({ store: { atomic }, staff, notices, renewals }: DecisionParts) => {
  const questions: (() => Waiting[])[] = []
  return {
    /** All that somebody waits for. */
    waiting: () => questions.flatMap(waiting => waiting()),

    once<T extends { status: number }>(
      records: Kind<T>,
      { same, asks, nobody = '暂无可处理的人员，请联系管理员', mayDecide, passed: effect, tells, waits }: Question<T>,
    ) {
      const waiting = (record: T) => records.first({ ...same(record), status: pending } as Where<T>, '-id')
      const tell = (record: Stored<T>, { isAgain = false, canWait = false } = {}) => {
        const { userIds, says } = asks(record)
        const receivers = userIds.filter(staff.isActive)
        if (!receivers.length) refuse(nobody)
        const about = { linkId: record.id, ...says, asks: true, canWait }
        if (isAgain) notices.remind(receivers, about)
        else notices.send(receivers, about, true)
      }
      /** Others may have to answer by now: who may no more has nothing to press, and somebody has it before them. */
      const renew = (id: number) => {
        const record = records.get(id)
        if (record?.status !== pending) return
        const holders = notices.holders(id)
        const lost = holders.filter(userId => !mayDecide(record, userId))
        if (lost.length) notices.withdraw(id, lost)
        const deciders = asks(record).userIds.filter(staff.isActive)
        if (deciders.length && !deciders.some(userId => holders.includes(userId))) tell(record, { canWait: true })
      }
      const name = `${records.table} ${JSON.stringify(waits)}`
      const open = (where?: Where<T>) => (waits ? records.ids({ ...waits, ...where, status: pending } as Where<T>) : [])
      const due = (where?: Where<T>) => open(where).map((id): Waiting => [name, id])
      if (waits) {
        renewals.add(name, renew)
        questions.push(due)
        // Such a notice may belong to no company: it would stay with them, and its buttons with it.
        staff.whenLeaving(`questions to them: ${name}`, ({ userId }) => {
          const held = notices.heldBy(userId)
          for (const id of open())
            if (held.has(id) && !mayDecide(records.get(id)!, userId)) notices.withdraw(id, [userId])
        })
      }
      return {
        waiting,
        /** Others answer for these by now. */
        passOn: (where: Where<T>) => renewals.ask(due(where)),
        /** Asked again while it waits, it is told anew: the notice may be deleted, or somebody else decides by now. */
        ask: (record: T): Stored<T> =>
          atomic(() => {
            const asked = waiting(record) ?? records.add(record)
            tell(asked, { isAgain: true })
            return asked
          }),
        decide: (userId: UserId, id: GivenId, status: Answer, changes: Partial<T> = {}): Stored<T> =>
          atomic(() => {
            const record = records.get(id) ?? refuse('申请不存在', codes.notFound)
            if (!mayDecide(record, userId)) refuse('权限不足', codes.noRight)
            if (record.status !== pending) refuse('该申请已处理')
            const decided = records.change(record.id, { ...changes, status } as Partial<T>)
            if (status === passed) effect(decided, userId)
            const told = tells?.(decided, status)
            if (told) notices.send(told.userIds, { linkId: record.id, ...told.says, asks: false, isAnswer: true })
            notices.settle(record.id)
            return decided
          }),
        end(record: Stored<T>) {
          records.change(record.id, { status: ended } as Partial<T>)
          notices.settle(record.id)
        },
      }
    },
  }
}
