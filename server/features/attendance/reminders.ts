import { dayAfter, minutesOf, momentAt, reclockRefusal, settingOf } from '~/model/rules/attendance'
import { formatDate, readMoment } from '~/model/rules/days'
import { daysAt } from '../../core/clock'
import type { Office } from '../../core/office'
import type { Days } from './days'
import type { Rules } from './rules'

const day = 1440

/** In time for the next punch, for days that can still be mended, and what was clocked elsewhere. */
export const remind = ({ clock, notices, staff }: Pick<Office, 'clock' | 'notices' | 'staff'>, rules: Rules, days: Days) => {
  const tell = (userIds: number[], organizationId: number, name: string) => notices.send(userIds, { typeCode: 'NOTICE', approvalType: 31, name, organizationId }, true)
  const commuting = () => rules.rules.find().filter(({ clockType }) => clockType === 1 || clockType === 3)

  clock.at('punch reminders', {
    late: 10,
    run({ from, to }) {
      const isNow = (moment: number) => moment > from && moment <= to
      const today = formatDate(new Date(to))
      for (const rule of commuting())
        for (const isIn of [true, false]) {
          const offset = Number(settingOf(rule, isIn ? 'CLOCK_IN_REMINDER' : 'CLOCK_OUT_REMINDER', '0'))
          const dates = [dayAfter(today, -1), today].filter(date =>
            rule.clockShifts.some(({ clockShiftTimeIntervals = [] }) =>
              clockShiftTimeIntervals.some(it => isNow(momentAt(date, minutesOf(isIn ? it.clockInTime : it.clockOutTime) + (isIn ? 0 : day * Number(it.clockOutNextDay ?? 0)) + offset))),
            ),
          )
          if (!dates.length) continue
          const lacking = rules.covered(rule).filter(({ userId }) =>
            dates.some(date =>
              days.of(userId, rule.organizationId, date, to)?.details.some(({ span, in: first, out: last }) => {
                const side = isIn ? first : last
                return side.time === undefined && side.result !== 7 && isNow(momentAt(date, (isIn ? span.in : span.out) + offset))
              }),
            ),
          )
          tell(lacking.map(({ userId }) => userId), rule.organizationId, isIn ? '上班打卡提醒' : '下班打卡提醒')
        }
    },
  })

  /** "0,30" is the 30th of the days' own month, "1,3" the 3rd of the next; a day that a month lacks is its last. */
  const monthToMend = (setting: string, date: string) => {
    const [later, wanted] = setting.split(',').map(Number)
    const at = readMoment(date)
    const last = new Date(at.getFullYear(), at.getMonth() + 1, 0).getDate()
    return at.getDate() === Math.min(wanted, last) ? new Date(at.getFullYear(), at.getMonth() - later, 1) : undefined
  }
  clock.at('re-clock reminders', {
    late: 600,
    run(span) {
      for (const date of daysAt('09:00', span))
        for (const rule of commuting()) {
          if (settingOf(rule, 'SPULLY_CLOCK_IN_REMINDER', '0') !== '1') continue
          const month = monthToMend(settingOf(rule, 'SPULLY_CLOCK_IN_REMINDER_DATE', '0,30'), date)
          if (!month) continue
          const [first, last] = [month, new Date(month.getFullYear(), month.getMonth() + 1, 0)].map(formatDate)
          const own = new Set(rules.covered(rule).map(({ userId }) => userId))
          const open = new Set<number>()
          for (const { userId, day: found } of days.kept(rule.organizationId, first, last))
            if (own.has(userId) && found.isNormal === 0 && !reclockRefusal(rule, found.duty.date, 0, span.to)) open.add(userId)
          tell([...open], rule.organizationId, '您有考勤异常待处理，请及时补卡')
        }
    },
  })

  clock.at('outside summary', {
    late: 600,
    run(span) {
      for (const rule of rules.rules.find().filter(({ clockType }) => clockType === 2))
        for (const date of daysAt(settingOf(rule, 'SUMMARY_REMINDER_TIME', '9:10'), span)) {
          const before = dayAfter(date, -1)
          const punches = days.punchesOutside(rule.organizationId, before, before)
          if (!punches.length) continue
          const people = new Set(punches.map(({ userId }) => userId)).size
          tell(staff.holders(rule.organizationId, 'ROLE_PERSONNEL_MANAGER'), rule.organizationId, `昨日外出打卡：${people}人，共${punches.length}次`)
        }
    },
  })
}
