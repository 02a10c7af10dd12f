import type {
  CalendarDay,
  ClockInterval,
  ClockRule,
  ClockShift,
  Duty,
  OvertimeRule,
  SpecialDate,
} from '~/model/records/attendance'
import { type Day, type Excuse, judge, type Punch } from '~/model/rules/attendance/lateAndAbsent'
import { clockAt } from '~/model/rules/attendance/nextPunch'
import { dutyOf } from '~/model/rules/attendance/requiredWork'
import { dayAfter, minutesOf, momentAt } from '~/model/rules/dayMinutes'

export const interval = (
  id: number,
  times: [string, string],
  inWindow: [string, string],
  outWindow: [string, string],
  next: Partial<ClockInterval> = {},
): ClockInterval => ({
  id,
  clockInTime: times[0],
  clockOutTime: times[1],
  clockInLimitStart: inWindow[0],
  clockInLimitEnd: inWindow[1],
  clockOutLimitStart: outWindow[0],
  clockOutLimitEnd: outWindow[1],
  ...next,
})
export const week = '1,2,3,4,5'
const lunch = { enableRestTime: 1, restLimitStart: '12:00', restLimitEnd: '13:00' }
export const shift = (
  id: number,
  clockShiftTimeIntervals: ClockInterval[],
  more: Partial<ClockShift> = {},
): ClockShift => ({
  id,
  isWorkday: 1,
  clockShiftTimeIntervals,
  ...more,
})

export const wide: [string, string] = ['04:00', '17:59']
export const late: [string, string] = ['09:01', '23:59']
const morning = (end = '12:00', until = '12:29') => interval(1, ['09:00', end], ['04:00', '11:59'], ['09:01', until])
const shifts = {
  A: shift(10, [interval(1, ['09:00', '18:00'], wide, late)], { week, ...lunch }),
  B: shift(11, [morning(), interval(2, ['13:00', '18:00'], ['12:30', '17:59'], ['13:01', '23:59'])], { week }),
  C: shift(12, [morning('12:30', '12:29'), interval(2, ['14:00', '18:00'], ['12:30', '17:59'], ['14:01', '23:59'])], {
    week,
  }),
  N: shift(20, [
    interval(1, ['22:00', '06:00'], ['21:00', '23:00'], ['05:00', '08:00'], {
      clockOutNextDay: 1,
      clockOutLimitStartNextDay: 1,
      clockOutLimitEndNextDay: 1,
    }),
  ]),
  T: shift(21, [interval(3, ['08:00', '16:00'], ['07:00', '09:00'], ['15:00', '18:00'])]),
  L: shift(22, [interval(4, ['14:00', '22:00'], ['12:00', '21:59'], ['14:01', '23:59'])]),
  F: shift(30, [], { week, workDuration: 480, startNewDayClockTime: '05:00' }),
  G: shift(31, [], { week, workDuration: 480, startNewDayClockTime: '00:00' }),
  D: shift(23, [interval(5, ['07:00', '19:00'], ['05:00', '18:59'], ['07:01', '23:59'])]),
  /** Its clock-in window was set the wrong way round. */
  R: shift(14, [interval(1, ['09:00', '18:00'], ['10:00', '09:30'], late)], { week }),
  /** In a bakery. */
  K: shift(15, [interval(1, ['04:00', '12:00'], ['04:00', '11:59'], ['04:01', '23:59'])], { week }),
  E: shift(13, [interval(1, ['09:00', '18:00'], wide, late)], {
    week,
    ...lunch,
    enableElastic: 1,
    mapClockShiftElastic: {
      ELASTIC_CLOCK_TYPE: '1',
      ELASTIC_CLOCK_ERALY_ARRIVAL_DEPARTURE_LIMIT: '30',
      ELASTIC_CLOCK_LATE_ARRIVAL_DEPARTURE_LIMIT: '30',
    },
  }),
}
export type Name = keyof typeof shifts

const holidays: Record<string, Omit<CalendarDay, 'exactDate'> | undefined> = {
  '2026-10-01': { isHoliday: 1, isLegal: true },
  '2026-10-02': { isHoliday: 1, isLegal: true },
  '2026-10-05': { isHoliday: 1 },
  '2026-10-10': { isHoliday: 0 },
}
export const calendar = (date: string): CalendarDay | undefined =>
  holidays[date] && { exactDate: date, ...holidays[date] }

export const overtime = (dateType: number, calculationType: number): OvertimeRule => ({
  dateType,
  allowOvertime: 1,
  calculationType,
  isDeductRestTime: 1,
  isAccounting: 1,
  deductRestTimeDurations: [{ overtimeDuration: 300, deductDuration: 60 }],
  deductRestTimeIntervals: [{ startTime: '12:00', endTime: '13:00' }],
  overtimeParams: [
    ['ACCOUNTING_TYPE', '1'],
    ['DEDUCT_REST_TIME_TYPE', '1'],
    ['MIN_OVERTIME_DURATION', '30'],
    ['MAX_OVERTIME_DUTRATION', '240'],
    ['CALCULATE_OVERTIME_AFTER_OFF_WORK', '30'],
  ].map(([code, value]) => ({ code, value })),
})

export interface Case {
  shift: Name
  /** What the next day has, by shifts. */
  next?: Name
  date?: string
  punches?: string[]
  leave?: [type: number, from: string, to: string][]
  reclock?: [side: 1 | 0, at: string]
  params?: Record<string, string>
  special?: SpecialDate[]
  festival?: number
  since?: string
  isOff?: boolean
  /** They come on a day of rest. */
  isExtra?: boolean
}
export const monday = '2026-11-02'

/** "+06:03" is on the next day, "08:55*" outside all places; a text with a day stays. */
export const moment = (date: string, text: string) => {
  const [, day, next, time] = /^(?:(\d{4}-\S+) )?(\+?)(\d\d:\d\d)/.exec(text)!
  return momentAt(day ?? date, minutesOf(time) + (next ? 1440 : 0))
}

export const office = ({
  shift: name,
  next,
  date = monday,
  punches = [],
  leave = [],
  reclock,
  params = {},
  special = [],
  festival = 1,
  since,
  isOff,
  isExtra,
}: Case) => {
  const byShift = ['N', 'T', 'L', 'D'].includes(name)
  const rule: ClockRule = {
    id: 1,
    organizationId: 1,
    name: '',
    clockType: byShift ? 3 : ['F', 'G'].includes(name) ? 4 : 1,
    festivalHolidayNoClock: festival,
    ruleCommutingParams: Object.entries({ OUT_CIRCLE_AREA_CLOCK_RESULT: '1', ...params }).map(([code, value]) => ({
      code,
      value,
    })),
    ruleMembers: null,
    ruleWhiteList: null,
    clockPositions: [],
    clockShiftCycles: [],
    clockShifts: byShift ? [] : [shifts[name]],
    specialDates: special,
    overtimes: [overtime(1, 2), overtime(2, 1), overtime(3, 1)],
  }
  const plan: Record<string, ClockShift | undefined> = { [date]: shifts[name], [dayAfter(date)]: next && shifts[next] }
  const duty = (day: string): Duty | undefined => {
    const found = dutyOf(day, rule, {
      calendar,
      schedule: plan[day] ?? (byShift ? { id: 0, isWorkday: 0 } : undefined),
      since: since ? moment(date, since) : undefined,
      isExtra: isExtra && day === date,
    })
    return found && isOff && day === date ? { ...found, isOff } : found
  }
  const applications: Excuse[] = leave.map(([type, from, to]) => ({
    type,
    from: moment(date, from),
    to: moment(date, to),
  }))
  if (reclock) applications.push({ type: 51, side: reclock[0], from: moment(date, reclock[1]), to: 0 })
  const made: (Punch & { date: string })[] = []
  const dayOf = (day: string, now: number): Day | undefined => {
    const asked = duty(day)
    return asked && judge(asked, { punches: made.filter(punch => punch.date === day), applications }, now)
  }
  const place = (now: number, day = dayAfter(date, now >= momentAt(date, 1440) ? 1 : 0)) =>
    clockAt(
      [-1, 0, 1].flatMap(days => dayOf(dayAfter(day, days), now) ?? []),
      now,
    )
  for (const text of punches) {
    const time = moment(date, text)
    const open = place(time)
    if (open)
      made.push({
        id: made.length + 1,
        time: time + 40_000,
        side: open.side,
        spanId: open.span.id,
        date: open.date,
        scope: text.endsWith('*') ? Number(params.OUT_CIRCLE_AREA_CLOCK_RESULT ?? 1) : 3,
      })
  }
  return { rule, duty, dayOf, place, applications, made }
}
