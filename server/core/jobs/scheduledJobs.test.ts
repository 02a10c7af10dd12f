import { expect, test, vi } from 'vitest'
import { openScheduledJobs, daysAt, type Span } from './scheduledJobs'
import { openStore } from '../data/database'

const at = (text: string) => new Date(text).getTime()

test('a time of day passes once a day, whatever the span', () => {
  const span = (from: string, to: string): Span => ({ from: at(from), to: at(to) })
  for (const [time, from, to, days] of [
    ['09:10', '2026-12-23 09:09', '2026-12-23 09:10', ['2026-12-23']],
    ['09:10', '2026-12-23 09:10', '2026-12-23 09:11', []],
    ['00:00', '2026-12-31 23:59', '2027-01-01 00:00', ['2027-01-01']],
    ['18:00', '2026-12-30 18:00', '2027-01-01 18:00', ['2026-12-31', '2027-01-01']],
  ] as const)
    expect(daysAt(time, span(from, to)), `${time} ${from}`).toEqual(days)
})

test('tasks miss and repeat nothing: after a restart, a failure, a late start, a clock that ran ahead', async () => {
  const store = openStore(':memory:')
  const open = () => openScheduledJobs(store)
  const seen: Record<string, string[]> = { all: [], late: [] }
  let fails = false
  const begun = Math.floor(Date.now() / 60_000) * 60_000
  const minutes = ({ from, to }: Span) => `${Math.round((from - begun) / 60_000)}-${(to - begun) / 60_000}`
  const start = () => {
    const clock = open()
    clock.at('all', {
      run(span) {
        if (fails) throw new Error('on purpose')
        seen.all.push(minutes(span))
      },
    })
    clock.at('late', { late: 5, run: span => void seen.late.push(minutes(span)) })
    return (after: number) => clock.tick(begun + after * 60_000 + 100)
  }
  const { error } = console
  console.error = () => {}

  let tick = start()
  await tick(2)
  await tick(2)
  fails = true
  await tick(3)
  fails = false
  tick = start()
  await tick(60)
  expect(seen.all.map(span => span.replace(/^[01]-/, '0-'))).toEqual(['0-2', '2-60'])
  expect(seen.late.at(-1)).toBe('55-60')

  await tick(5000)
  const known = seen.all.length
  for (let after = 61; after < 70; after++) await tick(after)
  expect(seen.all, 'the time of now may be the wrong one').toHaveLength(known)
  await tick(70)
  await tick(71)
  expect(seen.all.slice(known)).toEqual(['60-70', '70-71'])
  console.error = error
})

test('as long as the hour may be wrong, only what ends something waits', async () => {
  const store = openStore(':memory:')
  const clock = openScheduledJobs(store)
  const begun = Math.floor(Date.now() / 60_000) * 60_000
  const done: Record<string, number[]> = { goesOn: [], ends: [] }
  for (const name of ['goesOn', 'ends'])
    clock.at(name, { ends: name === 'ends', run: ({ to }) => void done[name].push((to - begun) / 60_000) })
  const tick = (after: number, isUnsure: boolean) => clock.tick(begun + after * 60_000, isUnsure)
  await tick(9000, true)
  expect(done).toEqual({ goesOn: [9000], ends: [] })
  // It was wrong: nobody waits for that time to come.
  await tick(2, false)
  expect(done).toEqual({ goesOn: [9000, 2], ends: [2] })
  await tick(600, true)
  await tick(601, false)
  expect(done).toEqual({ goesOn: [9000, 2, 600, 601], ends: [2, 601] })
})

test('what fails for some of many holds up none of the others, and is tried again as long as it is named', async () => {
  const store = openStore(':memory:')
  const clock = openScheduledJobs(store)
  const waiting = new Set(Array.from({ length: 250 }, (_, one) => one))
  let fails = true
  clock.at('each', {
    *run() {
      for (const one of [...waiting])
        yield () => {
          // Slow enough for several turns.
          for (const begun = performance.now(); performance.now() - begun < 0.2;);
          if (fails && one < 120) throw new Error(one % 2 ? 'on purpose' : 'also on purpose')
          waiting.delete(one)
        }
    },
  })
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const minutes of [1, 2]) await clock.tick(Date.now() + minutes * 60_000)
  expect([...waiting]).toEqual(Array.from({ length: 120 }, (_, one) => one))
  expect(
    logged.mock.calls.filter(([said]) => String(said).includes('"each"')),
    'each slip once',
  ).toHaveLength(2)
  logged.mockRestore()
  fails = false
  await clock.tick(Date.now() + 180_000)
  expect(waiting.size).toBe(0)
})

test('others have their turns between the parts; only the last one ends a task', async () => {
  const clock = openScheduledJobs(openStore(':memory:'))
  const seen: unknown[] = []
  const part = (name: string) => () => {
    seen.push(name, clock.doneUntil('long') > Date.now())
    for (const begun = performance.now(); performance.now() - begun < 21;);
  }
  clock.at('long', {
    *run() {
      setImmediate(() => seen.push('somebody else'))
      yield part('first')
      yield part('last')
    },
  })
  await clock.tick(Date.now() + 120_000)
  expect(seen).toEqual(['first', false, 'somebody else', 'last', false])
  expect(clock.doneUntil('long')).toBeGreaterThan(Date.now())
})

test('it knows when nobody could reach it: closed for a night or asleep, not while it was updated', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const store = openStore(':memory:')
  const begun = at('2027-01-05 17:00')
  const open = (minute: number) => {
    vi.setSystemTime(begun + minute * 60_000)
    const clock = openScheduledJobs(store)
    const closed = () =>
      clock.closedBetween(0, Infinity).map(span => [span.from, span.to].map(it => (it - begun) / 60_000))
    return async (minutes: number[], isUnsure = false) => {
      for (const minute of minutes) await clock.tick(begun + minute * 60_000, isUnsure)
      return closed()
    }
  }
  expect(await open(0)([0, 1, 2])).toEqual([])
  expect(await open(3)([4, 5]), 'an update').toEqual([])
  let tick = open(905)
  expect(await tick([905], true), 'at once, for who clocks in now').toEqual([[5, 905]])
  expect(await tick([910, 914], true)).toEqual([[5, 905]])
  expect(await tick([915, 916])).toEqual([[5, 905]])
  await tick([2000, 2010], true)
  expect(await tick([2011]), 'it slept').toEqual([
    [5, 905],
    [916, 2000],
  ])
  tick = open(9000)
  await tick([9000], true)
  expect((await tick([3000]))[2], 'it began with a wrong date').toEqual([2011, 3000])
  // Earlier versions didn't write it down.
  store.sql.exec(
    `DELETE FROM clock_task WHERE name = 'office is open'; INSERT INTO clock_task SELECT 'any', ${begun + 3005 * 60_000}`,
  )
  expect((await open(4000)([4001]))[3], 'an update while everybody was away').toEqual([3005, 4000])
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  tick = open(5000)
  for (const [since, first, last, next] of [
    [4001, 5000, 5050, 5051],
    [5051, 5053, 5100, 5101],
    [5101, 5102, 5110, 6000],
  ]) {
    store.sql.exec(
      `CREATE TEMP TRIGGER full BEFORE UPDATE ON clock_task BEGIN SELECT raise(ROLLBACK, 'on purpose'); END`,
    )
    await tick([first, last])
    store.sql.exec('DROP TRIGGER full')
    const slept = next > last + 1
    const found = (await tick([next], slept)).at(-1)
    expect(found, 'on a full disk nobody can reach it, either').toEqual([since, slept ? next : last])
  }
  logged.mockRestore()
  vi.useRealTimers()
})
