import { expect, test } from 'vitest'
import type { ClockRule, ClockShift, RuleTerms } from '~/model/records/attendance'
import { dayAfter, minutesOf, momentAt } from '../dayMinutes'
import { leave, overtime, reclock, trip } from '../applicationTypes'
import { withUsualWindows } from './clockWindows'
import { byApprovedPunches, byPunches, byShifts, fixedHours, freeHours, outOfOffice } from './clockTypes'
import { dutyOf } from './requiredWork'
import { ruleTemplate, listOfParams } from './clockRuleSettings'
import type { Bound, ClockPress, Company, Facts, Paper, Planned } from './facts'
import type { Version } from './termsOfDay'
import { workOut } from './workOut'

const today = '2026-11-17'
const at = (text: string) => {
  const [date, time] = text.includes(' ') ? text.split(' ') : [today, text]
  return momentAt(date, minutesOf(time))
}
const labels: Record<number, string> = { 2: '迟到', 3: '早退', 4: '缺卡', 5: '旷工', 6: '其他' }

const shift = (id: number, times: [string, string][], more: Partial<ClockShift> = {}): ClockShift => ({
  id,
  isWorkday: 1,
  week: '1,2,3,4,5',
  clockShiftTimeIntervals: withUsualWindows(
    times.map(([clockInTime, clockOutTime]) => ({ clockInTime, clockOutTime })),
  ).map((it, at) => ({ ...it, id: id * 10 + at })),
  ...more,
})
const lunch = { enableRestTime: 1, restLimitStart: '12:00', restLimitEnd: '13:00' }
const terms = (clockShifts: ClockShift[], more: Partial<ClockRule> = {}): RuleTerms => ({
  id: 1,
  organizationId: 1,
  name: '',
  clockType: fixedHours,
  ruleCommutingParams: [{ code: 'OUT_CIRCLE_AREA_CLOCK_RESULT', value: '1' }],
  clockPositions: [],
  specialDates: [],
  overtimes: ruleTemplate().overtimes.map(it => ({
    ...it,
    isDeductRestTime: 0,
    overtimeParams: listOfParams(it.overtimeParams),
  })),
  clockShifts,
  ...more,
})
const hours = (from: string, to: string) => terms([shift(1, [[from, to]])])
const since = (moment: string, holdsFrom: string, terms: RuleTerms): Version => ({ at: at(moment), holdsFrom, terms })
const always = (terms: RuleTerms) => since('2026-01-01 00:00', '2026-01-01', terms)
const bound = (moment: string, ruleId: number | null = 1, more: Partial<Bound> = {}): Bound => ({
  at: at(moment),
  holdsFrom: moment.slice(0, 10),
  ruleId,
  isSpared: false,
  departmentId: null,
  ...more,
})
interface Told {
  versions?: Version[]
  /** By their rules. */
  others?: Record<number, Version[]>
  bound?: Bound[]
  plan?: Record<string, Planned>
  /** Those out of office end in a star. */
  presses?: string
  papers?: [type: number, from: string, to: string, filed?: string][]
  /** When the office was. */
  closed?: [string, string]
  gone?: number[]
  /** By what an earlier version has kept of today. */
  given?: { terms: RuleTerms; since?: string; asksAnew?: boolean; isFree?: boolean }
}
const company = (
  id: number,
  { versions = [], others = {}, bound: all, plan = {}, gone = [], given }: Told,
): Company => ({
  id,
  bound: all ?? [bound('2026-01-01 00:00')],
  versionsOf: ruleId => others[ruleId] ?? versions,
  planOf: (_, date) => plan[date] ?? { was: [], isOutside: true },
  isGone: ruleId => gone.includes(ruleId),
  given(date) {
    if (!given || date !== today) return
    const [schedule] = given.terms.clockShifts
    const duty = dutyOf(date, given.terms, { calendar: () => undefined, schedule, since: at(given.since ?? '00:00') })!
    return { ...given, duty: given.isFree ? { ...duty, spans: [] } : duty }
  },
})
const said = (all: Told[], date = today, now = at('2026-12-01 00:00')) => {
  const facts: Facts = {
    calendar: Object.assign(
      (day: string) => (day === '2026-10-01' ? { exactDate: day, isHoliday: 1, isLegal: true } : undefined),
      {
        knows: () => true,
      },
    ),
    closures: all.flatMap(({ closed }) => (closed ? { from: at(closed[0]), to: at(closed[1]) } : [])),
    companies: all.map((told, index) => company(index + 1, told)),
    presses: all
      .flatMap(({ presses = '' }, index) =>
        presses
          .split(',')
          .filter(Boolean)
          .map((text, id): ClockPress => ({
            id: 100 * index + id,
            time: at((text.trim().includes(' ') ? text.trim() : `${date} ${text.trim()}`).replace('*', '')),
            scope: 3,
            organizationId: index + 1,
            clockType: text.endsWith('*') ? outOfOffice : fixedHours,
            lat: null,
            lon: null,
            date: text.trim().includes(' ') ? text.trim().slice(0, 10) : date,
            side: null,
            spanId: null,
          })),
      )
      .toSorted((one, other) => one.time - other.time),
    papers: all.flatMap(({ papers = [] }, index) =>
      papers.map(([type, from, to, createTime], id): Paper => ({
        createTime,
        type,
        from: at(from),
        to: at(to),
        organizationId: index + 1,
        applicationId: 10 * id + index,
        side: 1,
      })),
    ),
  }
  const found = workOut(facts, { from: date }, now)(date)
  return facts.companies.map(({ id }) => {
    const { day, overtime: extra } = found.get(id)!
    const faults = day?.detail.map(({ result, time, duration }) => `${labels[result]}${duration || time}`) ?? []
    const sides = day?.details.map(it => `${it.in.result ?? ''}/${it.out.result ?? ''}`) ?? []
    return [...sides, ...faults, extra && `+${extra.minutes}`].filter(Boolean).join(' ')
  })
}

test('of what a rule said when the day began, and says of it since, the milder counts', () => {
  const usual = always(hours('09:00', '18:00'))
  for (const [about, presses, versions, outcome, date] of [
    [
      'mistyped for a minute',
      '09:40,18:01',
      [usual, since('09:50', today, hours('10:00', '18:00')), since('09:51', today, hours('09:00', '18:00'))],
      '3/1 迟到40',
    ],
    ['milder since ten', '09:40,18:01', [usual, since('09:50', today, hours('10:00', '18:00'))], '1/1'],
    ['ends at five since ten', '08:55,17:02', [usual, since('10:00', today, hours('09:00', '17:00'))], '1/1'],
    ['an hour earlier since ten', '08:55,17:02', [usual, since('10:00', today, hours('08:00', '17:00'))], '1/1'],
    ['and they came late', '09:20,17:02', [usual, since('10:00', today, hours('08:00', '17:00'))], '3/1 迟到20'],
    ['ends at seven since ten', '08:55,18:02', [usual, since('10:00', today, hours('09:00', '19:00'))], '1/1'],
    ['harsher since five', '08:50,18:00', [usual, since('17:00', today, hours('08:30', '17:30'))], '1/1'],
    [
      'and the next day',
      '08:50,18:00',
      [usual, since('17:00', today, hours('08:30', '17:30'))],
      '3/1 迟到20',
      '2026-11-18',
    ],
    [
      'harsher before anybody came',
      '08:50,18:00',
      [usual, since('07:00', today, hours('08:30', '17:30'))],
      '3/1 迟到20',
    ],
    [
      'said when it had begun, before anybody came',
      '08:55,18:00',
      [usual, since('08:30', today, hours('08:00', '18:00'))],
      '1/1',
    ],
    [
      'mended from the first on',
      '09:40,18:01',
      [usual, since('09:50', '2026-11-01', hours('10:00', '18:00'))],
      '1/1',
      '2026-11-10',
    ],
    [
      'ends in the last hour of the day, which says nothing of who could clock',
      '08:55',
      [always(hours('14:00', '23:00')), since('09:50', today, hours('10:00', '18:00'))],
      '1/6 缺卡1',
      '2026-11-10',
    ],
    [
      'mended for the days to come alone',
      '09:40,18:01',
      [usual, since('09:50', today, hours('10:00', '18:00'))],
      '3/1 迟到40',
      '2026-11-10',
    ],
    [
      'mended, and mended back',
      '09:40,18:01',
      [
        usual,
        since('09:50', '2026-11-01', hours('10:00', '18:00')),
        since('15:00', '2026-11-01', hours('09:00', '18:00')),
      ],
      '3/1 迟到40',
      '2026-11-10',
    ],
    [
      'harsher for days gone by',
      '09:40,18:01',
      [always(hours('10:00', '18:00')), since('09:50', '2026-11-01', hours('09:00', '18:00'))],
      '1/1',
      '2026-11-10',
    ],
  ] as [string, string, Version[], string, string?][])
    expect(said([{ versions, presses }], date), about).toEqual([outcome])

  const [paid, slip] = [hours('09:00', '18:00'), hours('10:00', '16:00')]
  for (const it of [...paid.overtimes, ...slip.overtimes]) it.calculationType = byPunches
  const versions = [always(paid), since('08:48', today, slip), since('09:10', today, paid)]
  expect(said([{ versions, presses: '08:58,19:09' }]), 'no overtime by hours that were a slip').toEqual(['1/1 +39'])
})

test('whose rule they have', () => {
  const versions = [always(hours('09:00', '18:00'))]
  const others = { 2: [always(terms([shift(2, [['14:00', '22:00']])], { id: 2 }))] }
  const first = bound('2026-01-01 00:00')
  for (const [about, told, outcome, date] of [
    ['came at ten', { bound: [bound(`${today} 10:00`)], presses: '10:30,18:01' }, '1/1'],
    ['and never clocked', { bound: [bound(`${today} 10:00`)] }, '7/7'],
    [
      'nor is missed once their rule is mended',
      { bound: [{ ...bound(`${today} 10:00`), holdsFrom: '2026-11-01' }] },
      '7/7',
    ],
    [
      'mistyped on their first morning, and put right from the first on',
      {
        bound: [{ ...bound(`${today} 07:00`), holdsFrom: '2026-11-01' }],
        versions: [
          ...versions,
          since('07:10', today, hours('07:30', '16:30')),
          since('2026-11-20 10:00', '2026-11-01', hours('09:00', '18:00')),
        ],
        presses: '08:50',
      },
      '1/7',
    ],
    [
      'under the wrong rule on their first morning, and put right from the first on',
      {
        bound: [bound(`${today} 09:11`, 2), { ...bound('2026-11-20 10:00'), holdsFrom: '2026-11-01' }],
        others,
        presses: '18:00',
      },
      '7/1',
    ],
    [
      'out of it for some minutes',
      { bound: [first, bound(`${today} 09:55`, null), bound(`${today} 10:00`)], presses: '10:30,18:01' },
      '3/1 迟到90',
    ],
    [
      'under one that begins later for some minutes',
      {
        bound: [first, bound(`${today} 09:55`, 4), bound(`${today} 10:00`)],
        others: { 4: [always(hours('10:00', '18:00'))] },
        presses: '09:40,18:01',
      },
      '3/1 迟到40',
    ],
    [
      'by a rule made anew',
      {
        bound: [first, bound(`${today} 09:55`, null), bound(`${today} 10:00`, 3)],
        others: { 3: versions },
        gone: [1],
        presses: '10:30,18:01',
      },
      '3/1 迟到90',
    ],
    [
      'by one made anew in the evening: nobody could clock until then',
      {
        bound: [first, bound(`${today} 10:00`, null), bound(`${today} 20:00`, 3)],
        others: { 3: versions },
        gone: [1],
        presses: '08:50',
      },
      '1/7',
    ],
    [
      'or deleted the evening before, and anew after lunch',
      {
        bound: [first, bound('2026-11-16 21:00', null), bound(`${today} 14:00`, 3)],
        others: { 3: versions },
        gone: [1],
        presses: '16:30',
        papers: [[trip, '16:30', '18:00']],
      },
      '7/1',
    ],
    ['the rule is deleted at ten', { bound: [first, bound(`${today} 10:00`, null)], presses: '08:50,18:01' }, '1/1'],
    ['and they had not come', { bound: [first, bound(`${today} 10:00`, null)] }, ''],
    ['spared since ten', { bound: [first, bound(`${today} 10:00`, 1, { isSpared: true })], presses: '08:50' }, '1/7'],
    ['left at ten', { bound: [first, bound(`${today} 10:00`, 0)], presses: '08:50' }, '1/7'],
    [
      'their last day was a week ago',
      { bound: [first, { ...bound('2026-11-20 10:00', 0), holdsFrom: '2026-11-16' }] },
      '',
    ],
    [
      'moved to another rule at ten',
      { bound: [first, bound(`${today} 10:00`, 2)], others, presses: '08:50,18:01' },
      '1/1',
    ],
    [
      'and that had been the wrong one',
      { bound: [bound('2026-01-01 00:00', 2), bound(`${today} 20:00`)], others, presses: '09:20,18:01' },
      '3/1 迟到20',
    ],
    [
      'moved once they had come, to a rule whose hours HR has mended since for days gone by',
      {
        bound: [first, bound(`${today} 14:00`, 2)],
        others: {
          2: [
            ...others[2],
            since('20:00', today, hours('13:00', '21:00')),
            since('2026-11-20 10:00', '2026-11-01', hours('08:00', '16:00')),
          ],
        },
        presses: '13:55,22:01',
      },
      '1/1',
    ],
    [
      'and back some days later, when HR had the past worked out anew',
      {
        bound: [first, bound(`${today} 14:00`, 2), { ...bound('2026-11-20 10:00'), holdsFrom: '2026-11-01' }],
        others,
        presses: '13:55,22:01',
      },
      '1/1',
    ],
    [
      'moved a day late, to a rule whose hours changed after they had come',
      {
        bound: [first, { ...bound('2026-11-18 10:00', 2), holdsFrom: '2026-11-01' }],
        others: { 2: [...others[2], since('15:00', '2026-11-01', hours('13:00', '21:00'))] },
        presses: '13:55,22:01',
      },
      '1/1',
    ],
    [
      'moved a day late, and back some days later',
      {
        bound: [
          first,
          { ...bound('2026-11-18 10:00', 2), holdsFrom: '2026-11-01' },
          { ...bound('2026-11-20 10:00'), holdsFrom: '2026-11-01' },
        ],
        others,
        presses: '13:55,22:01',
      },
      '1/1',
    ],
    [
      'under the wrong rule for a week',
      { bound: [first, bound('2026-11-20 10:00', 2)], others, presses: '13:55,22:01' },
      '3/1 迟到295',
    ],
    [
      'and put right from the first on',
      { bound: [first, { ...bound('2026-11-20 10:00', 2), holdsFrom: '2026-11-01' }], others, presses: '13:55,22:01' },
      '1/1',
    ],
    [
      'moved to shifts that nobody has planned',
      {
        bound: [first, { ...bound('2026-11-20 10:00', 3), holdsFrom: '2026-11-01' }],
        others: { 3: [always(terms([], { id: 3, clockType: byShifts }))] },
      },
      '6/6 旷工540',
    ],
    [
      'spared by mistake, and put right from the first on',
      {
        bound: [
          first,
          bound('2026-11-10 10:00', 1, { isSpared: true }),
          { ...bound('2026-11-20 10:00'), holdsFrom: '2026-11-01' },
        ],
        presses: '08:50,18:01',
      },
      '1/1',
    ],
    [
      'and refused by the clock until then',
      {
        bound: [
          first,
          bound('2026-11-10 10:00', 1, { isSpared: true }),
          { ...bound('2026-11-20 10:00'), holdsFrom: '2026-11-01' },
        ],
      },
      '7/7',
    ],
    ['without a rule then', { bound: [bound('2026-11-20 10:00', 1)] }, ''],
    [
      'a re-clock says that they had come',
      { bound: [bound('2026-11-20 10:00', 1)], papers: [[reclock, '09:00', '09:00']] },
      '1/6 缺卡1',
    ],
  ] as [string, Told, string, string?][])
    expect(said([{ versions, ...told }], date), about).toEqual([outcome])
})

test('who goes to lunch late while the office is closed misses nothing', () => {
  const periods: [string, string][] = [
    ['09:00', '12:00'],
    ['13:00', '18:00'],
  ]
  const versions = [always(terms([shift(1, periods)]))]
  expect(said([{ versions, presses: '08:55,13:32,18:01', closed: ['12:36', '13:32'] }])).toEqual(['1/7 1/1'])
})

test('the hours of a day on which they came are no overtime, whatever holds for them since', () => {
  const usual = hours('09:00', '18:00')
  const overtimes = usual.overtimes.map(it => ({ ...it, allowOvertime: 1, calculationType: byPunches }))
  const versions = [always({ ...usual, overtimes })]
  const first = bound('2026-01-01 00:00')
  const back = { holdsFrom: '2026-11-01' }
  for (const [about, since, presses, outcome] of [
    ['spared that afternoon', bound(`${today} 15:00`, 1, { isSpared: true }), '09:20,18:01', '1/1'],
    ['and on all days gone by', bound('2026-11-20 10:00', 1, { isSpared: true, ...back }), '09:20,20:00', '1/1 +90'],
    ['put out that evening', bound(`${today} 19:00`, 0), '08:50,18:01', '1/1'],
    ['left, as was agreed to late', bound('2026-11-20 00:00', 0, back), '08:50,18:01', '1/1'],
    ['who had come late', bound('2026-11-20 00:00', 0, back), '09:20,20:00', '3/1 迟到20 +90'],
    ['or not at all', bound('2026-11-20 00:00', 0, back), '', ''],
  ] as [string, Bound, string, string][])
    expect(said([{ versions, bound: [first, since], presses }]), about).toEqual([outcome])
})

test('of a day that is called off while it runs, what was worked of a shift until then is no overtime, but on public holidays', () => {
  const overtimes = terms([]).overtimes.map(it => ({ ...it, calculationType: byPunches }))
  const shifts = [shift(1, [['13:00', '23:00']]), shift(2, [['06:00', '14:00']]), { id: 9, isWorkday: 0 }]
  const crew = terms(shifts, { clockType: byShifts, overtimes })
  const office = terms([shift(1, [['09:00', '18:00']])], { overtimes })
  const free = terms([{ ...shift(1, []), workDuration: 480, startNewDayClockTime: '05:00' }], { overtimes })
  const holiday = '2026-10-01'
  const off = (terms: RuleTerms, time: string, date = today) => {
    const special = { specialDate: date, isNeedClock: 0, isTimeInterval: 0, isRepeat: 0, specialDateClockTimes: [] }
    const day = time.includes(' ') ? time.slice(0, 10) : date
    return since(`${day} ${time.slice(-5)}`, day, { ...terms, specialDates: [{ ...special, id: 1, reason: '' }] })
  }
  const plan = (shiftId: number, was: Planned['was'] = [], date = today) => ({
    [date]: { shiftId, was, isOutside: false },
  })
  for (const [about, presses, versions, planned, minutes, date] of [
    ['gone soon after', '12:55,17:00', [always(crew), off(crew, '16:06')], plan(1), 54],
    ['stayed to clear up', '12:55,19:00', [always(crew), off(crew, '16:06')], plan(1), 174],
    [
      'the rule was saved once more',
      '12:55,19:00',
      [always(crew), off(crew, '16:06'), off(crew, '18:00')],
      plan(1),
      174,
    ],
    ['whose shift was over by then', '05:55,16:00', [always(crew), off(crew, '16:06')], plan(2), 120],
    ['planned to rest instead', '12:55,17:00', [always(crew)], plan(9, [{ shiftId: 1, until: at('16:06') }]), 54],
    ['the day before', '12:55,16:30', [always(crew), off(crew, '2026-11-16 16:06')], plan(1), 215],
    [
      'a public holiday',
      '12:55,16:30',
      [always(crew), off(crew, '16:06', holiday)],
      plan(1, [], holiday),
      215,
      holiday,
    ],
    ['an office', '08:55,17:00', [always(office), off(office, '14:06')], {}, 174],
    [
      'free hours',
      '08:55,17:00',
      [{ ...free, clockType: freeHours }].flatMap(it => [always(it), off(it, '14:06')]),
      {},
      174,
    ],
  ] as [string, string, Version[], Record<string, Planned>, number, string?][])
    expect(said([{ versions, plan: planned, presses }], date), about).toEqual([`1/1 +${minutes}`])
})

/** As its editor makes it: it may be clocked out until the end of the next day. */
const night = shift(3, [['22:30', '06:30']])
Object.assign(night.clockShiftTimeIntervals![0], {
  clockInLimitStart: '20:30',
  clockInLimitEnd: '23:59',
  clockOutLimitStart: '02:00',
  clockOutLimitStartNextDay: 1,
  clockOutLimitEndNextDay: 1,
})

test('a day that had begun, and is planned anew, is as it was planned before or now', () => {
  const late = shift(2, [['14:30', '22:30']])
  late.clockShiftTimeIntervals![0].clockInLimitStart = '12:30'
  const kitchen = shift(4, [['10:00', '14:00'], ['17:00', '22:00']]) // prettier-ignore
  const shifts = [shift(1, [['06:30', '14:30']]), late, night, kitchen, { id: 9, isWorkday: 0 }]
  const versions = [always(terms(shifts, { clockType: byShifts }))]
  const plan = (shiftId: number, was?: number, until = '12:00'): Record<string, Planned> => ({
    [today]: { shiftId, was: was ? [{ shiftId: was, until: at(until) }] : [], isOutside: false },
  })
  for (const [about, it, presses, outcome] of [
    ['two swap, the first came early', plan(1, 2), '14:35', '7/1'],
    ['the second came late', plan(2, 1), '14:21,22:35', '1/1'],
    ['the clock was shut for the second, HR heard of it the next day', plan(2, 3, '2026-11-18 09:00'), '22:35', '7/1'],
    ['came as planned, planned anew that morning', plan(1, 2, '09:30'), '14:20,22:35', '1/1'],
    ['worked as planned, planned anew the next day', plan(2, 1, '2026-11-18 09:00'), '06:20,14:35', '1/1'],
    ['told before it began that they are in the kitchen', plan(4, 2), '09:36,14:33,16:48,22:38', '1/1 1/1'],
    ['rested as planned, planned anew the next day', plan(1, 9, '2026-11-18 09:00'), '', ''],
    ['stayed away, which was a day of rest after all', plan(9, 1, '2026-11-18 09:00'), '', ''],
    ['stayed away', plan(1), '', '6/6 旷工480'],
    [
      'a day of rest by mistake from ten to three, when the clock was shut',
      {
        [today]: {
          shiftId: 1,
          isOutside: false,
          was: [
            { shiftId: 1, until: at('10:00') },
            { shiftId: 9, until: at('15:00') },
          ],
        },
      },
      '06:20',
      '1/7',
    ],
    ...['14:32', '15:45'].map(since => [
      `the same from ${since} on`,
      {
        [today]: {
          shiftId: 1,
          isOutside: false,
          was: [
            { shiftId: 1, until: at(since) },
            { shiftId: 9, until: at('2026-11-18 09:00') },
          ],
        },
      },
      '06:20',
      since === '14:32' ? '1/7' : '1/6 缺卡1',
    ]),
  ] as [string, Record<string, Planned>, string, string][])
    expect(said([{ versions, plan: it, presses }]), about).toEqual([outcome])

  // They came at half past two, but the clock was shut: nobody had planned that night yet.
  const papers: Told['papers'] = [[trip, `${today} 22:30`, '2026-11-18 02:30']]
  const unplanned = { [today]: { shiftId: 3, was: [], isOutside: false, plannedAt: at('2026-11-18 09:00') } }
  expect(said([{ versions, plan: unplanned, papers }])).toEqual(['7/7'])

  // The office was closed when they came: they clocked after midnight, and stayed longer.
  const paidNight = terms([night], { clockType: byShifts })
  paidNight.overtimes = paidNight.overtimes.map(it => ({ ...it, calculationType: byPunches }))
  const closed: Told['closed'] = [`${today} 22:00`, '2026-11-18 00:13']
  const nightly = { [today]: { shiftId: 3, was: [], isOutside: false } }
  const afterMidnight = '2026-11-18 00:14,2026-11-18 07:36'
  expect(said([{ versions: [always(paidNight)], plan: nightly, closed, presses: afterMidnight }])).toEqual(['7/1 +36'])

  // Told on Sunday that they are in the office from Monday on, they go home by their shift, and that was no overtime.
  const paid = terms([], {}).overtimes.map(it => ({ ...it, allowOvertime: 1, calculationType: byPunches }))
  const sunday = '2026-11-15'
  const moving: Told = {
    versions: [always({ ...terms(shifts, { clockType: byShifts }), overtimes: paid })],
    others: { 2: [always(hours('09:00', '18:00'))] },
    bound: [bound('2026-01-01 00:00'), bound(`${sunday} 19:00`, 2)],
    plan: { [sunday]: { shiftId: 2, was: [], isOutside: false } },
  }
  expect(said([{ ...moving, presses: '14:45' }], sunday, at(`${sunday} 20:00`))).toEqual(['3/ 迟到15'])

  // A day of rest that was planned as a night after all stays one for who has moved to the office since.
  const movedLate = [bound('2026-01-01 00:00'), { ...bound('2026-11-24 10:00', 2), holdsFrom: '2026-11-01' }]
  const worked = {
    ...moving,
    bound: movedLate,
    plan: plan(3, 9, '2026-11-18 09:00'),
    presses: '22:20,2026-11-18 06:31',
  }
  expect(said([worked])).toEqual(['1/1'])
  expect(said([{ ...moving, presses: '14:20,22:31' }], sunday)).toEqual(['1/1'])
  // Nor is it overtime for whoever comes from the office on a Sunday.
  const coming = { ...moving, bound: [bound('2026-01-01 00:00', 2), bound(`${sunday} 19:00`)] }
  const paidOffice = { 2: [always({ ...hours('09:00', '18:00'), overtimes: paid })] }
  expect(said([{ ...coming, others: paidOffice, presses: '14:20,22:31' }], sunday)).toEqual(['1/1'])

  // Home from a night, they are told that they are in the office from then on: that morning isn't missing.
  const twice = terms([
    shift(1, [
      ['09:00', '12:00'],
      ['13:00', '18:00'],
    ]),
  ])
  const plans = Object.fromEntries(['2026-11-16', today].map(date => [date, { shiftId: 3, was: [], isOutside: false }]))
  const home = { versions, others: { 2: [always(twice)] }, plan: plans, presses: '2026-11-16 22:20,06:33' }
  expect(said([{ ...home, bound: [bound('2026-01-01 00:00'), bound(`${today} 15:00`, 2)] }])).toEqual(['7/7 7/7'])

  // Moved to the office since, also for days gone by, they had rested all the same.
  const moved = { ...bound('2026-11-20 10:00', 2), holdsFrom: '2026-11-01' }
  const others = { 2: [always(hours('09:00', '18:00'))] }
  const rested = { versions, others, plan: plan(9, 1, '2026-11-18 09:00') }
  expect(said([{ ...rested, bound: [bound('2026-01-01 00:00'), moved] }])).toEqual([''])

  // Nor does a night lose its end to the next morning, on which the office would have asked for them.
  const shiftsOf = { [today]: plan(3)[today], '2026-11-18': plan(2)[today] }
  const nightThenLate = '22:05,2026-11-18 06:47,2026-11-18 14:05,2026-11-18 22:47'
  const sinceMoved = { versions, plan: shiftsOf, bound: [bound('2026-01-01 00:00'), moved], presses: nightThenLate }
  expect(said([{ ...sinceMoved, others: { 2: [always(hours('09:00', '12:00'))] } }])).toEqual(['1/1'])

  // Moved at ten to the office, where they have come, they needn't wait for the night that was planned for them.
  const inOffice = { versions, others, plan: plan(3), bound: [bound('2026-01-01 00:00'), bound(`${today} 10:00`, 2)] }
  expect(said([{ ...inOffice, presses: '08:47' }], today, at('12:34'))).toEqual(['1/'])
  // Also where they clock at noon, and are a little late for that; whoever comes by night all the same works one.
  const atNoon = { ...inOffice, others: { 2: [always(twice)] } }
  expect(said([{ ...atNoon, presses: '08:47' }], today, at('12:34'))).toEqual(['1/6 / 缺卡1'])
  expect(said([{ ...atNoon, presses: '08:47,12:34,12:48,18:10' }])).toEqual(['1/1 1/1'])
  expect(said([{ ...atNoon, presses: '08:47,12:34,12:48,20:43' }], today, at('20:50'))).toEqual(['1/1 1/1'])
  expect(said([{ ...atNoon, presses: '08:47,22:20' }], today, at('22:40'))).toEqual(['1/'])

  // From the office they couldn't clock on their first day by shifts, a Saturday: HR says afterwards that they worked.
  const saturday = '2026-11-14'
  const byShiftsSince = { ...bound('2026-11-16 10:00'), holdsFrom: saturday }
  const toShifts = { versions, others, bound: [bound('2026-01-01 00:00', 2), byShiftsSince] }
  expect(
    [1, 9].flatMap(shiftId => said([{ ...toShifts, plan: { [saturday]: plan(shiftId)[today] } }], saturday)),
  ).toEqual(['7/7', ''])
})

test('who works for several companies is in one of them at a time, and misses each hour once', () => {
  const usual = terms([shift(1, [['09:00', '18:00']], lunch)])
  const twice = terms([
    shift(1, [
      ['09:00', '12:00'],
      ['13:00', '18:00'],
    ]),
  ])
  const morning = hours('09:00', '12:00')
  const afternoon = hours('13:00', '18:00')
  const free = terms([shift(1, [], { workDuration: 480, startNewDayClockTime: '05:00' })], { clockType: freeHours })
  for (const [about, companies, outcome] of [
    [
      'morning here, afternoon there',
      [
        [usual, '08:55,12:03'],
        [usual, '12:58,18:02'],
      ],
      ['1/1', '1/1'],
    ],
    [
      'the same after a late lunch',
      [
        [twice, '08:55,12:35'],
        [twice, '12:48,18:02'],
      ],
      ['1/1 7/7', '7/7 1/1'],
    ],
    [
      'and there until after midnight',
      [
        [twice, '08:53,12:40'],
        [twice, '12:53,2026-11-18 00:26,2026-11-18 00:33'],
      ],
      ['1/1 7/7', '7/7 1/1'],
    ],
    [
      'in at the holding, out at the shop',
      [
        [usual, '08:55'],
        [usual, '18:05'],
      ],
      ['1/7', '7/1'],
    ],
    [
      'an hour of leave, and came nowhere',
      [
        [usual, '', [leave, '17:00', '18:00']],
        [usual, ''],
      ],
      ['6/7 旷工420', '7/7'],
    ],
    [
      'away in four',
      [
        [usual, ''],
        [usual, ''],
        [hours('08:30', '17:30'), ''],
        [usual, ''],
      ],
      ['6/6 旷工480', '7/7', '7/7', '7/7'],
    ],
    [
      'came to the second before, and to the first afterwards',
      [
        [usual, '2026-11-18 08:55'],
        [usual, '2026-11-16 08:55'],
      ],
      ['7/7', '6/6 旷工480'],
    ],
    [
      'a morning of leave at one, and pressed twice at the other',
      [
        [twice, '', [leave, '09:00', '12:00']],
        [twice, '12:57,13:02,18:02'],
      ],
      ['7/7 7/7', '7/7 1/1'],
    ],
    [
      'travels for one of them',
      [
        [usual, ''],
        [usual, '', [trip, '09:00', '18:00']],
      ],
      ['7/7', '7/7'],
    ],
    [
      'never comes in the afternoon',
      [
        [morning, '08:55,12:01'],
        [afternoon, ''],
      ],
      ['1/1', '6/6 旷工300'],
    ],
    [
      'comes to both',
      [
        [morning, '08:55,12:01'],
        [afternoon, '12:50,18:00'],
      ],
      ['1/1', '1/1'],
    ],
    [
      'the same without a break in their rules',
      [
        [hours('09:00', '18:00'), '08:55,12:03'],
        [hours('09:00', '18:00'), '12:58,18:02'],
      ],
      ['1/1', '1/1'],
    ],
    [
      'late at the second',
      [
        [usual, '08:55,12:03'],
        [usual, '14:00,18:02'],
      ],
      ['1/1', '3/1 迟到60'],
    ],
    [
      'late at the first',
      [
        [usual, '09:40,12:03'],
        [usual, '12:58,18:02'],
      ],
      ['3/1 迟到40', '1/1'],
    ],
    [
      'late at the second, where they began',
      [
        [usual, '12:58,18:02'],
        [usual, '09:40,12:03'],
      ],
      ['1/1', '3/1 迟到40'],
    ],
    [
      'late at the second, after a morning at the first that asks for none',
      [
        [afternoon, '10:00,12:03'],
        [usual, '12:58,18:02'],
      ],
      ['1/7', '3/1 迟到60'],
    ],
    [
      'left both at four',
      [
        [usual, '08:55,12:03'],
        [usual, '12:58,16:00'],
      ],
      ['1/1', '1/4 早退120'],
    ],
    [
      'there and back, with twenty minutes on the way',
      [
        [usual, '08:55,10:00,15:00,18:01'],
        [usual, '10:20,14:40'],
      ],
      ['1/1', '3/1 迟到20'],
    ],
    [
      'one alone',
      [
        [usual, '09:20,18:01'],
        [usual, ''],
      ],
      ['3/1 迟到20', '7/7'],
    ],
    [
      'a whole evening there',
      [
        [usual, ''],
        [hours('15:00', '23:00'), '15:10,23:02'],
      ],
      ['7/7', '3/1 迟到10'],
    ],
    [
      'the same, with the phone in the wrong company first',
      [
        [usual, '14:55'],
        [hours('15:00', '23:00'), '14:57,23:02'],
      ],
      ['1/7', '1/1'],
    ],
    [
      'a day here, where they forgot to clock in, and an hour there at once',
      [
        [usual, '18:03'],
        [hours('18:30', '20:00'), '18:20,20:01'],
      ],
      ['6/1 缺卡1', '1/1'],
    ],
    [
      'a whole evening off there',
      [
        [usual, '2026-11-16 08:55'],
        [hours('15:00', '23:00'), '', [leave, '15:00', '23:00']],
      ],
      ['7/7', '7/7'],
    ],
    [
      'neither by day nor in the evening',
      [
        [usual, '2026-11-16 08:55'],
        [hours('15:00', '23:00'), ''],
      ],
      ['6/6 旷工480', '7/7'],
    ],
    [
      'never comes in the morning',
      [
        [morning, ''],
        [afternoon, '12:50,18:00'],
      ],
      ['6/6 旷工180', '1/1'],
    ],
    [
      'free hours there',
      [
        [free, '10:20,16:00'],
        [usual, ''],
      ],
      ['1/1', '7/7'],
    ],
    [
      'free hours here, where they never come',
      [
        [usual, '08:55,18:01'],
        [free, ''],
      ],
      ['1/1', '7/7'],
    ],
  ] as [string, [RuleTerms, string, [number, string, string]?][], string[]][])
    expect(
      said(
        companies.map(([terms, presses, paper]) => ({
          versions: [always(terms)],
          presses,
          papers: paper ? [paper] : [],
        })),
      ),
      about,
    ).toEqual(outcome)
})

test('hours that moved in the afternoon ask nobody of two companies for an hour of the morning', () => {
  const [usual, earlier] = ['09:00 18:00', '08:00 17:00'].map(text => {
    const [from, to] = text.split(' ')
    const periods: [string, string][] = [
      [from, '12:00'],
      ['13:00', to],
    ]
    return terms([shift(1, periods)])
  })
  const versions = [always(usual), since('15:00', today, earlier)]
  expect(
    said([
      { versions, presses: '08:55,12:03' },
      { versions, presses: '12:58,18:02' },
    ]),
  ).toEqual(['1/1 7/7', '7/7 1/1'])
})

test('overtime is paid once, and on a public holiday with the shift itself', () => {
  const versions = [always(terms([shift(1, [['09:00', '18:00']])], { festivalHolidayNoClock: 0 }))]
  const holiday = '2026-10-01'
  const evening: [number, string, string] = [overtime, '18:00', '20:00']
  expect(
    said([{ versions, presses: '08:55,18:01', papers: [[overtime, `${holiday} 09:00`, `${holiday} 17:00`]] }], holiday),
  ).toEqual(['1/1 +480'])
  expect(
    said([
      { versions, presses: '08:55,20:01', papers: [evening] },
      { versions, papers: [evening] },
    ]),
  ).toEqual(['1/1 +120', '7/7'])
  const byNight = [always(terms([night, { id: 9, isWorkday: 0 }], { clockType: byShifts }))]
  const plan = Object.fromEntries(
    [3, 9].map((shiftId, at) => [dayAfter(today, at - 1), { shiftId, was: [], isOutside: false }]),
  )
  const presses = `${dayAfter(today, -1)} 22:20,06:35`
  expect(said([{ versions: byNight, plan, presses, papers: [evening] }]), 'on the day after a night').toEqual(['+120'])

  const papers: Told['papers'] = [[overtime, `${holiday} 00:00`, `${holiday} 06:30`]]
  const eve = { [dayAfter(holiday, -1)]: { shiftId: 3, was: [], isOutside: false } }
  expect(said([{ versions: byNight, plan: eve, papers }], holiday), 'the night into a public holiday').toEqual([
    '7/7 +390',
  ])
})

test('the pause of a shift is as little paid on a public holiday as on another day', () => {
  const holiday = '2026-10-01'
  const pause = { enableRestTime: 1, restLimitStart: '14:00', restLimitEnd: '17:00' }
  const byPeriods = { isDeductRestTime: 1, deductRestTimeIntervals: [{ startTime: '12:00', endTime: '13:00' }] }
  const byLength = {
    isDeductRestTime: 1,
    deductRestTimeDurations: [{ overtimeDuration: 240, deductDuration: 30 }],
    overtimeParams: [{ code: 'DEDUCT_REST_TIME_TYPE', value: '2' }],
  }
  const [long, short] = [[['10:30', '21:30']], [['10:00', '15:30']]]
  const halves = [
    ['08:30', '12:00'],
    ['14:00', '17:30'],
  ]
  for (const [about, presses, rest, times, own, paid] of [
    ['worked through', '10:25,21:35', byPeriods, long, pause, 490],
    ['clocked, too', '10:25,14:02,16:55,21:35', byPeriods, long, pause, 490],
    ['nor taken off twice', '10:25,21:35', byLength, long, pause, 490],
    ['without one that of the rule is taken off', '10:00,15:30', byPeriods, short, {}, 270],
    ['which two periods have between them', '08:30,12:00,14:00,17:30', byLength, halves, {}, 420],
  ] as const) {
    const overtimes = terms([]).overtimes.map(it => ({ ...it, ...rest, calculationType: byPunches }) as typeof it)
    const rule = terms([shift(1, times as [string, string][], own)], { clockType: byShifts, overtimes })
    const plan = { [holiday]: { shiftId: 1, was: [], isOutside: false } }
    const sides = times.map(() => '1/1').join(' ')
    expect(said([{ versions: [always(rule)], plan, presses }], holiday), about).toEqual([`${sides} +${paid}`])
  }
})

test('who works on the road clocks there, and misses nothing in the office', () => {
  const [office, halves] = [hours('09:00', '18:00'), terms([shift(1, [['09:00', '12:00'], ['13:00', '18:00']])])] // prettier-ignore
  const nights = terms([night])
  for (const [about, terms, presses, outcome] of [
    ['all day', office, '08:30*,18:10*', '1/1'],
    ['with a break in the rule', halves, '08:30*,18:10*', '1/1 1/1'],
    ['in the afternoon', office, '08:55,15:00*', '1/1'],
    ['first to a customer, then in', office, '09:20*,11:00,18:01', '1/1'],
    ['out from the middle on', office, '08:55,15:00,15:40*', '1/1'],
    ['came late, went out later', office, '09:20,14:00*', '3/1 迟到20'],
    ['once in the morning alone', office, '10:00*', '1/6 缺卡1'],
    ['a night', nights, '22:20*,2026-11-18 06:40*', '1/1'],
    ['late after a night on the road', nights, '2026-11-16 22:20*,06:40*,22:50,2026-11-18 06:31', '3/1 迟到20'],
  ] as [string, RuleTerms, string, string][])
    expect(said([{ versions: [always(terms)], presses }]), about).toEqual([outcome])
})

test('who begins free hours before five has come on each of them', () => {
  for (const [begins, presses, outcome] of [
    ['04:00', `2026-11-16 04:10,${today} 04:10`, ['1/7', '1/7']],
    // As most rules have it, the day begins at midnight.
    ['00:00', `2026-11-16 04:40,2026-11-16 13:10,${today} 04:40,${today} 13:10`, ['1/1', '1/1']],
    ['00:00', `2026-11-16 04:40,2026-11-16 13:10,2026-11-16 13:14,${today} 04:40,${today} 13:10`, ['1/1', '1/1']],
    ['00:00', `2026-11-16 04:40,2026-11-16 13:10,2026-11-16 16:30,${today} 04:40,${today} 13:10`, ['1/1', '1/1']],
  ] as const) {
    const rule = terms([shift(1, [], { workDuration: 480, startNewDayClockTime: begins })], { clockType: freeHours })
    const days = ['2026-11-16', today].flatMap(date => said([{ versions: [always(rule)], presses }], date))
    expect(days, begins).toEqual(outcome)
  }
})

test('who has free hours has come when they press the clock in the morning, whatever they left open the night before', () => {
  const rule = terms([shift(1, [], { workDuration: 480, startNewDayClockTime: '05:00' })], { clockType: freeHours })
  for (const presses of ['2026-11-15 20:10,2026-11-16 08:30', '2026-11-15 14:45,2026-11-16 04:31,2026-11-16 08:36'])
    expect(said([{ versions: [always(rule)], presses }], '2026-11-16'), presses).toEqual(['1/7'])
})

test('overtime is what they were there for: each stay from coming to going, public holidays from midnight to midnight', () => {
  const paid = { overtimes: terms([]).overtimes.map(it => ({ ...it, calculationType: byPunches })) }
  const byPlan = { ...paid, clockType: byShifts }
  const musicians = terms([{ ...shift(1, []), workDuration: 480, startNewDayClockTime: '05:00' }], {
    ...{ ...paid, clockType: freeHours, festivalHolidayNoClock: 0 },
  })
  const [guards, cleaners, office, oncall, days] = [
    terms([shift(1, [['19:00', '07:00']]), { id: 9, isWorkday: 0 }], byPlan),
    terms([shift(1, [['06:00', '10:00'], ['16:00', '20:00']])], byPlan), // prettier-ignore
    terms([shift(1, [['09:00', '18:00']])], paid),
    terms([{ id: 1, isWorkday: 0 }], byPlan),
    terms([shift(1, [['09:00', '18:00']])], byPlan),
  ]
  const [eve, holiday, after] = ['2026-09-30', '2026-10-01', '2026-10-02']
  const nights = `${eve} 18:52,${holiday} 07:06,${holiday} 18:52,${after} 08:30`
  for (const [about, terms, presses, outcome, date = today, mended] of [
    ['called twice on a day of rest', oncall, '10:00,11:30,15:00,17:00', '1/1 +210'],
    ['home, and called again', office, '08:55,19:05,22:00,23:30', '1/1 +125'],
    ['the same, pressed twice in the morning', office, '08:52,08:55,19:05,22:00,23:30', '1/1 +125'],
    ['the same, once their late clock-in is mended', office, '09:20,19:05,22:00,23:30', '1/1 +125', today, '09:00'],
    ['pressed twice as they came, and as they went', office, '08:40,08:50,20:30,20:37', '1/1 +127'],
    ['clocked out before they had done all', office, '08:55,18:01,20:30', '1/1 +120'],
    ['and once more', office, '08:55,18:01,18:50,20:30', '1/1 +120'],
    ['an hour for lunch on a day of rest', oncall, '10:00,12:00,13:00,14:00', '1/1 +240'],
    ['the evening before a holiday', guards, nights, '1/1', eve],
    ['the end of that night, and the beginning of the next one', guards, nights, '1/1 +734', holiday],
    ['which ends on a day like others', guards, nights, '7/7 +90', after],
    ['a holiday between two periods', cleaners, '05:55,16:00,20:00', '1/6 1/1 缺卡1 +485', holiday],
    ['free hours on a holiday', musicians, '13:55,17:02,19:05,22:25', '1/1 +387', holiday],
    ['after the evening before it', musicians, `${eve} 18:00,${holiday} 01:30`, '6/7 旷工480 +90', holiday],
    ['and on any other day', musicians, '09:00,23:00', '1/1'],
    ['a holiday whose beginning is mended', days, '09:20,18:05,18:30', '1/1 +570', holiday, '09:00'],
  ] as [string, RuleTerms, string, string, string?, string?][]) {
    const plan = Object.fromEntries(
      [eve, holiday, after, today].map(date => [date, { shiftId: date === after ? 9 : 1, was: [], isOutside: false }]),
    )
    const papers: Told['papers'] = mended ? [[reclock, `${date} ${mended}`, `${date} ${mended}`]] : []
    expect(said([{ versions: [always(terms)], plan, presses, papers }], date), about).toEqual([outcome])
  }
})

test('an evening is paid while they are there, however often they press the clock', () => {
  const saturday = '2026-11-21'
  const paid = (presses: string, agreed: string, date = today) => {
    const calculationType = agreed ? byApprovedPunches : byPunches
    const usual = hours('09:00', '18:00')
    const overtimes = usual.overtimes.map(it => ({ ...it, calculationType }))
    const [from, to] = agreed.split('-')
    const papers: Told['papers'] = agreed ? [[overtime, from, to]] : []
    const [told] = said([{ versions: [always({ ...usual, overtimes })], presses, papers }], date)
    return Number(told.split('+')[1] ?? 0)
  }
  for (const [about, presses, agreed, minutes, date] of [
    ['stays', '08:55,21:10', '', 160],
    ['presses when work ends, and stays', '08:55,18:05,21:10', '', 160],
    ['and once more at the gate', '08:55,18:05,21:10,21:17', '', 167],
    ['the same, agreed before', '08:55,18:05,21:10,21:17', '18:00-21:00', 180],
    ['goes to eat, and works on', '08:55,18:05,19:40,21:10', '', 160],
    ['goes home, and is called back', '08:55,18:05,20:05,22:30', '', 145],
    ['the same, agreed before', '08:55,18:05,20:05,22:30', '18:00-22:00', 120],
    ['and presses twice whenever they leave', '08:55,18:05,18:12,21:00,22:30,22:36', '', 96],
    ['is called back twice', '08:55,18:05,20:10,21:00,23:05,23:50', '', 95],
    ['forgets the clock before they are called back: nobody knows since when', '08:55,21:00,22:30', '', 240],
    ['works on a Saturday, and presses twice', '09:00,09:08,12:30,12:38', '', 218, saturday],
    ['is called twice on a Saturday', '10:00,11:30,15:00,17:00', '', 210, saturday],
    [
      'comes on its evening, presses twice, and stays into the night',
      '20:00,20:08,2026-11-22 00:30',
      '',
      240,
      saturday,
    ],
  ] as [string, string, string, number, string?][])
    expect(paid(presses, agreed, date), about).toBe(minutes)
})

test('who is called back in the evening is paid from then on, whatever they clocked at noon', () => {
  const halves = terms([shift(1, [['09:00', '12:00'], ['13:00', '18:00']])]) // prettier-ignore
  for (const it of halves.overtimes) it.calculationType = byPunches
  for (const [about, noon] of [
    ['goes out to eat', '12:05,12:50'],
    ['clocks out and in within some minutes', '12:20,12:32'],
  ]) {
    const presses = `08:55,${noon},18:05,21:00,22:30`
    expect(said([{ versions: [always(halves)], presses }]), about).toEqual(['1/1 1/1 +90'])
  }
})

test('a shift that is made afterwards holds for the night for which it is planned', () => {
  const rest: ClockShift = { id: 9, isWorkday: 0 }
  const late = shift(1, [['14:00', '22:00']])
  const byPlan = {
    clockType: byShifts,
    overtimes: terms([]).overtimes.map(it => ({ ...it, calculationType: byPunches })),
  }
  const made = (from: string) => terms([late, rest, shift(2, [[from, '23:30']])], byPlan)
  const versions = [
    always(terms([late, rest], byPlan)),
    since('2026-11-18 10:00', '2026-11-18', made('16:00')),
    since('2026-11-18 10:05', '2026-11-18', made('16:30')),
    since('2026-12-20 10:00', '2026-12-20', made('12:00')),
  ]
  const on = (shiftId: number, was: Planned['was'] = []) =>
    said([{ versions, presses: '16:25,2026-11-18 00:30', plan: { [today]: { shiftId, was, isOutside: false } } }])
  expect(on(1)).toEqual(['3/1 迟到145 +120'])
  expect(on(2, [{ shiftId: 1, until: at('2026-11-18 10:10') }])).toEqual(['1/1 +30'])
})

test('a day of an earlier version stays as it was kept, until its rule is mended for the past', () => {
  const usual = hours('09:00', '18:00')
  const update = '2026-11-20 00:00'
  const mended = (terms: RuleTerms) => since('2026-11-25 10:00', '2026-10-01', terms)
  for (const [about, versions, given, presses, outcome, isSpared = false] of [
    ['never mended', [], {}, '09:40,18:01', '3/1 迟到40'],
    ['later hours', [mended(hours('10:00', '18:00'))], {}, '09:40,18:01', '1/1'],
    ['earlier ones', [mended(hours('08:00', '18:00'))], {}, '09:40,18:01', '3/1 迟到40'],
    ['their first day under the rule', [], { since: '14:00' }, '18:01', '7/1'],
    ['the same, with another list of holidays', [], { since: '14:00', asksAnew: true }, '18:01', '7/1'],
    ['a weekend that became a workday', [], { isFree: true, asksAnew: true }, '', '6/6 旷工540'],
    ['of somebody spared', [], { isFree: true, asksAnew: true }, '', '', true],
  ] as [string, Version[], object, string, string, boolean?][]) {
    const holdsFrom = versions[0]?.holdsFrom ?? '2026-11-20'
    const told = { given: { terms: usual, ...given }, versions: [since(update, '', usual), ...versions], presses }
    expect(said([{ ...told, bound: [bound(update, 1, { holdsFrom, isSpared })] }]), about).toEqual([outcome])
  }

  // They worked the late shift, which HR finds out next month.
  const byPlan = terms(
    [
      ['06:00', '14:00'],
      ['14:00', '22:00'],
    ].map(([from, to], at) => shift(at + 1, [[from, to]])),
    { clockType: byShifts },
  )
  const told = {
    versions: [since(update, '', byPlan)],
    bound: [bound(update)],
    given: { terms: byPlan },
    presses: '13:50,22:05',
  }
  const plan = (shiftId: number, ...was: Planned['was']) => ({ [today]: { shiftId, was, isOutside: false } })
  expect(said([{ ...told, plan: plan(1) }])).not.toEqual(['1/1'])
  expect(said([{ ...told, plan: plan(2, { shiftId: 1, until: at('2026-12-03 09:00') }) }])).toEqual(['1/1'])
})

test('a mended rule has no month of presses read anew for each of its days: HR waits for those of thousands', () => {
  const dates = Array.from({ length: 90 }, (_, day) => dayAfter('2026-08-03', day))
  const usual = since('2026-01-01 00:00', '', hours('09:00', '18:00'))
  const mended = since('2026-11-20 10:00', dates[0], hours('10:00', '18:00'))
  let looks = 0
  const presses = dates.flatMap((date, day) =>
    ['08:55', '18:01'].map((clock, side): ClockPress => {
      const time = at(`${date} ${clock}`)
      return {
        ...{ id: 2 * day + side, scope: 3, organizationId: 1, clockType: fixedHours },
        ...{ lat: null, lon: null, date, side: null, spanId: null },
        get time() {
          looks++
          return time
        },
      }
    }),
  )
  const facts = {
    ...{ presses, papers: [], closures: [] },
    calendar: Object.assign(() => undefined, { knows: () => true }),
    companies: [company(1, { versions: [usual, mended] })],
  }
  const on = workOut(facts, { from: dates[0], to: dates.at(-1)! }, at('2026-12-01 00:00'))
  expect(dates.filter(date => on(date).size)).toEqual(dates)
  expect(looks / presses.length / dates.length).toBeLessThan(3)
})

test('whoever is moved to other hours after they asked for a trip, or for an hour off, works these', () => {
  const measured = terms([]).overtimes.map(it => ({ ...it, calculationType: byPunches }) as typeof it)
  const office = terms([shift(1, [['08:00', '17:00']])])
  const shifts = [shift(1, [['14:30', '22:30']]), shift(2, [['19:00', '07:00']]), shift(3, [['09:00', '18:00']])]
  const morning: [string, string] = ['07:30', '12:00']
  shifts.push(shift(4, [morning, ['13:00', '17:30']]), shift(5, [['08:00', '21:00']]))
  const rota = terms(shifts, { id: 2, clockType: byShifts, overtimes: measured })
  const day: [number, string, string] = [trip, '08:00', '17:00']
  for (const [about, shiftId, [type, from, to], presses, outcome] of [
    ['an evening after it', 1, day, '16:55,22:31', '1/1'],
    ['a night, and nobody came', 2, day, '', '6/6 旷工720'],
    ['an hour later, on the road', 3, day, '08:55,18:01', '1/1'],
    ['and nobody pressed there', 3, day, '', '7/7'],
    ['work begins after what they had off', 3, [leave, '08:00', '08:30'], '08:55,18:01', '1/1'],
    ['an afternoon off, on which they came all the same', 3, [leave, '13:00', '17:00'], '08:55,18:01', '1/1'],
    ['gone at noon without clocking out, as nobody has to', 3, [leave, '13:00', '17:00'], '08:55', '1/7'],
    ['only fetched something', 3, [leave, '08:00', '17:00'], '10:00', '1/7'],
    ['longer, with a break by now', 4, [leave, '08:00', '17:00'], '', '7/7 7/7'],
    ['the whole day off, and four hours longer by now', 5, [leave, '08:00', '17:00'], '', '7/7'],
    ['half of it off', 5, [leave, '13:00', '17:00'], '07:55,13:01', '1/4 早退240'],
  ] as const) {
    const told: Told = {
      others: { 1: [always(office)], 2: [always(rota)] },
      bound: [bound('2026-01-01 00:00'), bound('2026-11-14 09:00', 2)],
      plan: { [today]: { shiftId, was: [], isOutside: false } },
      papers: [[type, from, to, '2026-11-10 10:00:00']],
      presses,
    }
    expect(said([told]), about).toEqual([outcome])
  }
})

test('who goes home in the night and takes off the rest of it still lacks the press with which they came', () => {
  const versions = [always(terms([shift(1, [['19:00', '07:00']])], { clockType: byShifts }))]
  const plan = { [today]: { shiftId: 1, was: [], isOutside: false } }
  const papers: Told['papers'] = [[leave, '24:00', '31:00', '2026-11-18 00:40:00']]
  expect(said([{ versions, plan, presses: '24:30', papers }])).toEqual(['6/1 缺卡1'])
})
