import { expect, test } from 'vitest'
import type {
  CalendarDay,
  ClockInterval,
  ClockRule,
  ClockShift,
  Duty,
  OvertimeRule,
  SpecialDate,
} from '~/model/records/attendance'
import { beginningOf, overtimeOf } from './overtime'
import { clockAt } from './nextPunch'
import { type Day, type Excuse, judge, type Punch } from './lateAndAbsent'
import { dayAfter, momentAt, minutesOf, timeText } from '../dayMinutes'
import { dutyOf } from './requiredWork'
import { reclockRefusal } from './missedPunches'
import { ruleFor } from './ruleOfPerson'
import { specialRefusal } from './specialDates'
import { workBetween } from './leaveHours'

const interval = (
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
const week = '1,2,3,4,5'
const lunch = { enableRestTime: 1, restLimitStart: '12:00', restLimitEnd: '13:00' }
const shift = (id: number, clockShiftTimeIntervals: ClockInterval[], more: Partial<ClockShift> = {}): ClockShift => ({
  id,
  isWorkday: 1,
  clockShiftTimeIntervals,
  ...more,
})

const wide: [string, string] = ['04:00', '17:59']
const late: [string, string] = ['09:01', '23:59']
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
  F: shift(30, [], { week, workDuration: 480, startNewDayClockTime: '05:00' }),
  /** Its clock-in window was set the wrong way round. */
  R: shift(14, [interval(1, ['09:00', '18:00'], ['10:00', '09:30'], late)], { week }),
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
type Name = keyof typeof shifts

const calendar = (date: string): CalendarDay | undefined =>
  ({
    '2026-10-01': { isHoliday: 1, isLegal: true },
    '2026-10-02': { isHoliday: 1, isLegal: true },
    '2026-10-05': { isHoliday: 1 },
    '2026-10-10': { isHoliday: 0 },
  })[date] && {
    exactDate: date,
    ...(
      {
        '2026-10-01': { isHoliday: 1, isLegal: true },
        '2026-10-02': { isHoliday: 1, isLegal: true },
        '2026-10-05': { isHoliday: 1 },
        '2026-10-10': { isHoliday: 0 },
      } as Record<string, Omit<CalendarDay, 'exactDate'>>
    )[date],
  }

const overtime = (dateType: number, calculationType: number): OvertimeRule => ({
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

interface Case {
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
}
const monday = '2026-11-02'

/** "+06:03" is on the next day, "08:55*" outside all places; a text with a day stays. */
const moment = (date: string, text: string) => {
  const [, day, next, time] = /^(?:(\d{4}-\S+) )?(\+?)(\d\d:\d\d)/.exec(text)!
  return momentAt(day ?? date, minutesOf(time) + (next ? 1440 : 0))
}

const office = ({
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
}: Case) => {
  const byShift = name === 'N' || name === 'T'
  const rule: ClockRule = {
    id: 1,
    organizationId: 1,
    name: '',
    clockType: byShift ? 3 : name === 'F' ? 4 : 1,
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

const labels: Record<number, string> = { 2: '迟到', 3: '早退', 4: '缺卡', 5: '旷工', 6: '其他' }
const said = (day: Day | undefined) =>
  day
    ? `${day.details.map(it => `${it.in.result ?? ''}/${it.out.result ?? ''}`).join(' ')} ${day.detail.map(({ result, time, duration }) => `${labels[result]}${duration || time}`).join(' ') || ['', '正常', '结算中'][day.isNormal]}`
    : ''

test('a day comes to what its punches, its leave and its rule make of it', () => {
  const one = (specialDate: string, isNeedClock: number): SpecialDate => ({
    isNeedClock,
    isTimeInterval: 0,
    specialDate,
    isRepeat: 0,
    reason: '',
    specialDateClockTimes: [{ clockInTime: '09:30', clockOutTime: '15:30' }],
  })
  const every = (specialDate: string, isNeedClock: number): SpecialDate => ({
    ...one(specialDate, isNeedClock),
    isRepeat: 1,
  })
  const table: [about: string, it: Case, outcome: string][] = [
    ['1 seconds are cut off', { shift: 'A', punches: ['09:00', '18:00'] }, '1/1 正常'],
    [
      '2 a window reaches to the next clock-in',
      { shift: 'C', punches: ['08:55', '12:33', '13:50', '18:02'] },
      '1/1 1/1 正常',
    ],
    ['3 lunch is no work missed', { shift: 'A', punches: ['13:30', '18:00'] }, '3/1 迟到210'],
    ['4 who leaves early has clocked out', { shift: 'A', punches: ['08:50', '16:30'] }, '1/4 早退90'],
    ['5 a later punch takes its place', { shift: 'A', punches: ['08:50', '16:30', '18:05'] }, '1/1 正常'],
    ['6 nobody came', { shift: 'A' }, '6/6 旷工480'],
    ['7 two sides missing', { shift: 'B', punches: ['08:55', '18:01'] }, '1/6 6/1 缺卡2'],
    ['8 late after lunch', { shift: 'B', punches: ['08:55', '12:02', '13:10', '18:01'] }, '1/1 3/1 迟到10'],
    ['9 a night before a rest day', { shift: 'N', punches: ['21:50', '+06:03'] }, '1/1 正常'],
    [
      '10 a night before a day',
      { shift: 'N', next: 'T', punches: ['21:55', '+07:40', '+07:45', '+16:02'] },
      '1/1 正常',
    ],
    ['11 a night without an end', { shift: 'N', punches: ['21:50'] }, '1/6 缺卡1'],
    ['11 mended by a re-clock of another day', { shift: 'N', punches: ['21:50'], reclock: [0, '06:00'] }, '1/1 正常'],
    ['12 a Saturday that works', { shift: 'A', date: '2026-10-10', punches: ['08:58', '18:01'] }, '1/1 正常'],
    ['13 a holiday', { shift: 'A', date: '2026-10-01' }, ''],
    ['14 shifts know no holidays', { shift: 'T', date: '2026-10-01' }, '6/6 旷工480'],
    ['15 works through holidays', { shift: 'A', date: '2026-10-05', festival: 0 }, '6/6 旷工480'],
    ['15 and needn’t make up for them', { shift: 'A', date: '2026-10-10', festival: 0 }, ''],
    [
      '16 a date that must be clocked',
      { shift: 'A', date: '2026-11-07', special: [one('2026-11-07', 1)], punches: ['09:25', '15:31'] },
      '1/1 正常',
    ],
    [
      '16 and again every two weeks',
      { shift: 'A', date: '2026-11-07', special: [every('2026-10-10', 1)], punches: ['09:25'] },
      '1/6 缺卡1',
    ],
    ['16 but not in between', { shift: 'A', date: '2026-11-14', special: [every('2026-10-10', 1)] }, ''],
    ['16 nor on a public holiday', { shift: 'A', date: '2026-10-05', special: [every('2026-09-21', 1)] }, ''],
    [
      '16 unless holidays are worked',
      { shift: 'A', date: '2026-10-05', festival: 0, special: [every('2026-09-21', 1)] },
      '6/6 旷工360',
    ],
    [
      '16 nor where a day off was added',
      {
        shift: 'A',
        date: '2026-11-07',
        special: [{ ...one('2026-11-02,2026-11-08', 0), isTimeInterval: 1 }, every('2026-10-10', 1)],
      },
      '',
    ],
    [
      '16 every other Monday off, by shifts as well',
      { shift: 'T', date: '2026-10-05', special: [every('2026-09-21', 0)] },
      '',
    ],
    [
      '16 a holiday that was picked itself',
      { shift: 'A', date: '2026-10-05', special: [one('2026-10-05', 1)], punches: ['09:25', '15:31'] },
      '1/1 正常',
    ],
    ['17 asks nothing any more', { shift: 'A', isOff: true, punches: [] }, '7/7 正常'],
    [
      '18 back after a morning off',
      { shift: 'A', leave: [[11, '09:00', '12:00']], punches: ['12:55', '18:00'] },
      '1/1 正常',
    ],
    ['19 back too late', { shift: 'A', leave: [[11, '09:00', '12:00']], punches: ['13:20', '18:00'] }, '3/1 迟到20'],
    ['20 leave covers the clock-in', { shift: 'A', leave: [[11, '09:00', '12:00']], punches: ['18:02'] }, '7/1 正常'],
    ['21 left before the leave was passed', { shift: 'A', punches: ['08:55', '14:03'] }, '1/4 早退237'],
    [
      '21 and excused afterwards',
      { shift: 'A', punches: ['08:55', '14:03'], leave: [[11, '14:00', '18:00']] },
      '1/1 正常',
    ],
    ['22 on a trip', { shift: 'A', leave: [[12, '2026-11-01 09:00', '2026-11-03 12:00']] }, '7/7 正常'],
    [
      '22 back from a trip',
      {
        shift: 'A',
        date: '2026-11-03',
        leave: [[12, '2026-11-01 09:00', '2026-11-03 12:00']],
        punches: ['13:25', '18:00'],
      },
      '3/1 迟到25',
    ],
    ['23 inside is better than outside', { shift: 'A', punches: ['08:55*', '08:58', '18:05'] }, '1/1 正常'],
    [
      '24 field work, late',
      { shift: 'A', params: { OUT_CIRCLE_AREA_CLOCK_RESULT: '2' }, punches: ['09:12*', '18:05'] },
      '3/1 迟到12',
    ],
    ['25 late arrival moves the end', { shift: 'E', punches: ['09:20', '18:10'] }, '1/4 早退10'],
    [
      '25 leave of the next day changes nothing',
      {
        shift: 'E',
        punches: ['09:20', '18:25'],
        leave: [
          [11, '+09:00', '+18:00'],
          [13, '20:00', '21:00'],
        ],
      },
      '1/1 正常',
    ],
    [
      '25 nobody makes up for lateness while on leave',
      { shift: 'E', punches: ['09:20'], leave: [[11, '14:00', '18:00']] },
      '1/7 正常',
    ],
    [
      '25 back from leave in time',
      { shift: 'E', punches: ['13:05', '18:00'], leave: [[11, '09:00', '12:00']] },
      '3/1 迟到5',
    ],
    [
      '26 leave of the next day doesn’t free this one',
      { shift: 'F', leave: [[11, '+00:00', '+23:59']] },
      '6/7 旷工480',
    ],
    ['26 nor does half a day', { shift: 'F', leave: [[11, '09:00', '13:00']] }, '6/7 旷工240'],
    ['26 a whole one does', { shift: 'F', leave: [[11, '09:00', '18:00']] }, '7/7 正常'],
    ['26 free hours end at five', { shift: 'F', punches: ['10:20', '+01:30'] }, '1/1 正常'],
    ['30 a rule made that afternoon', { shift: 'A', since: '15:00', punches: ['15:05', '18:00'] }, '3/1 迟到5'],
  ]
  for (const [about, it, outcome] of table) {
    const { dayOf } = office(it)
    const date = it.date ?? monday
    expect(said(dayOf(date, momentAt(date, 5 * 1440))), about).toBe(outcome)
  }
  expect(
    office({ shift: 'F', reclock: [1, '18:30'] }).dayOf(monday, momentAt(monday, 4000))!.details[0].in.time,
    'free hours have no set time that a re-clock is near',
  ).toBe(moment(monday, '18:30'))
  const { dayOf } = office({ shift: 'A' })
  expect(said(dayOf(monday, moment(monday, '18:30'))), 'missing as soon as its window has closed').toBe('6/ 缺卡1')
  expect(
    said(
      office({ shift: 'N', next: 'T', punches: ['21:55', '+07:40', '+07:45', '+16:02'] }).dayOf(
        dayAfter(monday),
        momentAt(monday, 4000),
      ),
    ),
  ).toBe('1/1 正常')
})

test('the clock offers the side that comes next', () => {
  const side = (it: Case, at: string) => {
    const place = office(it).place(moment(it.date ?? monday, at))
    return place ? `${place.side ? '上班' : '下班'} ${new Date(place.due).toTimeString().slice(0, 5)}` : ''
  }
  for (const [it, at, offered] of [
    [{ shift: 'C', punches: ['08:55'] }, '12:31', '下班 12:30'],
    [{ shift: 'A', punches: ['08:55'] }, '+00:20', '下班 18:00'],
    // They work another shift than planned: that was no end.
    [{ shift: 'T', punches: ['15:50'] }, '+00:20', '下班 16:00'],
    [{ shift: 'A', punches: ['08:55', '18:02'] }, '+00:20', ''],
    [{ shift: 'B', punches: ['11:55'] }, '+00:20', '下班 18:00'],
    [{ shift: 'B', punches: ['08:55', '12:02'] }, '+00:20', ''],
    [{ shift: 'C', punches: ['08:55', '12:33'] }, '13:49', '上班 14:00'],
    [{ shift: 'A', punches: ['08:50', '16:30'] }, '18:00', '下班 18:00'],
    [{ shift: 'B', punches: ['08:55'] }, '13:10', '上班 13:00'],
    [{ shift: 'N', punches: ['21:50'] }, '23:30', ''],
    [{ shift: 'N', punches: ['21:50'] }, '+05:30', '下班 06:00'],
    [{ shift: 'N', punches: ['21:50', '+06:03'] }, '+09:00', ''],
    [{ shift: 'N', next: 'T', punches: ['21:55'] }, '+07:39', '下班 06:00'],
    [{ shift: 'N', next: 'T', punches: ['21:55', '+07:40'] }, '+07:41', '上班 08:00'],
    [{ shift: 'E', punches: ['09:20'] }, '18:00', '下班 18:20'],
    [{ shift: 'F', punches: ['10:20'] }, '+01:00', '下班 04:59'],
    [{ shift: 'A', date: '2026-10-01' }, '09:00', ''],
    [{ shift: 'R' }, '08:50', '上班 09:00'],
    [{ shift: 'R', punches: ['08:50', '18:06'] }, '18:20', '下班 18:00'],
  ] as [Case, string, string][])
    expect(side(it, at), `${it.shift} ${at}`).toBe(offered)
})

test('a window that was set the wrong way round keeps nobody out, and is never tomorrow’s', () => {
  const { rule } = office({ shift: 'A' })
  const windows = (times: [string, string], inWindow: [string, string], outWindow = late, next = {}) => {
    const [
      {
        inWindow: [from, to],
        outWindow: [first, last],
      },
    ] = dutyOf(
      monday,
      { ...rule, clockShifts: [shift(1, [interval(1, times, inWindow, outWindow, next)], { week })] },
      { calendar },
    )!.spans
    return [from, to, first, last]
      .map(minute => `${minute < 0 ? '-' : minute >= 1440 ? '+' : ''}${timeText(minute)}`)
      .join(' ')
  }
  const day: [string, string] = ['08:00', '17:00']
  for (const [about, found, expected] of [
    ['both ends after the clock-in', windows(day, ['10:00', '09:30']), '04:00 09:30 09:01 23:59'],
    ['both before it', windows(day, ['07:00', '06:30']), '07:00 16:59 09:01 23:59'],
    ['changed places', windows(day, ['10:00', '07:00'], ['19:00', '16:30']), '07:00 10:00 16:30 19:00'],
    ['a clock-out that was to end later', windows(day, wide, ['16:30', '16:00']), '04:00 17:59 16:30 23:59'],
    ['at night from the evening on', windows(['00:30', '08:00'], ['01:30', '01:00']), '-22:30 01:00 09:01 23:59'],
    [
      'over midnight, as set',
      windows(['22:00', '06:00'], ['21:00', '01:00'], ['05:00', '08:00'], {
        clockInLimitEndNextDay: 1,
        clockOutLimitStartNextDay: 1,
        clockOutLimitEndNextDay: 1,
      }),
      '21:00 +01:00 +05:00 +08:00',
    ],
  ])
    expect(found, about).toBe(expected)
})

test('overtime belongs to the day of its shift, without its own hours, each minute once', () => {
  const saturday = '2026-11-07'
  const minutes = (kind: 1 | 2 | 3, it: Case, date: string, change: Partial<OvertimeRule>) => {
    const { duty, dayOf, applications, made } = office(it)
    const isWork = (found: Duty | undefined) => (found?.spans.length ? found : undefined)
    const [before, current, next] = [-1, 0, 1].map(days => isWork(duty(dayAfter(date, days))))
    const day = current && dayOf(date, momentAt(date, 5000))
    const reach = () => [beginningOf(current, before), 1440 + beginningOf(next, current)] as [number, number]
    const rules = [1, 2, 3].map(dateType => ({ ...overtime(dateType, kind), ...change }))
    return (
      overtimeOf(date, calendar(date)?.isLegal ? 3 : day ? 1 : 2, rules, {
        day,
        applications,
        punches: made.filter(punch => punch.date === date),
        reach,
      })?.minutes ?? 0
    )
  }
  const filed = (...periods: [string, string][]) =>
    periods.map(([from, to]): [number, string, string] => [14, from, to])
  const byLength: Partial<OvertimeRule> = { overtimeParams: [{ code: 'DEDUCT_REST_TIME_TYPE', value: '2' }] }
  // Minutes by the approval, by the punches, by both.
  const table: [
    about: string,
    it: Case,
    minutes: [number, number, number],
    date?: string,
    change?: Partial<OvertimeRule>,
  ][] = [
    ['an evening', { shift: 'A', punches: ['08:55', '20:45'], leave: filed(['18:00', '20:00']) }, [120, 135, 120]],
    [
      'gone before it began',
      { shift: 'A', punches: ['08:55', '18:05'], leave: filed(['18:00', '20:00']) },
      [120, 0, 5],
    ],
    [
      'filed twice, and over the day',
      {
        shift: 'A',
        punches: ['08:55', '20:00'],
        leave: filed(['09:00', '18:00'], ['18:00', '20:00'], ['18:30', '19:30']),
      },
      [120, 90, 120],
    ],
    [
      'flexible hours, come late',
      { shift: 'E', punches: ['09:30', '20:30'], leave: filed(['18:00', '20:30']) },
      [120, 90, 120],
    ],
    [
      'flexible hours, come early',
      { shift: 'E', punches: ['08:30', '18:30'], leave: filed(['17:30', '18:30']) },
      [60, 30, 60],
    ],
    [
      'after the night',
      { shift: 'N', next: 'N', punches: ['21:50', '+07:40'], leave: filed(['+06:00', '+08:00']) },
      [120, 70, 100],
    ],
    [
      'not before the next one',
      { shift: 'N', next: 'N', punches: ['21:50', '+07:40'], leave: filed(['+06:00', '+08:00']) },
      [0, 0, 0],
      dayAfter(monday),
    ],
    ['over midnight', { shift: 'A', leave: filed(['22:00', '+02:00']) }, [240, 0, 0]],
    [
      'into a day off',
      { shift: 'A', date: '2026-11-06', leave: filed(['22:00', '+02:00']) },
      [120, 0, 0],
      '2026-11-06',
    ],
    ['on a day off', { shift: 'A', date: saturday, leave: filed(['09:00', '18:00']) }, [480, 0, 0], saturday],
    [
      'on a public holiday',
      { shift: 'A', date: '2026-10-02', leave: filed(['09:00', '18:00']) },
      [480, 0, 0],
      '2026-10-02',
    ],
    [
      'less for every full five hours',
      { shift: 'A', date: saturday, leave: filed(['09:00', '19:00']) },
      [480, 0, 0],
      saturday,
      byLength,
    ],
    ['during leave', { shift: 'A', leave: [...filed(['18:00', '20:00']), [11, '14:00', '19:00']] }, [60, 0, 0]],
  ]
  for (const [about, it, expected, date = monday, change = {}] of table)
    expect(
      ([1, 2, 3] as const).map(kind => minutes(kind, it, date, change)),
      about,
    ).toEqual(expected)
})

test('hours of leave are those that the days ask', () => {
  const hours = (name: Name, from: string, to: string) => {
    const { duty } = office({ shift: name })
    const days = Array.from({ length: 10 }, (_, at) => duty(dayAfter(monday, at - 1))).filter(it => it !== undefined)
    return workBetween(moment(monday, from), moment(monday, to), days)
  }
  expect(hours('A', '09:00', '18:00')).toBe(9)
  expect(hours('A', '14:00', '2026-11-04 10:00')).toBe(14)
  expect(hours('B', '11:00', '14:00')).toBe(2)
  expect(hours('A', '06:00', '07:00')).toBe(0)
  expect(hours('N', '2026-11-03 02:00', '2026-11-03 06:00')).toBe(4)
  expect(hours('F', '08:00', '20:30')).toBe(12.5)
})

test('whose rule counts, and when a day can still be mended', () => {
  const rule = (id: number, members: [number, number][], more = {}) => ({
    ...office({ shift: 'A' }).rule,
    id,
    ruleMembers: members.map(([objectType, objectId]) => ({ objectType, objectId })),
    ...more,
  })
  const rules = [rule(1, [[3, 100]]), rule(2, [[3, 10]], { leftOut: [8] }), rule(3, [[4, 7]])]
  const mine = (id: number, departments = [10, 100]) => ruleFor({ id, departments }, rules).commute?.id
  expect([mine(7), mine(9), mine(8), mine(9, [11, 100]), mine(9, [11])]).toEqual([3, 2, 1, 1, undefined])

  const now = momentAt('2026-11-10', 600)
  const refusal = (params: Record<string, string>, date = monday, filed = 0) =>
    reclockRefusal(
      {
        ruleCommutingParams: Object.entries(params).map(([code, value]) => ({
          code: `ALLOW_SPULLY_CLOCK_IN${code}`,
          value,
        })),
      },
      date,
      { filed, now },
    )
  expect(refusal({})).toBe('管理员未设置可补卡功能')
  expect(refusal({ '': '1' })).toBeUndefined()
  expect(refusal({ '': '1', _FREQUENCY_MONTH_LIMIT: '2' }, monday, 2)).toBe('补卡次数已上限')
  expect(refusal({ '': '1', _TIME_LIMIT: '3' })).toBe('已超出可补卡时间限制')
  const within = (days: string, at: string) =>
    reclockRefusal(
      {
        ruleCommutingParams: [
          { code: 'ALLOW_SPULLY_CLOCK_IN', value: '1' },
          { code: 'ALLOW_SPULLY_CLOCK_IN_TIME_LIMIT', value: days },
        ],
      },
      monday,
      { filed: 0, now: moment(monday, at) },
    )
  expect(
    ['23:59', '2026-11-03 00:00'].map(at => !within('0', at)),
    'on the day itself',
  ).toEqual([true, false])
  expect(
    ['2026-11-03 23:59', '2026-11-04 00:00'].map(at => !within('1', at)),
    'the whole day after',
  ).toEqual([true, false])
  expect([
    refusal({ '': '1', _MONTH_END_DATE: '5' }, '2026-10-30'),
    refusal({ '': '1', _MONTH_END_DATE: '10' }, '2026-10-30'),
  ]).toEqual(['已超出每月补卡截至日期', undefined])
})

test('special dates that are over neither come nor change', () => {
  const date = (specialDate: string, isRepeat = 0) => ({
    specialDate,
    isRepeat,
    isTimeInterval: Number(specialDate.includes(',')),
  })
  const [past, today, coming] = ['2026-11-04', '2026-11-05', '2026-11-09']
  const running = date('2026-11-02,2026-11-20')
  for (const [about, it, before, isRefused] of [
    ['yesterday', date(past), undefined, true],
    ['today', date(today), undefined, false],
    ['a range up to yesterday', date('2026-11-02,2026-11-04'), undefined, true],
    ['a range that goes on', running, undefined, false],
    ['yesterday and every two weeks', date(past, 1), undefined, false],
    ['that repeats no more', date(past), date(past, 1), false],
    ['a range that ends early', date('2026-11-02,2026-11-04'), running, false],
    ['one moved into the past', date(past), date(coming), true],
    ['another reason for yesterday', date(past), date(past), true],
    ['one of the past for a day to come', date(coming), date(past), false],
  ] as const)
    expect(!!specialRefusal(it, today, before), about).toBe(isRefused)
})
