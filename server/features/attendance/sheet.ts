import { attendanceResults, momentAt, timeText } from '~/model/rules/attendance'
import { timestampToDateTimeString } from '~/model/rules/days'
import { large } from '../../core/apart'
import { type Column, sheetOf } from '../../core/sheets'
import { openStaff } from '../../core/staff'
import { openDayBook } from './dayBook'
import { openRules } from './rules'

export interface SheetAsked {
  organizationId: number
  from: string
  to: string
  userIds: number[]
  /** 1 all days, 2 normal ones, 3 the others */
  result: number
}
const kinds: Record<number, string> = { 11: '请假', 12: '出差', 13: '外出', 14: '加班', 51: '补卡' }

const clock = (minute: number) => `${minute >= 1440 ? '次日' : ''}${timeText(minute)}`

/** A line for each interval of each day, for thousands of people. */
export const attendanceSheet = large('attendance sheet', (store, { organizationId, from, to, userIds, result }: SheetAsked) => {
  const staff = openStaff(store)
  const days = openDayBook(store)
  const names = new Map(openRules({ store, staff }).of(organizationId).map(({ id, name }) => [id, name]))
  const places = new Map(staff.people(organizationId).map(person => [person.userId, { name: person.account.name, department: staff.departments.get(person.departmentId)?.name ?? '' }]))

  async function* lines() {
    for (const [turn, userId] of [...userIds].sort((one, other) => one - other).entries()) {
      // Others read in this thread, too.
      if (turn % 50 === 49) await new Promise(resolve => setImmediate(resolve))
      const who = places.get(userId) ?? { name: `${staff.accounts.get(userId)?.name ?? ''}（已离职）`, department: '' }
      for (const { day, terms, excuses } of days.kept(organizationId, from, to, userId)) {
        if ((result === 2 && day.isNormal !== 1) || (result === 3 && day.isNormal !== 0)) continue
        const { date, ruleId } = day.duty
        const end = momentAt(date, Math.max(1440, ...day.duty.spans.map(({ out }) => out)))
        const own = excuses.filter(({ from, to }) => from < end && (from === to || to > momentAt(date, 0)))
        const applications = [...new Set(own.map(({ type }) => kinds[type]))].join('、')
        const rule = names.get(Number(ruleId)) ?? terms?.name
        // What a day has once stands on its first line: columns are summed up for payroll.
        const once = { absent: day.detail.find(entry => entry.result === 5)?.duration, overtime: days.overtime(userId, organizationId, date) }
        for (const [at, detail] of day.details.entries()) yield { ...who, rule, date, detail, applications, ...(at ? {} : once) }
      }
    }
  }
  type Line = ReturnType<typeof lines> extends AsyncGenerator<infer T> ? T : never
  const time = (side: 'in' | 'out') => ({ detail }: Line) => (detail[side].time === undefined ? '' : timestampToDateTimeString(detail[side].time).slice(5, 16))
  const said = (side: 'in' | 'out') => ({ detail }: Line) => attendanceResults[(detail[side].result ?? 6) - 1]
  const columns: Column<Line>[] = [
    { header: '姓名', value: line => line.name },
    { header: '部门', width: 16, value: line => line.department },
    { header: '日期', value: line => line.date },
    { header: '考勤规则', width: 18, value: line => line.rule },
    { header: '上班时间', value: ({ detail }) => clock(detail.span.in) },
    { header: '下班时间', value: ({ detail }) => clock(detail.span.out) },
    { header: '上班打卡', value: time('in') },
    { header: '上班结果', value: said('in') },
    { header: '下班打卡', value: time('out') },
    { header: '下班结果', value: said('out') },
    { header: '迟到（分钟）', value: ({ detail }) => (detail.in.result === 3 ? detail.in.minutes : undefined) },
    { header: '早退（分钟）', value: ({ detail }) => (detail.out.result === 4 ? detail.out.minutes : undefined) },
    { header: '旷工（分钟）', value: ({ absent }) => absent },
    { header: '加班（小时）', value: ({ overtime }) => (overtime ? Math.round((overtime / 60) * 100) / 100 : undefined) },
    { header: '假勤', width: 16, value: line => line.applications },
  ]
  return sheetOf('考勤', columns, lines())
})
