import type { ApplicationDetails } from '~/model/records/applications'
import type { UserId } from '~/model/records/ids'
import { nowText } from '~/model/rules/dates'
import type { Param } from '~/model/rules/templateFields'
import type { Decided } from './whoDecides'
import type { Stored } from '../data/records'

/** An application as the office keeps it. */
export interface Application extends ApplicationDetails {
  name: string
  code: string
  applicationType: number
  jobCategory: number
  projectId: number
  createTime: string
  params: Param[]
  attachments: { id: number; url: string; name: string; fileName: string; contentType: string; size: number }[]
  meetingRoomId?: number
  clockTimeIntervalId?: number
  /** Of a re-clock: the day of its shift. */
  clockDate?: string
  endedAt?: number
}
export type Filed = Application & Decided
/** As it arrives, before anybody is asked. */
export type Sent = Application & Pick<Decided, 'userId' | 'organizationId'>

interface Effect {
  /** What the office knows itself, whatever the phone has written. */
  fill?(application: Sent): Partial<Application>
  /** From this moment on nobody can agree to it any more: what still waits then is taken back. */
  until?(application: Filed): string
  /** Refuses what can't be done; asked when it is filed, and again before it takes effect. */
  check?(application: Filed): void
  /** Those who agreed may not grant it: a manager has to agree, too. */
  awaits?(application: Filed): boolean
  /** In the transaction of the last approval: a refusal undoes that, and the approver reads why. */
  apply?(application: Stored<Filed>, by: UserId): void
  /** Its day isn't over yet: it takes effect later. */
  isUnderWay?(application: Stored<Filed>): boolean
  /** Hours that pay and limits count of it. */
  countedHours?(application: Stored<Filed>): number | undefined
  /** Taken back today, it ends at that moment, not with the day. */
  endsAtOnce?(application: Stored<Filed>): boolean
  /** How what has been agreed is taken back, as long as it may; a refusal leaves all as it is. What was under way answers what is left of it. */
  recall?(application: Stored<Filed>, by: UserId): (() => Partial<Application> | void) | undefined
  /** Who may do so; without it only whoever filed it. */
  mayRecall?(application: Stored<Filed>, by: UserId): boolean
}

/** What the approval of an application does, by its type: each feature says it for its own. */
export const openApplicationEffects = () => {
  const effects = new Map<number, Effect[]>()
  const of = (type: number) => effects.get(type) ?? []
  const mayRecall = (application: Stored<Filed>, by: UserId) => {
    const own = of(application.applicationType).filter(({ recall }) => recall)
    const may = own.map(effect => effect.mayRecall?.(application, by) ?? application.userId === by)
    return !!may.length && may.every(Boolean)
  }
  return {
    on(type: number, effect: Effect) {
      effects.set(type, [...of(type), effect])
    },
    fill: (application: Sent): Sent =>
      of(application.applicationType).reduce((filled, { fill }) => ({ ...filled, ...fill?.(filled) }), application),
    /** Those that end by themselves if nobody decides in time. */
    timed: () => [...effects].filter(([, all]) => all.some(({ until }) => until)).map(([type]) => type),
    isOver: (application: Filed) =>
      of(application.applicationType).some(({ until }) => until && until(application) <= nowText()),
    check: (application: Filed) => of(application.applicationType).forEach(({ check }) => check?.(application)),
    awaits: (application: Filed) => of(application.applicationType).some(({ awaits }) => awaits?.(application)),
    apply: (application: Stored<Filed>, by: UserId) =>
      of(application.applicationType).forEach(({ apply }) => apply?.(application, by)),
    isUnderWay: (application: Stored<Filed>) =>
      of(application.applicationType).some(({ isUnderWay }) => isUnderWay?.(application)),
    endsAtOnce: (application: Stored<Filed>) =>
      of(application.applicationType).some(({ endsAtOnce }) => endsAtOnce?.(application)),
    countedHours: (application: Stored<Filed>) =>
      of(application.applicationType).find(({ countedHours }) => countedHours)?.countedHours!(application),
    mayRecall,
    recall(application: Stored<Filed>, by: UserId) {
      const all = mayRecall(application, by)
        ? of(application.applicationType).flatMap(({ recall }) => recall?.(application, by) ?? [])
        : []
      if (!all.length) return
      return () => {
        const left = all.map(undo => undo()).filter(it => it !== undefined)
        return left.length ? (Object.assign({}, ...left) as Partial<Application>) : undefined
      }
    },
  }
}

/** The value of a field, "" when it isn't there. */
export const paramOf = ({ params }: Pick<Application, 'params'>, code: string) =>
  params.find(param => param.code === code)?.value ?? ''
/** Days travel as their ms in UTC. */
export const dayIn = (application: Pick<Application, 'params'>, code: string) => {
  const sent = Number(paramOf(application, code))
  return sent ? new Date(sent).toISOString().slice(0, 10) : undefined
}
/** The person or department that was chosen in a field; earlier forms sent the name alone. */
export const chosenIn = ({ params }: Pick<Application, 'params'>, code: string) =>
  params.find(param => param.code === code)?.id
