import type { ClockInterval, ClockShift } from '~/model/records/attendance'
import { beginsBefore, firstWindow, isAtNight } from './clockWindows'
import { minutesOf, timeText, wholeDay } from '../dayMinutes'
import type { Check, Refused, Values } from '../formFields'

/** What the editors of work times derive from each other, refuse and say. */

export type Interval = Omit<ClockInterval, 'id'> & Partial<Pick<ClockInterval, 'id'>>
export type Shift = Omit<ClockShift, 'id' | 'clockShiftTimeIntervals'> & {
  id?: ClockShift['id']
  clockShiftTimeIntervals?: Interval[]
}
export interface Period {
  clockInTime: string
  clockOutTime: string
}

// ——— Days of the week

/** As people read a week; 0 is Sunday. */
export const weekDays = [1, 2, 3, 4, 5, 6, 0].map(code => ({ code: String(code), name: '日一二三四五六'[code] }))
export const daysOf = (week: string | undefined) => (week ?? '').split(',').filter(day => /^[0-6]$/.test(day))
export const dayName = (day: string | number, sunday = '日') =>
  `周${Number(day) ? '日一二三四五六'[Number(day)] : sunday}`

/** 周一至周五、周天: days that follow each other go together from the third on. */
export const weekText = (week: string | undefined) => {
  const runs: string[][] = []
  for (const day of daysOf(week)) {
    const run = runs.at(-1)
    if (run && Number(day) === Number(run.at(-1)) + 1) run.push(day)
    else runs.push([day])
  }
  const names = (run: string[]) => run.map(day => dayName(day, '天'))
  return runs.flatMap(run => (run.length < 3 ? names(run) : `${names(run)[0]}至${names(run).at(-1)}`)).join('、')
}

// ——— Intervals

const hourOf = (time: string) => Number(time.slice(0, 2))
const at = (hour: number, minute = 0) => `${String(hour).padStart(2, '0')}:${String(minute).padStart(2, '0')}`

const interval = (
  clockInTime: string,
  clockOutTime: string,
  inWindow: [string, string],
  outWindow: [string, string],
): Interval => ({
  clockInTime,
  clockOutTime,
  clockInLimitStart: inWindow[0],
  clockInLimitEnd: inWindow[1],
  clockOutLimitStart: outWindow[0],
  clockOutLimitEnd: outWindow[1],
  startWorkName: '上班',
  endWorkName: '下班',
  isClockInMust: 1,
  isClockOutMust: 1,
  clockInLimitStartNextDay: 0,
  clockInLimitEndNextDay: 0,
  clockOutLimitStartNextDay: 0,
  clockOutLimitEndNextDay: 0,
})
export const firstInterval = (isShift: boolean) =>
  isShift
    ? interval('09:00', '17:00', ['08:00', '10:00'], ['16:00', '23:59'])
    : interval('09:00', '17:00', ['04:00', '16:59'], ['09:01', '23:59'])

/** Clock-out windows reach to the middle between two intervals, the last one to midnight. */
const settled = (intervals: Interval[]) =>
  intervals.map((it, index) =>
    index < intervals.length - 1 ? { ...it, clockOutLimitEnd: at(hourOf(it.clockOutTime), 29) } : it,
  )

/** Why no further period fits behind these. */
export const fullText = (periods: Period[]) =>
  periods.length >= 4
    ? '最多添加4个时段'
    : hourOf(periods.at(-1)!.clockOutTime) >= 22
      ? '不能超过最晚打卡时间'
      : undefined
export const nextPeriod = (periods: Period[]): Period => {
  const end = hourOf(periods.at(-1)!.clockOutTime)
  return { clockInTime: at(end + 1), clockOutTime: at(end + 2) }
}
export const withNext = (intervals: Interval[]) => {
  const { clockInTime, clockOutTime } = nextPeriod(intervals)
  const end = hourOf(clockInTime)
  return settled([
    ...intervals,
    interval(clockInTime, clockOutTime, [at(end - 1, 30), at(end, 59)], [at(end, 1), '23:59']),
  ])
}
export const withoutOne = (intervals: Interval[], gone: number) => {
  const left = intervals.filter((_, index) => index !== gone)
  return left.map((it, index) => (index === left.length - 1 ? { ...it, clockOutLimitEnd: '23:59' } : it))
}

/** The windows follow a time that is picked. */
export const withTime = (intervals: Interval[], index: number, key: keyof Period, time: string) => {
  const hour = hourOf(time)
  const isLast = index === intervals.length - 1
  const windows =
    key === 'clockInTime'
      ? {
          clockOutLimitStart: at(hour, 1),
          ...(!index && intervals[0].clockInLimitStart === firstWindow(intervals[0].clockInTime)
            ? { clockInLimitStart: firstWindow(time) }
            : {}),
        }
      : { clockInLimitEnd: hour ? at(hour - 1, 59) : '23:59', ...(isLast ? {} : { clockOutLimitEnd: at(hour, 29) }) }
  return intervals.map((it, other) => (other === index ? { ...it, [key]: time, ...windows } : it))
}

/** Only a shift of one interval may end on the next day. */
export const isOverMidnight = (intervals: Interval[]) =>
  intervals.length === 1 && intervals[0].clockOutTime < intervals[0].clockInTime
export const withMidnight = (intervals: Interval[]) =>
  intervals.length === 1
    ? [{ ...intervals[0], clockInTimeNextDay: 0, clockOutTimeNextDay: Number(isOverMidnight(intervals)) }]
    : intervals

/** Says of a shift's windows which of their ends lie on the next day. */
export const withWindowDays = (it: Interval): Interval => {
  const overMidnight = it.clockOutTime <= it.clockInTime
  const starts = Number(overMidnight && it.clockOutLimitStart < it.clockInTime)
  return {
    ...it,
    clockInLimitStartNextDay: 0,
    clockInLimitEndNextDay: Number(it.clockInLimitStart > it.clockInLimitEnd && !beginsBefore(it)),
    clockOutLimitStartNextDay: starts,
    clockOutLimitEndNextDay: Number(
      overMidnight || (it.clockOutLimitEnd === '00:00' && it.clockOutLimitStart > '00:00'),
    ),
  }
}

const minuteOn = (time: string, nextDay: number | undefined) => minutesOf(time) + (nextDay ? wholeDay : 0)

/** What is wrong with a shift's windows, all of it. */
export const windowsRefusal = (it: Interval) => {
  const [start, end] = [minuteOn(it.clockInTime, 0), minuteOn(it.clockOutTime, it.clockOutTimeNextDay)]
  const [inStart, inEnd] = [
    minuteOn(it.clockInLimitStart, it.clockInLimitStartNextDay) - (beginsBefore(it) ? wholeDay : 0),
    minuteOn(it.clockInLimitEnd, it.clockInLimitEndNextDay),
  ]
  const [outStart, outEnd] = [
    minuteOn(it.clockOutLimitStart, it.clockOutLimitStartNextDay),
    minuteOn(it.clockOutLimitEnd, it.clockOutLimitEndNextDay),
  ]
  const isIn = (minute: number, from: number, to: number) =>
    from <= to ? from <= minute && minute <= to : minute >= from || minute <= to
  const outside = (side: string, from: string, to: string, nextDay: number | undefined) =>
    `${side}打卡时间不在允许范围内（${from}到${to}${nextDay ? '（次日）' : ''}）`
  return [
    it.isClockInMust &&
      !isIn(start, inStart, inEnd) &&
      outside('上班', it.clockInLimitStart, it.clockInLimitEnd, it.clockInLimitEndNextDay),
    it.isClockOutMust &&
      !isIn(end, outStart, outEnd) &&
      outside('下班', it.clockOutLimitStart, it.clockOutLimitEnd, it.clockOutLimitEndNextDay),
    (inStart > inEnd || outStart > outEnd || inEnd > outStart) && '上班和下班打卡时间范围存在交叉',
    end < start && '下班时间不能早于上班时间',
  ]
    .filter(Boolean)
    .join('；')
}

/** Windows that can't be give way to some that can: by day from four in the morning on, as people swap shifts, at night from two hours before work on; and from its middle on. */
export const withPossibleWindows = (it: Interval): Interval => {
  if (!windowsRefusal(it)) return it
  const start = minutesOf(it.clockInTime)
  const overMidnight = it.clockOutTime <= it.clockInTime
  const end = minutesOf(it.clockOutTime) + (overMidnight ? wholeDay : 0)
  const middle = Math.floor((start + end) / 2)
  const opens = overMidnight || isAtNight(it.clockInTime) ? start - 120 : 240
  // The next day may begin as this one did.
  const latest = overMidnight ? Math.min(end + 240, 2 * wholeDay - 1) : wholeDay - 1
  const closes = Math.max(end, Math.min(latest, opens + wholeDay - 1))
  return withWindowDays({
    ...it,
    clockInLimitStart: isAtNight(it.clockInTime) ? timeText(opens) : timeText(Math.max(opens, 240)),
    clockInLimitEnd: timeText(Math.max(start, middle - 1)),
    clockOutLimitStart: timeText(middle),
    clockOutLimitEnd: timeText(closes),
  })
}

// ——— What a set or shift may not be saved with

/** Times are compared by their hours alone. */
export const isTooEarly = (time: string, after: string) => hourOf(after) >= hourOf(time)

export const periodsRefusal = (periods: Period[], key: string): Refused | undefined => {
  for (const [index, { clockInTime, clockOutTime }] of periods.entries()) {
    if (isTooEarly(clockOutTime, clockInTime))
      return { key: `${key}.${index}.clockOutTime`, text: '请设置合理的时间段' }
    const next = periods[index + 1]
    if (next && isTooEarly(next.clockInTime, clockOutTime))
      return { key: `${key}.${index + 1}.clockInTime`, text: '请设置合理的时间段' }
  }
}

/** What no day can hold, whoever sends it. */
export const areInOrder = (periods: Period[]) =>
  periods.every(
    ({ clockInTime, clockOutTime }, at) =>
      clockInTime < clockOutTime && !(at && clockInTime < periods[at - 1].clockOutTime),
  )

const list = 'clockShiftTimeIntervals'
const intervalsIn = (values: Values) => values[list] as Interval[]

/** A shift's times lie in its windows; those over midnight were tested when the windows were set. */
const isInWindows = (it: Interval) => {
  const overMidnight = !!it.clockOutTimeNextDay
  const isIn =
    !it.isClockInMust ||
    !!it.clockInLimitEndNextDay ||
    ((beginsBefore(it) || it.clockInLimitStart <= it.clockInTime) && it.clockInTime <= it.clockInLimitEnd)
  const isOut =
    !it.isClockOutMust ||
    ((overMidnight || it.clockOutLimitStart <= it.clockOutTime) &&
      (it.clockOutTime <= it.clockOutLimitEnd || (!overMidnight && !!it.clockOutLimitEndNextDay)))
  return isIn && isOut
}

const restRefusal = (values: Values): Refused | undefined => {
  if (!values.enableRestTime) return
  const [start, end] = [String(values.restLimitStart), String(values.restLimitEnd)]
  if (isTooEarly(end, start)) return { key: 'restLimitEnd', with: 'restLimitStart', text: '请设置合理的休息时间段' }
  const [only, ...others] = intervalsIn(values)
  if (!others.length && (start < only.clockInTime || end > only.clockOutTime))
    return { key: 'restLimitStart', with: 'restLimitEnd', text: '休息时间未在上下班时间段内' }
}

export const setChecks: Check[] = [
  ({ week }) => ((week as string[]).length ? undefined : { key: 'week', text: '请设置星期' }),
  values => periodsRefusal(intervalsIn(values), list),
  restRefusal,
]
export const shiftChecks: Check[] = [
  ({ name }) => (name ? undefined : { key: 'name', text: '请设置班次名称' }),
  values => {
    const [only, ...others] = intervalsIn(values)
    return !others.length && only.clockInTime === only.clockOutTime
      ? { key: `${list}.0.clockOutTime`, text: '请设置合理的时间段' }
      : undefined
  },
  values => (isInWindows(intervalsIn(values)[0]) ? undefined : { key: 'windows', text: '请设置合理的打卡时间范围' }),
  restRefusal,
]

// ——— Flexible hours

/** Codes as the office spells them. */
const elasticDefaults = {
  ELASTIC_CLOCK_TYPE: '0',
  ELASTIC_CLOCK_ERALY_ARRIVAL_DEPARTURE_LIMIT: '5',
  ELASTIC_CLOCK_LATE_ARRIVAL_DEPARTURE_LIMIT: '5',
  ELASTIC_CLOCK_ALLOW_LATE_ARRIVAL_LIMIT: '5',
  ELASTIC_CLOCK_ALLOW_EARLY_DEPARTURE_LIMIT: '5',
  ELASTIC_CLOCK_ALLOW_LATE_ARRIVALA_EARLY_DEPARTURE: '2',
  ELASTIC_CLOCK_ALLOW_SEQUENTIAL_EXTENSION: '1',
  ELASTIC_CLOCK_LATE_DEPARTURE_LIMIT: '60',
  ELASTIC_CLOCK_LATE_DEPARTURE_NEXT_DAY_LATE_ARRIVAL: '3',
  ELASTIC_CLOCK_NEXT_DAY_LATE_ARRIVAL: '60',
}
type Elastic = keyof typeof elasticDefaults

/** A set or shift as its editor holds it, and back. */
export const editedShift = (shift: Shift | undefined, isShift: boolean): Values => ({
  restLimitStart: '12:00',
  restLimitEnd: '13:00',
  ...shift,
  week: daysOf(shift?.week),
  // Older intervals don't say that punches are needed.
  [list]: shift?.clockShiftTimeIntervals?.length
    ? shift.clockShiftTimeIntervals.map(it => ({
        ...it,
        isClockInMust: it.isClockInMust ?? 1,
        isClockOutMust: it.isClockOutMust ?? 1,
      }))
    : [firstInterval(isShift)],
  ...elasticDefaults,
  ...shift?.mapClockShiftElastic,
})
export const shiftFrom = (values: Values, isShift: boolean, id?: Shift['id']): Shift => {
  const intervals = intervalsIn(values).map(it => ({
    ...it,
    isClockInMust: Number(it.isClockInMust),
    isClockOutMust: Number(it.isClockOutMust),
    ...(isShift
      ? { clockInNextDay: 0, clockOutNextDay: Number(it.clockOutTime < it.clockInTime) }
      : {
          clockInLimitStartNextDay: 0,
          clockInLimitEndNextDay: 0,
          clockOutLimitStartNextDay: 0,
          clockOutLimitEndNextDay: 0,
        }),
  }))
  return {
    ...(id ? { id } : {}),
    ...(isShift ? { name: String(values.name), code: '' } : { week: (values.week as string[]).join() }),
    isWorkday: 1,
    clockShiftTimeIntervals: intervals,
    enableRestTime: Number(!!values.enableRestTime),
    restLimitStart: String(values.restLimitStart),
    restLimitEnd: String(values.restLimitEnd),
    enableElastic: Number(!!values.enableElastic),
    mapClockShiftElastic: Object.fromEntries(
      (Object.keys(elasticDefaults) as Elastic[]).map(code => [code, String(values[code])]),
    ),
    enablePostpone: 0,
    clockTimePostpone: null,
  }
}

export const spanText = ({ clockInTime, clockOutTime, clockOutNextDay }: Period & { clockOutNextDay?: number }) =>
  `${clockInTime}-${clockOutNextDay ? '次日' : ''}${clockOutTime}`
