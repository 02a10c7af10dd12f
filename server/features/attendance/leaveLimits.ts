import type { Duty } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import type { LeaveQuota } from '~/model/records/staff'
import { leave } from '~/model/rules/applicationTypes'
import { options } from '~/model/rules/applicationForms'
import { dayAfter, momentAt } from '~/model/rules/dayMinutes'
import { extraSpan } from '~/model/rules/attendance/requiredWork'
import { workBetween } from '~/model/rules/attendance/leaveHours'
import { formatDate } from '~/model/rules/dates'
import { passed, pending } from '~/model/rules/decisionStates'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { Office } from '../../core/office'
import { type Kind, kind } from '../../core/data/records'
import { refuse } from '../../core/refusal'
import type { Days } from './dutiesAndResults'

type Quota = LeaveQuota & { userId: UserId; organizationId: OrganizationId; year: number; leaveType: number }
const freeDay = 480

/** What a leave takes of a day's work, in hours or in parts of the day. */
const takenOf = (duty: Duty, from: number, to: number, { inDays }: { inDays: boolean }) => {
  const { spans, workDuration } = duty
  const hours = workBetween(from, to, [{ ...duty, workDuration: undefined }])
  const minutes =
    workDuration === undefined
      ? spans.reduce((sum, span) => sum + span.out - span.in, 0)
      : workDuration > 0
        ? workDuration
        : freeDay
  return inDays ? Math.min(1, (hours * 60) / minutes) : hours
}

/** What it takes of a day without set hours: a working day like others. */
const takenOfUntold = (date: string, from: number, to: number, { inDays }: { inDays: boolean }) => {
  const minutes = (Math.min(to, momentAt(dayAfter(date), 0)) - Math.max(from, momentAt(date, 0))) / 60_000
  const taken = Math.min(freeDay, Math.max(0, minutes))
  return inDays ? taken / freeDay : taken / 60
}

/** Nobody files more leave than their company grants them in a calendar year. */
export const limitLeave = (
  { store, applicationEffects }: Pick<Office, 'store' | 'applicationEffects'>,
  applications: Kind<Filed>,
  days: Days,
) => {
  const quotas = kind<Quota>(store, 'leave quota')

  const takenIn = (year: number, inDays: boolean, application: Filed) => {
    const [from, to] = ['startDate', 'endDate'].map(code => Number(paramOf(application, code)))
    const [first, last] = [from, to].map(moment => formatDate(new Date(moment)))
    let taken = 0
    // The night before may reach into the first morning.
    for (let date = dayAfter(first, -1); date <= last; date = dayAfter(date)) {
      if (Number(date.slice(0, 4)) !== year) continue
      if (days.isUntold(application.userId, application.organizationId!, date)) {
        taken += takenOfUntold(date, from, to, { inDays })
        continue
      }
      const duty = days.of(application.userId, application.organizationId!, date)?.duty
      if (duty?.spans.length && !duty.isOff && duty.spans[0].id !== extraSpan)
        taken += takenOf(duty, from, to, { inDays })
    }
    return taken
  }

  applicationEffects.on(leave, {
    check(application) {
      const { userId, organizationId } = application
      // What was filed within the limit may pass when it has changed.
      if ('id' in application || !organizationId) return
      const typeOf = (other: Filed) => Number(paramOf(other, 'leaveType')) - 1
      const leaveType = typeOf(application)
      const [first, last] = ['startDate', 'endDate'].map(code =>
        new Date(Number(paramOf(application, code))).getFullYear(),
      )
      for (let year = first; year <= last; year++) {
        const quota = quotas.find({ userId, organizationId, leaveType, year: { to: year } }, '-year')[0]
        if (!quota?.isLimit) continue
        const inDays = quota.leaveUnit === 1
        const others = applications
          .find({ userId, applicationType: leave, status: [pending, passed] })
          .filter(other => other.organizationId === organizationId && typeOf(other) === leaveType)
        const round = (amount: number) => Math.round(amount * 10) / 10
        const own = takenIn(year, inDays, application)
        const wanted = round(others.reduce((sum, other) => sum + takenIn(year, inDays, other), own))
        const unit = inDays ? '天' : '小时'
        if (own && wanted > Number(quota.duration))
          refuse(
            `超出${year}年${options['请假类型'][leaveType]}限额：共${Number(quota.duration)}${unit}，连同本次已申请${wanted}${unit}`,
          )
      }
    },
  })
}
