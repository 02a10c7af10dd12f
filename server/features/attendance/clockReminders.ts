import type { ClockInterval } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { dayAfter, minutesOf, momentAt } from '~/model/rules/dayMinutes'
import { fixedHours, freeHours, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { reclockRefusal } from '~/model/rules/attendance/missedPunches'
import { settingOf } from '~/model/rules/attendance/clockRuleSettings'
import { dateRangeOn, singleDateOn } from '~/model/rules/attendance/specialDates'
import { formatDate, readMoment, spokenDay } from '~/model/rules/dates'
import { punched } from '~/model/rules/attendance/attendanceCodes'
import { noticeTypes, reminderKinds } from '~/model/rules/noticeTypes'
import { legalDays } from '../../core/publicHolidays'
import { daysAt, type Span } from '../../core/jobs/scheduledJobs'
import type { Office } from '../../core/office'
import type { Employee } from '../../core/people/staff'
import { kind } from '../../core/data/records'
import type { Telling } from '../../core/notices/notices'
import type { Days } from './workedDays'
import type { KeptRule, Rules } from './storedRules'
import type { Plans } from './unplannedDays'
import { someOf } from './ruleRequests'

const day = 1440
const hour = 3_600_000
/** In time for the next punch, for days that can still be mended, and what was clocked elsewhere. */
export const remind = (
  {
    store,
    scheduledJobs,
    notices,
    staff,
    calendar,
  }: Pick<Office, 'store' | 'scheduledJobs' | 'notices' | 'staff' | 'calendar'>,
  rules: Rules,
  days: Days,
  plans: Plans,
) => {
  const tell = (
    kind: keyof typeof reminderKinds,
    userIds: UserId[],
    organizationId: OrganizationId,
    { isAnother = false, ...said }: Pick<Telling, 'name' | 'asks' | 'until'> & { isAnother?: boolean },
  ) =>
    notices.send(
      userIds,
      {
        typeCode: 'NOTICE',
        approvalType: noticeTypes.clock,
        operateType: reminderKinds[kind],
        organizationId,
        ...said,
      },
      !isAnother,
    )
  const tellManagers = (
    kind: keyof typeof reminderKinds,
    organizationId: OrganizationId,
    said: Parameters<typeof tell>[3],
  ) => tell(kind, staff.inCharge(organizationId, 'ROLE_PERSONNEL_MANAGER'), organizationId, said)
  const commuting = () => rules.rules.find().filter(({ clockType }) => clockType !== outOfOffice)

  const isIn = ({ from, to }: Span, moment: number) => moment > from && moment <= to
  const offsetOf = (rule: KeptRule, side: 'in' | 'out') =>
    Number(settingOf(rule, side === 'in' ? 'CLOCK_IN_REMINDER' : 'CLOCK_OUT_REMINDER'))
  /** The days of which somebody's punch may be due by this rule. */
  const datesDue = (rule: KeptRule, side: 'in' | 'out', span: Span) => {
    // Dates that must be clocked have times of their own.
    const periods: Pick<ClockInterval, 'clockInTime' | 'clockOutTime' | 'clockOutNextDay'>[] = [
      ...rule.clockShifts.flatMap(({ clockShiftTimeIntervals = [] }) => clockShiftTimeIntervals),
      ...rule.specialDates.flatMap(({ isNeedClock, specialDateClockTimes }) =>
        isNeedClock ? specialDateClockTimes : [],
      ),
    ]
    const times = periods.map(
      it =>
        (side === 'in'
          ? minutesOf(it.clockInTime)
          : minutesOf(it.clockOutTime) + day * Number(it.clockOutNextDay ?? 0)) + offsetOf(rule, side),
    )
    return [-1, 0, 1]
      .map(days => dayAfter(formatDate(new Date(span.to)), days))
      .filter(date => times.some(time => isIn(span, momentAt(date, time))))
  }

  scheduledJobs.at('punch reminders', {
    late: 10,
    *run(span) {
      for (const rule of commuting())
        for (const side of ['in', 'out'] as const) {
          // One rule or day that can't be read keeps nobody else from being reminded.
          const looks: (() => void)[] = []
          const lacking: UserId[] = []
          const look = (userId: UserId, date: string) => () => {
            const isDue = days
              .of(userId, rule.organizationId, date, { now: span.to })
              ?.details.some(
                ({ span: asked, [side]: { time, result } }) =>
                  time === undefined &&
                  result !== punched.notNeeded &&
                  isIn(span, momentAt(date, asked[side] + offsetOf(rule, side))),
              )
            if (isDue) lacking.push(userId)
          }
          yield () => {
            for (const date of datesDue(rule, side, span))
              looks.push(...rules.covered(rule).map(({ userId }) => look(userId, date)))
          }
          yield* looks
          yield () =>
            tell(side, lacking, rule.organizationId, {
              name: side === 'in' ? '上班打卡提醒' : '下班打卡提醒',
              asks: true,
              until: span.to + hour,
            })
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
  scheduledJobs.at('re-clock reminders', {
    late: 600,
    *run(span) {
      for (const date of daysAt('09:00', span))
        for (const rule of commuting())
          yield () => {
            if (settingOf(rule, 'SPULLY_CLOCK_IN_REMINDER') !== '1') return
            const month = monthToMend(settingOf(rule, 'SPULLY_CLOCK_IN_REMINDER_DATE'), date)
            if (!month) return
            const [first, last] = [month, new Date(month.getFullYear(), month.getMonth() + 1, 0)].map(formatDate)
            const open = new Set(
              days
                .faulty(rule.organizationId, { from: first, to: last })
                .flatMap(found => (reclockRefusal(rule, found.date, { filed: 0, now: span.to }) ? [] : found.userIds)),
            )
            tell(
              'mend',
              rules.covered(rule).flatMap(({ userId }) => (open.has(userId) ? [userId] : [])),
              rule.organizationId,
              { name: '您有考勤异常待处理，请及时补卡', asks: true },
            )
          }
    },
  })

  /** Who had no rule when it was last looked, and of whom the managers have read it. */
  const unruled = kind<{ organizationId: OrganizationId; userIds: UserId[]; named?: UserId[] }>(
    store,
    'people without a clock rule',
    ['organizationId'],
  )
  scheduledJobs.at('people without a clock rule', {
    *run(span) {
      if (!['09:00', '17:00'].some(time => daysAt(time, span).length)) return
      for (const { id: organizationId } of staff.organizations.find())
        yield () => {
          rules.forgetMoved(organizationId)
          const people = rules.alone(organizationId)
          if (!people) return
          const known = unruled.first({ organizationId })
          const userIds = people.map(({ userId }) => userId)
          if (!known) return void unruled.add({ organizationId, userIds })
          // Whoever never had one is as the managers wanted it.
          const [before, named] = [new Set(known.userIds), new Set(known.named)]
          const came = people.filter(({ userId }) => !before.has(userId))
          // The last notice goes with this one.
          const all = [...came, ...people.filter(({ userId }) => named.has(userId))]
          unruled.change(known.id, { userIds, named: all.map(({ userId }) => userId) })
          if (came.length)
            tellManagers('alone', organizationId, {
              name: `${someOf(staff, all)}没有打卡规则，请为其设置`,
              asks: false,
            })
        }
    },
  })

  scheduledJobs.at('shifts that nobody has planned', {
    *run(span) {
      const mornings = daysAt('09:00', span)
      const today = mornings.at(-1)
      if (!today) return
      for (const { id: organizationId } of staff.organizations.find())
        yield () => {
          const say = (kind: 'ending' | 'unplanned', people: Employee[], text: string) =>
            people.length &&
            tellManagers(kind, organizationId, {
              name: `${someOf(staff, people)}${text}`,
              asks: false,
            })
          // In time to go on with it; also where the office was closed on the day itself.
          for (const last of mornings.map(date => dayAfter(date, 3)).filter(date => date >= today))
            say('ending', plans.ending(organizationId, last), `的排班到${spokenDay(readMoment(last))}为止，请继续排班`)
          say('unplanned', plans.unplanned(organizationId, today), '今日未排班，请为其排班')
        }
    },
  })

  /** From 1 December on once a week: their list comes out shortly before its year. */
  const weekday = (date: string) => readMoment(date).getDay()
  const yearSoon = (date: string) => dayAfter(date, 31).slice(0, 4)
  scheduledJobs.at('public holidays that nobody has named', {
    *run(span) {
      const date = daysAt('09:00', span).findLast(day => weekday(day) === weekday(`${Number(yearSoon(day)) - 1}-12-01`))
      if (!date || calendar.knows(yearSoon(date))) return
      const year = yearSoon(date)
      const legal = legalDays(year).filter(day => day > date)
      const around = legal.flatMap(day => [-1, 0, 1].map(step => dayAfter(day, step)))
      for (const { id: organizationId } of staff.organizations.find())
        yield () => {
          // Shifts are planned day by day.
          const own = rules.rules
            .find({ organizationId })
            .filter(({ clockType }) => clockType === fixedHours || clockType === freeHours)
          // Whoever knows the free days has named them beside those of the law.
          const isNamed = own.some(({ specialDates }) =>
            around.some(day => singleDateOn(day, specialDates) ?? dateRangeOn(day, specialDates)),
          )
          if (!legal.length || !own.length || isNamed) return
          notices.send(
            staff.inCharge(organizationId, 'ROLE_PERSONNEL_MANAGER'),
            {
              typeCode: 'NOTICE',
              approvalType: noticeTypes.calendar,
              name: `请录入${year}年放假安排`,
              asks: false,
              linkId: organizationId,
              organizationId,
            },
            true,
          )
        }
    },
  })

  scheduledJobs.at('outside summary', {
    late: 600,
    *run(span) {
      for (const rule of rules.rules.find().filter(({ clockType }) => clockType === outOfOffice))
        yield () => {
          for (const date of daysAt(settingOf(rule, 'SUMMARY_REMINDER_TIME'), span)) {
            const before = dayAfter(date, -1)
            const people = days.timesOutside(rule.organizationId, { from: before, to: before, elsewhere: new Set() })
            if (!people.length) continue
            const times = people.reduce((sum, { time }) => sum + time, 0)
            tellManagers('outside', rule.organizationId, {
              name: `${spokenDay(readMoment(before))}外出打卡：${people.length}人，共${times}次`,
              asks: false,
              isAnother: true,
            })
          }
        }
    },
  })
}
