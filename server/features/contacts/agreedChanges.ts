import type { OrganizationId, RecordId, UserId } from '~/model/records/ids'
import { departure, entry, regular, transfer } from '~/model/rules/applicationTypes'
import { formatDate } from '~/model/rules/dates'
import { noDepartment } from '~/model/rules/departmentTree'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { chosenIn, dayIn, type Filed, paramOf } from '../../core/decisions/applicationEffects'
import { kind } from '../../core/data/records'
import type { Office } from '../../core/office'
import type { Membership } from '../../core/people/membership'

/** An approved entry, regularisation, transfer or departure, until its day. */
export interface Change {
  type: number
  date: string
  applicationId: number
  userId: UserId
  organizationId: OrganizationId
  approvers: number[]
  /** An entry to which somebody agreed who may let people in; they may hold another post on its day. */
  isGranted?: boolean
  /** An entry of somebody who works for another company: nobody takes them from there unasked. */
  offeredTo?: UserId
  offeredUntil?: string
  /** They have asked to join: it waits for its day alone. */
  isAccepted?: boolean
  /** Whom an entry has let in; those of earlier versions don't say it. */
  entered?: UserId
  /** The departure that it put off, or brought forward: it holds again if this one is taken back. */
  replaced?: Change
  /** Their place before it took effect, on which day, and the requests for another one that it has ended: until midnight it can be put back. */
  was?: Membership & { on: string; asked?: RecordId[] }
  became?: Membership
  status: number
}

const days: Record<number, string> = {
  [entry]: 'joinDate',
  [regular]: 'toRegularWorker',
  [transfer]: 'transferDate',
  [departure]: 'leaveOfficeDate',
}
/** The day for which it was filed. */
export const filedDay = (application: Filed) => dayIn(application, days[application.applicationType])

/** What approved applications say of who works where. */
export const openAgreedChanges = ({ staff, store, notices, scheduledJobs }: Office) => {
  const changes = kind<Change>(store, 'staff change', [
    'status date',
    'offeredTo organizationId',
    'entered',
    'applicationId',
    'userId organizationId',
  ])
  const applications = kind<Filed>(store, 'application')
  const { departments } = staff

  const tell = (organizationId: OrganizationId, name: string, userIds = staff.deciders(organizationId).userIds) =>
    notices.send(userIds, {
      typeCode: 'NOTICE',
      name,
      asks: false,
      approvalType: noticeTypes.news,
      organizationId,
      params: { createTime: Date.now() },
    })

  /** Earlier forms sent names alone: only one that is there once says who is meant. */
  const only = <T>(found: T[]) => (found.length === 1 ? found[0] : undefined)
  /** `null`: directly under the organization; `undefined`: there is no such department. */
  const departmentIn = (application: Filed, code: string) => {
    const [organizationId, name, id] = [
      application.organizationId!,
      paramOf(application, code),
      chosenIn(application, code),
    ]
    if (name === noDepartment) return null
    const found = id ? departments.get(id) : only(departments.find({ organizationId, name }))
    return found?.organizationId === organizationId ? found.id : undefined
  }
  const superiorIn = (application: Filed, code: string) => {
    const [people, name, id] = [
      staff.people(application.organizationId!),
      paramOf(application, code),
      chosenIn(application, code),
    ]
    return (
      id
        ? people.find(({ userId }) => userId === id)
        : name
          ? only(people.filter(({ account }) => account.name === name))
          : undefined
    )?.userId
  }

  return {
    changes,
    applications,
    today: () => formatDate(new Date(scheduledJobs.now())),
    tell,
    departmentIn,
    superiorIn,
    /** What an approval couldn't settle is left to the managers. */
    leaveOpen(application: Filed, event: string, { department, superior }: { department: string; superior: string }) {
      for (const [code, found, what] of [
        [department, departmentIn, '部门'],
        [superior, superiorIn, '直属上级'],
      ] as const) {
        const name = paramOf(application, code)
        if (name && found(application, code) === undefined)
          tell(application.organizationId!, `${event}，但未找到${what}“${name}”，请手动设置`)
      }
    },
    /** Any colleague may be named as approver: only managers and HR settle who works where. */
    letsIn: (organizationId: OrganizationId) => (id: number) =>
      staff.runs(id, organizationId)(organizationId) ||
      staff.rolesOf(id, organizationId).includes('ROLE_HUMAN_MANAGER'),
  }
}
export type AgreedChanges = ReturnType<typeof openAgreedChanges>
