import type { OrganizationId, UserId } from '~/model/records/ids'
import { type Answer, ended, inTurn, passed, pending, rejected } from '~/model/rules/decisionStates'
import type { Store } from '../data/database'
import { nextId } from '../data/records'
import { peopleManagers, type Staff } from '../people/staff'
import { refuse } from '../refusal'

/** A person in a chain. */
export interface Step {
  id: number
  userId: UserId
  organizationId: OrganizationId | null
  isCopy?: boolean
  result: typeof pending | typeof inTurn | Answer
  opinion?: string
  time?: string
  /** What this step itself had to bring, such as a signature. */
  proof?: number
}

/** A step that any manager may take. */
const nobodyYet = 0

/** What a chain keeps in its record. */
export interface Decided {
  userId: UserId
  organizationId: OrganizationId | null
  status: number
  /** Another one for each start: an answer to an earlier trail counts nothing. */
  auditProcessId: number
  isSequence: 0 | 1
  steps: Step[]
  /** Who may act now, for lists; as `acted` and `copied` are. */
  turn: UserId[]
  acted: UserId[]
  copied: UserId[]
  /** Another one when a change passes, or something in it is finished: what was written over an earlier one may undo that. */
  revision?: number
}
/** Is it up to them now? */
export const isNext = ({ turn }: Pick<Decided, 'turn'>, userId: UserId) => turn.includes(userId)

type Filer = Pick<Decided, 'userId' | 'organizationId'>

export interface Person {
  id: number
  organizationId?: OrganizationId | null
}

export interface Chain {
  approvers: Person[]
  copies?: Person[]
  /** All at once, in any order. */
  together?: boolean
  /** By the record, not by whoever files: its people may work elsewhere. */
  appointed?: boolean
}

interface Rules {
  /** Nobody grants it to themselves alone, as long as somebody else may decide. */
  byOthers?: boolean
  /** The office's own matter: it stays there, wherever its people work. */
  isOffices?: boolean
}

/** Who may act in a chain, and in which order. */
export const openSteps = ({ store, staff }: { store: Store; staff: Staff }, { byOthers, isOffices }: Rules) => {
  /** Whose people step in for an approver who has left. */
  const standIns = (organizationId: OrganizationId | null) =>
    organizationId ? staff.deciders(organizationId).userIds : staff.holders(undefined, ...peopleManagers)
  const { isThere } = staff

  const decidersFor = ({ userId }: Pick<Filer, 'userId'>, organizationId: OrganizationId | null) => {
    const found = standIns(organizationId)
    const others = byOthers ? found.filter(id => id !== userId) : []
    return others.length ? others : found
  }
  /** It stays its company's matter, wherever those who decide on it work. */
  const officeOf = (step: Step, { organizationId }: Filer) => organizationId ?? step.organizationId

  const stepOf = (
    { id, organizationId: home }: Person,
    organizationId: OrganizationId | null,
    isCopy = false,
  ): Step => {
    const place = [home, organizationId].find(place => place && staff.membership(id, place)) ?? null
    return { id: nextId(store), userId: id, organizationId: place, result: pending, ...(isCopy ? { isCopy } : {}) }
  }

  const it = {
    isThere,

    /** Who may act now. */
    decidersNow: (steps: Step[], filer: Filer) => [
      ...new Set(
        steps.flatMap(step =>
          step.result !== inTurn ? [] : isThere(step) ? [step.userId] : decidersFor(filer, officeOf(step, filer)),
        ),
      ),
    ],
    /** The same steps, with those open whose time has come. */
    nextOpened({ steps, isSequence }: Pick<Decided, 'steps' | 'isSequence'>) {
      const waiting = steps.filter(step => !step.isCopy && step.result === pending)
      const isOpen = steps.some(step => step.result === inTurn)
      const next = !isSequence ? waiting : isOpen ? [] : waiting.slice(0, 1)
      return steps.map(step => (next.includes(step) ? { ...step, result: inTurn as typeof inTurn } : step))
    },

    /** The step of each; without anybody the managers decide. */
    stepsFor: (people: Person[], organizationId: OrganizationId | null) =>
      (people.length ? people : [{ id: nobodyYet }]).map(person => stepOf(person, organizationId)),

    /** What a record keeps at the start of a chain. */
    newTrail({ approvers, copies = [], together, appointed }: Chain, filer: Filer): Omit<Decided, keyof Filer> {
      const { userId, organizationId } = filer
      if (!approvers.length && !decidersFor(filer, organizationId).length) refuse('请选择审批人')
      const isAlone = !!approvers.length && approvers.every(({ id }) => id === userId)
      if (byOthers && isAlone && standIns(organizationId).some(id => id !== userId))
        refuse('请至少选择一位本人以外的审批人')
      // They read all that it says.
      for (const list of [approvers, copies]) {
        if (new Set(list.map(({ id }) => id)).size < list.length) refuse('审批人或抄送人重复')
        if (!appointed) staff.refuseGone(userId, list)
      }
      return {
        auditProcessId: nextId(store),
        isSequence: together ? 0 : 1,
        steps: [
          ...it.stepsFor(approvers, organizationId),
          ...copies.map(person => stepOf(person, organizationId, true)),
        ],
        status: pending,
        turn: [],
        acted: [],
        copied: [],
      }
    },

    /** The step by which this person may act now: their own, or that of somebody who has left. */
    stepOpenTo(userId: UserId, record: Pick<Decided, 'steps' | 'turn' | keyof Filer>) {
      const open = record.steps.filter(step => step.result === inTurn)
      const standsInFor = (step: Step) => !isThere(step) && it.decidersNow([step], record).includes(userId)
      return (
        open.find(step => step.userId === userId && isThere(step)) ??
        (isNext(record, userId) ? open.find(standsInFor) : undefined)
      )
    },

    /** The step by which somebody acts now, else the last of their own. */
    stepOf: (record: Decided, userId: UserId) =>
      (record.status === pending ? it.stepOpenTo(userId, record) : undefined) ??
      record.steps.findLast(step => step.userId === userId && !step.isCopy),

    /** For whom this person takes a step: who stands in may read it later as long as they are there. */
    actsFor(userId: UserId, step: Step, filer: Filer) {
      const organizationId = officeOf(step, filer)
      return !organizationId || (step.userId === userId && isThere(step))
        ? step.organizationId
        : (staff.deciders(organizationId).organizationId ?? organizationId)
    },

    /** Who agrees does so for all that would come to them next, such as their own turn after that of somebody who has left. */
    agreed(userId: UserId, record: Decided, own: Partial<Step>): Step[] {
      const steps = it.nextOpened(record)
      const next = it.stepOpenTo(userId, { ...record, steps, turn: it.decidersNow(steps, record) })
      if (!next) return record.steps
      const organizationId = it.actsFor(userId, next, record)
      const taken = steps.map(step => (step === next ? { ...step, ...own, organizationId } : step))
      return it.agreed(userId, { ...record, steps: taken }, own)
    },

    /** Who filed it, decides or reads along; the managers of its organization. The office's own matters stay there when somebody leaves. */
    maySee: (record: Decided, userId: UserId) =>
      (record.userId === userId && !(isOffices && staff.leftBy(userId).includes(record.organizationId!))) ||
      record.steps.some(
        step =>
          step.userId === userId &&
          isThere(step) &&
          // What went out to them stays theirs, also when it is taken back.
          (!step.isCopy || record.status === passed || record.copied.includes(userId)),
      ) ||
      !!it.stepOpenTo(userId, record) ||
      (record.organizationId !== null &&
        staff.rolesOf(userId, record.organizationId).some(role => peopleManagers.includes(role))),

    /** How this person stands to it, for cards and buttons: as they decided, or others for them; 4 when nothing is left to them. */
    standing(record: Decided, userId: UserId) {
      if (record.status === pending && it.stepOpenTo(userId, record)) return pending
      const own = record.steps.findLast(
        step => step.userId === userId && !step.isCopy && (step.result === passed || step.result === rejected),
      )
      // Asked together with others, one of whom has refused: they have decided nothing.
      const isLeftOut = record.steps.some(step => step.userId === userId && step.result === inTurn && isThere(step))
      const isDecided = (record.status === passed || record.status === rejected) && !isLeftOut
      return own?.result ?? (isDecided ? record.status : ended)
    },

    /** The trail as pages read it. */
    trail: (record: Decided, userId: UserId) => ({
      id: record.auditProcessId,
      isSequence: record.isSequence,
      auditProcessDetails: record.steps.map(step => {
        const account = staff.accounts.get(step.userId)
        const [name, avatar] = [
          account ? staff.nameOf(step.userId) : step.userId === nobodyYet ? '管理员' : '',
          account?.avatar ?? '',
        ]
        const isOpen = record.status === pending && !step.isCopy && [pending, inTurn].some(it => it === step.result)
        // Nobody shall look for somebody who has left.
        const decider = account && isOpen && !isThere(step) ? `管理员（代${name}）` : name
        const isOwn = step.userId === userId && (step.result !== inTurn || isThere(step))
        return {
          id: step.id,
          userId: step.userId,
          type: step.isCopy ? 2 : 1,
          // Where all act together nobody is waited for in particular.
          result: step.result === inTurn && !record.isSequence ? pending : step.result,
          isMe: isOwn || it.stepOpenTo(userId, record) === step ? 1 : 0,
          ...(step.opinion ? { auditOpinion: step.opinion } : {}),
          updateTime: step.time ?? '',
          exectorName: decider,
          avatar,
          auditName: decider,
          auditAvatar: avatar,
        }
      }),
    }),
  }
  return it
}
