/*
 * Plays small patrols through the rules for check-ins and compares what people would see at chosen
 * moments. A row names a plan and its steps; `walk` keeps plan, route and runs between the steps,
 * passes check-ins through `placeOf` and `after`, and lets a report set `count` on a run. Then
 * `look` turns the state at one moment into a short text for comparison. The order of steps
 * matters, as they build on the same state; that of looks doesn't, as they store nothing. Two
 * further tests cover two patrolmen at once and the number of rounds.
 */
import { expect, test } from 'vitest'
import { formatDate, readMoment } from './dates'
import { after, placeOf } from './acceptedCheckIns'
import {
  changedBy,
  counts,
  missingIn,
  type Patrol,
  type Plan,
  roundsOf,
  type Run,
  runFor,
  statusOf,
} from './patrolRounds'

const day = { startDate: '2026-11-02', startTime: '08:00', endTime: '18:00', duration: 40 }
/**
 * The end lies before the start, so a window reaches into the next day: that of November 2 closes
 * on the 3rd at 06:00.
 */
const night = { startDate: '2026-11-02', startTime: '22:00', endTime: '06:00', duration: 40 }
/**
 * `timeUnit` 1 counts minutes, 2 hours, 3 days and 4 months, and `duration` is the time on top in
 * minutes. In D the first round runs from 08:00 to 10:00, and a walk begun in it stays open until
 * 10:40. The looks and counts below rest on these numbers, so a changed plan changes many rows.
 */
const plans: Record<string, Plan> = {
  D: { ...day, endDate: '2026-11-02', frequency: 3, timeInterval: 2, timeUnit: 2 },
  one: { ...day, endDate: '2026-11-02', frequency: 1, timeInterval: 2, timeUnit: 2 },
  quarters: {
    ...day,
    startTime: '06:00',
    duration: 15,
    endDate: '2026-11-02',
    frequency: 9,
    timeInterval: 75,
    timeUnit: 1,
  },
  week: { ...day, endDate: '2026-11-06', frequency: 1, timeInterval: 2, timeUnit: 2 },
  free: { ...day, endDate: '2026-11-02', frequency: 3, timeInterval: 0, timeUnit: 2 },
  N: { ...night, endDate: '2026-11-06', frequency: 5, timeInterval: 1, timeUnit: 3 },
  W: { ...night, endDate: '2026-11-22', frequency: 3, timeInterval: 7, timeUnit: 3 },
  H: { ...night, endDate: '2026-11-03', frequency: 8, timeInterval: 90, timeUnit: 1 },
  daily: { ...day, endDate: '2026-11-04', frequency: 30, timeInterval: 1, timeUnit: 3 },
  M: { ...day, startDate: '2027-01-31', endDate: '2027-04-30', frequency: 3, timeInterval: 1, timeUnit: 4 },
}

/** Days stand before a time where it isn't the first one: "03 09:00" in November, "02-05 09:00" in 2027. */
const momentOf = (text: string) => {
  // Reversed, the time comes first whether or not a day stands before it, and the default fills in
  // a missing day.
  const [time, date = '02'] = text.split(' ').reverse()
  return readMoment(`${date.includes('-') ? `2027-${date}` : `2026-11-${date}`} ${time}`).getTime()
}

/**
 * An office in small. `a1 08:10`: patrolman a checks in at point 1; `ar`: reports; `a1 09:40 > 11:30`: it arrives then;
 * `interval 60 09:05`, `hours 20:00-22:00`, `start 2026-11-03`, `duration 10`, `points 124`: the task or its route changes.
 */
const walk = (name: string) => {
  // Changes replace the plan with a copy and never write into it, as other rows start from the
  // same entry of `plans`.
  let plan = plans[name]
  let points = [1, 2, 3]
  let runs: readonly Run[] = []
  const patrol = (): Patrol => ({
    plan,
    points,
    runs,
    reported: runs.filter(run => run.count && counts(plan, run)).length,
  })
  const answers: string[] = []
  // Keyed by the first word of a step. `to` is the second word and `when` the rest, which only
  // `interval` reads.
  const changes: Record<string, (to: string, when: string) => unknown> = {
    interval(to, when) {
      // `changedBy` compares both plans, so the old one is kept until the runs are adapted. In
      // daily, a walk begun at 08:10 under `interval 60 08:50` may go on for the 40 minutes of
      // `duration` after the change, until 09:30: the looks at 09:25 and 09:31 lie on either side.
      // The other changes leave the runs as they are.
      const before = plan
      plan = { ...plan, timeInterval: Number(to), timeUnit: 1 }
      runs = runs.map(run => ({ ...run, ...changedBy(before, plan, run, momentOf(when)) }))
    },
    duration: to => (plan = { ...plan, duration: Number(to) }),
    start: to => (plan = { ...plan, startDate: to }),
    // Cuts by position, so both times need two digits for the hour: "20:00-22:00" gives the first
    // five characters and those after the dash.
    hours: to => (plan = { ...plan, startTime: to.slice(0, 5), endTime: to.slice(6) }),
    // One digit is one point: "124" becomes 1, 2 and 4. Check-ins read a single digit, too.
    points: to => (points = [...to].map(Number)),
  }
  return {
    patrol,
    answers,
    step(text: string) {
      const [what, to, ...when] = text.split(' ')
      // Changes have to be tried first, as what follows takes the first two characters of any
      // other step for a patrolman and an act.
      if (what in changes) return void changes[what](to, when.join(' '))
      const [userId, act] = text
      // Of the second time only its presence counts: it makes the check-in a late one, which is
      // still judged by the moment when it happened.
      const [happened, arrives] = text.slice(3).split(' > ').map(momentOf)
      if (act === 'r') {
        // The run is sought at the moment of the report. "br 08:36" in D answers "none", as b has
        // walked nothing.
        const run = runFor(patrol(), userId, happened)
        const missing = run && missingIn(run).length
        // Numbers the reports from 1, so that a reported run is never taken for an open one where
        // `patrol` asks whether `count` is set. It is written on the run itself, which has to be
        // the one held in `runs`. With points missing nothing is set, and their number is the
        // answer.
        if (run && !missing) run.count = runs.filter(({ count }) => count).length + 1
        return void answers.push(run ? (missing ? `${missing}` : 'reported') : 'none')
      }
      const visit = { userId, pointId: Number(act), at: happened }
      // Asked first with its real lateness, since `after` treats whatever it gets as late and
      // would tell no refusal. A late check-in that is over leaves neither an answer nor a change:
      // "b2 08:25 > 09:00" comes after the report of 08:35, between check-ins of 08:20 and 08:30.
      const place = placeOf(patrol(), visit, !!arrives)
      if ('refused' in place) answers.push(place.refused)
      else runs = after(patrol(), visit).runs
    },
    /** Status, what a's list shows, and what a scan of point 1 gives. */
    look(text: string, who = 'a') {
      const at = momentOf(text)
      // The last argument says whether anybody has ever walked. D at 18:00 has status 4 without a
      // check-in and 5 after two of them.
      const status = statusOf(patrol(), at, !!runs.length)
      const run = runFor(patrol(), who, at)
      // Ticks follow the route of the run, not that of the task: after `points 124` an earlier
      // walk still shows 1, 2 and 3. Without a run this is empty, which leaves two spaces in texts
      // such as "0 0  new".
      const seen = run
        ? run.points.map(id => (run.visits.some(({ pointId }) => pointId === id) ? '+' : '-')).join('')
        : ''
      const place = placeOf(patrol(), { userId: who, pointId: 1, at })
      return [
        status,
        patrol().reported,
        seen,
        'begins' in place
          ? 'new'
          : 'run' in place
            ? 'joins'
            : 'refused' in place && place.refused.replace(/下次巡检从(.*)开始/, '$1'),
      ].join(' ')
    },
  }
}

const first = ['a1 08:10', 'a2 08:20']
/**
 * All points are ticked but nothing is reported, so the run has no `count` yet and the status
 * stays 2.
 */
const whole = [...first, 'a3 08:30']
const done = [...whole, 'ar 08:35']
/**
 * Moves a reported walk to another hour: from "08:" to "10:", "ar 08:35" becomes "ar 10:35".
 */
const at = (from: string, to: string) => done.map(step => step.replace(from, to))

// An expected text holds the status, the number of reported runs, a's ticks and the answer to a
// scan of point 1: "new", "joins" or the refusal, shortened to the time of the next opening where
// there is one. Looks come after all steps, even those for earlier moments: in `one` the look at
// 12:00 already shows the check-in of 17:50.
test.each<[task: string, steps: string[], looks: [at: string, expected: string][], answers?: string[]]>([
  [
    'D',
    [],
    [
      ['07:59', '0 0  2026-11-02 08:00'],
      ['08:00', '0 0  new'],
      ['18:00', '4 0  当前任务已结束'],
    ],
  ],
  ['D', first, [['08:25', '2 0 ++- joins']]],
  [
    'D',
    [...first, 'ar 08:25'],
    [
      ['10:39', '2 0 ++- new'],
      ['10:40', '0 0  new'],
      ['18:00', '5 0  当前任务已结束'],
    ],
    ['1'],
  ],
  [
    'D',
    done,
    [
      ['08:40', '1 1  2026-11-02 10:00'],
      ['10:00', '1 1  new'],
    ],
    ['reported'],
  ],
  ['D', [...done, 'br 08:36'], [['08:40', '1 1  2026-11-02 10:00']], ['reported', 'none']],
  [
    'D',
    whole,
    [
      ['09:30', '2 0 +++ joins'],
      ['10:05', '2 0 +++ new'],
      ['20:00', '2 0 +++ 当前任务已结束'],
    ],
  ],
  ['D', [...whole, 'ar 20:01'], [['20:02', '5 1  当前任务已结束']], ['reported']],
  ['D', ['a1 09:50', 'a2 09:55', 'b1 10:05'], [['10:06', '2 0 ++- joins']]],
  [
    'D',
    ['a1 09:50', 'a2 09:55', 'b1 10:05', 'b3 10:07', 'a3 10:08', 'ar 10:09', 'b2 10:12', 'br 10:13'],
    [['10:15', '1 2  2026-11-02 12:00']],
    ['reported', 'reported'],
  ],
  [
    'D',
    ['a1 17:50', 'a2 17:58'],
    [
      ['18:20', '2 0 ++- joins'],
      ['18:40', '5 0  当前任务已结束'],
    ],
  ],
  [
    'D',
    [...done, ...at('08:', '10:'), ...at('08:', '12:')],
    [['12:40', '3 3  当前任务已执行完成']],
    ['reported', 'reported', 'reported'],
  ],
  ['one', ['a1 08:10', 'a2 17:50'], [['12:00', '2 0 ++- joins']]],
  ['one', ['a1 08:10', 'a2 17:50', 'a3 18:20', 'ar 18:51'], [['18:52', '3 1  当前任务已执行完成']], ['reported']],
  ['week', whole, [['03 09:00', '2 0 +++ 请先汇报已完成的巡检']]],
  ['free', whole, [['08:31', '2 0 +++ joins']]],
  ['free', done, [['08:36', '1 1  new']], ['reported']],
  ['free', [...done, 'b2 08:25 > 09:00'], [['09:01', '1 1  new']], ['reported']],
  [
    'D',
    [...done, 'interval 60 08:40'],
    [
      ['08:45', '1 1  2026-11-02 09:00'],
      ['09:30', '1 1  new'],
    ],
    ['reported'],
  ],
  // Another interval counts from now on; who is on the way may finish.
  [
    'daily',
    [...done, 'interval 60 08:50'],
    [
      ['08:55', '1 1  2026-11-02 09:00'],
      ['09:05', '1 1  new'],
      ['17:05', '1 1  new'],
    ],
    ['reported'],
  ],
  [
    'daily',
    ['a1 08:10', 'a2 08:20', 'interval 60 08:50'],
    [
      ['09:25', '2 0 ++- new'],
      ['09:31', '0 0  new'],
    ],
  ],
  [
    'daily',
    ['a1 08:10', 'a2 08:20', 'interval 60 08:50', 'a3 09:25', 'ar 09:26'],
    [['09:27', '1 1  new']],
    ['reported'],
  ],
  [
    'W',
    ['a1 22:10', 'a2 22:20', 'a3 22:30', 'ar 22:31', 'interval 1440 03 12:00'],
    [
      ['03 12:01', '1 1  2026-11-03 22:00'],
      ['03 23:00', '1 1  new'],
    ],
    ['reported'],
  ],
  [
    'H',
    ['a1 22:10', 'a2 22:20', 'a3 22:30', 'ar 22:31', 'interval 1440 22:40'],
    [['23:40', '1 1  2026-11-03 22:00']],
    ['reported'],
  ],
  ['D', ['a1 08:10', 'points 1234'], [['08:20', '2 0 +-- joins']]],
  ['N', ['a1 23:00', 'a2 03 00:30'], [['03 00:40', '2 0 ++- joins']]],
  [
    'N',
    ['a1 23:00', 'a2 03 00:30', 'a3 03 01:00', 'ar 03 01:01'],
    [['03 12:00', '1 1  2026-11-03 22:00']],
    ['reported'],
  ],
  [
    'N',
    ['a1 23:00', 'a2 03 05:30'],
    [
      ['03 06:30', '2 0 ++- joins'],
      ['03 06:40', '0 0  2026-11-03 22:00'],
    ],
  ],
  [
    'N',
    [],
    [
      ['07 05:59', '0 0  new'],
      ['07 06:00', '4 0  当前任务已结束'],
    ],
  ],
  ['H', ['a1 22:10', 'a2 22:20', 'a3 22:30', 'ar 22:31'], [['22:40', '1 1  2026-11-02 23:30']], ['reported']],
  [
    'H',
    ['a1 22:10', 'a2 22:20', 'a3 22:30', 'ar 22:31', 'b1 03 00:50'],
    [
      ['03 01:05', '2 1 +-- new'],
      ['03 01:40', '1 1  new'],
    ],
    ['reported'],
  ],
  ['M', ['a1 02-01 09:00', 'a2 02-03 17:00'], [['02-03 20:00', '2 0 ++- 2027-02-04 08:00']]],
  [
    'M',
    ['a1 02-01 09:00', 'a2 02-03 17:00', 'a3 02-05 09:00', 'ar 02-05 09:05'],
    [['02-27 10:00', '1 1  2027-02-28 08:00']],
    ['reported'],
  ],
  ['D', [...first], [['11:00', '0 0  new']]],
  // The phone of a companion was dead: what they left open takes nothing of the next walk.
  [
    'D',
    ['a2 08:20', 'a1 10:05', 'a2 10:15', 'a3 10:25', 'ar 10:26'],
    [['10:45', '1 1  2026-11-02 12:00']],
    ['reported'],
  ],
  ['D', [...first, 'a3 09:40 > 11:30'], [['11:31', '2 0 +++ new']]],
  ['D', [...done, 'b2 08:25 > 09:00'], [['09:01', '1 1  2026-11-02 10:00']], ['reported']],
  // Whatever a manager changes: a walk that has begun keeps its times, its time on top and its way.
  ['D', ['a1 08:10', 'hours 08:30-18:30', 'a2 08:20', 'hours 20:00-22:00', 'a3 08:40'], [['08:41', '2 0 +++ joins']]],
  ['D', ['a1 09:50', 'duration 10', 'a2 10:15', 'a3 10:20'], [['10:25', '2 0 +++ new']]],
  [
    'D',
    ['a1 08:10', 'points 124', 'a4 08:15', 'a2 08:20', 'a3 08:30', 'ar 08:31', 'a4 10:05'],
    [['10:06', '2 1 --+ joins']],
    ['路线已调整，本次巡检仍按原路线打卡', 'reported'],
  ],
  // Three days' walks, reported, count on under other hours, not under other days.
  [
    'N',
    ['a1 23:00', 'a2 23:10', 'a3 23:20', 'ar 23:30', 'hours 08:00-10:00'],
    [['03 07:00', '1 1  2026-11-03 08:00']],
    ['reported'],
  ],
  [
    'M',
    ['a1 02-01 09:00', 'a2 02-03 17:00', 'a3 02-05 09:00', 'ar 02-05 09:05', 'start 2027-02-01'],
    [['02-27 10:00', '1 1  2027-03-01 08:00']],
    ['reported'],
  ],
  ['N', ['a1 23:00', 'a2 23:10', 'a3 23:20', 'ar 23:30', 'start 2026-11-03'], [['03 23:00', '0 0  new']], ['reported']],
  // The last night of the week reaches into the next one by its hours of now.
  [
    'W',
    ['a1 03 23:00', 'a2 03 23:10', 'a3 03 23:20', 'ar 03 23:30', 'hours 00:00-00:00'],
    [
      ['08 12:00', '1 1  2026-11-09 00:00'],
      ['09 05:00', '1 1  new'],
    ],
    ['reported'],
  ],
  // A pause as long as the way: whoever was late goes on.
  ['quarters', ['a1 07:10', 'a2 07:29'], [['07:29', '2 0 ++- new']]],
  ['D', ['a1 08:10 > 19:00', 'a2 08:20 > 19:00', 'a3 08:30 > 19:00'], [['19:01', '2 0 +++ 当前任务已结束']]],
])('%s: %j', (task, steps, looks, answers = []) => {
  const office = walk(task)
  for (const step of steps) office.step(step)
  // Accepted check-ins leave no answer, so a row without a list of answers also proves that no
  // step was refused.
  expect(office.answers).toEqual(answers)
  // The moment stands on both sides, so that a failure tells which look it was.
  for (const [moment, expected] of looks) expect(`${moment}: ${office.look(moment)}`).toBe(`${moment}: ${expected}`)
})

test('each of two patrolmen sees the run that they walk', () => {
  const office = walk('D')
  for (const step of ['a1 09:50', 'a2 09:55', 'b1 10:05']) office.step(step)
  // The third part is the ticks. At 10:05 b begins the round of 10:00, though a's walk from 09:50
  // is still open, so both see their own.
  expect([office.look('10:06', 'a'), office.look('10:06', 'b')].map(text => text.split(' ')[2])).toEqual(['++-', '+--'])
})

test('as many runs as fit', () => {
  // How many rounds the dates hold, whatever `frequency` asks for: D wants 3 and has room for 5. H
  // starts six a night, from 22:00 to 05:30, on two nights. With a frequency of 1 a day is one
  // round, so `week` gives 5 despite its two hours.
  expect(Object.fromEntries(Object.entries(plans).map(([name, plan]) => [name, roundsOf(plan)]))).toEqual({
    D: 5,
    one: 1,
    quarters: 10,
    week: 5,
    free: Infinity,
    N: 5,
    W: 3,
    H: 12,
    daily: 3,
    M: 4,
  })
  expect(roundsOf({ ...plans.D, startDate: '2026-11-03' })).toBe(0)
  // Through years, from the end of a month: neither too many nor a round that is still to come.
  const long = { ...plans.M, endDate: '2030-01-30', frequency: 36 }
  // The starts run from January 2027 to December 2029. The next would be on 2030-01-31, a day
  // after the end.
  expect(roundsOf(long)).toBe(36)
  // May 30 and 31 lie on either side of a start: April's round begins on the 30th for want of a
  // 31st, May's on the 31st.
  for (const date of ['2028-01-30', '2029-05-30', '2029-05-31', '2030-01-30']) {
    const place = placeOf(
      { plan: long, points: [1], runs: [], reported: 0 },
      { userId: 'a', pointId: 1, at: readMoment(`${date} 09:00`).getTime() },
    )
    // Nobody has walked and 09:00 is within the hours, so a new run has to begin; with any other
    // answer this line throws.
    const { from, to } = (place as { begins: Run }).begins
    // A round ends on the day before the next start: that of 2029-05-31 on June 29, as June's
    // begins on the 30th.
    expect(
      [from, to].map(ms => formatDate(new Date(ms))),
      date,
    ).toEqual(
      {
        '2028-01-30': ['2027-12-31', '2028-01-30'],
        '2029-05-30': ['2029-04-30', '2029-05-30'],
        '2029-05-31': ['2029-05-31', '2029-06-29'],
        '2030-01-30': ['2029-12-31', '2030-01-30'],
      }[date],
    )
  }
})
