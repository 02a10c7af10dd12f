import { expect, test } from 'vitest'
import type { SpecialDate } from '~/model/records/attendance'
import { type Case, moment, monday, office } from '~/tests/judgedDays'
import { dayAfter, momentAt } from '../dayMinutes'
import type { Day } from './lateAndAbsent'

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
    ['26 nor one that begins this evening', { shift: 'F', leave: [[11, '21:00', '+18:00']] }, '6/7 旷工480'],
    ['26 half a day frees its hours, without the rest', { shift: 'F', leave: [[11, '09:00', '13:00']] }, '6/7 旷工300'],
    ['26 a whole one does', { shift: 'F', leave: [[11, '09:00', '18:00']] }, '7/7 正常'],
    ['26 and of who works later than others', { shift: 'F', leave: [[11, '10:30', '19:30']] }, '7/7 正常'],
    ['26 or earlier', { shift: 'F', leave: [[11, '07:30', '16:30']] }, '7/7 正常'],
    ['26 an afternoon is one until whenever', { shift: 'F', leave: [[11, '13:00', '23:59']] }, '6/7 旷工180'],
    ['26 also where it goes on the next day', { shift: 'F', leave: [[11, '09:30', '+18:30']] }, '7/7 正常'],
    ['26 free hours end at five', { shift: 'F', punches: ['10:20', '+01:30'] }, '1/1 正常'],
    ['27 a day off has its night, too', { shift: 'N', leave: [[11, '00:00', '+00:00']] }, '7/7 正常'],
    [
      '27 and not the one before',
      { shift: 'N', punches: ['21:50', '+00:10'], leave: [[11, '+00:00', '+23:59']] },
      '1/4 早退350',
    ],
    [
      '27 also where they came back that evening',
      { shift: 'N', punches: ['21:50', '+00:10'], leave: [[11, '+00:00', '+21:50']] },
      '1/4 早退350',
    ],
    ['27 ill since the night before', { shift: 'N', leave: [[11, '02:00', '23:59']] }, '7/7 正常'],
    ['27 an evening off', { shift: 'N', punches: ['+00:00', '+06:01'], leave: [[11, '20:00', '+00:00']] }, '7/1 正常'],
    ['30 a rule made that afternoon', { shift: 'A', since: '15:00', punches: ['15:05', '17:00'] }, '1/1 正常'],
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
