import { byShifts, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { closesAt, dutyOf } from '~/model/rules/attendance/requiredWork'
import { judge } from '~/model/rules/attendance/lateAndAbsent'
import { dayAfter } from '~/model/rules/dayMinutes'
import { formatDate, timestampToDateTimeString } from '~/model/rules/dates'
import { punched } from '~/model/rules/attendance/attendanceCodes'
import { noticeTypes, reminderKinds } from '~/model/rules/noticeTypes'
import type { Span } from '../../core/jobs/scheduledJobs'
import type { Office } from '../../core/office'
import type { KeptRule, Rules } from './storedRules'

const momentText = (time: number) => {
  const [, month, day, clock] = timestampToDateTimeString(time).split(/[- ]/)
  return `${Number(month)}月${Number(day)}日${clock.slice(0, 5)}`
}

/** Nobody could clock while the office was closed: the managers read that nobody suffers for it. */
export const tellOutages = (
  { scheduledJobs, notices, staff, calendar }: Pick<Office, 'scheduledJobs' | 'notices' | 'staff' | 'calendar'>,
  rules: Rules,
) => {
  /** Somebody's punch was due then. */
  const wasMissed = (rule: KeptRule, closure: Span) => {
    const last = formatDate(new Date(closure.to))
    for (let date = dayAfter(formatDate(new Date(closure.from)), -1); date <= last; date = dayAfter(date)) {
      const planned = new Set(rules.schedule.between(rule.id, date, date).map(({ shiftId }) => shiftId))
      const shifts =
        rule.clockType === byShifts ? rule.clockShifts.filter(({ id }) => planned.has(Number(id))) : [undefined]
      for (const schedule of shifts) {
        const duty = dutyOf(date, rule, { calendar, schedule })
        const clocked = { punches: [], applications: [], closures: [closure] }
        const details = duty ? judge(duty, clocked, closesAt(duty)).details : []
        if (
          details.some(
            it =>
              (it.span.mustIn && it.in.result === punched.notNeeded) ||
              (it.span.mustOut && it.out.result === punched.notNeeded),
          )
        )
          return true
      }
    }
    return false
  }

  scheduledJobs.at('punches that a closed office missed', {
    ends: true,
    sinceClosing: true,
    *run(span) {
      for (const closure of scheduledJobs.closedBetween(span.from, span.to).filter(({ to }) => to > span.from)) {
        const [from, to] = [closure.from, closure.to].map(momentText)
        for (const { id: organizationId } of staff.organizations.find())
          yield () => {
            if (rules.of(organizationId).some(rule => rule.clockType !== outOfOffice && wasMissed(rule, closure)))
              notices.send(staff.inCharge(organizationId, 'ROLE_PERSONNEL_MANAGER'), {
                typeCode: 'NOTICE',
                approvalType: noticeTypes.clock,
                operateType: reminderKinds.closure,
                name: `办公系统在${from}至${to}停机，期间未能打卡的按无需打卡处理`,
                asks: false,
                organizationId,
              })
          }
      }
    },
  })
}
