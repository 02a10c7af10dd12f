/*
 * Describes with zod what the attendance requests may send: clocking in, rules with their shifts,
 * places and special dates, overtime, schedules and statistics. Small schemas such as `time` and
 * `maybeFlag` build up intervals, shifts and rules, and `attendanceBodies` assigns the results to
 * request names. Parsing also normalizes: clock times are padded, several missing values get
 * defaults and pairs of dates are sorted, so handlers should work with the parsed value and not
 * with the raw body. Creating a rule demands more than changing one, which is why `addRule` spells
 * out its own fields beside `ruleChange`.
 */
import { z } from 'zod'
import { areInOrder } from '~/model/rules/attendance/workTimesEditor'
import {
  count,
  day,
  figure,
  flag,
  id,
  ids,
  many,
  maybeId,
  moment,
  named,
  nothing,
  text,
  withOthers,
} from '~/model/records/wire'

/**
 * Takes `7:05` as well as `07:05` and always gives the second form; `24:00` is refused. With the
 * width fixed, comparing two times as text gives their order in the day.
 */
const time = z
  .string()
  .regex(/^([01]?\d|2[0-3]):[0-5]\d$/)
  .transform(value => value.padStart(5, '0'))
/**
 * Null and a missing value both become undefined, so readers have one case to test. `??` keeps a
 * 0, which `||` would turn into undefined.
 */
const maybeFlag = flag.nullish().transform(value => value ?? undefined)

/**
 * A time here has no date. Whether a limit falls on the following day is told by its `NextDay`
 * flag alone, so the two have to be read together before limits are compared.
 */
const interval = z.object({
  id: maybeId,
  clockInTime: time,
  clockOutTime: time,
  clockInLimitStart: time,
  clockInLimitEnd: time,
  clockOutLimitStart: time,
  clockOutLimitEnd: time,
  startWorkName: text(20),
  endWorkName: text(20),
  isClockInMust: maybeFlag,
  isClockOutMust: maybeFlag,
  clockInLimitStartNextDay: maybeFlag,
  clockInLimitEndNextDay: maybeFlag,
  clockOutLimitStartNextDay: maybeFlag,
  clockOutLimitEndNextDay: maybeFlag,
})
/**
 * The rest times are filled in as 12:00 and 13:00 even when `enableRestTime` is off or missing, so
 * their presence doesn't mean that there is a rest: test the flag. `week` is a text of one to
 * seven digits from 0 to 6, such as `1,2,3,4,5`. A missing list of intervals becomes an empty one,
 * and `isWorkday` counts as 1 unless sent.
 */
const shift = z.object({
  id: maybeId,
  ruleId: maybeId,
  name: text(8),
  week: z
    .union([z.string().regex(/^([0-6](,[0-6]){0,6})?$/), z.null()])
    .optional()
    .transform(value => value ?? undefined),
  isWorkday: flag.default(1),
  clockShiftTimeIntervals: many(interval, 4)
    .nullish()
    .transform(list => list ?? []),
  enableRestTime: maybeFlag,
  restLimitStart: time.nullish().transform(value => value ?? '12:00'),
  restLimitEnd: time.nullish().transform(value => value ?? '13:00'),
  enableElastic: maybeFlag,
  mapClockShiftElastic: named(z.coerce.string().max(20))
    .nullish()
    .transform(map => map ?? undefined),
  workDuration: figure(-1, 1440),
  startNewDayClockTime: time.nullish().transform(value => value ?? undefined),
})

/**
 * Allows values from `-most` to `most`, so 90 for a latitude and 180 for a longitude. A missing
 * value gets its own message, and it has to be refused before the last step, since
 * `Number(undefined)` is NaN.
 */
const coordinate = (most: number, name: string) =>
  figure(-most, most, `请输入正确的${name}`)
    .refine(value => value !== undefined, `${name}不能为空`)
    .transform(Number)
/**
 * Both coordinates are required, while `rangeLimit` becomes 300 when none is given. `addRule`,
 * `addLocation` and `putLocation` share this shape, so a change here affects all three.
 */
const position = z.object({
  id: maybeId,
  name: text(100),
  address: text(200),
  lat: coordinate(90, '纬度'),
  lon: coordinate(180, '经度'),
  rangeLimit: figure(1, 100_000).transform(value => value ?? 300),
})

/**
 * The short form for special dates: just start and end, with none of the limits or flags of
 * `interval`. `areInOrder` receives a list of these.
 */
const period = z.object({ clockInTime: time, clockOutTime: time })
/**
 * One date or two, in one text with a comma between. The parts may come in either order and with
 * blanks around them; the result is sorted and has a bare comma.
 */
const dates = z.string().transform((value, context) => {
  // `safeParse` reports a bad part instead of throwing, so all failures can end in the single
  // message below.
  const found = value.split(',').map(one => day.safeParse(one.trim()))
  // Splitting an empty text still gives one part, so the length can't reveal that no date was
  // sent; the test of `data` refuses a part that parsed to nothing.
  if (found.length > 2 || found.some(one => !one.success || !one.data)) {
    context.addIssue({ code: 'custom', message: '请选择日期' })
    // The issue added above is what makes parsing fail. `NEVER` only ends the function without
    // widening its result type.
    return z.NEVER
  }
  // The comma has a meaning further on: `special` takes it as the sign that there are two dates.
  return found
    .map(one => one.data as string)
    .sort()
    .join(',')
})
/**
 * The first check ties the flag to the number of dates: with `isTimeInterval` 1 the text must
 * contain a comma, with 0 it must not, so two dates sent with 0 are refused. The second looks at
 * the order of the times only where `isNeedClock` is set, because otherwise nobody clocks by them.
 */
const special = z
  .object({
    isNeedClock: flag,
    isTimeInterval: flag,
    specialDate: dates,
    specialDateClockTimes: many(period, 4, { least: 1 }),
    isRepeat: flag.default(0),
    reason: text(20, '请填写事由'),
  })
  .refine(({ isTimeInterval, specialDate }) => !!isTimeInterval === specialDate.includes(','), '请选择日期')
  .refine(
    ({ isNeedClock, specialDateClockTimes }) => !isNeedClock || areInOrder(specialDateClockTimes),
    '请设置合理的时间段',
  )

/**
 * Whole minutes within one day, 1440 being 24 hours. Texts are converted first, so `90` sent as
 * text becomes the number 90, while 7.5 is refused.
 */
const minutes = z.coerce.number().int().min(0).max(1440)
/**
 * The `value` of a parameter is tested as a number but stays a text: `1.5` comes out as text and
 * readers must convert it. A word gives NaN, which is not at least 0, and so gets the message.
 */
const overtime = z.object({
  dateType: z.coerce.number().int().min(1).max(3),
  allowOvertime: flag,
  calculationType: z.coerce.number().int().min(1).max(3),
  isDeductRestTime: flag,
  isAccounting: flag,
  deductRestTimeDurations: many(z.object({ overtimeDuration: minutes, deductDuration: minutes }), 5),
  deductRestTimeIntervals: many(z.object({ startTime: time, endTime: time }), 20),
  overtimeParams: many(
    z.object({ code: text(80), value: text(20).refine(value => Number(value) >= 0, '请输入数字') }),
    20,
  ),
})
/**
 * The lower and the upper limit are both three, so the settings travel as a whole: to change one
 * entry, a caller sends the other two as well.
 */
const overtimes = many(overtime, 3, { least: 3 })

/**
 * Written by hand because the schema below refers to itself, and TypeScript can't infer a type
 * from its own definition. A field added to one must be added to the other.
 */
interface Member {
  objectType: number
  objectId: number
  objectName: string
  children?: Member[] | null
}
/**
 * `z.lazy` puts off reading `member` until something is parsed; used directly, the constant would
 * be read before it has a value. The limit on `children` applies to one list at a time, not to the
 * whole tree.
 */
const member: z.ZodType<Member> = z.lazy(() =>
  z.object({
    objectType: z.coerce.number().int(),
    objectId: id,
    objectName: text(100),
    children: many(member, 50_000).nullish(),
  }),
)
/**
 * Null and a missing list pass through as they are, so a handler can tell a list that wasn't sent
 * from one that was sent empty.
 */
const members = many(member, 50_000).nullish()
/**
 * The object may be left out but not be null, whereas `came` and `went` inside it may be either.
 */
const memberChanges = z.object({ came: members, went: members }).optional()
const params = many(z.object({ code: text(80), value: text(100), name: text(100), description: text(300) }), 60)

/**
 * A day holds nothing but its shift, so its place in the list is its place in the cycle: with
 * shifts 4, 4, 7 the third day has shift 7. Sorting the list or dropping repeats would change the
 * cycle.
 */
const cycle = z.object({
  id: maybeId,
  ruleId: id,
  name: text(8, '请输入周期名称'),
  clockShiftCycleDays: many(z.object({ shiftId: id }), 366, { least: 1 }),
})

/**
 * Plain fields, to be spread into the schemas that need a span of time.
 */
const range = { startDate: moment, endDate: moment }
/**
 * For the statistics that can be narrowed to one person; their counterparts ending in `All` take
 * the range without `userId`.
 */
const someone = z.object({ ...range, userId: maybeId })

/**
 * The limit counts characters of the text, not bytes of a picture. `addFaceInfo` checks the
 * picture with this and then replaces the list by undefined, so handlers don't receive it.
 */
const picture = z.string().max(2_000_000)
/** What the phone measured of a face; nothing where the picture shows none. */
const faceMeasure = many(z.number().min(-10).max(10), 128, { least: 128 })
  .nullish()
  .transform(measure => measure ?? undefined)

/**
 * Shared by `putClockAll` and `putLeaveClock`. `selfChooseShift` has no default here, unlike in
 * `addRule`, where it becomes 0: a change that doesn't mention it arrives as undefined and not as
 * a request to switch it off.
 */
const ruleChange = z.object({
  name: text(40),
  selfChooseShift: maybeFlag,
  ruleCommutingParams: params.nullish(),
  ruleMembers: members,
  ruleWhiteList: members,
  /** Counts before the lists, which may be older than another manager's change. */
  changed: z.object({ ruleMembers: memberChanges, ruleWhiteList: memberChanges }).nullish(),
  clockShifts: many(shift, 50).nullish(),
})

/** What the requests of `attendanceApi` take. */
export const attendanceBodies = {
  getCommuting: z.object({ clockType: count(), ...range }),
  clockCheck: withOthers(z.object({ ruleId: maybeId, clockType: count() }), 'ruleType'),
  clockIn: withOthers(
    z.object({
      address: text(300),
      lat: figure(-90, 90),
      lon: figure(-180, 180),
      clockType: count(),
      faceMeasure,
    }),
    'method',
    'clockDate',
    'clockDirction',
    'ruleId',
    'clockShiftId',
    'clockTimeIntervalId',
    'faceImage',
  ),
  // Only what was measured is kept.
  addFaceInfo: z.object({ images: many(picture, 1, { least: 1 }).transform(() => undefined), faceMeasure }),
  getlocationToAddress: withOthers(z.object({ lat: figure(-90, 90), lng: figure(-180, 180) }), 'from'),
  attendance: z.object(range),

  getClockList: z.object({ ruleId: maybeId, clockType: count() }),
  addRule: z.object({
    name: text(40, '请设置规则名称'),
    description: text(300),
    clockType: z.coerce.number().pipe(z.literal([1, 3, 4])),
    selfChooseShift: flag.default(0),
    ruleCommutingParams: params,
    ruleMembers: members,
    ruleWhiteList: members,
    clockPositions: many(position, 100, { least: 1, need: '请设置打卡位置' }),
    clockShifts: many(shift, 50, { least: 1 }),
    specialDates: many(special, 1000).nullish(),
    overtimes,
  }),
  putClockAll: ruleChange,
  putLeaveClock: ruleChange,
  delRule: nothing,

  addLocation: withOthers(position, 'ruleType'),
  putLocation: position,
  addTime: shift,
  putTime: shift,
  inquireTime: withOthers(z.object({ ruleId: id, isWorkday: count() }), 'clockType'),
  inquireLocation: z.object({ ruleId: id }),
  addshiftCycle: cycle,
  putshiftCycle: cycle,
  shiftCycleList: withOthers(z.object({ ruleId: id }), 'isWorkday', 'clockType'),
  addSpecialDates: special,
  putSpecialDates: special,
  inquireSpecialDates: z.object({ ruleId: id }),
  /** Phones of earlier versions send the bare list. */
  putOverTime: z.preprocess(body => (Array.isArray(body) ? { overtimes: body } : body), z.object({ overtimes })),

  chooseShiftMe: z.object({ ruleId: id, shiftDate: day, shiftId: id }),
  getShiftSchedule: z.object({ ruleId: id, ...range }),
  getShiftScheduleMe: z.object({ ruleId: maybeId, ...range }),
  saveShiftSchedule: z.object({
    ruleId: id,
    ...range,
    userClockShiftSchedules: many(
      z.object({
        userId: id,
        days: many(day, 2000).optional(),
        clockShiftSchedules: many(z.object({ shiftDate: day, shiftId: id }), 2000),
      }),
      5000,
    ),
  }),

  getCalendar: z.object(range),
  getAttendanceRecord: z.object({ ...range, userIds: ids, clockType: count() }),
  getAttendanceRecordMe: z.object({ ...range, clockType: count() }),
  getAttendanceRecordListMe: z.object({ ...range, clockType: count(), userId: maybeId }),
  getAttendanceRecordList: z.object({ ...range, clockType: count(), userIds: ids }),

  getAbnormal: someone,
  getAbnormalAll: z.object(range),
  getStatisticStaff: someone,
  getStatisticStaffAll: z.object(range),
  getAttendanceList: someone,
  getAttendanceListAll: z.object(range),
  getAttendance: z.object({ ...range, userIds: ids, attendanceType: ids }),
  getAttendanceAll: z.object({ ...range, attendanceType: ids }),
  getOvertimeTotal: someone,
  getOvertimeTotalAll: z.object(range),
  getOvertimeDetail: z.object({ ...range, userIds: ids, dateTypes: ids, checkComputation: ids }),
  getOvertimeDetailAll: z.object({ ...range, dateTypes: ids, checkComputation: ids }),
  getEgressTotal: withOthers(z.object(range), 'clockType'),
  getEgressDetail: withOthers(z.object(range), 'clockType'),
}
/**
 * The output type, thus the shift after parsing: times are padded, rest times filled in and the
 * intervals are always a list. What a page may send is the looser input type.
 */
export type ShiftBody = z.output<typeof shift>
export type CycleBody = z.output<typeof cycle>
export type MemberBody = Member
