import { expect, test } from 'vitest'
import { type Wheeled, wheelsOf } from './wheels'

const at = (text: string) => new Date(`${text}:00`)
/** What the wheels say, and offer, after somebody has turned some of them. */
const turned = (present: string, wheeled: Wheeled, ...turns: [column: number, value: number][]) => {
  const wheels = wheelsOf(wheeled, at(present))
  const { says, columns } = wheels.stand(turns.reduce((wished, turn) => wheels.turn(wished, ...turn), wheels.start))
  return { says, columns, offers: (column: number) => columns[column].options.map(({ name }) => name) }
}
const [year, month, day] = [0, 1, 2]

test.each<[present: string, wheeled: Omit<Wheeled, 'kind'>, turns: [number, number][], says: string]>([
  // Who was ill on New Year's Eve, and who plans ahead.
  [
    '2027-01-04 10:20',
    {},
    [
      [month, 12],
      [day, 31],
    ],
    '2026-12-31',
  ],
  [
    '2026-12-28 10:20',
    {},
    [
      [month, 1],
      [day, 4],
    ],
    '2027-01-04',
  ],
  ['2026-12-28 10:20', { from: '2026-04-02' }, [[month, 1]], '2027-01-28'],
  ['2026-05-20 10:20', {}, [[month, 12]], '2026-12-20'],
  // The wheel passes other months on its way.
  [
    '2027-01-04 10:20',
    {},
    [
      [month, 5],
      [month, 12],
      [month, 1],
    ],
    '2027-01-04',
  ],
  [
    '2027-01-04 10:20',
    {},
    [
      [year, 2027],
      [month, 12],
    ],
    '2027-12-04',
  ],
  ['2027-01-04 10:20', { now: '2027-01-04' }, [[month, 12]], '2027-12-04'],
  ['2027-01-04 10:20', { from: '2027-01-04' }, [[month, 12]], '2027-12-04'],
  ['2027-01-04 10:20', { until: '2027-01-04' }, [[month, 11]], '2026-11-04'],
  // A contract from January to December.
  [
    '2027-01-04 10:20',
    { begins: '2027-01-01', isEnd: true },
    [
      [month, 12],
      [day, 31],
    ],
    '2027-12-31',
  ],
  ['2026-12-28 10:20', { begins: '2026-12-30', isEnd: true }, [[month, 6]], '2027-06-30'],
  // A short month between two long ones.
  ['2026-12-28 10:20', { now: '2026-01-31' }, [[month, 2]], '2026-02-28'],
  [
    '2026-12-28 10:20',
    { now: '2026-01-31' },
    [
      [month, 2],
      [month, 3],
    ],
    '2026-03-31',
  ],
])('on %s an empty or given day (%o), turned by %o, is %s', (present, wheeled, turns, says) => {
  expect(turned(present, { kind: 'day', ...wheeled }, ...turns).says).toBe(says)
})

test('wheels name weekdays and units, and end where the first and the last moment allow it', () => {
  const bounds = { from: '2026-12-29 13:30:00', until: '2027-01-02' }
  const first = turned('2026-12-28 10:20', { kind: 'moment', ...bounds })
  expect(first.says).toBe('2026-12-29 13:30:00')
  expect(first.offers(day)).toEqual(['29日 周二', '30日 周三', '31日 周四'])
  expect([first.offers(3)[0], first.offers(4)[0]]).toEqual(['13时', '30分'])
  const last = turned('2026-12-28 10:20', { kind: 'moment', ...bounds }, [month, 1], [day, 31], [3, 23], [4, 59])
  expect(last.says).toBe('2027-01-02 23:59:00')
  const time = turned('2026-12-28 10:20', { kind: 'time', now: '09:40', from: '08:15', step: 30 })
  expect([time.says, time.offers(1)]).toEqual(['09:30', ['00分', '30分']])
  expect(turned('2026-12-28 10:20', { kind: 'month', now: '2026-12', until: '2026-12-28' }).offers(1)).toHaveLength(12)
})
