import { expect, test } from 'vitest'
import { leave, overtime, trip } from '~/model/rules/applicationTypes'
import { firstInterval, withMidnight, withPossibleWindows, withTime } from '~/model/rules/attendance/workTimesEditor'
import { clockingOffice } from '~/tests/clockingOffice'

const { at, punch, apply, inShifts, sheet } = clockingOffice('2026-11-01T08:00:00')

const begins = '2026-11-04'
const kinds: Record<string, number> = { leave, overtime, trip }
/** What people tell of their days, their shifts from Wednesday the 4th on, when they clocked, filed something or got other shifts, and what a fair clerk writes. */
const stories: [says: string, shifts: string, does: string[], writes: string][] = [
  [
    'The early shift off, and a party to serve that evening.',
    '早',
    ['03T12:00 leave 04T00:00 04T23:59', '03T12:05 overtime 04T18:00 04T22:00', '04T17:55', '04T22:05'],
    '04 加班4 请假8',
  ],
  [
    'The same, but I filed the party on the next day.',
    '早',
    ['03T12:00 leave 04T00:00 04T23:59', '04T17:55', '04T22:05', '05T12:00 overtime 04T18:00 04T22:00'],
    '04 加班4 请假8',
  ],
  [
    'The party had been planned for long when I took the early shift off.',
    '早',
    ['02T12:00 overtime 04T18:00 04T22:00', '03T12:00 leave 04T00:00 04T23:59', '04T17:55', '04T22:05'],
    '04 加班4 请假8',
  ],
  [
    'The same, but somebody took over my shift, and HR planned the day free.',
    '早',
    ['03T12:00 leave 04T00:00 04T23:59', '03T12:05 overtime 04T18:00 04T22:00', '03T13:00 休', '04T17:55', '04T22:05'],
    '04 加班4',
  ],
  [
    'The early shift off, and the evening train to a fair.',
    '早早',
    ['03T12:00 leave 04T00:00 04T23:59', '03T12:05 trip 04T18:00 05T23:00'],
    '04 请假8',
  ],
  [
    'The late shift off, and a delivery to take in that morning.',
    '晚',
    ['03T12:00 leave 04T00:00 04T23:59', '03T12:05 overtime 04T08:00 04T10:00', '04T07:55', '04T10:05'],
    '04 加班2 请假8',
  ],
  [
    'From Friday to Monday off, with a free weekend in between.',
    '休休早休休晚',
    ['03T12:00 leave 06T00:00 09T23:59'],
    '06 请假8, 09 请假8',
  ],
  [
    'Ill for three days, with a paper for each.',
    '早晚夜',
    ['04T06:10 leave 04T00:00 04T23:59', '05T06:10 leave 05T00:00 05T23:59', '06T20:00 leave 06T00:00 06T23:59'],
    '04 请假8, 05 请假8, 06 请假9.5',
  ],
  [
    'The dentist took the first two hours of my late shift.',
    '晚',
    ['03T12:00 leave 04T15:00 04T17:00', '04T16:55', '04T23:02'],
    '04 请假2',
  ],
  [
    'I took the last three hours of my late shift off.',
    '晚',
    ['04T12:00 leave 04T20:00 04T23:00', '04T14:55', '04T20:02'],
    '04 请假3',
  ],
  ['The second half of a night off.', '夜', ['04T12:00 leave 05T02:00 05T07:30', '04T21:50', '05T02:03'], '04 请假5.5'],
  [
    'We took the stage down until two, and the next day I had off.',
    '场早',
    ['02T12:00 leave 05T00:00 05T23:59', '04T15:50', '05T02:05', '05T13:00 overtime 05T00:30 05T02:00'],
    '04 加班1.5, 05 请假8',
  ],
  [
    'The same, but I asked for that day in bed.',
    '场早',
    ['03T12:00 overtime 05T00:30 05T02:00', '04T15:50', '05T02:05', '05T06:00 leave 05T00:00 05T23:59'],
    '04 加班1.5, 05 请假8',
  ],
  [
    'After a day and a night on call I wrote the report until ten, and from then on I was on leave.',
    '值休早',
    ['03T12:00 leave 05T00:00 06T23:59', '04T07:55', '05T10:05', '05T13:00 overtime 05T08:30 05T10:00'],
    '05 加班1.5, 06 请假8',
  ],
]

const shift = (name: string, from: string, to: string) => {
  const opens = withTime([firstInterval(true)], 0, 'clockInTime', from)
  const [hours] = withMidnight(withTime(opens, 0, 'clockOutTime', to))
  return { name, clockShiftTimeIntervals: [withPossibleWindows(hours)] }
}
const columns = ['迟到（分钟）', '早退（分钟）', '旷工（分钟）', '加班（小时）', '请假（小时）']

test('people in shifts tell of their days, and the sheet says what a fair clerk writes', async () => {
  const people = stories.map((_, at) => String(13_900_000_021 - at))
  const clockShifts = [
    ...[shift('早', '07:00', '15:00'), shift('晚', '15:00', '23:00')],
    ...[shift('夜', '22:00', '07:30'), shift('场', '16:00', '00:30'), shift('值', '08:00', '08:00')],
  ]
  const { plan } = await inShifts('酒店', people, clockShifts)
  for (const [at, [, shifts]] of stories.entries()) await plan(people[at], begins, shifts)

  const steps = stories.flatMap(([says, , does], at) => does.map(step => ({ says, who: people[at], step })))
  for (const { says, who, step } of steps.sort((one, other) => one.step.localeCompare(other.step))) {
    const [when, kind, ...period] = step.split(' ')
    await at(`2026-11-${when}:00`)
    const [startDate, endDate] = period.map(it => `2026-11-${it.replace('T', ' ')}:00`)
    const values = { startDate, endDate, leaveType: '1', location: '-', description: '-' }
    if (kinds[kind]) expect(await apply(who, kinds[kind], values), says).toBe('审批通过')
    else if (kind) await plan(who, begins, kind)
    else expect(await punch(who), says).toBe('打卡成功')
  }

  await at('2026-11-12T10:00:00')
  const written = async (who: string) =>
    (await sheet(who, '2026-11-04', '2026-11-11')).flatMap(line => {
      const said = columns.flatMap(name => (Number(line[name]) ? `${name.slice(0, 2)}${line[name]}` : []))
      if ([line.上班结果, line.下班结果].includes('未打卡')) said.push('未打卡')
      return said.length ? [line['日期'].slice(-2), ...said].join(' ') : []
    })
  const found: Record<string, string> = {}
  for (const [at, [says]] of stories.entries()) found[says] = (await written(people[at])).join(', ')
  expect(found).toEqual(Object.fromEntries(stories.map(([says, , , writes]) => [says, writes])))
})
