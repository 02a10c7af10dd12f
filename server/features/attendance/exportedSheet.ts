import type { Duty } from '~/model/records/attendance'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { kindOf, options } from '~/model/rules/applicationForms'
import { leave, overtime } from '~/model/rules/applicationTypes'
import { dateTypes, overtimeAccounts } from '~/model/rules/attendance/clockRuleSettings'
import { attendanceResults, type Day, type DayDetail } from '~/model/rules/attendance/lateAndAbsent'
import { absentOn } from '~/model/rules/attendance/leaveHours'
import { lengthOf } from '~/model/rules/attendance/minuteRanges'
import { dayAfter, momentAt, timeText } from '~/model/rules/dayMinutes'
import { isExtraSpan, isWork } from '~/model/rules/attendance/requiredWork'
import { publicHoliday } from '~/model/rules/attendance/clockTypes'
import { type Neighbour, reachOf } from '~/model/rules/attendance/overtime'
import { formatDate, getFormattedDate, timestampToDateTimeString } from '~/model/rules/dates'
import { dayFaults, dayStates, punched } from '~/model/rules/attendance/attendanceCodes'
import { largeRead } from '../../core/jobs/readThread'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import { kind } from '../../core/data/records'
import { type Column, sheetOf } from '../../core/requests/spreadsheets'
import { type Employee, openStaff } from '../../core/people/staff'
import { wasHere } from './hoursOfLeave'
import { dayKey, type ExcuseRow, type Followed, openDayBook } from './storedDays'
import { openRules } from './storedRules'

export interface SheetAsked {
  organizationId: OrganizationId
  from: string
  to: string
  userIds: UserId[]
  /** 1 all days, 2 normal ones, 3 the others */
  result: number
  /** Who hasn't come yet today: their days aren't kept. */
  missing: { userId: UserId; day: Day }[]
  /** Of whoever was in another department then, others tell. */
  elsewhere: Followed['elsewhere']
}

const clock = (minute: number) => `${minute >= 1440 ? '次日' : ''}${timeText(minute)}`

/** What was agreed for a morning may belong to the night before it, where its hours stand. */
const isOvertimeOf = (
  date: string,
  { from, to }: { from: number; to: number },
  workOn: (date: string) => Neighbour,
) => {
  const [first, last] = reachOf([-1, 0, 1].map(step => workOn(dayAfter(date, step))))
  return to > momentAt(date, first) && from < momentAt(date, last)
}

interface Line {
  name: string
  department: string
  rule?: string
  date: string
  detail?: DayDetail
  applications: string
  leave?: number
  absent?: number
  overtime?: { minutes: number; dateType: number; checkComputation: number }
  /** Of overtime, and of shifts that somebody worked on a public holiday. */
  dateType?: number
}

/** A line for each interval of each day, for thousands of people. */
export const attendanceSheet = largeRead(
  'attendance sheet',
  (store, { organizationId, from, to, userIds, result, missing, elsewhere }: SheetAsked) => {
    const staff = openStaff(store)
    const days = openDayBook(store)
    const rules = openRules({ store, staff })
    const names = new Map(rules.of(organizationId).map(({ id, name }) => [id, name]))
    const places = new Map(
      [...staff.absent(organizationId, 0), ...staff.people(organizationId)].map(person => [person.userId, person]),
    )
    // Two of one name are told apart in every department that either was in.
    const everywhere = [...places.values()].map((person): Employee => ({ ...person, departmentId: null }))
    const tail = staff.placeNames(everywhere, () => '')
    const applications = kind<Filed>(store, 'application')
    const leaveOf = (id: number) => {
      const application = applications.get(id)
      return (application && options['请假类型'][Number(paramOf(application, 'leaveType')) - 1]) ?? kindOf(leave)!.name
    }
    const yesterday = dayAfter(getFormattedDate(), -1)
    /** What a leave takes of a day, in minutes; where that has several lines, of one of them. */
    const takenOn = (
      { applicationId, userId, organizationId, ...absence }: ExcuseRow,
      date: string,
      { duty, at }: { duty: Duty | undefined; at: number },
    ) => {
      if (!wasHere(rules, days, { userId, organizationId })(date)) return 0
      const { taken = 0 } = days.takenOf(applicationId)?.[date] ?? {}
      const parts = duty?.spans.map(span => lengthOf([[span.in, span.out]], absentOn(duty, absence))) ?? []
      const left = parts.slice(0, at).reduce((rest, part) => Math.max(0, rest - part), taken)
      return at < parts.length - 1 ? Math.min(left, parts[at]) : left
    }
    /** Leave with its kind and hours: some of it is paid. */
    const said = (
      excuses: ExcuseRow[],
      date: string,
      { duty, at = 0, workOn }: { duty: Duty | undefined; at?: number; workOn: (date: string) => Neighbour },
    ) => {
      const end = Math.max(1440, duty?.spans[at]?.out ?? 0)
      const found = new Map<string, number>()
      for (const excuse of excuses) {
        const { type, applicationId, from, to } = excuse
        const hours = type === leave ? takenOn(excuse, date, { duty, at }) / 60 : 0
        if (hours) found.set(leaveOf(applicationId), hours + (found.get(leaveOf(applicationId)) ?? 0))
        else if (
          type === overtime
            ? isOvertimeOf(date, { from, to }, workOn)
            : type !== leave && from < momentAt(date, end) && (from === to || to > momentAt(date, 0))
        )
          found.set(kindOf(type)!.name, 0)
      }
      const rounded = (hours: number) => Math.round(hours * 10) / 10
      return {
        applications: [...found].map(([name, hours]) => (hours ? `${name} ${rounded(hours)}小时` : name)).join('、'),
        leave: rounded([...found.values()].reduce((sum, hours) => sum + hours, 0)) || undefined,
      }
    }

    async function* lines(): AsyncGenerator<Line> {
      for (const [done, userId] of [...userIds].sort((one, other) => one - other).entries()) {
        // Others read in this thread, too.
        if (done % 50 === 49) await new Promise(resolve => setImmediate(resolve))
        const place = places.get(userId)
        const name = `${staff.accounts.get(userId)?.name ?? ''}${staff.membership(userId, organizationId) ? '' : '（已离职）'}`
        const who = (departmentId = place?.departmentId) => ({
          name,
          department: [staff.departments.nameOf(departmentId), place && tail({ ...place, departmentId: null })]
            .filter(Boolean)
            .join(' · '),
        })
        const workOn = (date: string) => {
          const { duty } = days.day(userId, organizationId, date) ?? {}
          return { duty: isWork(duty) ? duty : undefined, isPublic: duty?.dateType === publicHoliday }
        }
        const overtimes = days.overtimes(userId, organizationId, from, { to })
        const found: Line[] = []
        const asked = new Set<string>()
        for (const { day, terms, excuses, departmentId } of days.kept(userId, organizationId, { from, to })) {
          const { date, ruleId } = day.duty
          // What a day has once stands on its first line: columns are summed up for payroll.
          const once = {
            absent: day.detail.find(entry => entry.result === dayFaults.absent)?.duration,
            overtime: overtimes.get(date),
          }
          overtimes.delete(date)
          asked.add(date)
          if ((result === 2 && day.isNormal !== dayStates.normal) || (result === 3 && day.isNormal !== dayStates.wrong))
            continue
          for (const [at, detail] of day.details.entries())
            found.push({
              ...who(departmentId),
              rule: terms?.name ?? names.get(Number(ruleId)),
              date,
              detail,
              ...said(excuses, date, { duty: day.duty, at, workOn }),
              dateType:
                day.duty.dateType === publicHoliday && (detail.in.time ?? detail.out.time)
                  ? publicHoliday
                  : (at ? undefined : once.overtime)?.dateType,
              ...(at ? {} : once),
            })
        }
        for (const { day } of result === 2 ? [] : missing.filter(it => it.userId === userId))
          for (const [at, detail] of day.details.entries()) {
            const { date, ruleId } = day.duty
            const excuses = days.excusesOf(userId, organizationId, date)
            const more = said(excuses, date, { duty: day.duty, at, workOn })
            found.push({ ...who(), rule: names.get(Number(ruleId)), date, detail, ...more })
          }
        // Days off ask nothing, but their overtime is paid, and trips go on; of others no clock tells, only their leave.
        const off = new Set(result === 1 ? overtimes.keys() : [])
        for (const excuse of result === 1 ? days.excusesOf(userId, organizationId, from, { to }) : []) {
          const last = [formatDate(new Date(excuse.to)), to, yesterday].sort()[0]
          const first = [formatDate(new Date(excuse.from)), from].sort()[1]
          for (let date = first; date <= last; date = dayAfter(date)) if (!asked.has(date)) off.add(date)
        }
        for (const date of off) {
          const { duty, terms, departmentId } = days.day(userId, organizationId, date) ?? {}
          const overtime = overtimes.get(date)
          const more = said(days.excusesOf(userId, organizationId, date), date, { duty, workOn })
          if (overtime || more.applications)
            found.push({
              ...who(departmentId),
              rule: terms?.name ?? names.get(Number(duty?.ruleId)),
              date,
              overtime,
              dateType: overtime?.dateType,
              ...more,
            })
        }
        yield* found
          .filter(({ date }) => !elsewhere.has(dayKey(userId, date)))
          .sort((one, other) => one.date.localeCompare(other.date))
      }
    }
    const time =
      (side: 'in' | 'out') =>
      ({ detail }: Line) =>
        detail?.[side].time === undefined ? '' : timestampToDateTimeString(detail[side].time).slice(0, 16)
    /** None on a day that nobody planned, or a free one. */
    const due =
      (side: 'in' | 'out') =>
      ({ detail }: Line) =>
        detail && !isExtraSpan(detail.span.id) ? clock(detail.span[side]) : undefined
    const outcome =
      (side: 'in' | 'out') =>
      ({ detail }: Line) =>
        detail && attendanceResults[(detail[side].result ?? punched.missing) - 1]
    const columns: Column<Line>[] = [
      { header: '姓名', value: line => line.name },
      { header: '部门', width: 16, value: line => line.department },
      { header: '日期', value: line => line.date },
      { header: '打卡规则', width: 18, value: line => line.rule },
      { header: '上班时间', value: due('in') },
      { header: '下班时间', value: due('out') },
      { header: '上班打卡', value: time('in') },
      { header: '上班结果', value: outcome('in') },
      { header: '下班打卡', value: time('out') },
      { header: '下班结果', value: outcome('out') },
      {
        header: '迟到（分钟）',
        value: ({ detail }) => (detail?.in.result === punched.late ? detail.in.minutes : undefined),
      },
      {
        header: '早退（分钟）',
        value: ({ detail }) => (detail?.out.result === punched.early ? detail.out.minutes : undefined),
      },
      { header: '旷工（分钟）', value: ({ absent }) => absent },
      {
        header: '加班（小时）',
        value: ({ overtime }) => overtime && Math.round((overtime.minutes / 60) * 100) / 100,
      },
      // Holidays are paid higher than weekends.
      { header: '加班日期类型', width: 14, value: line => line.dateType && dateTypes[line.dateType - 1] },
      {
        header: '加班核算方式',
        width: 14,
        value: ({ overtime }) => overtime && overtimeAccounts[overtime.checkComputation - 1],
      },
      { header: '假勤', width: 16, value: line => line.applications },
      { header: '请假（小时）', value: ({ leave }) => leave },
    ]
    return sheetOf('考勤', columns, lines())
  },
)
