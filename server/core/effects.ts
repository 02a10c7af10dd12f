import type { ApplicationDetails } from '~/model/records/applications'
import type { Param } from '~/model/rules/templates'
import type { Decided } from './decisions'
import type { Stored } from './records'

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
}
export type Filed = Application & Decided

interface Effect {
  /** Refuses what can't be done; asked when it is filed, and again before it takes effect. */
  check?(application: Filed): void
  /** In the transaction of the last approval: a refusal undoes that, and the approver reads why. */
  apply?(application: Stored<Filed>, by: number): void
}

/** What the approval of an application does, by its type: each feature says it for its own. */
export const openEffects = () => {
  const effects = new Map<number, Effect[]>()
  const of = (type: number) => effects.get(type) ?? []
  return {
    on(type: number, effect: Effect) {
      effects.set(type, [...of(type), effect])
    },
    check: (application: Filed) => of(application.applicationType).forEach(({ check }) => check?.(application)),
    apply: (application: Stored<Filed>, by: number) => of(application.applicationType).forEach(({ apply }) => apply?.(application, by)),
  }
}

/** The value of a field, "" when it isn't there. */
export const paramOf = ({ params }: Pick<Application, 'params'>, code: string) => params.find(param => param.code === code)?.value ?? ''
