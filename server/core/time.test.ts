import { expect, test } from 'vitest'
import { openLeaps } from './time'

test('a clock that is ahead for some minutes is waited for, one that stays there is believed', () => {
  const [minute, day] = [60_000, 86_400_000]
  let [passed, ahead] = [0, 0]
  const { isLeap, now } = openLeaps(
    0,
    () => passed + ahead,
    () => passed,
  )
  const minutes = (count: number) =>
    Array.from({ length: count }, () => ((passed += minute), isLeap() ? 'waits' : 'goes on'))
  const [goesOn, waits] = ['goes on', 'waits'].map(said => (count: number) => Array<string>(count).fill(said))
  expect(minutes(3)).toEqual(goesOn(3))
  ahead = 10 * day
  expect(minutes(5)).toEqual(waits(5))
  ahead = 0
  expect(minutes(30)).toEqual(goesOn(30))
  ahead = 45 * day
  expect(now(), 'logins that last 30 days go on').toBe(passed)
  expect(minutes(12)).toEqual([...waits(10), ...goesOn(2)])
  expect(now()).toBe(passed + ahead)
})
