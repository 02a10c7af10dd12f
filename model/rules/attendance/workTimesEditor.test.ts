import { expect, test } from 'vitest'
import {
  editedShift,
  firstInterval,
  fullText,
  type Interval,
  shiftChecks,
  shiftFrom,
  setChecks,
  weekText,
  windowsRefusal,
  withMidnight,
  withNext,
  withoutOne,
  withPossibleWindows,
  withTime,
  withWindowDays,
} from './workTimesEditor'
import { timeText } from '../dayMinutes'
import { refusalOf } from '../formFields'

const brief = (it: Interval) =>
  `${it.clockInTime}-${it.clockOutTime} ${it.clockInLimitStart}-${it.clockInLimitEnd} ${it.clockOutLimitStart}-${it.clockOutLimitEnd}`
const day = firstInterval(false)
const list = 'clockShiftTimeIntervals'

test('windows follow the times of a day', () => {
  const two = withNext(withTime([day], 0, 'clockOutTime', '21:00'))
  expect(two.map(brief)).toEqual(['09:00-21:00 04:00-20:59 09:01-21:29', '22:00-23:00 21:30-22:59 22:01-23:59'])
  expect(fullText(two)).toBe('不能超过最晚打卡时间')
  expect(withoutOne(two, 1).map(brief)).toEqual(['09:00-21:00 04:00-20:59 09:01-23:59'])
  expect(brief(withTime(withNext([day]), 0, 'clockOutTime', '18:30')[0])).toBe('09:00-18:30 04:00-17:59 09:01-18:29')
  expect(brief(withTime([day], 0, 'clockInTime', '08:00')[0])).toBe('08:00-17:00 04:00-16:59 08:01-23:59')
})

const shift = (clockInTime: string, clockOutTime: string, inWindow: string, outWindow: string) => {
  const [clockInLimitStart, clockInLimitEnd] = inWindow.split('-')
  const [clockOutLimitStart, clockOutLimitEnd] = outWindow.split('-')
  return withWindowDays(
    withMidnight([
      {
        ...firstInterval(true),
        clockInTime,
        clockOutTime,
        clockInLimitStart,
        clockInLimitEnd,
        clockOutLimitStart,
        clockOutLimitEnd,
      },
    ])[0],
  )
}
const crossing = '上班和下班打卡时间范围存在交叉'

test.each([
  ['a day', shift('09:00', '17:00', '08:00-10:00', '16:00-23:59'), ''],
  ['a night', shift('22:00', '06:00', '21:00-23:00', '05:00-08:00'), ''],
  ['clocking in over midnight', shift('23:30', '07:00', '23:00-01:00', '06:00-09:00'), ''],
  ['a window to midnight', shift('22:30', '06:00', '22:00-00:00', '05:00-08:00'), ''],
  ['midnight, clocked the evening before', shift('00:00', '08:00', '23:00-01:00', '07:00-10:00'), ''],
  ['leaving around midnight', shift('15:00', '00:30', '14:00-16:00', '23:00-03:00'), ''],
  ['windows that overlap', shift('09:00', '17:00', '08:00-10:30', '10:00-18:00'), crossing],
  [
    'both times outside',
    shift('09:00', '17:00', '10:00-11:00', '18:00-19:00'),
    '上班打卡时间不在允许范围内（10:00到11:00）；下班打卡时间不在允许范围内（18:00到19:00）',
  ],
  ['a side without a punch', { ...shift('09:00', '17:00', '10:00-11:00', '16:00-19:00'), isClockInMust: 0 }, ''],
])('windows of a shift: %s', (_, it, text) => expect(windowsRefusal(it)).toBe(text))

test('windows that can’t be give way to some that can, whatever times were picked', () => {
  const picked = (clockInTime: string, clockOutTime: string) => {
    const one = withTime([firstInterval(true)], 0, 'clockInTime', clockInTime)
    return withMidnight(withTime(one, 0, 'clockOutTime', clockOutTime))[0]
  }
  const proposed = (...times: [string, string]) => brief(withPossibleWindows(picked(...times)))
  expect(proposed('06:30', '14:30')).toBe('06:30-14:30 04:00-10:29 10:30-23:59')
  expect(proposed('22:00', '06:00')).toBe('22:00-06:00 20:00-01:59 02:00-10:00')
  expect(proposed('00:00', '08:00')).toBe('00:00-08:00 22:00-03:59 04:00-21:59')
  const set = shift('09:00', '17:00', '08:00-10:00', '16:00-23:59')
  expect(withPossibleWindows(set), 'good ones stay').toBe(set)
  const times = Array.from({ length: 96 }, (_, at) => timeText(15 * at))
  const wrong = times.flatMap(start =>
    times.flatMap(end => {
      const it = withPossibleWindows(picked(start, end))
      const text =
        start !== end &&
        (windowsRefusal(it) || refusalOf([], { ...editedShift(undefined, true), name: '-', [list]: [it] }, shiftChecks))
      return text ? [`${brief(it)}: ${JSON.stringify(text)}`] : []
    }),
  )
  expect(wrong).toEqual([])
})

const refused = (values: object, isShift = false) =>
  refusalOf(
    [],
    { ...editedShift(undefined, isShift), week: ['1'], name: '早班', ...values },
    isShift ? shiftChecks : setChecks,
  )?.text

test('what a set or a shift may not be saved with', () => {
  const at = (...spans: string[]) => ({
    clockShiftTimeIntervals: spans.map(span => ({
      ...day,
      clockInTime: span.slice(0, 5),
      clockOutTime: span.slice(6),
    })),
  })
  expect(refused({})).toBeUndefined()
  expect(refused({ week: [] })).toBe('请设置星期')
  expect(refused(at('09:00-12:00', '12:30-18:00'))).toBe('请设置合理的时间段')
  expect(refused(at('09:00-12:00', '13:00-18:00'))).toBeUndefined()
  expect(refused({ enableRestTime: true, restLimitStart: '12:00', restLimitEnd: '12:30' })).toBe(
    '请设置合理的休息时间段',
  )
  expect(refused({ enableRestTime: true, restLimitStart: '16:30', restLimitEnd: '17:30' })).toBe(
    '休息时间未在上下班时间段内',
  )
  expect(refused({ name: '' }, true)).toBe('请设置班次名称')
  const night = withMidnight(
    withTime(withTime([firstInterval(true)], 0, 'clockInTime', '22:00'), 0, 'clockOutTime', '06:00'),
  )
  expect(refused({ clockShiftTimeIntervals: night }, true)).toBe('请设置合理的打卡时间范围')
  for (const it of [
    shift('22:00', '06:00', '21:00-23:00', '05:00-08:00'),
    shift('00:00', '08:00', '23:00-01:00', '07:00-10:00'),
  ])
    expect(refused({ clockShiftTimeIntervals: [it] }, true)).toBeUndefined()
})

test('a night shift says on which day its times lie, and keeps what the editor does not know', () => {
  const [it] = shiftFrom(
    {
      ...editedShift(
        {
          isWorkday: 1,
          clockShiftTimeIntervals: [{ ...shift('22:00', '06:00', '21:00-23:00', '05:00-08:00'), id: 7 }],
        },
        true,
      ),
      name: '夜班',
    },
    true,
    3,
  ).clockShiftTimeIntervals!
  expect(it).toMatchObject({
    id: 7,
    clockInNextDay: 0,
    clockOutNextDay: 1,
    clockOutTimeNextDay: 1,
    clockOutLimitStartNextDay: 1,
    clockOutLimitEndNextDay: 1,
    clockInLimitEndNextDay: 0,
  })
})

test.each([
  ['1,2,3,4,5', '周一至周五'],
  ['1,3,5', '周一、周三、周五'],
  ['0,1,2,3,4,5,6', '周天至周六'],
  ['6,0', '周六、周天'],
  ['', ''],
])('days %s read %s', (week, text) => expect(weekText(week)).toBe(text))
