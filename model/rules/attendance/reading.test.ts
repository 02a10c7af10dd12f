import { expect, test } from 'vitest'
import type { ClockRule, ClockShift, Duty } from '~/model/records/attendance'
import { dayAfter, minutesOf, momentAt, timeText } from '../dayMinutes'
import { withUsualWindows } from './clockWindows'
import { leave } from '../applicationTypes'
import { type Day, judge } from './lateAndAbsent'
import { type Press, readPresses } from './reading'
import { dutyOf } from './requiredWork'

const first = '2026-11-16'
const inside = 3
const labels: Record<number, string> = { 2: '迟到', 3: '早退', 4: '缺卡', 5: '旷工' }
const untilNextDay = (clockInTime: string) => ({
  clockInLimitStart: timeText(minutesOf(clockInTime) - 120),
  clockInLimitEnd: '23:59',
  clockOutLimitStart: '02:00',
  clockOutLimitEnd: '23:59',
  clockOutLimitStartNextDay: 1,
  clockOutLimitEndNextDay: 1,
  clockOutNextDay: 1,
})
/** Windows as the shift editor makes them: a clock-out until 23:59, of the next day after a night. */
const shift = (id: number, ...times: [string, string][]): ClockShift => ({
  id,
  isWorkday: 1,
  clockShiftTimeIntervals: withUsualWindows(
    times.map(([clockInTime, clockOutTime]) => ({ clockInTime, clockOutTime })),
  ).map((it, at) => ({ ...it, id: id * 10 + at, ...(times[0][1] < times[0][0] ? untilNextDay(it.clockInTime) : {}) })),
})
const shifts: Record<string, ClockShift | undefined> = {
  早: shift(1, ['06:30', '14:30']),
  中: shift(2, ['14:30', '22:30']),
  夜: shift(3, ['22:30', '06:30']),
  厨: shift(4, ['10:00', '14:00'], ['17:00', '22:00']),
  两: shift(5, ['09:00', '12:00'], ['13:00', '18:00']),
  日: shift(6, ['09:00', '18:00']),
  长: shift(7, ['08:00', '07:30']),
  卫: shift(8, ['07:00', '19:00']),
  守: shift(13, ['19:00', '07:00']),
  零: shift(10, ['00:00', '08:00']),
  半: shift(12, ['09:00', '12:00']),
  免: shift(11, ['09:00', '12:00'], ['13:00', '18:00']),
  饼: shift(14, ['04:00', '12:00']),
  休: { id: 9, isWorkday: 0 },
  空: undefined,
}
const rule: ClockRule = {
  id: 1,
  organizationId: 1,
  name: '',
  clockType: 3,
  ruleCommutingParams: [{ code: 'OUT_CIRCLE_AREA_CLOCK_RESULT', value: '1' }],
  ruleMembers: null,
  ruleWhiteList: null,
  clockPositions: [],
  clockShiftCycles: [],
  clockShifts: [],
  specialDates: [],
  overtimes: [],
}

/** What somebody with these shifts, one a day, made of each by pressing at these minutes of the first. */
const worked = (plan: string, minutes: number[], away = '') => {
  const papers = away
    .split(' ')
    .filter(Boolean)
    .map(text => {
      const [from, to] = text.split('-').map(time => momentAt(first, minuteOf(time)))
      return { type: leave, from, to }
    })
  const dates = [...plan].map((_, at) => dayAfter(first, at))
  const presses = minutes
    .toSorted((one, other) => one - other)
    .map((minute, id): Press => ({ id: id + 1, time: momentAt(first, minute), scope: inside }))
  const dutyOn = (date: string): Duty | undefined => {
    const name = plan[dates.indexOf(date)]
    if (!name) return
    const duty = dutyOf(date, rule, { calendar: () => undefined, schedule: shifts[name], isExtra: name === '休' })
    return duty && name === '免' ? { ...duty, isOff: true } : duty
  }
  const read = readPresses(
    [-2, -1, ...dates.keys()].map(step => dayAfter(first, step)),
    dutyOn,
    presses,
    { papers },
  )
  const days = dates.map(date => {
    const punches = read.get(date)!
    return judge(dutyOn(date)!, { punches, applications: papers }, momentAt(first, 99 * 1440))
  })
  return { days, taken: [...read.values()].flat() }
}
const minuteOf = (text: string) => Number(text[0]) * 1440 + minutesOf(text.slice(2))

const shownOf = (days: Day[]) =>
  days
    .map(({ details, detail }) => {
      const times = details.map(it =>
        [it.in, it.out].map(({ time }) => (time ? new Date(time).toTimeString().slice(0, 5) : '')).join('-'),
      )
      return [...times, ...detail.map(({ result, time, duration }) => `${labels[result]}${duration || time}`)].join(' ')
    })
    .join(' | ')

test('each press counts for the work that it began or ended', () => {
  for (const [about, plan, presses, outcome] of [
    ['a night, then a day that nobody planned', '夜空', '0/22:20 1/06:40 1/14:20 1/22:40', '22:20-06:40 | 14:20-22:40'],
    ['the same, planned since', '夜中', '0/22:20 1/06:40 1/14:20 1/22:40', '22:20-06:40 | 14:20-22:40'],
    [
      'and two more',
      '夜中空空',
      '0/22:20 1/06:40 1/14:20 1/22:40 2/14:20 2/22:40',
      '22:20-06:40 | 14:20-22:40 | 14:20-22:40 | -',
    ],
    ['a night without its end', '夜中', '0/22:20 1/14:20 1/22:40', '22:20- 缺卡1 | 14:20-22:40'],
    ['the same before a blank day', '夜空', '0/22:20 1/14:20 1/22:40', '22:20- 缺卡1 | 14:20-22:40'],
    [
      'three nights',
      '夜夜夜休',
      '0/22:20 1/06:40 1/22:20 2/06:35 2/22:21 3/06:41',
      '22:20-06:40 | 22:20-06:35 | 22:21-06:41 | -',
    ],
    [
      'one end of them forgotten',
      '夜夜夜休',
      '0/22:20 1/22:20 2/06:35 2/22:21 3/06:41',
      '22:20- 缺卡1 | 22:20-06:35 | 22:21-06:41 | -',
    ],
    ['home after midnight', '中中', '0/14:20 1/00:20 1/14:21 1/22:31', '14:20-00:20 | 14:21-22:31'],
    ['the same before a day of rest', '中休', '0/14:20 1/00:20', '14:20-00:20 | -'],
    ['before one that was called off', '两免', '0/08:55 0/12:01 0/12:55 1/00:20', '08:55-12:01 12:55-00:20 | - -'],
    ['between two of them', '免免', '0/08:55 1/00:20', '08:55-00:20 - | - -'],
    ['the power was back then', '中空', '0/14:20 1/00:14 1/00:14 1/14:20 1/22:31', '14:20-00:14 | 14:20-22:31'],
    [
      'pressed as work ended, and once more at the gate',
      '夜休夜休',
      '0/22:10 1/06:31 1/07:24 1/07:38 2/22:10 3/06:31 3/06:33 3/14:00 3/17:00 3/17:02',
      '22:10-07:38 | - | 22:10-06:33 | 14:00-17:02',
    ],
    ['and back for some hours', '夜休', '0/22:17 1/06:41 1/06:55 1/11:41 1/14:14 1/14:28', '22:17-06:55 | 11:41-14:28'],
    [
      'the same, pressed as they had done what they came for, too',
      '夜休',
      '0/22:25 1/06:31 1/07:53 1/08:07 1/13:33 1/14:43 1/16:05 1/16:19',
      '22:25-08:07 | 13:33-16:19',
    ],
    [
      'the same, back sooner, and gone a while after that',
      '夜休',
      '0/22:05 1/06:31 1/07:47 1/11:10 1/16:47 1/17:03',
      '22:05-07:47 | 11:10-17:03',
    ],
    [
      'there until ten, and back in the evening',
      '夜休',
      '0/22:05 1/06:31 1/10:00 1/18:00 1/21:00',
      '22:05-10:00 | 18:00-21:00',
    ],
    [
      'the same after midnight',
      '日休休',
      '0/08:50 0/18:01 1/00:30 1/00:37 1/18:00 1/23:31 2/00:20 2/00:27 2/10:00 2/15:00',
      '08:50-00:37 | 18:00-00:27 | 10:00-15:00',
    ],
    [
      'by day, where a late shift had been planned',
      '中空',
      '0/07:36 0/12:18 0/12:48 0/17:12 0/17:14 1/07:46 1/12:18 1/12:48 1/17:01 1/18:33 1/18:47',
      '07:36-17:14 早退316 | 07:46-18:47',
    ],
    [
      'the same with a short lunch, and in at the same time the next day',
      '中空',
      '0/07:43 0/12:16 0/12:48 0/18:50 1/07:44 1/12:35 1/12:48 1/17:18 1/17:20',
      '07:43-18:50 早退220 | 07:44-17:20',
    ],
    ['pressed at a late noon, and again after midnight', '日休', '0/08:50 0/13:40 1/02:10', '08:50-02:10 | -'],
    ['pressed twice as they came for a night of twelve hours', '守休', '0/18:43 0/19:00 1/07:05', '18:43-07:05 | -'],
    ['a night that was worked instead of a late shift', '中休', '0/22:23 0/22:28 1/06:35', '22:23-06:35 迟到473 | -'],
    [
      'pressed twice as they came, and as work ended, on days that nobody planned',
      '空空空',
      '0/08:50 0/08:52 0/18:02 0/21:20 1/08:30 1/18:01 1/20:10 1/20:14 2/08:40 2/18:03',
      '08:50-21:20 | 08:30-20:14 | 08:40-18:03',
    ],
    ['the same into the night', '休休', '0/15:04 0/15:10 0/21:39 1/00:24', '15:04-00:24 | -'],
    [
      'sent home at noon, and there until late in the night',
      '半日',
      '0/08:51 0/12:01 1/01:28 1/08:51 1/18:01',
      '08:51-01:28 | 08:51-18:01',
    ],
    ['a single press the next day', '日空', '0/08:50 1/01:35 1/10:59', '08:50-01:35 | 10:59-'],
    [
      'once more at the gate after a night, and none of the day after it',
      '夜中夜',
      '0/22:08 1/06:31 1/06:44 1/06:46 2/22:08 3/06:31',
      '22:08-06:46 | - 旷工480 | 22:08-06:31',
    ],
    ['the same as the day before ends', '卫日', '0/07:00 1/03:58 1/04:07 1/18:02', '07:00-03:58 | 04:07-18:02'],
    [
      'in a bakery, each time without its end, the second time on a day off',
      '饼休',
      '0/04:00 1/04:00',
      '04:00- 缺卡1 | 04:00-',
    ],
    ['before an early shift', '中早', '0/14:20 1/00:20 1/06:20 1/14:31', '14:20-00:20 | 06:20-14:31'],
    ['a cook who leaves late', '厨', '0/09:55 0/14:45 0/16:50 0/22:05', '09:55-14:45 16:50-22:05'],
    ['a late lunch', '两', '0/08:55 0/12:35 0/12:55 0/18:02', '08:55-12:35 12:55-18:02'],
    ['very late, and a late lunch', '两', '0/11:45 0/12:39 0/12:58 0/18:02', '11:45-12:39 12:58-18:02 迟到165'],
    ['one press at noon', '两', '0/08:55 0/12:35 0/18:02', '08:55- 12:35-18:02 缺卡1'],
    ['a day and a night', '早夜', '0/06:20 0/14:31 1/22:20 2/06:31', '06:20-14:31 | 22:20-06:31'],
    [
      'one missed, and there at the next, also at its break',
      '中早',
      '1/06:11 1/10:16 1/11:19 1/14:32',
      '- 旷工480 | 06:11-14:32',
    ],
    ['the same by night', '守守', '1/18:47 1/22:11 1/23:16 2/07:09', '- 旷工720 | 18:47-07:09'],
    ['nothing pressed at noon', '两', '0/08:55 0/18:02', '08:55- -18:02 缺卡2'],
    ['nor by who goes an hour early', '两', '0/08:55 0/17:00', '08:55-17:00 - 缺卡2'],
    [
      'home early, pressed twice at the gate, and not in the kitchen later',
      '夜厨',
      '0/22:26 1/05:37 1/05:51',
      '22:26-05:51 早退39 | - - 旷工540',
    ],
    ['an end forgotten before another shift', '早中', '0/06:20 1/14:20 1/22:31', '06:20- 缺卡1 | 14:20-22:31'],
    ['overtime on a day of rest until two', '休早', '0/20:00 1/02:00 1/06:20 1/14:31', '20:00-02:00 | 06:20-14:31'],
    ['the same until five', '休中', '0/20:55 1/05:20 1/14:20 1/22:32', '20:55-05:20 | 14:20-22:32'],
    ['a single press on each of two', '休休', '0/10:00 1/10:00', '10:00- | 10:00-'],
    [
      'four such days in a row',
      '休休休休日',
      '0/20:00 1/02:00 1/20:00 2/02:00 2/20:00 3/02:00 3/20:00 4/02:00 4/08:50 4/18:01',
      '20:00-02:00 | 20:00-02:00 | 20:00-02:00 | 20:00-02:00 | 08:50-18:01',
    ],
    ['pressed twice in the morning', '日日', '0/08:50 0/08:52 0/18:01 1/08:55 1/18:02', '08:50-18:01 | 08:55-18:02'],
    ['a night with overtime until eleven', '夜空', '0/22:20 1/11:00', '22:20-11:00 | -'],
    ['the same, pressed as it ended, too', '夜空', '0/22:20 1/06:35 1/11:27', '22:20-11:27 | -'],
    ['a blank day that went on into the night', '空空', '0/18:00 1/02:00 1/14:20 1/22:40', '18:00-02:00 | 14:20-22:40'],
    ['the month closed at 02:40', '日日', '0/08:50 1/02:40 1/09:20 1/18:01', '08:50-02:40 | 09:20-18:01 迟到20'],
    ['a duty of nearly a day', '长休', '0/07:55 1/07:35', '07:55-07:35 | -'],
    ['the relief of the night didn’t come', '卫休', '0/06:50 1/07:08', '06:50-07:08 | -'],
    ['an end forgotten, and there again', '卫卫', '0/06:50 1/06:52 1/19:05', '06:50- 缺卡1 | 06:52-19:05'],
    ['and pressed at noon, too', '卫卫', '0/06:50 1/06:52 1/12:00 1/19:05', '06:50- 缺卡1 | 06:52-19:05'],
    ['from eight to half past two', '日休', '0/08:00 1/02:30', '08:00-02:30 | -'],
    [
      'neither the end of one nor the beginning of the next',
      '夜夜',
      '0/22:20 1/18:00 1/22:25 2/06:31',
      '22:20- 缺卡1 | 22:25-06:31',
    ],
    ['never came for the night, and took the next early shift', '夜早', '1/06:20 1/14:31', '- 旷工480 | 06:20-14:31'],
    ['two beginnings forgotten', '夜中', '1/06:35 1/22:31', '-06:35 缺卡1 | -22:31 缺卡1'],
    ['left early', '日日', '0/08:50 0/16:30 1/08:55 1/18:02', '08:50-16:30 早退90 | 08:55-18:02'],
  ]) {
    expect(shownOf(worked(plan, presses.split(' ').map(minuteOf)).days), about).toBe(outcome)
  }
})

test('who is on leave for a part of the day misses no press, and takes none from the rest', () => {
  for (const [about, plan, away, presses, outcome] of [
    ['home after lunch', '两', '0/12:00-0/18:00', '0/08:55 0/12:35', '08:55-12:35 -'],
    ['back long before the afternoon begins', '两', '0/09:00-0/12:00', '0/12:10 0/18:02', '- 12:10-18:02'],
    ['and pressed twice', '两', '0/09:00-0/12:00', '0/12:57 0/13:02 0/18:02', '- 12:57-18:02'],
    ['back from it at ten', '两', '0/09:00-0/12:00', '0/10:00 0/18:02', '- 10:00-18:02'],
    ['there until the evening all the same', '两', '0/13:00-0/18:00', '0/08:55 0/18:02', '08:55-18:02 -'],
    ['agreed to, and back all the same', '两', '0/13:00-0/18:00', '0/08:55 0/12:10 0/12:55', '08:55-12:10 12:55-'],
    [
      'in the morning, and there all the same',
      '两',
      '0/09:00-0/12:00',
      '0/08:42 0/12:40 0/12:48 0/18:01',
      '08:42-12:40 12:48-18:01',
    ],
    [
      'in the office before a trip, the morning after a late evening',
      '厨早',
      '1/06:30-1/14:30',
      '0/09:55 0/14:05 0/16:50 0/22:36 1/06:20',
      '09:55-14:05 16:50-22:36 | 06:20-',
    ],
    ['half a night', '夜空', '1/02:30-1/06:30', '0/22:20 1/02:30', '22:20-02:30 | -'],
    [
      'half a night, and back for an evening',
      '夜空空',
      '1/02:30-1/06:30',
      '0/22:20 1/02:33 1/20:00 2/01:00',
      '22:20-02:33 | 20:00-01:00 | -',
    ],
    ['its other half, without a press at its end', '夜空', '0/22:30-1/02:30', '1/02:20', '02:20- 缺卡1 | -'],
    [
      'came for the second of two nights, of which an outing tells later',
      '休零零',
      '1/17:00-2/12:00',
      '0/23:00 1/23:00',
      '- | 23:00- 缺卡1 | 23:00-',
    ],
    [
      'late from a long way to the doctor',
      '两',
      '0/11:00-0/15:00',
      '0/08:55 0/11:02 0/15:20 0/18:02',
      '08:55-11:02 15:20-18:02 迟到20',
    ],
  ])
    expect(shownOf(worked(plan, presses.split(' ').map(minuteOf), away).days), about).toBe(outcome)
})

test('who pressed the clock when they came and went has no fault; a press that was forgotten is missed alone', () => {
  let seed = 7
  const below = (most: number) => (seed = (seed * 48_271) % 2_147_483_647) % most
  const spans: Record<string, [number, number][]> = {
    早: [[390, 870]],
    中: [[870, 1350]],
    夜: [[1350, 1830]],
    厨: [
      [600, 840],
      [1020, 1320],
    ],
    两: [
      [540, 720],
      [780, 1080],
    ],
    日: [[540, 1080]],
    休: [],
  }
  for (let round = 0; round < 1000; round++) {
    let plan = ''
    while (plan.length < 6) {
      const next = '早中夜厨两日休空'[below(8)]
      // Nobody begins before they have ended.
      if (!(plan.endsWith('夜') && '早厨两日'.includes(next))) plan += next
    }
    const byDay = [...plan].map((name, day) =>
      (spans[name] ?? (below(2) ? [[600, 1000]] : [])).flatMap(([from, to], at, all) => {
        const late = at < all.length - 1 ? below(name === '厨' ? 50 : 25) : below(4) ? below(20) : below(110)
        return [from - below(at ? 12 : 25), to + late].map(minute => day * 1440 + minute)
      }),
    )
    const minutes = byDay.flat()
    const textOf = (minute: number) => `${Math.floor(minute / 1440)}/${timeText(minute)}`
    const { days, taken } = worked(plan, minutes)
    const story = `${plan} ${minutes.map(textOf).join(' ')}`
    expect([days.flatMap(({ detail }) => detail), taken.length], story).toEqual([[], minutes.length])

    const day = below(6)
    const own = spans[plan[day]]?.flat() ?? []
    // Before hours that nobody planned, an end that is missing may be any press.
    if (!own.length || plan.includes('空')) continue
    // They come an hour later, or go earlier.
    const [first, last] = [day * 1440 + own[0], day * 1440 + own.at(-1)!]
    const isLate = below(2) > 0
    const away = (isLate ? [first, first + 60] : [last - 90, last]).map(textOf).join('-')
    const changed = byDay[day].with(isLate ? 0 : -1, isLate ? first + 50 : last - 88)
    const forgotten = below(own.length)
    const left = byDay.with(day, changed.toSpliced(forgotten, 1)).flat()
    const faults = worked(plan, left, away).days.map(({ detail }) =>
      detail.map(({ result, time }) => `${labels[result]}${time}`).join(),
    )
    const isExcused = forgotten === (isLate ? 0 : own.length - 1)
    const missed = faults.map((_, at) => (at === day && !isExcused ? '缺卡1' : ''))
    expect(faults, `${plan} ${left.map(textOf).join(' ')} ${away}`).toEqual(missed)
  }
})
