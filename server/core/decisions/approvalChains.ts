import type { GivenId, UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import { type Answer, ended, inTurn, passed, pending, rejected, withdrawn } from '~/model/rules/decisionStates'
import { kind, nextId, type Stored, type Where } from '../data/records'
import type { Saying } from '../notices/notices'
import { codes, refuse } from '../refusal'
import type { DecisionParts, Waiting } from './recheckQueue'
import { type Chain, type Decided, isNext, openSteps, type Person, type Step } from './whoDecides'

export interface Decision {
  auditOpinion?: string
  auditProcessId?: unknown
}

/** What is told: `asked` to whoever may act now, `urged` again, `decided` to who filed it, `copied` to who reads along, `ended` to whoever might have acted when who filed it left. */
export type ChainEvent = 'asked' | 'urged' | 'decided' | 'copied' | 'ended'

export interface Subject<T> {
  /** The notice that says it; `together`: of so many that ended at once. */
  says(record: Stored<T & Decided>, event: ChainEvent, together?: number): Saying | undefined
  /** Refuses what can't be; asked when it is filed and once more before it takes effect. */
  check?(record: T & Decided): void
  /** In the transaction of the last approval; a refusal undoes that, and the approver reads why. */
  passed?(record: Stored<T & Decided>, by: UserId, decision: Decision): void
  rejected?(record: Stored<T & Decided>, by: UserId): void
  /** This step can't agree yet, such as without a signature. */
  lacks?(record: Stored<T & Decided>, step: Step, by: UserId): string | undefined
  /** The office's own matter, such as a project's: it stays there when who filed it leaves. Who hears how it was decided, them or whoever has taken over. */
  outlives?(record: Stored<T & Decided>): number[]
  /** Of use only to who filed it, and only as long as they work there: it ends when they leave. `isBack`: they begin anew on the next day. */
  endsWithPlace?(record: Stored<T & Decided>, isBack: boolean): boolean
  /** All have agreed, but none who may grant it: the managers are asked last. */
  awaits?(record: T & Decided): boolean
  /** Nobody grants it to themselves alone, as long as somebody else may decide. */
  byOthers?: boolean
  /** Who may still refuse what was agreed to: nothing but figures hangs on it. */
  regrets?(record: Stored<T & Decided>): UserId[]
}

/** Records that a chain of people decides, one after the other or all together. */
export const openChains = ({ store, staff, notices, renewals }: DecisionParts) => {
  const { atomic } = store
  const chains: ((userIds: UserId[], named?: UserId) => Waiting[])[] = []
  /** What waits for one of these now, or will once its turn comes for who is named in it. */
  const all: (() => Waiting[])[] = []
  const waitingFor = (userIds: UserId[], named?: UserId) => chains.flatMap(waiting => waiting(userIds, named))
  // An office that loses an approver mustn't keep anybody waiting for ever; who comes back finds what waits for them.
  staff.onMove(userId => {
    // A new manager takes over what others stand in for.
    const peers = staff.organizationsOf(userId).flatMap(({ id }) => {
      const { userIds } = staff.deciders(id)
      return userIds.includes(userId) ? [...userIds, ...staff.overseers(id).userIds] : []
    })
    // Only for who has been away others stood in: to look through all that ever named somebody takes long.
    const wasAway = staff.accounts.get(userId)?.isLocked !== undefined || !!staff.left.first({ userId })
    renewals.ask(waitingFor([userId, ...peers], wasAway ? userId : undefined))
  })

  return {
    waitingFor,
    waiting: () => all.flatMap(waiting => waiting()),

    chain<T extends object>(name: string, indexed: string[], subject: Subject<T>) {
      type Record_ = Stored<T & Decided>
      const { says, check, lacks, outlives, endsWithPlace, awaits, byOthers, regrets } = subject
      const {
        isThere,
        decidersNow,
        nextOpened,
        stepsFor,
        newTrail,
        stepOpenTo,
        stepOf,
        actsFor,
        agreed,
        maySee,
        standing,
        trail,
      } = openSteps({ store, staff }, { byOthers, isOffices: !!outlives })
      const records = kind<T & Decided>(store, name, [
        ...indexed,
        'userId',
        'turn[]',
        'acted[]',
        'copied[]',
        'steps[].userId',
      ])
      const change = (record: Record_, fields: Partial<Decided>) =>
        records.change(record.id, fields as Partial<T & Decided>)
      const find = (id: GivenId) => records.get(id) ?? refuse('审批不存在', codes.notFound)
      /** One that waits, for who filed it. */
      const findOwn = (userId: UserId, id: GivenId) => {
        const record = find(id)
        if (record.userId !== userId) refuse('权限不足', codes.noRight)
        if (record.status !== pending) refuse('该申请已处理')
        return record
      }

      const tell = (userIds: UserId[], record: Record_, event: ChainEvent, { canWait = false, together = 1 } = {}) => {
        const said = userIds.length ? says(record, event, together) : undefined
        if (!said) return
        const asks = event === 'asked' || event === 'urged'
        const isAnswer = event === 'decided'
        notices[event === 'urged' ? 'remind' : 'send'](userIds, {
          linkId: record.id,
          ...said,
          asks,
          canWait: canWait || said.canWait,
          isAnswer,
        })
      }

      /** Opens the next steps and tells their people. */
      const advance = (record: Record_, how?: { canWait: boolean }): Record_ => {
        const steps = nextOpened(record)
        const opened = change(record, { steps, turn: decidersNow(steps, record) })
        tell(
          opened.turn.filter(userId => !record.turn.includes(userId)),
          opened,
          'asked',
          how,
        )
        return opened
      }

      /** Nobody waits any more for who has answered, or for whom others answer. */
      const settle = (before: Record_, now: Record_) => {
        const done = before.turn.filter(userId => !now.turn.includes(userId))
        if (done.length) notices.settle(Number(says(now, 'asked')?.linkId ?? now.id), done)
        return now
      }

      /** Who stood in from another company reads it only as long as it waits for them: without that, nothing leads there. */
      const leaveOut = (before: Record_, now: Record_) => {
        settle(before, now)
        const concerned = outlives?.(now) ?? []
        const lost = before.turn.filter(
          userId => !isNext(now, userId) && !maySee(now, userId) && !concerned.includes(userId),
        )
        if (lost.length) notices.withdraw(now.id, lost)
        return now
      }

      /** Who may act now may be others than before. */
      const renew = (record: Record_) => {
        if (decidersNow(record.steps, record).join() === record.turn.join()) return
        leaveOut(record, advance(record, { canWait: true }))
        notices.touch(record.id)
      }
      renewals.add(name, id => {
        const record = records.get(id)
        if (record?.status === pending) renew(record)
      })
      all.push(() => records.ids({ status: pending } as Where<T & Decided>).map(id => [name, id]))
      chains.push((userIds, named) => {
        const ids = (where: object) => records.ids(where as Where<T & Decided>)
        const waiting = [
          ...(named ? ids({ steps: { has: named }, status: pending }) : []),
          ...ids({ turn: { has: userIds } }),
        ]
        return [...new Set(waiting)].map(id => [name, id])
      })
      /** The office takes it back: its time has come and gone. */
      const end = (record: Record_) => {
        notices.touch(record.id)
        return leaveOut(record, change(record, { status: ended, turn: [] }))
      }
      if (endsWithPlace)
        staff.whenPostEnds(`what waits of each ${name}`, ({ userId, organizationId }) => {
          const isBack = !!staff.membership(userId, organizationId)
          const gone = records
            .find({ userId, organizationId, status: pending } as Where<T & Decided>)
            .filter(record => endsWithPlace(record, isBack))
          for (const record of gone) {
            change(record, { status: ended, turn: [] })
            notices.withdraw(record.id)
          }
          for (const it of new Set(gone.flatMap(({ turn }) => turn))) {
            const missed = gone.filter(({ turn }) => turn.includes(it)).map(({ id }) => records.get(id)!)
            const seen = missed.filter(record => maySee(record, it))
            if (seen.length) tell([it], seen.at(-1)!, 'ended', { together: seen.length })
          }
        })

      /** The last answer. */
      const close = (record: Record_, answer: Answer, userId: UserId, decision: Decision) => {
        // Who has left since it was filed reads nothing of it.
        const reads = (step: Step) => !!step.isCopy && answer === passed && isThere(step)
        const copied = record.steps.filter(reads).map(step => step.userId)
        const steps = record.steps.map(step => (reads(step) ? { ...step, result: answer, time: nowText() } : step))
        const decided = change(record, { steps, acted: record.acted, turn: [], copied, status: answer })
        if (answer === passed) {
          check?.(decided)
          subject.passed?.(decided, userId, decision)
        } else subject.rejected?.(decided, userId)
        const result = records.get(record.id)!
        notices.touch(record.id)
        tell(outlives?.(result) ?? [record.userId], result, 'decided')
        tell(copied, result, 'copied')
        return result
      }

      const agreedBy = (record: Record_, userId: UserId) =>
        record.steps.findLast(step => !step.isCopy && step.userId === userId && step.result === passed && isThere(step))
      const mayRegret = (record: Record_, userId: UserId) =>
        record.status === passed && !!regrets?.(record).includes(userId)
      const regret = (record: Record_, userId: UserId, { auditOpinion: opinion }: Decision) => {
        const own = agreedBy(record, userId)
        const answer = { result: rejected, time: nowText(), opinion } as const
        const steps = own
          ? record.steps.map(step => (step === own ? { ...step, ...answer } : step))
          : [...record.steps, { id: nextId(store), userId, organizationId: record.organizationId, ...answer }]
        const refused = change(record, { steps, status: rejected })
        subject.rejected?.(refused, userId)
        notices.touch(record.id)
        const heard = [...record.acted, ...record.copied].filter(it => it !== userId && maySee(refused, it))
        tell([...new Set([...(outlives?.(refused) ?? [record.userId]), ...heard])], refused, 'decided')
        return refused
      }

      return {
        records,
        mayRegret,
        /** What was agreed to is refused after all, by whoever may: everybody who has read of it hears who did. */
        refuseAgreed: (record: Record_, userId: UserId) => regret(record, userId, { auditOpinion: '' }),

        file: (record: T & Pick<Decided, 'userId' | 'organizationId'>, chain: Chain): Record_ =>
          atomic(() => {
            const filed = { ...record, ...newTrail(chain, record) } as T & Decided
            check?.(filed)
            return advance(records.add(filed))
          }),

        /** The same record once more, with a new trail. */
        restart: (record: Record_, chain: Chain, changes: Partial<T> = {}): Record_ =>
          atomic(() =>
            advance(records.change(record.id, { ...changes, ...newTrail(chain, record) } as Partial<T & Decided>)),
          ),

        decide: (userId: UserId, id: GivenId, answer: Answer, decision: Decision = {}): Record_ =>
          atomic(() => {
            const record = find(id)
            const { auditProcessId, auditOpinion } = decision
            const isOld = auditProcessId !== undefined && Number(auditProcessId) !== record.auditProcessId
            if (answer === rejected && !isOld && mayRegret(record, userId)) return regret(record, userId, decision)
            if (record.status !== pending || isOld) refuse('该申请已处理')
            const step = stepOpenTo(userId, record)
            if (!step) {
              const own = record.steps.filter(it => it.userId === userId && !it.isCopy)
              if (own.some(({ result }) => result === pending)) refuse('尚未轮到您审批')
              return own.some(({ result }) => result !== inTurn)
                ? refuse('您已审批')
                : refuse('权限不足', codes.noRight)
            }
            const lack = lacks?.(record, step, userId)
            if (lack) refuse(lack)
            const opinion = auditOpinion ? { opinion: auditOpinion } : {}
            const own = { userId, result: answer, time: nowText(), ...(step.proof ? { proof: step.proof } : {}) }
            const organizationId = actsFor(userId, step, record)
            const answered = record.steps.map(it => (it === step ? { ...it, ...own, ...opinion, organizationId } : it))
            const steps = answer === passed ? agreed(userId, { ...record, steps: answered }, own) : answered
            const acted = [...new Set([...record.acted, userId])]
            const [deciders, copies] = [steps.filter(it => !it.isCopy), steps.filter(it => it.isCopy)]
            const isAgreed = deciders.every(it => it.result === passed)
            const asksManagers = isAgreed && awaits?.({ ...record, steps })
            if (answer === rejected || (isAgreed && !asksManagers))
              return leaveOut(record, close({ ...record, steps, acted }, answer, userId, decision))
            notices.touch(record.id, record.userId)
            return leaveOut(
              record,
              advance(
                change(
                  record,
                  asksManagers
                    ? { steps: [...deciders, ...stepsFor([], record.organizationId), ...copies], acted, turn: [] }
                    : { steps, acted, turn: decidersNow(steps, record) },
                ),
              ),
            )
          }),

        /** Others answer for it from now on, or without any the managers: whoever hasn't decided yet makes way for those of them who haven't either. */
        appoint(record: Record_, people: Person[]): Record_ {
          if (record.status !== pending) return record
          const done = record.steps.filter(step => !step.isCopy && step.result === passed)
          const asked = people.filter(({ id }) => !done.some(step => step.userId === id))
          // Who has agreed already does so once more, rather than nobody. Who was asked before may do it for another company now.
          const waiting = stepsFor(asked.length ? asked : people.slice(0, 1), record.organizationId)
          notices.touch(record.id)
          return settle(
            record,
            advance(change(record, { steps: [...done, ...waiting, ...record.steps.filter(({ isCopy }) => isCopy)] })),
          )
        },

        /** Keeps what a step has to bring before it can agree. */
        prove(userId: UserId, id: GivenId, proof: number) {
          const record = find(id)
          if (record.status !== pending) refuse('该申请已处理')
          const step = stepOpenTo(userId, record) ?? refuse('尚未轮到您审批')
          change(record, { steps: record.steps.map(it => (it === step ? { ...it, proof } : it)) })
        },

        withdraw: (userId: UserId, id: GivenId): Record_ =>
          atomic(() => {
            const record = findOwn(userId, id)
            notices.touch(record.id)
            return leaveOut(record, change(record, { status: withdrawn, turn: [] }))
          }),

        end,

        urge(userId: UserId, id: GivenId) {
          const record = findOwn(userId, id)
          tell(record.turn, record, 'urged')
        },

        maySee,
        stepOf,
        standing,
        trail,
      }
    },
  }
}

export type Chains = ReturnType<typeof openChains>
