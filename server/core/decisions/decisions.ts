import { getDate } from '~/model/rules/dates'
import type { Store } from '../data/database'
import type { Notices, Said } from '../notices/notices'
import { type Kind, kind, nextId, type Stored, type Where } from '../data/records'
import { codes, refuse } from '../refusal'
import { inBatches } from '../jobs/batches'
import { managers, type Staff } from '../people/staff'

/** What one person files and others decide. */

export const pending = 0
export const passed = 1
export const rejected = 2
/** Taken back by who filed it, or by the office. */
export const withdrawn = 3
export const ended = 4

type Answer = typeof passed | typeof rejected
type Telling = Pick<Said, 'typeCode' | 'name'> & Partial<Said>

interface Parts {
  store: Store
  staff: Staff
  notices: Notices
}

// ——— Decided once, by whoever may at that moment

interface Question<T> {
  /** The same that is asked again: it waits once. */
  same(record: T): Where<T>
  /** Whom it is asked now, and how; they may have changed since the last time. */
  asks(record: Stored<T>): { userIds: number[]; says: Telling }
  nobody?: string
  mayDecide(record: Stored<T>, userId: number): boolean
  passed(record: Stored<T>, userId: number): void
  /** What who asked for it reads. */
  tells?(record: Stored<T>, status: Answer): { userIds: number[]; says: Telling }
  /** Who asked these waits for the answer, even if the notice was deleted or its reader has left. */
  waits?: Where<T>
}

// ——— A chain of people, one after the other or all together

/** A person in a chain; 0 waits, 3 may act now, 1 agreed, 2 rejected. */
export interface Step {
  id: number
  userId: number
  organizationId: number | null
  isCopy?: boolean
  result: 0 | 1 | 2 | 3
  opinion?: string
  time?: string
  /** What this step itself had to bring, such as a signature. */
  proof?: number
}

/** A step that any manager may take. */
const nobodyYet = 0

/** What a chain keeps in its record; lists ask for `turn`, `acted` and `copied`. */
export interface Decided {
  userId: number
  organizationId: number | null
  status: number
  /** Another one for each start: an answer to an earlier trail counts nothing. */
  auditProcessId: number
  isSequence: 0 | 1
  steps: Step[]
  turn: number[]
  acted: number[]
  copied: number[]
  /** Another one when a change passes, or something in it is finished: what was written over an earlier one may undo that. */
  revision?: number
}

interface Person {
  id: number
  organizationId?: number | null
}

export interface Chain {
  approvers: Person[]
  copies?: Person[]
  /** All at once, in any order. */
  together?: boolean
  /** By the record, not by whoever files: its people may work elsewhere. */
  appointed?: boolean
}

export interface Decision {
  auditOpinion?: string
  auditProcessId?: unknown
}

interface Subject<T> {
  /** The notice that says it: `turn` to whoever may act now, `urged` again, `decided` to who filed it, `copied` to who reads along, `ended` to whose turn it was when who filed it left. */
  says(record: Stored<T & Decided>, event: 'turn' | 'urged' | 'decided' | 'copied' | 'ended'): Telling | undefined
  /** Refuses what can't be; asked when it is filed and once more before it takes effect. */
  check?(record: T & Decided): void
  /** In the transaction of the last approval; a refusal undoes that, and the approver reads why. */
  passed?(record: Stored<T & Decided>, by: number, decision: Decision): void
  rejected?(record: Stored<T & Decided>, by: number): void
  /** This step can't agree yet, such as without a signature. */
  lacks?(record: Stored<T & Decided>, step: Step): string | undefined
  /** The office's own matter, such as a project's: it stays there when who filed it leaves. Who hears how it was decided, them or whoever has taken over. */
  outlives?(record: Stored<T & Decided>): number[]
  /** Of use only to who filed it, and only as long as they work there: it ends when they leave. */
  endsWithPlace?(record: Stored<T & Decided>): boolean
  /** All have agreed, but none who may grant it: the managers are asked last. */
  awaits?(record: T & Decided): boolean
  /** Nobody grants it to themselves alone, as long as somebody else may decide. */
  byOthers?: boolean
}

export const openDecisions = ({ store, staff, notices }: Parts) => {
  const { atomic } = store
  const subjects: { moved(userId: number): void; waitingFor(userIds: number[]): (() => void)[] }[] = []
  const questions: (() => (() => void)[])[] = []

  /** Whose people step in for an approver who has left. */
  const standIns = (organizationId: number | null) =>
    organizationId ? staff.deciders(organizationId).userIds : staff.holders(undefined, ...managers)

  /** Still in the company for which they act; another one may employ them, too. */
  const isThere = ({ userId, organizationId }: Pick<Decided, 'userId' | 'organizationId'>) =>
    staff.isActive(userId) && (!organizationId || !!staff.membership(userId, organizationId))

  // An office that loses an approver mustn't keep anybody waiting for ever; who comes back finds what waits for them.
  staff.onChange(userId => subjects.forEach(({ moved }) => moved(userId)))

  const decisions = {
    /** Others stand in for who has left, or decide as managers, than these did until now. */
    handOver: (organizationId: number, before: number[]) => {
      const deciders = [
        ...new Set([...before, ...standIns(organizationId), ...staff.overseers(organizationId).userIds]),
      ]
      inBatches(
        [...subjects.flatMap(({ waitingFor }) => waitingFor(deciders)), ...questions.flatMap(waiting => waiting())],
        10,
        renew => renew(),
      )
    },

    /** Questions with one answer. `status` is kept in the record. */
    once<T extends { status: number }>(
      records: Kind<T>,
      { same, asks, nobody = '暂无可以处理的人员', mayDecide, passed: effect, tells, waits }: Question<T>,
    ) {
      const tell = (record: Stored<T>, isAgain = false) => {
        const { userIds, says } = asks(record)
        const receivers = userIds.filter(staff.isActive)
        if (!receivers.length) refuse(nobody)
        const about = { linkId: record.id, asks: true, ...says }
        if (isAgain) notices.remind(receivers, about)
        else notices.send(receivers, about, true)
      }
      /** Others may have to answer by now: who may no more has nothing to press, and somebody has it before them. */
      const renew = (id: number) =>
        atomic(() => {
          const record = records.get(id)
          if (record?.status !== pending) return
          const holders = notices.holders(id)
          const lost = holders.filter(userId => !mayDecide(record, userId))
          if (lost.length) notices.withdraw(id, lost)
          const deciders = asks(record).userIds.filter(staff.isActive)
          if (deciders.length && !deciders.some(userId => holders.includes(userId))) tell(record)
        })
      if (waits) {
        const open = () => records.ids({ ...waits, status: pending } as Where<T>)
        questions.push(() => open().map(id => () => renew(id)))
        // Such a notice may belong to no company: it would stay with them, and its buttons with it.
        staff.whenLeaving(`questions to them: ${records.table} ${JSON.stringify(waits)}`, ({ userId }) => {
          for (const id of open())
            if (notices.holders(id).includes(userId) && !mayDecide(records.get(id)!, userId))
              notices.withdraw(id, [userId])
        })
      }
      return {
        renew,
        waiting: (record: T) => records.first({ ...same(record), status: pending } as Where<T>, '-id'),
        /** Asked again while it waits, it is told anew: the notice may be deleted, or somebody else decides by now. */
        ask: (record: T): Stored<T> =>
          atomic(() => {
            const known = records.first({ ...same(record), status: pending } as Where<T>, '-id')
            const asked = known ?? records.add(record)
            tell(asked, true)
            return asked
          }),
        decide: (id: unknown, userId: number, status: Answer, changes: Partial<T> = {}): Stored<T> =>
          atomic(() => {
            const record = records.get(id) ?? refuse('申请不存在', codes.notFound)
            if (!mayDecide(record, userId)) refuse('权限不足', codes.noRight)
            if (record.status !== pending) refuse('该申请已处理')
            const decided = records.change(record.id, { ...changes, status } as Partial<T>)
            if (status === passed) effect(decided, userId)
            const told = tells?.(decided, status)
            if (told) notices.send(told.userIds, { linkId: record.id, ...told.says })
            notices.touch(record.id)
            return decided
          }),
        end(record: Stored<T>) {
          records.change(record.id, { status: ended } as Partial<T>)
          notices.touch(record.id)
        },
      }
    },

    /** Asks again what nobody who may decide has before them any more. */
    remind: () =>
      inBatches(
        questions.flatMap(waiting => waiting()),
        50,
        renew => renew(),
      ),

    /** Records that a chain of people decides. */
    chain<T extends object>(
      name: string,
      indexed: string[],
      { says, check, passed: effect, rejected: refused, lacks, outlives, endsWithPlace, awaits, byOthers }: Subject<T>,
    ) {
      type Record_ = Stored<T & Decided>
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

      const tell = (userIds: number[], record: Record_, event: Parameters<typeof says>[1]) => {
        const said = userIds.length ? says(record, event) : undefined
        if (!said) return
        const telling = { asks: event === 'turn' || event === 'urged', ...said }
        // Who works elsewhere reads it wherever they are.
        const isHere = (userId: number) =>
          !telling.organizationId || !!staff.membership(userId, Number(telling.organizationId))
        const way = event === 'urged' ? 'remind' : 'send'
        notices[way](userIds.filter(isHere), { linkId: record.id, ...telling })
        notices[way](
          userIds.filter(userId => !isHere(userId)),
          { linkId: record.id, ...telling, organizationId: null },
        )
      }

      const decidersFor = ({ userId }: Pick<Decided, 'userId'>, organizationId: number | null) => {
        const found = standIns(organizationId)
        const others = byOthers ? found.filter(id => id !== userId) : []
        return others.length ? others : found
      }
      /** A project stays its company's matter, wherever those who lead it work. */
      const officeOf = (step: Step, { organizationId }: Decided) =>
        outlives ? organizationId : (step.organizationId ?? organizationId)
      const turnOf = (steps: Step[], record: Decided) => [
        ...new Set(
          steps.flatMap(step =>
            step.result !== 3 ? [] : isThere(step) ? [step.userId] : decidersFor(record, officeOf(step, record)),
          ),
        ),
      ]
      /** Opens the next steps and tells their people. */
      const advance = (record: Record_): Record_ => {
        const waiting = record.steps.filter(step => !step.isCopy && step.result === 0)
        const isOpen = record.steps.some(step => step.result === 3)
        const next = !record.isSequence ? waiting : isOpen ? [] : waiting.slice(0, 1)
        const steps = record.steps.map(step => (next.includes(step) ? { ...step, result: 3 as const } : step))
        const known = new Set(record.turn)
        const opened = change(record, { steps, turn: turnOf(steps, record) })
        tell(
          opened.turn.filter(userId => !known.has(userId)),
          opened,
          'turn',
        )
        return opened
      }

      const stepOf =
        (organizationId: number | null, isCopy = false) =>
        ({ id, organizationId: home }: Person): Step => {
          const place = [home, organizationId].find(place => place && staff.membership(id, place)) ?? null
          return { id: nextId(store), userId: id, organizationId: place, result: 0, ...(isCopy ? { isCopy } : {}) }
        }

      const trailOf = (
        { approvers, copies = [], together, appointed }: Chain,
        record: Pick<Decided, 'userId' | 'organizationId'>,
      ) => {
        const { userId, organizationId } = record
        if (!approvers.length && !decidersFor(record, organizationId).length) refuse('请选择审批人')
        const people: Person[] = approvers.length ? approvers : [{ id: nobodyYet }]
        const isAlone = people.every(({ id }) => id === userId)
        if (byOthers && isAlone && standIns(organizationId).some(id => id !== userId)) refuse('审批人不能只有自己')
        // They read all that it says.
        const isColleague = staff.colleagues(userId)
        for (const [list, whom] of [
          [approvers, '审批人'],
          [copies, '抄送人'],
        ] as const) {
          if (new Set(list.map(({ id }) => id)).size < list.length) refuse('审批人或抄送人重复')
          // Forms begin with the last chain: its place tells whom to take out.
          const at = appointed ? -1 : list.findIndex(it => !isColleague(it.id, it.organizationId))
          if (at >= 0) refuse(`第${at + 1}位${whom}已不在组织机构中，请重新选择`)
        }
        return {
          auditProcessId: nextId(store),
          isSequence: together ? (0 as const) : (1 as const),
          steps: [...people.map(stepOf(organizationId)), ...copies.map(stepOf(organizationId, true))],
          status: pending,
          turn: [],
          acted: [],
          copied: [],
        }
      }

      /** The step by which this person may act now: their own, or that of somebody who has left. */
      const stepFor = (record: Record_, userId: number) => {
        const open = record.steps.filter(step => step.result === 3)
        return (
          open.find(step => step.userId === userId && isThere(step)) ??
          (record.turn.includes(userId) ? open.find(step => !isThere(step)) : undefined)
        )
      }

      /** Who may act now may be others than before. */
      const renew = (record: Record_) => {
        if (turnOf(record.steps, record).join() === record.turn.join()) return
        const now = advance(record)
        const lost = record.turn.filter(userId => !it.maySee(now, userId))
        if (lost.length) notices.withdraw(record.id, lost)
        notices.touch(record.id)
      }
      const subject: (typeof subjects)[number] = {
        waitingFor: userIds =>
          records.ids({ turn: { has: userIds } } as Where<T & Decided>).map(id => () => {
            const record = records.get(id)
            if (record?.turn.length) atomic(() => renew(record))
          }),
        moved(userId) {
          const named = records.find({ steps: { has: userId }, status: pending } as Where<T & Decided>)
          // A new manager takes over what others stand in for.
          const peers = staff
            .organizationsOf(userId)
            .flatMap(({ id }) =>
              standIns(id).includes(userId) ? [...standIns(id), ...staff.overseers(id).userIds] : [],
            )
          const standing = records
            .find({ turn: { has: [userId, ...peers] } } as Where<T & Decided>)
            .filter(({ id }) => !named.some(record => record.id === id))
          for (const record of [...named, ...standing]) renew(record)
        },
      }
      subjects.push(subject)
      if (endsWithPlace)
        staff.whenLeaving(`what waits of each ${name}`, ({ userId, organizationId }) => {
          for (const record of records.find({ userId, organizationId, status: pending } as Where<T & Decided>)) {
            if (!endsWithPlace(record)) continue
            const { turn } = record
            tell(turn, it.end(record), 'ended')
          }
        })
      // Together with the departure: a server that stops right after it would leave what waits for them to nobody.
      staff.whenLeaving(`each ${name} that waits for them`, ({ userId }) => subject.moved(userId))

      const it = {
        records,

        file: (record: T & Pick<Decided, 'userId' | 'organizationId'>, chain: Chain): Record_ =>
          atomic(() => {
            const filed = { ...record, ...trailOf(chain, record) } as T & Decided
            check?.(filed)
            return advance(records.add(filed))
          }),

        /** The same record once more, with a new trail. */
        restart: (record: Record_, chain: Chain, changes: Partial<T> = {}): Record_ =>
          atomic(() =>
            advance(records.change(record.id, { ...changes, ...trailOf(chain, record) } as Partial<T & Decided>)),
          ),

        decide: (id: unknown, userId: number, answer: Answer, decision: Decision = {}): Record_ =>
          atomic(() => {
            const record = records.get(id) ?? refuse('审批不存在', codes.notFound)
            const { auditProcessId, auditOpinion } = decision
            const isOld = auditProcessId !== undefined && Number(auditProcessId) !== record.auditProcessId
            if (record.status !== pending || isOld) refuse('该申请已处理')
            const step = stepFor(record, userId)
            if (!step) {
              const own = record.steps.filter(it => it.userId === userId && !it.isCopy)
              if (own.some(({ result }) => result === 0)) refuse('尚未轮到您审批')
              return own.some(({ result }) => result !== 3) ? refuse('您已审批') : refuse('权限不足', codes.noRight)
            }
            const lack = lacks?.(record, step)
            if (lack) refuse(lack)
            const steps = record.steps.map(it =>
              it === step
                ? { ...it, userId, result: answer, time: getDate(), ...(auditOpinion ? { opinion: auditOpinion } : {}) }
                : it,
            )
            const acted = [...new Set([...record.acted, userId])]
            const goesOn = answer === passed && steps.some(it => !it.isCopy && it.result !== passed)
            if (goesOn) {
              notices.touch(record.id, record.userId)
              return advance(change(record, { steps, acted, turn: turnOf(steps, record) }))
            }
            if (answer === passed && awaits?.({ ...record, steps })) {
              const managers: Step = {
                id: nextId(store),
                userId: nobodyYet,
                organizationId: record.organizationId,
                result: 0,
              }
              notices.touch(record.id, record.userId)
              return advance(
                change(record, {
                  steps: [...steps.filter(({ isCopy }) => !isCopy), managers, ...steps.filter(({ isCopy }) => isCopy)],
                  acted,
                  turn: [],
                }),
              )
            }
            // Who has left since it was filed reads nothing of it.
            const reads = (it: Step) => !!it.isCopy && answer === passed && isThere(it)
            const copies = steps.filter(reads).map(it => it.userId)
            const told = steps.map(it => (reads(it) ? { ...it, result: passed as Answer, time: getDate() } : it))
            const decided = change(record, { steps: told, acted, turn: [], copied: copies, status: answer })
            if (answer === passed) {
              check?.(decided)
              effect?.(decided, userId, decision)
            } else refused?.(decided, userId)
            const result = records.get(record.id)!
            notices.touch(record.id)
            tell(outlives?.(result) ?? [record.userId], result, 'decided')
            tell(copies, result, 'copied')
            return result
          }),

        /** Others answer for it from now on, or without any the managers: whoever hasn't decided yet makes way for those of them who haven't either. */
        appoint(record: Record_, named: Person[]): Record_ {
          if (record.status !== pending) return record
          const people = named.length ? named : [{ id: nobodyYet }]
          const done = record.steps.filter(step => !step.isCopy && step.result === passed)
          const asked = people.filter(({ id }) => !done.some(step => step.userId === id))
          // Who has agreed already does so once more, rather than nobody. Who was asked before may do it for another company now.
          const waiting = (asked.length ? asked : people.slice(0, 1)).map(person =>
            stepOf(record.organizationId)(person),
          )
          notices.touch(record.id)
          return advance(
            change(record, { steps: [...done, ...waiting, ...record.steps.filter(({ isCopy }) => isCopy)] }),
          )
        },

        /** Keeps what a step has to bring before it can agree. */
        prove(id: unknown, userId: number, proof: number) {
          const record = records.get(id) ?? refuse('审批不存在', codes.notFound)
          if (record.status !== pending) refuse('该申请已处理')
          const step = stepFor(record, userId) ?? refuse('尚未轮到您审批')
          change(record, { steps: record.steps.map(it => (it === step ? { ...it, proof } : it)) })
        },

        withdraw: (id: unknown, userId: number): Record_ =>
          atomic(() => {
            const record = records.get(id) ?? refuse('审批不存在', codes.notFound)
            if (record.userId !== userId) refuse('权限不足', codes.noRight)
            if (record.status !== pending) refuse('该申请已处理')
            notices.touch(record.id)
            return change(record, { status: withdrawn, turn: [] })
          }),

        /** The office takes it back: its time has come and gone. */
        end(record: Record_) {
          notices.touch(record.id)
          return change(record, { status: ended, turn: [] })
        },

        urge(id: unknown, userId: number) {
          const record = records.get(id) ?? refuse('审批不存在', codes.notFound)
          if (record.userId !== userId) refuse('权限不足', codes.noRight)
          if (record.status !== pending) refuse('该申请已处理')
          tell(record.turn, record, 'urged')
        },

        /** Who filed it, decides or reads along; the managers of its organization. The office's own matters stay there when somebody leaves. */
        maySee: (record: Record_, userId: number) =>
          (record.userId === userId && !(outlives && staff.leftBy(userId).includes(record.organizationId!))) ||
          record.steps.some(
            step => step.userId === userId && isThere(step) && (!step.isCopy || record.status === passed),
          ) ||
          record.turn.includes(userId) ||
          (record.organizationId !== null &&
            staff.rolesOf(userId, record.organizationId).some(role => managers.includes(role))),

        /** The trail as pages read it. */
        trail: (record: Record_, userId: number) => ({
          id: record.auditProcessId,
          isSequence: record.isSequence,
          auditProcessDetails: record.steps.map(step => {
            const account = staff.accounts.get(step.userId)
            const [name, avatar] = [account?.name ?? (step.userId === nobodyYet ? '管理员' : ''), account?.avatar ?? '']
            return {
              id: step.id,
              userId: step.userId,
              type: step.isCopy ? 2 : 1,
              // Where all act together nobody is waited for in particular.
              result: step.result === 3 && !record.isSequence ? 0 : step.result,
              isMe:
                stepFor(record, userId) === step || (step.userId === userId && (step.result !== 3 || isThere(step)))
                  ? 1
                  : 0,
              ...(step.opinion ? { auditOpinion: step.opinion } : {}),
              updateTime: step.time ?? '',
              exectorName: name,
              avatar,
              auditName: name,
              auditAvatar: avatar,
            }
          }),
        }),

        /**
         * Proposals to change such records once they have passed, each decided by a chain of its own. What stood before
         * stays as a version; `applied` says what the record becomes, which by then may have moved on.
         */
        changes<Proposal extends object>(
          title: string,
          how: Subject<Proposal & { objectId: number }> & {
            many?: boolean
            applied(record: Record_, proposal: Stored<Proposal & { objectId: number } & Decided>): Partial<T>
          },
        ) {
          const versions = kind<{ objectId: number; userId: number; time: string; content: T }>(
            store,
            `${name} version`,
            ['objectId'],
          )
          const proposals = decisions.chain<Proposal & { objectId: number }>(
            `${name} change`,
            ['objectId status', 'organizationId', 'pmProjectId'],
            {
              ...how,
              passed(proposal, by, decision) {
                const record = records.get(proposal.objectId) ?? refuse('记录不存在', codes.notFound)
                versions.add({ objectId: record.id, userId: record.userId, time: getDate(), content: record })
                records.change(record.id, {
                  ...how.applied(record, proposal),
                  changedBy: proposal.userId,
                  revision: (record.revision ?? 0) + 1,
                } as Partial<T & Decided>)
                how.passed?.(proposal, by, decision)
              },
            },
          )
          const waiting = (objectId: number) =>
            proposals.records.first({ objectId, status: pending } as Where<Proposal & { objectId: number } & Decided>)
          return {
            ...proposals,
            waiting,
            /** `revision` is the one that the proposal was written over: it mustn't undo what has passed since. */
            propose(
              record: Record_,
              proposal: Proposal & Pick<Decided, 'userId' | 'organizationId'>,
              chain: Chain,
              revision = record.revision ?? 0,
            ) {
              if (record.status !== passed) refuse('尚未通过审批，无法变更')
              if (!how.many && waiting(record.id)) refuse(`当前${title}变更处于审批中状态！`)
              if (revision !== (record.revision ?? 0)) refuse(`${title}已有新变更，请核对后提交`)
              return proposals.file({ ...proposal, objectId: record.id }, chain)
            },
            /** What the record said before each change, the newest first. */
            versions: (objectId: number, most?: number) => versions.find({ objectId }, '-id', most),
            /** Whose change or earlier version it is. */
            subjectOf: (id: number) => (proposals.records.get(id) ?? versions.get(id))?.objectId,
          }
        },

        /** How this person stands to it, for cards and buttons: as they decided, or others for them; 4 when nothing is left to them. */
        standing(record: Record_, userId: number) {
          if (record.status === pending && stepFor(record, userId)) return pending
          const own = record.steps.findLast(
            step => step.userId === userId && !step.isCopy && (step.result === 1 || step.result === 2),
          )
          return own?.result ?? (record.status === passed || record.status === rejected ? record.status : ended)
        },
      }
      return it
    },
  }
  return decisions
}

export type Decisions = ReturnType<typeof openDecisions>
