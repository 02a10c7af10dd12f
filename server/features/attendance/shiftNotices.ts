import type { RecordId, UserId } from '~/model/records/ids'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate, readMoment, spokenDay } from '~/model/rules/dates'
import { noticeTypes, reminderKinds } from '~/model/rules/noticeTypes'
import { nextId } from '../../core/data/records'
import type { Office } from '../../core/office'
import type { KeptRule, Rules } from './storedRules'

/** A plan is often saved several times: so long it is one change to whoever reads of it. */
const patience = 10 * 60_000
const mostDays = 5
const far = '9999'

/** Whoever could read other shifts until now hears which days have changed; it rings for today and tomorrow. */
export const openShiftNotices = ({ store, notices }: Pick<Office, 'store' | 'notices'>, rules: Rules) => {
  const recent = new Map<string, { linkId: RecordId; until: number; before: Map<string, number> }>()

  return (rule: KeptRule & { id: number }) => {
    const today = getFormattedDate()
    const tomorrow = dayAfter(today)
    const nameOf = (shiftId: number | undefined) => {
      const shift = rule.clockShifts.find(({ id }) => Number(id) === shiftId)
      if (!shift) return '未排班'
      const hours = (shift.clockShiftTimeIntervals ?? []).map(it => `${it.clockInTime}-${it.clockOutTime}`)
      return [shift.name, ...hours].filter(Boolean).join(' ')
    }
    const planOf = (userId: UserId) =>
      new Map(rules.schedule.between(rule.id, today, far, { userId }).map(({ date, shiftId }) => [date, shiftId]))

    /** As it stands before a change; the answer tells what that has made of it. */
    return (userId: UserId) => {
      const key = `${rule.id} ${userId}`
      const known = recent.get(key)
      const last = known && known.until > Date.now() ? known : { linkId: nextId(store), before: planOf(userId) }
      return () => {
        const now = planOf(userId)
        const days = [...new Set([...last.before.keys(), ...now.keys()])]
          // A first plan for later days is found where everybody looks for it.
          .filter(date => last.before.get(date) !== now.get(date) && (last.before.has(date) || date <= tomorrow))
          .sort()
        const wasTold = 'until' in last
        if (!days.length) return void (wasTold && notices.withdraw(last.linkId, [userId]))
        const said = days.slice(0, mostDays).map(date => `${spokenDay(readMoment(date))} ${nameOf(now.get(date))}`)
        notices.send(
          [userId],
          {
            typeCode: 'NOTICE',
            approvalType: noticeTypes.clock,
            operateType: reminderKinds.shifts,
            name: `您的班次有变更：${said.join('，')}${days.length > mostDays ? `等${days.length}天` : ''}`,
            linkId: last.linkId,
            organizationId: rule.organizationId,
            asks: days[0] <= tomorrow,
            until: readMoment(`${days.at(-1)!} 23:59:59`).getTime(),
          },
          true,
        )
        recent.set(key, { ...last, until: Date.now() + patience })
      }
    }
  }
}
