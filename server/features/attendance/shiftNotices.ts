import type { ClockShift } from '~/model/records/attendance'
import type { RecordId, UserId } from '~/model/records/ids'
import { byShifts } from '~/model/rules/attendance/clockTypes'
import { daysOf, weekText } from '~/model/rules/attendance/workTimesEditor'
import { dayAfter } from '~/model/rules/dayMinutes'
import { getFormattedDate, readMoment, spokenDay } from '~/model/rules/dates'
import { noticeTypes, reminderKinds } from '~/model/rules/noticeTypes'
import { nextId, type Stored } from '../../core/data/records'
import type { Telling } from '../../core/notices/notices'
import type { Office } from '../../core/office'
import type { KeptRule, Rules } from './storedRules'

/** A plan is often saved several times: so long it is one change to whoever reads of it. */
const patience = 10 * 60_000
const mostDays = 5
const far = '9999'

const hoursOf = ({ clockShiftTimeIntervals = [] }: ClockShift) =>
  clockShiftTimeIntervals.map(it => `${it.clockInTime}-${it.clockOutTime}`).join(' ')

/** Whoever could read other shifts until now hears which days have changed; it rings for today and tomorrow. */
export const openShiftNotices = ({ store, notices }: Pick<Office, 'store' | 'notices'>, rules: Rules) => {
  const recent = new Map<string, { linkId: RecordId; until: number; before: Map<string, number> }>()

  const tell = (
    userIds: Iterable<UserId>,
    { organizationId }: KeptRule,
    said: Pick<Telling, 'name' | 'asks' | 'linkId' | 'until'>,
  ) =>
    notices.send(
      userIds,
      {
        typeCode: 'NOTICE',
        approvalType: noticeTypes.clock,
        operateType: reminderKinds.shifts,
        organizationId,
        ...said,
      },
      true,
    )

  /** Other hours of a day of the week, or of a shift, to all who come by them. */
  const changedHours = (rule: Stored<KeptRule>, before: ClockShift) => {
    const now = rule.clockShifts.find(({ id }) => id === before.id)!
    if (hoursOf(now) === hoursOf(before)) return
    const today = getFormattedDate()
    const soon = [today, dayAfter(today)]
    const isPlanned = rule.clockType === byShifts
    const planned = isPlanned
      ? rules.schedule.between(rule.id, today, far).filter(({ shiftId }) => shiftId === Number(now.id))
      : []
    const people = new Set((isPlanned ? planned : rules.covered(rule)).map(({ userId }) => userId))
    const isSoon = soon.some(date => daysOf(now.week).includes(String(readMoment(date).getDay())))
    const first = new Set(
      isPlanned ? planned.flatMap(({ userId, date }) => (soon.includes(date) ? userId : [])) : isSoon ? people : [],
    )
    for (const asks of [true, false])
      tell(
        [...people].filter(userId => first.has(userId) === asks),
        rule,
        {
          name: `您的打卡时间有变更：${[now.name || weekText(now.week), hoursOf(now)].join(' ')}`,
          asks,
          linkId: Number(now.id),
          until: readMoment(`${soon[1]} 23:59:59`).getTime(),
        },
      )
  }

  const changedPlan = (rule: KeptRule & { id: number }) => {
    for (const [key, { until }] of recent) if (until < Date.now()) recent.delete(key)
    const today = getFormattedDate()
    const tomorrow = dayAfter(today)
    const nameOf = (shiftId: number | undefined) => {
      const shift = rule.clockShifts.find(({ id }) => Number(id) === shiftId)
      return shift ? [shift.name, hoursOf(shift)].filter(Boolean).join(' ') : '未排班'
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
        tell([userId], rule, {
          name: `您的班次有变更：${said.join('，')}${days.length > mostDays ? `等${days.length}天` : ''}`,
          linkId: last.linkId,
          asks: days[0] <= tomorrow,
          until: readMoment(`${days.at(-1)!} 23:59:59`).getTime(),
        })
        recent.set(key, { ...last, until: Date.now() + patience })
      }
    }
  }

  return { changedPlan, changedHours }
}
