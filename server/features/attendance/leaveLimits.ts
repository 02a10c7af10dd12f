import type { OrganizationId, UserId } from '~/model/records/ids'
import type { LeaveQuota } from '~/model/records/staff'
import { leave } from '~/model/rules/applicationTypes'
import { options } from '~/model/rules/applicationForms'
import { passed, pending } from '~/model/rules/decisionStates'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { Office } from '../../core/office'
import { type Kind, kind, type Stored } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import type { Days } from './workedDays'

type Quota = LeaveQuota & { userId: UserId; organizationId: OrganizationId; year: number; leaveType: number }

/** Nobody files more leave than their company grants them in a calendar year. */
export const limitLeave = (
  { store, staff, applicationEffects }: Pick<Office, 'store' | 'staff' | 'applicationEffects'>,
  applications: Kind<Filed>,
  days: Days,
) => {
  const quotas = kind<Quota>(store, 'leave quota')

  const typeOf = (application: Filed) => Number(paramOf(application, 'leaveType')) - 1
  const limitIn = (year: number, application: Filed) => {
    const { userId, organizationId } = application
    const [quota] = quotas.find(
      { userId, organizationId: organizationId!, leaveType: typeOf(application), year: { to: year } },
      '-year',
    )
    return quota?.isLimit ? quota : undefined
  }
  const yearOf = (date: string) => Number(date.slice(0, 4))

  /** Day by day. */
  const takenOn = ({ userId, organizationId, ...application }: Filed, inDays: boolean) => {
    const [from, to] = ['startDate', 'endDate'].map(code => Number(paramOf(application, code)))
    const { id: applicationId } = application as Partial<Stored<Filed>>
    return days
      .leaveDays({ applicationId, userId, organizationId: organizationId!, from, to })
      .map(({ date, taken, length }) => ({ date, taken: taken / (inDays ? length : 60) }))
  }
  const takenIn = (year: number, inDays: boolean, application: Filed) =>
    takenOn(application, inDays).reduce((sum, { date, taken }) => (yearOf(date) === year ? sum + taken : sum), 0)

  const round = (amount: number) => Math.round(amount * 10) / 10
  staff.leaveTaken = (userIds, organizationId, year) => {
    const filed = new Map<UserId, Filed[]>()
    // As one of several ways no index leads to leave: the database would go through everybody's.
    const isTaken = { applicationType: leave, status: [pending, passed] }
    for (const application of applications.find({ userId: userIds, organizationId, either: [isTaken] })) {
      const { userId } = application
      const [from, to] = ['startDate', 'endDate'].map(code =>
        new Date(Number(paramOf(application, code))).getFullYear(),
      )
      if (from <= year && to >= year) filed.set(userId, [...(filed.get(userId) ?? []), application])
    }
    return (userId, { leaveType, inDays }) =>
      round(
        (filed.get(userId) ?? [])
          .filter(other => typeOf(other) === leaveType)
          .reduce((sum, other) => sum + takenIn(year, inDays, other), 0),
      )
  }

  applicationEffects.on(leave, {
    check(application) {
      const { userId, organizationId } = application
      // What was filed within the limit may pass when it has changed.
      if ('id' in application || !organizationId) return
      const leaveType = typeOf(application)
      const [first, last] = ['startDate', 'endDate'].map(code =>
        new Date(Number(paramOf(application, code))).getFullYear(),
      )
      for (let year = first; year <= last; year++) {
        const quota = limitIn(year, application)
        if (!quota) continue
        const inDays = quota.leaveUnit === 1
        const own = takenIn(year, inDays, application)
        const wanted = round(own + staff.leaveTaken([userId], organizationId, year)(userId, { leaveType, inDays }))
        const unit = inDays ? '天' : '小时'
        if (own && wanted > Number(quota.duration))
          refuse(
            `超出${year}年${options['请假类型'][leaveType]}限额：共${Number(quota.duration)}${unit}，连同本次已申请${wanted}${unit}`,
          )
      }
    },
  })
}
