import { attendanceApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { CommutingDayRecord, DayFault, PersonRow } from '~/model/records/attendance'
import { dateTypes, overtimeAccounts } from '~/model/rules/attendance/clockRuleSettings'
import { freeHours, outOfOffice } from '~/model/rules/attendance/clockTypes'
import { kindOf } from '~/model/rules/applicationForms'
import { countedAsLeave, leave, outing, reclock, trip } from '~/model/rules/applicationTypes'
import type { Option } from '~/model/rules/formFields'
import { dayFaults, dayStates } from '~/model/rules/attendance/attendanceCodes'
import { isExtraSpan } from '~/model/rules/attendance/requiredWork'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import type { Range } from './totals'

export const faults = ['全部', '正常', '迟到', '早退', '缺卡', '旷工', '其他异常']
const all = (names: string[]): Option[] => names.map((name, code) => ({ code, name }))
const days = ['全部', ...dateTypes]
const accounts = ['全部', ...overtimeAccounts]
const leaveTypes = [countedAsLeave, [leave], [reclock], [outing], [trip]]
const chosen = (at: number) => (at ? [at] : [1, 2, 3])

/** The four kinds of statistics, with what narrows each. */
export const categories = [
  { name: '上下班打卡', filters: [{ title: '校准状态', options: all(faults) }] },
  { name: '假勤', filters: [{ title: '假勤类型', options: all(['全部', '请假', '补卡', '外出', '出差']) }] },
  {
    name: '加班',
    filters: [
      { title: '日期类型', options: all(days) },
      { title: '核算方式', options: all(accounts) },
    ],
  },
  { name: '外出打卡', filters: [] },
]

export interface Line {
  key: string
  title: string
  says: string
  date?: string
  /** The day, or the person, that it is about. */
  day?: CommutingDayRecord
  row?: PersonRow | CommutingDayRecord
  wrong?: boolean
}

export const dayText = (date: string) => `${date.slice(5, 7)}月${date.slice(8, 10)}日`
/** A missing punch is counted, and so is what lasts no time. */
const faultText = ({ result, time, duration }: DayFault) =>
  `${faults[result]}${result === dayFaults.missing || !duration ? `${time}次` : `${duration}分钟`}`
const sum = (list: DayFault[], key: 'time' | 'duration') => list.reduce((all, entry) => all + entry[key], 0)

const firstOfEachDay = (rows: CommutingDayRecord[]) =>
  rows.filter(({ standardDate }, at) => rows.findIndex(row => row.standardDate === standardDate) === at)

/** A day that went wrong twice is two lines: each may be mended. */
const ownDays = (rows: CommutingDayRecord[], state: number): Line[] => {
  const single = rows.flatMap(row =>
    row.detail.length > 1 ? row.detail.map(entry => ({ ...row, detail: [entry] })) : [row],
  )
  const shown =
    state === 0
      ? single
      : state === 1
        ? firstOfEachDay(single.filter(({ isNormal }) => isNormal === dayStates.normal))
        : single.filter(
            ({ isNormal, detail }) => isNormal !== dayStates.normal && detail.some(({ result }) => result === state),
          )
  return shown.map((day, at) => ({
    key: `${day.standardDate} ${at}`,
    title:
      dayText(day.standardDate) +
      (isExtraSpan(day.clockTimeIntervalId) || day.clockType === freeHours
        ? ''
        : ` ${day.standardClockInTime}-${day.standardClockOutTime}`),
    says:
      day.isNormal === dayStates.normal
        ? '正常'
        : day.isNormal === dayStates.unsettled
          ? '结算中'
          : day.detail.map(faultText).join(','),
    date: day.standardDate,
    day,
    wrong: day.isNormal === dayStates.wrong,
  }))
}

const teamDays = (rows: CommutingDayRecord[], state: number): Line[] =>
  rows
    .filter(
      ({ isNormal, detail }) =>
        !state || (state === 1 ? isNormal === dayStates.normal : detail.some(({ result }) => result === state)),
    )
    .map(row => {
      const own = row.detail.filter(({ result }) => result === state)
      const bad =
        state > 1
          ? `${faults[state]}${sum(own, 'time')}次(${sum(own, 'duration')}分钟)`
          : `异常${sum(row.detail, 'time')}次`
      return {
        key: String(row.clockUserId),
        title: row.clockUserName,
        says: row.notClocked
          ? '未打卡'
          : row.isNormal === dayStates.wrong
            ? bad
            : row.isNormal === dayStates.unsettled
              ? '结算中'
              : '正常',
        row,
        wrong: row.notClocked || row.isNormal === dayStates.wrong,
      }
    })

/** Where somebody works; by which rule, where that matters. */
export const placeOf = (row: PersonRow | CommutingDayRecord) =>
  [row.departmentName, 'ruleCommutingVo' in row && (row.ruleCommutingVo?.name ?? '-')].filter(Boolean).join(' · ')
/** Nobody has this id. Without one, the office would tell of whoever asks. */
const nobody = -1
export const personOf = (row: PersonRow & { name?: string }) => ({
  id: row.clockUserId ?? row.applicationUserId ?? nobody,
  name: row.name ?? row.applicationUserName ?? row.clockUserName ?? '',
  avatar: row.applicationUserAvatar ?? row.clockUserAvatar ?? '',
})

interface Asked {
  category: number
  range: Range
  first: number
  second: number
  /** Somebody else's; oneself when absent. */
  person?: Id
}

export const readTeam = async ({ category, range, first, second }: Asked) => {
  const wanted = { ...range, ...companyOfRequest() }
  const lines = (rows: PersonRow[], says: (row: PersonRow) => string): Line[] =>
    rows.map((row, at) => ({ key: `${personOf(row).id} ${at}`, title: personOf(row).name, says: says(row), row }))
  if (category === 0) {
    const reply = await attendanceApi.getStatisticStaffAll(range)
    return { ...reply, data: reply.code ? [] : teamDays(reply.data, first) }
  }
  if (category === 1) {
    const reply = await attendanceApi.getAttendanceAll({ ...wanted, attendanceType: leaveTypes[first] })
    return {
      ...reply,
      data: reply.code
        ? []
        : lines(
            reply.data,
            row =>
              `${kindOf(row.attendanceType!)?.name ?? ''}${row.attendanceType === reclock ? `${row.totalTime}次` : `${row.totalDuration}小时`}`,
          ),
    }
  }
  if (category === 2) {
    const reply = await attendanceApi.getOvertimeDetailAll({
      ...wanted,
      checkComputation: chosen(second),
      dateTypes: chosen(first),
    })
    return {
      ...reply,
      data: reply.code ? [] : lines(reply.data, row => `${days[row.dateType!] ?? '-'}-${row.duration}小时`),
    }
  }
  const reply = await attendanceApi.getEgressDetail({ ...wanted, clockType: outOfOffice })
  return { ...reply, data: reply.code ? [] : lines(reply.data, row => `${row.time}次`) }
}

export const readOwn = async ({ category, range, first, second, person }: Asked) => {
  const wanted = { ...range, ...companyOfRequest() }
  const [userId, userIds] = person === undefined ? [{}, {}] : [{ userId: person }, { userIds: person }]
  if (category === 0) {
    const reply = await attendanceApi.getStatisticStaff({ ...userId, ...range })
    return { ...reply, data: reply.code ? [] : ownDays(reply.data, first) }
  }
  if (category === 1) {
    const reply = await attendanceApi.getAttendance({ ...userIds, ...wanted, attendanceType: leaveTypes[first] })
    const says = ({ attandanceType, duration, time }: (typeof reply.data)[number]) =>
      `${kindOf(attandanceType)?.name ?? ''}${duration ? `${duration}小时` : ''}${time ? `${time}次` : ''}`
    return {
      ...reply,
      data: reply.code
        ? []
        : reply.data.map((row, at): Line => ({
            key: String(at),
            title: dayText(row.attandanceDate),
            says: says(row),
            date: row.attandanceDate,
          })),
    }
  }
  if (category === 2) {
    const reply = await attendanceApi.getOvertimeDetail({
      ...userIds,
      ...wanted,
      checkComputation: chosen(second),
      dateTypes: chosen(first),
    })
    return {
      ...reply,
      data: reply.code
        ? []
        : reply.data.map((row): Line => ({
            key: row.attandanceDate,
            title: row.attandanceDate,
            says: [days[row.dateType] ?? '-', row.duration, accounts[row.checkComputation] ?? '-'].join('|'),
          })),
    }
  }
  const reply = await attendanceApi.getAttendanceRecordListMe({ ...wanted, ...userId, clockType: outOfOffice })
  const times = new Map<string, number>()
  for (const { clockDate } of reply.code ? [] : reply.data.records)
    times.set(clockDate, (times.get(clockDate) ?? 0) + 1)
  return {
    ...reply,
    data: [...times].map(([date, time]): Line => ({ key: date, title: dayText(date), says: `打卡${time}次`, date })),
  }
}
